// libclntsh.so: the functions that the Oracle worker looks up. A constant that the worker has no use for is
// refused.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <deque>

#include "standins/database_clients/session.h"

#pragma GCC visibility push(default)
#include "workers/oracle/oci.h"
// The definitions further down don't repeat extern "C": they get their C linkage from these
// declarations, and the default visibility as well. Without both, a lookup by plain name would not
// find them. A definition has to keep exactly the parameters listed in oci.h.
#define OCI_PROTOTYPE(name, ...) extern "C" int name(__VA_ARGS__);
OCI_FUNCTIONS(OCI_PROTOTYPE)
#undef OCI_PROTOTYPE
#pragma GCC visibility pop

struct Handle {
    // The virtual destructor lets is() tell the handles apart by dynamic_cast, and lets
    // OCIHandleFree delete one through its base.
    virtual ~Handle() = default;
};
struct OCIEnv : Handle {};
struct OCIError : Handle {
    // A number of 0 means that nothing has failed yet. A later success doesn't clear it, so it is
    // meaningful only right after OCI_ERROR.
    Failure last = {};
};
// Attaching keeps no connection open, only the file, which OCISessionBegin opens for itself.
struct OCIServer : Handle {
    std::string file;
};
struct OCISession : Handle {
    std::string user, password;
    // Null before OCISessionBegin and after OCISessionEnd; session_of passes that null on, and
    // guarded makes OCI_INVALID_HANDLE of it.
    std::unique_ptr<Session> begun;
    // Counts the locators that are created and not yet freed. It has to be back at 0 when the
    // session ends.
    int temporary_lobs = 0;
};
// Owns neither of the two. The caller sets them with OCIAttrSet and must keep them alive while the
// context is in use.
struct OCISvcCtx : Handle {
    OCIServer* server = nullptr;
    OCISession* session = nullptr;
};
// An allocated locator can't be used before OCILobCreateTemporary sets created. The kind of its
// value tells a CLOB (text) from a BLOB (binary).
struct OCILobLocator : Handle {
    bool created = false;
    Value value;
};

// The caller's memory for the values of a placeholder or a column, one element for each row.
struct Elements {
    char* values;
    int32_t size;
    uint16_t type;
    // May be null. A negative entry stands for NULL, when binding as well as when fetching.
    int16_t* indicators;
    uint16_t *lengths, *codes;

    // The size of an element is also the distance to the next: with a size of 10, row 3 starts at
    // byte 30. The factors are widened first, so that large batches don't overflow 32 bits.
    char* element(uint32_t row) const { return values + size_t(row) * size_t(size); }
};
struct OCIBind : Elements {
    std::string name;  // or its position
};
struct OCIDefine : Handle, Elements {
    // A value in pieces: where the next one goes, and how much is delivered.
    void* buffer = nullptr;
    // Holds the room in the buffer before a fetch and the bytes delivered after it.
    uint32_t* length = nullptr;
    int16_t* indicator = nullptr;
    Value value;
    size_t delivered = 0;
};
struct OCIParam {
    std::string name;
    uint16_t type;
    int size;
};
// A query is executed with zero iterations, which fills columns, then gets its defines, then is
// fetched. Other statements get their binds and are executed with the number of rows. The text
// must be prepared before either.
struct OCIStmt : Handle {
    std::string text;
    // The caller gets pointers to single elements of these containers. A deque leaves its elements
    // in place when it grows at the end, where a vector would move them.
    std::deque<OCIBind> binds;
    std::deque<OCIDefine> defines;
    std::deque<OCIParam> columns;
    std::unique_ptr<Statement> statement;
    uint32_t fetched = 0;
    // rows means that the next fetch steps to a new row, pieces that a value is partly delivered.
    // In none and ended a fetch is out of sequence.
    enum { none, rows, pieces, ended } state = none;
};

