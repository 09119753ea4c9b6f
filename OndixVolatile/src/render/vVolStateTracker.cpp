/*
 * Keeps the render state for the draws to come and turns it into state groups only when one is
 * asked for. Setters store values and set marks, one bit per kind of primitive; GetStateResource
 * returns the stored group of a kind unless its bit is marked, and otherwise rebuilds what
 * changed. Blend and depth-stencil resources are shared by all kinds, rasterizer resources are
 * made for each. What a pass claims through SetPassOverrides is merged in during the build and
 * never written into the draw's own state. PushState and PopState keep parts of that state on a
 * stack, and NotifyNewFrame starts a frame from fixed values.
 */
#include "render/vVolStateTracker.h"

#include <algorithm>
#include <bit>
#include <new>

using Blend = vBlendState;
using DepthStencil = vDepthStencilState;
using Rasterizer = vRasterizerState;
using Resolve = vRasterizerStructs_Override;

namespace {

vVolStateTracker* s_Instance = nullptr;

constexpr uint8_t GetBit(vVolStateKind kind) {
    return static_cast<uint8_t>(1u << static_cast<uint32_t>(kind));
}
constexpr uint8_t kFaceKinds = GetBit(vVolStateKind::Triangles) | GetBit(vVolStateKind::All);
constexpr uint8_t kLineKinds = GetBit(vVolStateKind::Lines) | GetBit(vVolStateKind::All);

// Presets also pass equal depth, so geometry can be drawn again over itself; the state at the
// start of a frame does not allow that.
constexpr uint32_t kComparisonOfFrame = vComparison::Less;
constexpr uint32_t kComparisonOfPresets = vComparison::LessEqual;
constexpr DepthStencil::Face kStencilUnused = {.m_Comparison = vComparison::Always,
                                               .m_Rest = DepthStencil::Face::kUsualRest};
constexpr DepthStencil::Face kStencilReplace = {.m_Fail = vStencilOperation::Replace,
                                                .m_Pass = vStencilOperation::Replace,
                                                .m_Comparison = vComparison::Always,
                                                .m_Rest = DepthStencil::Face::kUsualRest};
constexpr DepthStencil::Face kStencilTest = {.m_Comparison = vComparison::LessEqual};

constexpr uint32_t kRasterizerFlags = 0xD0000;  // solid, back faces culled, counter-clockwise

constexpr Blend::Desc InitBlendDesc() {
    Blend::Desc desc;
    for (Blend::Target& target : desc.m_Targets) {
        target.m_WriteMask = 15;
        target.m_SrcColor = target.m_SrcAlpha = vBlendFactor::One;
        target.m_LogicOp = 2;
    }
    return desc;
}

constexpr Blend::Desc MakeBlendPreset(bool on, uint32_t srcColor, uint32_t dstColor, uint32_t dstAlpha) {
    // Source alpha stays One from InitBlendDesc. With adding, a source alpha of 0.5 over a stored
    // 0.5 gives 0.5 + 0.5 * 0.5 = 0.75 if the last factor is InverseSourceAlpha, and 1.0 if it is
    // One.
    Blend::Desc desc = InitBlendDesc();
    desc.m_TargetCount = 1;
    desc.m_Targets[0].m_Blend = on;
    desc.m_Targets[0].m_SrcColor = srcColor;
    desc.m_Targets[0].m_DstColor = dstColor;
    desc.m_Targets[0].m_DstAlpha = dstAlpha;
    return desc;
}

constexpr std::array<Blend::Desc, 4> s_BlendPresets = {
    MakeBlendPreset(false, vBlendFactor::One, vBlendFactor::Zero, vBlendFactor::Zero),
    MakeBlendPreset(true, vBlendFactor::One, vBlendFactor::One, vBlendFactor::One),
    MakeBlendPreset(true, vBlendFactor::SourceAlpha, vBlendFactor::InverseSourceAlpha,
                    vBlendFactor::InverseSourceAlpha),
    MakeBlendPreset(true, vBlendFactor::SourceAlpha, vBlendFactor::InverseSourceAlpha, vBlendFactor::One)};

constexpr DepthStencil::Desc MakeDepthStencilDesc(bool test, bool write, uint32_t comparison) {
    return {.m_DepthTest = test,
            .m_DepthWrite = write,
            .m_Comparison = comparison,
            .m_Front = kStencilUnused,
            .m_Back = kStencilUnused,
            .m_StencilMask = 255};
}

constexpr DepthStencil::Desc InitDepthStencilDesc() {
    return MakeDepthStencilDesc(true, true, kComparisonOfFrame);
}

// The index works as two bits: 1 turns the write off, 2 turns the test off, so preset 3 neither
// tests nor writes.
constexpr std::array<DepthStencil::Desc, 4> s_DepthStencilPresets = {
    MakeDepthStencilDesc(true, true, kComparisonOfPresets),
    MakeDepthStencilDesc(true, false, kComparisonOfPresets),
    MakeDepthStencilDesc(false, true, kComparisonOfPresets),
    MakeDepthStencilDesc(false, false, kComparisonOfPresets)};

uint32_t GetField(uint32_t flags, uint32_t bits) {
    // With bits 0x30 the shift is 4: flags 0x6A give 0x20 >> 4 = 2. The bits must not be 0, as a
    // shift by 32 is undefined.
    return (flags & bits) >> std::countr_zero(bits);
}

void SetField(uint32_t& flags, uint32_t bits, uint32_t value) {
    // A value too large for the field is cut rather than spilling into its neighbours: 7 put into
    // 0x30 leaves 3.
    flags = (flags & ~bits) | ((value << std::countr_zero(bits)) & bits);
}

}  // namespace

