// The life of a worker program: its main makes the vendor's manager and hands over.
#pragma once

#include "workers/framework/interfaces.h"

// The exit code of the program. Without the hub's arguments it only prints the versions.
int dravel(int argc, char** argv, char** envp, IDBManager* manager);
