#include <Arbor/KelRep.h>

namespace {

std::atomic<uint64_t> s_GraphVersion{1};

}  // namespace

uint64_t KelRep::GetGraphVersion() {
    return s_GraphVersion;
}

int KelRepWeakRef::AddRef() {
    return ++m_cRef;
}

int KelRepWeakRef::Release() {
    const int remaining = --m_cRef;
    if (remaining == 0) {
        delete this;
    }
    return remaining;
}

const KelMetaClass* KelRep::MetaObject() {
    static const KelMetaClass meta("KelRep", KelBaseUnknown::MetaObject());
    return &meta;
}

KelRep::~KelRep() {
    if (KelRepWeakRef* weak = m_WeakRef) {
        weak->m_Rep = nullptr;
        weak->Release();
    }
    for (KelRep* child : m_Children) {
        child->Release();
    }
}

KelRepWeakRef* KelRep::GetWeakRef() const {
    KelRepWeakRef* weak = m_WeakRef;
    if (!weak) {
        auto* fresh = new KelRepWeakRef(const_cast<KelRep*>(this));
        if (m_WeakRef.compare_exchange_strong(weak, fresh)) {
            weak = fresh;
        } else {
            fresh->Release();
        }
    }
    weak->AddRef();
    return weak;
}

Kel3DBoundingSphere KelRep::GetBoundingSphere() const {
    Kel3DBoundingSphere sphere = m_BoundingSphere;
    if (sphere.IsEmpty()) {
        for (const KelRep* child : m_Children) {
            sphere += child->GetBoundingSphere();
        }
    }
    return sphere;
}

void KelRep::AddChild(KelRep* child) {
    if (child) {
        child->AddRef();
        m_Children.Append(child);
        ++s_GraphVersion;
    }
}

void KelRep::RemoveChild(KelRep* child) {
    if (child && m_Children.Remove(child)) {
        ++s_GraphVersion;
        child->Release();
    }
}
