// Text between UTF-8 and the local code page, which the environment names once for the whole process.
#pragma once

#include <cstddef>
#include <optional>
#include <string>

#include "foundation/text/GSString.h"

enum GCodePage : int { G_LOCAL_CP = 0, G_UTF8_CP = 1 };

class GStringTranscoder {
public:
    enum ReturnCode : int {
        OK = 0,
        ERROR_TRANSCODING = 1,
        ERROR_TRANSCODER_NOT_AVAILABLE = 2,
        ERROR_MEMORY_ALLOCATION = 3,
    };

    static const GStringTranscoder& GetInstance();  // the process's own
    explicit GStringTranscoder(std::string localCodePage) : m_localCodePage(std::move(localCodePage)) {}

    // From VTRX_TRANSLOCALCP, the locale, LC_ALL, LC_CTYPE or LANG: the part after the first dot, as in
    // en_US.UTF-8; else iso-8859-1.
    static std::string DetermineLocalCodePage();

    const char* GetOSCodePage(GCodePage codePage) const;
    // After an error `result` holds what came before it.
    ReturnCode Convert(const CGSString& source, CGSString& result, GCodePage from, GCodePage to) const;
    ReturnCode TranscodeToUTF8(const CGSString& source, CGSString& result) const;
    static CGSString GetErrorMessage(ReturnCode code);

private:
    std::string m_localCodePage;
};

// 1, or 0 with `dest` empty when the text can't be converted or doesn't fit.
int convertFromUTF8(const char* source, char* dest, size_t destSize);
int convertToUTF8(const char* source, char* dest, size_t destSize);

// What the command line names, for a server that keeps UTF-8; nothing when it can't be told in that.
std::optional<std::string> local_text_in_utf8(const std::string& text);

// Measures the first `length` characters, or all for 0: stores their bytes, gives their number.
size_t UTF8GetSizeByLength(const char* source, size_t length, size_t& bytes);
