// Readable text of a TKVList for logs and traces, with the installed print filter applied to every pair.
#pragma once

#include <cstdio>

#include "foundation/lists/kvlist.h"

void TKVListPrint(FILE* f, const TKVList* list, const char* header);  // no stream: the libraries' print hook

// The compact form, through a caller's print function, whose result is ignored.
using kvlist_print_proc_t = int (*)(void* context, const char* format, ...);
void TKVListPrint2(void* context, kvlist_print_proc_t proc, const TKVList* list);
void TKVListPrint2Packed(void* context, kvlist_print_proc_t proc, const void* packed, int size);

int kv_list_set_max_bin_printable(int limit);  // of TKVListPrint; below 0: none. The previous limit
