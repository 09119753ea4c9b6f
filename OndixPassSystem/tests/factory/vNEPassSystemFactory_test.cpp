/*
 * Checks the text buffers that vNEPassSystemFactory produces, both through the class and through
 * the VNEPS functions. Generate fills buffers for passes, textures, cameras and filters; the tests
 * compare these with exact JSON, or load them into the runtime of FrameTest, run them and read
 * back pixels. Other tests cover the state left after a generation, sharing between copies, and
 * odd arguments. Some of them need a vResourceManager, which they create themselves before any
 * texture resource.
 */
#include <OndixBase/vNEPassSystemFactory.h>

#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <PassText.h>
#include <TestSupport.h>

#include <memory>

#include "../../../platform/Kiln/tests/FrameTest.h"
#include "../model/PassSystemTestTools.h"
#include "factory/l_vNEPassSystemFactory.h"
#include "generation/vNEFrame.h"
#include "model/vNEPassSystemUpdater.h"

using EType = vNEPassSystemFactory::EType;
using vPlatform = vNEPassSystemFactory::vPlatform;

namespace {

// Compared character by character, so the blanks at the ends of some lines belong to the expected
// text; an editor that strips them breaks the tests. The clear colour has alpha 0 although the
// fixture sets 1.
constexpr const char* s_Background = R"({
 "Default": 
 [
  {
   "Action": "Clear",
   "ClearZ": 1,
   "StencilRef": 0,
   "Slice": 0,
   "Name": "ClearQuad : Depth Stencil",
   "GPUMask": 0,
   "ColorMode": "Linear",
   "DepthStencilTargets": ["BackBuffer"]
  },
  {
   "Action": "Clear",
   "ClearColor": [1, 0.2, 0, 0],
   "Slice": 0,
   "Name": "ClearQuad : Color",
   "GPUMask": 0,
   "ColorMode": "Linear",
   "RenderTargets": ["BackBuffer"]
  }
 ]
})";
// On mobile the technique is still written, but without passes.
constexpr const char* s_MobileBackground = R"({
 "Default": 
 [
 ]
})";
// The rectangle is in fractions of the viewport. At 1000 by 800 it starts at 0.75 and 0.85875,
// which leaves 250 by 113 pixels in the corner where both coordinates reach 1.
constexpr const char* s_Logo = R"({
 "Default": 
 [
  {
   "Action": "Render2DQuad",
   "Coordinates": [0.75, 0.85875, 1, 1],
   "CoordinatesCount": 1,
   "MaterialName": "PostEffect_DrawMap",
   "InstanceTechnique": "Alpha",
   "MaterialParameters": 
   [
    {"Name": "s_SourceTex","Type": "Texture","Value": "TextureFile"}
   ],
   "ShaderOptions": 
   [
    {"Name": "UseFragmentStage","Value": 1},
    {"Name": "UseVertexStage","Value": 1}
   ],
   "Name": "PostEffect_DrawMap",
   "GPUMask": 0,
   "ColorMode": "Linear",
   "DepthStencilTargetSlice": -1,
   "RenderTargets": ["BackBuffer"],
   "RenderTargetSlices": [0]
  }
 ]
})";
constexpr const char* s_NoTextures = R"({
 "Resources": 
 [
 ],
 "PassSlots": 
 [
 ]
})";
// The resource name must be the one that s_SourceTex refers to in the logo pass, or the pass would
// have no texture to draw.
constexpr const char* s_LogoTextures = R"({
 "Resources": 
 [
  {
   "Name": "TextureFile",
   "Type": "Texture",
   "File": "HLX_Logo.png",
   "GenerateMips": true,
   "Context": "Global"
  }
 ],
 "PassSlots": 
 [
 ]
})";
// The same for background and logo, on both platforms and at any of the sizes tried here.
constexpr const char* s_Cameras = R"({
 "Cameras": 
 [
  {
   "Type": "Viewpoint",
   "CullingIndex": -1,
   "LeftReplaceIndex": -1,
   "RightReplaceIndex": -1,
   "SwapchainID": 0
  }
 ]
})";

// Runs what the factory wrote, in a small window.
class vNEPassSystemFactoryTest : public FrameTest {
protected:
    // The logo's Render2DQuad action has to be registered before its passes can be run.
    vNEPassSystemFactoryTest() {
        vPass_Render2DQuad::Register();
        m_Support.m_Settings.m_BackgroundColor = {1, 0.2f, 0, 1};
    }

