// The program's local text file of sections and their options:
//     [kestrin]
//     host=10.0.0.1
// kept in memory, asked and changed there, and written back with its comments. An older form, made of the
// words "server", "option" and their names, is read too. Comment lines begin with ';' or '#'.
//
// One file is current at a time. One thread uses all this, in practice during start-up. Texts handed out stay
// valid until their option is changed or removed, or the sections are dropped.
#pragma once

#include <cstdio>

struct xkv_list_tag;

// Files. No name: pembrel.conf in the folder PEMBREL_HOME, or in the current one.
int conf_read_file(const char* file_name);         // 0 or -1; nothing is read while sections are loaded
int conf_re_read_file(const char* file_name);      // a failure keeps the sections that were there
int conf_set_current_file(const char* file_name);  // read, or taken up as left; 1: it is the current one
const char* conf_get_current_file();
void conf_clear_all();
int conf_write_file(const char* file_name);  // all or nothing: 0 or -1; no name: to standard output
void conf_print_options(FILE* stream);

// Sections and options by their exact names; the first of several.
const char* conf_get_option(const char* section, const char* option);
int conf_is_server_exist(const char* section);       // 1 or 0
const char* conf_get_next_num_server(int index);     // the section at this place
const char* conf_get_next_server(const char* name);  // the section before this one; null: the last
const char* conf_get_next_option(const char* section, const char* option);  // the option after this one
const char* conf_find_server_name(const char* home_location, const char* server_type);
int conf_walk_server(const char* section, int (*callback)(const char* name, const char* value));
xkv_list_tag* conf_to_xkvlist(const char* section);  // the caller's; null when there is no such section

// In memory only. A text with a line break is refused, as the file couldn't hold it.
void conf_set_option(const char* section, const char* option, const char* value);
void conf_clear_option(const char* section, const char* option);

// The same with option names in any letter case.
const char* GetOption(const char* pszSection, const char* pszOption, const char* pszDefaultValue);
const char* GetOptionEx(const char* pszSection, const char* pszOption, const char* pszAliasOption,
                        const char* pszDefaultValue);
void SetOption(const char* pszSection, const char* pszOption, const char* pszValue);  // no value: unchanged
void ClearOption(const char* pszSection, const char* pszOption);
void ClearSection(const char* server_name);  // its options; the section stays
