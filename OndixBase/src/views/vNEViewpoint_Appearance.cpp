/*
 * Reads the host's display settings and marks as outdated only what depends on a setting that has
 * changed: scene nodes, materials, cameras, passes, lights, shadows and sprites.
 * _RefreshAppearance fills m_NewAppearance in three steps, first the values of this kind of view,
 * then the shared ones, then the clipping planes; the order counts, as the shared step alters some
 * of the earlier values. The _Follow methods then compare it with m_CurrentAppearance and set
 * dirty flags or drop cached data. The new values become the current ones only after that, since
 * otherwise no difference would be left to find.
 */
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurRenderingStyleSet.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cmath>
#include <tuple>

#include "vNESettings.h"
#include "viewdata/vNEShadows.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

namespace {

// The settings by which a node chooses its geometry and materials.
bool NeedsNewNodes(const vNEAppearance& a, const vNEAppearance& b) {
    // The tuples hold references, so comparing them copies neither the filters nor the ids. A
    // setting that is missing from this list changes without the nodes being rebuilt.
    const auto getSettings = [](const vNEAppearance& x) {
        return std::tie(x.m_ClippingPlaneMode, x.m_ClippingPlaneIds, x.m_ShowSpace, x.m_ViewMode,
                        x.m_Background3DViewMode, x.m_TransparencyMode, x.m_AntiAliasingMode,
                        x.m_MultiColorCapping, x.m_GPUSectionProfileActive, x.m_GPUSectionProfileColor,
                        x.m_AllZBufferElements, x.m_CustomFilters, x.m_PointToPixelScale,
                        x.m_AlternateRepVisu, x.m_ViewModeMask, x.m_PLMViewMode, x.m_HybridDiffVisu,
                        x.m_QualityFlag, x.m_ColorMap, x.m_ColorMapVersion);
    };
    // The offset counts only in anti-aliasing mode 1; if the modes themselves differ, the tuples
    // have already told so. The default material application is compared by its address, so a
    // change inside the same object is not noticed here.
    return getSettings(a) != getSettings(b) || !a.HasSameStyle(b) ||
           (a.m_AntiAliasingMode == 1 && a.m_AntiAliasingOffset != b.m_AntiAliasingOffset) ||
           a.m_DefaultMaterialApplication.Get() != b.m_DefaultMaterialApplication.Get() ||
           a.m_GASLookMaterial.Get() != b.m_GASLookMaterial.Get();
}

// The settings by which the pass system chooses its passes.
bool NeedsNewPassSystem(const vNEAppearance& a, const vNEAppearance& b, vNEPassSystemFactory::EType kind) {
    using EType = vNEPassSystemFactory::EType;
    // Only these view mode bits have a say in the passes. The XOR below leaves the bits in which
    // two modes differ, and the mask drops the rest: modes 0b0110 and 0b0011 differ in 0b0101,
    // which counts only if one of those two bits is in the mask.
    constexpr uint32_t kViewModeBits = eKelViewHiddenLines | eKelViewWireframe | eKelViewTransparent |
                                       eKelViewByElement | eKelViewTranslucent | eKelViewWireframeOnMesh;
    const auto getSettings = [](const vNEAppearance& x) {
        return std::tie(x.m_SampleCount, x.m_JitterSampleCount, x.m_StereoMode, x.m_DecalsPresent);
    };
    // The background colour matters to the main and the background kind, while gradient, fog and
    // projection matter to the main kind alone. Other kinds thus keep their passes when these
    // change.
    const bool isMain = kind == EType::eMain;
    return getSettings(a) != getSettings(b) || ((a.m_ViewMode ^ b.m_ViewMode) & kViewModeBits) != 0 ||
           ((isMain || kind == EType::eBackground) && a.m_BackgroundColor != b.m_BackgroundColor) ||
           (isMain && (a.m_GraduatedBackground != b.m_GraduatedBackground || a.m_FogOn != b.m_FogOn ||
                       a.m_ProjectionType != b.m_ProjectionType));
}

// A rep without a hook, or whose hook belongs to no scene, counts as having no decals.
bool HasDecals(const KelRep& rep) {
    const RurSGOccurrenceHook* const hook = rep.GetObserverHook();
    return hook != nullptr && hook->GetScene() != nullptr && !hook->GetScene()->m_Decals.empty();
}

// Of parts that the host draws itself no retained scene knows them.
bool HasDecals(KelViewpoint& viewpoint) {
    // The first null root ends the search. Only the roots and the entries of the rep list are
    // asked, not the children below them.
    for (uint32_t i = 0; const KelRep* const root = viewpoint.GetRootRep(i); ++i) {
        if (HasDecals(*root)) {
            return true;
        }
    }
    return std::ranges::any_of(viewpoint.GetRepList(), [](const KelRep* rep) { return HasDecals(*rep); });
}

// The global mode asks for it, but an active eNoAllZMode algorithm of the support overrules that.
bool AreAllElementsInZBuffer(const l_KelSupport& support) {
    return KelGetAllZBufferElementMode() != 0 && !support.IsAlgoActivated(KelRurAlgo::eNoAllZMode);
}

// DLSS draws smaller pictures, for which textures must not become blurred.
float GetTextureLodBias(float renderWidth, float width) {
    // Drawing 960 pixels for a width of 1920 gives log2(0.5) = -1, so textures are taken one mip
    // level finer. A render width of 0 would give minus infinity and is caught, and a picture
    // drawn at full size or larger gets no bias.
    return renderWidth > 0 && renderWidth < width ? std::log2(renderWidth / width) : 0.0f;
}

}  // namespace

