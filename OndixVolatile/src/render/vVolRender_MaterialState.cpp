// What the host says about the look of the draws to come.
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelViewMode.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "environment/vNEIBLRecords.h"
#include "render/vVolRender.h"
#include "textures/vNETexture.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

// Folds three cases into null: no material, no texture, and a texture whose colours are not
// premultiplied. Callers need a single test.
const KelVisuTexture* GetPremultipliedTexture(KelGraphicMaterial* material) {
    const KelVisuTexture* const texture = material ? material->GetLetter()->GetVisuTexture() : nullptr;
    return texture && texture->IsTexturePreMultiplied() ? texture : nullptr;
}

}  // namespace

// In the translucent view mode a 3D draw gets a fixed alpha, and neither the caller's alpha nor
// the filter counts. Otherwise the filter scales alpha, and for some textures the colour as well.
void vVolRender::SetColor(float red, float green, float blue, float alpha) {
    constexpr float kGhostAlpha = 0.4f;
    constexpr int kModulate = 1;
    if (_IsDrawing3D() && ViewMode(eKelViewTranslucent)) {
        // Black means that the brightest component stays below one step of 255: 0.003 gives 0.765
        // and is black, 0.004 gives 1.02 and is not. Black is drawn opaque, the rest blended.
        const bool isBlack = std::max({red, green, blue}) * 255.0f < 1.0f;
        if (m_Tracker) {
            m_Tracker->ApplyBlendFactors(isBlack ? vVolStateTracker::eOpaque
                                                 : vVolStateTracker::eAlphaBlendAddAlpha);
        }
        m_Color = {red, green, blue, kGhostAlpha};
    } else {
        const float filter = GetAlphaFilterValue();
        const KelVisuTexture* const texture = GetPremultipliedTexture(m_State.m_GraphicMaterial);
        // A premultiplied texture that modulates needs its colour faded along with alpha. With a
        // filter of 0.5, (1, 0.5, 0, 1) becomes (0.5, 0.25, 0, 0.5); with other textures just
        // alpha is halved.
        const float factor = texture && texture->GetTextureFunction() == kModulate ? filter : 1.0f;
        m_Color = {factor * red, factor * green, factor * blue, filter * alpha};
    }
    MarkMaterialDirty();
}

// A new material drops the UV sets of the one before, so SetUVAssoc has to be called after this.
void vVolRender::SetMaterialProperties(KelGraphicMaterial* material) {
    KelDrawRender::SetMaterialProperties(material);
    m_UVSets.fill(vTexCoordBinding_DefaultSetKey());
    m_UVSetsHash = vTexCoordBinding_Hash(m_UVSets);
    MarkMaterialDirty();
}

// Switching on saves the blend factors and switching off restores them. Both calls need a
// premultiplied texture, as any other material returns at once and would leave the factors
// unrestored.
void vVolRender::SetTexture(int on, KelGraphicMaterial* material) {
    if (!m_Tracker || !GetPremultipliedTexture(material)) {
        return;
    }
    if (!on) {
        m_Tracker->RestoreBlendFactors();
        return;
    }
    m_Tracker->SaveBlendFactors();
    // The source already contains its alpha and is added whole: a source of 0.3 with alpha 0.5
    // over 0.8 gives 0.3 + 0.5 * 0.8 = 0.7.
    m_Tracker->SetSrcColorBlend(vBlendFactor::One);
    m_Tracker->SetDstColorBlend(vBlendFactor::InverseSourceAlpha);
    m_Tracker->SetSrcAlphaBlend(vBlendFactor::One);
    m_Tracker->SetDstAlphaBlend(vBlendFactor::InverseSourceAlpha);
}

