#pragma once
#include <Spindle/KelMutex.h>

#include <atomic>

class KelBaseUnknown;
class KelCallbackManager;

// Names a class of the host's object model and its base. One object per class, a static of the class's
// MetaObject(), so that classes can be compared by address.
class KelMetaClass {
public:
    constexpr KelMetaClass(const char* name, const KelMetaClass* base) : m_Name(name), m_Base(base) {}
    KelMetaClass(const KelMetaClass&) = delete;
    KelMetaClass& operator=(const KelMetaClass&) = delete;

    const char* GetName() const { return m_Name; }
    const KelMetaClass* GetBase() const { return m_Base; }
    // True for the class itself too.
    int IsAKindOf(const KelMetaClass* other) const;

private:
    const char* m_Name;
    const KelMetaClass* m_Base;
};

// Knows an object without keeping it alive, and outlives it. Owned by count; one per object.
class KelSysWeakRef {
public:
    KelSysWeakRef(const KelSysWeakRef&) = delete;
    KelSysWeakRef& operator=(const KelSysWeakRef&) = delete;

    int AddRef();
    int Release();
    // Null once the object is gone. Takes no reference: whoever goes on to use the object must know that
    // nobody lets go of it meanwhile.
    KelBaseUnknown* GiveObject() const { return m_Object.load(std::memory_order_acquire); }

private:
    friend class KelBaseUnknown;
    explicit KelSysWeakRef(KelBaseUnknown* object) : m_Object(object) {}
    ~KelSysWeakRef() = default;

    std::atomic<int> m_cRef{1};
    std::atomic<KelBaseUnknown*> m_Object;
};

// Base of the host's counted objects. Whoever creates one holds the first reference. Counting, weak
// references and GetCallbackManager are safe from any thread.
class KelBaseUnknown {
public:
    KelBaseUnknown() = default;
    // A copy is an object of its own: it starts with one reference and without subscribers.
    KelBaseUnknown(const KelBaseUnknown&) {}
    KelBaseUnknown& operator=(const KelBaseUnknown&) { return *this; }
    virtual ~KelBaseUnknown();

    static const KelMetaClass* MetaObject();
    // The one function that a subclass overrides to be known by its own name.
    virtual const KelMetaClass* GetMetaObject() const;
    virtual const char* IsA() const;
    virtual int IsAKindOf(const char* className) const;

    // Both answer the remaining count; the last Release deletes the object.
    virtual int AddRef() const;
    virtual int Release() const;

    // The same object every time, with a reference for the caller.
    KelSysWeakRef* GetComponentWeakRef() const;
    // The events that this object publishes.
    KelCallbackManager& GetCallbackManager() const;
    // Null when nobody has asked for them.
    KelCallbackManager* FindCallbackManager() const { return m_Callbacks.load(std::memory_order_acquire); }

protected:
    mutable std::atomic<int> m_cRef{1};

private:
    // Both are made when first asked for: most objects need neither.
    mutable std::atomic<KelSysWeakRef*> m_WeakRef{nullptr};
    mutable std::atomic<KelCallbackManager*> m_Callbacks{nullptr};
};

// The object as a T, or null when it is none. Goes by the object model, not by the language's type
// information.
template <class T>
T* KelSysDynamicCast(KelBaseUnknown* object) {
    return object != nullptr && object->GetMetaObject()->IsAKindOf(T::MetaObject()) ? static_cast<T*>(object)
                                                                                    : nullptr;
}
template <class T>
const T* KelSysDynamicCast(const KelBaseUnknown* object) {
    return KelSysDynamicCast<T>(const_cast<KelBaseUnknown*>(object));
}

// Held around the creation of host objects, in multi-process mode only.
extern constinit KelMutex s_MutexForNewKelBaseUnknown;
