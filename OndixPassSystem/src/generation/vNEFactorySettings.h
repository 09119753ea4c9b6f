#pragma once
#include <Anvil/vTextureFormat.h>
#include <OndixBase/vNEPassSystemFactory.h>

#include <array>

// What a caller sets before a generation, and what the hardware decides once. Owned by the factory;
// generators only read it.
struct vNEFactorySettings {
    using vFactory = vNEPassSystemFactory;

    bool IsMobile() const { return m_Platform == vFactory::vPlatform::eMobile; }

    vFactory::vPlatform::EType m_Platform = vFactory::vPlatform::eDefault;
    vFactory::vWindow::EType m_WindowType = vFactory::vWindow::eDefault;
    std::array<bool, vFactory::vTechnique::eCount> m_TechniqueEnabled = {true, true, true, true,
                                                                         true, true, true};
    KelProjectionType m_ProjectionType = eKelProjectionConic;
    KelViewpoint::RurAAMode m_AAMode = KelViewpoint::eSupportFactor;
    bool m_DeferredDraw = true;
    bool m_DecalEnabled = false;
    vFactory::EDepths m_Depths = vFactory::EDepths::eCommon;
    bool m_HasEyeLayers = false;
    vFactory::RTXAlgoProperties m_RTXStatic;
    vFactory::RTXAlgoProperties m_RTXDynamic;
    IRurTexturePtr m_RaytracingOutput;  // what the host's ray tracer draws into

    // Rectangles are x0, y0, x1, y1.
    std::array<float, 4> m_Viewport{};                      // pixels
    std::array<float, 4> m_NormalizedViewport{0, 0, 1, 1};  // fractions of the target
    std::array<float, 2> m_ViewportSize{1920, 1080};        // pixels
    std::array<float, 2> m_RenderResolution{1920, 1080};    // pixels
    bool m_SubViewport = false;                             // the viewport isn't the whole target
    vTextureFormat::Type m_DepthFormat = vTextureFormat::D24_S8;
};