vVolStateTracker::vVolStateTracker() {
    m_RasterizerPreset = {.m_Flags = kRasterizerFlags, .m_LineWidth = 1.0f};
    NotifyNewFrame();
}

vVolStateTracker::~vVolStateTracker() = default;

int32_t vVolStateTracker::CreateInstance() {
    if (!s_Instance) {
        // nothrow gives null when memory runs out, which the return value reports as 1. A second
        // call keeps the instance and gives 0.
        s_Instance = new (std::nothrow) vVolStateTracker;
    }
    return s_Instance ? 0 : 1;
}

void vVolStateTracker::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolStateTracker* vVolStateTracker::GetInstance() {
    return s_Instance;
}

int32_t vVolStateTracker::Clean() {
    if (!s_Instance) {
        return 1;
    }
    vVolStateTracker& tracker = *s_Instance;
    // Only resources go; the settings stay, so the next GetStateResource builds the same state
    // anew. The marks below are needed for that, or it would return the emptied groups.
    tracker.m_Groups = {};
    tracker.m_RasterizerResources = {};
    tracker.m_BlendResource = nullptr;
    tracker.m_DepthStencilResource = nullptr;
    // An off-screen support may draw before the next frame starts.
    tracker.m_RasterizerMarks = kAllKinds;
    tracker._MarkBlend();
    tracker._MarkDepthStencil();
    return 0;
}

void vVolStateTracker::NotifyNewFrame() {
    vStateGroup::ReleaseUnused();
    m_Remembered = {};
    SetScissorEnable(false);
    _SetRasterizerDesc({.m_Flags = kRasterizerFlags, .m_LineWidth = 1.0f});
    // Replaces the cull mode just read from the flags. For faces m_Raster outweighs the desc, so 0
    // is what gets built unless the pass claims the field.
    m_Raster.m_CullMode = 0;
    _SetBlendDesc(InitBlendDesc());
    _SetDepthStencilDesc(InitDepthStencilDesc());
    // The blend and depth-stencil setters above skip equal values, so the marks are set here
    // whether or not anything changed.
    m_RasterizerMarks = kAllKinds;
    _MarkBlend();
    _MarkDepthStencil();
}

vVolStateKind vVolStateTracker::GetStateKind(uint32_t type) {
    // Type 0 gives points, 1 to 3 lines, 4 and above triangles. All is never the answer.
    return type == 0 ? vVolStateKind::Points : type < 4 ? vVolStateKind::Lines : vVolStateKind::Triangles;
}

