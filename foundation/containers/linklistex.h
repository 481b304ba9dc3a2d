// Lists of objects that carry their own link: adding one allocates nothing. An object is in at most one such
// list, must be taken out before it is destroyed, and belongs to its owner, who also guards the list.
#pragma once

struct LINKITEM {
    LINKITEM* link = nullptr;  // the next item of the list; without meaning outside of one
};

struct _LINKLIST {
    LINKITEM* head = nullptr;
    LINKITEM* tail = nullptr;
};
using LINKLIST = _LINKLIST;

// All take no list for an empty one, and do nothing without an item.
void _AppendListItem(_LINKLIST* list, LINKITEM* item);
void _PutListItem(_LINKLIST* list, LINKITEM* item);                      // in front
void _InsertListItem(_LINKLIST* list, LINKITEM* item, LINKITEM* after);  // in front for no `after`

// Take out and return an item, or nothing.
LINKITEM* _GetListItem(_LINKLIST* list);  // the first
LINKITEM* _GetEndItem(_LINKLIST* list);   // the last, found by a walk
LINKITEM* _RemoveListItem(_LINKLIST* list, LINKITEM* item);

LINKITEM* _FindListItem(const _LINKLIST* list, LINKITEM* item);  // the item if it is in the list
LINKITEM* _PrevListItem(const _LINKLIST* list, LINKITEM* item);
int _ItemCount(const _LINKLIST* list);  // counts them

constexpr auto* AppendListItem = _AppendListItem;
constexpr auto* GetListItem = _GetListItem;
constexpr auto* RemoveListItem = _RemoveListItem;

// The same for objects of a class that has LINKITEM among its bases.
template <class T>
class LINKLISTEX : public _LINKLIST {
public:
    T* AppendItem(T* t) {
        _AppendListItem(this, t);
        return t;
    }
    T* AddItem(T* t) { return AppendItem(t); }
    T* GetItem() { return static_cast<T*>(_GetListItem(this)); }  // takes the first one out
    T* PeekItem() const { return static_cast<T*>(head); }
    T* RemoveItem(T* t) { return static_cast<T*>(_RemoveListItem(this, t)); }
    T* FindItem(T* t) const { return static_cast<T*>(_FindListItem(this, t)); }
    // The next item, or the first for none. A walk that removes an item fetches the next one first.
    T* EnumItem(T* item) const {
        return item ? static_cast<T*>(static_cast<LINKITEM*>(item)->link) : PeekItem();
    }
    int ItemCount() const { return _ItemCount(this); }
};
