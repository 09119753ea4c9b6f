/*
 * Turns each packet of the shadow passes into a key, hashed from what shapes its depths, and a
 * rectangle of texels it may reach, and compares these with the entries of the call before.
 * FindChanges leads: _ReadDraws asks Surfaces about a packet's material, _ReadDraw makes the
 * entry, _JoinParts merges what planes cut, and _Compare sets old against new. There is one entry
 * for each packet, even if it draws nothing, as later steps find entries by position. Camera and
 * size aren't part of the keys, so a new value of either drops the kept entries.
 */
#include "Kiln/vLampSight.h"

#include "Kiln/programs/vPrograms.h"
#include "Kiln/vClipBox.h"
#include "Kiln/vPartFaces.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"

#include <Anvil/vGraphicsMesh.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>

using Step = vPassProgram::Step;

namespace {

// Of plain values without hidden padding.
template <class Values>
uint64_t Hash(const Values& values) {
    return std::hash<std::string_view>{}({reinterpret_cast<const char*>(&values), sizeof(values)});
}

// What fills the planes that cut an effect's draws: the buffers themselves are empty until the pass runs.
vSemanticManager::Callback FindPlanes(const vEffect& effect) {
    // The first variable of that name decides. Null means that there is none or that its semantic
    // isn't registered; the planes then add nothing to the key.
    for (const ONK::vSmartPtr<vConstantBufferDesc>& buffer : effect.GetConstantBuffers()) {
        for (const vConstantBufferDesc::Variable& variable : buffer->GetVariables()) {
            if (variable.m_Name == "ClippingPlanes") {
                const auto* const semantic = vSemanticManager::Find(variable.m_Semantic.c_str());
                return semantic != nullptr ? semantic->m_Callback : nullptr;
            }
        }
    }
    return nullptr;
}

}  // namespace

// What the draws of a material do to depths, besides what their meshes and places say.
struct vLampSight::Surface {
    bool IsPoint() const { return m_Program == &GetPointProgram(); }
    // Whether all that changes it is in the key.
    bool IsKnown() const { return m_Program == &GetSurfaceProgram() || IsPoint(); }

    const vMaterialProgram* m_Program = nullptr;  // null: they aren't drawn
    bool m_HasHoles = false;  // where the material's pictures and colours of vertices say so
    bool m_IsCut = false;     // by planes
    vSemanticManager::Callback m_FindPlanes = nullptr;
    float m_Reach = 1;  // around their places, in texels
    // Without holes or planes it is made of the render states alone, so a swap to another material
    // with the same states counts as no change.
    uint64_t m_Key = 0;
};

// Those of a pass's materials. Thousands of these may only differ in their colours.
class vLampSight::Surfaces {
public:
    // Options, states and camera come from the step, so what is found here holds for this one
    // pass.
    Surfaces(vPushContext& context, size_t pass)
        : m_Step(context.GetProgram()->m_Steps[pass]),
          m_PictureScale(context.m_PictureScale),
          m_Semantics(vSemanticContext::CreateFromPushContext(&context)) {
        m_Semantics->m_Camera = context.m_Cameras[m_Step.m_CameraIndex];
    }

    // Looks up the kind first, by effect, technique and options, and works it out once. Where
    // holes or planes depend on the material's own values, a copy of the kind is kept for that
    // material and completed by _AddValues. The pointers into both maps stay valid as the maps
    // grow, since their nodes don't move.
    const Surface& Find(vMaterial& material) {
        if (std::exchange(m_LastMaterial, &material) == &material) {
            return *m_Last;
        }
        const auto [kind, isNewKind] =
            m_Kinds.try_emplace({material.GetEffect(), material.GetTechniqueIndex(), material.GetOptions()});
        if (isNewKind) {
            kind->second = _FindKind(material);
        }
        m_Last = &kind->second;
        if (m_Last->m_HasHoles || m_Last->m_IsCut) {
            const auto [own, isNew] = m_Own.try_emplace(&material, kind->second);
            if (isNew) {
                _AddValues(material, own->second);
            }
            m_Last = &own->second;
        }
        return *m_Last;
    }

private:
    Surface _FindKind(const vMaterial& material) const {
        const vEffect& effect = *material.GetEffect();
        const auto options = vShaderOptions::CombineOptions(m_Step.m_Options, material.GetOptions());
        const auto isOn = [&](auto option) { return vShaderOptions::GetValue(options, option) > 0; };
        const vEffect::States states = effect.GetStates(material.GetTechniqueName());
        Surface surface;
        if (!isOn(vShaderOptions::eDecalProjection)) {
            surface.m_Program = vMaterialProgram::Find(effect.GetProgramName());
        }
        surface.m_HasHoles = isOn("AlphaTest") || surface.IsPoint();
        surface.m_IsCut = isOn(vShaderOptions::eClippingPlanes);
        surface.m_FindPlanes = surface.m_IsCut ? FindPlanes(effect) : nullptr;
        // Effect and step both bring states that can bear on depths, such as culling, so the key
        // holds those of both.
        surface.m_Key =
            Hash(std::array{Hash(states.m_Rasterizer), Hash(states.m_DepthStencil), Hash(states.m_Blend),
                            Hash(m_Step.m_Rasterizer), Hash(m_Step.m_DepthStencil), Hash(m_Step.m_Blend)});
        return surface;
    }

