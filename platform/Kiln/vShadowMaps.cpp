/*
 * Keeps a shadow map for each run of passes that draw with one camera, and spares the work where
 * the lamp's sight hasn't changed. FindChanges comes first: it groups the passes into entries,
 * finds what part of each map is to be drawn anew, and marks clearing passes that would wipe what
 * stays. Add follows a drawn pass and, after the last one of an entry, reads the target into its
 * map. Find then hands out the maps of one lamp. The flag m_ShowsSight links one round to the
 * next: it tells whether the map still shows what m_Sight remembers.
 */
#include "Kiln/vShadowMaps.h"

#include "Kiln/vPassDesc.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPassView.h"
#include "Kiln/vPushContext.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vParallel.h>
#include <Anvil/vTextureOperations.h>

#include <algorithm>
#include <string_view>
#include <utility>

namespace {

using Step = vPassProgram::Step;

// Each map has a camera, and each kind of elements a pass.
std::vector<vLampSight::Passes> FindMaps(const vPushContext& context) {
    const std::vector<Step>& steps = context.GetProgram()->m_Steps;
    std::vector<vLampSight::Passes> maps;
    for (size_t i = 0; i < steps.size(); ++i) {
        if (steps[i].m_Desc->GetAction() != "RenderShadowMap" || context.IsSkipped(i) ||
            steps[i].m_CameraIndex >= context.m_Cameras.size()) {
            continue;
        }
        // A map goes on only while passes follow each other directly with the same camera; a
        // skipped one between them starts a new map. If passes 3 and 4 use one camera and 5
        // another, the ranges are 3 to 5 and 5 to 6, with the end left out. A matching m_End also
        // makes sure that there is a pass i - 1.
        if (maps.empty() || maps.back().m_End != i || steps[i - 1].m_CameraIndex != steps[i].m_CameraIndex) {
            maps.push_back({i, i});
        }
        maps.back().m_End = i + 1;
    }
    return maps;
}

// Texels along a side; 0 without a target.
int32_t FindSize(const vPushContext& context, const Step& step) {
    const vTexturePart target = context.GetRuntime()->FindTarget(
        step.m_Desc->GetText(vPassKey::DepthStencilTarget), vPassSystemRuntime::Use::Depth);
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(target.m_Texture);
    return desc != nullptr ? static_cast<int32_t>(std::min(desc->m_Width, desc->m_Height)) : 0;
}

// Whether a pass clears what another one draws into.
bool ClearsFor(const Step& step, const Step& drawing) {
    const std::string_view target = drawing.m_Desc->GetText(vPassKey::DepthStencilTarget);
    for (uint32_t i = 0; i < step.m_Desc->GetCount(vPassKey::DepthStencilTargets); ++i) {
        if (step.m_Desc->GetText(vPassKey::DepthStencilTargets, i) == target) {
            return true;
        }
    }
    return false;
}

}  // namespace

void vShadowMaps::FindChanges(vPushContext& context) {
    const std::vector<vLampSight::Passes> maps = FindMaps(context);
    if (maps.empty()) {
        return;
    }
    const std::vector<Step>& steps = context.GetProgram()->m_Steps;
    // Entries go by their position, so each one takes over the map and the sight that the last
    // call left there.
    m_Entries.resize(maps.size());
    for (size_t i = 0; i < maps.size(); ++i) {
        m_Entries[i].m_Passes = maps[i];
        m_Entries[i].m_Size = FindSize(context, steps[maps[i].m_First]);
    }
    // Who reads the targets finds only what was drawn since the last clear.
    if (std::ranges::any_of(steps, &Step::m_ReadsShadowMaps)) {
        std::ranges::for_each(m_Entries, [](Entry& entry) { entry.m_Sight.Forget(); });
    }
    vParallel::RunIsolated(
        [&] { vParallel::RunAll(maps.size(), [&](size_t i) { _FindChanges(context, m_Entries[i]); }); });
    // What stays as it is needn't be cleared.
    for (size_t i = 0; i < maps.back().m_First; ++i) {
        const auto isOf = [&](const Entry& entry) {
            return ClearsFor(steps[i], steps[entry.m_Passes.m_First]);
        };
        const auto isNeeded = [&](const Entry& entry) { return !entry.m_ShowsSight && isOf(entry); };
        // One pass may clear the targets of several maps. It is kept only if it clears at least
        // one of them and none of those has to be drawn anew. This needs m_ShowsSight of all
        // entries, so it comes after the parallel part.
        context.m_Passes[i].m_IsKept |=
            std::ranges::any_of(m_Entries, isOf) && std::ranges::none_of(m_Entries, isNeeded);
    }
}