vStateGroup* vVolStateTracker::GetStateResource(vVolStateKind kind) {
    const bool changed = ((m_RasterizerMarks | m_BlendMarks | m_DepthStencilMarks) & GetBit(kind)) != 0;
    // The pointer is held by m_Groups, whose reference lasts only until this kind is rebuilt or
    // Clean runs.
    return changed ? _BuildStateResource(kind) : m_Groups[static_cast<uint32_t>(kind)].Get();
}

vStateGroup* vVolStateTracker::_BuildStateResource(vVolStateKind kind) {
    const auto index = static_cast<uint32_t>(kind);
    // The changed flag says that the shared resource is out of date, the marks say which groups
    // still hold an old one. After a blend change, the first kind asked for builds the resource;
    // the next finds the flag down but its own bit up and only makes a new group.
    if (m_BlendChanged) {
        _BuildBlendResource();
    }
    if (m_DepthStencilChanged) {
        _BuildDepthStencilResource();
    }
    if ((m_RasterizerMarks & GetBit(kind)) != 0) {
        _BuildRasterizerResource(kind);
    }
    vStateGroup::Desc desc;
    desc.m_Blend = m_BlendResource;
    desc.m_Rasterizer = m_RasterizerResources[index];
    desc.m_DepthStencil = m_DepthStencilResource;
    // The rectangle belongs to the group, not to the rasterizer resource, yet its changes go
    // through the rasterizer marks.
    std::copy(m_Scissor.begin(), m_Scissor.end(), desc.m_Scissor);
    desc.m_ScissorEnabled = m_ScissorEnabled;

    m_Groups[index] = vStateGroup::CreateInstance(desc);
    m_RasterizerMarks &= ~GetBit(kind);
    m_BlendMarks &= ~GetBit(kind);
    m_DepthStencilMarks &= ~GetBit(kind);
    return m_Groups[index].Get();
}

// The pass rules what it claims, except for the write masks of its targets: those are the draw's own.
void vVolStateTracker::_BuildBlendResource() {
    Blend::Desc desc = m_BlendOverride;
    // A claim on a whole target becomes a claim on its fields, so that the write mask alone can be
    // taken out. With target 1 claimed, it gets eFieldAll without eFieldWriteMask, and the mask
    // comes from m_BlendDesc.
    for (uint32_t t = 0; t < desc.m_TargetCount && t < desc.m_Targets.size(); ++t) {
        const uint32_t claim = Blend::eFieldTarget0 << t;
        if ((desc.m_FieldMask & claim) != 0) {
            desc.m_FieldMask &= ~claim;
            desc.m_Targets[t].m_FieldMask = Blend::Target::eFieldAll;
        }
        desc.m_Targets[t].m_FieldMask &= ~Blend::Target::eFieldWriteMask;
    }
    // The other two builds start from the draw's desc and lay the pass over it; here the pass
    // comes first and the draw fills in.
    Resolve::ResolveInPlace(desc, m_BlendDesc, 3, 0);
    Resolve::Clear(desc, 0, 1, 1);
    Resolve::CopyMasks(desc, m_BlendDesc, 1, 0);
    m_BlendResource = vBlendStateResource::CreateInstance(desc);
    m_BlendChanged = false;
}

void vVolStateTracker::_BuildDepthStencilResource() {
    DepthStencil::Desc desc = m_DepthStencilDesc;
    Resolve::Clear(desc, 0, 1, 1);
    Resolve::ResolveInPlace(desc, m_DepthStencilOverride, 2, 2);
    Resolve::Clear(desc, 0, 1, 1);
    Resolve::CopyMasks(desc, m_DepthStencilDesc, 1, 0);
    m_DepthStencilResource = vDepthStencilStateResource::CreateInstance(desc);
    m_DepthStencilChanged = false;
}

