// What clients have changed of the served objects, as a text beside their description. It has the same form,
// with objects alone. Each of its lines takes the place of those of its name there; one without "=" only
// takes them away.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "standins/configuration_service/description.h"

// Changes the objects as the text says. `notes` tells where it differs from the description: values that it
// hides, and objects that are not there; `wrong`, what can't be understood. Neither has a value, which may be
// a secret.
void apply_changes(const std::string& text, Description& description, std::vector<std::string>& wrong,
                   std::vector<std::string>& notes);

// The text with one more change, after which the object is as `after`. Nothing when lines can't say that, as
// with a line break in a value, or when the text is wrong.
std::optional<std::string> add_change(const std::string& text, const ServedObject& before, const void* after);