namespace {

// Throws, so it belongs inside guarded, which turns the failure into OCI_ERROR.
void expect(bool as_described, const char* function) {
    if (!as_described) throw Failure{24300, "", std::string(function) + ": bad value for an argument"};
}

// Anything but null must point to a living Handle, since the cast from void can't be checked. Null
// gives false, as does a type that isn't listed.
bool is(const void* object, uint32_t type) {
    const auto* const handle = static_cast<const Handle*>(object);
    return type == OCI_HTYPE_ENV       ? dynamic_cast<const OCIEnv*>(handle) != nullptr
           : type == OCI_HTYPE_ERROR   ? dynamic_cast<const OCIError*>(handle) != nullptr
           : type == OCI_HTYPE_SVCCTX  ? dynamic_cast<const OCISvcCtx*>(handle) != nullptr
           : type == OCI_HTYPE_STMT    ? dynamic_cast<const OCIStmt*>(handle) != nullptr
           : type == OCI_HTYPE_SERVER  ? dynamic_cast<const OCIServer*>(handle) != nullptr
           : type == OCI_HTYPE_SESSION ? dynamic_cast<const OCISession*>(handle) != nullptr
                                       : false;
}

Session* session_of(const OCISvcCtx* service) {
    return service && service->session ? service->session->begun.get() : nullptr;
}

// None of the handles may be null.
template <class Work>
int guarded(OCIError* error, std::initializer_list<const void*> handles, Work work) try {
    // With a null among the handles the work isn't even started, so it may use them unchecked. A
    // Failure ends here, because the callers use a C interface; its details wait in the error
    // handle for OCIErrorGet.
    return std::count(handles.begin(), handles.end(), nullptr) ? OCI_INVALID_HANDLE : int(work());
} catch (const Failure& failure) {
    if (error) error->last = failure;
    return OCI_ERROR;
}

// Creating over a locator that already has content empties it, and may change its kind.
void create_lob(OCILobLocator& locator, uint8_t type) {
    locator.created = true;
    locator.value = {type == OCI_TEMP_CLOB ? Value::text : Value::binary, ""};
}

Value read(const OCIBind& bind, uint32_t row) {
    // Comes first, because the element of a NULL need not hold anything valid.
    if (bind.indicators && bind.indicators[row] < 0) return {};
    const char* const element = bind.element(row);
    const size_t size = size_t(bind.size);
    switch (bind.type) {
        case SQLT_CHR:
            return {Value::text, {element, size}};
        case SQLT_STR:
            // The terminating zero has to lie within the element: with a size of 5, abcd fits and
            // abcde is refused.
            if (strnlen(element, size) == size)
                throw Failure{1480, "", "trailing null missing from STR bind value"};
            return {Value::text, element};
        // check_bind has let through only sizes of 4 and 8 for numbers, so size 8 decides between
        // the two types.
        case SQLT_INT:
            return {Value::text, std::to_string(size == 8 ? *reinterpret_cast<const int64_t*>(element)
                                                          : *reinterpret_cast<const int32_t*>(element))};
        case SQLT_FLT:
            return number(size == 8 ? *reinterpret_cast<const double*>(element)
                                    : double(*reinterpret_cast<const float*>(element)));
        case SQLT_LNG:
            return {Value::text, {element, size}};
        case SQLT_LBI:
            return {Value::binary, {element, size}};
        case SQLT_LVC:
        case SQLT_LVB: {
            // The element begins with its length in four bytes, which count towards its size: a
            // size of 14 leaves room for 10 bytes of data. The length is copied out because
            // elements of odd sizes need not be aligned.
            int32_t length;
            memcpy(&length, element, sizeof length);
            if (length < 0 || size_t(length) + sizeof length > size)
                throw Failure{1458, "", "invalid length"};
            return {bind.type == SQLT_LVC ? Value::text : Value::binary,
                    {element + sizeof length, size_t(length)}};
        }
        // Only CLOB and BLOB are left after check_bind. Their element is a pointer to a locator,
        // not the data.
        default: {
            const auto* const locator = *reinterpret_cast<OCILobLocator* const*>(element);
            if (!locator || !locator->created) throw Failure{22275, "", "invalid LOB locator specified"};
            return locator->value;
        }
    }
}

void check_bind(int32_t size, uint16_t type, const uint16_t* lengths, const uint16_t* codes,
                uint32_t most_elements, const uint32_t* elements, const char* function) {
    expect(!lengths && !codes && most_elements == 0 && !elements, function);
    constexpr uint16_t types[] = {SQLT_CHR, SQLT_INT, SQLT_FLT, SQLT_STR,  SQLT_LNG,
                                  SQLT_LBI, SQLT_LVC, SQLT_LVB, SQLT_CLOB, SQLT_BLOB};
    expect(std::count(std::begin(types), std::end(types), type) == 1, function);
    if (type == SQLT_INT || type == SQLT_FLT) expect(size == 4 || size == 8, function);
    if (type == SQLT_CLOB || type == SQLT_BLOB) expect(size == sizeof(void*), function);
}

// The library finds them by itself; a server hears of the text only when it is executed.
uint32_t count_placeholders(const std::string& text) {
    uint32_t count = 0;
    bool quoted = false;
    // Stops one short of the end, because each step looks at the following character as well.
    for (size_t i = 0; i + 1 < text.size(); ++i) {
        if (text[i] == '\'') quoted = !quoted;
        // Counts places, not names: :a, :a makes two. In := no letter or digit follows, so an
        // assignment isn't counted.
        count += !quoted && text[i] == ':' && isalnum(text[i + 1]);
    }
    return count;
}

int bind(OCIStmt* statement, OCIBind** handle, OCIBind given) {
    // Binding the same name again replaces what is kept and leaves it at its address, so an
    // earlier handle stays valid. Positions are kept as 1, 2 and so on, names with their colon, so
    // the two kinds can't be confused.
    const auto known = std::find_if(statement->binds.begin(), statement->binds.end(),
                                    [&](const OCIBind& bind) { return bind.name == given.name; });
    OCIBind& kept = known == statement->binds.end() ? statement->binds.emplace_back() : *known;
    kept = std::move(given);
    *handle = &kept;
    return OCI_SUCCESS;
}

// begin PROCEDURE(...); PROCEDURE(...); end;
void run_block(Session& session, OCIStmt& block) {
    // Works in three steps: it reads all the placeholders, lets the calls change them in this map,
    // and copies the results back. A result of one call is thus visible to the next.
    std::map<std::string, Value> placeholders;
    for (const OCIBind& bind : block.binds) placeholders[bind.name] = read(bind, 0);
    // The search starts before the last character and so passes over the semicolon behind end.
    // From begin p(1); q(2); end; it leaves p(1); q(2), which split then takes apart.
    const size_t start = strlen("begin"), end = block.text.rfind(';', block.text.size() - 2);
    if (end == block.text.npos || end < start) throw Failure{6550, "", "no block"};
    for (const std::string& line : split(block.text.substr(start, end - start), ';'))
        call(session, line, placeholders);
    for (const OCIBind& bind : block.binds) {
        // Only placeholders of type SQLT_CHR bring results back; the others are input.
        if (bind.type != SQLT_CHR) continue;
        const Value& value = placeholders[bind.name];
        // Checked before the caller's memory is touched, so a result that is too long leaves the
        // buffer as it was.
        if (value.bytes.size() > size_t(bind.size))
            throw Failure{6502, "", "character string buffer too small"};
        // The result has no terminating zero but is filled up with blanks: 8 in a buffer of 10 is
        // followed by nine of them.
        memset(bind.values, ' ', size_t(bind.size));
        memcpy(bind.values, value.bytes.data(), value.bytes.size());
        *bind.indicators = value.kind == Value::null ? -1 : 0;
    }
}

// What is announced with more than 4000 bytes counts as a LONG, and short texts can't be bound as that.
void check_announced(const OCIBind& bind, uint32_t rows) {
    constexpr size_t longest_text = 4000;
    // The size includes the terminating zero, hence 4001. With a size of 5000, at least one of the
    // rows must really have more than 4000 bytes, or the batch is refused.
    if (bind.type != SQLT_STR || size_t(bind.size) <= longest_text + 1) return;
    for (uint32_t row = 0; row < rows; ++row)
        if (read(bind, row).bytes.size() > longest_text) return;
    throw Failure{1461, "", "can bind a LONG value only for insert into a LONG column"};
}

// What the server says when it refuses what was deferred to the commit.
void commit(Session& session) try {
    session.commit();
} catch (const Failure& failure) {
    char reason[20];
    // The cause goes on a second line behind the general error: number 2291 gives ORA-02291 there,
    // while the failure itself has the number 2091. Whoever needs the real cause has to look into
    // the text.
    snprintf(reason, sizeof reason, "\nORA-%05d: ", failure.number);
    throw Failure{2091, "", "transaction rolled back" + (reason + failure.text)};
}

void run_rows(Session& session, OCIStmt& statement, uint32_t rows) {
    // Goes over the whole batch before the first row runs, so this refusal leaves no rows behind.
    for (const OCIBind& bind : statement.binds) check_announced(bind, rows);
    Statement runs(session, statement.text);
    // A query has to be executed with zero iterations instead, so that its columns can be defined
    // before a fetch.
    if (runs.columns() > 0) throw Failure{24374, "", "define not done before fetch or execute and fetch"};
    if (int(statement.binds.size()) < runs.placeholders()) throw Failure{1008, "", "not all variables bound"};
    for (uint32_t row = 0; row < rows; ++row) {
        for (const OCIBind& bind : statement.binds) {
            // A name that begins with a digit came from OCIBindByPos and is the position itself;
            // one such as :id is looked up in the statement.
            const int position =
                isdigit(bind.name[0]) ? atoi(bind.name.c_str()) : runs.placeholder(bind.name);
            runs.bind(position, read(bind, row));
        }
        // A row that fails throws out of the loop, and the rows after it aren't run.
        runs.run();
    }
}

// The first entry is also what describe falls back on, so it has to stay a character type with
// size 0.
constexpr struct {
    const char* declared;
    uint16_t type;
    int size;  // in bytes, 0: as declared, in characters
} column_types[] = {{"VARCHAR", 1, 0},        {"VARCHAR2", 1, 0},        {"CHAR", 96, 0},
                    {"NUMBER", SQLT_NUM, 22}, {"INTEGER", SQLT_NUM, 22}, {"NUMERIC", SQLT_NUM, 22},
                    {"DATE", 12, 7},          {"TIMESTAMP", 187, 11},    {"LONG", SQLT_LNG, 0},
                    {"RAW", SQLT_BIN, 0},     {"LONG RAW", SQLT_LBI, 0}, {"CLOB", SQLT_CLOB, 86},
                    {"BLOB", SQLT_BLOB, 86}};

void describe(OCIStmt& query) {
    // Drops the results of an earlier execution. Pointers that OCIParamGet and OCIDefineByPos gave
    // out for them are invalid from here on.
    query.columns.clear();
    query.defines.clear();
    for (int i = 0; i < query.statement->columns(); ++i) {
        const auto [declared, size] = query.statement->type(i);
        const auto* type =
            std::find_if(std::begin(column_types), std::end(column_types),
                         [declared = declared](const auto& known) { return declared == known.declared; });
        // A declared type that isn't in the table, such as that of an expression without one,
        // counts as VARCHAR.
        if (type == std::end(column_types)) type = column_types;
        query.columns.push_back({query.statement->name(i), type->type, type->size ? type->size : size});
    }
}

// A number with all of its digits, as the library writes it: of 1.5e-7 it makes 0.00000015.
std::string written_out(const std::string& number) {
    const size_t e = number.find('e');
    if (e == number.npos) return number;
    std::string digits = number.substr(0, e);
    const bool is_negative = digits[0] == '-';
    digits.erase(0, is_negative);
    // Without a point its place is the end, and the erase below removes nothing.
    const size_t point = std::min(digits.find('.'), digits.size());
    digits.erase(point, 1);
    // For 1.5e-7 the digits are 15 and this is 1 - 7 = -6, so six zeros go between the point and
    // 15. For 1.5e+20 it is 21, and the digits are filled up with zeros to that length.
    const int before = int(point) + atoi(number.c_str() + e + 1);  // the digits in front of the new point
    if (before <= 0) {
        digits.insert(0, "0." + std::string(size_t(-before), '0'));
    } else {
        digits.resize(std::max(digits.size(), size_t(before)), '0');
        digits.insert(size_t(before), 1, '.');
    }
    // Zeros go only from behind the point. In a whole number the point is the last character and
    // protects the zeros before it, until the next line removes it.
    digits.erase(digits.find_last_not_of('0') + 1);
    if (digits.back() == '.') digits.pop_back();
    return (is_negative ? "-" : "") + digits;
}

// With no indicator the caller couldn't tell a NULL from a value, so that is an error.
void tell_null(int16_t* indicator) {
    if (!indicator) throw Failure{1405, "", "fetched column value is NULL"};
    *indicator = -1;
}

// A NULL that has no indicator ends the batch.
int fetch_rows(OCIStmt& query, uint32_t rows) {
    int answer = OCI_SUCCESS;
    for (query.fetched = 0; query.fetched < rows;) {
        // The rows of an incomplete batch are valid: with 3 left of 10 wanted, the answer is
        // OCI_NO_DATA and fetched is 3. The caller has to ask for the count even then.
        if (!query.statement->step()) return query.state = OCIStmt::ended, OCI_NO_DATA;
        // Counted before its values are copied, so a row that fails is included in fetched.
        const uint32_t row = query.fetched++;
        for (size_t i = 0; i < query.defines.size(); ++i) {
            const OCIDefine& define = query.defines[i];
            Value value = query.statement->value(int(i));
            // Relies on the defines being in the order of the columns, which OCIDefineByPos
            // enforces.
            if (query.columns[i].type == SQLT_NUM) value.bytes = written_out(value.bytes);
            int16_t* const indicator = define.indicators ? define.indicators + row : nullptr;
            if (value.kind == Value::null) {
                tell_null(indicator);
                continue;
            }
            // One byte is kept for the terminating zero, so a size of 11 takes 10 bytes of text.
            const size_t length = std::min(value.bytes.size(), size_t(define.size) - 1);
            char* const element = define.element(row);
            memcpy(element, value.bytes.data(), length);
            element[length] = '\0';
            // The caller has to supply lengths for text columns; unlike the indicator, it isn't
            // optional here.
            define.lengths[row] = uint16_t(length);
            const bool is_cut = length < value.bytes.size();
            if (indicator) *indicator = 0;
            if (!is_cut) continue;
            // Tells the full length of a value that was cut: 12 bytes in an element of 11 give
            // length 10 and indicator 12. What doesn't fit 16 bits becomes -2.
            if (indicator) *indicator = value.bytes.size() > INT16_MAX ? -2 : int16_t(value.bytes.size());
            // For a single row a cut value is an error, while in a batch it is only a remark and
            // the other values still arrive.
            if (rows == 1) throw Failure{1406, "", "fetched column value was truncated"};
            answer = OCI_SUCCESS_WITH_INFO;
        }
    }
    return answer;
}

int fetch_pieces(OCIStmt& query, OCIDefine& define) {
    // The first call for a row only steps to it and asks for a buffer. The caller then alternates
    // between OCIStmtSetPieceInfo and fetching for as long as it gets OCI_NEED_DATA.
    if (query.state == OCIStmt::rows) {
        query.fetched = query.statement->step();
        if (!query.fetched) return query.state = OCIStmt::ended, OCI_NO_DATA;
        define.value = query.statement->value(0);
        define.delivered = 0;
        define.buffer = nullptr;
        query.state = OCIStmt::pieces;
        return OCI_NEED_DATA;
    }
    if (!define.buffer) throw Failure{3130, "", "the buffer for the next piece to be fetched is required"};
    const std::string& bytes = define.value.bytes;
    // The size given in the define limits the whole value, the length only one piece. A value of
    // 10 bytes with a size of 8 and pieces of 5 arrives as 5 and 3 bytes, and ends in
    // OCI_SUCCESS_WITH_INFO.
    const size_t most = std::min(bytes.size(), size_t(define.size));
    const size_t length = std::min<size_t>(most - define.delivered, *define.length);
    memcpy(define.buffer, bytes.data() + define.delivered, length);
    define.delivered += length;
    *define.length = uint32_t(length);
    // Forgetting the buffer makes the caller announce a new one for each piece, so that no piece
    // overwrites the one before.
    define.buffer = nullptr;
    if (define.value.kind == Value::null)
        tell_null(define.indicator);
    else if (define.indicator)
        *define.indicator = 0;
    if (define.delivered < most) return OCI_NEED_DATA;
    // The value is complete, so the next fetch steps to another row.
    query.state = OCIStmt::rows;
    return most < bytes.size() ? OCI_SUCCESS_WITH_INFO : OCI_SUCCESS;
}

int not_used() {
    return OCI_ERROR;
}

}  // namespace