bool vNEViewpoint::_IsRenderingStyleObserved() {
    // The settings are asked once, at the first call, and the answer holds for as long as the
    // process runs. Observation is on if the setting is absent or is "0".
    static const bool s_IsObserved =
        !vNESettings::IsPresent("RurDeactivateCustomRenderingStyleObservation") ||
        vNESettings::Equals("RurDeactivateCustomRenderingStyleObservation", "0");
    return s_IsObserved;
}

// Fills both copies with the same starting values, so that these settings do not count as changed
// at the first refresh unless the host has altered them in between. What must be set up at the
// first refresh in spite of this is forced by m_FirstAppearance.
void vNEViewpoint::_ReadFirstAppearance(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    vNEAppearance& appearance = m_NewAppearance;
    appearance.SetDefaultMaterialApplication(letter.GetDefaultMaterialApplication());
    appearance.SetGASLookMaterial(letter.GetGASLookMaterial(0));
    appearance.m_HybridDiffVisu = letter.GetHybridDiffVisu() != 0;
    appearance.m_WorldScale = _GetWorldScale();
    appearance.ReadBorderEdges();
    appearance.m_AllZBufferElements = AreAllElementsInZBuffer(letter);
    m_CurrentAppearance = appearance;
    _FollowBorderEdges(appearance);
}

