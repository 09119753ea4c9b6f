/*
 * Replays recorded viewpoints through a pass and checks which elements are drawn, in which order
 * and from which viewpoint. Each viewpoint is filled with one callback per element type, which
 * notes its type in `m_Drawn` and the viewpoint's name in `m_Names` when it is replayed.
 * `GetDrawn` clears both records, sets the filters and pushes, so a test reads the effect of a
 * single push. Settings for layers and highlights persist within a test, which makes the order of
 * its steps matter. The last test follows compute primitives and their buffers instead.
 */
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurPrimitive.h>
#include <Bedrock/KelReports.h>

#include "VolatileFixture.h"

namespace {

using EType = vNEFilter::EType;
using Types = std::vector<uint32_t>;

class vVolRenderPushTest : public VolatileFixture {
protected:
    vVolRenderPushTest() {
        KelReports::SetEcho(false);
        for (const auto& [viewpoint, name] : {std::pair(&m_Viewpoints.m_Highlight, "highlight"),
                                              std::pair(&m_Viewpoints.m_PreHighlight, "pre-highlight"),
                                              std::pair(&m_Viewpoints.m_OnTop, "on top")}) {
            *viewpoint = KelReference<KelViewpoint>::Adopt(new Kel3DViewpoint);
            Fill(**viewpoint, name);
        }
        // The main slot refers to the fixture's own viewpoint, so tests that change `m_Viewpoint`
        // change what is pushed.
        m_Viewpoints.m_Main = KelReference<KelViewpoint>(m_Viewpoint.Get());
        Fill(*m_Viewpoint, "main");
    }
    // Every element type of the viewpoint has one draw, which tells that it was replayed.
    void Fill(KelViewpoint& viewpoint, const char* name) {
        HostDisplayList displayList;
        for (uint32_t type = 0; type < eDLElementTypeCount; ++type) {
            displayList.Draw(type, [this, type, name](KelDrawRender&) {
                m_Drawn.push_back(type);
                // A name is added only when it differs from the last one. Many draws in a row from
                // one viewpoint leave one entry, while a return to an earlier viewpoint would show
                // as another.
                if (m_Names.empty() || m_Names.back() != name) {
                    m_Names.push_back(name);
                }
            });
        }
        displayList.FillInto(viewpoint);
    }
    // The result refers to `m_Drawn`, so the next call overwrites it.
    const Types& GetDrawn(PushedPass::Filters filters, PushedPass::Filters required = {}) {
        m_Drawn.clear();
        m_Names.clear();
        m_Pass.SetFilters(filters, required);
        Push(m_Viewpoints);
        return m_Drawn;
    }

