/*
 * Drives a viewpoint as the support's viewport does and checks which pass group it draws, which
 * passes it leaves out, at what size and shift it renders, and what it requests and releases. A
 * frame goes through Refresh, which takes in the settings, Draw, which queues a request,
 * ExecuteRequests, EndRenderRequest and SetSpritesUpToDate; the fixture's helpers keep that order.
 * Many decisions can be read after Refresh alone, from the render data or the host's sprite flag,
 * where 1 means that the picture is still current. Tests change the support's settings in place,
 * and the next Refresh picks them up.
 */
#include "views/vNEViewpoint.h"

#include <Anvil/vBackendManager.h>
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelRurSensorEmul.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVizBasePathElementRep.h>
#include <Arbor/RurGPGPUScheduler.h>
#include <Arbor/RurSGUniqueOccurrenceIDHandler.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vEffect.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vPasses.h>
#include <Kiln/vRenderManager.h>
#include <Kiln/vResourceManager.h>
#include <gtest/gtest.h>

#include <functional>

#include "cameras/vNEHaltonJitter.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using EKind = vNEPassSystemFactory::EType;
using vFrame = vFrameRecord::Request;

// The main view of a support of 200 x 100 pixels. The host supplies the passes: one in each group.
class vNEViewpointTest : public testing::Test {
protected:
    vNEViewpointTest() {
        vCapabilitiesManager::CreateInstance();
        vPass_GPGPU::Register();
        vRenderBuffer::Desc desc;
        desc.m_Width = 200;
        desc.m_Height = 100;
        vPassResourceManager::CreateRenderBuffer(desc, m_RenderBuffer);
        m_Host->SetMain3DViewpoint(1);
        SetPasses({"Default", "Static", "Dynamic", "Sprite", "GPGPU", "LargeAsmInit", "LargeAsmDraw"});
    }

    void SetPasses(const std::vector<std::string>& groups) {
        std::string text;
        for (const std::string& group : groups) {
            // Writes the groups as one JSON object: the first opens the brace, later ones start
            // with a comma. An empty list would give a lone closing brace, so at least one group
            // is needed.
            text += (text.empty() ? "{\"" : ",\"") + group + R"(":[{"Action":"GPGPU","Name":"p"}])";
        }
        m_Host->SetAlgo(KelViewpoint::eAlgoPass, (text + "}").c_str());
        m_Host->SetAlgo(KelViewpoint::eAlgoTextures, R"({"Resources":[],"PassSlots":[]})");
        m_Host->SetAlgo(KelViewpoint::eAlgoCameras, R"({"Cameras":[{"Type":"Viewpoint"}]})");
    }

    vNEViewpoint& Create(vNEViewpointDesc desc = {.m_Kind = EKind::eMain, .m_HasAmbiance = 1}) {
        m_Viewpoint = KelReference<vNEViewpoint>::Adopt(vNEViewpoint::Create(m_Support, m_Host.Get(), desc));
        return *m_Viewpoint;
    }
    vNEViewpointRenderData& GetData() { return *m_Viewpoint->GetRenderData(); }
    bool IsSkipped(vNEPassFilter::EType passes) {
        return GetData().IsPassSkipped(vNEPassFilter::GetFilter(passes));
    }

    // As the support's viewport drives it.
    void Refresh() {
        // The index goes up before it is used: after m_FrameIndex = 63 this refresh is frame 64,
        // which the jitter tests rely on.
        m_Viewpoint->Refresh(m_Support, m_RenderBuffer, nullptr, ++m_FrameIndex);
        // Marks the changes as consumed once the refresh has seen them. Done earlier, this would
        // hide them from that refresh; left out, later refreshes would go on taking an unchanged
        // frame for a changed one.
        for (const unsigned consumer :
             {l_KelSupport::eLights, l_KelSupport::eViewpoints, l_KelSupport::eScene}) {
            m_Letter.SetUpToDateFlag(consumer);
        }
    }
    const vFrame& DrawFrame() {
        Refresh();
        return DrawRefreshed();
    }
    // Draw only queues the request, so it is executed before the frame is ended and the sprites
    // are marked as current. The first request of the record is returned and must exist; tests
    // that expect none call the steps themselves.
    const vFrame& DrawRefreshed(bool showsEarlierScene = false) {
        m_Viewpoint->Draw(m_Support, 0, showsEarlierScene);
        vRenderManager::ExecuteRequests(nullptr, nullptr);
        m_Viewpoint->EndRenderRequest(m_Support);
        m_Viewpoint->SetSpritesUpToDate();
        return vRenderManager::GetFrameRecord().GetRequests().front();
    }

    KelReference<Kel3DViewpoint> m_Host = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelSupport m_Support{200, 100, nullptr};
    l_KelSupport& m_Letter = *m_Support.GetLetter();
    l_KelSupportSettings& m_Settings = m_Letter.m_Settings;
    uint32_t m_RenderBuffer = 0;
    uint32_t m_FrameIndex = 0;
    KelReference<vNEViewpoint> m_Viewpoint;
};

