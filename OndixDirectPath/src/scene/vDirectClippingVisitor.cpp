#include "scene/vDirectClippingVisitor.h"

#include <algorithm>

#include "viewdata/vNEViewpointRenderData.h"

// Planes and spheres stand in the host's scene, what they cut in the scaled world.
void vDirectClippingVisitor::VisitPlane(uint32_t id, const float plane[4]) {
    const ONK::vTVec3<double> scale = m_RenderData.m_Appearance.GetWorldScale();
    const ONK::vTVec3<double> normal(plane[0] / scale.x, plane[1] / scale.y, plane[2] / scale.z);
    const double length = scale == ONK::vTVec3<double>(1, 1, 1) ? 1 : normal.Length();
    const float scaled[4] = {static_cast<float>(normal.x / length), static_cast<float>(normal.y / length),
                             static_cast<float>(normal.z / length), static_cast<float>(plane[3] / length)};
    m_RenderData.m_ClipAndProbes.FindOrAddPlane(id, scaled);
}

// The volatile path gives centres in single precision; equal spheres must be found equal.
void vDirectClippingVisitor::VisitSphere(uint32_t id, const double center[3], double radius) {
    const ONK::vTVec3<double> scale = m_RenderData.m_Appearance.GetWorldScale();
    // Optimising, GCC 12 leaves out the rounding of several numbers side by side.
    const auto round = [](double value) -> double {
        const volatile auto narrow = static_cast<float>(value);
        return narrow;
    };
    const double scaled[3] = {round(center[0] * scale.x), round(center[1] * scale.y),
                              round(center[2] * scale.z)};
    m_RenderData.m_ClipAndProbes.FindOrAddSphere(id, scaled, radius * std::max({scale.x, scale.y, scale.z}));
}

void vDirectClippingVisitor::VisitCurves(const std::vector<std::array<float, 4>>& items,
                                         const std::map<uint32_t, Kel4x4Matrix>& matrices) {
    vClipAndProbeData& data = m_RenderData.m_ClipAndProbes;
    data.m_ClipCurves.insert(data.m_ClipCurves.end(), items.begin(), items.end());
    for (const auto& [id, matrix] : matrices) {
        matrix.GetMatrix(data.m_ClipCurveData[id].Data());
    }
}
