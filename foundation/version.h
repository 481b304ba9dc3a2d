// The version of the system, which every library and program of it reports as its own.
#pragma once

constexpr const char* system_version = "8.5.100.25";
