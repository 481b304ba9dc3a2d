// Configuration items as packed text, in either form: a packer at the right protocol, an item, and the fields
// of its record one after the other.
#pragma once

#include "configuration/codec/cfgpackutil.h"
#include "configuration/model/cfgrecord.h"

// From COCT_OBJECT on, in the order of quorvane::Family.
enum __cfgobj_class_t : int { COCT_UNKNOWN = 0, COCT_OBJECT, COCT_DELTA, COCT_BRIEF, COCT_STRUCT };

// An item on its way to or from a packer, whose type is known only by number. It doesn't own the item.
struct cfgobj_processor {
    __cfgobj_class_t object_class = COCT_UNKNOWN;
    int object_type = 0;  // the object type; of a structure, its id in the dictionary
    void* object_data = nullptr;

    cfgobj_processor() = default;
    cfgobj_processor(__cfgobj_class_t item_class, int type, void* data)
        : object_class(item_class), object_type(type), object_data(data) {}
    cfgobj_processor(const quorvane::Record& record, void* data)
        : cfgobj_processor(__cfgobj_class_t(COCT_OBJECT + int(record.family)), record.id, data) {}
    // "CfgHost" or "CfgDeltaHost"; for any other name an empty handle.
    explicit cfgobj_processor(const char* name);

    // Both do nothing, and succeed, for a number that names nothing that travels alone.
    bool pack(cfg_pack_interface& packer) const;
    // Reads into `object_data`, or into a new item when there is none. The caller frees it, also after a
    // failure.
    bool unpack(cfg_pack_interface& packer);
};

namespace quorvane {

// One element of any type. `item` points to the number, text, list or record; all but numbers may be null.
bool pack_item(cfg_pack_interface& packer, const char* name, unsigned id, Type type, const void* item,
               bool encrypt = false);
// Reads into the item, or into a new one when it is null. An absent element makes it null.
bool unpack_item(cfg_pack_interface& packer, Type type, void*& item, bool decrypt = false);

}  // namespace quorvane

extern "C" {

// An object or delta as a text of its own, at the latest protocol, and back. A text is released with free(),
// an item with ConfFreeObject. Whoever reads must have the pack type set under which the text was written.
char* PackCfgObjectToString(void* object, int object_type, int is_delta);     // always null
char* PackCfgObjectToStringEx(void* object, int object_type, int is_delta);   // name and value
char* PackCfgObjectToStringNew(void* object, int object_type, int is_delta);  // tagged

// A name-and-value text tells what it holds, and the reader tells it through the pointers. For a tagged text
// they must say it. Nothing for a text that can't be read.
void* UnpackCfgObjectFromString(const char* str, int* object_type, int* is_delta);
void* UnpackCfgObjectFromStringNew(const char* str, int* object_type, int* is_delta);
void* UnpackCfgObjectFromString2(const char* str, int* object_type, int* is_delta, int protocol,
                                 int format);  // 0: name and value, else tagged
}
