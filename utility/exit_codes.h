// What a run of brislet ends with. Scripts know these by number, and "brislet -e NUMBER" tells the name.
#pragma once

#define BRISLET_EXIT_CODES(CODE)        \
    CODE(urcSuccess)                    \
    CODE(urcServerNotFound)             \
    CODE(urcWrongProtocol)              \
    CODE(urcLoginIncorrect)             \
    CODE(urcNoDBAccess)                 \
    CODE(urcDbError)                    \
    CODE(urcAppSecurityViolationDBID)   \
    CODE(urcAppSecurityViolationName)   \
    CODE(urcNoPermissionsForRead)       \
    CODE(urcNoPermissionsForChange)     \
    CODE(urcObjectNotFound)             \
    CODE(urcListItemNotFound)           \
    CODE(urcUniquenessViolation)        \
    CODE(urcDependentObjects)           \
    CODE(urcIncompleteData)             \
    CODE(urcUnchangeableInfo)           \
    CODE(urcValueOutOfRange)            \
    CODE(urcUnspecifiedModification)    \
    CODE(urcDbResponseTimedOut)         \
    CODE(urcWrongAPIParameters)         \
    CODE(urcConnWriteError)             \
    CODE(urcConnReadError)              \
    CODE(urcObjectPackingError)         \
    CODE(urcUndefinedError)             \
    CODE(urcForsedDisconnect)           \
    CODE(urcReadOnlyMode)               \
    CODE(urcUnsupportedProperty)        \
    CODE(urcUnsupportedObject)          \
    CODE(urcCantOpenInputFile)          \
    CODE(urcCantOpenOutputFile)         \
    CODE(urcTimeoutExpired)             \
    CODE(urcIncorrectCommandLineSyntax) \
    CODE(urcIncorrectInputFileSyntax)   \
    CODE(urcNoSuchField)                \
    CODE(urcConfigLibraryError)         \
    CODE(urcUnsupportedField)           \
    CODE(urcConflictingPairs)           \
    CODE(urcUserBreakCaught)            \
    CODE(urcInvalidFilterValue)         \
    CODE(urcCantMakeDiffObject)         \
    CODE(urcDuplicateMatch)             \
    CODE(urcIncorrectLocalFilterSyntax) \
    CODE(urcLocalFilterUnknown)         \
    CODE(urcTooManyLocalFilters)

enum EUtilResultCode : int {
#define CODE(name) name,
    BRISLET_EXIT_CODES(CODE)
#undef CODE
};

inline constexpr const char* exit_code_names[] = {
#define CODE(name) #name,
    BRISLET_EXIT_CODES(CODE)
#undef CODE
};
