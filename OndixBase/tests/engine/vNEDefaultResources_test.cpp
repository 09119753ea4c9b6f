/*
 * Checks a singleton that provides marker textures and default effects. It may be created before
 * its resources are available, and creating it again fills in the effects that were missing.
 * Textures are judged by their size and single texels, effects by comparing them with the declared
 * ones. The fixture destroys the instance after each test, so nothing loaded carries over.
 */
#include "engine/vNEDefaultResources.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/RurMaterialBuilder.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include "Reports.h"

namespace {

using Effect = vNEDefaultResources::Effect;

class DefaultResources : public testing::Test {
protected:
    ~DefaultResources() override { vNEDefaultResources::DestroyInstance(); }

    static vNEDefaultResources& Get() { return *vNEDefaultResources::GetInstance(); }
};

TEST_F(DefaultResources, MarkersHaveTheirTextures) {
    ASSERT_EQ(vNEDefaultResources::CreateInstance(), 0);
    // Reads the first of four bytes of a texel. In a texture 9 wide, texel (8, 8) starts at (8 * 9
    // + 8) * 4 = 320.
    const auto brightness = [](vTextureResource& texture, int x, int y) {
        return vGraphicsCore::GetTextureData(texture.GetHandle(), 0,
                                             0)[(y * texture.GetDesc().m_Width + x) * 4];
    };
    for (uint32_t type = 0; type < vNEDefaultResources::kMarkerCount; ++type) {
        float factor = 0;
        const ONK::vSmartPtr<vTextureResource> texture = Get().GetMarkerTexture(type, factor);
        // These three types have no texture and return a factor below 1 instead, such as
        // 0.11111111 for type 9. The others must leave the factor at 1 or more.
        const bool isSquare = type == 6 || type == 8 || type == 9;
        ASSERT_EQ(!texture, isSquare) << type;
        EXPECT_EQ(factor < 1, isSquare);
        if (texture) {
            const uint32_t size = type < 17 ? 9 : 15;
            EXPECT_EQ(texture->GetDesc().m_Width, size);
            EXPECT_EQ(texture->GetDesc().m_Height, size);
        }
    }

    // The arrow to the lower right ends in the corner of its texture.
    float factor = 0;
    const ONK::vSmartPtr<vTextureResource> arrow = Get().GetMarkerTexture(11, factor);
    EXPECT_EQ(brightness(*arrow, 8, 8), 255);
    EXPECT_EQ(brightness(*arrow, 0, 0), 48);
    // A type beyond the known markers gets the texture of type 0.
    EXPECT_EQ(Get().GetMarkerTexture(99, factor), Get().GetMarkerTexture(0, factor));
    Get().GetMarkerTexture(9, factor);
    EXPECT_EQ(factor, 0.11111111f);
}

TEST_F(DefaultResources, LoadsWhatWasMissingWhenItIsThere) {
    vNEDefaultResources::CreateInstance();
    EXPECT_EQ(Get().GetEffect(Effect::BaseShaded), nullptr);

    vResourceManager::CreateInstance();
    auto& resources = *vResourceManager::GetInstance();
    const struct {
        const char* m_Type;
        const char* m_Name;
        Effect m_Effect;
    } effects[] = {{"PZEFX_1", "BaseShaded", Effect::BaseShaded},
                   {"Effect", "volScissor", Effect::Scissor},
                   {"PZEFX_1", "TaviPBR", Effect::DefaultLook},
                   {"PZEFX_1", "RefPlane", Effect::ReferencePlane}};
    for (const auto& effect : effects) {
        resources.Declare(effect.m_Type, effect.m_Name, vEffect::CreateInstance());
    }
    KelRurBaseEnv::s_Settings.m_AmbianceMode3 = true;
    vNEDefaultResources::CreateInstance();
    for (const auto& effect : effects) {
        EXPECT_NE(Get().GetEffect(effect.m_Effect), nullptr);
        EXPECT_EQ(Get().GetEffect(effect.m_Effect), resources.Access(effect.m_Type, effect.m_Name));
    }
    // This effect was not declared, so its slot stays empty without keeping the others from
    // loading.
    EXPECT_EQ(Get().GetEffect(Effect::Text2D), nullptr);

    constexpr const char* revision = "HLX_LAST_REVISION = 558";
    // Two creations gave one report, because the second one kept the existing instance. Only after
    // a destruction does a creation report again.
    EXPECT_EQ(CountReports(revision), 1);
    vNEDefaultResources::DestroyInstance();
    vNEDefaultResources::CreateInstance();
    EXPECT_EQ(CountReports(revision), 2);
}

}  // namespace
