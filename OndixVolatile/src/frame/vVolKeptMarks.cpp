#include "frame/vVolKeptMarks.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vPassProgram.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/vNEFilter.h>

#include <algorithm>
#include <span>

#include "viewdata/vNEViewpointRenderData.h"

namespace {

// The passes that draw the map: the one that takes the selected parts and those behind it with its switch,
// but for the last one, which lays the map over the picture. None when that isn't how the parts are shown.
std::span<vPassEntry> FindMapPasses(vPushContext& context) {
    const uint64_t selected = vNEFilter::GetFilter(vNEFilter::EType::Highlight).to_ullong();
    const auto takesSelected = [=](const vPassEntry& pass) { return (pass.m_FilterMask & selected) != 0; };
    const auto first = std::ranges::find_if(context.m_Passes, takesSelected);
    if (first == context.m_Passes.end()) {
        return {};
    }
    const auto& steps = context.GetProgram()->m_Steps;
    const auto getSwitch = [&](auto pass) {
        return steps[static_cast<size_t>(pass - context.m_Passes.begin())].m_SkipFlag;
    };
    auto end = first + 1;
    while (end != context.m_Passes.end() && getSwitch(end) == getSwitch(first)) {
        ++end;
    }
    const vRenderDataReader* const data = context.m_RenderData.GetReader();
    const bool isDrawn =
        getSwitch(first) != 0 && data != nullptr && !data->IsPassSkipped(getSwitch(first) - 1);
    return isDrawn && end - first > 1 && std::none_of(first + 1, context.m_Passes.end(), takesSelected)
               ? std::span(first, end - 1)
               : std::span<vPassEntry>();
}

// Other looks have more than the one map, or colours of the single parts. A viewpoint that is culled itself
// shows no marks.
bool IsShownByMap(const KelSupport& support, const KelViewpoint& viewpoint) {
    const KelRurHighlightRenderingData data = support.GetLetter()->GetHighlightRendering(0);
    const bool isAdvanced = data.m_OutlineOn == 1 || data.m_HaloOn == 1 || data.m_ScanOn == 1;
    return isAdvanced && data.m_Mode == 0 && data.m_PoliteOn == 0 && data.m_AdvancedPoliteOn == 0 &&
           data.m_MultiColor == 0 && support.GetLetter()->GetViewpointPersistence() != 1 &&
           Kel3DViewpoint::IsMain3D(&viewpoint) && *viewpoint.GetAlgo(KelViewpoint::eAlgoPass) == '\0';
}

// With the reps on the way to places that are named by a path.
std::vector<const KelRep*> GetReps(const list<KelRep>& selection) {
    std::vector<const KelRep*> reps;
    for (const KelRep* const rep : selection) {
        reps.push_back(rep);
        const auto* const element = KelSysDynamicCast<KelVizBasePathElementRep>(rep);
        if (element != nullptr && !element->IsInvalidDraw()) {
            reps.insert(reps.end(), element->GetPath().m_Reps.begin(), element->GetPath().m_Reps.end());
        }
    }
    return reps;
}

}  // namespace

bool vVolKeptMarks::Keep(vPushContext& context, const KelSupport& support, KelViewpoint& viewpoint) {
    // All changes but those of highlights are followed by a frame of another kind.
    const std::span<vPassEntry> passes =
        context.m_RenderData && context.m_RenderData->m_IsSpriteStep && IsShownByMap(support, viewpoint)
            ? FindMapPasses(context)
            : std::span<vPassEntry>();
    if (passes.empty()) {
        Forget();
        return false;
    }
    const std::vector<const KelRep*> reps = GetReps(viewpoint.GetHighlightRepList());
    if (m_MayStay && m_Program == context.GetProgram() &&
        std::ranges::equal(m_Selection, reps, {}, &vCycleBreakerWeakRefPointer::Get)) {
        for (vPassEntry& pass : passes) {
            pass.m_IsKept = true;
        }
        return true;
    }
    m_Program = context.GetProgram();
    m_MayStay = false;
    m_Selection.resize(reps.size());
    for (size_t i = 0; i < reps.size(); ++i) {
        m_Selection[i].Set(reps[i]);
    }
    return false;
}

void vVolKeptMarks::Forget() {
    m_Program.reset();
    m_MayStay = false;
    m_Selection.clear();
}
