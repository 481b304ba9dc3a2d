// Numbers that stand for counted objects, so that plain code can keep them. A handle that has been freed is
// refused for good, also when its place in the table is in use again.
#pragma once

#include "foundation/threads/threads.h"

using GHANDLE = int;

// The table has 1024 places, or 1025 to 65534 when asked for before the first handle. Gives their number.
int InitHandleTable(int count);

// Any thread may call these, and the objects may call back from QueryInterface() and Release(), which the
// table calls without a lock: so they count their references atomically. -1 stands for no object, a full
// table or a handle that isn't valid.
GHANDLE AllocHandle(IGUnknown* obj);  // holds a reference until it is freed
int FreeHandle(GHANDLE handle);
int GetObjectFromHandle(GHANDLE handle, IGUnknown** object,
                        const _G_UUID& riid);                 // the reference is the caller's
int ReleaseHandleObject(GHANDLE handle, IGUnknown* hObject);  // gives it back; the references left
