#pragma once

#include <atomic>
#include <climits>
#include <concepts>
#include <cstddef>
#include <functional>
#include <utility>

// The engine's reference counting. vRefPtr holds a vRefPtrObject; vSmartPtr and vWeakPtr hold a
// vSmartPtrObject. A fresh object has count 0, so that a creation function can return a raw pointer whose
// first holder takes it over. All pointers keep the counter beside the object's address: a header may store,
// copy and destroy them with T only declared.

namespace ONK {

// Base of the objects held by vRefPtr.
class vRefPtrObject {
public:
    // deleteAtZero: false for objects that somebody else owns, on the stack or as a member.
    explicit vRefPtrObject(bool deleteAtZero = true) : m_DeleteAtZero(deleteAtZero) {}
    vRefPtrObject(const vRefPtrObject& other) : m_DeleteAtZero(other.m_DeleteAtZero) {}
    // The count belongs to the place, not to the value.
    vRefPtrObject& operator=(const vRefPtrObject&) { return *this; }

    virtual int GetReferenceCount() const;
    // The last Release calls it: _Destroy, then the deletion.
    virtual void Destroy();
    virtual void _Construct() {}
    virtual void _Destroy() {}
    virtual ~vRefPtrObject() = default;

    void AddRef() const { m_References.fetch_add(1, std::memory_order_relaxed); }
    // For tables that don't hold their objects: only joins holders that exist.
    bool TryAddRef() const {
        int references = m_References.load(std::memory_order_relaxed);
        while (references > 0) {
            if (m_References.compare_exchange_weak(references, references + 1, std::memory_order_acquire,
                                                   std::memory_order_relaxed)) {
                return true;
            }
        }
        return false;
    }
    void Release() const {
        if (m_References.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            const_cast<vRefPtrObject*>(this)->Destroy();
        }
    }

private:
    mutable std::atomic<int> m_References{0};
    const bool m_DeleteAtZero;
};

class vSmartPtrObject;

namespace detail {

// Set in a strong count while its object is being deleted: references that the destructor takes and drops
// again must neither end the object twice nor let a weak reference revive it.
inline constexpr int kDying = INT_MIN;

// The counts of one vSmartPtrObject. Outlives the object while weak references exist.
class vSmartPtrLink {
public:
    explicit vSmartPtrLink(vSmartPtrObject* object) : m_Object(object) {}

    void AddStrong() { m_Strong.fetch_add(1, std::memory_order_relaxed); }
    // Only joins holders that exist: never revives an object at 0.
    bool TryAddStrong() {
        int strong = m_Strong.load(std::memory_order_relaxed);
        while (strong > 0) {
            if (m_Strong.compare_exchange_weak(strong, strong + 1, std::memory_order_acquire,
                                               std::memory_order_relaxed)) {
                return true;
            }
        }
        return false;
    }
    void ReleaseStrong() {
        if (m_Strong.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            _DestroyObject();
        }
    }
    void MarkDying() { m_Strong.store(kDying, std::memory_order_relaxed); }
    int GetStrong() const { return m_Strong.load(std::memory_order_acquire) & ~kDying; }

    void AddWeak() { m_Weak.fetch_add(1, std::memory_order_relaxed); }
    void ReleaseWeak() {
        if (m_Weak.fetch_sub(1, std::memory_order_acq_rel) == 1) {
            delete this;
        }
    }
    int GetWeak() const { return m_Weak.load(std::memory_order_acquire) - 1; }

private:
    void _DestroyObject();

    std::atomic<int> m_Strong{0};
    std::atomic<int> m_Weak{1};  // one of them is the object's own
    vSmartPtrObject* const m_Object;
};

}  // namespace detail

// Base of the objects held by vSmartPtr and vWeakPtr.
class vSmartPtrObject {
public:
    // deleteAtZero: false for objects that somebody else owns, on the stack or as a member.
    explicit vSmartPtrObject(bool deleteAtZero = true);
    vSmartPtrObject(const vSmartPtrObject& other) : vSmartPtrObject(other.m_DeleteAtZero) {}
    vSmartPtrObject& operator=(const vSmartPtrObject&) { return *this; }

    virtual ~vSmartPtrObject();
    // Exactly the number of vSmartPtr on the object; caches purge by it.
    virtual int GetReferenceCount() const;
    virtual int GetWeakReferenceCount() const;
    // The last vSmartPtr calls it: _Destroy, then the deletion.
    virtual void Destroy();
    virtual void _Destroy() {}