class CountingProgram : public RurComputeProgram {
public:
    void Prepare(void*, void*) override {}
    void BeginCompute(void*) override {}
    void Compute(void* data) override { ++*static_cast<int*>(data); }
};

}  // namespace

TEST_F(vNEViewpointTest, DrawsThePassesOfTheFramesStep) {
    using vSettings = l_KelSupportSettings;
    const auto setSprites = [](vSettings& settings) {
        settings.m_SpritesActivated = true;
        settings.m_StayReadyForSprite = 1;
    };
    const auto setDeferred = [](vSettings& settings) {
        settings.m_DeferredDrawRunning = settings.m_DrawingDeferredDraw = true;
        settings.m_DeferredStep = 1;
    };
    const auto setLargeAssembly = [](int composition, int step) {
        return [=](vSettings& settings) {
            settings.m_LargeAsmComposition = composition;
            settings.m_LargeAsmStep = step;
        };
    };
    // Deferred step 1 selects the static passes and step 2 the ordinary ones. With large-assembly
    // composition 1, steps 2, 3 and 5 lead to init, draw and Default, while step 4 finds no group;
    // composition 2 draws step 3 with Static.
    const struct {
        std::function<void(vSettings&)> m_Change;
        const char* m_Group;
    } cases[] = {
        {[](vSettings&) {}, "Default"},
        {[](vSettings& settings) { settings.m_DynamicMode = true; }, "Dynamic"},
        {setSprites, "Sprite"},
        {setDeferred, "Static"},
        {[=](vSettings& settings) { setDeferred(settings), settings.m_DynamicDeferredStep = true; },
         "Dynamic"},
        {[=](vSettings& settings) { setDeferred(settings), settings.m_DeferredStep = 2; }, "Default"},
        {setLargeAssembly(2, 3), "Static"},
        {setLargeAssembly(1, 2), "LargeAsmInit"},
        {setLargeAssembly(1, 3), "LargeAsmDraw"},
        {setLargeAssembly(1, 4), ""},  // there is no such group, and no other may take its place
        {setLargeAssembly(1, 5), "Default"},
    };
    Create();
    DrawFrame();
    // The first frame gives later ones a picture to build on. The cases then start from this copy,
    // so that the flags of one don't reach the next.
    const vSettings before = m_Settings;
    for (const auto& [change, group] : cases) {
        m_Settings = before;
        change(m_Settings);
        EXPECT_EQ(DrawFrame().m_GroupName, group) << &change - &cases[0].m_Change;
        EXPECT_EQ(GetData().m_IsDynamicStep, std::string_view(group) == "Dynamic");
    }

    // A step that has no passes of its own is drawn with the ordinary ones.
    SetPasses({"Default"});
    m_Settings = before;
    m_Settings.m_DynamicMode = true;
    EXPECT_EQ(DrawFrame().m_GroupName, "Default");
}

