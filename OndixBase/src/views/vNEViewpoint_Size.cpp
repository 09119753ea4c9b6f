/*
 * Works out where a viewpoint lies in its support and how many pixels are rendered for it.
 * _RefreshSize reads the place, marks cameras and pass system dirty when it differs from the last
 * one, and publishes the clipped rectangle to the render data. _RefreshResolution starts from that
 * published size, so it must run after _RefreshSize; it applies downscaling or DLSS and then
 * supersampling. For a 2D viewpoint the clipped corners are compared too, and a change there
 * dirties the cameras alone.
 */
#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"

namespace {

// The size at which DLSS wants a picture rendered, and the mode that the host chose for it.
void ApplyDLSS(const RurDownsamplingInfo& info, float& width, float& height) {
    enum EMode : uint32_t { eAutomatic = 1, eCustom = 6 };
    auto wantedWidth = static_cast<uint32_t>(width);
    auto wantedHeight = static_cast<uint32_t>(height);
    uint32_t mode = info.GetDLSSMode();
    if (mode == eAutomatic) {
        mode = RurDownsamplingInfo::ComputeDLSSAutoMode(wantedWidth, wantedHeight);
    }
    const vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    // Leaves width and height as the caller gave them, so a custom mode starts from the full
    // viewport size.
    if (mode == eCustom || capabilities == nullptr) {
        return;
    }
    constexpr std::array<uint32_t, 6> kPerformanceByMode = {1, 1, 2, 1, 0, 3};
    // Modes 0 to 5 index the table, for instance 2 gives 2 and 4 gives 0. A mode beyond it falls
    // back to 1.
    capabilities->GetDLSSResolution(mode < kPerformanceByMode.size() ? kPerformanceByMode[mode] : 1, 1,
                                    wantedWidth, wantedHeight);
    width = static_cast<float>(wantedWidth);
    height = static_cast<float>(wantedHeight);
}

}  // namespace

void vNEViewpoint::_RefreshSize(const KelSupport& support) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::_RefreshSize");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    const vPlace place = _ReadPlace(support);
    if (place != m_Place) {
        m_CamerasDirty = true;
        m_PassSystemDirty = true;
        m_Place = place;
    }
    _PublishPlace();
    _Refresh2DClipping(support);
}

vNEViewpoint::vPlace vNEViewpoint::_ReadPlace(const KelSupport& support) const {
    float x = 0;
    float y = 0;
    float width = 0;
    float height = 0;
    support.GetWidthAndHeight(width, height);
    vPlace place;
    place.m_Support = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
    // Without a sub-support, x and y stay 0 and the size stays that of the whole support, so later
    // code can treat both cases alike.
    if (support.GetLetter()->IsSubSupport()) {
        support.GetLetter()->GetSubSupportPositionAndSize(x, y, width, height);
    }
    place.m_SubSupport = {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(width),
                          static_cast<int32_t>(height)};
    place.m_Viewport = vNECameraViewInfo::ReadViewport(support, *m_HostViewpoint);
    return place;
}

void vNEViewpoint::_PublishPlace() {
    const vRect& viewport = m_Place.m_Viewport;
    const vRect& sub = m_Place.m_SubSupport;
    const auto clip = [](int64_t value, int32_t size) {
        // A negative size would put the upper bound under the lower one, for which std::clamp is
        // undefined.
        return static_cast<int32_t>(std::clamp<int64_t>(value, 0, std::max(size, 0)));
    };
    // Widened to 64 bits so that extreme positions cannot overflow. A viewport at x 50, 400 wide,
    // in a sub-support at x 100, 800 wide, spans -50 to 350 and is clipped to 0 to 350. With the
    // sub-support's offset added back, it is published as starting at 100 and 350 wide.
    const int64_t left = int64_t{viewport.m_X} - sub.m_X;
    const int64_t bottom = int64_t{viewport.m_Y} - sub.m_Y;
    m_ClippedViewport = {clip(left, sub.m_Width), clip(bottom, sub.m_Height),
                         clip(left + viewport.m_Width, sub.m_Width),
                         clip(bottom + viewport.m_Height, sub.m_Height)};

    const auto [x0, y0, x1, y1] = m_ClippedViewport;
    const auto toFloats = [](int32_t a, int32_t b) {
        return std::array{static_cast<float>(a), static_cast<float>(b)};
    };
    m_RenderData->m_ViewportSize = toFloats(x1 - x0, y1 - y0);
    m_RenderData->m_ViewportOrigin = toFloats(x0 + sub.m_X, y0 + sub.m_Y);
    m_RenderData->m_ViewpointSize = toFloats(viewport.m_Width, viewport.m_Height);
    m_RenderData->m_ViewpointOrigin = toFloats(viewport.m_X, viewport.m_Y);
}

