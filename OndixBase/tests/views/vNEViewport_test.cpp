/*
 * Drives one viewport with a made-up support and checks what its frames execute, upload and
 * report. The fixture brings up the engine and a 20 x 10 colour buffer; a frame then prepares its
 * requests, has them executed and ends them, and the names of what ran come back as one text. The
 * viewport takes its views from the support, keeps an object of its own for them and follows
 * changes of the list once it is marked dirty. Tests of an environment variable set it first and
 * then create the engine anew.
 */
#include "views/vNEViewport.h"

#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/RurRawBuffer.h>
#include <Arbor/RurRawBufferManager.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNERenderEngine.h>

#include <algorithm>

#include "DrawnView.h"
#include "Reports.h"
#include "TestSupport.h"

namespace {

// A viewport with a buffer for a support of 20 x 10 pixels.
class vNEViewportTest : public testing::Test {
protected:
    // The viewport is built last, when the engine is initialised; being optional, it can wait
    // until then.
    vNEViewportTest() {
        vCapabilitiesManager::CreateInstance();
        vRasterizerManager::CreateInstance();
        vResourceManager::CreateInstance();
        vNERenderEngine::CreateInstance();
        vNERenderEngine::GetInstance()->Init();
        m_Viewport.emplace(false);
        m_Viewport->CreateColorBuffer(1, 20, 10, false);
    }
    // Members outlive this body, so the viewport is dropped by hand while the engine still exists.
    ~vNEViewportTest() override {
        m_Viewport.reset();
        vNERenderEngine::DestroyInstance();
    }

    // What a frame executes.
    std::string Draw(KelSupport& support) {
        m_Viewport->PrepareRenderRequest(support, 1, nullptr, 0);
        vRenderManager::ExecuteRequests(nullptr, nullptr);
        m_Viewport->EndRenderRequest(support);
        return GetExecutedRequests();
    }
    std::string Draw() { return Draw(m_Support); }

