/*
 * Combines fixed-function states in two ways. ResolveInPlace merges two whole records: the Take
 * overloads copy the fields that one side claims, and the mask helpers then settle the claims of
 * the result. ApplyTo instead writes the compact changes of one draw over a whole record, chosen
 * by the override's own mask. The table at the end turns a set of three such changes into a small
 * handle and back, under one mutex, so that equal sets share an entry.
 */
#include "Anvil/vRenderStates.h"

#include <map>
#include <mutex>
#include <vector>

#include "Anvil/vByteOrder.h"

namespace {

// The test is done in 64 bits, so the 64-bit claims of rasterizer states and the 32-bit ones of
// the other kinds can share it.
template <class Value, class Mask>
void Take(Value& to, const Value& from, Mask claims, uint64_t field) {
    if ((claims & field) != 0) {
        to = from;
    }
}

// Take(to, from): `to` gets the fields that `from` claims.

void Take(vRasterizerState::Desc& to, const vRasterizerState::Desc& from) {
    using S = vRasterizerState;
    // Fields that are packed into m_Flags, each with the bits it covers. A claim is one bit, but
    // culling covers two and the pattern sixteen.
    static constexpr struct {
        uint64_t m_Field;
        uint32_t m_Flags;
    } s_Flags[] = {
        {S::eFieldFill, S::eSolidFill},
        {S::eFieldCull, S::eCullMode},
        {S::eFieldFrontFace, S::eFrontFace},
        {S::eFieldStencilDraw, S::eStencilDraw},
        {S::eFieldScissor, S::eScissor},
        {S::eFieldFlag26, S::eFlag26},
        {S::eFieldLineAntialiasing, S::eLineAntialiasing},
        {S::eFieldLineStipple, S::eLineStipple},
        {S::eFieldStipplePattern, S::eStipplePattern},
    };
    const uint64_t claims = from.m_FieldMask;
    for (const auto& entry : s_Flags) {
        if ((claims & entry.m_Field) != 0) {
            // Clears the field's bits before it takes the new ones, so that a claimed zero gets
            // through too. For culling (0x60000), flags of 0x30000 and a source of 0x40000 give
            // 0x50000: the solid fill at 0x10000 stays.
            to.m_Flags = (to.m_Flags & ~entry.m_Flags) | (from.m_Flags & entry.m_Flags);
        }
    }
    Take(to.m_DepthBias, from.m_DepthBias, claims, S::eFieldDepthBias);
    Take(to.m_DepthBiasClamp, from.m_DepthBiasClamp, claims, S::eFieldDepthBiasClamp);
    Take(to.m_SlopeBias, from.m_SlopeBias, claims, S::eFieldSlopeBias);
    Take(to.m_LineWidth, from.m_LineWidth, claims, S::eFieldLineWidth);
    Take(to.m_StippleFactor, from.m_StippleFactor, claims, S::eFieldStippleFactor);
}

void Take(vDepthStencilState::Desc& to, const vDepthStencilState::Desc& from) {
    using S = vDepthStencilState;
    const uint32_t claims = from.m_FieldMask;
    Take(to.m_DepthTest, from.m_DepthTest, claims, S::eFieldDepthTest);
    Take(to.m_DepthWrite, from.m_DepthWrite, claims, S::eFieldDepthWrite);
    Take(to.m_Comparison, from.m_Comparison, claims, S::eFieldComparison);
    // One claim covers the switch, both faces, the mask and the reference, so these come from the
    // same record together.
    Take(to.m_Stencil, from.m_Stencil, claims, S::eFieldStencil);
    Take(to.m_Front, from.m_Front, claims, S::eFieldStencil);
    Take(to.m_Back, from.m_Back, claims, S::eFieldStencil);
    Take(to.m_StencilMask, from.m_StencilMask, claims, S::eFieldStencil);
    Take(to.m_StencilReference, from.m_StencilReference, claims, S::eFieldStencil);
}

void Take(vBlendState::Target& to, const vBlendState::Target& from, uint32_t claims) {
    using T = vBlendState::Target;
    Take(to.m_WriteMask, from.m_WriteMask, claims, T::eFieldWriteMask);
    Take(to.m_Blend, from.m_Blend, claims, T::eFieldBlend);
    Take(to.m_Logic, from.m_Logic, claims, T::eFieldLogic);
    Take(to.m_SrcColor, from.m_SrcColor, claims, T::eFieldSrcColor);
    Take(to.m_DstColor, from.m_DstColor, claims, T::eFieldDstColor);
    Take(to.m_ColorOp, from.m_ColorOp, claims, T::eFieldColorOp);
    Take(to.m_SrcAlpha, from.m_SrcAlpha, claims, T::eFieldSrcAlpha);
    Take(to.m_DstAlpha, from.m_DstAlpha, claims, T::eFieldDstAlpha);
    Take(to.m_AlphaOp, from.m_AlphaOp, claims, T::eFieldAlphaOp);
    Take(to.m_LogicOp, from.m_LogicOp, claims, T::eFieldLogicOp);
}

void Take(vBlendState::Desc& to, const vBlendState::Desc& from) {
    const uint32_t claims = from.m_FieldMask;
    Take(to.m_IndependentBlend, from.m_IndependentBlend, claims, vBlendState::eFieldIndependentBlend);
    Take(to.m_TargetCount, from.m_TargetCount, claims, vBlendState::eFieldTargetCount);
    for (size_t t = 0; t < from.m_Targets.size(); ++t) {
        // The shift binds before the &, so target 2 is tested with 8 << 2 = 32. A claim of the
        // whole target takes all ten fields whatever its own mask says; otherwise that mask
        // decides field by field.
        const bool whole = (claims & vBlendState::eFieldTarget0 << t) != 0;
        const vBlendState::Target& target = from.m_Targets[t];
        Take(to.m_Targets[t], target, whole ? vBlendState::Target::eFieldAll : target.m_FieldMask);
    }
}

// Calls f(mask of a, mask of b) for every field mask of a record.
template <class Desc, class F>
void ForEachMask(Desc& a, const Desc& b, F f) {
    f(a.m_FieldMask, b.m_FieldMask);
    // Blend records also have a mask in each target. For the other kinds this branch isn't
    // compiled.
    if constexpr (requires { a.m_Targets; }) {
        for (size_t t = 0; t < a.m_Targets.size(); ++t) {
            f(a.m_Targets[t].m_FieldMask, b.m_Targets[t].m_FieldMask);
        }
    }
}

}  // namespace

