#pragma once
#include <OndixBase/vNEPassSystemFactory.h>

#include <cstdint>

// How a viewport wants a host viewpoint to be rendered. Chosen once, when the viewpoint is created.
struct vNEViewpointDesc {
    // Who draws the scene: the host's culling alone, or the retained scene. The last one leaves out the main
    // render of the host's culling as well.
    enum EDirectMode : uint32_t { eNoDirectScene, eDirectScene, eDirectSceneOnly };

    uint32_t m_DirectMode = eNoDirectScene;
    uint32_t m_ViewportFlag = 0;  // the viewport's first option; only carried
    // 4 is for a 2D viewpoint with depth and 6 for the main dialog viewpoint, whatever the names of these
    // two types say.
    vNEPassSystemFactory::EType m_Kind = vNEPassSystemFactory::EType::eDefault3D;
    uint32_t m_HasAmbiance = 0;     // shows the environment; only a main 3D viewpoint does
    uint8_t m_LazyDirectScene = 0;  // the retained scene comes only after three refreshes
    uint8_t m_DeferredDraw = 1;     // takes part in the support's deferred drawing
};
