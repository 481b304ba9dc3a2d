// What callbacks of the application throw. Whatever was under way around a callback goes on as if it had
// returned, and the exception comes out of the next poll that ends on its thread. Of several the first one
// does; the log names them.
#pragma once

#include <functional>

namespace quorvane {

// The way into every callback of the application. False: it has thrown.
bool call_application(const std::function<void()>& callback);

bool has_kept();    // what the poll that begins will throw, and so shouldn't wait
void throw_kept();  // at the end of a poll

// For a call that isn't a poll to the application, but polls: nothing comes out of these.
void keep_exceptions(const std::function<void()>& call);

}  // namespace quorvane