TEST_F(vNEViewpointTest, IsDrawnAnewWhenItStopsWhereAPictureAtRestIsAnother) {
    m_Settings.m_SpritesActivated = true;
    m_Settings.m_StayReadyForSprite = 1;
    Create();
    // The first letter picks the setting: occlusion and ray tracing are switched on for one round
    // each, and the last round has both off. With one of them on, the picture left by the moving
    // view isn't the one wanted at rest.
    for (const char* const difference : {"occlusion", "ray tracing", ""}) {
        m_Settings.m_StaticQuality.m_AOAllowed = *difference == 'o';
        m_Settings.m_RayTracing = *difference == 'r';
        m_Settings.m_DynamicMode = true;
        m_Letter.ClearUpToDateFlags();
        EXPECT_EQ(DrawFrame().m_GroupName, "Dynamic");
        m_Settings.m_DynamicMode = false;
        // Default draws the whole picture once, and the frame after it can go back to sprites.
        // Without a difference the dynamic picture will do, and sprites are drawn at once.
        EXPECT_EQ(DrawFrame().m_GroupName, *difference != '\0' ? "Default" : "Sprite") << difference;
        EXPECT_EQ(DrawFrame().m_GroupName, "Sprite");
    }
}

TEST_F(vNEViewpointTest, DrawsShadowMapsAnewUntilAFrameWithTheLastChangesIsSeen) {
    KelRurLightSourceManager lamps;
    const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    lamp->m_Shadow = true;
    lamps.AddLight(lamp.Get());
    m_Settings.m_StaticQuality.m_ShadowMapsAllowed = 1;
    Create({.m_DirectMode = vNEViewpointDesc::eDirectScene, .m_Kind = EKind::eMain, .m_HasAmbiance = 1});
    DrawFrame();
    // Ends with volatile frames queued, the state that the first two cases need. The ASSERT leaves
    // this lambda only, not the test.
    const auto recordFrame = [this] {
        m_Viewpoint->InvalidateVolatile();
        DrawFrame();
        ASSERT_TRUE(m_Viewpoint->HasQueuedVolatileFrames());
    };
    // Each ends with a refresh.
    const std::function<void()> misses[] = {
        [&] {
            recordFrame();
            m_Viewpoint->RefreshVolatileOnly();
            Refresh();
        },
        [&] {  // as for new passes
            recordFrame();
            Refresh();
            m_Viewpoint->RefreshVolatileOnly();
        },
        [&] {
            Refresh();
            DrawRefreshed(true);
            Refresh();
        },
    };
    for (const auto& miss : misses) {
        for (const bool hasNewShadows : {true, false}) {
            SCOPED_TRACE(testing::Message() << &miss - misses << hasNewShadows);
            m_Viewpoint->InvalidateScene(hasNewShadows);
            miss();
            DrawRefreshed();
            // True means skipped, so new shadows must give false here, once, and true in the frame
            // after. A scene change without new shadows leaves the finished maps alone.
            EXPECT_EQ(IsSkipped(vNEPassSwitches::eSceneShadows), !hasNewShadows);
            DrawFrame();
            EXPECT_TRUE(IsSkipped(vNEPassSwitches::eSceneShadows));
        }
    }
}

// A large assembly begins once a picture, and finished maps stay.
TEST_F(vNEViewpointTest, FiltersTheSkysLightOnceForALargeAssembly) {
    KelRurInfiniteEnvironment environment;
    KelRurProceduralIBLData sky;
    sky.m_DiffuseMapSize = sky.m_SpecularMapSize = 16;
    sky.m_DiffuseSampleCount = sky.m_SpecularSampleCount = 512;
    environment.m_Data->m_GlobalLighting.m_SkyLighting = sky;
    m_Settings.m_Environment = &environment;
    m_Settings.m_LargeAsmComposition = 1;
    m_Settings.m_LargeAsmStep = l_KelSupport::eLargeAsmInit;
    Create();
    // The step stays at eLargeAsmInit for both frames, so that step alone must not start the
    // filtering again: the first frame runs source, diffuse and specular, the second skips the
    // three.
    for (const bool isFinished : {false, true}) {
        DrawFrame();
        for (const auto passes :
             {vNEPassSwitches::eSkySource, vNEPassSwitches::eSkyDiffuse, vNEPassSwitches::eSkySpecular}) {
            EXPECT_EQ(IsSkipped(passes), isFinished);
        }
    }
}