    detail::vSmartPtrLink* GetLink() const { return m_Link; }

private:
    detail::vSmartPtrLink* const m_Link;
    const bool m_DeleteAtZero;
};

namespace detail {

// What one reference of each kind is counted by.
struct vRefCount {
    using Counter = const vRefPtrObject;
    static Counter* Of(const vRefPtrObject* object) { return object; }
    static void Add(Counter* counter) { counter->AddRef(); }
    static void Release(Counter* counter) { counter->Release(); }
};
struct vStrongCount {
    using Counter = vSmartPtrLink;
    static Counter* Of(const vSmartPtrObject* object) { return object->GetLink(); }
    static void Add(Counter* counter) { counter->AddStrong(); }
    static void Release(Counter* counter) { counter->ReleaseStrong(); }
};
struct vWeakCount {
    using Counter = vSmartPtrLink;
    static Counter* Of(const vSmartPtrObject* object) { return object->GetLink(); }
    static void Add(Counter* counter) { counter->AddWeak(); }
    static void Release(Counter* counter) { counter->ReleaseWeak(); }
};

// One reference on an object, or none.
template <class T, class Count>
class vReference {
public:
    vReference() = default;
    vReference(std::nullptr_t) {}
    vReference(T* object) : m_Object(object), m_Counter(object ? Count::Of(object) : nullptr) { _Add(); }

    vReference(const vReference& other) : m_Object(other.m_Object), m_Counter(other.m_Counter) { _Add(); }
    vReference(vReference&& other) noexcept
        : m_Object(std::exchange(other.m_Object, nullptr)),
          m_Counter(std::exchange(other.m_Counter, nullptr)) {}
    template <class U>
    requires std::convertible_to<U*, T*> vReference(const vReference<U, Count>& other)
        : m_Object(other.m_Object), m_Counter(other.m_Counter) {
        _Add();
    }
    template <class U>
    requires std::convertible_to<U*, T*> vReference(vReference<U, Count>&& other)
    noexcept
        : m_Object(std::exchange(other.m_Object, nullptr)),
          m_Counter(std::exchange(other.m_Counter, nullptr)) {}

    // By value: the old object is released last, when this pointer already holds the new one.
    vReference& operator=(vReference other) noexcept {
        std::swap(m_Object, other.m_Object);
        std::swap(m_Counter, other.m_Counter);
        return *this;
    }

    ~vReference() {
        if (m_Counter) {
            Count::Release(m_Counter);
        }
    }

    void Reset() { *this = vReference(); }

protected:
    // Takes over a reference that was added already.
    vReference(T* object, typename Count::Counter* counter) : m_Object(object), m_Counter(counter) {}

    T* m_Object = nullptr;
    typename Count::Counter* m_Counter = nullptr;

private:
    template <class, class>
    friend class vReference;

    void _Add() {
        if (m_Counter) {
            Count::Add(m_Counter);
        }
    }
};

// A reference that keeps its object alive and so may be looked through. Compares by address.
template <class T, class Count>
class vStrongReference : public vReference<T, Count> {
public:
    using vReference<T, Count>::vReference;

    T* Get() const { return this->m_Object; }
    T* operator->() const { return this->m_Object; }
    T& operator*() const { return *this->m_Object; }
    explicit operator bool() const { return this->m_Object != nullptr; }

    // Raw pointers are compared as such: a temporary reference would end a fresh object.
    bool operator==(const T* object) const { return this->m_Object == object; }
    template <class U>
    bool operator==(const vStrongReference<U, Count>& other) const {
        return this->m_Object == other.Get();
    }
    template <class U>
    bool operator<(const vStrongReference<U, Count>& other) const {
        return std::less<const void*>()(this->m_Object, other.Get());
    }
};

}  // namespace detail

// Strong reference on a vRefPtrObject.
template <class T>
class vRefPtr : public detail::vStrongReference<T, detail::vRefCount> {
public:
    using detail::vStrongReference<T, detail::vRefCount>::vStrongReference;
};

template <class T>
class vWeakPtr;

// Strong reference on a vSmartPtrObject.
template <class T>
class vSmartPtr : public detail::vStrongReference<T, detail::vStrongCount> {
public:
    using detail::vStrongReference<T, detail::vStrongCount>::vStrongReference;

private:
    friend class vWeakPtr<T>;
    vSmartPtr(T* object, detail::vSmartPtrLink* link)
        : detail::vStrongReference<T, detail::vStrongCount>(object, link) {}
};

// Weak reference on a vSmartPtrObject: never keeps it alive. May be taken from inside the object's
// constructor.
template <class T>
class vWeakPtr : public detail::vReference<T, detail::vWeakCount> {
public:
    using detail::vReference<T, detail::vWeakCount>::vReference;
    template <class U>
    requires std::convertible_to<U*, T*> vWeakPtr(const vSmartPtr<U>& strong) : vWeakPtr(strong.Get()) {}

    // Null when the object is dead or nobody holds it; safe against a last release on another thread.
    vSmartPtr<T> Lock() const {
        if (this->m_Counter && this->m_Counter->TryAddStrong()) {
            return vSmartPtr<T>(this->m_Object, this->m_Counter);
        }
        return {};
    }
};

}  // namespace ONK