void vNEViewpoint::_RefreshAppearance(const KelSupport& support) {
    if (m_IsMain3D) {
        _ReadMainAppearance(m_NewAppearance, support);
    } else {
        _ReadOtherAppearance(m_NewAppearance);
    }
    // This must follow the view's own reader: it may replace the first default material value and
    // add a bit to the view mode, and both would be lost if that reader ran later.
    _ReadSharedAppearance(m_NewAppearance, support);
    _ReadClippingPlanes(m_NewAppearance, support);
    // The mask is part of what NeedsNewNodes compares, so it is computed when all readers are done
    // and before any comparison.
    m_NewAppearance.ComputeViewModeMask();

    // Sprites are drawn over a picture kept from before, so whatever alters that picture must
    // force a full one. This covers materials that wait for their update and a picture that was
    // drawn in motion and is now to be replaced by one at rest.
    if (vNEAppearance::HasChanged(m_NewAppearance, m_CurrentAppearance) || m_MaterialCache.IsOutdated() ||
        _HasComeToRest(support)) {
        _MarkSpritesOutOfDate();
    }
    // From here to the assignment below, m_CurrentAppearance still holds the values of the last
    // refresh, which all three methods need.
    _FollowSceneSettings(m_CurrentAppearance, m_NewAppearance);
    _FollowMaterialSettings(m_CurrentAppearance, m_NewAppearance);
    _FollowFrameSettings(m_CurrentAppearance, m_NewAppearance);

    const KelRurColorf& background = m_NewAppearance.m_BackgroundColor;
    m_RenderData->m_BackgroundColor = {background.m_Red, background.m_Green, background.m_Blue, 1.0f};
    // Without a colour map the foreground colour keeps its last value.
    if (m_NewAppearance.m_ColorMap != nullptr) {
        KelRurColorf& color = m_RenderData->m_ForegroundColor;
        m_NewAppearance.m_ColorMap->GetColor(KelColorMap::eForeground, &color.m_Red, &color.m_Green,
                                             &color.m_Blue);
        color.m_Alpha = 1.0f;
    }
    m_CurrentAppearance = m_NewAppearance;
    m_FirstAppearance = false;
}

// The view that shows the scene follows the support's display settings.
void vNEViewpoint::_ReadMainAppearance(vNEAppearance& out, const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    out.SetDefaultMaterialApplication(letter.GetDefaultMaterialApplication());
    out.SetGASLookMaterial(letter.GetGASLookMaterial(0));
    out.m_PLMViewMode = m_HostViewpoint->GetPLMViewMode();
    out.m_ViewMode = static_cast<uint32_t>(support.ViewMode(-1));
    out.m_HostAppearance = letter.GetAppearance();
    out.m_ShowSpace = static_cast<uint32_t>(m_HostViewpoint->IsShowSpace());
    out.m_Background3DViewMode = static_cast<uint32_t>(letter.GetBackground3DViewMode());
    // The names are references into the array, so the support writes straight into its three
    // elements. The first one later becomes the colour factor of the material cache.
    auto& [lightingScale, specular, shininess] = out.m_DefaultMaterialValues;
    support.GetDefaultMaterialProperties(lightingScale, specular, shininess);
    out.m_AmbientActivated = static_cast<uint32_t>(letter.IsAmbientActivated());
    out.m_CullingPrecision = support.GetCullingPrecisionf();
    out.m_PixelCullingPrecision = support.GetCullingPrecision();
    out.m_DisplayLayerType = support.GetDisplayLayerType();
    out.m_GraduatedBackground = letter.IsGraduatedBackground();
    out.m_FogOn = letter.IsFogOn();
    out.m_AntiAliasingMode = support.GetAntiAliasingMode();
    // With anti-aliasing off the offset is set to 0, so that no old value stays behind.
    out.m_AntiAliasingOffset = out.m_AntiAliasingMode != 0 ? KelGetAntiAliasingOffset() : 0;
    out.m_DisplayContext = support.GetDisplayContext();
    out.m_ColorMap = support.GetColorMap();
    // The version is kept beside the pointer, so that a map with a new version counts as changed
    // although its address is the same.
    out.m_ColorMapVersion = out.m_ColorMap != nullptr ? out.m_ColorMap->GetVersion() : 0;
    out.ReadBorderEdges();
    // The filter map is brought up to date before it is read. Without a pass manager the filters
    // read last stay in place.
    if (const auto customPasses = letter.GetCustomPassManager()) {
        customPasses->UpdateCustomFiltersMap();
        out.m_CustomFilters = customPasses->GetCustomFiltersMap();
    }
    out.m_AlternateRepVisu = letter.IsAlternateRepVisuActivated();
    // The sizes come from the render data as they stand at this moment, so a resolution set later
    // shows in the bias only at the next refresh.
    out.m_TextureLodBias =
        letter.GetDownsamplingInfo().m_Mode == RurDownsamplingInfo::eDLSS
            ? GetTextureLodBias(m_RenderData->m_RenderSize[0], m_RenderData->m_ViewportSize[0])
            : 0.0f;
}

