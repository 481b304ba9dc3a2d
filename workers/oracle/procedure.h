// Calls of stored procedures, which answer output parameters, and no rows.
#pragma once

#include "workers/framework/procedure_call.h"
#include "workers/oracle/connection.h"

// Null after a failure.
std::unique_ptr<DBSPResult> call_procedure(DBConnection& connection, const char* call);
