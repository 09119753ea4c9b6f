/*
 * Reads the sizes, scales and stereo settings of a support and narrows the sides of a whole
 * picture to one part of it. Narrowing works in shares of the picture, so the sides can have any
 * unit, while both rectangles must use the same pixels and be set beforehand.
 */
#include "cameras/vNECameraViewInfo.h"

#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>

namespace {

// Narrows a range of the whole picture to the part's pixels.
void Narrow(double& first, double& last, int64_t begin, int64_t size, int64_t partBegin, int64_t partSize) {
    // Without a size there is no share to compute, so the range stays whole.
    if (size <= 0) {
        return;
    }
    const auto getShare = [&](int64_t pixel) {
        return static_cast<double>(std::clamp<int64_t>(pixel - begin, 0, size)) / static_cast<double>(size);
    };
    const double start = first;
    const double extent = last - first;
    // For a range from -1 to 1 over 100 pixels, a part that begins at 25 and is 50 wide gives -0.5
    // and 0.5.
    first = start + extent * getShare(partBegin);
    last = start + extent * getShare(partBegin + partSize);
}

}  // namespace

void vNECameraViewInfo::ReadSupport(const KelSupport& support) {
    m_MMPerUnit = support.GetMMInSupportUnit();
    m_RatioWH = support.GetRatioWH();
    m_SagPrecision = support.GetSagPrecision();
    support.GetStereoMode(&m_StereoMode, &m_StereoParameter);
    m_IsSubSupport = support.GetLetter()->IsSubSupport();
    m_InnerRatioWH = support.GetInnerRatioWH();
    m_InnerMMPerUnit = support.GetInnerMMInSupportUnit();
}

vNECameraViewInfo::vRect vNECameraViewInfo::ReadViewport(const KelSupport& support,
                                                         const KelViewpoint& viewpoint) {
    float width = 0;
    float height = 0;
    support.GetWidthAndHeight(width, height);
    vRect viewport;
    viewpoint.GetGLViewport(viewport.m_X, viewport.m_Y, viewport.m_Width, viewport.m_Height);
    // Width and height are replaced independently, so a viewport may leave just one of them at 0.
    if (viewport.m_Width == 0) {
        viewport.m_Width = static_cast<int32_t>(width);
    }
    if (viewport.m_Height == 0) {
        viewport.m_Height = static_cast<int32_t>(height);
    }
    return viewport;
}

void vNECameraViewInfo::NarrowToSubViewport(double& left, double& right, double& bottom, double& top) const {
    const vRect& whole = m_ViewportRect;
    const vRect& part = m_SubViewportRect;
    Narrow(left, right, whole.m_X, whole.m_Width, part.m_X, part.m_Width);
    Narrow(bottom, top, whole.m_Y, whole.m_Height, part.m_Y, part.m_Height);
}