void vVolRender::SetIBLParameters(const KelMaterialIBLParameters* parameters) {
    // Everything is reset first, so null parameters switch the probes off.
    m_IBLLocal = -1;
    m_IBLCorrection = -1;
    m_IBLCorrectionShape = 0;
    m_ShaderFlags &= ~(eVolLocalIBL | eVolLocalIBLTransformed | eVolIBLCorrection);
    MarkMaterialDirty();
    vNEViewpointRenderData* const renderData = _GetRenderData();
    if (!parameters || !renderData) {
        return;
    }
    vNEIBLRecords& probes = renderData->m_ClipAndProbes.m_Probes;
    vNEIBLLocalRecord local;
    if (vNEIBLRecords::BuildLocal(parameters, local)) {
        m_IBLLocal = static_cast<int32_t>(probes.FindOrAddLocal(local));
        m_ShaderFlags |= eVolLocalIBL;
        _SetShaderFlag(eVolLocalIBLTransformed, !local.m_Orientation.IsNearIdentity());
    }
    vNEIBLCorrectionRecord correction;
    // The correction names its local record, which is why the local one is built first; -1 means
    // there is none.
    correction.m_LocalIndex = m_IBLLocal;
    m_IBLCorrectionShape =
        vNEIBLRecords::BuildCorrection(parameters, m_ModelViewMatrixStack.back().m_Matrix, correction);
    if (m_IBLCorrectionShape != 0) {
        m_IBLCorrection = static_cast<int32_t>(probes.FindOrAddCorrection(correction));
        m_ShaderFlags |= eVolIBLCorrection;
    }
}

void vVolRender::SetLightingProperties(int channel, uint32_t bits) {
    enum LightingBit : uint32_t {
        eOn = 0x1,
        eCastsShadows = 0x4,
        eReceivesShadows = 0x8,
        eCastsReflections = 0x10,
        eReceivesReflections = 0x20,
        eA = 0x40 | 0x80,
    };
    const bool isOn = (bits & eOn) != 0;
    m_LightChannel = channel;
    // Needs both bits, 0x40 and 0x80, but not eOn, unlike the flags that follow.
    _SetShaderFlag(eVolLightingA, (bits & eA) == eA);
    _SetShaderFlag(eVolLightingB, isOn && channel != -1);
    _SetShaderFlag(eVolReceivesShadows, isOn && (bits & eReceivesShadows));
    _SetShaderFlag(eVolReceivesReflections, isOn && (bits & eReceivesReflections));
    // Leaves out what casts nothing in a pass that draws casters. Bits of 0x1 skip the draw in a
    // shadow pass, 0x5 do not. SkipDraw is also called with false, which lifts an earlier skip.
    const bool isLeftOut = (!(bits & eCastsReflections) && (m_DrawListMask & eVolDrawReflectionCasters)) ||
                           (!(bits & eCastsShadows) && (m_DrawListMask & eVolDrawShadowCasters));
    SkipDraw(eSkipLighting, isOn && isLeftOut);
    MarkMaterialDirty();
}

void vVolRender::SetChannelTexture(uint32_t channel, IRurTexturePtr texture) {
    if (channel >= m_ChannelTextures.size()) {
        return;
    }
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(texture);
    if (m_ChannelTextures[channel] == resource) {
        return;
    }
    m_ChannelTextures[channel] = resource;
    // Of the channels, the light map is the one that goes into materials, so the others need no
    // new set-up.
    if (channel == kLightMapChannel) {
        _SetShaderFlag(eVolLightMap, static_cast<bool>(resource));
        MarkMaterialDirty();
    }
}

void vVolRender::SetCurrentRurMaterialApplication(RurMaterialApplication* application) {
    if (m_MaterialApplication != application) {
        m_MaterialApplication = application;
        MarkMaterialDirty();
    }
}

void vVolRender::SetUVAssoc(uint32_t channel, uint32_t setHash) {
    if (channel >= RurMaterialEnum::NB_UV_SLOTS) {
        Check_TRUE_Failed__("iChannel < RurMaterialEnum::NB_UV_SLOTS");
        return;
    }
    m_UVSets[channel] = setHash;
    // The hash covers the whole array and must follow every change to it.
    m_UVSetsHash = vTexCoordBinding_Hash(m_UVSets);
}