void vShadowMaps::_FindChanges(vPushContext& context, Entry& entry) {
    const std::vector<Step>& steps = context.GetProgram()->m_Steps;
    const auto first = steps.begin() + static_cast<ptrdiff_t>(entry.m_Passes.m_First);
    entry.m_IsCleared =
        std::any_of(steps.begin(), first, [&](const Step& step) { return ClearsFor(step, *first); });
    // Find shares its maps, and Add would write into one that is still in use. The new map starts
    // without texels, so the flag is reset too, which makes the sight start afresh.
    if (entry.m_Map.use_count() > 1) {
        entry.m_Map.reset();  // somebody still reads it
        entry.m_ShowsSight = false;
    }
    // What is remembered counts only if the map shows it and the target is cleared before drawing.
    // The flag is taken back at once, so that it stays false if the passes are never drawn or
    // there is no target.
    if (!std::exchange(entry.m_ShowsSight, false) || !entry.m_IsCleared) {
        entry.m_Sight.Forget();
    }
    if (entry.m_Size == 0) {
        return;  // the passes tell
    }
    entry.m_Changed = entry.m_Sight.FindChanges(context, entry.m_Passes, entry.m_Size);
    entry.m_ShowsSight = entry.m_Changed.IsEmpty();  // else once it is drawn
}

void vShadowMaps::Add(const vPushContext& context) {
    const uint32_t current = context.GetCurrentPass();
    // Only the last pass of a map matches, when all kinds of elements are in the target. For other
    // passes nothing happens.
    const auto entry =
        std::ranges::find(m_Entries, current + size_t{1}, [](const Entry& e) { return e.m_Passes.m_End; });
    if (entry == m_Entries.end()) {
        return;
    }
    if (!entry->m_Map) {
        entry->m_Map = std::make_shared<vShadowMap>();
    }
    const Step& step = context.GetProgram()->m_Steps[current];
    const vSoftwareDevice::Target target = vPassView(context, 0).m_Output.m_DepthStencil;
    entry->m_Map->Read(step.m_Desc->GetWord(vPassKey::ShadowIndex), target.m_Texture, target.m_Layer,
                       *context.m_Cameras[step.m_CameraIndex], entry->m_Changed);
    if (entry->m_IsCleared) {
        vTextureOperations::ReleaseSurfaces(target.m_Texture, target.m_Layer);
    }
    // Without a clear, or when nothing is really drawn, the flag stays false and the next
    // FindChanges forgets the sight.
    entry->m_ShowsSight = entry->m_IsCleared && vSoftwareDevice::IsDrawing();
}

std::vector<vShadowMaps::Map> vShadowMaps::Find(int32_t first) const {
    std::vector<Map> maps;
    for (auto i = static_cast<size_t>(first); i < m_Entries.size(); ++i) {  // none for a negative one
        // The maps of a lamp lie side by side: with the lamps 0, 1, 1, 2 and a first of 1, two
        // maps are found. An entry without a map ends the search too.
        const Map& map = m_Entries[i].m_Map;
        if (!map || (!maps.empty() && map->GetLamp() != maps.front()->GetLamp())) {
            break;
        }
        maps.push_back(map);
    }
    return maps;
}
