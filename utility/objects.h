// What brislet does with the configuration's objects. Each needs a log-in for the operation.
#pragma once

#include "utility/session.h"

EUtilResultCode dump_objects(const Session& session, const Operation& operation);
EUtilResultCode update_object(const Session& session, const Operation& operation);
