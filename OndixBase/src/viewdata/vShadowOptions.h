#pragma once
#include <Kiln/vLight.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <cstdint>
#include <vector>

// The shadows of a frame as shaders see them. Part of the rendering options.
struct vShadowOptions {
    struct vShadowLight {
        ONK::vSmartPtr<vLight> m_Light;
        uint32_t m_FirstLayer;
    };
    // Values of the support's shadow settings, handed on as they are.
    struct vSettings {
        std::array<uint32_t, 6> m_Words = {};
        std::array<std::array<uint32_t, 8>, 2> m_Blocks = {};
    };

    std::vector<vShadowLight> m_ShadowLights;
    std::vector<vShadowLight> m_GroundLights;       // that shade the ground alone
    ONK::vTMatrix44<double> m_ShadowReferenceView;  // of the main camera when the shadow maps were placed
    std::array<float, 2> m_ShadowBlur = {};
    // Used when there is just one layer, in place of a buffer of matrices.
    std::array<float, 2> m_SingleShadowRange = {};
    float m_SingleShadowLightValue = 0;
    vSettings m_ShadowSettings;
    uint8_t m_ShadowFlagA = 0;
    uint8_t m_ShadowFlagB = 0;
};
