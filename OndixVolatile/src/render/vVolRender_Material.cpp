// Which renderer material the draws get.
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialHolder.h>
#include <Arbor/RurMaterialModel.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vEffect.h>
#include <Kiln/vRenderMatrix.h>
#include <OndixBase/vZEFXEffect.h>

#include <algorithm>

#include "engine/vNEDefaultResources.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialParameters.h"
#include "materials/vNEMaterialPool.h"
#include "materials/vNESceneMaterials.h"
#include "render/vVolRender.h"
#include "vPhysicalMaterial.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Effect = vNEDefaultResources::Effect;

// Compared in _GetHostMaterial, where such a material gets the DefaultLook effect unless a shader
// or a physical material has claimed it first.
constexpr int s_NoisyMaterial = 5;  // a KelGraphicMaterial::GetMaterialType

// Records of the render's own tables have even numbers.
int32_t ToProbeIndex(int32_t index) {
    // Record 3 becomes 6. Every negative index becomes -1, so "no record" stays recognisable after
    // the doubling.
    return index >= 0 ? 2 * index : -1;
}

// They hold until the next set-up.
bool HasOwnDepthStates(const vMaterial* material) {
    // One filled list is enough. A missing material or a material without an effect counts as
    // having no states of its own.
    const vEffect* const effect = material ? material->GetEffect() : nullptr;
    return effect && !(effect->GetDepthModes().empty() && effect->GetDepthBiases().empty());
}

// Takes the first depth mode of the effect. An effect without modes leaves the tracker as it is,
// so the depth test set before stays in force.
void ApplyDepthTest(const vEffect& effect, vVolStateTracker& tracker) {
    if (!effect.GetDepthModes().empty()) {
        tracker.SetMaterialDepthTest(effect.GetDepthModes()[0].m_DepthTest != 0);
    }
}

}  // namespace

// Gives the next draw its material, by one of two ways. If nothing relevant changed since the slot
// was last filled, the material in the slot is made current again. Otherwise the slot is emptied,
// the options are gathered, a material is sought by _FindMaterial, and the result is stored in the
// slot. Both ways clear the shared options and end in _SetCurrentMaterial.
void vVolRender::SetupMaterial(vVolMaterialKind kind, vVolMaterialSlot slotId, uint32_t flags) {
    // Without one of these four nothing happens at all: the options stay as the caller left them
    // and m_CurrentMaterial keeps its value.
    if (!m_PushContext || !m_Tracker || !m_MaterialCache || !m_MaterialPool) {
        return;
    }
    SlotMaterial& slot = m_SlotMaterials[static_cast<size_t>(slotId)];
    // The slot's number serves twice, as index into m_SlotMaterials and as bit in m_MaterialDirty.
    // Slot number 2, for instance, has the bit 4.
    const uint32_t slotBit = 1u << static_cast<uint32_t>(slotId);
    vVolShaderOptions& options = m_MaterialPool->m_Options;
    // What the caller enabled is for this draw alone.
    const vShaderOptions::Options drawOptions = options.Get();
    // Depth test and polygon offset are set on the tracker while a material is being found, not
    // when a slot is reused. A material that is already current still has its states in place. Any
    // other one must take the long way if offsets are pending or its effect brings depth states,
    // or the draw would run with the states of the material before it.
    const bool fitsStates = slot.m_Material == m_CurrentMaterial ||
                            !(m_Tracker->HasPendingPolygonOffsets() || HasOwnDepthStates(slot.m_Material));
    if (!(m_MaterialDirty & slotBit) && slot.m_Flags == flags && slot.m_DrawOptions == drawOptions &&
        fitsStates) {
        options.Clear();
        _SetCurrentMaterial(slot);
        return;
    }

    // Clears the bit of this slot alone; the other slots stay dirty until they are set up
    // themselves. This comes before the search, so a mark made during the search is kept for the
    // next call.
    m_MaterialDirty &= ~slotBit;
    // Stores the options as the caller set them, before those of the render are mixed in below.
    // The test above compares the same unmixed state, so the two must be taken at the same point.
    slot = {.m_DrawOptions = drawOptions, .m_Flags = flags};
    // _GetGeometryMaterial sets this again if it hands the colour over separately. Without the
    // reset, a marker or a text would inherit the answer of an earlier draw.
    m_ColorIsPushed = false;
    const vVolOptionKey key = _MakeOptionKey(kind, slotId, flags);
    options.Combine(_GetOptions(key));
    options.Combine(m_DrawInfoOptions);
    // Must precede the search: _GetHostMaterial may set the polygon offset from the depth bias of
    // the effect, and that one has to come last.
    if (m_Tracker->HasPendingPolygonOffsets()) {
        m_Tracker->ApplyPendingPolygonOffsets();
    }
    slot.m_Material = _FindMaterial(_BeginMaterialSetup(slotId, flags, key));
    slot.m_PushesColor = m_ColorIsPushed;
    // Not earlier, because _MakeMaterialKey reads these options and the search itself may enable
    // more of them.
    options.Clear();
    if (slot.m_Material) {
        // Done for a newly found material; the reuse above skips it. This works on the options of
        // the material, so the clearing before it does no harm.
        _ApplyPassData(*slot.m_Material);
    }
    _SetCurrentMaterial(slot);
}

