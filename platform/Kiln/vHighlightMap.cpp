/*
 * Gathers the packets of all neighbouring passes that draw into one map of highlighted elements,
 * and changes the states of their draws to suit it. The constructor does the work once: it
 * collects the lists that have packets, notes which outlines go around more than lines, keeps one
 * entry for each distinct transparent mark and gives the entries their bits. IsGlass and SetMark
 * only look things up in that, so packets that enter the lists later aren't known to them.
 */
#include "Kiln/vHighlightMap.h"

#include "Kiln/vClipBox.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassView.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vStateGroup.h>

#include <algorithm>
#include <limits>
#include <optional>

namespace {

using Rectangle = vSoftwareDevice::Rectangle;

constexpr size_t kBits = 32;  // of a texel in their texture
constexpr Rectangle kEverywhere = {0, 0, std::numeric_limits<int32_t>::max(),
                                   std::numeric_limits<int32_t>::max()};

// Of something without faces.
bool IsFreeLine(const vPacket& packet) {
    // A packet with a nonzero m_Part isn't a free line, whatever its mesh is.
    const vRstMesh::Desc* const mesh =
        packet.m_Part == 0 ? vGraphicsCore::GetMeshDesc(packet.m_Mesh) : nullptr;
    return mesh != nullptr && vGeometryTopology::HasLines(mesh->m_Topology);
}

// What the host draws in a scissor, which lies in the stencil, must keep its place among the others.
bool IsTransparent(const vPacket& packet) {
    const vStateGroup* const states =
        packet.m_StateGroup != 0 ? vStateGroup::Find(packet.m_StateGroup) : nullptr;
    if (states == nullptr) {
        return false;
    }
    const vDepthStencilState::Desc& depth = states->GetDesc().m_DepthStencil->GetDesc();
    return depth.m_DepthTest != 0 && depth.m_DepthWrite == 0 && depth.m_Stencil == 0 &&
           states->GetDesc().m_Blend->GetDesc().m_Targets[0].m_Blend != 0 && !IsFreeLine(packet);
}

// The glass that has its outline together with the mark.
auto Find(auto& glass, const vMark& mark) {
    // m_Glass stays out of the comparison, since _SetBits changes it in the entries alone.
    return std::ranges::find_if(glass, [&](const vGlassMark& other) {
        return other.m_Mark.m_Outline == mark.m_Outline && other.m_Mark.m_Color == mark.m_Color;
    });
}

// Empty when there is nothing to draw, but the whole viewport when the box can't be placed: in
// doubt, marks overlap and get different bits while there are free ones.
Rectangle FindPlace(const vPacket& packet, const vPassView& view) {
    constexpr double kMargin = 4;  // pixels that an outline and half an edge take
    const vCommandList* const commands =
        vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand));
    if (packet.m_Mesh == 0 || commands == nullptr) {
        return {};
    }
    vCamera::Matrix clip;
    vCamera::Matrix::MultiplyAB(clip, view.m_ViewProjection,
                                vCamera::Matrix(vRenderMatrix::Get(packet.m_Matrix)));
    const vGraphicsMesh::Box box = vGraphicsMesh::FindBox(packet.m_Mesh, *commands);
    const std::optional<vClipBox> place = vClipBox::Find(box, vProgramMath::ToDoubles(clip));
    return place ? place->GetTexels(view.GetViewport(), kMargin * view.m_PointScale)
                 : view.m_Output.m_Viewport;
}

}  // namespace

vHighlightMap::vHighlightMap(const vPushContext& context) {
    const std::vector<vPassProgram::Step>& steps = context.GetProgram()->m_Steps;
    size_t pass = context.GetCurrentPass();
    // Back to the first pass of the run, so that each of its passes finds the same lists and bits.
    // If steps 2 to 4 draw into the map and 4 is current, this stops at 2, and the next loop takes
    // 2, 3 and 4.
    while (pass > 0 && steps[pass - 1].m_IsHighlightMap) {
        --pass;
    }
    for (; pass < steps.size() && steps[pass].m_IsHighlightMap; ++pass) {
        if (vDisplayList* const list = context.m_Passes[pass].m_DisplayList; list->GetPacketCount() > 0) {
            m_Lists.push_back(list);
        }
    }
    _ForEachPacket([&](const vPacket& packet) {
        const uint8_t outline = packet.m_Mark.m_Outline;
        if (packet.m_Mesh != 0 && !m_OutlinesOfParts.test(outline) && !IsFreeLine(packet)) {
            m_OutlinesOfParts.set(outline);
        }
        if (IsTransparent(packet) && Find(m_Glass, packet.m_Mark) == m_Glass.end()) {
            m_Glass.push_back({packet.m_Mark, kEverywhere});
        }
    });
    // Up to 32 marks needn't be placed: all lie everywhere, so each overlaps the others and gets a
    // bit of its own.
    if (m_Glass.size() > kBits) {
        _FindPlaces({context, 0});  // both eyes have the same bits
    }
    _SetBits();
}

