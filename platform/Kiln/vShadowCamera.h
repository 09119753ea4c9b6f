#pragma once
#include <cstdint>

class vCamera;
class vLight;
class vRenderingOptions;

// Places the camera that draws one layer of a shadow map.
class vShadowCamera {
public:
    struct ShadowParameters {
        float m_Center[3] = {};  // sphere around the scene
        float m_Radius = 0;
        uint32_t m_CascadeCount = 1;
        uint32_t m_CascadeIndex = 0;
        uint32_t m_MapSize = 0;    // texels along one side
        uint32_t m_FaceIndex = 0;  // of the cube around a point light: +x, -x, +y, -y, +z, -z
    };

    struct ShadowCameraInfo {
        double m_Range[2] = {};  // distance of the near and the far plane
    };

    // An orthographic camera for directional lights, else a perspective one. It covers the scene's sphere or,
    // for one of several cascades, that part of the main camera's frustum. Everything between the light and
    // the covered part lies inside it too, since it may cast a shadow.
    static ShadowCameraInfo ComputeCamera(const vLight& light, const vCamera& main,
                                          vRenderingOptions& options, const ShadowParameters& parameters,
                                          vCamera& out);
};
