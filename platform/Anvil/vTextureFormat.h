/*
 * Numbers the texel formats and describes each in a table whose index is that number. GetInfo goes
 * from a code to its row, FromString from a name back to the code, and GetStringFromEnum from a
 * code to its name. The lookups are constexpr, so the checks after the table run them while
 * compiling. Unknown input ends at None or its row, so callers get an Info with zero bytes and
 * components instead of an error.
 */
#pragma once
#include <array>
#include <cstdint>
#include <string_view>

// Formats of texels. The codes are stored in files and texts, so they never change; the table below is the
// only place that knows what they mean.
struct vTextureFormat {
    // The values count up from None without gaps, so the place of an enumerator is both its code
    // and its index in kInfos. A new format goes at the end, with a row at the end of the table
    // and a larger array size; anywhere else it would renumber the formats after it.
    enum Type : uint32_t {
        None = 0,
        A8,
        R8,
        RG8,
        RGB8,
        RGBA8,
        BGR8,
        BGRA8,
        R8UI,
        RG8UI,
        RGBA8UI,
        R8_SRGB,
        RG8_SRGB,
        RGB8_SRGB,
        RGBA8_SRGB,
        R16,
        RG16,
        RGBA16,
        R16S,
        RG16S,
        RGBA16S,
        R16F,
        RG16F,
        RGBA16F,
        R16I,
        RG16I,
        RGBA16I,
        R16UI,
        RG16UI,
        RGBA16UI,
        R32F,
        RG32F,
        RGB32F,
        RGBA32F,
        R32I,
        RG32I,
        RGB32I,
        RGBA32I,
        R32UI,
        RG32UI,
        RGB32UI,
        RGBA32UI,
        RGB10A2,
        RGB10A2UI,
        R11G11B10F,
        RGB9E5,
        D32F_S8,
        D32F,
        D24_S8,
        D24,
        D16,
        BC1,
        BC1_SRGB,
        BC2,
        BC2_SRGB,
        BC3,
        BC3_SRGB,
        BC4,
        BC4S,
        BC5,
        BC5S,
        BC6H,
        BC6HS,
        BC7,
        BC7_SRGB,
    };

    // How the bytes of a texel encode its components.
    enum class Encoding : uint8_t {
        None,
        UNorm,
        SRGB,
        SNorm,
        Float,
        SInt,
        UInt,
        // The components share one 32-bit word, so dividing m_Bytes by m_Components doesn't give
        // the size of a component.
        Packed,
        PackedUInt,
        // Also the formats that hold a stencil beside the depth.
        Depth,
        Block
    };

    struct Info {
        const char* m_Name;
        // A stencil isn't counted: D24_S8 has 1 component in its 4 bytes.
        uint32_t m_Components;
        uint32_t m_Bytes;  // per texel, or per block of 4 x 4 texels
        Encoding m_Encoding;

        constexpr bool IsDepth() const { return m_Encoding == Encoding::Depth; }
        // PackedUInt belongs here and Packed doesn't: RGB10A2UI holds integers, RGB10A2 holds
        // fractions. Blit uses this to keep integer texels from being mixed with others.
        constexpr bool IsInteger() const {
            return m_Encoding == Encoding::SInt || m_Encoding == Encoding::UInt ||
                   m_Encoding == Encoding::PackedUInt;
        }
        // Tells which unit m_Bytes counts. Size calculations must ask this first and turn the
        // sides into blocks when it is true.
        constexpr bool IsBlockCompressed() const { return m_Encoding == Encoding::Block; }
    };

    // Only declared here. The constexpr definition after the struct is what lets the lookups run
    // in constant expressions.
    static const std::array<Info, 65> kInfos;  // in the order of the codes
    // A number that is no format counts as None.
    static constexpr const Info& GetInfo(Type format);
    // None for an unknown name.
    static constexpr Type FromString(std::string_view name);
};

