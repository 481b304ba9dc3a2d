// A pointer to an object that counts its own references.
#pragma once

#include <utility>

namespace gservice {

// T has AddRef() and Release(), and destroys itself when its last reference goes.
template <class T>
class smart_ptr {
public:
    smart_ptr() = default;
    smart_ptr(T* ptr) : p(ptr) {
        if (p) p->AddRef();
    }
    smart_ptr(const smart_ptr& lp) : smart_ptr(lp.p) {}
    ~smart_ptr() {
        if (p) p->Release();
    }

    T* operator=(T* lp) {
        if (lp) lp->AddRef();  // first: it may be the object that is held already
        if (T* old = std::exchange(p, lp)) old->Release();
        return lp;
    }
    T* operator=(const smart_ptr& lp) { return operator=(lp.p); }

    operator T*() const { return p; }
    T* operator->() const { return p; }
    bool operator==(T* pT) const { return p == pT; }
    bool operator==(const smart_ptr& other) const { return p == other.p; }

protected:
    T* p = nullptr;
};

}  // namespace gservice
