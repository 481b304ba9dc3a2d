// Who this program is: its name and the versions of its parts.
#pragma once

extern const char program_name[];  // "Quorvane"
extern const char build[];         // the date
extern const char rights_notice[];

// The versions of the program and its libraries: for the log, and as the text that heads each of its
// segments.
void PrintVersions();
void InitLogHeader();
