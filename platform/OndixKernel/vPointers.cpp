#include <OndixKernel/vPointers.h>

namespace ONK {

int vRefPtrObject::GetReferenceCount() const {
    return m_References.load(std::memory_order_acquire) & ~detail::kDying;
}

void vRefPtrObject::Destroy() {
    if (!m_DeleteAtZero) {
        _Destroy();
        return;
    }
    m_References.store(detail::kDying, std::memory_order_relaxed);
    _Destroy();
    delete this;
}

vSmartPtrObject::vSmartPtrObject(bool deleteAtZero)
    : m_Link(new detail::vSmartPtrLink(this)), m_DeleteAtZero(deleteAtZero) {}

vSmartPtrObject::~vSmartPtrObject() {
    m_Link->ReleaseWeak();
}

int vSmartPtrObject::GetReferenceCount() const {
    return m_Link->GetStrong();
}

int vSmartPtrObject::GetWeakReferenceCount() const {
    return m_Link->GetWeak();
}

void vSmartPtrObject::Destroy() {
    if (!m_DeleteAtZero) {
        _Destroy();
        return;
    }
    m_Link->MarkDying();
    _Destroy();
    delete this;
}

void detail::vSmartPtrLink::_DestroyObject() {
    m_Object->Destroy();
}

}  // namespace ONK
