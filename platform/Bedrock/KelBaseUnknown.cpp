/*
 * Implements the class tree, the reference counts and the weak references of the host's objects.
 * The last Release first empties the weak reference and then deletes the object, whose destructor
 * gives up the object's own share in it. Weak reference and callback manager are made on first
 * request through GetOrMake.
 */
#include <Bedrock/KelBaseUnknown.h>
#include <Bedrock/KelCallbacks.h>

#include <cstring>
#include <mutex>

constinit KelMutex s_MutexForNewKelBaseUnknown;

namespace {

// What `slot` holds, made by the first thread that asks.
template <class T, class Make>
T* GetOrMake(std::atomic<T*>& slot, Make make) {
    // One mutex for each instantiation, not for each object. It isn't recursive, so `make` must
    // not come back to the same instantiation.
    static constinit std::mutex s_Mutex;
    // The acquire pairs with the release store below: a thread that sees the pointer also sees the
    // finished object behind it.
    if (T* const existing = slot.load(std::memory_order_acquire))
        return existing;
    const std::lock_guard lock(s_Mutex);
    // Looks again under the lock, since another thread may have filled the slot after the first
    // look.
    if (slot.load(std::memory_order_relaxed) == nullptr)
        slot.store(make(), std::memory_order_release);
    return slot.load(std::memory_order_relaxed);
}

}  // namespace

int KelMetaClass::IsAKindOf(const KelMetaClass* other) const {
    for (const KelMetaClass* c = this; c != nullptr; c = c->m_Base)
        if (c == other)
            return 1;
    return 0;
}

int KelSysWeakRef::AddRef() {
    return m_cRef.fetch_add(1, std::memory_order_relaxed) + 1;
}

int KelSysWeakRef::Release() {
    const int remaining = m_cRef.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (remaining == 0)
        delete this;
    return remaining;
}

KelBaseUnknown::~KelBaseUnknown() {
    delete m_Callbacks.load(std::memory_order_acquire);
    if (KelSysWeakRef* const weak = m_WeakRef.load(std::memory_order_acquire)) {
        // Release has done this already, but an object that ends without it, such as a local one,
        // is cleared only here.
        weak->m_Object.store(nullptr, std::memory_order_release);
        weak->Release();
    }
}

const KelMetaClass* KelBaseUnknown::MetaObject() {
    static constinit const KelMetaClass s_Class("KelBaseUnknown", nullptr);
    return &s_Class;
}

const KelMetaClass* KelBaseUnknown::GetMetaObject() const {
    return MetaObject();
}

const char* KelBaseUnknown::IsA() const {
    return GetMetaObject()->GetName();
}

int KelBaseUnknown::IsAKindOf(const char* className) const {
    // Compares names as text, from the object's actual class up to the root. A null name gives 0.
    for (const KelMetaClass* c = GetMetaObject(); c != nullptr && className != nullptr; c = c->GetBase())
        if (std::strcmp(c->GetName(), className) == 0)
            return 1;
    return 0;
}

int KelBaseUnknown::AddRef() const {
    return m_cRef.fetch_add(1, std::memory_order_relaxed) + 1;
}

int KelBaseUnknown::Release() const {
    // With acquire and release order, the thread that deletes sees what the others wrote before
    // they let go.
    const int remaining = m_cRef.fetch_sub(1, std::memory_order_acq_rel) - 1;
    if (remaining == 0) {
        // Gone for others before the first destructor runs, so that nobody is given half an object.
        if (KelSysWeakRef* const weak = m_WeakRef.load(std::memory_order_acquire))
            weak->m_Object.store(nullptr, std::memory_order_release);
        delete this;
    }
    return remaining;
}

KelSysWeakRef* KelBaseUnknown::GetComponentWeakRef() const {
    KelSysWeakRef* const weak =
        GetOrMake(m_WeakRef, [this] { return new KelSysWeakRef(const_cast<KelBaseUnknown*>(this)); });
    // A new weak reference starts at 1, the object's own share; this makes it 2. After the
    // caller's Release, 1 is left for the destructor.
    weak->AddRef();
    return weak;
}

KelCallbackManager& KelBaseUnknown::GetCallbackManager() const {
    return *GetOrMake(m_Callbacks, [] { return new KelCallbackManager; });
}
