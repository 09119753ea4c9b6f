// Which shader options the volatile materials have.
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixBase/Driver.h>

#include "render/vVolRender.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Options = vShaderOptions::Options;

// Ties a mask to the option it switches on. EnableAll tests the mask with &, so a single common
// bit is enough for the entry to apply.
struct OptionOfFlag {
    uint32_t m_Flag;
    uint32_t m_Option;
};
// Read against key.m_Flags. Entries here enable their option with the value 1; what needs a count,
// a direction or a second condition is added in _GetOptions. eVolClipPlanes, for instance, gives
// eClippingPlanes here and eClippingPlaneCount there.
constexpr OptionOfFlag s_ShaderFlagOptions[] = {
    {eVolClipPlanes, vShaderOptions::eClippingPlanes},
    {eVolClipSpheres, vShaderOptions::eClippingSpheres},
    {eVolSections, vShaderOptions::eSectionMap},
    {eVolVolumes, vShaderOptions::eClippingVolume},
    {eVolLocalIBL, vShaderOptions::eLocalIBL},
    {eVolTextureMatrix, vShaderOptions::eTextureMatrix},
    {eVolLightingB, vShaderOptions::eLightChannels},
    {eVolOtherSpaceB, vShaderOptions::eOtherSpaceB},
    {eVolOtherSpaceSurface, vShaderOptions::eOtherSpaceSurface},
    {eVolScissorStencil, vShaderOptions::eScissorStencil},
    {eVolCurveClipping, vShaderOptions::eCurveClipping},
    {eVolOtherSpaceA, vShaderOptions::eOtherSpaceA},
    {eVolZTestAnnotation, vShaderOptions::eZTestAnnotation},
};
// Read against key.m_OptionFlags, a separate set of bits from key.m_Flags, so an entry moved to
// the table above would test an unrelated bit.
constexpr OptionOfFlag s_OptionFlagOptions[] = {
    {eVolOptHighlightedLine, vShaderOptions::eHighlightedLine},
    {eVolOptPrimitive, vShaderOptions::eUnlit},
    {eVolOptNoOffset, vShaderOptions::eNoOffset},
    {eVolOptPushConstants, vShaderOptions::eHighlightPicking},
};

// Only adds to what options already holds, so calls for several tables can follow each other.
// EnableOption hands back the new set, which has to be assigned or the option is lost.
void EnableAll(Options& options, std::span<const OptionOfFlag> table, uint32_t flags) {
    for (const auto& [flag, option] : table) {
        if (flags & flag) {
            options = vShaderOptions::EnableOption(options, option, 1);
        }
    }
}

// What the host says of a draw: bits of SetDrawInfoShaderOption.
enum DrawInfo : uint32_t {
    eDrawVertexColors = 0x1,
    eDrawMode1 = 0x10,
    eDrawMode2 = 0x20,
    eDrawMode3 = 0x40,
    eDrawFixedSize = 0x80,
    eDrawCameraFacingArrow = 0x100,
    eDrawReferencePlane = 0x400,
};
// The three mode bits are absent because they exclude each other; SetDrawInfoShaderOption decides
// between them.
constexpr OptionOfFlag s_DrawInfoOptions[] = {
    {eDrawVertexColors, vShaderOptions::eVertexColors},
    {0x2, vShaderOptions::eVertexFlag1},
    {0x4, vShaderOptions::eVertexFlag2},
    {0x8, vShaderOptions::eVertexFlag3},
    {eDrawFixedSize, vShaderOptions::eFixedSize},
    {eDrawCameraFacingArrow, vShaderOptions::eCameraFacingArrow},
    {0x200, vShaderOptions::eTextAtlas},
    {eDrawReferencePlane, vShaderOptions::eReferencePlane},
    {0x800, vShaderOptions::eVertexFlag11},
};

// Draws with effects of their own.
struct DrawInfoFlag {
    uint32_t m_Bit;
    uint32_t m_ShaderFlag;
};
// These bits stand in s_DrawInfoOptions as well: each enables an option and also sets a flag in
// m_ShaderFlags, through which it becomes part of the option key.
constexpr DrawInfoFlag s_DrawInfoFlags[] = {{eDrawFixedSize, eVolFixedSize},
                                            {eDrawCameraFacingArrow, eVolCameraFacingArrow},
                                            {eDrawReferencePlane, eVolReferencePlane}};

}  // namespace