void vVolStateTracker::_BuildRasterizerResource(vVolStateKind kind) {
    Rasterizer::Desc desc = m_RasterizerDesc;
    Resolve::Clear(desc, 0, 1, 1);
    Resolve::ResolveInPlace(desc, m_RasterizerOverride, 2, 2);
    // While the offset is locked, the draw's depth bias wins even over a claim of the pass.
    if (IsPolygonOffsetLocked()) {
        desc.m_DepthBias = m_RasterizerDesc.m_DepthBias;
        desc.m_SlopeBias = m_RasterizerDesc.m_SlopeBias;
    }
    // From here m_Raster outweighs the values in the desc, except where the pass claims the field.
    // Points take neither group of fields and keep the desc.
    const auto isFree = [this](uint64_t field) { return (m_RasterizerOverride.m_FieldMask & field) == 0; };
    const auto setFlags = [&](uint64_t field, uint32_t bits, uint32_t value) {
        if (isFree(field)) {
            SetField(desc.m_Flags, bits, value);
        }
    };
    if ((GetBit(kind) & kFaceKinds) != 0) {
        setFlags(Rasterizer::eFieldFill, Rasterizer::eSolidFill, m_Raster.m_SolidFill);
        setFlags(Rasterizer::eFieldCull, Rasterizer::eCullMode, m_Raster.m_CullMode);
        setFlags(Rasterizer::eFieldFrontFace, Rasterizer::eFrontFace, m_Raster.m_Winding);
        setFlags(Rasterizer::eFieldFlag26, Rasterizer::eFlag26, m_Raster.m_Flag26);
    }
    if ((GetBit(kind) & _GetLineKinds()) != 0) {
        setFlags(Rasterizer::eFieldLineAntialiasing, Rasterizer::eLineAntialiasing,
                 m_Raster.m_LineAntialiasing);
        setFlags(Rasterizer::eFieldLineStipple, Rasterizer::eLineStipple, m_Raster.m_LineStipple);
        setFlags(Rasterizer::eFieldStipplePattern, Rasterizer::eStipplePattern, m_Raster.m_StipplePattern);
        if (isFree(Rasterizer::eFieldLineWidth)) {
            desc.m_LineWidth = m_Raster.m_LineWidth;
        }
        if (isFree(Rasterizer::eFieldStippleFactor)) {
            desc.m_StippleFactor = m_Raster.m_StippleFactor;
        }
    }
    Resolve::Clear(desc, 0, 1, 1);
    Resolve::CopyMasks(desc, m_RasterizerDesc, 1, 0);
    m_RasterizerResources[static_cast<uint32_t>(kind)] = vRasterizerStateResource::CreateInstance(desc);
}

void vVolStateTracker::SetPassOverrides(const Rasterizer::Desc& rasterizer,
                                        const DepthStencil::Desc& depthStencil, const Blend::Desc& blend) {
    // A pass with the same overrides as the last one causes no rebuild, and each part is marked on
    // its own.
    if (m_RasterizerOverride != rasterizer) {
        m_RasterizerOverride = rasterizer;
        m_RasterizerMarks = kAllKinds;
    }
    if (m_DepthStencilOverride != depthStencil) {
        m_DepthStencilOverride = depthStencil;
        _MarkDepthStencil();
    }
    if (m_BlendOverride != blend) {
        m_BlendOverride = blend;
        _MarkBlend();
    }
}

void vVolStateTracker::_MarkBlend() {
    m_BlendMarks = kAllKinds;
    m_BlendChanged = true;
}

void vVolStateTracker::_MarkDepthStencil() {
    m_DepthStencilMarks = kAllKinds;
    m_DepthStencilChanged = true;
}

// In wireframe the triangles are lines too.
uint8_t vVolStateTracker::_GetLineKinds() const {
    // While the fill is solid, a new line width leaves triangles unmarked. Nothing is lost:
    // SetSolidFill marks them at the switch, and the build then reads the width.
    return IsSolidFill() ? kLineKinds : kLineKinds | GetBit(vVolStateKind::Triangles);
}

void vVolStateTracker::_SetBlendDesc(const Blend::Desc& desc) {
    if (m_BlendDesc != desc) {
        m_BlendDesc = desc;
        _MarkBlend();
    }
}

void vVolStateTracker::_SetDepthStencilDesc(const DepthStencil::Desc& desc) {
    // Recorded even if the desc is equal, since a whole desc also settles the depth test to which
    // that of a material gives way.
    m_Remembered.m_DepthTest = desc.m_DepthTest != 0;
    if (m_DepthStencilDesc != desc) {
        m_DepthStencilDesc = desc;
        _MarkDepthStencil();
    }
}