template <class Function>
void vHighlightMap::_ForEachPacket(const Function& function) const {
    for (const vDisplayList* const list : m_Lists) {
        for (uint32_t i = 0; i < list->GetPacketCount(); ++i) {
            function(list->GetPacket(i));
        }
    }
}

void vHighlightMap::_FindPlaces(const vPassView& view) {
    for (vGlassMark& glass : m_Glass) {
        // The initial kEverywhere has to go, as nothing joined to it could make it smaller.
        glass.m_Place = {};
    }
    _ForEachPacket([&](const vPacket& packet) {
        const Rectangle place = FindPlace(packet, view);
        if (const auto glass = Find(m_Glass, packet.m_Mark); glass != m_Glass.end() && !place.IsEmpty()) {
            glass->m_Place = glass->m_Place.IsEmpty() ? place : glass->m_Place.Join(place);
        }
    });
}

// Parts that lie apart may have the same one.
void vHighlightMap::_SetBits() {
    // Each mark takes the lowest bit that no earlier mark overlapping it has. If the second
    // overlaps the first, and the third only the second, they get 1, 2 and 1.
    for (size_t i = 0; i < m_Glass.size(); ++i) {
        uint32_t free = ~0u;
        for (size_t k = 0; k < i; ++k) {
            free &= m_Glass[i].m_Place.Overlaps(m_Glass[k].m_Place) ? ~m_Glass[k].m_Mark.m_Glass : ~0u;
        }
        // With all 32 bits taken around it, a mark shares one with an overlapping mark: number 40
        // gets bit 8.
        m_Glass[i].m_Mark.m_Glass = free != 0 ? free & -free : 1u << i % kBits;
    }
}

// Edges of transparent parts may be opaque.
bool vHighlightMap::IsGlass(const vPacket& packet) const {
    const vRstMesh::Desc* const mesh = m_Glass.empty() ? nullptr : vGraphicsCore::GetMeshDesc(packet.m_Mesh);
    return IsTransparent(packet) ||
           (mesh != nullptr && mesh->m_LiesOnFaces && Find(m_Glass, packet.m_Mark) != m_Glass.end());
}

// In the glass steps `mark` must already have the outline and colour of an entry in m_Glass,
// because the one found is used unchecked.
void vHighlightMap::SetMark(const vPacket& packet, Step step, Draw& draw, vMark& mark) const {
    constexpr uint32_t kRedAndBlue = 5;
    constexpr uint32_t kOr = 8;
    vBlendState::Target& target = draw.m_Blend.m_Targets[0];
    if (step == eOthers) {
        if (IsFreeLine(packet)) {
            // Lines around which a part has the same outline count as belonging to it.
            mark.m_HasOnlyLines = !m_OutlinesOfParts.test(packet.m_Mark.m_Outline);
            if (!mark.m_HasOnlyLines) {
                target.m_WriteMask = kRedAndBlue;  // where the green stays 0, there are only such lines
            }
        }
        return;
    }
    mark.m_IsGlass = true;
    switch (step) {
        case eGlassNumbers:
            // Still blended: other faces are seen up to a distance behind what lies before them.
            target.m_SrcColor = vBlendFactor::One;
            target.m_DstColor = vBlendFactor::Zero;
            draw.m_Alpha = 1;
            draw.m_DepthStencil.m_DepthWrite = 0;
            break;
        case eGlassBits:
            // The bits are joined by OR, so that a texel keeps those of all glass over it: 1 and 4
            // give 5.
            mark.m_Glass = Find(m_Glass, mark)->m_Mark.m_Glass;
            target.m_Logic = 1;
            target.m_LogicOp = kOr;
            draw.m_Alpha.reset();
            break;
        default:  // eGlassDepths
            // Colours stay as the earlier steps left them; only depths are written.
            target.m_WriteMask = target.m_Blend = 0;
            draw.m_DepthStencil.m_DepthWrite = 1;
            break;
    }
}