    vVolCameraViewpoints m_Viewpoints;
    Types m_Drawn;
    std::vector<std::string> m_Names;
};

TEST_F(vVolRenderPushTest, FiltersChooseTheElements) {
    const struct {
        std::vector<EType> m_Filters;
        Types m_Drawn;
    } cases[] = {
        {{EType::Opaque}, {3}},
        {{EType::Edge, EType::Skin}, {4, 9, 10}},
        {{EType::Transparent, EType::TransparentEdge, EType::Outline}, {6, 7, 11}},
        {{EType::Ground}, {}},
        {{EType::Furtive}, {48, 49}},
        {{EType::Edge, EType::HLPoliteFirst}, {9, 10, 10, 46}},
        // Without edges that show through, and dialogs.
        {{EType::Edge, EType::HLPoliteSecond},
         {3,  4,  5,  8,  6,  9,  7,  11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26,
          27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 42, 43, 44, 45, 47, 48, 49}},
    };
    for (const auto& test : cases) {
        // The filters are known only at run time here, so the mask is put together bit by bit
        // instead of through `GetDrawn`.
        m_Pass.SetFilters({});
        for (const EType filter : test.m_Filters) {
            m_Pass.m_List.m_FilterMask |= vNEFilter::GetFilter(filter).to_ullong();
        }
        m_Drawn.clear();
        Push(m_Viewpoints);
        // The order counts as well: in the last case 8 comes before 6 and 9 before 7, and with the
        // first polite filter 10 is drawn twice.
        EXPECT_EQ(m_Drawn, test.m_Drawn);
    }
    m_Support.m_Settings.m_DisplayLayerType = 2;
    // With this layer type the first element is 12, no longer the 3 that the opaque filter gave
    // above.
    EXPECT_EQ(GetDrawn({EType::Opaque, EType::Other}).front(), 12u);
    EXPECT_EQ(m_Drawn.size(), 34u);
}

TEST_F(vVolRenderPushTest, APartThatCastsNothingEndsWithItsPass) {
    GetDrawn({EType::Opaque}, {EType::ShadowsCaster});
    // This pass requires shadow casters, and these properties make the render skip what follows.
    // Element 3 is back in the next push, so the skip must not outlive its pass.
    GetRender().SetLightingProperties(0, 1);
    EXPECT_TRUE(GetRender().SkipsDraws());
    EXPECT_EQ(GetDrawn({EType::Opaque}), Types{3});
}

TEST_F(vVolRenderPushTest, TheHighlightsLookVariesTheMask) {
    // The settings add up from step to step: the halo stays on to the end, and the advanced polite
    // look is still on when the polite one joins it.
    KelRurHighlightRenderingData& highlight = m_Support.m_Host.m_HighlightRendering[0];
    KelRurHighlightRenderingData& preHighlight = m_Support.m_Host.m_HighlightRendering[1];
    // The bit of the highlight's own viewpoint belongs to its draw.
    const auto getMask = [&](PushedPass::Filters filters, PushedPass::Filters required = {}) {
        GetDrawn(filters, required);
        return GetRender().m_DrawListMask;
    };
    EXPECT_EQ(getMask({EType::Opaque, EType::Highlight, EType::Decal}), 0xFFFFC3FFu);
    highlight.m_HaloOn = 1;
    EXPECT_EQ(getMask({EType::Highlight}), 0xFFFF4BFFu);
    // With filters required, only bits 1, 9, 11 and 17 remain of an otherwise nearly full mask.
    EXPECT_EQ(getMask({EType::Skin}, {EType::Highlight, EType::ShadowsCaster}), 0x20A02u);
    highlight.m_AdvancedPoliteOn = preHighlight.m_AdvancedPoliteOn = 1;
    // Against the mask with just the halo, bit 12 is back: 0x4B becomes 0x5B in the second byte.
    EXPECT_EQ(getMask({EType::Highlight}), 0xFFFF5BFFu);
    EXPECT_EQ(getMask({EType::PreHighlight}), 0xFFFF797Fu);
    EXPECT_EQ(GetRender().GetFurtive(), 1);
    highlight.m_PoliteOn = 1;
    // The polite look wins over the advanced one: bits 11 and 12 go, 0x5B becomes 0x43, and the
    // furtive value returns to 0.
    EXPECT_EQ(getMask({EType::Highlight}), 0xFFFF43FFu);
    EXPECT_EQ(GetRender().GetFurtive(), 0);
}

TEST_F(vVolRenderPushTest, EachPassDrawsItsViewpoints) {
    // The highlight has a pass of its own only if the main viewpoint is the main 3D one and the
    // mode is 0. Otherwise it is drawn along with the main one, and its own pass has to stay
    // empty, or it would appear twice.
    const struct {
        int m_IsMain;
        uint32_t m_HighlightMode;
        std::vector<std::string> m_Main, m_Highlight;
    } cases[] = {
        {1, 0, {"main"}, {"highlight"}},
        {0, 0, {"main", "highlight"}, {}},
        {1, 1, {"main", "highlight"}, {}},
    };
    for (const auto& test : cases) {
        m_Viewpoint->SetMain3DViewpoint(test.m_IsMain);
        m_Support.m_Host.m_HighlightRendering[0].m_Mode = test.m_HighlightMode;
        GetDrawn({EType::Skin});
        EXPECT_EQ(m_Names, test.m_Main);
        GetDrawn({EType::Highlight});
        EXPECT_EQ(m_Names, test.m_Highlight);
        GetDrawn({EType::PreHighlight});
        EXPECT_EQ(m_Names, std::vector<std::string>{"pre-highlight"});
        // When both are asked for, the viewpoint on top wins over the highlight.
        GetDrawn({EType::OnTop, EType::Highlight});
        EXPECT_EQ(m_Names, std::vector<std::string>{"on top"});
    }
    m_Viewpoints = {};
    EXPECT_TRUE(GetDrawn({EType::Skin}).empty());
}

TEST_F(vVolRenderPushTest, AnInterruptedDrawLeavesOutTheDialogs) {
    m_Support.m_Settings.m_InterruptDraw = 1;
    m_Support.m_Settings.m_DisplayLayerType = 4;
    EXPECT_EQ(GetDrawn({EType::Other}), Types());
    m_Viewpoint->SetMain3DViewpoint(0);
    // Beside a viewpoint that isn't the main 3D one, the highlight would be drawn along and add
    // its own elements to the list.
    m_Viewpoints.m_Highlight = {};
    EXPECT_EQ(GetDrawn({EType::Other}), (Types{47, 46}));
}

TEST_F(vVolRenderPushTest, DrawingsHaveLayersOfTheirOwn) {
    const auto drawing = KelReference<KelViewpoint>::Adopt(new Kel2DViewpoint);
    Fill(*drawing, "drawing");
    m_Viewpoints = {};
    m_Viewpoints.m_Main = drawing;
    // Of the furtive types 48 and 49 that a 3D viewpoint draws, a drawing has just 49, and it
    // comes after 50 to 66.
    EXPECT_EQ(GetDrawn({EType::Opaque, EType::Other, EType::Furtive}),
              (Types{50, 51, 52, 53, 54, 55, 56, 57, 58, 59, 60, 61, 62, 63, 64, 65, 66, 49}));
}

TEST_F(vVolRenderPushTest, PrimitivesOfTheGPUGetTheirBuffersOnce) {
    const auto primitive = KelReference<RurGPGPUPrimitive>::Adopt(new RurGPGPUPrimitive);
    // `data` keeps the reference it was created with until the end, as the raw pointer is still
    // used in the checks. Those of `vertices` and `indices` can go as soon as the primitive has
    // both.
    auto* const data = new l_RurRawBuffer(RurRawBuffer::eVertexData, std::vector<float>{1, 2, 3});
    auto* const vertices = new RurVerticesDescription;
    vertices->Add({.m_Semantic = 7, .m_Data = KelReference<RurRawBuffer>(data)});
    vertices->Add({});
    auto* const indices = new RurIndicesDescription(data);
    primitive->SetVerticesDescription(vertices);
    primitive->AddIndicesDescription(indices);
    vertices->Release();
    indices->Release();
    primitive->m_Flags = RurGPGPUPrimitive::eCompute;

    m_Pass.SetFilters({EType::GPGPU});
    const size_t reports = KelReports::GetAll().size();
    for (size_t count = 1; count <= 2; ++count) {
        // The display list is new in each round but the primitive is the same, so its buffers can
        // be reused. The null primitive adds no task.
        Push(HostDisplayList().Compute(eDLVolume, primitive.Get()).Compute(eDLSkin, nullptr));
        EXPECT_EQ(m_Pass.m_Context.m_ComputeTasks.size(), count);
    }
    // The component is reported in the first round only, the null primitive in both: 1 + 2 = 3.
    // Buffers built again in the second round would make it 4.
    EXPECT_EQ(KelReports::GetAll().size(), reports + 3) << "a component without buffer, twice no primitive";
    ASSERT_EQ(primitive->GetVertexBuffers().size(), 1u);
    EXPECT_EQ(primitive->GetVertexBuffers()[0].m_VertexComponent, 7u);
    EXPECT_EQ(primitive->GetIndexBuffers(), std::vector{data->GetStorageID()});
    EXPECT_EQ(vGraphicsCore::GetBufferSize(data->GetStorageID()), 12u);
    data->Release();
}

}  // namespace