// Backgrounds, overlays and dialogs always look the same.
void vNEViewpoint::_ReadOtherAppearance(vNEAppearance& out) const {
    out.SetDefaultMaterialApplication(nullptr);
    out.SetGASLookMaterial(nullptr);
    // The mode and the values below are written afresh each time, because the shared step that
    // follows may have changed them in the refresh before.
    out.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
    out.m_DefaultMaterialValues = {0.7f, 0.2f, 1.0f};
}

void vNEViewpoint::_ReadSharedAppearance(vNEAppearance& out, const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    const Kel3DViewpoint* const viewpoint = _Get3DViewpoint();
    support.GetStereoMode(&out.m_StereoMode, &out.m_StereoValue);
    out.m_PointToPixelScale = support.GetPointToPixelScale();
    out.m_WorldScale = _GetWorldScale();
    // A viewpoint that is not a 3D one gets projection type 0.
    out.m_ProjectionType = viewpoint != nullptr ? viewpoint->GetProjectionType() : 0;
    out.m_HybridDiffVisu = letter.GetHybridDiffVisu() != 0;
    // At least one sample is counted, so a support that reports 0 gives 1.
    out.m_JitterSampleCount = static_cast<uint32_t>(std::max(letter.GetNbJitteringSamples(), 1));
    out.m_AAMode = m_HostViewpoint->GetAAMode();
    out.m_SampleCount = vNEPassSystemFactory::GetSampleCount(support, m_HostViewpoint->GetAAMode());
    // The retained scene is asked first, as the search through the host's reps is longer and is
    // skipped once the scene has answered yes.
    out.m_DecalsPresent = (m_DirectScene && m_DirectScene->AreThereDecals()) || HasDecals(*m_HostViewpoint);
    out.m_MultiColorCapping = letter.IsMultiColorCappingOn();
    out.m_TransparencyMode = support.GetTransparencyMode();
    out.m_AllZBufferElements = AreAllElementsInZBuffer(letter);
    out.m_TwoSideLightingMode = KelGetTwoSideLightingMode();
    out.m_GPUSectionProfileActive = letter.GetGPUSectionProfileActivation() != 0;
    out.m_GPUSectionProfileColor = letter.GetGPUSectionProfileAttributes().m_Color;
    letter.GetBackgroundColor(out.m_BackgroundColor);
    auto& [red, green, blue] = out.m_GlobalAmbientLight;
    support.GetGlobalAmbientLight(red, green, blue);
    out.m_RayTracingInCurrentMode = letter.IsRayTracingActivatedInCurrentMode();
    // _FollowMaterialSettings hands this 1 to the material cache as its colour factor, in place of
    // the lighting scale.
    if (letter.IsAlgoActivated(KelRurAlgo::eLighting) == 0) {
        out.m_DefaultMaterialValues[0] = 1;  // colours are shown as they are
    }
    // The quality is that of the present state, moving or at rest. As NeedsNewNodes compares this
    // flag, a start or stop of motion rebuilds the nodes if the two qualities differ in it.
    out.m_QualityFlag = letter.GetCurrentQuality(!letter.IsDynamicMode()).m_FlakesPerformanceMode == 1;
    if (_IsRenderingStyleObserved()) {
        out.SetCustomRenderingStyle(letter.GetCustomRenderingStyle());
        // A custom style needs materials whatever the view mode of the host says, so the bit is
        // added here, before the mode is compared with the previous one.
        if (out.m_CustomRenderingStyle) {
            out.m_ViewMode |= eKelViewMaterials;
        }
    }
}

