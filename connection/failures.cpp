#include "connection/failures.h"

#include "connection/results.h"

using namespace quorvane;

static thread_local ConnFailure last_failure;

const ConnFailure& ConnLastFailure() {
    return last_failure;
}

void conn_begin_attempt() {
    last_failure = {};
}

void conn_tell_failure(int result, const std::string& reason) {
    last_failure = {result, reason};
}

int conn_end_attempt(int result) {
    if (result < CONN_ERROR_INIT)
        last_failure.result = 0;
    else if (!last_failure.result)
        last_failure = {result, result == CONN_ERROR_RESOLVE   ? "unknown host"
                                : result == CONN_ERROR_TIMEOUT ? "no answer"
                                : result == CONN_ERROR_CONNECT ? "closed by the other side"
                                                               : ConnGetErrorName(result)};
    return result;
}
