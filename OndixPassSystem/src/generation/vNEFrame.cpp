/*
 * Joins the parts of a frame and runs generator callbacks for each eye or view, with the matching
 * frame buffer, camera and slice in force. Scopes and saved values hold these changes, so each
 * ends with its turn.
 */
#include "generation/vNEFrame.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

// The constructor of m_FrameBuffers takes the address of the pool in m_Resources, so m_Resources
// must stay declared before it; members are initialised in the order of the class, not of this
// list.
vNEFrame::vNEFrame(const vNEFactorySettings& settings, vNEShadows* shadows, vNEPassSystemUpdater* updater)
    : m_Settings(settings),
      m_Shadows(shadows),
      m_Updater(updater),
      m_Resources(updater),
      m_Stacks(settings, m_State),
      m_FrameBuffers(*this),
      m_Passes(*this) {}

vNEFrame::~vNEFrame() = default;

void vNEFrame::_ForEachEye(const std::function<void()>& generator) {
    generator();
    if (m_Targets.m_HasEyeLayers) {
        const vNEScope right = m_FrameBuffers._PushFBO(m_Targets.m_EyeFBOs[1]);
        generator();
    }
}

void vNEFrame::_ForEachView(const std::function<void()>& generator) {
    const uint32_t viewCount = m_FrameBuffers.GetCurrentFBO().GetMultiviewSliceCount();
    // With fewer than two slices the generator runs once with view -1, which marks an undivided
    // frame buffer; otherwise the views count from 0.
    if (viewCount < 2) {
        const vNESavedValue view(m_State.m_View, -1);
        generator();
        return;
    }
    const vNEMultiviewSinglePassGuard singleViews(*this);
    for (uint32_t i = 0; i < viewCount; ++i) {
        const vNESavedValue view(m_State.m_View, static_cast<int32_t>(i));
        vNEScope camera;
        // Views beyond the listed cameras keep the current one.
        if (i < m_State.m_ViewCameras.size()) {
            const vNEFrameState::vViewCamera& viewCamera = m_State.m_ViewCameras[i];
            camera = m_Stacks._PushCamera(viewCamera.m_Type, viewCamera.m_Father);
        }
        const vNEScope slice = m_FrameBuffers._PushSliceOfCurrentFBO(static_cast<int32_t>(i));
        generator();
    }
}

vNEScope vNEFrame::_PushColorModeOf(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const bool isSRGB =
        letter.IsAlgoActivated(KelRurAlgo::eSRGB) && !letter.IsAlgoActivated(KelRurAlgo::eHDROutput);
    return isSRGB ? m_Stacks._PushColorMode(1) : vNEScope();
}
