#include "Kiln/vLampSight.h"

#include "Kiln/programs/vPrograms.h"
#include "Kiln/vClipBox.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"

#include <Anvil/vGraphicsMesh.h>

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <string_view>
#include <tuple>
#include <utility>

namespace {

using Step = vPassProgram::Step;

// Of plain values without hidden padding.
template <class Values>
uint64_t Hash(const Values& values) {
    return std::hash<std::string_view>{}({reinterpret_cast<const char*>(&values), sizeof(values)});
}

// What the draws of a material do to depths, besides what their meshes and places say.
struct Surface {
    bool m_IsDrawn = false;
    bool m_IsPlain = false;  // no holes, sections or points, which parameters and textures change
    uint64_t m_States = 0;
};

Surface FindSurface(const vMaterial& material, const Step& step) {
    const vEffect& effect = *material.GetEffect();
    const vMaterialProgram* const program = vMaterialProgram::Find(effect.GetProgramName());
    const auto options = vShaderOptions::CombineOptions(step.m_Options, material.GetOptions());
    const auto isOn = [&](auto option) { return vShaderOptions::GetValue(options, option) > 0; };
    const vEffect::States states = effect.GetStates(material.GetTechniqueName());
    return {program != nullptr && !isOn(vShaderOptions::eDecalProjection),
            program == &GetSurfaceProgram() && !isOn(vShaderOptions::eClippingPlanes) && !isOn("AlphaTest"),
            Hash(std::array{Hash(states.m_Rasterizer), Hash(states.m_DepthStencil), Hash(states.m_Blend),
                            Hash(step.m_Rasterizer), Hash(step.m_DepthStencil), Hash(step.m_Blend)})};
}

// The surfaces of a pass's materials. Thousands of these may only differ in their colours.
class Surfaces {
public:
    explicit Surfaces(const Step& step) : m_Step(step) {}

    const Surface& Find(const vMaterial& material) {
        if (std::exchange(m_LastMaterial, &material) != &material) {
            const auto [place, isNew] = m_Surfaces.try_emplace(
                {material.GetEffect(), material.GetTechniqueIndex(), material.GetOptions()});
            if (isNew) {
                place->second = FindSurface(material, m_Step);
            }
            m_Last = &place->second;
        }
        return *m_Last;
    }

private:
    const Step& m_Step;
    std::map<std::tuple<const vEffect*, uint32_t, vShaderOptions::Options>, Surface> m_Surfaces;
    const vMaterial* m_LastMaterial = nullptr;
    const Surface* m_Last = nullptr;
};

}  // namespace

vLampSight::Texels vLampSight::FindChanges(vPushContext& context, const Passes& passes, int32_t size) {
    const uint32_t cameraIndex = context.GetProgram()->m_Steps[passes.m_First].m_CameraIndex;
    const vCamera::Matrix& camera = context.m_Cameras[cameraIndex]->m_ViewProjection;
    const Texels whole = {0, 0, size, size};
    const bool isKnown = size == m_Size && camera == m_Camera;
    if (!isKnown) {
        m_Draws.clear();
        m_Camera = camera;
        m_Size = size;
    }
    std::vector<Draw> draws;
    if (!_ReadDraws(context, passes, draws)) {
        Forget();
        return whole;
    }
    const Texels changed = isKnown ? _Compare(m_Draws, draws) : whole;
    m_Draws = std::move(draws);
    // The map compares each texel with those beside it.
    const Texels needed = changed.Grow(2);
    auto first = m_Draws.begin();
    for (size_t i = passes.m_First; i < passes.m_End; ++i) {
        vPassEntry& pass = context.m_Passes[i];
        pass.m_IsKept = changed.IsEmpty();
        pass.m_Changed = needed;
        pass.m_DisplayList->KeepOnly(
            [&](uint32_t packet) { return first[packet].m_Texels.Overlaps(needed); });
        first += pass.m_DisplayList->GetPacketCount();
    }
    return changed.IsEmpty() ? changed : changed.Grow(1).Intersect(whole);
}

bool vLampSight::_ReadDraws(const vPushContext& context, const Passes& passes,
                            std::vector<Draw>& draws) const {
    for (size_t pass = passes.m_First; pass < passes.m_End; ++pass) {
        Surfaces surfaces(context.GetProgram()->m_Steps[pass]);
        const vDisplayList& list = *context.m_Passes[pass].m_DisplayList;
        for (uint32_t i = 0; i < list.GetPacketCount(); ++i) {
            const vPacket& packet = list.GetPacket(i);
            const Surface& surface = surfaces.Find(*packet.m_Material);
            // The host's own drawing has state groups.
            if (packet.m_Action != 0 || packet.m_StateGroup != 0 ||
                (surface.m_IsDrawn && !surface.m_IsPlain)) {
                return false;
            }
            draws.push_back(surface.m_IsDrawn ? _ReadDraw(packet, surface.m_States, draws.size()) : Draw());
        }
    }
    return true;
}

vLampSight::Draw vLampSight::_ReadDraw(const vPacket& packet, uint64_t states, size_t number) const {
    const vCommandList* const commands =
        vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand));
    const vGraphicsMesh::Box box =
        commands != nullptr ? vGraphicsMesh::FindBox(packet.m_Mesh, *commands) : vGraphicsMesh::Box();
    if (box.IsEmpty()) {
        return {};
    }
    const vCamera::Matrix world(vRenderMatrix::Get(packet.m_Matrix));
    const uint64_t key =
        Hash(std::array{Hash(world), box.m_Version, states, uint64_t{packet.m_StatesOverride}});
    if (number < m_Draws.size() && m_Draws[number].m_Key == key) {
        return m_Draws[number];
    }
    const Texels whole = {0, 0, m_Size, m_Size};
    vCamera::Matrix toClip;
    vCamera::Matrix::MultiplyAB(toClip, m_Camera, world);
    vProgramMath::Double16 matrix;
    std::copy_n(toClip.Data(), matrix.size(), matrix.begin());
    const std::optional<vClipBox> place = vClipBox::Find(box, matrix);
    return {key, place ? place->GetTexels({whole, {0, 1}}, 1).Intersect(whole) : whole};
}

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
