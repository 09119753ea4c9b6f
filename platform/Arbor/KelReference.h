#pragma once
#include <utility>

// One reference on a host object (a KelBaseUnknown), or none.
template <class T>
class KelReference {
public:
    KelReference() = default;
    // Adds a reference.
    explicit KelReference(T* object) : m_Object(object) {
        if (m_Object) {
            m_Object->AddRef();
        }
    }
    // Takes over the reference that came with the object, as a creation function returns it.
    static KelReference Adopt(T* object) {
        KelReference reference;
        reference.m_Object = object;
        return reference;
    }
    KelReference(const KelReference& other) : KelReference(other.m_Object) {}
    KelReference(KelReference&& other) noexcept : m_Object(std::exchange(other.m_Object, nullptr)) {}
    KelReference& operator=(KelReference other) noexcept {
        std::swap(m_Object, other.m_Object);
        const KelReference old(std::move(other));  // clang never ends a parameter that a template gives as {}
        return *this;
    }
    ~KelReference() {
        if (m_Object) {
            m_Object->Release();
        }
    }

    T* Get() const { return m_Object; }
    T* operator->() const { return m_Object; }
    T& operator*() const { return *m_Object; }
    explicit operator bool() const { return m_Object != nullptr; }

private:
    T* m_Object = nullptr;
};