void vNEViewpoint::_Refresh2DClipping(const KelSupport& support) {
    const auto* const viewpoint = KelSysDynamicCast<Kel2DViewpoint>(m_HostViewpoint);
    if (viewpoint == nullptr) {
        return;
    }
    std::array<KelMathPoint2D, 2> corners;
    const int state = viewpoint->GetClippedViewport(corners[0], corners[1]);
    if (state != Kel2DViewpoint::eEmpty) {
        float width = 0;
        float height = 0;
        support.GetWidthAndHeight(width, height);
        m_HostViewpoint->CreateViewport(width, height, support.GetMMInSupportUnit(), support.GetRatioWH());
    }
    // The first corners were read before CreateViewport; a tiled state needs them read again
    // afterwards. The state itself stays that of the first read.
    if (state == Kel2DViewpoint::eToBeTiled) {
        viewpoint->GetClippedViewport(corners[0], corners[1]);
    }
    if (state != m_2DClippingState || corners != m_2DClippedViewport) {
        m_CamerasDirty = true;
        m_2DClippingState = state;
        m_2DClippedViewport = corners;
    }
}

void vNEViewpoint::_RefreshResolution(const KelSupport& support) {
    auto [width, height] = m_RenderData->m_ViewportSize;
    if (!m_IsMain3D) {
        m_RenderResolution = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
        m_RenderData->m_RenderSize = m_RenderData->m_ViewportSize;
        return;
    }
    const l_KelSupport& letter = *support.GetLetter();
    const RurDownsamplingInfo info = letter.GetDownsamplingInfo();
    const bool isDLSSActive =
        info.m_Mode == RurDownsamplingInfo::eDLSS && _IsSupported(vCapabilitiesManager::eDLSSAlgorithm);
    // The exchange stores the new state and compares it with the former one, so the feature is
    // requested or given up once per change and not with every frame.
    if (isDLSSActive != std::exchange(m_DLSSActive, isDLSSActive)) {
        isDLSSActive ? vBackendManager::RequestFeature(s_DLSSFeature)
                     : vBackendManager::UnrequestFeature(s_DLSSFeature);
    }
    if (info.m_Mode >= 1 && info.m_Mode <= 3) {
        width *= info.m_ScaleFactor;
        height *= info.m_ScaleFactor;
    } else if (isDLSSActive) {
        ApplyDLSS(info, width, height);
        m_RenderData->m_DLSSMode = info.m_DLSSValue;
    }

    // Large prints are smoothed less: no target may have longer sides.
    constexpr float kLongestSide = 32768;
    float& scale = m_RenderData->m_RenderScale;
    scale = letter.GetCurrentQuality(!letter.IsDynamicMode()).GetSupersamplingScale();
    // A side of 10000 at scale 4 would become 40000, so the scale drops to 2 and the side to
    // 20000. As scale is a reference, the render data receive the lowered value.
    while (scale > 1 && std::max(width, height) * scale > kLongestSide) {
        scale /= 2;
    }
    width *= scale;
    height *= scale;

    const vSize resolution = {static_cast<int32_t>(std::round(width)),
                              static_cast<int32_t>(std::round(height))};
    // Compared in whole pixels: a change of scale that rounds to the same size leaves cameras and
    // passes alone.
    if (resolution != m_RenderResolution) {
        m_CamerasDirty = true;
        m_PassSystemDirty = true;
        m_RenderResolution = resolution;
    }
    m_RenderData->m_RenderSize = {static_cast<float>(resolution.m_Width),
                                  static_cast<float>(resolution.m_Height)};
}