int OCIInitialize(uint32_t mode, const void*, void*, void*, void*) {
    return mode == OCI_DEFAULT ? OCI_SUCCESS : OCI_ERROR;
}

int OCIEnvInit(OCIEnv** environment, uint32_t mode, size_t, void**) {
    if (mode != OCI_DEFAULT) return OCI_ERROR;
    *environment = new OCIEnv;
    return OCI_SUCCESS;
}

int OCIHandleAlloc(const void* parent, void** handle, uint32_t type, size_t, void**) {
    // The new handle belongs to the caller until OCIHandleFree. An unknown type leaves a null in
    // it and answers OCI_ERROR.
    if (!is(parent, OCI_HTYPE_ENV)) return OCI_INVALID_HANDLE;
    *handle = type == OCI_HTYPE_ERROR     ? static_cast<void*>(new OCIError)
              : type == OCI_HTYPE_SVCCTX  ? static_cast<void*>(new OCISvcCtx)
              : type == OCI_HTYPE_STMT    ? static_cast<void*>(new OCIStmt)
              : type == OCI_HTYPE_SERVER  ? static_cast<void*>(new OCIServer)
              : type == OCI_HTYPE_SESSION ? static_cast<void*>(new OCISession)
                                          : nullptr;
    return *handle ? OCI_SUCCESS : OCI_ERROR;
}