void vVolRender::_SetCurrentMaterial(const SlotMaterial& slot) {
    // Brings back whether the colour travels outside the material, which a reused slot would
    // otherwise not tell.
    m_ColorIsPushed = slot.m_PushesColor;
    m_CurrentMaterial = slot.m_Material;
    // Also null: nothing is drawn then, rather than something with the material of another draw. And always,
    // because all renders share the generator.
    if (m_Generator) {
        m_Generator->SetMaterial(m_CurrentMaterial);
    }
}

// Collects what the search needs to know about the draw, so that the methods after it need neither
// the flags nor the option key.
vVolRender::MaterialSetup vVolRender::_BeginMaterialSetup(vVolMaterialSlot slot, uint32_t flags,
                                                          const vVolOptionKey& key) {
    // These three have effects of their own, which also keeps them from counting as surfaces
    // below.
    constexpr uint32_t kEffects = eVolReferencePlane | eVolCameraFacingArrow | eVolFixedSize;
    MaterialSetup setup;
    setup.m_Slot = slot;
    // The order decides if several flags are set: the reference plane goes before the arrow, and
    // the arrow before the fixed size.
    if (m_ShaderFlags & eVolReferencePlane) {
        setup.m_Effect = vNEDefaultResources::FindEffect(Effect::ReferencePlane);
    } else if (m_ShaderFlags & eVolCameraFacingArrow) {
        setup.m_Effect = vNEDefaultResources::FindEffect(Effect::CameraFacingArrow);
    } else if (m_ShaderFlags & eVolFixedSize) {
        setup.m_Effect = vNEDefaultResources::FindEffect(Effect::FixedSize);
    } else {
        setup.m_Effect = m_DefaultEffect;
    }
    // A surface may take the host's material without a shader being involved, see _FindMaterial,
    // and its colour may be scaled for lighting, see _GetGeometryMaterial.
    setup.m_IsSurface = !(m_ShaderFlags & kEffects) && ((m_ShaderFlags & eVolLit) || m_State.m_Unlit ||
                                                        m_IsOverlay || m_State.m_2DViewpoint);
    setup.m_HasTextAtlas = (m_ShaderFlags & eVolCameraFacingArrow) ||
                           vShaderOptions::GetValue(m_DrawInfoOptions, vShaderOptions::eTextAtlas) > 0;
    setup.m_IsLit = key.IsLit();
    setup.m_MayPushColor = (flags & eVolSetupPushedColor) != 0;
    // Asked for only with capping, since GetCappingGroup is no plain getter: it chooses a group
    // and may advance the VID sequence. Group 3 gives the id 6.
    if (key.m_OptionFlags & eVolOptCapping) {
        setup.m_CCID = 2 * GetCappingGroup();
        setup.m_CappingColor = _GetLatchedColor();
    }
    // Without a support the profile colour, the lighting scale and the shininess values keep the
    // defaults of MaterialSetup.
    if (m_Support) {
        const KelRurColorf profile = m_Support->GetLetter()->GetGPUSectionProfileAttributes().m_Color;
        setup.m_SectionProfileColor = {profile.m_Red, profile.m_Green, profile.m_Blue};
        m_Support->GetDefaultMaterialProperties(setup.m_LightingScale, setup.m_Specular, setup.m_Shininess);
    }
    return setup;
}