// Stores the planes for comparison, gives them to the retained scene and passes the ids it returns
// on to the render data.
void vNEViewpoint::_ReadClippingPlanes(vNEAppearance& out, const KelSupport& support) {
    const float* points = nullptr;
    const float* normals = nullptr;
    const uint32_t count = support.GetClippingPlaneInfo(out.m_ClippingPlaneMode, points, normals);
    // All points come first, then all normals, three floats each: two planes fill 12 floats, with
    // points in 0 to 5 and normals in 6 to 11. A count of 0 leaves the list empty.
    out.m_ClippingPlanes.assign(points, points + size_t{count} * 3);
    out.m_ClippingPlanes.insert(out.m_ClippingPlanes.end(), normals, normals + size_t{count} * 3);
    if (!m_DirectScene) {
        return;
    }
    // Slots without a plane hold -1. Ids that do not fit into the array are left out.
    out.m_ClippingPlaneIds.fill(-1);
    if (const std::vector<uint32_t>* const ids = m_DirectScene->SetClippingPlanes(count, points, normals)) {
        std::copy_n(ids->begin(), std::min(ids->size(), out.m_ClippingPlaneIds.size()),
                    out.m_ClippingPlaneIds.begin());
    }
    m_RenderData->m_ClippingPlaneInfo = count;
    std::ranges::copy(out.m_ClippingPlaneIds, m_RenderData->m_ClippingPlaneIds.begin());
}

void vNEViewpoint::_FollowSceneSettings(const vNEAppearance& previous, const vNEAppearance& current) {
    if (m_DirectScene) {
        uint8_t changes = 0;
        // The first refresh marks the nodes in any case, since _ReadFirstAppearance has made the
        // two copies alike and a comparison could find nothing.
        if (m_FirstAppearance || NeedsNewNodes(current, previous)) {
            changes |= vDirectScene::eAppearance;
        }
        if (current.m_WorldScale != previous.m_WorldScale) {
            changes |= vDirectScene::eWorldScale;
        }
        if (current.m_TwoSideLightingMode != previous.m_TwoSideLightingMode) {
            m_DirectScene->DirtifyMaterials();
        }
        m_DirectScene->DirtifyNodes(changes);
    }
    // The other views never read the edge settings again after their first appearance. Their old
    // values would look like a change and switch the shared state back and forth.
    if (m_IsMain3D) {
        _FollowBorderEdges(current);
    }
}

// The setting and the drawing data that depend on it are the same for all viewpoints. So the first one that
// notices a change drops the data for all: later, they could be those that another one has just asked for.
void vNEViewpoint::_FollowBorderEdges(const vNEAppearance& current) {
    static std::tuple<uint32_t, uint32_t, uint32_t> s_Current;
    const std::tuple edges(current.m_BorderEdgesMode, current.m_BorderEdgesColor,
                           current.m_BorderEdgesThickness);
    // The exchange stores the new values and returns the former ones in one step, so the next
    // viewpoint that arrives with the same values finds nothing to do.
    if (std::exchange(s_Current, edges) == edges) {
        return;
    }
    // The loop goes through all viewpoints, this one included. Those with a retained scene must
    // also build their nodes anew, as these were made with the former edges.
    for (vNEViewpoint* const viewpoint : _GetAll()) {
        viewpoint->DropDrawableData(IsSurfacicRepWithEdges);
        if (viewpoint->m_DirectScene) {
            viewpoint->m_DirectScene->DirtifyNodes(vDirectScene::eAppearance);
        }
    }
}