int OCIHandleFree(void* handle, uint32_t type) {
    // The type has to match what the handle really is, not merely be a known one.
    if (!is(handle, type)) return OCI_INVALID_HANDLE;
    delete static_cast<Handle*>(handle);
    return OCI_SUCCESS;
}

int OCIServerAttach(OCIServer* server, OCIError* error, const char* name, int32_t length, uint32_t mode) {
    return guarded(error, {server}, [&] {
        expect(mode == OCI_DEFAULT, "OCIServerAttach");
        server->file.assign(name, size_t(length));
        // Opens a session and drops it at once, so that a database that can't be opened is
        // reported when attaching and not only at the login.
        Session(server->file, "");
        return OCI_SUCCESS;
    });
}

int OCIServerDetach(OCIServer* server, OCIError*, uint32_t) {
    return server ? OCI_SUCCESS : OCI_INVALID_HANDLE;
}

int OCISessionBegin(OCISvcCtx* service, OCIError* error, OCISession* session, uint32_t credentials,
                    uint32_t mode) {
    return guarded(error, {service, session}, [&] {
        // The server and the user name must have been set with OCIAttrSet before.
        expect(
            credentials == OCI_CRED_RDBMS && mode == OCI_DEFAULT && service->server && !session->user.empty(),
            "OCISessionBegin");
        // The context isn't told of the session here: until the caller sets OCI_ATTR_SESSION,
        // session_of answers null and statements are refused.
        session->begun = std::make_unique<Session>(service->server->file, session->password);
        return OCI_SUCCESS;
    });
}