void vVolStateTracker::_SetRasterizerDesc(const Rasterizer::Desc& desc) {
    const uint32_t flags = desc.m_Flags;
    // No comparison here: setters such as SetCullMode change m_Raster alone, so an equal desc
    // would not prove an equal state.
    m_RasterizerDesc = desc;
    m_Raster.m_LineWidth = desc.m_LineWidth;
    m_Raster.m_StippleFactor = desc.m_StippleFactor;
    m_Raster.m_StipplePattern = static_cast<uint16_t>(GetField(flags, Rasterizer::eStipplePattern));
    m_Raster.m_LineAntialiasing = static_cast<uint8_t>(GetField(flags, Rasterizer::eLineAntialiasing));
    m_Raster.m_LineStipple = static_cast<uint8_t>(GetField(flags, Rasterizer::eLineStipple));
    m_Raster.m_SolidFill = GetField(flags, Rasterizer::eSolidFill);
    m_Raster.m_CullMode = GetField(flags, Rasterizer::eCullMode);
    m_Raster.m_Winding = static_cast<uint8_t>(GetField(flags, Rasterizer::eFrontFace));
    m_Raster.m_Flag26 = static_cast<uint8_t>(GetField(flags, Rasterizer::eFlag26));
    m_RasterizerMarks = kAllKinds;
}

template <class Value>
void vVolStateTracker::_SetTargets(Value Blend::Target::*field, Value value, int32_t target) {
    for (int32_t t = 0; t < static_cast<int32_t>(m_BlendDesc.m_Targets.size()); ++t) {
        Value& current = m_BlendDesc.m_Targets[static_cast<size_t>(t)].*field;
        // A target outside the array matches nothing and changes nothing. Targets beyond
        // m_TargetCount are written as well.
        if ((target == kAllTargets || target == t) && current != value) {
            current = value;
            _MarkBlend();
        }
    }
}

template <class Value>
void vVolStateTracker::_SetDepthStencil(Value DepthStencil::Desc::*field, const Value& value) {
    if (m_DepthStencilDesc.*field != value) {
        m_DepthStencilDesc.*field = value;
        _MarkDepthStencil();
    }
}

template <class Value>
void vVolStateTracker::_SetRaster(Value RasterFields::*field, Value value, uint8_t kinds) {
    if (m_Raster.*field != value) {
        m_Raster.*field = value;
        m_RasterizerMarks |= kinds;
    }
}

void vVolStateTracker::ApplyBlendPreset(uint32_t preset) {
    if (preset < s_BlendPresets.size()) {
        // Takes the write masks of the preset too, 15 for each target unlike ApplyBlendFactors,
        // which keeps the current ones. An index past the end is ignored.
        _SetBlendDesc(s_BlendPresets[preset]);
    }
}

void vVolStateTracker::ApplyBlendFactors(uint32_t preset) {
    Blend::Desc desc = s_BlendPresets[preset];
    for (size_t t = 0; t < desc.m_Targets.size(); ++t) {
        desc.m_Targets[t].m_WriteMask = m_BlendDesc.m_Targets[t].m_WriteMask;
    }
    _SetBlendDesc(desc);
}

void vVolStateTracker::SetBlendEnable(bool on, int32_t target) {
    // The type is named because the argument is a bool and the field a uint8_t, from which the
    // compiler could not deduce one Value.
    _SetTargets<uint8_t>(&Blend::Target::m_Blend, on, target);
}

void vVolStateTracker::SetLogicOpEnable(bool on, int32_t target) {
    _SetTargets<uint8_t>(&Blend::Target::m_Logic, on, target);
}

void vVolStateTracker::SetWriteMask(uint32_t mask, int32_t target) {
    _SetTargets(&Blend::Target::m_WriteMask, mask, target);
}

void vVolStateTracker::SetSrcColorBlend(uint32_t factor, int32_t target) {
    _SetTargets(&Blend::Target::m_SrcColor, factor, target);
}

void vVolStateTracker::SetDstColorBlend(uint32_t factor, int32_t target) {
    _SetTargets(&Blend::Target::m_DstColor, factor, target);
}

void vVolStateTracker::SetColorBlendOp(uint32_t operation, int32_t target) {
    _SetTargets(&Blend::Target::m_ColorOp, operation, target);
}