    void _AddValues(vMaterial& material, Surface& surface) const {
        surface.m_Key = Hash(std::array{surface.m_Key, reinterpret_cast<uint64_t>(material.GetEffect()),
                                        uint64_t{material.GetTechniqueIndex()},
                                        uint64_t{static_cast<uint32_t>(material.GetOptions())}});
        if (surface.m_HasHoles) {
            surface.m_Key = ONK::Mix(surface.m_Key, material.GetVersion());
        }
        if (surface.IsPoint()) {
            float size = 1;
            // Without this parameter the size stays 1. A size of 4 at a picture scale of 0.5 makes
            // the reach 1 + 4 * 0.5 = 3 texels.
            material.GetParameterFloat("u_PointSize", size);
            surface.m_Reach += size * m_PictureScale;
            surface.m_Key = ONK::Mix(surface.m_Key, std::bit_cast<uint32_t>(surface.m_Reach));
        }
        if (surface.m_FindPlanes != nullptr) {
            // Zeroed first, so that planes the callback leaves out hash the same each time. It
            // gets its input through the semantic context, so the material has to be set there
            // before the call.
            std::array<vProgramMath::Float4, vDrawProgram::kMaxClipDistances> planes = {};
            m_Semantics->m_Material = &material;
            m_Semantics->m_OutputCapacity = sizeof(planes);
            surface.m_FindPlanes(*m_Semantics, planes.data());
            surface.m_Key = ONK::Mix(surface.m_Key, Hash(planes));
        }
    }

    const Step& m_Step;
    const float m_PictureScale;
    const ONK::vRefPtr<vSemanticContext> m_Semantics;
    std::map<std::tuple<const vEffect*, uint32_t, vShaderOptions::Options>, Surface> m_Kinds;
    std::unordered_map<const vMaterial*, Surface> m_Own;  // with holes or planes
    const vMaterial* m_LastMaterial = nullptr;
    const Surface* m_Last = nullptr;
};

vLampSight::Texels vLampSight::FindChanges(vPushContext& context, const Passes& passes, int32_t size) {
    const uint32_t cameraIndex = context.GetProgram()->m_Steps[passes.m_First].m_CameraIndex;
    const vCamera::Matrix& camera = context.m_Cameras[cameraIndex]->m_ViewProjection;
    const Texels whole = {0, 0, size, size};
    const bool isKnown = size == m_Size && camera == m_Camera;
    // Kept rectangles hold for one camera and size. They go before _ReadDraws could take them
    // over, and the new values are set by then because _ReadDraw projects with them.
    if (!isKnown) {
        m_Draws.clear();
        m_Camera = camera;
        m_Size = size;
    }
    std::vector<Draw> draws;
    if (!_ReadDraws(context, passes, draws)) {
        // The passes keep their full lists here, and the next call starts anew.
        Forget();
        return whole;
    }
    const Texels changed = isKnown ? _Compare(m_Draws, draws) : whole;
    m_Draws = std::move(draws);
    // The map compares each texel with those beside it.
    const Texels needed = changed.Grow(2);
    // The entries of all passes lie in one row, so packet i of a pass is at first[i] once first
    // has moved past the passes before it.
    auto first = m_Draws.begin();
    for (size_t i = passes.m_First; i < passes.m_End; ++i) {
        vPassEntry& pass = context.m_Passes[i];
        pass.m_IsKept = changed.IsEmpty();
        pass.m_Changed = needed;
        pass.m_DisplayList->KeepOnly(
            [&](uint32_t packet) { return first[packet].m_Texels.Overlaps(needed); });
        first += pass.m_DisplayList->GetPacketCount();
    }
    // A change in texels 10 to 19 can show in 9 to 20, the area given back. Comparing those takes
    // the depths of 8 to 21, so needed is one texel wider.
    return changed.IsEmpty() ? changed : changed.Grow(1).Intersect(whole);
}

