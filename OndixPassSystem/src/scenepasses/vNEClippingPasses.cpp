/*
 * Adds passes for the cutting elements that the settings allow, in the order section profiles,
 * clipping volumes, curves. The first two differ only in name and filters and are added on every
 * call. Curve data is shared through m_Targets and guarded by a flag in m_State, so repeated calls
 * don't build it again.
 */
#include "scenepasses/vNEClippingPasses.h"

#include "model/vNEPassSwitches.h"

void vNEClippingPasses::_GenerateSectionAndClipping() {
    const auto add = [&](const char* name, vNEFilter::EType elements, vNEPassFilter::EType filter) {
        // Ends with each call of the lambda, so one kind's switch doesn't reach the next.
        const vNEScope passFilter = m_Stacks._PushPassFilterType(filter);
        vNEPassRenderClipMapAndData pass(name);
        pass.AddFilter(elements);
        m_Passes._AddPass(pass);
    };
    if (m_Algo.SectioningAllowed) {
        add("SectionProfile", vNEFilter::EType::SectionProfile, vNEPassSwitches::eSectionProfiles);
    }
    if (m_Algo.ClippingVolAllowed != 0) {
        add("ClippingVolume", vNEFilter::EType::ClippingVolume, vNEPassSwitches::eClippingVolumes);
    }
    if (m_Algo.CurveClippingAllowed && !m_State.m_CurveClippingGenerated &&
        !m_Targets.m_CurveClippingData.empty()) {
        _GenerateCurveClippingData();
    }
}

void vNEClippingPasses::_GenerateCurveClippingData() {
    // Set here and tested by the caller, which otherwise would declare the buffer again.
    m_State.m_CurveClippingGenerated = true;
    const vNEScope passFilter = m_Stacks._PushPassFilterType(vNEPassSwitches::eCurveClipping);
    // The renderer knows this buffer's format by its code, the character 33, not by a name.
    m_Targets.m_CurveClippingData = m_Resources._DeclareTextureBuffer(
        m_Targets.m_CurveClippingData, {.m_Kind = 0, .m_Format = "!", .m_Size = 16});
    vNEPassRenderCurveClippingData pass;
    pass.m_CurveClippingData = m_Targets.m_CurveClippingData;
    pass.AddFilter(vNEFilter::EType::CurveClipping);
    m_Passes._AddPass(pass);
}