void vVolStateTracker::SetSrcAlphaBlend(uint32_t factor, int32_t target) {
    _SetTargets(&Blend::Target::m_SrcAlpha, factor, target);
}

void vVolStateTracker::SetDstAlphaBlend(uint32_t factor, int32_t target) {
    _SetTargets(&Blend::Target::m_DstAlpha, factor, target);
}

void vVolStateTracker::SetAlphaBlendOp(uint32_t operation, int32_t target) {
    _SetTargets(&Blend::Target::m_AlphaOp, operation, target);
}

void vVolStateTracker::SetLogicOp(uint32_t operation, int32_t target) {
    _SetTargets(&Blend::Target::m_LogicOp, operation, target);
}

void vVolStateTracker::SaveBlendFactors() {
    // There is one slot, so a second save replaces the first. The whole desc is kept, but the
    // restore takes back only factors and operations, not switches, write masks or logic
    // operations.
    m_SavedBlendFactors = m_BlendDesc;
}

void vVolStateTracker::RestoreBlendFactors() {
    for (int32_t t = 0; t < static_cast<int32_t>(m_BlendDesc.m_Targets.size()); ++t) {
        const Blend::Target& saved = m_SavedBlendFactors.m_Targets[static_cast<size_t>(t)];
        SetSrcColorBlend(saved.m_SrcColor, t);
        SetDstColorBlend(saved.m_DstColor, t);
        SetColorBlendOp(saved.m_ColorOp, t);
        SetSrcAlphaBlend(saved.m_SrcAlpha, t);
        SetDstAlphaBlend(saved.m_DstAlpha, t);
        SetAlphaBlendOp(saved.m_AlphaOp, t);
    }
}

void vVolStateTracker::ApplyDepthStencilPreset(uint32_t preset) {
    if (preset < s_DepthStencilPresets.size()) {
        _SetDepthStencilDesc(s_DepthStencilPresets[preset]);
    }
}

void vVolStateTracker::SetDepthTest(bool on) {
    m_Remembered.m_DepthTest = on;
    _SetDepthStencil<uint8_t>(&DepthStencil::Desc::m_DepthTest, on);
}

void vVolStateTracker::SetMaterialDepthTest(bool on) {
    // m_Remembered.m_DepthTest stays as it is: after SetDepthTest(true) and a material's false,
    // ApplyPendingPolygonOffsets turns the test on again.
    m_Remembered.m_IsDepthTestPending = true;
    _SetDepthStencil<uint8_t>(&DepthStencil::Desc::m_DepthTest, on);
}

void vVolStateTracker::SetDepthWrite(bool on) {
    _SetDepthStencil<uint8_t>(&DepthStencil::Desc::m_DepthWrite, on);
}

void vVolStateTracker::SetStencilEnable(bool on) {
    _SetDepthStencil<uint8_t>(&DepthStencil::Desc::m_Stencil, on);
}

void vVolStateTracker::SetStencilMask(uint8_t mask) {
    _SetDepthStencil(&DepthStencil::Desc::m_StencilMask, mask);
}

void vVolStateTracker::SetStencilReference(uint8_t reference) {
    _SetDepthStencil(&DepthStencil::Desc::m_StencilReference, reference);
}

void vVolStateTracker::SetFrontStencilOps(const DepthStencil::Face& face) {
    _SetDepthStencil(&DepthStencil::Desc::m_Front, face);
}

void vVolStateTracker::SetBackStencilOps(const DepthStencil::Face& face) {
    _SetDepthStencil(&DepthStencil::Desc::m_Back, face);
}

void vVolStateTracker::SetStencilReplace(uint8_t reference) {
    // Depth test and depth write stay as they were set. The stencil comparison becomes Always, so
    // what the stencil held before does not matter.
    SetStencilMask(255);
    SetStencilReference(reference);
    SetStencilEnable(true);
    SetFrontStencilOps(kStencilReplace);
    SetBackStencilOps(kStencilReplace);
}