TEST_F(vNEViewpointTest, GeneratesThePassesThatTheHostDoesNotGive) {
    vPass_Clear::Register();
    for (const int text : {0, 1, 2}) {
        m_Host->SetAlgo(text, "");
    }
    Create({.m_Kind = EKind::eBackground});
    const auto expectPasses = [&] {
        const vFrame& frame = DrawFrame();
        ASSERT_FALSE(frame.m_Passes.empty());
        EXPECT_EQ(frame.m_Passes[0].m_Action, "Clear");
        EXPECT_EQ(frame.m_Passes[0].m_Outcome, vFrameRecord::Outcome::Run);
    };
    expectPasses();
    DrawFrame();
    Refresh();
    EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 1);
    // The background's colour is part of the texts.
    m_Support.m_Settings.m_BackgroundColor.m_Red = 0.5f;
    Refresh();
    EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 0);
    expectPasses();
}

TEST_F(vNEViewpointTest, KeepsItsPictureForHighlightsFromTheFrameThatAsksForIt) {
    for (const int text : {0, 1, 2}) {
        m_Host->SetAlgo(text, "");
    }
    Create();
    DrawFrame();
    DrawFrame();
    Refresh();
    EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 1);
    // The picture was current a moment ago, but it was drawn without being kept. Asking for
    // highlights therefore costs one whole frame, although nothing in the scene has changed.
    m_Settings.m_StayReadyForSprite = 1;
    Refresh();
    EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 0) << "none is kept yet";
}

TEST_F(vNEViewpointTest, RunsTheHostsComputeJobs) {
    Create();
    DrawFrame();
    int runs = 0;
    CountingProgram program;
    RurGPGPUScheduler::GetInstance()->SubmitComputeJob(&program, &runs);
    RurGPGPUScheduler::GetInstance()->SubmitComputeJob(nullptr, &runs);
    DrawFrame();
    // Still 0, although the Default group holds a GPGPU pass as well: the jobs wait for a frame
    // with m_GPGPUOnlyDraw.
    EXPECT_EQ(runs, 0);
    m_Settings.m_GPGPUOnlyDraw = true;
    EXPECT_EQ(DrawFrame().m_GroupName, "GPGPU");
    EXPECT_EQ(runs, 1);
    // The scheduler outlives the test, while the submitted jobs point to the local program and
    // counter.
    RurGPGPUScheduler::GetInstance()->ClearComputeList();
}

// What makes a whole frame necessary marks the sprites as out of date, and with them the picture below.
TEST_F(vNEViewpointTest, DoesNothingAgainOnAnUnchangedFrame) {
    Create();
    DrawFrame();
    DrawFrame();
    const uint32_t frameIndex = GetData().m_HRTAOFrameIndex;
    Refresh();
    EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 1);
    EXPECT_FALSE(m_Viewpoint->IsPassSystemDirty());
    // This was a refresh without a draw: accumulation isn't restarted, and the frame counter stays
    // because it moves on with a drawn frame.
    EXPECT_TRUE(IsSkipped(vNEPassSwitches::eAccumulationStart));
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, frameIndex);

    const std::function<void()> changes[] = {
        [&] { m_Support.m_Settings.m_ViewMode = eKelViewHiddenLines; },
        [&] { m_Support.m_Settings.m_BackgroundColor.m_Red = 0.5f; },
        [&] { m_Support.m_Settings.m_GlobalAmbientLight[0] = 0.5f; },
        [&] { m_Support.m_Settings.m_ClippingPlanes.m_Count = 1; },
        [&] { m_Support.m_Settings.m_CullingPrecision = 1; },
        [&] { m_Support.m_Settings.m_DisplayLayerType = 1; },
        [&] {
            m_Support.m_Settings.m_ClippingPlanes.m_Points[0] = {0, 0, 1};
        },
        [&] { m_Host->SetAlgo(KelViewpoint::eAlgoPass, R"({"Default":[]})"); },
        [&] { m_Host->SetWorldScale(1, 1, 2); },
        [&] {
            m_Host->Set({0, 0, 9}, {0, 0, -1}, {0, 1, 0});
        },
        [&] { m_Host->SetGLViewport(0, 0, 100, 100); },
        [&] { m_Letter.ClearUpToDateFlags(); },
        [&] { m_Viewpoint->InvalidateAmbiance(); },
    };
    // The changes aren't undone and add up, so their order matters: entry 6 moves a clipping
    // plane's point after entry 3 has set the count to 1. Each one must put the sprites out of
    // date, and one drawn frame has to bring them back.
    for (const auto& change : changes) {
        change();
        Refresh();
        EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 0) << &change - changes;
        DrawFrame();
        Refresh();
        EXPECT_EQ(m_Host->GetSpriteUpToDateFlag(), 1) << &change - changes;
    }
}

