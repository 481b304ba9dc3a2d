// Finds in the configuration how the log database is reached. Main thread.
#pragma once

#include "server/configuration/configuration.h"
#include "server/log_database.h"

// Reads the access server that `application` has a connection to, and the servers behind it.
LogDatabaseSettings find_access_server(CGCfgConnection& configuration, SharedApplication application,
                                       SharedHost host);