    TestSupport m_Support;
};

// A push without its pop during generation shows up here as a count or current value other than 0,
// or as a filter that is still required.
bool IsBalanced(const vNEFrame& frame) {
    return frame.m_FrameBuffers.m_Stack.GetFBOCount() == 0 && frame.m_Stacks._GetCurrentCamera() == 0 &&
           frame.m_Stacks._GetCurrentPassFilter() == 0 && frame.m_Stacks._GetCurrentColorMode() == 0 &&
           frame.m_Stacks.GetRequiredFilters().empty();
}

}  // namespace

TEST_F(vNEPassSystemFactoryTest, WritesBackgroundAndLogo) {
    const struct {
        EType m_Type;
        vPlatform::EType m_Platform;
        const char* m_Passes;
        const char* m_Textures;
    } cases[] = {{EType::eBackground, vPlatform::eDefault, s_Background, s_NoTextures},
                 {EType::eBackground, vPlatform::eMobile, s_MobileBackground, s_NoTextures},
                 {EType::eLogo, vPlatform::eDefault, s_Logo, s_LogoTextures},
                 {EType::eLogo, vPlatform::eMobile, s_Logo, s_LogoTextures}};
    // They lie in viewpoints of their own, outside of what the scene's quality decides.
    for (const int samples : {0, 4}) {
        // Two sample counts, two gamma settings and four cases make 16 generations, and the
        // expected text is the same for each of the four combinations.
        for (const uint32_t gamma : {0, 1}) {
            m_Support.m_Settings.m_AAFactor = samples;
            m_Support.UseEnvironment().m_GammaCorrection = gamma;
            for (const auto& expected : cases) {
                // A new factory for each case, so that no buffer can hold text from the case
                // before.
                vNEPassSystemFactory factory;
                factory.SetPlatform(expected.m_Platform);
                factory.SetViewport(0, 0, 1000, 800, 1000, 800);
                factory.Generate(m_Support, expected.m_Type, nullptr, nullptr, nullptr);
                EXPECT_STREQ(factory.GetPassBuffer(), expected.m_Passes);
                EXPECT_STREQ(factory.GetTexturesBuffer(), expected.m_Textures);
                EXPECT_STREQ(factory.GetCamerasBuffer(), s_Cameras);

                Update(factory.GetPassBuffer(), factory.GetTexturesBuffer());
                // The filters go into the same description as the passes, after Update and before
                // Run. If they can't be read, running makes no sense, hence the ASSERT.
                ASSERT_TRUE(vPassSystemDesc::ReadFiltersFromBuffer(m_Desc, factory.GetFiltersBuffer()));
                for (const vFrameRecord::Pass& pass : Run().m_Passes) {
                    EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Name;
                }
            }
        }
    }
    // The background colour {1, 0.2, 0} reads back as 255, 0.2 * 255 = 51 and 0. It comes from the
    // default platform's clear, since the mobile background has no passes, and it must survive the
    // logos drawn afterwards.
    EXPECT_EQ(Get("BackBuffer"), (Texel{255, 51, 0, 0}));
}

TEST_F(vNEPassSystemFactoryTest, TakesTheLogoThatFits) {
    // The large logo takes 250 by 113 pixels: 1 - 113 / 500 = 0.774. The small one takes 101 by
    // 31: 1 - 101 / 202 = 0.5 and 1 - 31 / 310 = 0.9. At 1000 by 310 the small one is chosen
    // although 113 rows would fit, so the choice asks for more than bare room. An empty viewport
    // gets the full rectangle instead of a division by zero.
    const struct {
        int m_Width, m_Height;
        const char* m_File;
        const char* m_Rectangle;
    } cases[] = {{1000, 500, "HLX_Logo.png", "0.75 0.774 1 1"},
                 {202, 800, "HLX_Logo_small.png", "0.5 0.96125 1 1"},
                 {1000, 310, "HLX_Logo_small.png", "0.899 0.9 1 1"},
                 {0, 0, "HLX_Logo_small.png", "0 0 1 1"}};
    for (const auto& expected : cases) {
        vNEPassSystemFactory factory;
        factory.SetViewport(0, 0, expected.m_Width, expected.m_Height, expected.m_Width, expected.m_Height);
        factory.Generate(m_Support, EType::eLogo, nullptr, nullptr, nullptr);
        const PassText frame(factory.GetPassBuffer());
        EXPECT_EQ(frame["Default"]["PostEffect_DrawMap"].m_Members["Coordinates"], expected.m_Rectangle);
        EXPECT_NE(std::string_view(factory.GetTexturesBuffer()).find(expected.m_File),
                  std::string_view::npos);
    }
}

