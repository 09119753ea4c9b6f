#include "scene/vDirectClippingVisitor.h"

void vDirectClippingVisitor::VisitPlane(uint32_t /*id*/, const float* /*plane*/) {}

void vDirectClippingVisitor::VisitSphere(uint32_t /*id*/, const double* /*center*/, double /*radius*/) {}

void vDirectClippingVisitor::VisitCurves(const std::vector<std::array<float, 4>>& /*items*/,
                                         const std::map<uint32_t, Kel4x4Matrix>& /*matrices*/) {}