// Tries the material of the host first and falls back to one of the render's own, chosen by slot.
// Null comes out if the own one cannot be had either, for example for a text without data.
vMaterial* vVolRender::_FindMaterial(const MaterialSetup& setup) {
    KelGraphicMaterial* const graphicMaterial = m_State.m_GraphicMaterial;
    if (graphicMaterial && setup.m_Slot != vVolMaterialSlot::Text3D) {
        const auto isShader = static_cast<bool>(vZEFXEffect::GetvMaterial(graphicMaterial->IsShader()));
        // For a surface it is enough that the host has set a material. Anything else, such as an
        // arrow or a draw of fixed size, takes the graphic material just for its shader.
        const bool isHostMaterial = setup.m_IsSurface ? m_State.m_Material != nullptr : isShader;
        // Points are markers, unless a shader draws them.
        if (isHostMaterial && (setup.m_Slot == vVolMaterialSlot::Geometry || isShader)) {
            // Null is no failure of the draw here: a physical material without content, for
            // example, leads on to the plain material below.
            if (vMaterial* const material = _GetHostMaterial(setup, *graphicMaterial)) {
                return material;
            }
        }
    }
    vMaterial* material = nullptr;
    switch (setup.m_Slot) {
        case vVolMaterialSlot::Geometry:
            material = _GetGeometryMaterial(setup);
            break;
        case vVolMaterialSlot::Marker:
            material = _GetMarkerMaterial();
            break;
        case vVolMaterialSlot::Text3D:
            material = _GetText3DMaterial();
            break;
    }
    // Host materials have returned by now; _GetHostMaterial has seen to their depth test itself.
    if (material) {
        if (const vNEViewpointRenderData* const renderData = _GetRenderData()) {
            m_Clip.BindVolume(*material, *renderData);
        }
        ApplyDepthTest(*material->GetEffect(), *m_Tracker);
    }
    return material;
}

// --- Materials of the host ---

