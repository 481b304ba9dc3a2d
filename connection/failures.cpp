/*
 * Keeps one failure record for each thread: beginning an attempt clears it, the layers overwrite
 * it as they learn more, and ending the attempt settles what is left.
 */
#include "connection/failures.h"

#include "connection/of_this_thread.h"
#include "connection/results.h"

using namespace quorvane;

const ConnFailure& ConnLastFailure() {
    return of_this_thread<ConnFailure>();
}

void conn_begin_attempt() {
    of_this_thread<ConnFailure>() = {};
}

void conn_tell_failure(int result, const std::string& reason) {
    of_this_thread<ConnFailure>() = {result, reason};
}

int conn_end_attempt(int result) {
    ConnFailure& last_failure = of_this_thread<ConnFailure>();
    // Success resets only the number, so a reason told on the way can still be read.
    if (result < CONN_ERROR_INIT)
        last_failure.result = 0;
    else if (!last_failure.result)
        last_failure = {result, result == CONN_ERROR_RESOLVE   ? "unknown host"
                                : result == CONN_ERROR_TIMEOUT ? "no answer"
                                : result == CONN_ERROR_CONNECT ? "closed by the other side"
                                                               : ConnGetErrorName(result)};
    return result;
}