int OCISessionEnd(OCISvcCtx* service, OCIError*, OCISession* session, uint32_t) {
    // Only the session that is set in this context can be ended through it, and only once.
    if (!session_of(service) || service->session != session) return OCI_INVALID_HANDLE;
    if (session->temporary_lobs) {  // they would fill the database while the session lasts
        fputs("temporary large objects are left\n", stderr);
        abort();
    }
    session->begun.reset();
    return OCI_SUCCESS;
}

int OCIStmtPrepare(OCIStmt* statement, OCIError* error, const char* text, uint32_t length, uint32_t syntax,
                   uint32_t mode) {
    return guarded(error, {statement}, [&] {
        // The text is just stored; a mistake in the SQL shows when it is executed.
        expect(syntax == OCI_NTV_SYNTAX && mode == OCI_DEFAULT, "OCIStmtPrepare");
        statement->text.assign(text, length);
        return OCI_SUCCESS;
    });
}

int OCIBindByPos(OCIStmt* statement, OCIBind** handle, OCIError* error, uint32_t position, void* values,
                 int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes,
                 uint32_t most_elements, uint32_t* elements, uint32_t mode) {
    return guarded(error, {statement}, [&] {
        expect(position > 0 && mode == OCI_DEFAULT, "OCIBindByPos");
        check_bind(size, type, lengths, codes, most_elements, elements, "OCIBindByPos");
        // Needs the text, so the statement has to be prepared first. The values are not read
        // before the execution, and the caller's memory has to last until then.
        if (position > count_placeholders(statement->text))
            throw Failure{1036, "", "illegal variable name/number"};
        return bind(
            statement, handle,
            {{static_cast<char*>(values), size, type, static_cast<int16_t*>(indicators), lengths, codes},
             std::to_string(position)});
    });
}

