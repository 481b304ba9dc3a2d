// The text of a configuration file, and the sections and options that it stands for.
#pragma once

#include <list>
#include <optional>
#include <string>
#include <string_view>

namespace quorvane {

struct ConfigurationOption {
    std::string name;
    std::optional<std::string> value;
    std::string comment;  // the comment lines before it, with their line ends
    int line = 0;         // in the file, from 1; 0: from elsewhere
};

struct ConfigurationSection {
    std::string name;
    std::string comment;
    std::list<ConfigurationOption> options;
    int line = 0;  // of its header, the first if there are more
};

// Lists, so that the texts handed out stay where they are when others come and go.
struct ConfigurationText {
    std::list<ConfigurationSection> sections;
    std::string closing_comment;
};

// Adds what the text says to `into`. 0; -1 for a text in neither form; else the line that can't be
// understood, when what came before it has been added.
int read_configuration(std::string_view text, ConfigurationText& into);

std::string write_configuration(const ConfigurationText& configuration);

}  // namespace quorvane
