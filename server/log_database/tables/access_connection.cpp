/*
 * Sends requests to the access layer without waiting for each answer, and keeps account of those
 * still owed. The number of each request sent is queued in unanswered_ by sent(); events arrive
 * through on_event() while poll() runs, and answered() takes the front of the queue away. The
 * first refusal stays in answer_ until wait() hands it over. A loss is final: is_lost_ is never
 * reset, it ends the waiting loops, and failure_ keeps the first reason.
 */
#include "server/log_database/tables/access_connection.h"

#include <strings.h>

#include <algorithm>
#include <chrono>

#include "connection/failures.h"
#include "foundation/lists/xkvlist.h"
#include "foundation/threads/seldom.h"
#include "server/events.h"

using quorvane::Seldom;

namespace {
using Clock = std::chrono::steady_clock;
constexpr unsigned long useful_requests = 1000;  // unanswered ones; more would only take memory
constexpr auto longest_silence = std::chrono::seconds(60);
// A worker has to start first, which may take longer than any request.
constexpr auto shortest_open = std::chrono::seconds(10), longest_open = std::chrono::seconds(60);
constexpr auto shortest_time_out = std::chrono::seconds(1);

// Why the access layer failed last. Of an error with its reason in brackets only that, as the rest names a
// socket, and would differ with each attempt.
std::string last_error() {
    std::string last;
    int code = 0;
    while (const char* next = DPopErrorMessage(&code, nullptr, nullptr)) last = next;
    if (code == database_error::DBLConnectError) return ConnLastFailure().reason;
    // Of "no link (timed out)", 19 characters with the bracket at 8, this leaves the 9 from
    // position 9: "timed out". The first opening bracket counts, so brackets within the reason
    // stay.
    const size_t reason = last.find('(');
    const bool has_reason = reason != std::string::npos && last.ends_with(')');
    return has_reason ? last.substr(reason + 1, last.size() - reason - 2) : last;
}
}  // namespace

// A limit of 0 has to be replaced: the loop in sent() would find even an empty queue too long, and
// go on waiting.
AccessConnection::AccessConnection(Waiting& waiting, unsigned long most_unanswered,
                                   std::chrono::seconds longest_answer)
    : waiting_(waiting),
      most_unanswered_(most_unanswered ? most_unanswered : useful_requests),
      longest_answer_(longest_answer) {}

AccessConnection::~AccessConnection() {
    if (handle_ >= 0) DCloseServer(handle_);
}

bool AccessConnection::open(const CfgApplication* own, const CfgApplication* access_point,
                            XKVList* parameters) {
    DOPENSERVERPARAM how{};
    how.size = sizeof how;
    how.mode = DB_ASYNC;
    how.flags = DB_CONFIGURE | DB_WHOLE_BATCHES | DB_DISPATCH_AT_ONCE | DB_KEEP_HANDLE | DB_CASE_AS_DELIVERED;
    how.nclients = 1;
    how.conn_param = parameters;
    how.application = own;
    how.db_access_point = access_point;
    how.fnDispatch = on_event;
    // on_event() finds its object through this pointer, so the connection must stay where it is
    // while the handle is open.
    how.app_data = this;
    while (DPopErrorMessage(nullptr, nullptr, nullptr)) continue;
    // Older errors have just been dropped, so that last_error() can't blame this attempt for an
    // earlier one.
    handle_ = DOpenServerX(&how);
    if (handle_ < 0) {
        failure_ = last_error();
        return false;
    }
    // An option of 3 seconds still gives 10 here, one of 90 gives 60, and 0, which means no limit
    // for answers, gives 60 as well.
    const auto end = Clock::now() + (longest_answer_.count() == 0
                                         ? longest_open
                                         : std::clamp(longest_answer_, shortest_open, longest_open));
    while (!is_open_ && !is_lost_ && !waiting_.must_end() && Clock::now() < end) poll(1000);
    if (!is_open_ && failure_.empty()) failure_ = "it doesn't answer";
    // Both are asked, as the connection can open and be lost within the same poll.
    return is_open_ && !is_lost_;
}

// ---- what comes -----------------------------------------------------------------------------------------

long AccessConnection::on_event(DEvent* event) {
    static_cast<AccessConnection*>(event->app_data)->received(*event);
    return 0;
}

