#pragma once
#include <cstdint>
#include <utility>

// The number under which the engine keeps what it has made of an object of the host. Part of that object,
// whose end gives the number back.
class KelStorageID {
public:
    enum Kind : uint32_t { eVertices = 0, ePrimitive = 2, eBuffer = 3 };
    // Takes two words: a number and its kind.
    using Deleter = void (*)(uint32_t* storage);

    explicit KelStorageID(Kind kind) : m_Kind(kind) {}
    ~KelStorageID();
    // A copy of the object is another one, of which nothing is kept yet.
    KelStorageID(const KelStorageID& other) : m_Kind(other.m_Kind) {}
    KelStorageID(KelStorageID&& other) noexcept : m_Kind(other.m_Kind), m_ID(std::exchange(other.m_ID, 0)) {}
    KelStorageID& operator=(KelStorageID other) noexcept {
        std::swap(m_ID, other.m_ID);
        return *this;
    }

    // 0: none, 0x7FFFFFFF: invalid
    uint32_t Get() const { return m_ID; }
    void Set(uint32_t id) { m_ID = id; }

    // Set by the host once the engine is loaded; null when it ends.
    static void SetDeleter(Deleter deleter);

private:
    Kind m_Kind;
    uint32_t m_ID = 0;
};