template <class Desc>
void vRasterizerStructs_Override::ResolveInPlace(Desc& target, const Desc& other, uint32_t valueMode,
                                                 uint32_t maskMode) {
    // Mode 3 overwrites the target, whose claimed values and masks are still needed afterwards.
    const Desc former = target;
    if (valueMode == 3) {
        target = other;
        // Puts the claimed fields of the old target back over the copy. If it claims only the
        // depth test, it keeps that, while depth write, comparison and stencil come from `other`,
        // whether claimed there or not.
        Take(target, former);
    } else if (valueMode == 2) {
        Take(target, other);
    }
    // Mode 3 has copied the masks of `other` too, so the old ones must return before any are
    // added. Claims of 1 and 8 end as 1 in mask mode 0 and as 9 in mode 2.
    CopyMasks(target, former, 1, 0);
    if (maskMode == 2) {
        ForEachMask(target, other, [](auto& mask, auto more) { mask |= more; });
    }
}

template <class Desc>
void vRasterizerStructs_Override::Clear(Desc& desc, uint32_t, uint32_t, uint32_t) {
    // Only the masks become zero; the values stay as they are.
    CopyMasks(desc, Desc{}, 1, 0);
}

template <class Desc>
void vRasterizerStructs_Override::CopyMasks(Desc& target, const Desc& source, uint32_t, uint32_t) {
    ForEachMask(target, source, [](auto& mask, auto from) { mask = from; });
}

#define INSTANTIATE(Desc)                                                                              \
    template void vRasterizerStructs_Override::ResolveInPlace(Desc&, const Desc&, uint32_t, uint32_t); \
    template void vRasterizerStructs_Override::Clear(Desc&, uint32_t, uint32_t, uint32_t);             \
    template void vRasterizerStructs_Override::CopyMasks(Desc&, const Desc&, uint32_t, uint32_t)
// The templates are defined in this source file, so a new kind of record needs its own line here
// before other files can link to them.
INSTANTIATE(vRasterizerState::Desc);
INSTANTIATE(vDepthStencilState::Desc);
INSTANTIATE(vBlendState::Desc);
#undef INSTANTIATE