vMaterial* vVolRender::_GetHostMaterial(const MaterialSetup& setup, KelGraphicMaterial& graphicMaterial) {
    // Starts from the key common to all host materials, then lets the kind of material replace the
    // effect and say whether the scene colour matters. A kind that matches no branch keeps the
    // effect chosen in _BeginMaterialSetup.
    vNEMaterialKey key = _MakeMaterialKey(setup);
    key.colourSignificant = graphicMaterial.GetMaterialPropertiesActivation() != 1;
    // The version is part of the key, so that a graphic material edited by the host is not served
    // from an outdated entry.
    key.version = m_MaterialCache->GetPendingVersion(&graphicMaterial, m_MaterialApplication);
    // Stays null except for scene materials. It later decides by which object the cache is asked.
    RurMaterialApplication* application = nullptr;
    // A shader comes first, whatever type the graphic material reports, and with it the colour
    // counts regardless of the activation read above.
    if (const auto shader = vZEFXEffect::GetvMaterial(graphicMaterial.IsShader())) {
        key.effect = shader->GetEffect();
        key.colourSignificant = true;
    } else if (graphicMaterial.GetMatType() == KelGraphicMaterial::ePhysical) {
        const auto* const physical = vPhysicalMaterial::FromInterface(graphicMaterial.GetPhysicalMaterial());
        const vMaterial* const source = physical ? physical->GetMaterial() : nullptr;
        if (!source) {
            return nullptr;
        }
        key.effect = source->GetEffect();
        key.colourSignificant = false;
    } else if (graphicMaterial.GetMaterialType() == s_NoisyMaterial) {
        key.effect = vNEDefaultResources::FindEffect(Effect::DefaultLook);
    } else if (graphicMaterial.GetMatType() == KelGraphicMaterial::eSceneMaterialHolder) {
        application = m_MaterialApplication;
        // The application knows which material applies if there is one; otherwise the graphic
        // material is asked. Any gap in the chain from source to model to builder gives null, and
        // with it the render's own material.
        const RurMaterial* const source = application
                                              ? RurMaterialHolder::GetPerformanceMaterial(application)
                                              : RurMaterialHolder::GetPerformanceMaterial(&graphicMaterial);
        RurMaterialModel* const model = source ? source->GetMaterialModel() : nullptr;
        RurMaterialBuilder* const builder = model ? model->GetMaterialBuilder() : nullptr;
        if (!builder) {
            return nullptr;
        }
        key.effect = builder->GetEffect(source);
        key.colourSignificant = vNESceneMaterials::UsesSceneColor(*source);
    }

    // A physical or shader material goes by the graphic material even while an application is set,
    // because the local variable is filled in the scene material branch alone.
    vMaterial* const material = application
                                    ? m_MaterialCache->GetMaterial(application, key)
                                    : m_MaterialCache->GetMaterialForGraphicMaterial(&graphicMaterial, key);
    if (!material) {
        return nullptr;
    }
    if (const vNEViewpointRenderData* const renderData = _GetRenderData()) {
        vNEMaterialParameters::SetLocalProbe(key.iblLocalIndex, *renderData, material);
    }
    const vEffect& effect = *material->GetEffect();
    // The first bias counts. It replaces offsets that SetupMaterial applied shortly before.
    if (!effect.GetDepthBiases().empty()) {
        const vEffect::DepthBias& bias = effect.GetDepthBiases()[0];
        m_Tracker->SetPolygonOffset(bias.m_Units, bias.m_Slope);
    }
    ApplyDepthTest(effect, *m_Tracker);
    return material;
}

// Gathers the state by which host materials are told apart. State added here must also mark the
// slots dirty when it changes, or SetupMaterial will go on using a slot built from the old value.
// Although const, the method can enable an option in the shared pool.
vNEMaterialKey vVolRender::_MakeMaterialKey(const MaterialSetup& setup) const {
    vNEMaterialKey key;
    key.effect = setup.m_Effect;
    key.colour = m_Color;
    // The flag is kept by the texture matrix stack and the UV transform. Without it the key keeps
    // its default, and no matrix is acquired.
    if (m_ShaderFlags & eVolTextureMatrix) {
        vMatrix matrix;
        std::copy_n(vRenderMatrix::Get(m_TextureMatrix), 16, matrix.Data());
        key.textureMatrix = vNEMaterialPool::AcquireMatrix(matrix);
    }
    FillClipIdentifiers(key);
    key.opacity = GetAlphaFilterValue();
    key.useColourFactor = setup.m_IsLit;
    // Zero for the other slots, so that a change of the point size does not split the materials of
    // geometry.
    key.pointSize = setup.m_Slot == vVolMaterialSlot::Marker ? m_State.m_PointSize : 0;
    key.ccid = setup.m_CCID;
    key.cappingColour = setup.m_CappingColor;
    key.sectionProfileColour = setup.m_SectionProfileColor;
    key.iblLocalIndex = ToProbeIndex(m_IBLLocal);
    key.iblCorrectionIndex = ToProbeIndex(m_IBLCorrection);
    key.lightMap = m_ChannelTextures[kLightMapChannel].Get();
    key.lightChannels = static_cast<uint32_t>(m_LightChannel);
    // The flag only says that the next decal needs a new id. Left in, it would make two keys out
    // of one decal id.
    key.decalId = m_DecalStencilId & ~kDecalIdIsUsed;
    key.curveClippingIds = m_Clip.GetCurves();
    key.boneTransformationBuffer = _GetStorage(m_BoneTransformationBuffer.Get());
    key.bonePositionBuffer = _GetStorage(m_BonePositionsBuffer.Get());
    key.boneCount = m_BoneCount;
    key.instanceBuffer = _GetStorage(m_InstanceBuffer.Get());
    // Has to stand before the options are copied into the key below, or instanced and plain draws
    // would get the same key.
    if (key.instanceBuffer != 0) {
        m_MaterialPool->m_Options.Enable("PZEFXInstancing");
    }
    key.options = m_MaterialPool->m_Options.Get();
    return key;
}