int OCIBindByName(OCIStmt* statement, OCIBind** handle, OCIError* error, const char* name,
                  int32_t name_length, void* values, int32_t size, uint16_t type, void* indicators,
                  uint16_t* lengths, uint16_t* codes, uint32_t most_elements, uint32_t* elements,
                  uint32_t mode) {
    return guarded(error, {statement}, [&] {
        // A length of -1 announces a name that ends with a zero. The colon is part of the name and
        // is kept.
        expect(name_length == -1 && name[0] == ':' && mode == OCI_DEFAULT, "OCIBindByName");
        check_bind(size, type, lengths, codes, most_elements, elements, "OCIBindByName");
        return bind(
            statement, handle,
            {{static_cast<char*>(values), size, type, static_cast<int16_t*>(indicators), lengths, codes},
             name});
    });
}

int OCIStmtExecute(OCISvcCtx* service, OCIStmt* statement, OCIError* error, uint32_t iterations,
                   uint32_t offset, const OCISnapshot*, OCISnapshot*, uint32_t mode) {
    return guarded(error, {session_of(service), statement}, [&] {
        expect(offset == 0 && (mode == OCI_DEFAULT || mode == OCI_COMMIT_ON_SUCCESS), "OCIStmtExecute");
        Session& session = *session_of(service);
        // The kind of the text is decided before the iterations, so a block runs once whatever
        // their number.
        if (strncasecmp(statement->text.c_str(), "begin", 5) == 0) {
            run_block(session, *statement);
        } else if (statement->text == "SET CONSTRAINTS ALL IMMEDIATE") {
            session.check_constraints();
        } else if (iterations == 0) {
            // Nothing is fetched yet. The statement is kept for OCIStmtFetch2, while the rows of
            // other statements run to their end inside run_rows.
            statement->statement = std::make_unique<Statement>(session, statement->text);
            describe(*statement);
            if (statement->columns.empty()) throw Failure{24333, "", "zero iteration count"};
            statement->state = OCIStmt::rows;
        } else {
            run_rows(session, *statement, iterations);
        }
        // Returns ahead of the commit: after a warning the work is still uncommitted, even with
        // OCI_COMMIT_ON_SUCCESS, and the caller has to decide about it.
        if (session.take_warning()) return OCI_SUCCESS_WITH_INFO;  // which may not count as the success
        if (mode == OCI_COMMIT_ON_SUCCESS) commit(session);
        return OCI_SUCCESS;
    });
}

int OCIDefineByPos(OCIStmt* statement, OCIDefine** handle, OCIError* error, uint32_t position, void* values,
                   int32_t size, uint16_t type, void* indicators, uint16_t* lengths, uint16_t* codes,
                   uint32_t mode) {
    return guarded(error, {statement}, [&] {
        // LONG columns are fetched in pieces and everything else as text, so numbers and dates
        // need a define of type SQLT_STR, too.
        const bool in_pieces = type == SQLT_LNG || type == SQLT_LBI;
        expect(in_pieces ? mode == OCI_DYNAMIC_FETCH : type == SQLT_STR && mode == OCI_DEFAULT,
               "OCIDefineByPos");
        // Columns have to be defined from 1 on without gaps, and only after the query was
        // executed. That is what makes define i belong to column i.
        expect(!*handle && position == statement->defines.size() + 1 && position <= statement->columns.size(),
               "OCIDefineByPos");
        OCIDefine& define = statement->defines.emplace_back();
        static_cast<Elements&>(define) = {static_cast<char*>(values),        size,    type,
                                          static_cast<int16_t*>(indicators), lengths, codes};
        *handle = &define;
        return OCI_SUCCESS;
    });
}

int OCIStmtFetch2(OCIStmt* statement, OCIError* error, uint32_t rows, uint16_t orientation, int32_t,
                  uint32_t mode) {
    return guarded(error, {statement}, [&] {
        expect(orientation == OCI_FETCH_NEXT && mode == OCI_DEFAULT, "OCIStmtFetch2");
        // Zero rows cancel the query. The statement is rewound, and a further fetch is out of
        // sequence until it is executed again.
        if (rows == 0) {
            statement->state = OCIStmt::ended;
            statement->statement->rewind();
            return int(OCI_SUCCESS);
        }
        if (statement->state == OCIStmt::none || statement->state == OCIStmt::ended) {
            throw Failure{1002, "", "fetch out of sequence"};
        }
        OCIDefine& first = statement->defines.at(0);
        // The first column decides for the whole query. A fetch in pieces serves this column
        // alone, and one row at a time.
        if (first.type == SQLT_STR) return fetch_rows(*statement, rows);
        expect(rows == 1, "OCIStmtFetch2");
        return fetch_pieces(*statement, first);
    });
}

int OCIStmtSetPieceInfo(void* handle, uint32_t type, OCIError* error, const void* buffer, uint32_t* length,
                        uint8_t piece, const void* indicator, uint16_t*) {
    return guarded(error, {handle}, [&] {
        auto& define = *static_cast<OCIDefine*>(handle);
        // The piece is the first for as long as nothing of the value has been delivered.
        expect(type == OCI_HTYPE_DEFINE && piece == (define.delivered ? OCI_NEXT_PIECE : OCI_FIRST_PIECE),
               "OCIStmtSetPieceInfo");
        // Only noted here: the next fetch writes to the buffer, the length and the indicator, so
        // they must last until then.
        define.buffer = const_cast<void*>(buffer);
        define.length = length;
        define.indicator = static_cast<int16_t*>(const_cast<void*>(indicator));
        return OCI_SUCCESS;
    });
}