// Gathers the state that _GetOptions works from, so that equal keys can share one cached set. Any
// new input of _GetOptions has to go into the key too; otherwise a set built for one state would
// be returned for another.
vVolOptionKey vVolRender::_MakeOptionKey(vVolMaterialKind kind, vVolMaterialSlot slot, uint32_t flags) const {
    const vNEViewpointRenderData* const renderData = _GetRenderData();
    const l_KelSupport* const support = m_Support ? m_Support->GetLetter() : nullptr;
    // Capping is granted for clipping planes alone; any one of these other kinds rules it out.
    constexpr uint32_t kAnyOtherClipping = eVolClipSpheres | eVolSections | eVolVolumes | eVolCurveClipping;

    vVolOptionKey key;
    // Slots other than Geometry lose the light map here, which keeps _GetOptions from enabling
    // eLightMap for them.
    key.m_Flags = slot == vVolMaterialSlot::Geometry ? m_ShaderFlags : m_ShaderFlags & ~eVolLightMap;
    // Without a volume the two fields keep the defaults of the key; _GetOptions looks at them only
    // under eVolVolumes.
    if (const vVolClipState::Volume* const volume = m_Clip.GetVolume()) {
        key.m_VolumeMethod = static_cast<uint8_t>(volume->m_Method);
        key.m_VolumeDirection = static_cast<uint8_t>(volume->m_Direction);
    }
    key.m_PlaneCount = m_Clip.GetPlaneCount();
    key.m_SphereCount = m_Clip.GetSphereCount();
    key.m_IBLCorrection = m_IBLCorrectionShape;

    const auto add = [&key](vVolOptionFlag flag, bool condition) {
        key.m_OptionFlags |= condition ? flag : 0;
    };
    // Without a support, lighting counts as active, while the hybrid difference below counts as
    // off.
    add(eVolOptLighting, !support || support->IsAlgoActivated(KelRurAlgo::eLighting));
    // With eVolCapping set, an eDLVolume element in a Geometry slot gets the bit outside highlight
    // and pre-highlight passes. Add one clipping sphere to the flags and it is gone.
    add(eVolOptCapping, !(m_DrawListMask & (eVolDrawHighlight | eVolDrawPreHighlight)) &&
                            slot != vVolMaterialSlot::Marker &&
                            (m_State.m_ElementType == eDLVolume || m_State.m_ElementType == eDLAlphaTest ||
                             m_State.m_ElementType == eDLTranspar) &&
                            (m_ShaderFlags & eVolCapping) && !(m_ShaderFlags & kAnyOtherClipping));
    // Without render data these bits stay 0, so _GetOptions enables neither the array and map
    // variants nor the volume debugging.
    if (renderData) {
        add(eVolOptSectionMap, m_Clip.IsSectionMapArray(*renderData));
        add(eVolOptVolumeMap, m_Clip.IsVolumeMapArray(*renderData));
        add(eVolOptVolumeDebug, m_Clip.ShowsVolume(*renderData));
    }
    add(eVolOptUnlit, m_State.m_Unlit);
    add(eVolOptOverlay, m_IsOverlay);
    add(eVolOptHybridDifference, support && support->GetHybridDiffVisu() == 1);
    add(eVolOptHighlightedLine, (m_DrawListMask & eVolDrawHighlight) && kind == vVolMaterialKind::Lines);
    add(eVolOptPrimitive, flags & eVolSetupUnlitPrimitive);
    add(eVolOptNoOffset, (kind == vVolMaterialKind::Points || kind == vVolMaterialKind::Lines) &&
                             !m_MayOffsetPolygons && !m_OffsetVeto);
    add(eVolOptPoints, kind == vVolMaterialKind::Points);
    add(eVolOptLines, kind == vVolMaterialKind::Lines);
    add(eVolOptTriangles, kind == vVolMaterialKind::Triangles);
    // Dereferences m_PushContext whatever the mask says, so a context must be set before a key is
    // made; Push stores it before it draws.
    add(eVolOptPushConstants,
        vVolUsesPickIds(*m_PushContext) && (m_DrawListMask & eVolDrawHighlightViewpoint));
    return key;
}

// The material flag, the activated algorithm and the state must agree: eVolLit with
// eVolOptLighting is lit, but adding eVolOptOverlay or eVolOptUnlit makes it false.
bool vVolOptionKey::IsLit() const {
    return (m_Flags & eVolLit) && (m_OptionFlags & eVolOptLighting) &&
           !(m_OptionFlags & (eVolOptUnlit | eVolOptOverlay));
}

