#pragma once
#include <OndixBase/Export.h>

#include <array>
#include <bitset>
#include <cstdint>
#include <string_view>

// The categories by which a pass selects what it draws. Geometry carries a mask of them, a pass lists the
// ones it draws and the ones it requires by name.
class ONDIXBASE_API vNEFilter {
public:
    enum class EType : int32_t {
        All = 0,  // no particular filter
        Opaque,
        Skin,
        HRD,
        AlphaTest,
        Edge,
        Ground,
        Grid,
        GroundGridOverload,
        Transparent,
        TransparentEdge,
        Other,
        Highlight,
        PreHighlight,
        Background,
        SectionProfile,
        ClippingVolume,
        HLPoliteFirst,
        HLPoliteSecond,
        PreHLPoliteFirst,
        PreHLPoliteSecond,
        Furtive,
        OnTop,
        GPGPU,
        Decal,
        CurveClipping,
        NoRayTracing,
        Triangles,
        ShadowsCaster,
        ReflectionsCaster,
        SparseTexture,
        HLAdvancedPoliteFirst,
        Outline,
        CustomPass0,  // the first of sixteen
        CustomPass15 = CustomPass0 + 15,
    };

    // The names by type; that of All is empty.
    static const std::array<std::string_view, 49> m_typeStr;

    // The bit of one type; all bits for All. Throws std::out_of_range for a type above 64.
    static std::bitset<64> GetFilter(EType type);
    // Valid for ever; empty for a number that is no type.
    static const char* GetFilterStr(EType type);
};