TEST_F(vNEViewpointTest, CountsFramesSinceTheLastRestart) {
    Create();
    DrawFrame();
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, 0x10001u);
    DrawFrame();
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, 0x10002u);
    // The low 16 bits wrap without carrying into the high ones: 0xFFFF is followed by 0x0001, and
    // the upper 0xFFFF stays.
    GetData().m_HRTAOFrameIndex = 0xFFFFFFFF;
    DrawFrame();
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, 0xFFFF0001u);
    m_Settings.m_SpritesActivated = true;
    m_Settings.m_StayReadyForSprite = 1;
    // A frame that draws just the sprites isn't counted, so the index stands still.
    DrawFrame();
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, 0xFFFF0001u);
    m_Viewpoint->InvalidateScene();
    Refresh();
    EXPECT_FALSE(IsSkipped(vNEPassSwitches::eAccumulationStart));
    EXPECT_EQ(GetData().m_HRTAOFrameIndex, 0u);
}

TEST_F(vNEViewpointTest, DrawsToItsPartOfTheSupport) {
    using vFloats = std::array<float, 2>;
    Create();
    // Reaches out of the sub-support on two sides; a width of 0 is the support's.
    m_Settings.m_SubSupport = true;
    m_Settings.m_SubSupportRectangle = {50, 0, 100, 100};
    // With the width taken as 200, the viewport covers x 20 to 220 and y 60 to 140. Cut to the
    // sub-support's x 50 to 150 and y 0 to 100, this leaves 100 x 40 at (50, 60), and four times
    // that is 400 x 160. The viewpoint's own size stays 200 x 80.
    m_Host->SetGLViewport(20, 60, 0, 80);
    m_Settings.m_StaticQuality.m_SupersamplingMode = 2;
    Refresh();
    EXPECT_EQ(GetData().m_ViewpointSize, (vFloats{200, 80}));
    EXPECT_EQ(GetData().m_ViewportOrigin, (vFloats{50, 60}));
    EXPECT_EQ(GetData().m_ViewportSize, (vFloats{100, 40}));
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{400, 160}));
    EXPECT_EQ(GetData().m_RenderScale, 4);

    // Outside of it
    m_Host->SetGLViewport(0, 0, 40, 40);
    Refresh();
    // x 0 to 40 doesn't meet 50 to 150, so the width becomes 0 rather than negative, while the
    // height is still 40 x 4.
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{0, 160}));

    // So large that no target has four times the size
    m_Settings.m_SubSupportRectangle = {0, 0, 10000, 100};
    m_Host->SetGLViewport(0, 0, 10000, 40);
    Refresh();
    // Four times 10000 would be 40000, so the factor falls to 2 in both directions and the height
    // is 80, not 160.
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{20000, 80}));
}