int OCIParamGet(const void* handle, uint32_t type, OCIError* error, void** parameter, uint32_t position) {
    return guarded(error, {handle}, [&] {
        expect(type == OCI_HTYPE_STMT && position > 0, "OCIParamGet");
        auto& columns = const_cast<OCIStmt*>(static_cast<const OCIStmt*>(handle))->columns;
        // Positions count from 1, and this failure is how a caller finds the end of the columns.
        // The parameter stays part of the statement and lasts until the next query is described.
        if (position > columns.size()) throw Failure{24334, "", "no descriptor for this position"};
        *parameter = &columns[position - 1];
        return OCI_SUCCESS;
    });
}

int OCIAttrGet(const void* handle, uint32_t type, void* value, uint32_t* size, uint32_t attribute,
               OCIError* error) {
    return guarded(error, {handle}, [&] {
        if (type == OCI_HTYPE_STMT && attribute == OCI_ATTR_ROWS_FETCHED) {
            *static_cast<uint32_t*>(value) = static_cast<const OCIStmt*>(handle)->fetched;
            return OCI_SUCCESS;
        }
        // Apart from the number of fetched rows, only the parameters from OCIParamGet have
        // attributes here.
        expect(type == OCI_DTYPE_PARAM, "OCIAttrGet");
        const auto& column = *static_cast<const OCIParam*>(handle);
        const bool in_characters = column.type == 1 || column.type == 96;
        switch (attribute) {
            // Points into the column instead of copying, so it is valid only as long as the
            // parameter.
            case OCI_ATTR_NAME:
                *static_cast<const char**>(value) = column.name.c_str();
                *size = uint32_t(column.name.size());
                break;
            case OCI_ATTR_DATA_TYPE:
                *static_cast<uint16_t*>(value) = column.type;
                break;
            case OCI_ATTR_DATA_SIZE:
            case OCI_ATTR_CHAR_SIZE:
                *static_cast<uint16_t*>(value) = uint16_t(column.size);
                break;
            // Precision and scale are 0 for all columns, numbers included, because describe
            // doesn't keep what was declared.
            case OCI_ATTR_PRECISION:
                *static_cast<int16_t*>(value) = 0;
                break;
            case OCI_ATTR_SCALE:
                *static_cast<int8_t*>(value) = 0;
                break;
            case OCI_ATTR_CHAR_USED:
                *static_cast<uint8_t*>(value) = in_characters;
                break;
            default:
                expect(false, "OCIAttrGet");
        }
        return OCI_SUCCESS;
    });
}

int OCIAttrSet(void* handle, uint32_t type, void* value, uint32_t size, uint32_t attribute, OCIError* error) {
    return guarded(error, {handle}, [&] {
        // A server and a session are stored as pointers, while the user name and the password are
        // copied by their size and need no terminating zero.
        if (type == OCI_HTYPE_SVCCTX && attribute == OCI_ATTR_SERVER) {
            static_cast<OCISvcCtx*>(handle)->server = static_cast<OCIServer*>(value);
        } else if (type == OCI_HTYPE_SESSION && attribute == OCI_ATTR_USERNAME) {
            static_cast<OCISession*>(handle)->user.assign(static_cast<const char*>(value), size);
        } else if (type == OCI_HTYPE_SESSION && attribute == OCI_ATTR_PASSWORD) {
            static_cast<OCISession*>(handle)->password.assign(static_cast<const char*>(value), size);
        } else {
            expect(type == OCI_HTYPE_SVCCTX && attribute == OCI_ATTR_SESSION, "OCIAttrSet");
            static_cast<OCISvcCtx*>(handle)->session = static_cast<OCISession*>(value);
        }
        return OCI_SUCCESS;
    });
}

int OCIErrorGet(void* handle, uint32_t record, char*, int32_t* number, char* text, uint32_t size,
                uint32_t type) {
    if (!handle) return OCI_INVALID_HANDLE;
    const Failure& last = static_cast<OCIError*>(handle)->last;
    // There is one record at most, so a caller that reads on gets OCI_NO_DATA for the second and
    // can stop.
    if (record != 1 || type != OCI_HTYPE_ERROR || last.number == 0) return OCI_NO_DATA;
    *number = last.number;
    // A text that is longer than the buffer is cut but still terminated. The number is filled up
    // to five digits: 942 becomes ORA-00942.
    if (text) snprintf(text, size, "ORA-%05d: %s\n", last.number, last.text.c_str());
    return OCI_SUCCESS;
}

int OCITransCommit(OCISvcCtx* service, OCIError* error, uint32_t flags) {
    return guarded(error, {session_of(service)}, [&] {
        expect(flags == OCI_DEFAULT, "OCITransCommit");
        // A deferred constraint that fails comes back as number 2091, with its own number in the
        // text.
        commit(*session_of(service));
        return OCI_SUCCESS;
    });
}

