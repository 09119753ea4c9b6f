#pragma once
#include <Anvil/vRstMesh.h>
#include <OndixKernel/vPointers.h>

#include <compare>
#include <cstdint>
#include <string>

// How one attribute of a vertex is stored.
struct vAttribFormat {
    enum Type : uint32_t {
        Float1 = 0,
        Float2 = 1,
        Float3 = 2,
        Float4 = 3,
        Half1 = 4,
        Half2 = 5,
        Half4 = 6,
        Double1 = 7,
        Double2 = 8,
        Double3 = 9,
        Double4 = 10,
        Byte4 = 11,
        UByte4 = 12,
        Byte4N = 13,
        UByte4N = 14,
        Short2 = 15,
        Short4 = 16,
        UShort2 = 17,
        UShort4 = 18,
        Short2N = 19,
        Short4N = 20,
        UShort2N = 21,
        UShort4N = 22,
        Int1 = 23,
        Int2 = 24,
        Int3 = 25,
        Int4 = 26,
        UInt1 = 27,
        UInt2 = 28,
        UInt3 = 29,
        UInt4 = 30,
        Count = 32,  // no format
    };

    // Bytes of one vertex, and components; 0 for other numbers.
    static uint32_t GetSize(uint32_t format);
    static uint32_t GetComponents(uint32_t format);
};

// The attributes of a vertex and where they lie in its streams. Immutable, shared by many streams.
class vVertexDeclaration : public ONK::vRefPtrObject {
public:
    static constexpr uint32_t kMaxAttributes = vCommandData_Layout::kMaxAttributes;
    static constexpr uint32_t kMaxStreams = 8;

    struct Attribute {
        std::string m_Name;  // may be empty
        uint32_t m_Format = vAttribFormat::Float1;
        uint32_t m_Stream = 0;
        uint32_t m_Offset = 0;
        uint32_t m_Reserved0 = 0;
        uint32_t m_Reserved1 = 0;

        auto operator<=>(const Attribute&) const = default;
    };

    struct Desc {
        uint32_t m_Count = 0;
        Attribute m_Attributes[kMaxAttributes];

        std::strong_ordering operator<=>(const Desc& other) const;
        bool operator==(const Desc& other) const { return (*this <=> other) == 0; }
    };

    // Null for too many attributes, or a stream that doesn't exist.
    static vVertexDeclaration* CreateInstance(const Desc& desc);
    // Declarations end with their last holder, so there is no common stock to empty.
    static void DeleteDefaultDeclarations() {}

    const Desc& GetDesc() const { return m_Desc; }
    uint32_t GetAttributeCount() const { return m_Desc.m_Count; }
    const Attribute& GetAttribute(uint32_t index) const { return m_Desc.m_Attributes[index]; }
    // Null when no attribute has the name.
    const Attribute* FindAttribute(const char* name) const;

    // One past the highest stream in use.
    uint32_t GetStreamCount() const { return m_StreamCount; }
    // Bytes of a vertex in the stream, 0 for a stream without attributes.
    uint32_t GetVertexSize(uint32_t stream) const;

    void Record(vCommandData_Layout& layout) const;

private:
    explicit vVertexDeclaration(const Desc& desc);

    Desc m_Desc;
    uint32_t m_StreamCount = 0;
    uint32_t m_VertexSizes[kMaxStreams] = {};
};