void AccessConnection::received(const DEvent& event) {
    switch (event.nMsgID) {
        case MSG_DBOPENED:
            is_open_ = true;
            break;
        case MSG_CONNLOST:
        case MSG_LOSTDB:
        case MSG_DISCONNECTED:
            lose(event);
            break;
        case MSG_ERROR:
            // Before the opening is confirmed there is no request that an error could belong to,
            // so it means that the opening failed.
            if (!is_open_ || event.nStatus == database_error::notConnected)
                lose(event);
            else
                answered(event);
            break;
        case MSG_RETRIEVED:
            // With success this brings a row and the request goes on; the two other statuses say
            // that no more rows come.
            if (event.nStatus == DBM_SUCCESS)
                keep_row(event);
            else if (event.nStatus == DBM_EMPTY || event.nStatus == DBM_NOMORE)
                answered(event);
            break;
        case MSG_RETRIEVED2:
            keep_row(event);
            break;
        case MSG_CREATEDBIND:
            // This one message is both row and end: the row has the "BINDID" that callers read
            // with value().
            keep_row(event);
            answered(event);
            break;
        case MSG_DONE:
        case MSG_COMMITED:
        case MSG_SQLEXECUTED:
        case MSG_PROCCOMPLETED:
            answered(event);
            break;
    }
}

static std::string error_text(const DEvent& event) {
    const char* text = event.pRecord ? TKVListGetStringValue(event.pRecord, "dbmerror") : nullptr;
    std::string line = text ? text : "";
    // Without a line break find() gives npos, which min() turns into the size, so that nothing is
    // erased. A line of blanks becomes empty below, as npos + 1 is 0, and lose() then looks for a
    // reason elsewhere.
    line.erase(std::min(line.find('\n'), line.size()));  // what follows only shows the place in the statement
    line.erase(line.find_last_not_of(' ') + 1);
    return line;
}

void AccessConnection::lose(const DEvent& event) {
    // The option db-request-timeout ends it then.
    if (!std::exchange(is_lost_, true) && !unanswered_.empty() && !is_silence_told_ &&
        Clock::now() - last_answer_ >= shortest_time_out)
        tell_silence();
    // From the most exact source to the vaguest, each asked only if those before had nothing. A
    // reason that is already there stays, so later events of the same loss don't replace it.
    if (failure_.empty()) failure_ = error_text(event);
    if (failure_.empty()) failure_ = last_error();
    if (failure_.empty()) failure_ = "its worker has ended, or was given up";
}

void AccessConnection::answered(const DEvent& event) {
    const auto request = std::find_if(unanswered_.begin(), unanswered_.end(),
                                      [&](const Request& one) { return one.id == event.nRequestID; });
    // Events with a number that isn't queued are ignored. If 6 and 7 are queued and 7 is answered
    // first, 6 was passed over, and the order on which the account rests is broken.
    if (request == unanswered_.end()) return;
    if (request != unanswered_.begin()) return give_up("it left a request without an answer");
    // For a procedure the end of rows isn't the end of the request; it stays at the front until
    // its completion or an error comes.
    if (event.nMsgID == MSG_RETRIEVED && unanswered_.front().is_call) return;
    unanswered_.pop_front();
    last_answer_ = Clock::now();
    if (std::exchange(is_silence_told_, false)) events().message(11011);
    // Only the first refusal is kept. Later ones find an outcome other than done.
    if (event.nMsgID == MSG_ERROR && answer_.outcome == Answer::done)
        answer_ = {Answer::refused, event.nStatus, error_text(event)};
}

void AccessConnection::keep_row(const DEvent& event) {
    row_.clear();
    if (const DBRecords* rows = event.pRecord2) {
        // A result may have columns but no row; then there are no values to read, and row_ stays
        // empty.
        for (int column = 0; rows->nRows > 0 && column < rows->nCols; column++)
            row_.emplace_back(rows->names[column], rows->values[column]);
        return;
    }
    for (const TKVPair* pair = event.pRecord ? event.pRecord->list : nullptr; pair; pair = pair->kv_next) {
        if (pair->type == KVTypeString) row_.emplace_back(pair->key, pair->_value._string_value);
        if (pair->type == KVTypeInt) row_.emplace_back(pair->key, std::to_string(pair->_value._int_value));
    }
}

