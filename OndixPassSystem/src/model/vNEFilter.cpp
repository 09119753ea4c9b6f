/*
 * Maps the filter types to their names and to single bits of a 64-bit mask. The value of a type is
 * its index in the table and, less one, its bit, so the order of the names has to follow the
 * enumeration.
 */
#include <OndixBase/vNEFilter.h>

#include <stdexcept>

constinit const std::array<std::string_view, 49> vNEFilter::m_typeStr = {
    "",
    "Opaque",
    "Skin",
    "HRD",
    "AlphaTest",
    "Edge",
    "Ground",
    "Grid",
    "GroundGridOverload",
    "Transparent",
    "TransparentEdge",
    "Other",
    "Highlight",
    "PreHighlight",
    "Background",
    "SectionProfile",
    "ClippingVolume",
    "HLPoliteFirst",
    "HLPoliteSecond",
    "PreHLPoliteFirst",
    "PreHLPoliteSecond",
    "Furtive",
    "OnTop",
    "GPGPU",
    "Decal",
    "CurveClipping",
    "NoRayTracing",
    "Triangles",
    "ShadowsCaster",
    "ReflectionsCaster",
    "SparseTexture",
    "HLAdvancedPoliteFirst",
    "Outline",
    "CustomPass0",
    "CustomPass1",
    "CustomPass2",
    "CustomPass3",
    "CustomPass4",
    "CustomPass5",
    "CustomPass6",
    "CustomPass7",
    "CustomPass8",
    "CustomPass9",
    "CustomPass10",
    "CustomPass11",
    "CustomPass12",
    "CustomPass13",
    "CustomPass14",
    "CustomPass15",
};

std::bitset<64> vNEFilter::GetFilter(EType type) {
    // All, and what lies below it, sets the whole mask.
    if (type <= EType::All) {
        return ~std::bitset<64>();
    }
    if (static_cast<int32_t>(type) > 64) {
        throw std::out_of_range("invalid bitset position");
    }
    // Type 1 is bit 0 and type 64 is bit 63; the check above keeps the shift below 64.
    return uint64_t{1} << (static_cast<int32_t>(type) - 1);
}

const char* vNEFilter::GetFilterStr(EType type) {
    // Negative values turn into huge ones here and so get the empty name too.
    const auto index = static_cast<uint32_t>(type);
    return index < m_typeStr.size() ? m_typeStr[index].data() : "";
}
