// What the client of the agent and the agent say to each other: binary attribute messages in simple framing.
#pragma once

enum TSVKMessage : unsigned {
    SVK_REGISTER = 1,         // client: DBID, name, type, process id, status, run mode, description
    SVK_STATUS = 2,           // client: status
    SVK_SET_RUN_MODE = 3,     // agent: run mode, number
    SVK_RUN_MODE_ANSWER = 4,  // client: the same number, result
    SVK_CHECK = 5,            // agent: number
    SVK_CHECK_ANSWER = 6,     // client: the same number, status
    SVK_EXIT = 7,             // client
};

enum TSVKAttribute : unsigned {
    SVKATTR_DBID = 0,
    SVKATTR_NAME = 1,  // text
    SVKATTR_TYPE = 2,
    SVKATTR_PROCESS = 3,
    SVKATTR_STATUS = 4,    // TAppLiveStatus
    SVKATTR_RUN_MODE = 5,  // TAppRunMode
    SVKATTR_NUMBER = 6,    // of a request
    SVKATTR_RESULT = 7,    // 1: the run mode was taken
    // A packed XKVList: the texts "version", "command-line" and "work-directory", the numbers "auto-restart"
    // (0 or 1), "startup-timeout", "shutdown-timeout" and "check-interval".
    SVKATTR_DESCRIPTION = 29,
};
