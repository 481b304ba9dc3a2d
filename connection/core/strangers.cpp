/*
 * Keeps clients that have sent no message yet from using up time and descriptors. Accepted ones
 * queue up by age; fail_oldest walks the queue from the front, drops who has since sent something,
 * and ends the first that is still silent. A Turn bounds their time in a pass and sets from it how
 * many may be accepted in the next.
 */
#include "connection/core/strangers.h"

#include <cerrno>

#include "connection/core/engine.h"
#include "connection/transport/fd_port.h"
#include "foundation/text/print_hook.h"
#include "foundation/threads/seldom.h"

namespace quorvane {

bool Strangers::is_one(const ConnectionPort& port) const {
    return lib_.limits.silent_give_way && !port.bytes_received() && port.GetState() != PORT_STATE_LISTEN;
}

// No more of them come in than had their turn.
Strangers::Turn::~Turn() {
    // If time ran out after three, three are accepted. At least one is served by then, so this
    // never falls to 0.
    strangers_.most_accepts_ = all_served_ ? accepts_of_a_pass : served_;
}

void Strangers::accepted(int fd) {
    if (!lib_.limits.silent_give_way) return;
    newcomers_.push_back(lib_.id_of(fd));
    if (newcomers_.size() <= 2 * lib_.table_size()) return;
    std::erase_if(newcomers_, [this](DescriptorId id) {
        const Visit port = lib_.find(id);
        return !port || port->bytes_received();
    });
}

bool Strangers::fail_oldest() {
    int patience = 100;  // for those who have sent more than is read at once: they are looked at again later
    // Counts the entries at the start, so that one put back is not met twice.
    for (size_t left = newcomers_.size(); left && patience && !newcomers_.empty(); --left) {
        const DescriptorId id = newcomers_.front();
        newcomers_.pop_front();
        const Visit port = lib_.find(id);
        if (!port || port->bytes_received() || port->GetState() == PORT_STATE_ERROR) continue;
        port->transport().handle_ready(READABLE);  // a message may have arrived
        if (port->closed()) return true;
        if (port->bytes_received() || port->GetState() == PORT_STATE_ERROR) continue;
        if (conn_arrived(id.fd).unread) {
            newcomers_.push_back(id);
            --patience;
            continue;
        }
        static Seldom times;
        char address[300];
        if (const int count = times.happened())
            comlib_printf(2109,
                          "A client at %s had sent no message and gave its place to a new one (%d times)\n",
                          ConnAddressToStringDebug(&port->address[1], address, sizeof address), count);
        port->RaiseException(CONN_ERROR_MEMORY, EMFILE, nullptr);
        return true;
    }
    return false;
}

}  // namespace quorvane
