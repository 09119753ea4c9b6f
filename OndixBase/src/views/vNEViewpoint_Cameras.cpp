/*
 * Keeps the cameras of a viewpoint up to date and hands them to a render request. _UpdateCameras
 * first writes what the cameras depend on into m_RenderData and m_Cameras, then updates the set,
 * and applies the jitter last, to the finished matrices. _FillRenderRequestCameras later takes the
 * cameras from that set and adds a pass-through context for a headset, a wall or an emulated
 * sensor. It relies on the jitter and the interaction matrix that the update has left in the
 * render data.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRenderEngineConfig.h>
#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPassThroughFactory.h>
#include <Kiln/vRenderRequest.h>
#include <Kiln/vResourceManager.h>
#include <Lintel/IVVPAlgos.h>
#include <OndixMath/vTConstants.h>
#include <Plinth/KelGraphicWindow.h>
#include <Plinth/RurMultipipeData.h>
#include <Visor/vOpenXRCompositor.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "cameras/vNECameraViewsUpdaters.h"
#include "cameras/vNEHaltonJitter.h"
#include "cameras/vNEIdentityContext.h"
#include "cameras/vNESensorEmulationContext.h"
#include "cameras/vNEVPAlgoContext.h"
#include "vNEMath.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

namespace {

using vContext = std::shared_ptr<vPassThroughContext>;

// The host's algorithms for the views of a support: one for the eyes' middle, or one for each of two or four
// eyes. Empty without any.
template <typename Algo>
vContext CreateAlgoContext(std::shared_ptr<Algo> (IVVPAlgoRepository::*get)(const KelSupport*, int) const,
                           const KelSupport& support, const vNECameraViewInfo& info,
                           const Kel3DBoundingSphere& bounds, bool isSinglePass, uint8_t modeFlag) {
    // The getter comes as a pointer to a member function, so that one template serves both kinds
    // of algorithm.
    const auto getAlgo = [&](int i) { return (IVVPAlgoRepository::Instance().*get)(&support, i); };
    std::vector<std::shared_ptr<Algo>> algos;
    // Index 0 is the middle, 1 to 4 are the eyes. Eyes go before the middle: if both 0 and 1
    // exist, 0 is not used. Finding 1 is taken to mean that 2 is there too, and likewise 3 for 4.
    if (getAlgo(1)) {
        algos = {getAlgo(1), getAlgo(2)};
        if (getAlgo(3)) {
            algos.insert(algos.end(), {getAlgo(3), getAlgo(4)});
        }
    } else if (getAlgo(0)) {
        algos = {getAlgo(0)};
    } else {
        return nullptr;
    }
    return std::make_shared<vNEVPAlgoContext<Algo>>(info, bounds, std::move(algos), isSinglePass, modeFlag);
}

// A support that is not a graphic window makes the cast return null and so is never on a wall.
bool IsOnWall(const KelSupport& support) {
    const auto* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    return window != nullptr && window->IsSlaveWindow() && window->GetMultipipeData() != nullptr &&
           window->GetMultipipeData()->IsActive();
}

// Distances of near and far plane from the eye.
std::array<double, 2> GetNearFar(const vCamera& camera) {
    double planes[6][4];
    ExtractFrustumPlanes(planes, camera.m_ViewProjection.Data());
    const double* const eye = camera.GetPosition();
    const auto getDistance = [eye](const double* plane) {
        // This is the plane's equation with the eye put in: for the plane (0, 0, 1, -5) and an eye
        // at the origin it gives 5. It is a true distance only if the plane's normal has length 1.
        return std::abs(plane[0] * eye[0] + plane[1] * eye[1] + plane[2] * eye[2] + plane[3]);
    };
    return {getDistance(planes[0]), getDistance(planes[1])};
}

// Without the effect that puts the shifted pictures together, they would only tremble.
bool HasTemporalAntiAliasing() {
    // False if there is no resource manager, if the material is not there, or if it has no effect
    // yet. As the question is asked anew each time, jitter starts as soon as the effect has
    // arrived.
    vResourceManager* const resources = vResourceManager::GetInstance();
    const auto* const material =
        resources != nullptr ? dynamic_cast<vMaterial*>(resources->GetIfThere("Material", "PostEffect_TAA"))
                             : nullptr;
    return material != nullptr && material->GetEffect() != nullptr;
}

bool IsOneGPUPerEye() {
    const vRenderEngineConfigManager* const manager = vRenderEngineConfigManager::GetInstance();
    const vRenderEngineConfig* const config = manager != nullptr ? manager->GetConfig() : nullptr;
    return config != nullptr && config->GetSLIMode() == 1;
}

}  // namespace

// Everything that the cameras read must be in place before m_Cameras.Update, and the jitter must
// come after it.
void vNEViewpoint::_UpdateCameras(const KelSupport& support) {
    _RefreshInteraction(support);
    const auto customPasses = support.GetLetter()->GetCustomPassManager();
    // The request of the custom passes is reset as it is taken, so that it invalidates the cameras
    // once and not in every frame.
    if (m_IsMain3D && customPasses && customPasses->NeedUpdateCamera()) {
        customPasses->ResetUpdateCamera();
        m_CamerasDirty = true;
    }
    // Takes the requests gathered since the last call, also those of _FollowFrameSettings, and
    // clears them in the same step.
    if (std::exchange(m_CamerasDirty, false)) {
        m_Cameras.Invalidate();
    }

    if (const Kel3DViewpoint* const viewpoint = _Get3DViewpoint()) {
        _RefreshLens(*viewpoint);
    }
    _RefreshScales(support);
    _GivePlaceToCameras();
    // Sprites are placed over a picture seen through the former cameras, so a change here calls
    // for a full picture.
    if (m_Cameras.Update(support, *m_RenderData, m_HostViewpoint)) {
        _MarkSpritesOutOfDate();
    }
    if (m_IsMain3D) {
        _RefreshJitter(support);
    }
}

void vNEViewpoint::_RefreshInteraction(const KelSupport& support) {
    double interaction[12];
    support.GetLetter()->GetInteractionContextMatrix().GetCoefficients(interaction);
    // The host gives four rows of three numbers, the render data takes four rows of four. The
    // fourth column becomes 0, 0, 0, 1: row 2 moves from places 6 to 8 to places 8 to 10, and
    // place 11 gets 0.
    for (int row = 0; row < 4; ++row) {
        std::copy_n(interaction + 3 * row, 3, m_RenderData->m_InteractionMatrix.Data() + 4 * row);
        m_RenderData->m_InteractionMatrix[4 * row + 3] = row == 3;
    }
}

void vNEViewpoint::_RefreshScales(const KelSupport& support) {
    const float mmPerUnit = support.GetMMInSupportUnit();
    vRect host;
    m_HostViewpoint->GetGLViewport(host.m_X, host.m_Y, host.m_Width, host.m_Height);
    vSize size = {host.m_Width, host.m_Height};
    // A host viewport without an area cannot give a scale, so the size of the whole support stands
    // in for it.
    if (size.m_Width == 0 || size.m_Height == 0) {
        size = m_Place.m_Support;
    }
    m_RenderData->m_MMPerUnit = mmPerUnit;
    m_RenderData->m_FixedSizeScale = m_HostViewpoint->GetFixedSizeScale(
        static_cast<float>(size.m_Width), static_cast<float>(size.m_Height), mmPerUnit, support.GetRatioWH());
}

void vNEViewpoint::_GivePlaceToCameras() {
    m_Cameras.SetSupportSize(m_Place.m_Support.m_Width, m_Place.m_Support.m_Height);
    // Only a running compositor has an inner size. Without one, the cameras keep whatever inner
    // size they were given before.
    if (const vOpenXRCompositor* const compositor = vOpenXRCompositor::GetInstance()) {
        vSize inner;
        compositor->GetInnerSize(inner.m_Width, inner.m_Height);
        m_Cameras.SetInnerSupportSize(inner.m_Width, inner.m_Height);
    }
    const auto& [x, y, width, height] = m_Place.m_Viewport;
    m_Cameras.SetViewportRect(x, y, width, height);
    const vRect& sub = m_Place.m_SubSupport;
    m_Cameras.SetSubViewportRect(sub.m_X, sub.m_Y, sub.m_Width, sub.m_Height);
}

void vNEViewpoint::_RefreshLens(const Kel3DViewpoint& viewpoint) {
    using vConstants = ONK::vTConstants<float>;
    const float angle = viewpoint.GetFieldAngle();
    const Kel4x4Matrix matrix = viewpoint.GetMatrix();
    // If the axes are scaled differently there is no single factor, and the one along axis 2 is
    // taken.
    const double scale =
        viewpoint.IsWorldUniformlyScaled() ? matrix.GetScaling() : matrix.GetScaleAlongAxis(2);
    m_RenderData->m_FocusDistance = viewpoint.GetFocusDistance();
    m_RenderData->m_CameraAperture = viewpoint.GetAperture();
    // The angle is in degrees. At 45 the tangent is 1 and the focal length equals the constant; a
    // wider angle makes it shorter. The sensor size below is the same constant, so focal length
    // divided by sensor size is 1 / tan(angle).
    m_RenderData->m_CameraFocalLength =
        vConstants::kAngleToFullFrameFocalLength / std::tan(angle * vConstants::kDegToRad);
    m_RenderData->m_CameraSensorSize.fill(vConstants::kAngleToFullFrameFocalLength);
    m_RenderData->m_FieldAngle = angle;
    m_RenderData->m_FixedSizeOrthoScale = static_cast<float>(viewpoint.GetFocusDistance() * scale);
}

void vNEViewpoint::_RefreshJitter(const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const auto [width, height] = m_RenderData->m_ViewportSize;
    const auto [renderWidth, renderHeight] = m_RenderResolution;
    // Without a render resolution the offsets below would divide by zero. The jitter in the render
    // data then stays as it was.
    if (renderWidth <= 0 || renderHeight <= 0) {
        return;
    }
    uint32_t period = 0;
    if (m_DLSSActive) {
        // The stronger of the two reductions decides: 1920 x 1080 drawn at 960 x 540 gives a ratio
        // of 2. DLSS goes before the temporal effect, so the two periods are never mixed.
        period = GetDLSSJitterPeriod(
            std::max(width / static_cast<float>(renderWidth), height / static_cast<float>(renderHeight)));
    } else if (letter.GetCurrentQuality(!letter.IsDynamicMode()).m_PostAntiAliasingMode == 2 &&
               HasTemporalAntiAliasing()) {
        period = 64;
    }
    std::array<double, 4> jitter = {};
    if (period != 0) {
        // The sequence starts again after each period: with a period of 64, frame 130 uses index
        // 2. The bases 2 and 3 have no common factor, which keeps x and y from moving in step.
        const uint32_t index = m_RenderData->m_FrameIndex % period;
        const double x = HaltonJitter(2, index);
        const double y = HaltonJitter(3, index);
        // The first two numbers are in pixels, the last two in clip space, where the whole width
        // is 2 units long. A shift of 0.25 pixels at a width of 1000 becomes 0.0005.
        jitter = {x, y, 2 * x / renderWidth, 2 * y / renderHeight};
    }
    // Cameras that nothing moves keep what they got last.
    if (jitter != std::exchange(m_RenderData->m_Jitter, jitter) || period != 0) {
        // When jitter has just been switched off, the zeros differ from the stored values and are
        // applied once, which brings the cameras back to their place. After that nothing is done
        // until a period is set again.
        m_Cameras.ApplyJitter(jitter[2], jitter[3]);
    }
}

void vNEViewpoint::_FillRenderRequestCameras(const KelSupport& support, vRenderRequest& request) {
    RegisterCustomPassManager(support.GetLetter()->GetCustomPassManager());
    for (const vNECameraEntry& entry : m_Cameras.GetEntries()) {
        request.m_Cameras.push_back(entry.m_Camera);
    }
    // One pass for both eyes needs the device to support it and the host to ask for it.
    const bool isSinglePass = _IsSupported(vCapabilitiesManager::eSinglePassStereo) &&
                              support.GetLetter()->GetSinglePassStereoRequest();
    if (isSinglePass) {
        _FillSinglePassStereo();
    }

    // One view unless the creation of the context, which gets this by reference, finds another
    // number.
    uint32_t views = 1;
    request.m_PassThrough = _CreatePassThroughContext(support, isSinglePass, views);
    if (request.m_PassThrough) {
        // The matrices of the previous frame outlive the request, as the next one needs them. They
        // are made for a fixed number of views, so a change in that number starts them anew.
        if (!m_PreviousMatrices || m_PreviousMatrices->GetViewsCount() != views) {
            m_PreviousMatrices = vPassThroughPrevMatrices::CreateInstance(views);
        }
        request.m_PassThrough->SetPreviousMatricesObject(m_PreviousMatrices.Get());
    }
}

// Needs a main camera, and does nothing unless both eyes are found.
void vNEViewpoint::_FillSinglePassStereo() {
    const vCamera& main = *m_Cameras.GetMainCamera();
    const vCamera* left = nullptr;
    const vCamera* right = nullptr;
    for (const vNECameraEntry& entry : m_Cameras.GetEntries()) {
        // Other cameras may have eyes of their own, and only those of the main camera belong here.
        if (m_Cameras.GetCamera(entry.m_FatherIndex) != &main) {
            continue;
        }
        if (entry.m_Type == vNECameraEntry::EType::StereoLeft) {
            left = entry.m_Camera.Get();
        } else if (entry.m_Type == vNECameraEntry::EType::StereoRight) {
            right = entry.m_Camera.Get();
        }
    }
    if (left != nullptr && right != nullptr) {
        // Readers find two records; only the first is used.
        m_RenderData->m_SinglePassStereoBuffers.resize(2);
        m_RenderData->m_SinglePassStereoBuffers[0].Update(main, *left, *right);
    }
}

std::shared_ptr<vPassThroughContext> vNEViewpoint::_CreatePassThroughContext(const KelSupport& support,
                                                                             bool isSinglePass,
                                                                             uint32_t& views) {
    if (m_Desc.m_Kind != vNEPassSystemFactory::EType::eMain) {
        return nullptr;
    }
    const l_KelSupport& letter = *support.GetLetter();
    // The flag is 1 for sensor mode 2 and 0 for all other modes.
    const uint8_t modeFlag = letter.GetSensorMode() == 2;
    vContext context;
    if (letter.GetSensorMode() != 0) {
        context = _CreateDisplayContext(support, isSinglePass, views, modeFlag);
    }
    // The display comes first; the sensor is emulated only if no display context was made. The
    // number of views that the attempt above may have set goes into the setup as well.
    if (!context && m_IsMain3D) {
        context = _GetSensorContext({letter.GetSensorData(), views, isSinglePass, modeFlag});
    }
    return context;
}

std::shared_ptr<vPassThroughContext> vNEViewpoint::_GetSensorContext(const vSensorSetup& setup) {
    // The context is kept from frame to frame and made again only when one of the four values in
    // the setup differs, or when there is none.
    if (!m_SensorContext || setup != m_SensorSetup) {
        m_SensorSetup = setup;
        m_SensorContext = CreateSensorEmulationContext(setup.m_Sensor, 1, setup.m_Views, setup.m_IsSinglePass,
                                                       setup.m_ModeFlag);
    }
    return m_SensorContext;
}

std::shared_ptr<vPassThroughContext> vNEViewpoint::_CreateDisplayContext(const KelSupport& support,
                                                                         bool isSinglePass, uint32_t& views,
                                                                         uint8_t modeFlag) const {
    enum EStereoMode { eHeadset = 12, eHeadsetTwoPasses = 13, eDebugHeadset = 1002 };
    int stereoMode = 0;
    float stereoValue = 0;
    support.GetStereoMode(&stereoMode, &stereoValue);
    const vOpenXRCompositor* const compositor = vOpenXRCompositor::GetInstance();
    // With stereo on, the compositor knows the number of views best, and a negative count becomes
    // 0. Without a compositor, the one-pass headset mode has two views and the other modes keep
    // the caller's number.
    if (stereoMode != 0 && compositor != nullptr) {
        views = static_cast<uint32_t>(std::max(compositor->GetViewCount(), 0));
    } else if (stereoMode == eHeadset) {
        views = 2;
    }
    // The condition covers both terms: either one is enough for two views in a pass.
    const uint32_t viewsPerPass = isSinglePass || IsOneGPUPerEye() ? 2 : 1;
    if (stereoMode == eHeadset || stereoMode == eHeadsetTwoPasses) {
        const std::array<double, 4>& jitter = m_RenderData->m_Jitter;
        // The near and far distances are a temporary that lives only until this statement ends, so
        // the pointer to them is good for the call alone.
        return vPassThroughFactory::CreateOpenVRHMDContext(
            m_RenderData->m_InteractionMatrix.Data(), jitter[2], jitter[3],
            GetNearFar(*m_Cameras.GetMainCamera()).data(), stereoMode == eHeadsetTwoPasses ? 2 : 1,
            viewsPerPass, modeFlag);
    }
    if (stereoMode == eDebugHeadset) {
        // Replaces even the number that a compositor may have given above.
        views = 2;
        return vPassThroughFactory::CreateDebugViveContext(1, viewsPerPass, true);
    }
    // Null here lets _CreatePassThroughContext go on to the emulated sensor.
    return IsOnWall(support) ? _CreateWallContext(support, isSinglePass, views, modeFlag) : nullptr;
}

std::shared_ptr<vPassThroughContext> vNEViewpoint::_CreateWallContext(const KelSupport& support,
                                                                      bool isSinglePass, uint32_t views,
                                                                      uint8_t modeFlag) const {
    // This is a copy, so reading the support into it leaves the view info of the cameras
    // untouched.
    vNECameraViewInfo info = m_Cameras.GetViewInfo();
    info.ReadSupport(support);
    // Without a 3D viewpoint the sphere stays as it was constructed. Otherwise it is moved by the
    // world scale.
    Kel3DBoundingSphere bounds;
    if (Kel3DViewpoint* const viewpoint = _Get3DViewpoint()) {
        bounds = vNECameraSet::_ComputeViewpointBounds(*viewpoint, *m_RenderData)
                     .GetMoved(viewpoint->GetWorldScaleMatrix());
    }
    vContext context = CreateAlgoContext(&IVVPAlgoRepository::GetVPViewProjMatrixAlgo, support, info, bounds,
                                         isSinglePass, modeFlag);
    // The algorithms for the view-projection matrix are tried first and these second. If the host
    // has neither, the identity context is used, the only one of the three that needs the number
    // of views.
    if (!context) {
        context = CreateAlgoContext(&IVVPAlgoRepository::GetVPMatrixAlgo, support, info, bounds, isSinglePass,
                                    modeFlag);
    }
    return context ? context : CreateIdentityContext(1, views, isSinglePass, modeFlag);
}
