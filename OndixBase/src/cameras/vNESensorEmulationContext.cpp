/*
 * Feeds the root views of a pass-through context from an emulated sensor. The first Update
 * initializes the sensor and reads the base matrices, later ones advance the sensor, and each one
 * then reads the latest matrices. The sensor delivers just views and projections, so the inverses
 * are derived here before the transition is updated.
 */
#include "cameras/vNESensorEmulationContext.h"

#include <OndixKernel/vProfiler.h>

#include "cameras/vNEMatrixSet.h"

void vNESensorEmulationContext::_Initialize() {
    // Comes first, as it tells the sensor how many views it will be asked for.
    m_Sensor->Initialize(GetRootViewsCount(), GetViewsPerPass());
    for (uint32_t i = 0; i < GetRootViewsCount(); ++i) {
        MatrixSet& base = GetRootView(i).m_Base;
        m_Sensor->GetBase(i, base.m_View.Data(), base.m_Projection.Data());
        UpdateInverseView(base);
        UpdateInverseProjection(base);
    }
}

uint8_t vNESensorEmulationContext::Update() {
    static const auto s_Scope = ONK::Profiler::RegisterName("KelRurSensorEmul");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    InvalidateCameras();
    if (m_IsFirstUpdate) {
        m_IsFirstUpdate = false;
        _Initialize();
    } else {
        m_Sensor->Update();
    }
    for (uint32_t i = 0; i < GetRootViewsCount(); ++i) {
        BaseToLatest& view = GetRootView(i);
        m_Sensor->GetLatest(i, view.m_Latest.m_View.Data(), view.m_Latest.m_Projection.Data());
        UpdateInverseView(view.m_Latest);
        UpdateInverseProjection(view.m_Latest);
        view.UpdateTransition();
    }
    return m_ModeFlag;
}

std::shared_ptr<vPassThroughContext> CreateSensorEmulationContext(KelRurSensorEmul* sensor, uint32_t passes,
                                                                  uint32_t views, bool isSinglePass,
                                                                  uint8_t modeFlag) {
    if (sensor == nullptr || views == 0) {
        return nullptr;
    }
    // Two views in two passes make two root views, one per pass, and still count as stereo.
    return std::make_shared<vNESensorEmulationContext>(*sensor, passes, isSinglePass ? views : 1, views > 1,
                                                       modeFlag);
}