// A column that is missing and one that is empty look the same to the caller.
std::string AccessConnection::value(const char* name) {
    const auto found = std::find_if(row_.begin(), row_.end(), [name](const auto& pair) {
        return strcasecmp(pair.first.c_str(), name) == 0;
    });
    return found == row_.end() ? "" : found->second;
}

// ---- what is sent ---------------------------------------------------------------------------------------

void AccessConnection::sent(int id, bool is_call) {
    // No number means that nothing was sent and no answer will come, so the connection is given up
    // rather than waited for.
    if (id == -1) return give_up(last_error().c_str());
    // After an idle time the silence is measured from this request on. Otherwise an hour without
    // requests would count as an hour without an answer.
    if (unanswered_.empty()) {
        row_.clear();
        last_answer_ = Clock::now();
    }
    // Queued first, since the answer is looked up there. With a limit of 1 the loop below then
    // holds the caller until this very request is answered, or the wait is given up.
    unanswered_.push_back({id, is_call});
    while (unanswered_.size() >= most_unanswered_ && !is_lost_ && !waiting_.is_too_late()) wait_for_answer();
}

void AccessConnection::give_up(const char* reason) {
    is_lost_ = true;
    if (failure_.empty()) failure_ = reason;
}

void AccessConnection::poll(int milliseconds) {
    waiting_.poll(milliseconds);
    // Nobody can tell whose answer that was.
    if (!is_lost_ && DGetLastError(handle_) == database_error::DBLUnpackMessageError)
        give_up("it sent an answer that can't be read");
}

void AccessConnection::wait_for_answer() {
    poll(1000);
    // Taken after the poll, in which an answer may have renewed last_answer_. With an option of 90
    // seconds the silence is told after 60 and the connection given up after 90; with one of 5
    // both happen at once.
    const auto silence = Clock::now() - last_answer_;
    const bool is_late = longest_answer_.count() > 0 && silence > longest_answer_;
    if ((silence > longest_silence || is_late) && !is_silence_told_) tell_silence();
    if (is_late) give_up("it takes longer to answer than the option db-request-timeout allows");
}

void AccessConnection::tell_silence() {
    // Static, so that all connections share one limit and reconnecting doesn't start it anew.
    static Seldom silence;
    is_silence_told_ = true;
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - last_answer_).count();
    if (silence.happened()) events().message(11010, static_cast<int>(seconds));
}

// Returning false leaves the connection usable: unlike in sent(), a request that can't be made is
// not a loss here, and nothing is queued for it.
bool AccessConnection::prepare(const std::string& statement, std::span<const LogColumn> columns,
                               DBindingData& rows) {
    if (DGetProtocolVersion(handle_) <= VERSION_BINARY_DATA) return false;
    const XKVListOwner definitions(XKVListCreate());
    for (const LogColumn& column : columns) {
        const char name[] = {':', column.placeholder, '\0'};
        XKVListAddPair(definitions.get(), XKVuPairInt(name, column.type, column.size));
    }
    const int request = DOpenBindingEx(handle_, statement.c_str(), definitions.get(), 0, &rows);
    if (request != -1) sent(request);
    return request != -1;
}

void AccessConnection::insert(int binding, DBindingData& rows) {
    // The rows are handed over before they are emptied; they are emptied even if the sending
    // failed.
    sent(DExecuteBindingEx(handle_, binding, &rows, 0));
    DReInitBindingData(&rows);
}

DatabaseConnection::Answer AccessConnection::wait() {
    while (!unanswered_.empty() && !is_lost_ && !waiting_.is_too_late()) wait_for_answer();
    // Lost is told without a reason, which is found in failure(). On the other path answer_ is
    // reset, so that the next batch starts as done.
    if (!unanswered_.empty() || is_lost_) return {Answer::lost};
    return std::exchange(answer_, {});
}

void AccessConnection::pause(int milliseconds) {
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    auto now = Clock::now();
    do {  // at least once, since callers go on until something has changed
        // Division cuts off the fraction, so 2.5 milliseconds become 2 + 1 = 3. Without the 1 the
        // last fraction would be spent in polls of 0.
        poll(static_cast<int>((end - now) / std::chrono::milliseconds(1)) + 1);
        now = Clock::now();
    } while (now < end && !is_lost_ && !waiting_.must_end());
}