// A row is found by its position alone, so the rows must follow the enum exactly: RGB8 is code 4
// and its row is the fifth. With a row too few, the array would still compile, with a zeroed last
// element whose name is null, but the checks below would then fail.
inline constexpr std::array<vTextureFormat::Info, 65> vTextureFormat::kInfos = {{
    {"", 0, 0, vTextureFormat::Encoding::None},
    {"A8", 1, 1, vTextureFormat::Encoding::UNorm},
    {"R8", 1, 1, vTextureFormat::Encoding::UNorm},
    {"RG8", 2, 2, vTextureFormat::Encoding::UNorm},
    {"RGB8", 3, 3, vTextureFormat::Encoding::UNorm},
    {"RGBA8", 4, 4, vTextureFormat::Encoding::UNorm},
    {"BGR8", 3, 3, vTextureFormat::Encoding::UNorm},
    {"BGRA8", 4, 4, vTextureFormat::Encoding::UNorm},
    {"R8UI", 1, 1, vTextureFormat::Encoding::UInt},
    {"RG8UI", 2, 2, vTextureFormat::Encoding::UInt},
    {"RGBA8UI", 4, 4, vTextureFormat::Encoding::UInt},
    {"R8_SRGB", 1, 1, vTextureFormat::Encoding::SRGB},
    {"RG8_SRGB", 2, 2, vTextureFormat::Encoding::SRGB},
    {"RGB8_SRGB", 3, 3, vTextureFormat::Encoding::SRGB},
    {"RGBA8_SRGB", 4, 4, vTextureFormat::Encoding::SRGB},
    {"R16", 1, 2, vTextureFormat::Encoding::UNorm},
    {"RG16", 2, 4, vTextureFormat::Encoding::UNorm},
    {"RGBA16", 4, 8, vTextureFormat::Encoding::UNorm},
    {"R16S", 1, 2, vTextureFormat::Encoding::SNorm},
    {"RG16S", 2, 4, vTextureFormat::Encoding::SNorm},
    {"RGBA16S", 4, 8, vTextureFormat::Encoding::SNorm},
    {"R16F", 1, 2, vTextureFormat::Encoding::Float},
    {"RG16F", 2, 4, vTextureFormat::Encoding::Float},
    {"RGBA16F", 4, 8, vTextureFormat::Encoding::Float},
    {"R16I", 1, 2, vTextureFormat::Encoding::SInt},
    {"RG16I", 2, 4, vTextureFormat::Encoding::SInt},
    {"RGBA16I", 4, 8, vTextureFormat::Encoding::SInt},
    {"R16UI", 1, 2, vTextureFormat::Encoding::UInt},
    {"RG16UI", 2, 4, vTextureFormat::Encoding::UInt},
    {"RGBA16UI", 4, 8, vTextureFormat::Encoding::UInt},
    {"R32F", 1, 4, vTextureFormat::Encoding::Float},
    {"RG32F", 2, 8, vTextureFormat::Encoding::Float},
    {"RGB32F", 3, 12, vTextureFormat::Encoding::Float},
    {"RGBA32F", 4, 16, vTextureFormat::Encoding::Float},
    {"R32I", 1, 4, vTextureFormat::Encoding::SInt},
    {"RG32I", 2, 8, vTextureFormat::Encoding::SInt},
    {"RGB32I", 3, 12, vTextureFormat::Encoding::SInt},
    {"RGBA32I", 4, 16, vTextureFormat::Encoding::SInt},
    {"R32UI", 1, 4, vTextureFormat::Encoding::UInt},
    {"RG32UI", 2, 8, vTextureFormat::Encoding::UInt},
    {"RGB32UI", 3, 12, vTextureFormat::Encoding::UInt},
    {"RGBA32UI", 4, 16, vTextureFormat::Encoding::UInt},
    {"RGB10A2", 4, 4, vTextureFormat::Encoding::Packed},
    {"RGB10A2UI", 4, 4, vTextureFormat::Encoding::PackedUInt},
    {"R11G11B10F", 3, 4, vTextureFormat::Encoding::Packed},
    {"RGB9E5", 3, 4, vTextureFormat::Encoding::Packed},
    {"D32F_S8", 1, 8, vTextureFormat::Encoding::Depth},
    {"D32F", 1, 4, vTextureFormat::Encoding::Depth},
    {"D24_S8", 1, 4, vTextureFormat::Encoding::Depth},
    {"D24", 1, 3, vTextureFormat::Encoding::Depth},
    {"D16", 1, 2, vTextureFormat::Encoding::Depth},
    {"BC1", 3, 8, vTextureFormat::Encoding::Block},
    {"BC1_SRGB", 3, 8, vTextureFormat::Encoding::Block},
    {"BC2", 3, 16, vTextureFormat::Encoding::Block},
    {"BC2_SRGB", 3, 16, vTextureFormat::Encoding::Block},
    {"BC3", 4, 16, vTextureFormat::Encoding::Block},
    {"BC3_SRGB", 4, 16, vTextureFormat::Encoding::Block},
    {"BC4", 1, 8, vTextureFormat::Encoding::Block},
    {"BC4S", 1, 8, vTextureFormat::Encoding::Block},
    {"BC5", 2, 16, vTextureFormat::Encoding::Block},
    {"BC5S", 2, 16, vTextureFormat::Encoding::Block},
    {"BC6H", 3, 16, vTextureFormat::Encoding::Block},
    {"BC6HS", 3, 16, vTextureFormat::Encoding::Block},
    {"BC7", 4, 16, vTextureFormat::Encoding::Block},
    {"BC7_SRGB", 4, 16, vTextureFormat::Encoding::Block},
}};

// The type is unsigned, so one comparison covers every number outside the table: 65 and above give
// row 0. The reference is to static data and stays valid.
constexpr const vTextureFormat::Info& vTextureFormat::GetInfo(Type format) {
    return kInfos[format < kInfos.size() ? format : None];
}

constexpr vTextureFormat::Type vTextureFormat::FromString(std::string_view name) {
    // Starts after None, which is the answer for a failed search anyway. The whole name must
    // match, including upper and lower case.
    for (uint32_t code = 1; code < kInfos.size(); ++code) {
        if (name == kInfos[code].m_Name) {
            return static_cast<Type>(code);
        }
    }
    return None;
}

// The last code and one from the middle stand for the whole order: a row lost or added before them
// shifts their index and stops the build. Two swapped rows elsewhere would go unnoticed.
static_assert(vTextureFormat::FromString("BC7_SRGB") == vTextureFormat::BC7_SRGB);
static_assert(vTextureFormat::FromString("D16") == vTextureFormat::D16);

namespace ONK {
// "" for a number that is no format.
constexpr const char* GetStringFromEnum(vTextureFormat::Type format) {
    // Points to a string literal, so the caller has nothing to free.
    return vTextureFormat::GetInfo(format).m_Name;
}
}  // namespace ONK
