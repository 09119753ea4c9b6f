// Which shader options a draw of the retained scene needs.
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/KelViewMode.h>
#include <OndixKernel/vLog.h>

#include <algorithm>

#include "drawing/vDirectMaterialCache.h"
#include "viewdata/vNEAppearance.h"

namespace {

using Flags = vDirectMaterialFlags;
using Key = vDirectMaterialKey;

// A row pairs a bit to test with the option it decides. Which flag word the bit belongs to, and
// whether it must be set or clear, depends on the table.
struct OptionOfFlag {
    uint32_t m_Flag;
    uint32_t m_Option;
};
// Tested against the flags of the draw; a set bit switches the option on.
constexpr OptionOfFlag kOptionsOfFlags[] = {
    {Flags::eUnlit, vShaderOptions::eUnlit},
    {Flags::eVertexFlag0, vShaderOptions::eVertexColors},
    {Flags::eVertexFlag1, vShaderOptions::eVertexFlag1},
    {Flags::eVertexFlag2, vShaderOptions::eVertexFlag2},
    {Flags::eVertexFlag3, vShaderOptions::eVertexFlag3},
    {Flags::eVertexKind1, vShaderOptions::eVertexKind1},
    {Flags::eVertexKind2, vShaderOptions::eVertexKind2},
    {Flags::eDecalMaterial, vShaderOptions::eDecalProjection},
};
// These options take something away, so a clear bit switches them on: a draw with flags 0 gets
// both.
constexpr OptionOfFlag kOptionsOfMissingFlags[] = {
    {Flags::eReceivesShadows, vShaderOptions::eNoReceivedShadows},
    {Flags::eReceivesReflections, vShaderOptions::eNoReceivedReflections},
};
// Tested against m_Flags of the key, whose numbers overlap those of the draw's flags: 8 is
// eFixedSize here but eMainSpace there, so the tables can't be merged. The light map and clip
// volume debug bits are absent because they count only together with other fields, in AddLighting
// and AddClipping.
constexpr OptionOfFlag kOptionsOfKeyFlags[] = {
    {Key::eDecal, vShaderOptions::eDecal},
    {Key::eFixedSize, vShaderOptions::eFixedSize},
    {Key::eCameraFacingArrow, vShaderOptions::eCameraFacingArrow},
    {Key::eText, vShaderOptions::eTextAtlas},
    {Key::eReferencePlane, vShaderOptions::eReferencePlane},
    {Key::eVertexFlag11, vShaderOptions::eVertexFlag11},
};

class OptionSet {
public:
    // The value is cut to its low 16 bits, so -1 passed as 0xFFFFFFFF arrives as 0xFFFF.
    void Enable(uint32_t option, uint32_t value = 1) {
        m_Options = vShaderOptions::EnableOption(m_Options, option, static_cast<uint16_t>(value));
    }
    void Enable(const char* name) { m_Options = vShaderOptions::EnableOption(m_Options, name, 1); }
    vShaderOptions::Options Get() const { return m_Options; }

private:
    vShaderOptions::Options m_Options;
};

// Counts the ids before the first -1: {4, 9, -1, 0, 0, 0, -1} gives 2. What follows the first -1
// is ignored, and the fixed end in the last place limits the result to 6.
uint32_t CountIds(const Key::ClipIds& ids) {
    return static_cast<uint32_t>(std::ranges::find(ids, -1) - ids.begin());
}

// Planes, spheres, curves and a volume are independent and may be combined. For planes and spheres
// the first place decides, as a list that starts with -1 is empty; for curves both 0 and all bits
// set mean none.
void AddClipping(OptionSet& options, const Key& key, bool isLit) {
    const bool hasPlanes = key.m_ClipPlanes[0] >= 0;
    const bool hasSpheres = key.m_ClipSpheres[0] >= 0;
    // An id alone doesn't clip: the volume also needs a distance mode other than 0.
    const bool hasVolume = key.m_ClipVolumeDistanceMode != 0 && key.m_ClipVolume != 0;
    // All bits are set without curves, too.
    const bool hasCurves = static_cast<int32_t>(key.m_CurveClippingIds) > 0;
    // Only this general option depends on lighting. An unlit draw still gets the options of its
    // shapes below.
    if (isLit && (hasPlanes || hasSpheres || hasVolume || hasCurves)) {
        options.Enable(vShaderOptions::eClipping);
    }
    if (hasPlanes) {
        options.Enable(vShaderOptions::eClippingPlanes);
        options.Enable(vShaderOptions::eClippingPlaneCount, CountIds(key.m_ClipPlanes));
    }
    if (hasSpheres) {
        options.Enable(vShaderOptions::eClippingSpheres);
        options.Enable(vShaderOptions::eClippingSphereCount, CountIds(key.m_ClipSpheres));
    }
    if (hasCurves) {
        options.Enable(vShaderOptions::eCurveClipping, key.m_CurveClippingIds);
    }
    if (key.m_CappingValue != 0) {
        options.Enable(vShaderOptions::eCapping);
    }
    if (hasVolume) {
        options.Enable(vShaderOptions::eClippingVolume);
        options.Enable(vShaderOptions::eClippingVolumeMethod, key.m_ClipVolumeDistanceMode);
        // The sign is kept while widening, so the default -1 reaches the option as 0xFFFF after
        // Enable cuts it, and 1 stays 1.
        options.Enable(vShaderOptions::eClippingVolumeDirection,
                       static_cast<uint32_t>(int32_t{key.m_ClipVolumeValue}));
        // The debug bit has no effect on a draw without a clip volume.
        if ((key.m_Flags & Key::eClipVolumeDebug) != 0) {
            options.Enable(vShaderOptions::eClippingVolumeDebug);
        }
    }
}

// What is drawn in the other space than the one shown looks different, as the settings say.
void AddOtherSpace(OptionSet& options, const vNEAppearance& appearance, const Key& key, uint32_t flags) {
    const uint32_t background = appearance.m_Background3DViewMode;
    // Returns when both sides agree. With eKelBackgroundIsOther clear, draws that have eMainSpace
    // go on and the others leave; with it set, it is the other way round.
    if (((flags & Flags::eMainSpace) != 0) == ((background & eKelBackgroundIsOther) != 0)) {
        return;
    }
    if ((background & eKelBackgroundGhosts) != 0) {
        options.Enable(vShaderOptions::eOtherSpaceA);
    }
    if ((background & eKelBackgroundLook) != 0) {
        options.Enable(vShaderOptions::eOtherSpaceB);
    }
    // Here alone sparse textured surfaces count as well.
    const bool isSurface = IsSurface(key.m_Kind) || key.m_Kind == vDirectDrawKind::SparseTextured;
    // Needs a lit draw as well as a surface; lines, points and unlit surfaces can still get the
    // two options above.
    if ((background & eKelBackgroundSurfaces) != 0 && (flags & Flags::eUnlit) == 0 && isSurface) {
        options.Enable(vShaderOptions::eOtherSpaceSurface);
    }
}

void AddLighting(OptionSet& options, const Key& key) {
    if (key.m_LightMap != nullptr) {
        // The option has a value and not just a state: 2 with eLightMapFlag, otherwise 1. Without
        // a light map the flag is ignored.
        options.Enable(vShaderOptions::eLightMap, (key.m_Flags & Key::eLightMapFlag) != 0 ? 2 : 1);
    }
    // Slot 0 is a real record, so the test must include it; -1 stands for none. The transformed
    // state is looked at only when there is a slot.
    if (key.m_IBLLocalIndex >= 0) {
        options.Enable(vShaderOptions::eLocalIBL);
        if (key.m_IBLLocalTransformed != 0) {
            options.Enable(vShaderOptions::eLocalIBLTransformed);
        }
    }
    if (key.m_IBLCorrection != 0) {
        options.Enable(vShaderOptions::eIBLCorrection, key.m_IBLCorrection);
    }
    // All bits set is the key's default and needs no option. Any other mask does, even 0.
    if (key.m_LightChannels != 0xFFFFFFFF) {
        options.Enable(vShaderOptions::eLightChannels);
    }
}

// The topology is the index into the table: 0 gives points, 1, 2 and 6 give lines, 3 to 5 give
// triangles. From 7 on a message is logged and triangles are used, so the result is never null.
const char* GetTopologyOption(uint16_t topology) {
    constexpr const char* kTriangles = "TrianglePrimitives";
    constexpr const char* kLines = "LinePrimitives";
    constexpr const char* kOptions[] = {"PointPrimitives", kLines,     kLines, kTriangles,
                                        kTriangles,        kTriangles, kLines};
    if (topology < std::size(kOptions)) {
        return kOptions[topology];
    }
    ONK::LogDefault(4, "Unsupported Topology, fallback to TrianglePrimitives");
    return kTriangles;
}

// A missing manager or configuration counts as not available.
bool IsGammaCorrectionAvailable() {
    const auto* const manager = vRenderEngineConfigManager::GetInstance();
    const vRenderEngineConfig* const config = manager != nullptr ? manager->GetConfig() : nullptr;
    return config != nullptr && config->IsGammaCorrectionAvailable();
}

}  // namespace

