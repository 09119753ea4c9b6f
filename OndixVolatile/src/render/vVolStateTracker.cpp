#include "render/vVolStateTracker.h"

#include <new>

namespace {
vVolStateTracker* s_Instance = nullptr;
}

vVolStateTracker::vVolStateTracker() = default;
vVolStateTracker::~vVolStateTracker() = default;

int32_t vVolStateTracker::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new (std::nothrow) vVolStateTracker;
    }
    return s_Instance ? 0 : 1;
}

void vVolStateTracker::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolStateTracker* vVolStateTracker::GetInstance() {
    return s_Instance;
}

int32_t vVolStateTracker::Clean() {
    return s_Instance ? 0 : 1;
}

vStateGroup* vVolStateTracker::GetStateResource(vVolStateKind kind) {
    return _BuildStateResource(kind);
}

vVolStateKind vVolStateTracker::GetStateKind(uint32_t type) {
    return type == 0 ? vVolStateKind::Points : type < 4 ? vVolStateKind::Lines : vVolStateKind::Triangles;
}

vStateGroup* vVolStateTracker::_BuildStateResource(vVolStateKind kind) {
    return m_Groups[static_cast<uint32_t>(kind)].Get();
}

void vVolStateTracker::NotifyNewFrame() {}
void vVolStateTracker::SetPassOverrides(const vRasterizerState::Desc&, const vDepthStencilState::Desc&,
                                        const vBlendState::Desc&) {}
void vVolStateTracker::ApplyBlendPreset(uint32_t) {}
void vVolStateTracker::SetBlendEnable(bool, int32_t) {}
void vVolStateTracker::SetLogicOpEnable(bool, int32_t) {}
void vVolStateTracker::SetWriteMask(uint32_t, int32_t) {}
void vVolStateTracker::SetSrcColorBlend(uint32_t, int32_t) {}
void vVolStateTracker::SetDstColorBlend(uint32_t, int32_t) {}
void vVolStateTracker::SetColorBlendOp(uint32_t, int32_t) {}
void vVolStateTracker::SetSrcAlphaBlend(uint32_t, int32_t) {}
void vVolStateTracker::SetDstAlphaBlend(uint32_t, int32_t) {}
void vVolStateTracker::SetAlphaBlendOp(uint32_t, int32_t) {}
void vVolStateTracker::SetLogicOp(uint32_t, int32_t) {}
void vVolStateTracker::SaveBlendFactors() {}
void vVolStateTracker::RestoreBlendFactors() {}
void vVolStateTracker::ApplyDepthStencilPreset(uint32_t) {}
void vVolStateTracker::SetDepthTest(bool) {}
void vVolStateTracker::SetDepthWrite(bool) {}
void vVolStateTracker::SetStencilEnable(bool) {}
void vVolStateTracker::SetStencilMask(uint8_t) {}
void vVolStateTracker::SetStencilReference(uint8_t) {}
void vVolStateTracker::SetFrontStencilOps(const vDepthStencilState::Face&) {}
void vVolStateTracker::SetBackStencilOps(const vDepthStencilState::Face&) {}
void vVolStateTracker::SetStencilReplace(uint8_t) {}
void vVolStateTracker::SetStencilTest(uint8_t) {}
void vVolStateTracker::ApplyRasterizerPreset() {}
void vVolStateTracker::SetSolidFill(bool) {}
void vVolStateTracker::SetCullMode(uint32_t) {}
void vVolStateTracker::SetWinding(uint8_t) {}
void vVolStateTracker::SetFlag26(bool) {}
void vVolStateTracker::SetLineWidth(float) {}
void vVolStateTracker::SetLineAntialiasing(bool) {}
void vVolStateTracker::SetLineStipple(bool, uint32_t, uint16_t) {}
void vVolStateTracker::SetLineStipple(bool) {}
void vVolStateTracker::SetScissorEnable(bool) {}
void vVolStateTracker::SetScissor(float, float, float, float) {}
void vVolStateTracker::SetPolygonOffsetMode(uint32_t) {}
void vVolStateTracker::SetPolygonOffset(int32_t, float) {}
void vVolStateTracker::ApplyPendingPolygonOffsets() {}
void vVolStateTracker::PushState(int32_t) {}
void vVolStateTracker::PopState(int32_t) {}