TEST_F(vNEViewpointTest, RendersAtTheSizeThatDLSSAsksFor) {
    using vFloats = std::array<float, 2>;
    vCapabilitiesManager& capabilities = *vCapabilitiesManager::GetInstance();
    capabilities.SetDLSSResolution(0, 100, 50);
    m_Settings.m_Downsampling = {.m_Mode = RurDownsamplingInfo::eDLSS, .m_DLSSValue = 7, .m_DLSSMode = 4};
    Create();
    Refresh();
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{200, 100}));

    capabilities.SetAlgorithmSupported(vCapabilitiesManager::eDLSSAlgorithm, true);
    Refresh();
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{100, 50}));
    EXPECT_EQ(GetData().m_DLSSMode, 7u);
    EXPECT_EQ(vBackendManager::GetRequestCount(0), 1u);
    // Twice the size: 64 positions
    m_FrameIndex = 63;
    Refresh();
    // A scale of 200 / 100 = 2 gives 16 x 2 x 2 = 64 positions, so frame 64 is back at index 0,
    // with -0.5 on both axes. The last two values are the same shift for a range of 2 across the
    // render size: -0.5 x 2 / 100 = -0.01 and -0.5 x 2 / 50 = -0.02.
    EXPECT_EQ(GetData().m_Jitter, (std::array{-0.5, -0.5, -0.01, -0.02}));

    m_Settings.m_Downsampling.m_DLSSMode = 6;
    Refresh();
    EXPECT_EQ(GetData().m_RenderSize, (vFloats{200, 100}));
    m_Settings.m_Downsampling = {};
    Refresh();
    EXPECT_EQ(vBackendManager::GetRequestCount(0), 0u);
}

TEST_F(vNEViewpointTest, ShiftsPicturesOnlyForAnEffectThatPutsThemTogether) {
    vResourceManager::CreateInstance();
    m_Settings.m_StaticQuality.m_PostAntiAliasingMode = 2;
    Create();
    Refresh();
    // The mode alone isn't enough: until the PostEffect_TAA material is declared, nothing would
    // put the shifted pictures together, and the image would just tremble.
    EXPECT_EQ(GetData().m_Jitter, (std::array<double, 4>{}));
    const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance({});
    vResourceManager::GetInstance()->Declare("Material", "PostEffect_TAA",
                                             vMaterial::CreateInstance(effect.Get()));
    m_FrameIndex = 63;
    Refresh();
    EXPECT_EQ(GetData().m_Jitter, (std::array{-0.5, -0.5, -0.005, -0.01}));
}

TEST(vNEHaltonJitter, SpreadsTheSamples) {
    // The digits of the index are mirrored behind the point and 0.5 is taken off. 6 is 110 in base
    // 2, giving 0.011 = 0.25 + 0.125 = 0.375; 5 is 12 in base 3, giving 0.21 = 2/3 + 1/9.
    EXPECT_EQ(HaltonJitter(2, 0), -0.5);
    EXPECT_EQ(HaltonJitter(2, 1), 0);
    EXPECT_EQ(HaltonJitter(2, 6), 0.375 - 0.5);
    EXPECT_DOUBLE_EQ(HaltonJitter(3, 5), 2.0 / 3 + 1.0 / 9 - 0.5);
    EXPECT_EQ(GetDLSSJitterPeriod(1), 16u);
    // The period is 16 times the square of the scale: 16 x 1.5 x 1.5 = 36.
    EXPECT_EQ(GetDLSSJitterPeriod(1.5f), 36u);
    EXPECT_EQ(GetDLSSJitterPeriod(0), 0u);
}

TEST_F(vNEViewpointTest, RequestsRayTracingWhileAnAlgorithmNeedsIt) {
    vRasterizerManager::CreateInstance();
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eRayTracing, true);
    KelRurInfiniteEnvironment environment;
    environment.m_Data->m_GlobalLighting.m_SSAO.emplace();
    m_Settings.m_Environment = &environment;
    m_Settings.m_StaticQuality.m_AOMode = 2;
    Create();
    Refresh();
    EXPECT_EQ(vBackendManager::GetRequestCount(1), 0u);
    m_Settings.m_StaticQuality.m_AOAllowed = 1;
    Refresh();
    // The second refresh must not request again: the count stays at 1, so that giving it back once
    // brings it to 0.
    Refresh();
    EXPECT_EQ(vBackendManager::GetRequestCount(1), 1u);
    m_Settings.m_Environment = nullptr;
    Refresh();
    EXPECT_EQ(vBackendManager::GetRequestCount(1), 0u);
}

