// A text that may be null, for whoever can't take null. Apart from the other helpers, as its name is one that
// applications give their variables.
#pragma once

inline const char* text(const char* s) {
    return s ? s : "";
}