// Goes through the three tables first, then the helpers, then the single cases. Apart from the
// arguments, the result depends on the engine's gamma setting, so equal keys and flags can give
// other options once that changes.
vShaderOptions::Options vDirectMaterialCache::_BuildShaderOptions(const vNEAppearance& appearance,
                                                                  const vDirectMaterialKey& key,
                                                                  uint32_t flags) {
    OptionSet options;
    for (const OptionOfFlag& item : kOptionsOfFlags) {
        if ((flags & item.m_Flag) != 0) {
            options.Enable(item.m_Option);
        }
    }
    for (const OptionOfFlag& item : kOptionsOfMissingFlags) {
        if ((flags & item.m_Flag) == 0) {
            options.Enable(item.m_Option);
        }
    }
    for (const OptionOfFlag& item : kOptionsOfKeyFlags) {
        if ((key.m_Flags & item.m_Flag) != 0) {
            options.Enable(item.m_Option);
        }
    }
    AddClipping(options, key, (flags & Flags::eUnlit) == 0);
    AddOtherSpace(options, appearance, key, flags);
    AddLighting(options, key);

    if (IsLine(key.m_Kind) || key.m_Kind == vDirectDrawKind::Point) {
        options.Enable(vShaderOptions::eNoOffset);
    }
    if (key.m_TextureMatrix != nullptr) {
        options.Enable(vShaderOptions::eTextureMatrix);
    }
    // Concerns vertex colours only; without them the engine's configuration isn't even asked.
    if ((flags & Flags::eVertexFlag0) != 0 && IsGammaCorrectionAvailable()) {
        options.Enable(vShaderOptions::eGammaCorrection);
    }
    if (appearance.m_HybridDiffVisu == 1) {
        options.Enable(vShaderOptions::eHybridDifference);
    }
    if ((flags & Flags::eDecalMaterial) != 0) {
        // The table has already enabled eDecalProjection for the same flag; this adds the mode,
        // which has no meaning for other draws.
        options.Enable(vShaderOptions::eProjectorMode, key.m_ProjectorMode);
    }
    // The key's order leaves m_NoPick out, so this option is what carries it.
    if (key.m_NoPick != 0) {
        options.Enable("GPUNoPick");
    }
    if (key.m_InstanceBuffer != 0) {
        options.Enable("PZEFXInstancing");
    }
    // Unconditional: each call adds one topology option, whatever the kind of the draw.
    options.Enable(GetTopologyOption(key.m_Topology));
    return options.Get();
}
