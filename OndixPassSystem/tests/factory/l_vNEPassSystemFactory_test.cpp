/*
 * Checks the factory's settings through its public calls: how a viewport is normalised, how
 * techniques are switched and named, and how hardware capabilities decide the platform and depth
 * format. Each test builds its own factory, but the capabilities manager is a shared instance.
 */
#include "factory/l_vNEPassSystemFactory.h"

#include <Anvil/vCapabilitiesManager.h>
#include <gtest/gtest.h>

using vTechnique = vNEPassSystemFactory::vTechnique;
using vRectangle = std::array<float, 4>;

TEST(l_vNEPassSystemFactoryTest, KeepsTheViewport) {
    l_vNEPassSystemFactory factory;
    // Held by reference, so each check sees the effect of the latest call.
    const vNEFactorySettings& settings = factory.GetSettings();
    factory.SetViewport(0, 0, 800, 600, 800, 600);
    EXPECT_FALSE(settings.m_SubViewport);
    factory.SetViewport(100, 0, 800, 600, 800, 600);
    EXPECT_TRUE(settings.m_SubViewport);
    // The rectangle holds edges, not a size: 100 / 800 gives 0.125 on the left, and 800 / 800
    // gives 1 on the right.
    EXPECT_EQ(settings.m_NormalizedViewport, (vRectangle{0.125f, 0, 1, 1}));
    // A total width of 0 can't be divided by, so the full rectangle is expected, while the
    // viewport size is still 800 - 100 = 700.
    factory.SetViewport(100, 0, 800, 600, 0, 600);
    EXPECT_FALSE(settings.m_SubViewport);
    EXPECT_EQ(settings.m_NormalizedViewport, (vRectangle{0, 0, 1, 1}));
    EXPECT_EQ(settings.m_ViewportSize, (std::array<float, 2>{700, 600}));
    EXPECT_EQ(settings.m_RenderResolution, settings.m_ViewportSize);
    factory.SetRenderResolution(1400, 1200);
    factory.SetViewport(0, 0, 800, 600, 800, 600);
    // Once set explicitly, the resolution no longer follows the viewport.
    EXPECT_EQ(settings.m_RenderResolution, (std::array<float, 2>{1400, 1200}));
}

TEST(l_vNEPassSystemFactoryTest, SwitchesTechniques) {
    l_vNEPassSystemFactory factory;
    const auto& enabled = factory.GetSettings().m_TechniqueEnabled;
    factory.ActivateTechnique(vTechnique::eAll, 0);
    // eCount is no technique, so this call must change nothing; any non-zero value, such as the 2
    // below, switches one on.
    factory.ActivateTechnique(vTechnique::eCount, 1);
    factory.ActivateTechnique(vTechnique::eSprite, 2);
    EXPECT_EQ(enabled, (std::array<bool, 7>{false, false, true}));
    EXPECT_STREQ(l_vNEPassSystemFactory::GetTechniqueName(6), "LargeAsmFinal");
    EXPECT_EQ(l_vNEPassSystemFactory::GetTechniqueName(7), nullptr);
    EXPECT_EQ(l_vNEPassSystemFactory::GetTechniqueName(-1), nullptr);
}

TEST(l_vNEPassSystemFactoryTest, AsksTheHardware) {
    vCapabilitiesManager::CreateInstance();
    vCapabilitiesManager* const capabilities = vCapabilitiesManager::GetInstance();
    // The capabilities are set before the factory is built, as it is const and gets no later call
    // to update it.
    capabilities->SetMaxOpenGLVersionSupported(1);
    capabilities->SetImageFormatSupported(vTextureFormat::D24_S8, std::nullopt);
    const l_vNEPassSystemFactory factory;
    EXPECT_EQ(factory.GetPlatform(), vNEPassSystemFactory::vPlatform::eMobile);
    EXPECT_EQ(factory.GetSettings().m_DepthFormat, vTextureFormat::D32F_S8);
}