bool vLampSight::_ReadDraws(vPushContext& context, const Passes& passes, std::vector<Draw>& draws) const {
    for (size_t pass = passes.m_First; pass < passes.m_End; ++pass) {
        Surfaces surfaces(context, pass);
        std::vector<CutDraw> cutDraws;
        const vDisplayList& list = *context.m_Passes[pass].m_DisplayList;
        for (uint32_t i = 0; i < list.GetPacketCount(); ++i) {
            const vPacket& packet = list.GetPacket(i);
            const Surface& surface = surfaces.Find(*packet.m_Material);
            // The host's own drawing has state groups, and an action without a mesh may clear the depths.
            if (packet.m_StateGroup != 0 || (packet.m_Action != 0 && packet.m_Mesh == 0) ||
                (surface.m_Program != nullptr && !surface.IsKnown())) {
                // One such packet is enough: no key can tell whether its depths changed, so the
                // whole map is drawn.
                return false;
            }
            if (surface.m_Program != nullptr && surface.m_IsCut) {
                cutDraws.push_back({vPartFaces::GetPart(packet), draws.size()});
            }
            // The empty entry of a packet that isn't drawn keeps the row in step with the packets.
            draws.push_back(surface.m_Program != nullptr ? _ReadDraw(packet, surface, draws.size()) : Draw());
        }
        _JoinParts(cutDraws, draws);
    }
    return true;
}

vLampSight::Draw vLampSight::_ReadDraw(const vPacket& packet, const Surface& surface, size_t number) const {
    const vCommandList* const commands =
        vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand));
    const vDrawProgram* const program = surface.m_HasHoles ? surface.m_Program : nullptr;
    const vGraphicsMesh::Box box = commands != nullptr
                                       ? vGraphicsMesh::FindBox(packet.m_Mesh, *commands, program)
                                       : vGraphicsMesh::Box();
    if (box.IsEmpty()) {
        return {};
    }
    const vCamera::Matrix world(vRenderMatrix::Get(packet.m_Matrix));
    uint64_t key =
        Hash(std::array{Hash(world), box.m_Version, surface.m_Key, uint64_t{packet.m_StatesOverride}});
    if (surface.m_HasHoles) {
        key = ONK::Mix(key, Hash(packet.m_Constants));  // a colour for this draw alone
    }
    // The same key under the same camera reaches the same texels, which saves the projection. For
    // a cut draw the kept key is the sum over its part, so as a rule it matches only where the
    // part has a single draw.
    if (number < m_Draws.size() && m_Draws[number].m_Key == key) {
        return m_Draws[number];
    }
    const Texels whole = {0, 0, m_Size, m_Size};
    vCamera::Matrix toClip;
    vCamera::Matrix::MultiplyAB(toClip, m_Camera, world);
    // A box without a place in clip space counts as reaching the whole map: rather too much is
    // drawn than too little.
    const std::optional<vClipBox> place = vClipBox::Find(box, vProgramMath::ToDoubles(toClip));
    return {key, place ? place->GetTexels({whole, {0, 1}}, surface.m_Reach).Intersect(whole) : whole};
}

// Whether a part is cut open, and where, depends on all its faces.
void vLampSight::_JoinParts(const std::vector<CutDraw>& cutDraws, std::vector<Draw>& draws) {
    std::unordered_map<uint64_t, Draw> parts;
    for (const auto& [number, place] : cutDraws) {
        const Draw& draw = draws[place];
        Draw& part = parts[number];
        // A sum doesn't depend on the order of the faces, and it may wrap. Keys 5, 7 and 0 give 12
        // to all three draws, so a change of one face counts as a change of the whole part.
        part.m_Key += draw.m_Key;
        if (!draw.m_Texels.IsEmpty()) {
            part.m_Texels = part.m_Texels.IsEmpty() ? draw.m_Texels : part.m_Texels.Join(draw.m_Texels);
        }
    }
    for (const auto& [number, place] : cutDraws) {
        draws[place] = parts[number];
    }
}

// With keys A, B, C before and A, C now, place 1 differs and the old C is left over: the lists are
// B, C and C, and B alone remains. A draw that moved has a new key, so its old and its new
// rectangle both count. A mere swap of order changes nothing.
vLampSight::Texels vLampSight::_Compare(const std::vector<Draw>& before, const std::vector<Draw>& now) {
    // Most are where they were. What comes or goes moves those behind it.
    std::array<std::vector<Draw>, 2> others;
    const size_t count = std::min(before.size(), now.size());
    for (size_t i = 0; i < count; ++i) {
        if (before[i].m_Key != now[i].m_Key) {
            others[0].push_back(before[i]);
            others[1].push_back(now[i]);
        }
    }
    others[0].insert(others[0].end(), before.begin() + static_cast<ptrdiff_t>(count), before.end());
    others[1].insert(others[1].end(), now.begin() + static_cast<ptrdiff_t>(count), now.end());
    // The set difference needs both lists sorted by the key it compares. Equal keys are counted:
    // two before and one now leave one.
    std::ranges::sort(others[0], {}, &Draw::m_Key);
    std::ranges::sort(others[1], {}, &Draw::m_Key);
    std::vector<Draw> changes;
    std::ranges::set_symmetric_difference(others[0], others[1], std::back_inserter(changes), {}, &Draw::m_Key,
                                          &Draw::m_Key);
    Texels changed;
    for (const Draw& draw : changes) {
        if (!draw.m_Texels.IsEmpty()) {
            changed = changed.IsEmpty() ? draw.m_Texels : changed.Join(draw.m_Texels);
        }
    }
    return changed;
}