void vRasterizerState::Override::ApplyTo(Desc& desc) const {
    constexpr uint32_t kCullShift = 17;
    const auto setFlags = [&](uint32_t flags, bool areOn) {
        desc.m_Flags = areOn ? desc.m_Flags | flags : desc.m_Flags & ~flags;
    };
    if (m_Mask & eFill) {
        setFlags(eSolidFill, m_FillMode != 0);
    }
    if (m_Mask & eCull) {
        setFlags(eCullMode, false);
        // Mode 2 becomes 2 << 17, which is eCullBack. The mask keeps higher bits of the mode out
        // of the neighbouring flags.
        desc.m_Flags |= (m_CullMode << kCullShift) & eCullMode;
    }
    if (m_Mask & eFrontFace) {
        setFlags(vRasterizerState::eFrontFace, m_FrontFace != 0);
    }
    if (m_Mask & eSmoothLines) {
        setFlags(eLineAntialiasing, m_SmoothLines != 0);
    }
    if (m_Mask & eStipple) {
        setFlags(eStipplePattern, false);
        // The pattern has 16 bits and so fits exactly into the bits cleared above. Overriding it
        // also switches stippling on.
        desc.m_Flags |= eLineStipple | m_Stipple1;
        desc.m_StippleFactor = m_Stipple2;
    }
    if (m_Mask & eLineWidth) {
        desc.m_LineWidth = m_LineWidth;
    }
}

void vDepthStencilState::Override::ApplyTo(Desc& desc) const {
    if (m_Mask & eStencil) {
        desc.m_Stencil = m_Stencil;
        desc.m_Front = m_Front;
        desc.m_Back = m_Back;
        desc.m_StencilMask = m_StencilMask;
        desc.m_StencilReference = m_StencilReference;
    }
    if (m_Mask & eDepthTest) {
        desc.m_DepthTest = m_DepthTest;
    }
}

void vBlendState::Override::ApplyTo(Desc& desc) const {
    for (size_t i = 0; i < m_Targets.size(); ++i) {
        if (m_Mask >> i & 1) {
            // Replaces the whole target, its field mask included, where the merge above goes field
            // by field.
            desc.m_Targets[i] = m_Targets[i];
        }
    }
}

namespace {

// Both containers grow together under the mutex and never shrink. Handle h belongs to m_Records[h
// - 1], which leaves 0 free to mean no override.
struct OverrideTable {
    std::mutex m_Mutex;
    std::map<vStatesOverride::Records, uint32_t, vByteOrder<vStatesOverride::Records>> m_Handles;
    std::vector<const vStatesOverride::Records*>
        m_Records;  // by handle - 1; the map's keys stay where they are
};

// Never destroyed: packets may be built while the process ends.
OverrideTable& GetOverrideTable() {
    static OverrideTable& s_Table = *new OverrideTable;
    return s_Table;
}

}  // namespace

uint32_t vStatesOverride::Create(const vRasterizerState::Override& rasterizer,
                                 const vDepthStencilState::Override& depthStencil,
                                 const vBlendState::Override& blend) {
    const Records records{rasterizer, depthStencil, blend};
    // Zero bytes come first in byte order, so records that don't sort after the empty ones are
    // equal to them. They need neither the lock nor an entry.
    if (!vByteOrder<Records>{}(Records{}, records)) {
        return 0;
    }
    OverrideTable& table = GetOverrideTable();
    const std::lock_guard lock(table.m_Mutex);
    // Offers the next handle, which counts only if the key is new: with three entries a new set
    // gets 4, while a known one keeps the handle it has.
    const auto [entry, isNew] =
        table.m_Handles.try_emplace(records, static_cast<uint32_t>(table.m_Records.size() + 1));
    if (isNew) {
        table.m_Records.push_back(&entry->first);
    }
    return entry->second;
}

const vStatesOverride::Records* vStatesOverride::Get(uint32_t handle) {
    OverrideTable& table = GetOverrideTable();
    const std::lock_guard lock(table.m_Mutex);
    // The lock is needed because Create may move the vector's storage as it grows. The returned
    // pointer outlives the lock, since entries are neither changed nor erased.
    return handle == 0 || handle > table.m_Records.size() ? nullptr : table.m_Records[handle - 1];
}
