#include "factory/vNEWindowFrame.h"

#include <Anvil/vBackendManager.h>
#include <PassText.h>
#include <TestSupport.h>

#include "../../../platform/Kiln/tests/FrameTest.h"
#include "../model/PassSystemTestTools.h"
#include "factory/l_vNEPassSystemFactory.h"
#include "factory/vNEFrame.h"

using EType = vNEPassSystemFactory::EType;

namespace {

/// Runs the frame of a small window.
class vNEWindowFrameTest : public FrameTest {
protected:
    vNEWindowFrameTest() {
        vPass_Render2DQuad::Register();
        vPass_RenderClipMapAndData::Register();
        vPass_RenderCurveClippingData::Register();
        vPass_MemoryBarrier::Register();
        vPass_Profiling::Register();
        vPass_DebugShadows::Register();
        vPass_TechViz::Register();
        m_Factory.SetViewport(0, 0, kWidth, kHeight, kWidth, kHeight);
        m_Factory.SetRenderResolution(kWidth, kHeight);
        m_Factory.SetWindowType(vNEPassSystemFactory::vWindow::eSlaveGraphicWindow);
        m_Support.m_Settings.m_BackgroundColor = {1, 0.2f, 0, 1};
        KelReports::Clear();
    }

    PassText Generate() {
        m_Factory.Generate(m_Support, EType::eMain, nullptr, nullptr, nullptr);
        const vNEFrame& frame = m_Factory.GetFrame();
        EXPECT_EQ(frame.m_FrameBuffers.m_Stack.GetFBOCount(), 0);
        EXPECT_EQ(frame.m_Stacks._GetCurrentCamera(), 0);
        EXPECT_EQ(frame.m_Stacks._GetCurrentColorMode(), 0u);
        return PassText(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
    }

    TestSupport m_Support;
    l_vNEPassSystemFactory m_Factory;
};

}  // namespace

TEST_F(vNEWindowFrameTest, RunsInTheRenderer) {
    l_KelSupportSettings& host = m_Support.m_Host;
    host.m_StaticQuality.m_PostAntiAliasingMode = 1;
    host.m_StaticQuality.m_MSAASampleCount = 4;
    host.m_TechvizEnabled = true;
    host.m_ShadowDebug = 1u << 24;
    host.m_StayReadyForSprite = 1;
    m_Support.UseEnvironment().m_Effects.m_ToneMapping = KelRurToneMappingReinhardData();

    const PassText frame = Generate();
    std::string groups;
    for (const PassText::Group& group : frame.m_Groups) {
        groups += group.m_Name + " ";
    }
    EXPECT_EQ(groups, "Static Dynamic Sprite GPGPU ");
    EXPECT_TRUE(TakeReports().empty());

    Update(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
    ASSERT_TRUE(vPassSystemDesc::ReadFiltersFromBuffer(m_Desc, m_Factory.GetFiltersBuffer()));
    vRenderRequest request = MakeRequest(2);
    for (uint32_t group = 0; group < 4; ++group) {
        request.m_PassIndex = group;
        for (const vFrameRecord::Pass& pass : Run(request).m_Passes) {
            EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Name;
        }
    }
}

TEST_F(vNEWindowFrameTest, BringsThePictureToTheWindow) {
    Generate();
    Update(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer());
    Run(MakeRequest(2));
    EXPECT_EQ(Get("BackBuffer"), (Texel{255, 51, 0, 255}));
}

TEST_F(vNEWindowFrameTest, DrawsSpritesOverTheSavedPicture) {
    const auto countCopies = [&] {
        int count = 0;
        for (const PassText::Pass& pass : Generate()["Sprite"].m_Passes) {
            count += pass.m_Members["Src"] == "SpriteColor" || pass.m_Members["Src"] == "SpriteZ";
        }
        return count;
    };
    EXPECT_EQ(countCopies(), 0);
    m_Support.m_Host.m_StayReadyForSprite = 1;
    EXPECT_EQ(countCopies(), 2);
}

TEST_F(vNEWindowFrameTest, DrawsAPartOfTheWindow) {
    m_Factory.SetViewport(4, 0, kWidth, kHeight, kWidth, kHeight);
    m_Factory.SetRenderResolution(4, kHeight);
    const PassText frame = Generate();
    const PassText::Group& group = frame["Static"];
    const PassText::Pass& last = group.m_Passes.at(group.m_Passes.size() - 2);
    EXPECT_EQ(last.m_Members["Src"], "ViewportColorBuffer");
    EXPECT_EQ(last.m_Members["Dst"], "BackBuffer");
}

TEST_F(vNEWindowFrameTest, SaysWhatItCannotGenerate) {
    const auto generate = [&](EType type) {
        m_Factory.Generate(m_Support, type, nullptr, nullptr, nullptr);
        EXPECT_EQ(TakeReports().size(), 1u);
        EXPECT_TRUE(PassText(m_Factory.GetPassBuffer(), m_Factory.GetTexturesBuffer()).m_Groups.empty());
    };
    generate(EType::eLargeAssembly);
    m_Support.m_Settings.m_StereoMode = 1;
    generate(EType::eMain);
}
