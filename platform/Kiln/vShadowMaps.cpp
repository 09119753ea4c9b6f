#include "Kiln/vShadowMaps.h"

#include "Kiln/vPassDesc.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassView.h"
#include "Kiln/vPushContext.h"

#include <algorithm>
#include <utility>

void vShadowMaps::Add(const vPushContext& context) {
    const std::vector<vPassProgram::Step>& steps = context.GetProgram()->m_Steps;
    const uint32_t current = context.GetCurrentPass();
    const vPassProgram::Step& step = steps[current];
    const auto isOfSameMap = [&](size_t i) {
        return steps[i].m_Pass == step.m_Pass && steps[i].m_CameraIndex == step.m_CameraIndex;
    };
    // Each kind of elements has a pass.
    if ((current + 1 < steps.size() && isOfSameMap(current + 1)) ||
        step.m_CameraIndex >= context.m_Cameras.size()) {
        return;
    }
    // The maps are drawn in their order, each with a camera of its own.
    size_t number = 0;
    uint32_t next = step.m_CameraIndex;
    for (size_t i = current; i-- > 0;) {
        if (steps[i].m_Pass == step.m_Pass) {
            number += std::exchange(next, steps[i].m_CameraIndex) != steps[i].m_CameraIndex;
        }
    }
    m_Maps.resize(std::max<size_t>(step.m_Desc->GetWord(vPassKey::NbLayer), number + 1));
    const vSoftwareDevice::Target target = vPassView(context, 0).m_Output.m_DepthStencil;
    std::shared_ptr<vShadowMap>& map = m_Maps[number];
    if (map.use_count() != 1) {
        map = std::make_shared<vShadowMap>();  // its memory is large: nobody else reads the former one
    }
    map->Read(step.m_Desc->GetWord(vPassKey::ShadowIndex), target.m_Texture, target.m_Layer,
              *context.m_Cameras[step.m_CameraIndex]);
}

std::vector<vShadowMaps::Map> vShadowMaps::Find(int32_t first) const {
    if (first < 0 || static_cast<size_t>(first) >= m_Maps.size()) {
        return {};
    }
    const auto begin = m_Maps.begin() + first;
    const auto end = std::find_if(
        begin, m_Maps.end(), [&](const Map& map) { return !map || map->GetLamp() != (*begin)->GetLamp(); });
    return {begin, end};
}