int OCITransRollback(OCISvcCtx* service, OCIError* error, uint32_t flags) {
    return guarded(error, {session_of(service)}, [&] {
        expect(flags == OCI_DEFAULT, "OCITransRollback");
        session_of(service)->rollback();
        return OCI_SUCCESS;
    });
}

int OCIDescriptorAlloc(const void* parent, void** descriptor, uint32_t type, size_t, void**) {
    if (!parent || type != OCI_DTYPE_LOB) return OCI_INVALID_HANDLE;
    *descriptor = new OCILobLocator;
    return OCI_SUCCESS;
}

int OCIDescriptorFree(void* descriptor, uint32_t type) {
    if (type == OCI_DTYPE_PARAM) return OCI_SUCCESS;  // it stays with its statement
    if (!descriptor || type != OCI_DTYPE_LOB) return OCI_INVALID_HANDLE;
    delete static_cast<OCILobLocator*>(descriptor);
    return OCI_SUCCESS;
}

int OCILobCreateTemporary(OCISvcCtx* service, OCIError* error, OCILobLocator* locator, uint16_t character_set,
                          uint8_t form, uint8_t type, int cache, uint16_t duration) {
    if (!session_of(service)) abort();  // the library ends the program, too
    return guarded(error, {locator}, [&] {
        expect(character_set == 0 && form == SQLCS_IMPLICIT && cache && duration == OCI_DURATION_SESSION &&
                   (type == OCI_TEMP_BLOB || type == OCI_TEMP_CLOB),
               "OCILobCreateTemporary");
        // Creating the same locator twice counts once, since one OCILobFreeTemporary is enough for
        // it.
        if (!locator->created) service->session->temporary_lobs++;
        create_lob(*locator, type);
        return OCI_SUCCESS;
    });
}

int OCILobFreeTemporary(OCISvcCtx* service, OCIError*, OCILobLocator* locator) {
    // The check of created also keeps the session's count from falling below zero when a locator
    // is freed twice.
    if (!session_of(service) || !locator || !locator->created) return OCI_INVALID_HANDLE;
    locator->created = false;
    service->session->temporary_lobs--;
    return OCI_SUCCESS;
}

int OCILobTrim2(OCISvcCtx* service, OCIError* error, OCILobLocator* locator, uint64_t length) {
    return guarded(error, {session_of(service), locator}, [&] {
        // Trimming can only shorten, so the resize below doesn't add any bytes.
        if (!locator->created || length > locator->value.bytes.size())
            throw Failure{22275, "", "invalid LOB locator"};
        locator->value.bytes.resize(length);
        return OCI_SUCCESS;
    });
}

// Overwrites from each offset on; what lies behind stays.
int OCILobArrayWrite(OCISvcCtx* service, OCIError* error, uint32_t* count, OCILobLocator** locators,
                     uint64_t* bytes, uint64_t* characters, uint64_t* offsets, void** buffers,
                     uint64_t* lengths, uint8_t piece, void* context, void* callback, uint16_t character_set,
                     uint8_t form) {
    return guarded(error, {session_of(service), locators}, [&] {
        expect(!characters && piece == OCI_ONE_PIECE && !context && !callback && character_set == 0 &&
                   form == SQLCS_IMPLICIT,
               "OCILobArrayWrite");
        // Locators are written one after the other. A failure at one of them leaves the earlier
        // ones changed.
        for (uint32_t i = 0; i < *count; ++i) {
            if (!locators[i]->created) throw Failure{22275, "", "invalid LOB locator specified"};
            // One call may write to CLOBs or to BLOBs but not to both; the first locator sets the
            // kind.
            if (locators[i]->value.kind != locators[0]->value.kind)
                throw Failure{24801, "", "illegal parameter value in OCI lob function"};
            expect(offsets[i] >= 1 && bytes[i] > 0 && bytes[i] <= lengths[i], "OCILobArrayWrite");
            std::string& value = locators[i]->value.bytes;
            // Offsets count from 1: two bytes at offset 3 of abcdef replace cd, from start 2 to
            // end 4, and ef stays. An offset behind the end leaves a gap that the resize fills
            // with zero bytes.
            const size_t start = size_t(offsets[i] - 1), end = start + size_t(bytes[i]);
            if (value.size() < end) value.resize(end);
            memcpy(value.data() + start, buffers[i], size_t(bytes[i]));
        }
        return OCI_SUCCESS;
    });
}

// Looked up by the worker, and never called.
int OCIEnvCreate(OCIEnv**, uint32_t, const void*, void*, void*, void*, size_t, void**) {
    return not_used();
}
int OCILogoff(OCISvcCtx*, OCIError*) {
    return not_used();
}
int OCIParamSet(void*, uint32_t, OCIError*, const void*, uint32_t, uint32_t) {
    return not_used();
}
int OCIBreak(void*, OCIError*) {
    return not_used();
}
int OCILobWrite(OCISvcCtx*, OCIError*, OCILobLocator*, uint32_t*, uint32_t, void*, uint32_t, uint8_t, void*,
                void*, uint16_t, uint8_t) {
    return not_used();
}
