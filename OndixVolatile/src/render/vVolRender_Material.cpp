#include "render/vVolRender.h"

void vVolRender::SetVertexAssembly(vIVertexAssembly*) {}
void vVolRender::SetDrawInfoShaderOption(uint32_t) {}
void vVolRender::PushSimpleDraw(const KelDrawRange&) {}
void vVolRender::SetCurrentRurAttributeNumInstance(uint32_t) {}
void vVolRender::SetCurrentRurAttributeNumBoneInstance(uint32_t) {}
void vVolRender::SetCurrentRurAttributeNumBone(uint32_t) {}
void vVolRender::SetCurrentRurAttributeInstanceBuffer(RurRawBuffer*) {}
void vVolRender::SetCurrentRurAttributeBoneTransformationBuffer(RurRawBuffer*) {}
void vVolRender::SetCurrentRurAttributeBonePositionsBuffer(RurRawBuffer*) {}
void vVolRender::SetCurrentDrawIndirectDrawCount(uint32_t) {}
void vVolRender::SetCurrentDrawIndirectBuffer(RurRawBuffer*) {}
void vVolRender::SetColor(float, float, float, float) {}
void vVolRender::SetMaterialProperties(KelGraphicMaterial*) {}
void vVolRender::SetTexture(int, KelGraphicMaterial*) {}
void vVolRender::SetIBLParameters(const KelMaterialIBLParameters*) {}
void vVolRender::SetLightingProperties(int, uint32_t) {}
void vVolRender::SetChannelTexture(uint32_t, IRurTexturePtr) {}
void vVolRender::SetCurrentRurMaterialApplication(RurMaterialApplication*) {}
void vVolRender::SetUVAssoc(uint32_t, uint32_t) {}
vVolOptionKey vVolRender::_MakeOptionKey(vVolMaterialKind, vVolMaterialSlot, uint32_t) const {
    return {};
}
vShaderOptions::Options vVolRender::_GetOptions(const vVolOptionKey&) {
    return {};
}
void vVolRender::FillClipIdentifiers(vNEMaterialKey&) const {}
vVolClipIndices vVolRender::_GetClipPlanes() const {
    return {};
}
vVolClipIndices vVolRender::_GetClipSpheres() const {
    return {};
}
uint16_t vVolRender::GetCappingGroup() {
    return {};
}
bool vVolRender::CappingGroupChanged() const {
    return {};
}
void vVolRender::SetupMaterial(vVolMaterialKind, vVolMaterialSlot, uint32_t) {}