void vNEViewpoint::_FollowMaterialSettings(const vNEAppearance& previous, const vNEAppearance& current) {
    // Another view may still hold what this one has let go of, although the host has freed what that names.
    RurMaterialApplication* const formerDefault = previous.m_DefaultMaterialApplication.Get();
    // The former application is still asked for its graphic material here, so this must run while
    // the previous appearance holds on to it, before _RefreshAppearance overwrites that.
    if (formerDefault != nullptr && formerDefault != current.m_DefaultMaterialApplication.Get()) {
        m_MaterialCache.OnMaterialApplicationDeleted(formerDefault);
        m_MaterialCache.OnMaterialDeleted(formerDefault->GetGraphicMaterial());
    }
    if (previous.m_GASLookMaterial.Get() != current.m_GASLookMaterial.Get()) {
        m_MaterialCache.OnMaterialDeleted(previous.m_GASLookMaterial.Get());
    }
    // At the first refresh the cache does not have the colour factor yet, so it is set even if no
    // value differs.
    if (m_FirstAppearance || current.m_AmbientActivated != previous.m_AmbientActivated ||
        current.m_DefaultMaterialValues != previous.m_DefaultMaterialValues) {
        m_MaterialCache.m_ColorFactor = current.m_DefaultMaterialValues[0];
        m_MaterialCache.m_AppearanceDirty = true;
        if (m_DirectScene) {
            m_DirectScene->DirtifyMaterials();
        }
    }
    // The bias concerns the cache alone; the materials of the retained scene are not marked.
    if (current.m_TextureLodBias != previous.m_TextureLodBias) {
        m_MaterialCache.m_TextureLodBias = current.m_TextureLodBias;
        m_MaterialCache.m_AppearanceDirty = true;
    }
}

void vNEViewpoint::_FollowFrameSettings(const vNEAppearance& previous, const vNEAppearance& current) {
    // The flags are only ever added to here, so a request that is still waiting is not lost.
    // _UpdateCameras takes this one and clears it.
    m_CamerasDirty |= current.m_ShowSpace != previous.m_ShowSpace ||
                      current.m_StereoMode != previous.m_StereoMode ||
                      current.m_StereoValue != previous.m_StereoValue;
    m_PassSystemDirty |= NeedsNewPassSystem(current, previous, m_Desc.m_Kind);
    m_PassSystemUpdater._CompareColorSetting(previous.m_HostAppearance, current.m_HostAppearance);
    // The view mode may change what lights and shadows have to show, so everything is computed
    // again, unlike below, where lights and sprites are enough.
    if (current.m_ViewMode != previous.m_ViewMode) {
        m_LightSystem.DirtifyAll();
        if (m_Shadows) {
            m_Shadows->Invalidate();
        }
    }
    // What a section takes away throws no shadow.
    if (current.m_ClippingPlanes != previous.m_ClippingPlanes ||
        current.m_ClippingPlaneMode != previous.m_ClippingPlaneMode ||
        current.m_WorldScale != previous.m_WorldScale) {
        // The planes are compared by their coordinates, so dragging a section brings us here at
        // each refresh in which it has moved.
        m_LightSystem.DirtifyLightsAndSprites();
    }
}

// True when the last full picture was drawn in motion and the support is now at rest, provided
// that a picture at rest would look different. m_IsPictureMoving is set by _StartRenderStep, which
// leaves it alone for sprite frames.
bool vNEViewpoint::_HasComeToRest(const KelSupport& support) const {
    const l_KelSupport& letter = *support.GetLetter();
    // Those of the ray tracing have a half for each, too.
    return m_IsPictureMoving && !letter.IsDynamicMode() &&
           (letter.GetCurrentQuality(true) != letter.GetCurrentQuality(false) ||
            letter.IsRayTracingActivated());
}

// A viewpoint that is not a 3D one has scale 1 on each axis, so callers need no case of their own
// for it.
ONK::vTVec3<double> vNEViewpoint::_GetWorldScale() const {
    ONK::vTVec3<double> scale{1, 1, 1};
    if (const Kel3DViewpoint* const viewpoint = _Get3DViewpoint()) {
        viewpoint->GetWorldScale(scale.x, scale.y, scale.z);
    }
    return scale;
}