void vVolStateTracker::SetStencilTest(uint8_t reference) {
    // Depth is tested with Always and not written, so only the stencil decides: with reference 5
    // it passes where 5 or more is stored.
    DepthStencil::Desc depthStencil = MakeDepthStencilDesc(true, false, vComparison::Always);
    depthStencil.m_Stencil = 1;
    depthStencil.m_StencilReference = reference;
    depthStencil.m_Front = kStencilTest;
    depthStencil.m_Back = kStencilTest;
    _SetDepthStencilDesc(depthStencil);

    // The second target stays as the covered geometry left it.
    Blend::Desc blend = s_BlendPresets[eAlphaBlend];
    blend.m_IndependentBlend = 1;
    blend.m_TargetCount = 2;
    blend.m_Targets[1].m_Blend = 1;
    blend.m_Targets[1].m_WriteMask = 0;
    _SetBlendDesc(blend);

    m_Raster.m_CullMode = 0;
    // Written directly, so the marks have to be set by hand. The flag lasts until a whole desc
    // replaces this one, as in ApplyRasterizerPreset, PopState or NotifyNewFrame.
    m_RasterizerDesc.m_Flags |= Rasterizer::eStencilDraw;
    m_RasterizerMarks = kAllKinds;
}

void vVolStateTracker::ApplyRasterizerPreset() {
    // Also brings back the preset's depth bias, line fields and cull mode. The scissor survives,
    // since SetScissorEnable keeps its bit in the preset.
    _SetRasterizerDesc(m_RasterizerPreset);
}

void vVolStateTracker::SetSolidFill(bool on) {
    _SetRaster<uint32_t>(&RasterFields::m_SolidFill, on, kFaceKinds);
}

void vVolStateTracker::SetCullMode(uint32_t mode) {
    _SetRaster(&RasterFields::m_CullMode, mode, kFaceKinds);
}

void vVolStateTracker::SetWinding(uint8_t winding) {
    _SetRaster(&RasterFields::m_Winding, winding, kFaceKinds);
}

void vVolStateTracker::SetFlag26(bool on) {
    _SetRaster<uint8_t>(&RasterFields::m_Flag26, on, kFaceKinds);
}

void vVolStateTracker::SetLineWidth(float width) {
    _SetRaster(&RasterFields::m_LineWidth, width, _GetLineKinds());
}

void vVolStateTracker::SetLineAntialiasing(bool on) {
    _SetRaster<uint8_t>(&RasterFields::m_LineAntialiasing, on, _GetLineKinds());
}

void vVolStateTracker::SetLineStipple(bool on, uint32_t factor, uint16_t pattern) {
    // Factor and pattern are stored even when the stipple is switched off, and the overload with
    // one argument later uses what was stored last.
    SetLineStipple(on);
    _SetRaster(&RasterFields::m_StippleFactor, factor, _GetLineKinds());
    _SetRaster(&RasterFields::m_StipplePattern, pattern, _GetLineKinds());
}

void vVolStateTracker::SetLineStipple(bool on) {
    _SetRaster<uint8_t>(&RasterFields::m_LineStipple, on, _GetLineKinds());
}

void vVolStateTracker::SetScissorEnable(bool on) {
    if (IsScissorEnabled() != on) {
        // The switch is held three times: for the group, in the desc and in the preset. All must
        // change together, or ApplyRasterizerPreset would bring back an old value.
        m_ScissorEnabled = on;
        SetField(m_RasterizerDesc.m_Flags, Rasterizer::eScissor, on);
        SetField(m_RasterizerPreset.m_Flags, Rasterizer::eScissor, on);
        m_RasterizerMarks = kAllKinds;
    }
}

void vVolStateTracker::SetScissor(float left, float top, float right, float bottom) {
    const std::array<float, 4> scissor = {left, top, right, bottom};
    if (m_Scissor != scissor) {
        m_Scissor = scissor;
        m_RasterizerMarks = kAllKinds;
    }
    SetScissorEnable(true);
}

void vVolStateTracker::_SetDepthBias(float bias, float slope) {
    // The bias sits in the desc rather than in m_Raster, so it holds for all kinds.
    if (m_RasterizerDesc.m_DepthBias != bias || m_RasterizerDesc.m_SlopeBias != slope) {
        m_RasterizerDesc.m_DepthBias = bias;
        m_RasterizerDesc.m_SlopeBias = slope;
        m_RasterizerMarks = kAllKinds;
    }
}

