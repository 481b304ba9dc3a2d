// What a worker has to tell. Lines wait until the request is done, or is about to fail, and then travel to
// the hub, which writes them into its own log.
#pragma once

#include <cstdarg>
#include <string>

extern int Verbose;  // 0: hardly anything; above 2: everything
extern int Debug;

// A line, with its "\n"; lines of more than 2500 bytes are cut.
void dblog(const char* format, ...) __attribute__((format(printf, 1, 2)));
void vdblog(const char* format, va_list arguments);
// The same, and it becomes the text of the current error. For failures that the database knows nothing of.
void dberrlog(const char* format, ...) __attribute__((format(printf, 1, 2)));
void dblogstmt(const char* prefix, const char* statement);                       // unless Verbose is 0
void fatalerror(const char* format, ...) __attribute__((format(printf, 1, 2)));  // to standard error, at once

// At most this many bytes of a text, none of its characters cut in two.
std::string cut_text(std::string text, size_t size);

// ---- for the framework --------------------------------------------------------------------------

// Whose log it is, and how it travels; until then only dblogexit writes it out.
void open_log(const char* vendor, const std::string& identity, void (*ship)(const std::string& text));
void StartProfileTimer();      // a request's work begins now
void log_request(int id);      // the next line names this request
int GetProfileTimer();         // milliseconds since it began
void flushlog();               // to the hub
void dblogexit();              // to standard error
std::string take_log_error();  // the text of the last dberrlog, once