// --- Materials of plain colours, markers and texts ---

template <class Params>
void vVolRender::_FillClipping(Params& params) const {
    // Shared by textured, plain, marker and text materials, so all four are clipped from the same
    // state. The index -1 stands for no clip volume.
    params.m_SectionMap = m_Clip.GetSectionMap();
    params.m_ClipVolumeMap = m_Clip.GetVolumeMap();
    const vVolClipState::Volume* const volume = m_Clip.GetVolume();
    params.m_ClipVolumeMatrix = volume ? volume->m_MatrixIndex : -1;
    params.m_ClipPlanes = m_Clip.GetPlanes();
    params.m_ClipSpheres = m_Clip.GetSpheres();
}

// Used for the two kinds of geometry material; markers and texts are filled without lights and
// bones.
template <class Params>
void vVolRender::_FillLightsAndBones(Params& params) const {
    params.m_LightMap = m_ChannelTextures[kLightMapChannel].Get();
    params.m_LightChannels = m_LightChannel;
    params.m_BoneTransformationBuffer = _GetStorage(m_BoneTransformationBuffer.Get());
    params.m_BonePositionBuffer = _GetStorage(m_BonePositionsBuffer.Get());
    params.m_BoneCount = m_BoneCount;
}

vMaterial* vVolRender::_GetGeometryMaterial(const MaterialSetup& setup) {
    // Highlights keep their colour unscaled, as does everything that is unlit or no surface; the
    // factor is then 1.
    const bool isScaled = setup.m_IsSurface && setup.m_IsLit && !(m_DrawListMask & eVolDrawHighlightVariant);
    const float factor = isScaled ? setup.m_LightingScale : 1;
    // Here colour and factor are handed over apart, while the plain material below gets the
    // product. This way out also leaves m_ColorIsPushed false, even if the caller allowed a pushed
    // colour.
    if (m_State.m_GraphicMaterial && m_State.m_GraphicMaterial->GetDimTextureImage() > 0) {
        vVolTexturedMaterialParams params;
        params.m_GraphicMaterial = m_State.m_GraphicMaterial;
        params.m_Version = m_State.m_GraphicMaterial->GetVersion();
        params.m_Color = m_Color;
        params.m_ColorFactor = factor;
        params.m_OpacityFactor = GetAlphaFilterValue();
        params.m_TextureMatrix = m_TextureMatrix;
        _FillClipping(params);
        _FillLightsAndBones(params);
        return vVolTexturedMaterialCache::GetMaterial(params, setup.m_Effect);
    }

    vVolColor color = m_Color;
    // Three components, so alpha is spared: with a factor of 0.5 the colour (0.8, 0.4, 0.2, 1)
    // becomes (0.4, 0.2, 0.1, 1).
    std::for_each_n(color.begin(), 3, [factor](float& value) { value *= factor; });
    vVolGeometryMaterialParams params;
    params.m_VertexColorFactor = factor;
    // A pushed colour is kept out of the parameters, so draws that differ in nothing but colour
    // ask for the same material. The scaled colour waits in m_PushedColor instead.
    if (setup.m_MayPushColor) {
        params.m_GlobalColor = 1;
        m_PushedColor = color;
        m_ColorIsPushed = true;
    } else {
        params.m_Color = color;
    }
    params.m_CCID = setup.m_CCID;
    params.m_CurveClippingIds = static_cast<int32_t>(m_Clip.GetCurves());
    params.m_CappingColor = setup.m_CappingColor;
    params.m_SectionProfileColor = setup.m_SectionProfileColor;
    params.m_Shininess = setup.m_Shininess;
    params.m_Specular = setup.m_Specular;
    _FillClipping(params);
    _FillLightsAndBones(params);
    vMaterial* const material = vVolGeometryMaterialCache::GetMaterial(params, setup.m_Effect);
    if (setup.m_HasTextAtlas) {
        const auto& [red, green, blue, alpha] = params.m_Color;
        vNEMaterialParameters::SetTextAtlas({red, green, blue, alpha}, material);
    }
    return material;
}