void vVolStateTracker::SetPolygonOffsetMode(uint32_t mode) {
    // eRememberedOffset returns to the mode remembered last. While locked, a mode still sets the
    // bias but is not remembered, so a later return passes it over.
    if (mode == eRememberedOffset) {
        mode = m_Remembered.m_OffsetMode;
    } else if (mode <= eTextBoxOffset && !IsPolygonOffsetLocked()) {
        m_Remembered.m_OffsetMode = mode;
    }
    switch (mode) {
        case eFaceOffset:  // vDrawDepths::kUsualSlopeBias must agree
            return _SetDepthBias(1.0f, 1.1f);
        case eFarOffset:
            return _SetDepthBias(3.0f, 2.2f);
        case eGlassOffset:
            return _SetDepthBias(0.5f, 0.55f);
        case eTextBoxOffset:
            return _SetDepthBias(1.0f, 0);
        default:
            return _SetDepthBias(0, 0);
    }
}

void vVolStateTracker::SetPolygonOffset(int32_t units, float slope) {
    // The flag makes ApplyPendingPolygonOffsets go back to the remembered mode: after eFaceOffset
    // and then units 4 with slope 2, it restores 1.0 and 1.1.
    if (!IsPolygonOffsetLocked()) {
        _SetDepthBias(static_cast<float>(units), slope);
        m_Remembered.m_IsOffsetPending = true;
    }
}

void vVolStateTracker::ApplyPendingPolygonOffsets() {
    if (m_Remembered.m_IsOffsetPending && !IsPolygonOffsetLocked()) {
        SetPolygonOffsetMode(eRememberedOffset);
    }
    if (m_Remembered.m_IsDepthTestPending) {
        SetDepthTest(m_Remembered.m_DepthTest);
    }
    // Both flags go down even if the lock kept the offset from being restored, so that is not made
    // up for later.
    m_Remembered.m_IsOffsetPending = false;
    m_Remembered.m_IsDepthTestPending = false;
}

void vVolStateTracker::PushState(int32_t mask) {
    // An entry is added for any mask, even 0, so that each PopState finds its own.
    SavedState& saved = m_Stack.emplace_back();
    saved.m_Remembered = m_Remembered;
    if ((mask & eDepthStencil) != 0) {
        saved.m_DepthStencil = m_DepthStencilDesc;
    }
    if ((mask & (eRasterizer | eLines)) != 0) {
        saved.m_Rasterizer = m_RasterizerDesc;
        saved.m_Raster = m_Raster;
    }
    if ((mask & eBlend) != 0) {
        saved.m_Blend = m_BlendDesc;
    }
}

void vVolStateTracker::PopState(int32_t mask) {
    if (m_Stack.empty()) {
        return;
    }
    const SavedState& saved = m_Stack.back();
    if ((mask & (eRasterizer | eLines)) != 0) {
        // The mask must ask for nothing that the matching push did not save, as those parts hold
        // only initial values. Without eLines the current line fields stay: a width set to 3 after
        // the push is still 3.
        RasterFields raster = saved.m_Raster;
        if ((mask & eLines) == 0) {
            raster.m_LineWidth = m_Raster.m_LineWidth;
            raster.m_StippleFactor = m_Raster.m_StippleFactor;
            raster.m_StipplePattern = m_Raster.m_StipplePattern;
            raster.m_LineAntialiasing = m_Raster.m_LineAntialiasing;
            raster.m_LineStipple = m_Raster.m_LineStipple;
        }
        m_Raster = raster;
        m_RasterizerDesc = saved.m_Rasterizer;
        // The scissor isn't saved.
        SetField(m_RasterizerDesc.m_Flags, Rasterizer::eScissor, m_ScissorEnabled);
        m_RasterizerMarks = kAllKinds;
    }
    if ((mask & eBlend) != 0) {
        _SetBlendDesc(saved.m_Blend);
    }
    // Writes m_Remembered.m_DepthTest on the way, which is why m_Remembered is restored after it.
    if ((mask & eDepthStencil) != 0) {
        _SetDepthStencilDesc(saved.m_DepthStencil);
    }
    // A material from before the push still has to give way to the next one.
    m_Remembered = saved.m_Remembered;
    // Comes last, since saved refers to this entry of the stack.
    m_Stack.pop_back();
}
