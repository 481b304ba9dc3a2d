// A text that may be null, for whoever can't take null.
#pragma once

namespace quorvane {

inline const char* text(const char* s) {
    return s ? s : "";
}

}  // namespace quorvane
