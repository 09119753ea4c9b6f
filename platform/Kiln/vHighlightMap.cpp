#include "Kiln/vHighlightMap.h"

#include "Kiln/vPassProgram.h"
#include "Kiln/vPushContext.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vStateGroup.h>

#include <algorithm>

namespace {

// Of something without faces.
bool IsFreeLine(const vPacket& packet) {
    const vRstMesh::Desc* const mesh =
        packet.m_Part == 0 ? vGraphicsCore::GetMeshDesc(packet.m_Mesh) : nullptr;
    return mesh != nullptr && vGeometryTopology::HasLines(mesh->m_Topology);
}

bool IsOfSamePart(const vMark& a, const vMark& b) {
    return a.m_Outline == b.m_Outline && a.m_Color == b.m_Color;
}

}  // namespace

vHighlightMap::vHighlightMap(vPushContext& context) {
    const std::vector<vPassProgram::Step>& steps = context.GetProgram()->m_Steps;
    size_t pass = context.GetCurrentPass();
    while (pass > 0 && steps[pass - 1].m_IsHighlightMap) {
        --pass;
    }
    for (; pass < steps.size() && steps[pass].m_IsHighlightMap; ++pass) {
        if (vDisplayList* const list = context.m_Passes[pass].m_DisplayList; list->GetPacketCount() > 0) {
            m_Lists.push_back(list);
        }
    }
    for (const vDisplayList* const list : m_Lists) {
        for (uint32_t i = 0; i < list->GetPacketCount(); ++i) {
            const vPacket& packet = list->GetPacket(i);
            if (packet.m_Mesh != 0 && !m_OutlinesOfParts.test(packet.m_Mark.m_Outline) &&
                !IsFreeLine(packet)) {
                m_OutlinesOfParts.set(packet.m_Mark.m_Outline);
            }
            if (IsGlass(packet)) {
                _AddGlass(packet.m_Mark);
            }
        }
    }
}

void vHighlightMap::_AddGlass(const vMark& mark) {
    constexpr size_t kBits = 7;  // the last one tells polite marks from nothing
    const auto isKnown = [&](const vMark& other) { return IsOfSamePart(mark, other); };
    if (std::ranges::none_of(m_Glass, isKnown)) {
        const auto bit = static_cast<uint8_t>(1 << m_Glass.size() % kBits);
        m_Glass.push_back({.m_Color = mark.m_Color, .m_Outline = mark.m_Outline, .m_Glass = bit});
    }
}

// What the host draws in a scissor, which lies in the stencil, must keep its place among the others.
bool vHighlightMap::IsGlass(const vPacket& packet) {
    const vStateGroup* const states =
        packet.m_StateGroup != 0 ? vStateGroup::Find(packet.m_StateGroup) : nullptr;
    if (states == nullptr) {
        return false;
    }
    const vDepthStencilState::Desc& depth = states->GetDesc().m_DepthStencil->GetDesc();
    return depth.m_DepthTest != 0 && depth.m_DepthWrite == 0 && depth.m_Stencil == 0 &&
           states->GetDesc().m_Blend->GetDesc().m_Targets[0].m_Blend != 0 && !IsFreeLine(packet);
}

void vHighlightMap::SetMark(const vPacket& packet, Step step, Draw& draw, vMark& mark) const {
    constexpr uint32_t kAllButGreen = 13;
    constexpr uint32_t kAlpha = 8;
    constexpr uint32_t kAnd = 6;
    vBlendState::Target& target = draw.m_Blend.m_Targets[0];
    if (step == eOthers) {
        if (IsFreeLine(packet)) {
            mark.m_HasOnlyLines = !m_OutlinesOfParts.test(packet.m_Mark.m_Outline);
            if (!mark.m_HasOnlyLines) {
                target.m_WriteMask = kAllButGreen;  // where the green stays 0, there are only such lines
            }
        }
        return;
    }
    mark.m_Glass =
        std::ranges::find_if(m_Glass, [&](const vMark& other) { return IsOfSamePart(mark, other); })->m_Glass;
    target.m_Blend = 0;
    switch (step) {
        case eUnderOthers:
            draw.m_Alpha = 1;
            break;
        case eOverOthers:
            target.m_WriteMask = kAlpha;
            target.m_Logic = 1;
            target.m_LogicOp = kAnd;
            break;
        default:
            target.m_WriteMask = 0;
            draw.m_DepthStencil.m_DepthWrite = 1;
            break;
    }
}
