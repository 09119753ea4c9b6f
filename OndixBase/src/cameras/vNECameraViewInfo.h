#pragma once
#include <cstdint>

class KelSupport;
class KelViewpoint;

// Sizes, scales and stereo mode of the support that the cameras of a viewpoint draw to. Owned by the camera
// set, copied by pass-through contexts. Pixels, y up.
struct vNECameraViewInfo {
    struct vRect {
        bool operator==(const vRect&) const = default;

        int32_t m_X = 0;
        int32_t m_Y = 0;
        int32_t m_Width = 0;
        int32_t m_Height = 0;
    };
    struct vSize {
        bool operator==(const vSize&) const = default;

        int32_t m_Width = 0;
        int32_t m_Height = 0;
    };

    bool operator==(const vNECameraViewInfo&) const = default;

    // Where the support shows the viewpoint.
    static vRect ReadViewport(const KelSupport& support, const KelViewpoint& viewpoint);

    // Takes over all that the support itself knows: everything but the rectangles and sizes.
    void ReadSupport(const KelSupport& support);

    // Narrows the sides of a whole picture to the part that the support or sub-support shows.
    void NarrowToSubViewport(double& left, double& right, double& bottom, double& top) const;

    bool IsInnerEye() const { return m_Eye == 3 || m_Eye == 4; }

    vRect m_ViewportRect;
    vRect m_SubViewportRect;
    vSize m_SupportSize;
    vSize m_InnerSupportSize;  // 0 x 0 without a headset
    float m_MMPerUnit = 0;
    float m_RatioWH = 0;
    float m_SagPrecision = 0;
    int32_t m_StereoMode = 0;
    float m_StereoParameter = 0;
    uint8_t m_IsSubSupport = 0;
    uint32_t m_Eye = 0;  // of the camera being computed: 0 none, 1 left, 2 right, 3 inner left, 4 inner right
    float m_InnerMMPerUnit = 0;
    float m_InnerRatioWH = 0;
};
