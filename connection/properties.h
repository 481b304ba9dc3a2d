// The properties of a connection or server travel as one XKVList: plain keys, and the sections "transport",
// "application" and "proxy" as lists inside it. Values are texts, and a number counts as its text. These
// build and read it; 0 or -1.
#pragma once

struct xkv_list_tag;

extern "C" {

int conn_cfg_parse_properties(const char* text, xkv_list_tag* list);  // "host = srv1; port = 2020; flag"
// From a command line: -transport-KEY VALUE, -application-KEY, -proxy-KEY, -addp-KEY.
int conn_cfg_configure_properties(int argc, char** argv, xkv_list_tag* list);
int conn_cfg_configure_client(int argc, char** argv,
                              xkv_list_tag* list);  // also -host and -port, which it needs
int conn_cfg_configure_server(int argc, char** argv, int backlog, xkv_list_tag* list);  // also -port

const char* conn_cfg_get_main_option(xkv_list_tag* list, const char* key, const char* dflt);
const char* conn_cfg_get_transport_option(xkv_list_tag* list, const char* key, const char* dflt);
const char* conn_cfg_get_application_option(xkv_list_tag* list, const char* key, const char* dflt);
const char* conn_cfg_get_proxy_option(xkv_list_tag* list, const char* key, const char* dflt);

// The argument after `name`: null when none follows, `dflt` when `name` isn't there.
const char* conn_cfg_get_arg_option(int argc, char** argv, const char* name, const char* dflt);
const char* conn_cfg_get_value(int argc, char** argv, int index);  // "1" when there is none
int conn_cfg_check_prefix(const char* argument, const char* prefix);
int conn_cfg_get_substring(const char* text, int length, char* buffer, int size);

xkv_list_tag* XKVListCreateList(xkv_list_tag* list,
                                const char* name);  // an empty section; null when it fails
}