// Takes the colour as it is, without the lighting scale, and its own effect in place of the one in
// the setup.
vMaterial* vVolRender::_GetMarkerMaterial() const {
    vVolMarkerMaterialParams params;
    params.m_MarkerType = m_State.m_PointType;
    params.m_PointSize = m_State.m_PointSize;
    params.m_Color = m_Color;
    _FillClipping(params);
    return vVolMarkerMaterialCache::GetMaterial(params, vNEDefaultResources::FindEffect(Effect::BasePoint));
}

vMaterial* vVolRender::_GetText3DMaterial() const {
    constexpr uint32_t kTextOption = 22;
    // _FindMaterial passes this null on, and _SetCurrentMaterial hands it to the generator.
    if (!m_Text3DData) {
        return nullptr;
    }
    vVolText3DMaterialParams params;
    params.m_Atlas = m_Text3DData->m_Atlas;
    params.m_Color = params.m_AmbientColor = m_Text3DData->m_Color;
    params.m_AnchorPoint = m_Text3DData->m_Anchor;
    _FillClipping(params);
    // Enabled before the material is requested; SetupMaterial removes it afterwards together with
    // the other options.
    m_MaterialPool->m_Options.Enable(kTextOption);
    return vVolText3DMaterialCache::GetMaterial(params, vNEDefaultResources::FindEffect(Effect::TextDefault),
                                                m_ShaderFlags & eVolZTestAnnotation ? "ZTest" : "Default");
}

// --- What all materials get from the pass ---

void vVolRender::_ApplyPassData(vMaterial& material) const {
    const vNEViewpointRenderData* const renderData = _GetRenderData();
    if (!renderData) {
        return;
    }
    // Adds the light options of the pass to those the material already has, rather than replacing
    // them.
    material.SetOptions(
        vShaderOptions::CombineOptions(material.GetOptions(), renderData->m_LightShaderOptions));
    m_Clip.BindMaps(material, *renderData);
    if (!renderData->m_ProfileLights.empty()) {
        material.SetParameterTexture("lightProfileMap", renderData->m_ClipAndProbes.m_LightProfileMap.Get());
    }
}

// --- Clipping ---

void vVolRender::FillClipIdentifiers(vNEMaterialKey& key) const {
    key.sectionMap = m_Clip.GetSectionMap();
    key.clipVolumeMap = m_Clip.GetVolumeMap();
    // Without a volume its three fields keep the defaults of the key.
    if (const vVolClipState::Volume* const volume = m_Clip.GetVolume()) {
        key.clipVolume = volume->m_FilterId;
        key.clipVolumeFlags = volume->m_UniqueId;
        key.clipVolumeMatrixIndex = static_cast<uint32_t>(volume->m_MatrixIndex);
    }
    key.clipPlanes = m_Clip.GetPlanes();
    key.clipSpheres = m_Clip.GetSpheres();
}

// Chooses the group of the caps to come. A colour takes part in the choice only if caps may be
// coloured; null leaves it out. When the group changes, the VID sequence moves on, and that number
// goes into the sort keys of packets.
uint16_t vVolRender::GetCappingGroup() {
    const uint16_t group = m_Clip.ChooseCappingGroup(m_MayCapInColors ? &_GetLatchedColor() : nullptr);
    if (m_Clip.HasCappingGroupChanged()) {
        _AdvanceVIDSequence();
    }
    return group;
}

// Asks without choosing, so unlike GetCappingGroup it can be called repeatedly without touching
// the sequence.
bool vVolRender::CappingGroupChanged() const {
    return (m_ShaderFlags & eVolCapping) && m_Clip.HasCappingGroupChanged();
}