    TestSupport m_Support{20, 10};
    std::optional<vNEViewport> m_Viewport;
};

TEST_F(vNEViewportTest, KeepsItsOptions) {
    m_Viewport->SetOption(vNEViewport::eViewpointFlag, 5);
    EXPECT_EQ(m_Viewport->GetOption(vNEViewport::eViewpointFlag), 1u);
    EXPECT_EQ(m_Viewport->GetOption(vNEViewport::eMainForceMode), 2u);
    EXPECT_EQ(m_Viewport->GetOption(vNEViewport::eOtherForceMode), 1u);
    // 7 names no option: what is set is not kept, and reading it gives all bits set.
    m_Viewport->SetOption(7, 1);
    EXPECT_EQ(m_Viewport->GetOption(7), 0xFFFFFFFF);

    setenv("RurRasterizerForceMode", "1", 1);
    vNERenderEngine::DestroyInstance();
    vNERenderEngine::CreateInstance();
    vNERenderEngine::GetInstance()->Init();
    m_Viewport.emplace(false);
    // The environment outranks the caller: it says 1, so the 3 asked for here has no effect.
    m_Viewport->SetOption(vNEViewport::eMainForceMode, 3);
    EXPECT_EQ(m_Viewport->GetOption(vNEViewport::eMainForceMode), 1u);
}

TEST_F(vNEViewportTest, FollowsTheHostsList) {
    const DrawnView views[] = {DrawnView("a"), DrawnView("b"), DrawnView("c")};
    for (const int i : {0, 1, 2}) {
        m_Support.AddViewpoint(views[i]);
        // The priorities don't sort the views, since b with 5 is drawn before a with 0 further
        // down; they place the logo, which goes in front of c with 9.
        views[i]->m_Priority = std::array{0, 5, 9}[i];
    }
    const std::string background = "ClearQuad : Depth Stencil, ";
    const std::string logo = "PostEffect_DrawMap";
    EXPECT_EQ(Draw(), background + "a, b, c");
    const vNEViewpoint* const first = m_Viewport->FindViewpoint(views[0]);
    const vNEViewpoint* const last = m_Viewport->FindViewpoint(views[2]);
    ASSERT_NE(first, nullptr);

    m_Support.m_Host.m_WatermarkVisible[0] = true;
    m_Support.RemoveViewpoint(views[0]);
    m_Support.AddViewpoint(views[0], 1);
    // Neither the new order b, a, c nor the logo shows yet, because the viewport still works with
    // what it took over in the first frame.
    EXPECT_EQ(Draw(), background + "a, b, c") << "nobody told the viewport";
    m_Viewport->MarkViewpointsDirty();
    EXPECT_EQ(Draw(), background + "b, a, " + logo + ", c");
    EXPECT_EQ(m_Viewport->FindViewpoint(views[0]), first);
    EXPECT_EQ(m_Viewport->FindViewpoint(views[2]), last);

    // Without one above it the logo is drawn last.
    m_Support.RemoveViewpoint(views[2]);
    m_Viewport->MarkViewpointsDirty();
    EXPECT_EQ(Draw(), background + "b, a, " + logo);
    EXPECT_EQ(m_Viewport->FindViewpoint(views[2]), nullptr);
    m_Support.m_Host.m_WatermarkVisible[0] = false;

    // What isn't forced to a known mode isn't drawn.
    views[0]->SetMain3DViewpoint(1);
    // a is the main view now and obeys this option, while b obeys the other one: 4 drops a alone,
    // then 3 and 0 bring back a and drop b.
    m_Viewport->SetOption(vNEViewport::eMainForceMode, 4);
    EXPECT_EQ(Draw(), background + "b");
    m_Viewport->SetOption(vNEViewport::eMainForceMode, 3);
    m_Viewport->SetOption(vNEViewport::eOtherForceMode, 0);
    EXPECT_EQ(Draw(), background + "a");

    // Embedded supports only show the main dialog.
    m_Viewport->SetOption(vNEViewport::eOtherForceMode, 1);
    m_Support.m_Host.m_CIDSupportType = 2;
    // No view counts as the main dialog yet, so even the clearing of the background is left out.
    EXPECT_EQ(Draw(), "");
    views[1]->m_MainDialogViewpoint = true;
    m_Viewport->MarkViewpointsDirty();
    EXPECT_EQ(Draw(), "b");
}

TEST_F(vNEViewportTest, UploadsWhatTheHostChanged) {
    auto* const buffer = new l_RurRawBuffer(RurRawBuffer::eVertexData, std::vector<float>{1});
    RurRawBufferManager::GetInstance()->Push(RurRawBufferManager::eCreations, buffer);
    Draw();  // takes over what the host has queued
    m_Viewport->RequestRefresh();
    m_Viewport->PrepareRenderRequest(m_Support, 1, nullptr, 0);
    EXPECT_EQ(buffer->GetStorageID(), 0u) << "the culling thread is about to read the scene";
    vRenderManager::ExecuteRequests(nullptr, nullptr);
    m_Viewport->EndRenderRequest(m_Support);
    EXPECT_NE(buffer->GetStorageID(), 0u);
    buffer->Release();
    EXPECT_FALSE(WasReported("rawBufferManager"));
    RurRawBufferManager::SetAvailable(false);
    Draw();
    EXPECT_TRUE(WasReported("rawBufferManager"));
}

TEST_F(vNEViewportTest, TellsStatisticsOfItsViewpointsOnly) {
    const DrawnView view("a");
    m_Support.AddViewpoint(view);
    // The 7s tell entries that were left alone from those set to 0. Adding the view isn't enough:
    // the viewport knows it only after a frame.
    uint64_t sizes[6] = {7, 7, 7, 7, 7, 7};
    float fragmentation[2] = {7, 7};
    m_Viewport->GetMemoryStatistics(view, sizes, fragmentation);
    EXPECT_EQ(sizes[5], 7u);
    EXPECT_EQ(fragmentation[1], 7);
    Draw();
    m_Viewport->GetMemoryStatistics(view, sizes, fragmentation);
    EXPECT_EQ(sizes[5], 0u);
    EXPECT_EQ(fragmentation[1], 0);

    // There may be no shared buffers.
    setenv("RurDisableSharing", "1", 1);
    vNERenderEngine::DestroyInstance();
    vNERenderEngine::CreateInstance();
    vNERenderEngine::GetInstance()->Init();
    sizes[1] = 7;
    // The viewport still knows the view after the change of engine, so entry 1 is written, as 0.
    m_Viewport->GetMemoryStatistics(view, sizes, fragmentation);
    EXPECT_EQ(sizes[1], 0u);
}

TEST_F(vNEViewportTest, ChoosesTheBestFormatForAWindow) {
    const HWND window = CreateHostWindow({0, 0, 20, 10});
    using Format = vTextureFormat;
    // Reads the format back from the texture behind the colour target, so it tells what was
    // created and not just what was chosen.
    const auto choose = [&](std::vector<vBackBufferFormat> formats) {
        vRasterizerManager::GetInstance()->SetBackBufferFormats(std::move(formats));
        m_Viewport->CreateBackBuffer(m_Support, 1, window, 20, 10);
        const uint32_t texture =
            vPassResourceManager::GetColorTarget(m_Viewport->GetRenderBuffer()).m_Texture;
        return vGraphicsCore::GetTextureDesc(texture)->m_Format;
    };
    const auto make = [](uint32_t color, Format::Type texture) {
        return vBackBufferFormat{EColorFormat{color}, EColorSpace{}, texture, 0};
    };
    // Colour 4 beats the 1 before it and the 9 after it; with equal colours the greater texture
    // format wins, and an empty list still gives RGBA8.
    EXPECT_EQ(choose({make(1, Format::RGBA32F), make(4, Format::RGBA8_SRGB), make(9, Format::RGBA32F)}),
              Format::RGBA8_SRGB);
    EXPECT_EQ(choose({make(2, Format::RGBA8), make(2, Format::RGBA32F)}),
              std::max(Format::RGBA8, Format::RGBA32F));
    EXPECT_EQ(choose({}), Format::RGBA8);
}

}  // namespace
