#pragma once
#include <Arbor/RurSGClipping.h>

class vNEViewpointRenderData;

// Copies the clipping shapes of the observed scene into the render data of its viewpoint.
class vDirectClippingVisitor final : public RurSGClippingVisitor {
public:
    explicit vDirectClippingVisitor(vNEViewpointRenderData& renderData) : m_RenderData(renderData) {}

    void VisitPlane(uint32_t id, const float plane[4]) override;
    void VisitSphere(uint32_t id, const double center[3], double radius) override;
    void VisitCurves(const std::vector<std::array<float, 4>>& items,
                     const std::map<uint32_t, Kel4x4Matrix>& matrices) override;

private:
    vNEViewpointRenderData& m_RenderData;
};