TEST_F(vNEPassSystemFactoryTest, LeavesNothingBehind) {
    vResourceManager::CreateInstance();
    const ONK::vSmartPtr<vTextureResource> output = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 64, 32, 1, 1, false});
    vNEPassSystemUpdater updater;
    // This type is used because it gives access to the frame whose stacks are checked.
    l_vNEPassSystemFactory factory;
    factory.SetViewport(0, 0, 64, 32, 64, 32);
    // One factory goes through all types in turn, so anything left behind by one would reach the
    // next. Type 9 writes nothing, and its empty buffer also shows that the text of type 8 is
    // dropped.
    for (uint32_t type = 0; type <= 9; ++type) {
        factory.Generate(m_Support, EType(type), nullptr, &updater, output.Get());
        EXPECT_TRUE(IsBalanced(factory.GetFrame())) << type;
        EXPECT_EQ(*factory.GetPassBuffer() == '\0', type == 9);
    }

    // The output texture can't be declared, so the passes go without it.
    vResourceManager::DestroyInstance();
    // The smart pointer still holds the texture; only the manager is gone. Even on this path the
    // stacks must end up empty.
    factory.Generate(m_Support, EType::eLogo, nullptr, nullptr, output.Get());
    EXPECT_TRUE(IsBalanced(factory.GetFrame()));
    EXPECT_STREQ(factory.GetCamerasBuffer(), s_Cameras);
    EXPECT_EQ(PassText(factory.GetPassBuffer())["Default"].List(),
              "Render2DQuad PostEffect_DrawMap\nRender2DQuad PostEffect_DrawMap\n")
        << "one for each eye";
}

TEST_F(vNEPassSystemFactoryTest, DrawsIntoATexture) {
    vResourceManager::CreateInstance();
    const ONK::vSmartPtr<vTextureResource> output = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, kWidth, kHeight, 1, 1, false});
    vNEPassSystemFactory factory;
    factory.SetViewport(0, 0, kWidth, kHeight, kWidth, kHeight);
    // With an output texture the passes draw into OutputColorBuffer instead of BackBuffer.
    factory.Generate(m_Support, EType::eBackground, nullptr, nullptr, output.Get());
    Update(factory.GetPassBuffer(), factory.GetTexturesBuffer());
    Run();
    EXPECT_EQ(Get("OutputColorBuffer"), (Texel{255, 51, 0, 0}));
    // Equal handles prove that the runtime draws into the caller's texture and not into one it
    // made under the same name.
    EXPECT_EQ(m_Runtime->GetTexture("OutputColorBuffer"), output->GetHandle());
}

TEST_F(vNEPassSystemFactoryTest, ValuesOfAnUpdaterAreDataSources) {
    vNEPassSystemUpdater updater;
    vNEPassSystemFactory factory;
    // With an updater the values are left open as data sources to be filled in later, so the
    // logo's file is not declared as a resource either.
    factory.Generate(m_Support, EType::eLogo, nullptr, &updater, nullptr);
    EXPECT_NE(std::string_view(factory.GetPassBuffer()).find("DataSource"), std::string_view::npos);
    EXPECT_STREQ(factory.GetTexturesBuffer(), s_NoTextures);
}

TEST_F(vNEPassSystemFactoryTest, CopiesShareOneFactory) {
    vNEPassSystemFactory* const first = VNEPS_CreateFactory("Mobile", 1, 1, 1);
    // Copying and assigning share one state: the platform set through third decides what second
    // generates, and third can read the result.
    vNEPassSystemFactory* const second = new vNEPassSystemFactory(*first);
    vNEPassSystemFactory third;
    third = *first;
    EXPECT_EQ(third.GetPlatform(), vPlatform::eMobile);
    // Refused values return false and leave the platform to the accepted call below.
    EXPECT_FALSE(third.SetPlatform(vPlatform::EType(2)));
    EXPECT_FALSE(third.SetPlatform(vPlatform::eNone));
    EXPECT_TRUE(third.SetPlatform(vPlatform::eDefault));
    VNEPS_Generate(second, &m_Support, "Background", 10, 10);
    // The buffers must live as long as any copy does, so third stays readable after both others
    // are deleted. As second comes from a plain new, VNEPS_DeleteFactory has to release with a
    // matching delete.
    VNEPS_DeleteFactory(first);
    VNEPS_DeleteFactory(second);
    EXPECT_STREQ(third.GetPassBuffer(), s_Background);
}

