/*
 * Provides a pass-through context whose views never move: the first Update copies each base to its
 * latest view, and later calls just return the mode flag.
 */
#include "cameras/vNEIdentityContext.h"

#include <OndixKernel/vProfiler.h>

uint8_t vNEIdentityContext::Update() {
    static const auto s_Scope = ONK::Profiler::RegisterName("Identity context");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (m_IsFirstUpdate) {
        m_IsFirstUpdate = false;
        InvalidateCameras();
        for (uint32_t i = 0; i < GetRootViewsCount(); ++i) {
            BaseToLatest& view = GetRootView(i);
            view.m_Latest = view.m_Base;
            view.UpdateTransition();
        }
    }
    return m_ModeFlag;
}

std::shared_ptr<vPassThroughContext> CreateIdentityContext(uint32_t passes, uint32_t views, bool isSinglePass,
                                                           uint8_t modeFlag) {
    if (views == 0) {
        return nullptr;
    }
    // Without single pass each pass draws one view, but several views still count as stereo.
    return std::make_shared<vNEIdentityContext>(passes, isSinglePass ? views : 1, views > 1, modeFlag);
}
