#pragma once
#include <Arbor/KelRurParameters.h>

#include <cstdint>
#include <vector>

#include "model/vNEPassSystemCamera.h"

// Where in the frame the generators are: which eye, which view, inside which special pass. Set for the time
// of some calls with a vNESavedValue, read by everything below them.
struct vNEFrameState {
    enum EEye : uint32_t { eMono, eLeft, eRight, eInnerLeft, eInnerRight };
    enum EViewportMode : uint32_t {
        eWholeTarget,
        eViewportBuffers,    // drawn into buffers of the viewport's size and copied at the end
        eViewportRectangle,  // every pass is limited to the viewport
    };
    struct vViewCamera {
        vNEPassSystemCamera::EType m_Type;
        int32_t m_Father;
    };

    // The update attribute of parameters that follow the picture's size. All views share the data sources of
    // a set with a name, but the inner displays of a headset have a size of their own.
    uint32_t GetSizeAttribute() const { return m_SwapchainID != 0 ? KelRurParameters::s_Constant : 0; }

    uint32_t m_Eye = eMono;
    int32_t m_View = -1;  // within _ForEachView, else -1
    // Of a single pass that draws several views; 0 outside. _SetMultiviewSliceCount changes it.
    uint32_t m_MultiviewSliceCount = 0;
    std::vector<vViewCamera> m_ViewCameras;  // of the views of a multiview frame buffer
    uint8_t m_SwapchainID = 0;               // 1 for the inner displays of a headset that has four

    uint32_t m_ViewportMode = eWholeTarget;
    bool m_IsTile = false;  // the support draws a part of a larger picture

    bool m_InMirror = false;                // the mirrored scene of the ground
    bool m_ZOnly = false;                   // depth prepass or ray-tracing G-buffer
    bool m_MultiColorCappingPass = false;   // first of the two opaque passes
    bool m_CurveClippingGenerated = false;  // once per group
};