TEST_F(vNEViewpointTest, LeavesOutThePassesThatHaveNothingToDraw) {
    using namespace vNEPassSwitches;
    const auto rep = KelReference<Kel3DFinalRep>::Adopt(Kel3DFinalRep::CreateRep());
    Create();
    Refresh();
    for (const EType passes :
         {eHighlight, ePreHighlight, eOnTop, eFurtive, ePlainScene, eHiddenLines, eOutlines}) {
        EXPECT_TRUE(IsSkipped(passes)) << static_cast<uint32_t>(passes);
    }
    m_Host->GetMultiColorHighlightRepList().Append(rep.Get());
    m_Host->GetOnTopRepList().Append(rep.Get());
    m_Support.m_Settings.m_ViewMode = eKelViewByElement | eKelViewOutlines;
    Refresh();
    for (const EType passes : {eHighlight, eOnTop, eHiddenLines, eOutlines}) {
        EXPECT_FALSE(IsSkipped(passes)) << static_cast<uint32_t>(passes);
    }
    m_Settings.m_SubSupport = true;
    Refresh();
    EXPECT_FALSE(IsSkipped(eHighlight)) << "in a tile of the picture";

    // A retained scene knows what is in it.
    Create({.m_DirectMode = vNEViewpointDesc::eDirectScene, .m_Kind = EKind::eMain, .m_HasAmbiance = 1});
    Refresh();
    constexpr EType kOfClipping[] = {eCappedScene, eSectionProfiles, eClippingVolumes, eCurveClipping};
    for (const EType passes : kOfClipping) {
        EXPECT_TRUE(IsSkipped(passes)) << static_cast<uint32_t>(passes);
    }
    EXPECT_TRUE(IsSkipped(eZMap));
    EXPECT_FALSE(IsSkipped(ePlainScene));
    m_Support.m_Settings.m_ClippingPlaneMode = 1;
    m_Support.m_Settings.m_ClippingPlanes.m_Count = 1;
    Refresh();
    // The capped and the plain scene take turns: with one active plane the capped one is drawn in
    // place of the other.
    EXPECT_FALSE(IsSkipped(eCappedScene));
    EXPECT_TRUE(IsSkipped(ePlainScene));
    // But not while the host's culling draws it.
    m_Support.m_Settings.m_ClippingPlanes.m_Count = 0;
    // In this mode the retained scene no longer tells what will be drawn, so the clipping passes
    // must run even with a plane count of 0.
    m_Host->SetPLMViewMode(0);
    Refresh();
    for (const EType passes : kOfClipping) {
        EXPECT_FALSE(IsSkipped(passes)) << static_cast<uint32_t>(passes);
    }
}

TEST_F(vNEViewpointTest, FollowsAnEmulatedSensorFromFrameToFrame) {
    // Records the calls as letters. It lives on the stack, so Release only counts; the 1 at the
    // start is the test's own reference, and getting back to 1 means that the viewpoint has let
    // go.
    struct vSensor final : KelRurSensorEmul {
        void Initialize(uint32_t, uint32_t) override { m_Calls += 'i'; }
        void GetBase(uint32_t, double*, double*) override {}
        void Update() override { m_Calls += 'u'; }
        void GetLatest(uint32_t, double*, double*) override {}
        int AddRef() override { return ++m_References; }
        int Release() override { return --m_References; }
        std::string m_Calls;
        int m_References = 1;
    } sensor;
    m_Settings.m_SensorData = &sensor;
    Create();
    DrawFrame();
    DrawFrame();
    EXPECT_EQ(sensor.m_Calls, "iu");
    m_Settings.m_SensorMode = 2;
    DrawFrame();
    DrawFrame();
    EXPECT_EQ(sensor.m_Calls, "iuiu");
    m_Viewpoint->ReleaseGPUResources();
    EXPECT_EQ(sensor.m_References, 1);
    m_Viewpoint->RestoreGPUResources();
    DrawFrame();
    EXPECT_EQ(sensor.m_Calls, "iuiui");
    // Has to happen before the sensor goes out of scope, as the viewpoint belongs to the fixture
    // and lives longer.
    m_Settings.m_SensorData = nullptr;
    DrawFrame();
    EXPECT_EQ(sensor.m_References, 1);
}

