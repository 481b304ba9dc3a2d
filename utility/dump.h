// Objects as text that scripts read: lines of a name, "=" and a value, or with -s a file for each field.
#pragma once

#include "configuration/items/cfgalloc.h"
#include "utility/command_line.h"

// The fields that the operation names, or all. The first failure is the result; only a name that can't be one
// keeps the fields after it from being written.
EUtilResultCode print_object(const Operation& operation, const quorvane::Item& object);
