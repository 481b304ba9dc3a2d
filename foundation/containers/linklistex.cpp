#include "foundation/containers/linklistex.h"

void _InsertListItem(_LINKLIST* list, LINKITEM* item, LINKITEM* after) {
    if (!list || !item) return;
    LINKITEM*& place = after ? after->link : list->head;
    item->link = place;
    place = item;
    if (!item->link) list->tail = item;
}
void _AppendListItem(_LINKLIST* list, LINKITEM* item) {
    _InsertListItem(list, item, list ? list->tail : nullptr);
}
void _PutListItem(_LINKLIST* list, LINKITEM* item) {
    _InsertListItem(list, item, nullptr);
}

LINKITEM* _RemoveListItem(_LINKLIST* list, LINKITEM* item) {
    if (!_FindListItem(list, item)) return nullptr;
    LINKITEM* previous = _PrevListItem(list, item);
    (previous ? previous->link : list->head) = item->link;
    if (list->tail == item) list->tail = previous;
    return item;
}
LINKITEM* _GetListItem(_LINKLIST* list) {
    return list ? _RemoveListItem(list, list->head) : nullptr;
}
LINKITEM* _GetEndItem(_LINKLIST* list) {
    return list ? _RemoveListItem(list, list->tail) : nullptr;
}

LINKITEM* _FindListItem(const _LINKLIST* list, LINKITEM* item) {
    LINKITEM* at = list ? list->head : nullptr;
    while (at && at != item) at = at->link;
    return at;
}
LINKITEM* _PrevListItem(const _LINKLIST* list, LINKITEM* item) {
    LINKITEM* at = list && item && item != list->head ? list->head : nullptr;
    while (at && at->link != item) at = at->link;
    return at;
}
int _ItemCount(const _LINKLIST* list) {
    int count = 0;
    for (const LINKITEM* at = list ? list->head : nullptr; at; at = at->link) count++;
    return count;
}