TEST_F(vNEViewpointTest, GivesShadersBothEyesOfASinglePass) {
    vCapabilitiesManager::GetInstance()->SetAlgorithmSupported(vCapabilitiesManager::eSinglePassStereo, true);
    m_Host->SetAlgo(KelViewpoint::eAlgoCameras,
                    R"({"Cameras":[{"Type":"Viewpoint"},{"Type":"StereoLeft"},{"Type":"StereoRight"}]})");
    Create();
    DrawFrame();
    EXPECT_TRUE(GetData().m_SinglePassStereoBuffers.empty());
    m_Settings.m_SinglePassStereoRequest = 1;
    DrawFrame();
    EXPECT_EQ(GetData().m_SinglePassStereoBuffers.size(), 2u);
}

TEST_F(vNEViewpointTest, RebuildsThePathsOfHighlightedElements) {
    const auto element = KelReference<KelVizBasePathElementRep>::Adopt(new KelVizBasePathElementRep);
    element->GetPath().m_Valid = false;
    m_Host->GetPrehighlightRepList().Append(element.Get());
    Create();
    DrawFrame();
    EXPECT_FALSE(element->IsInvalidDraw());
    element->m_RebuildResult = E_FAIL;
    DrawFrame();
    EXPECT_TRUE(element->IsInvalidDraw());
}

TEST_F(vNEViewpointTest, TakesUniqueIdsFromTheCurrentManager) {
    RurSGUniqueOccurrenceIDHandler managers[2];
    m_Settings.m_GPUPicking = true;
    Create({.m_DirectMode = vNEViewpointDesc::eDirectScene, .m_Kind = EKind::eMain, .m_HasAmbiance = 1});
    for (const int current : {0, 1}) {
        m_Settings.m_UniqueOccurrenceIDManager = &managers[current];
        Refresh();
        // The viewpoint observes one manager at a time: the refresh that registers it with the new
        // one must also withdraw it from the old one.
        EXPECT_EQ(managers[current].GetObservers().size(), 1u);
        EXPECT_EQ(managers[1 - current].GetObservers().size(), 0u);
    }
    // The managers are locals and would be gone before the fixture's viewpoint, which is still
    // registered with the second one.
    m_Viewpoint = {};
}

TEST_F(vNEViewpointTest, LetsGoOfTheHostsViewpointWhenThatDies) {
    EXPECT_EQ(vNEViewpoint::Create(m_Support, nullptr, {}), nullptr);
    // Nobody can clean up the ids; all the rest is released even so.
    m_Settings.m_GPUPicking = true;
    Create();
    Refresh();
    // Leaves a request queued. Dropping m_Host then destroys the host's viewpoint, and the request
    // must go with it instead of being executed without its data.
    m_Viewpoint->Draw(m_Support, 0);
    m_Host = {};
    EXPECT_EQ(m_Viewpoint->GetRenderData(), nullptr);
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_TRUE(vRenderManager::GetFrameRecord().GetRequests().empty());

    // The viewport may still go through all of it.
    Refresh();
    m_Viewpoint->Draw(m_Support, 0);
    m_Viewpoint->EndRenderRequest(m_Support);
    m_Viewpoint->SetSpritesUpToDate();
    m_Viewpoint->InvalidateScene();
    m_Viewpoint->ReleaseGPUResources();
    m_Viewpoint->RestoreGPUResources();
}

TEST_F(vNEViewpointTest, DrawsAgainAfterAnEngineStop) {
    Create({.m_DirectMode = vNEViewpointDesc::eDirectScene, .m_Kind = EKind::eMain, .m_HasAmbiance = 1});
    DrawFrame();
    Refresh();
    m_Viewpoint->Draw(m_Support, 0);
    m_Viewpoint->ReleaseGPUResources();
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    EXPECT_TRUE(vRenderManager::GetFrameRecord().GetRequests().empty());
    m_Viewpoint->RestoreGPUResources();
    // Release also dropped the queued request; restoring marks the pass system dirty, so the next
    // frame sets it up again before drawing.
    EXPECT_TRUE(m_Viewpoint->IsPassSystemDirty());
    EXPECT_EQ(DrawFrame().m_GroupName, "Default");
}