TEST_F(vNEPassSystemFactoryTest, BearsWhatCallersHandIn) {
    uint64_t bytes = 1;
    uint32_t count = 1;
    // A null factory is accepted by each of these functions: there is no effect, a null pointer or
    // false.
    VNEPS_DeleteFactory(nullptr);
    VNEPS_Generate(nullptr, &m_Support, "Background", 10, 10);
    EXPECT_EQ(VNEPS_GetBufferPtr(nullptr, "Filters"), nullptr);
    EXPECT_FALSE(VNEPS_EvaluateGPUMemoryCost(nullptr, false, &bytes, &count));

    const std::unique_ptr<vNEPassSystemFactory, decltype(&VNEPS_DeleteFactory)> factory(
        VNEPS_CreateFactory(nullptr, 0, 1, 1), VNEPS_DeleteFactory);
    const auto get = [&](const char* name) { return VNEPS_GetBufferPtr(factory.get(), name); };
    // Before the first generation a known buffer is an empty string, while an unknown name gives
    // null. Names are case-sensitive.
    EXPECT_STREQ(get("Pass"), "");
    EXPECT_EQ(get("pass"), nullptr);
    EXPECT_EQ(get(nullptr), nullptr);
    // This compares addresses, not text: the filter buffer is the same one for different
    // factories.
    EXPECT_EQ(get("Filters"), vNEPassSystemFactory().GetFiltersBuffer());
    // No support, no type name or a type name in the wrong case: each leaves the pass buffer as it
    // was.
    VNEPS_Generate(factory.get(), nullptr, "Background", 10, 10);
    VNEPS_Generate(factory.get(), &m_Support, nullptr, 10, 10);
    VNEPS_Generate(factory.get(), &m_Support, "background", 10, 10);
    EXPECT_STREQ(get("Pass"), "");
    // A size of 0 by 0 still yields complete passes and cameras; only the memory cost below can't
    // be worked out from it.
    VNEPS_Generate(factory.get(), &m_Support, "Background", 0, 0);
    EXPECT_STREQ(get("Pass"), s_Background);
    EXPECT_STREQ(get("Cameras"), s_Cameras);

    EXPECT_FALSE(VNEPS_EvaluateGPUMemoryCost(factory.get(), false, &bytes, &count));
    vResourceManager::CreateInstance();
    EXPECT_FALSE(VNEPS_EvaluateGPUMemoryCost(factory.get(), false, nullptr, &count));
    EXPECT_FALSE(VNEPS_EvaluateGPUMemoryCost(factory.get(), false, &bytes, &count));  // nothing for no pixels
    // The starting value is still there, so failed calls don't touch the result.
    EXPECT_EQ(bytes, 1u);
    // 32768 * 16384 is 2^29 pixels; at 4 bytes each that makes 2^31 bytes, or 2 GiB, for one
    // buffer. Three targets with colour and depth make six buffers and 12 GiB, a sum that would
    // overflow 32 bits.
    VNEPS_Generate(factory.get(), &m_Support, "Background", 32768, 16384);
    EXPECT_TRUE(VNEPS_EvaluateGPUMemoryCost(factory.get(), false, &bytes, &count));
    // Colour and depth of the window and both eyes, 2 GiB each.
    EXPECT_EQ(bytes, uint64_t{12} << 30);
    EXPECT_EQ(count, 0u);
}

TEST(RTXAlgoPropertiesTest, ScreenSpaceReflectionsNeedNoOtherPasses) {
    using vProperties = vNEPassSystemFactory::RTXAlgoProperties;
    // The comparison is not memberwise: objects that differ only in one of the two screen space
    // flags count as equal, while ambient occlusion or specular shadows make them differ.
    const vProperties none;
    EXPECT_FALSE(none != (vProperties{.m_ScreenSpaceReflections = true}));
    EXPECT_FALSE(none != (vProperties{.m_TransparentScreenSpaceReflections = true}));
    EXPECT_TRUE(none != (vProperties{.m_AmbientOcclusion = true}));
    EXPECT_TRUE(none != (vProperties{.m_SpecularShadows = true}));
}