// Builds the options of a key once and answers later calls from m_OptionCache. Nothing but the key
// may influence the result.
Options vVolRender::_GetOptions(const vVolOptionKey& key) {
    const auto [known, isNew] = m_OptionCache.try_emplace(key);
    // Has to be a reference: try_emplace has already stored an empty set for a new key, and the
    // steps below fill it in place. With a copy, the next call would find the key and return the
    // empty set.
    Options& options = known->second;
    if (!isNew) {
        return options;
    }
    // The option is auto because both enumerators and names are passed. Values are cut to 16 bits,
    // so 65536 would arrive as 0.
    const auto enable = [&options](auto option, uint32_t value = 1) {
        options = vShaderOptions::EnableOption(options, option, static_cast<uint16_t>(value));
    };
    const auto has = [&key](uint32_t flags) { return (key.m_Flags & flags) != 0; };
    const auto hasOption = [&key](uint32_t flags) { return (key.m_OptionFlags & flags) != 0; };

    EnableAll(options, s_ShaderFlagOptions, key.m_Flags);
    EnableAll(options, s_OptionFlagOptions, key.m_OptionFlags);
    if (key.IsLit()) {
        enable(vShaderOptions::eLit);
    }
    // Capping is nested here, so the capping bit of the key has no effect without clipping planes.
    if (has(eVolClipPlanes)) {
        enable(vShaderOptions::eClippingPlaneCount, key.m_PlaneCount);
        if (hasOption(eVolOptCapping)) {
            enable(vShaderOptions::eCapping);
        }
    }
    if (has(eVolClipSpheres)) {
        enable(vShaderOptions::eClippingSphereCount, key.m_SphereCount);
    }
    if (has(eVolSections) && hasOption(eVolOptSectionMap)) {
        enable(vShaderOptions::eSectionMapArray);
    }
    if (has(eVolVolumes)) {
        enable(vShaderOptions::eClippingVolumeDirection, key.m_VolumeDirection);
        enable(vShaderOptions::eClippingVolumeMethod, key.m_VolumeMethod);
        if (hasOption(eVolOptVolumeMap)) {
            enable(vShaderOptions::eClippingVolumeMap);
        }
        if (hasOption(eVolOptVolumeDebug)) {
            enable(vShaderOptions::eClippingVolumeDebug);
        }
    }
    // The common switch for every kind of clipping; has() accepts any one of these bits, and
    // eVolTwoSided alone turns it on as well.
    if (has(eVolClipPlanes | eVolSections | eVolVolumes | eVolClipSpheres | eVolCurveClipping |
            eVolTwoSided)) {
        enable(vShaderOptions::eClipping);
    }
    // Two calls, since has() with both bits in one mask would be true for either of them.
    if (has(eVolLocalIBL) && has(eVolLocalIBLTransformed)) {
        enable(vShaderOptions::eLocalIBLTransformed);
    }
    if (has(eVolIBLCorrection)) {
        enable(vShaderOptions::eIBLCorrection, key.m_IBLCorrection);
    }
    if (has(eVolLightMap)) {
        enable(vShaderOptions::eLightMap, has(eVolLightingA) ? 2 : 1);
    }
    // This option and the next are negative: a key without the receiving flags gets both, so
    // leaving a flag out changes the shader.
    if (!has(eVolReceivesShadows)) {
        enable(vShaderOptions::eNoReceivedShadows);
    }
    if (!has(eVolReceivesReflections)) {
        enable(vShaderOptions::eNoReceivedReflections);
    }
    if (hasOption(eVolOptHybridDifference)) {
        enable(vShaderOptions::eHybridDifference, 2);
    }
    if (hasOption(eVolOptPoints)) {
        enable("PointPrimitives");
    }
    if (hasOption(eVolOptLines)) {
        enable("LinePrimitives");
    }
    if (hasOption(eVolOptTriangles)) {
        enable("TrianglePrimitives");
    }
    return options;
}

// Describes the draw completely: bits missing from this call are switched off, whatever an earlier
// call set. For 0x81 the options are eVertexColors and eFixedSize, plus eGammaCorrection if the
// driver has it; eVolFixedSize is set, and eVolCameraFacingArrow and eVolReferencePlane are
// cleared.
void vVolRender::SetDrawInfoShaderOption(uint32_t bits) {
    Options options;
    const auto enable = [&options](uint32_t option) {
        options = vShaderOptions::EnableOption(options, option, 1);
    };
    EnableAll(options, s_DrawInfoOptions, bits);
    if ((bits & eDrawVertexColors) && Driver_IsGammaCorrectionAvailable()) {
        enable(vShaderOptions::eGammaCorrection);
    }
    // One of three modes; the third is both options.
    if (bits & eDrawMode1) {
        // If several mode bits are set, the lowest wins: 0x30 gives eVertexKind1 alone.
        enable(vShaderOptions::eVertexKind1);
    } else if (bits & eDrawMode2) {
        enable(vShaderOptions::eVertexKind2);
    } else if (bits & eDrawMode3) {
        enable(vShaderOptions::eVertexKind1);
        enable(vShaderOptions::eVertexKind2);
    }

    // Works on a copy, so the flags outside s_DrawInfoFlags survive and the old value remains for
    // the comparison below.
    uint32_t flags = m_ShaderFlags;
    for (const auto& [bit, flag] : s_DrawInfoFlags) {
        flags = bits & bit ? flags | flag : flags & ~flag;
    }
    // Materials become dirty only on a real change, so repeating the same bits costs no new setup.
    // Both parts are compared because a bit such as 0x2 changes the options but no shader flag.
    if (flags != m_ShaderFlags || options != m_DrawInfoOptions) {
        m_ShaderFlags = flags;
        m_DrawInfoOptions = options;
        MarkMaterialDirty();
    }
}
