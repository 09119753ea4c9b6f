/*
 * Runs recorded display lists through the sectioning render and checks the draws it pushes
 * together with the item data those draws refer to. The fixture owns one set of layers for
 * sections and one for volumes and hands both to the pass, so a test can read back what a push
 * wrote there. The pass's filters must be set before a push, because they decide what is taken.
 * The vertices carry an item and a slice, and the item is the position of a block of four floats
 * in the data.
 */
#include "render/vVolSectioningRender.h"

#include "VolatileFixture.h"
#include "environment/vNEClipMapLayers.h"

namespace {

using EType = vNEFilter::EType;

const Kel4x4Matrix kMove({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {10, 0, 0});

class vVolSectioningRenderTest : public VolatileFixture {
protected:
    vVolSectioningRenderTest() {
        m_Pass.m_RenderData.m_SectionProfileLayers = &m_Sections;
        m_Pass.m_RenderData.m_ClippingVolumeLayers = &m_Volumes;
        m_Viewpoint->SetGLViewport(0, 0, 200, 100);
    }
    // Empties the pass's list and the viewpoint's display list first, so the draws returned come
    // from this push alone. The layers are not cleared here.
    std::vector<PushedDraw> PushSections(const HostDisplayList& displayList) {
        m_Pass.m_List.Clear();
        m_Viewpoint->ResetFilledDisplayList();
        displayList.FillInto(*m_Viewpoint);
        vVolCameraViewpoints viewpoints;
        viewpoints.m_Main = KelReference<KelViewpoint>(m_Viewpoint.Get());
        vVolSectioningRender render(&m_Support, m_Pass.m_Runtime.Get());
        render.Push(&viewpoints, m_Pass.m_Context);
        return m_Pass.GetDraws();
    }
    // What the vertices name: item and slice.
    static std::vector<uint32_t> GetNames(const PushedDraw& draw) {
        return draw.GetValues<uint32_t>("_SBAttribUInt2");
    }
    // Binds layer 0 to a throwaway material and reads the buffer found under "data", the name the
    // layers were made with.
    std::vector<float> GetItems(const vNEClipMapLayers& layers) {
        const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(vEffect::CreateInstance());
        layers.BindLayer(material.Get(), 0);
        uint32_t buffer = 0;
        material->GetParameterBuffer("data", buffer);
        std::vector<float> items(vGraphicsCore::GetBufferSize(buffer) / sizeof(float));
        std::memcpy(items.data(), vGraphicsCore::GetBufferData(buffer), items.size() * sizeof(float));
        return items;
    }

    vNEClipMapLayers m_Sections{"texture", "data"};
    vNEClipMapLayers m_Volumes{"texture", "data"};
};

TEST_F(vVolSectioningRenderTest, EachPartOfASectionNamesItsRectangles) {
    l_KelRurClippingSectionsFilter filter;
    filter.m_Partitioning = {.m_Count = 2,
                             .m_Points = {0, 0, 200, 0, 0, 100, 1, 2, 3, 4, 5, 6},
                             .m_RectangleCounts = {3, 0},
                             .m_Values = {0.5f, 7},
                             .m_Rectangles = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}};
    l_KelRurClippingSectionsFilter broken = filter;
    // The counts ask for 3 + 1 = 4 rectangles but the 12 values hold only 3, so this filter must
    // add neither a draw nor items.
    broken.m_Partitioning.m_RectangleCounts = {3, 1};
    HostDisplayList displayList;
    displayList
        .Draw(eDLVolume,
              [&](KelDrawRender& render) {
                  render.PushMatrix(kMove);
                  render.DrawClippingSections(&filter);
                  render.DrawClippingSections(&broken);
                  render.PopMatrix(&render);
                  render.PopMatrix(&render);  // one too many
              })
        .Draw(eDLSkin, [&](KelDrawRender& render) {
            render.PushMatrix(kMove);
            render.DrawClippingSections(&filter);
            render.PopMatrix(&render);
        });
    EXPECT_TRUE(PushSections(displayList).empty()) << "the pass takes no sections";

    m_Pass.SetFilters({EType::SectionProfile});
    const auto draws = PushSections(displayList);
    ASSERT_EQ(draws.size(), 1u);
    // The viewport is 100 high and y is flipped: the point (1, 2) arrives as (1, 98).
    EXPECT_EQ(draws[0].GetFloats(), (std::vector<float>{0, 100, 200, 100, 0, 0, 1, 98, 3, 96, 5, 94}));
    // A part takes one block for its rectangle count and value, then one block for each rectangle.
    // The first part fills blocks 0 to 3, so the second, which has no rectangles, starts at 4.
    EXPECT_EQ(GetNames(draws[0]), (std::vector<uint32_t>{0, 0, 0, 0, 0, 0, 4, 0, 4, 0, 4, 0}));
    EXPECT_EQ(GetItems(m_Sections),
              (std::vector<float>{3, 0.5f, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 0, 7, 0, 0}));
    float matrix[16] = {};
    draws[0].m_Packet.m_Material->GetParameterMatrix("Matrix", matrix);
    // The y scale is 2 / 100, from 100 pixels of height to a clip range of 2.
    EXPECT_EQ(matrix[5], 0.02f);

    uint32_t slice = 1;
    ONK::vTMatrix44<double> placement;
    kMove.GetMatrix(placement.Data());
    EXPECT_EQ(m_Sections.Find(placement, reinterpret_cast<uintptr_t>(&filter), 200, 100, slice), 0);
}

TEST_F(vVolSectioningRenderTest, VolumesNameTheirPlanes) {
    const float planes[] = {1, 0, 0, -2, 0, 1, 0, 0, 0, 0, 1, 0};
    KelRurClipMapData data;
    data.m_Points = {{0, 0}, {1, 0}, {0, 1}};
    data.m_Volumes = {{planes, 1}, {planes + 4, 2}};
    // There is no point 3 and no volume 2, so only the first triangle remains. It gives the three
    // vertices of the second draw.
    data.m_Triangles = {{{0, 1, 2}, 1}, {{0, 1, 3}, 0}, {{0, 1, 2}, 2}};  // two lead nowhere
    KelRurClipMapComputer computer;
    computer.m_Data = &data;
    l_KelRurClippingVolumesFilter filter(1, l_KelRurClippingVolumesFilter::eClipMap), other(2, 1);
    filter.m_ClipMap = other.m_ClipMap = &computer;
    // Translates by 100 along x, the direction of the first plane's normal. The plane's offset
    // thus becomes -(2 + 10 + 100) = -112.
    const double view[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 100, 0, 0, 1};
    m_Pass.m_Camera->SetViewMatrix(view);

    m_Pass.SetFilters({EType::ClippingVolume});
    const auto draws = PushSections(HostDisplayList().Draw(eDLVolume, [&](KelDrawRender& render) {
        render.DrawClippingVolumes(&other);
        render.PushMatrix(kMove);
        render.DrawClippingVolumes(&filter);
    }));
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].m_Indices.size(), 6u);
    // Block 0 is zero. The first volume has its plane count in block 1 and its plane in block 2,
    // so the second volume, which the triangle names, starts at 3.
    EXPECT_EQ(GetNames(draws[1]), (std::vector<uint32_t>{3, 0, 3, 0, 3, 0}));
    // The first plane lies at 2, moved by 10 and seen from -100.
    EXPECT_EQ(GetItems(m_Volumes), (std::vector<float>{0, 0, 0, 0, 1, 1, 1, 1, 1, 0, 0, -112,  //
                                                       2, 2, 2, 2, 0, 1, 0, 0, 0, 0, 1, 0}));
}

}  // namespace
