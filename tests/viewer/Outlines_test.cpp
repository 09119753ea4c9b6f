// The sides of round parts in line drawings.
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <Outlines.h>
#include <Shapes.h>
#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

namespace {

// The projection, and the pixels of a line.
class OutlinesTest : public testing::TestWithParam<std::pair<uint32_t, int>> {
protected:
    OutlinesTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        m_View->SetMain3DViewpoint(1);
        m_View->SetProjectionType(GetParam().first);
        m_View->SetFocusDistance(1000);
        // The width seen at the focus distance is 2 * 1000 * tan(0.572953 degrees) = 20 units.
        // With 40 columns, a unit spans two of them, and x = 0 lies between columns 19 and 20.
        m_View->SetFieldAngle(0.572953f);  // 20 units
        // The eye is 1000 units from the origin, which is also the focus distance. The plane of
        // the shafts' axes therefore has the same size in either projection, and one expected text
        // serves both.
        m_View->Set({0, -1000, 0}, {0, 1, 0}, {0, 0, 1});
        m_View->AddRootRep(m_Root.Get());
        m_View->AddRep(KelReference<Outlines>::Adopt(new Outlines(*m_View)).Get());
    }

    // A shaft of 4 x 4 units there.
    static void Add(KelRep& assembly, const Mesh& shaft, double x) {
        auto& look = RurSGOccurrenceHook::Of(*shaft).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        RurSGOccurrenceHook::Of(*shaft).SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, 0, -2}});
        assembly.AddChild(shaft.Get());
    }
    // What is seen at the heights of 1 and -1, of what lies below a section.
    std::pair<std::string, std::string> Look() const {
        const int scale = GetParam().second;
        KelSupport model(40 * scale, 12 * scale, nullptr);
        model.m_Settings.m_ViewMode = eKelViewHiddenLines | eKelViewEdges | eKelViewOutlines;
        model.m_Settings.m_BackgroundColor = {1, 1, 1, 1};
        model.m_Settings.m_PointToPixelScale = static_cast<float>(scale);
        model.m_Settings.m_ClippingPlanes.m_Count = 1;
        // The half space on the normal's side is kept, so z = -1 stays and z = 1 is cut off.
        model.m_Settings.m_ClippingPlanes.m_Normals[0] = {0, 0, -1};
        KelPixelImage picture(40 * scale, 12 * scale, RGB_8BIT);
        const auto support =
            KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
        support->AddViewpoint(m_View.Get());
        support->Draw();
        const auto getRow = [&](int row) {
            std::string text;
            for (int i = 0; i < 40 * scale; i += scale) {
                int sum = 0;
                for (int j = 0; j < scale; ++j) {
                    // Red alone is enough, as lines are black and the background is white. Scaled
                    // rows and columns are addressed in whole blocks: at scale 2, row 8 starts at
                    // pixel row 16 of 24.
                    sum += picture.GetPixels()[3 * (row * scale * 40 * scale + i + j)];
                }
                // A column counts as a line only if all its pixels are black, so at scale 2 a line
                // must be two pixels wide and fill the block. Anything between gives '?', which no
                // expected text contains.
                text += sum == 0 ? '|' : sum == 255 * scale ? '.' : '?';
            }
            return text;
        };
        // Rows count from the bottom. The middle is at 6 and a unit is two rows high, so row 8 is
        // z = 1 and row 4 is z = -1.
        return {getRow(8), getRow(4)};
    }

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_View = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

TEST_P(OutlinesTest, ShaftsHaveTheirSides) {
    Add(*m_Root, MakeCylinder(2, 4), -6);
    const Mesh strips = MakeCylinder(2, 4);
    for (uint32_t i = 0; i < strips->m_Triangles.GetCount(); i += 6) {  // a face with four corners
        const auto corner = [&](uint32_t j) { return static_cast<uint16_t>(strips->m_Triangles[i + j]); };
        // Six indices are two triangles that share corners 0 and 2, with the fourth corner last.
        // The strip 1, 2, 0, 5 yields (1, 2, 0) and, as every second triangle of a strip is
        // turned, (0, 2, 5), so both keep their orientation.
        strips->m_Strips.emplace_back(std::vector<uint16_t>{corner(1), corner(2), corner(0), corner(5)});
    }
    // Without its triangles, the mesh has its faces in the strips only.
    strips->m_Triangles = {};
    const auto mirrored = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    // The negative factor mirrors the shaft and so reverses the orientation of its faces. It also
    // moves the axis from -4 to 6 and makes the radius 3.
    RurSGOccurrenceHook::Of(*mirrored).SetMatrix({{-1.5, 0, 0}, {0, 1.5, 0}, {0, 0, 1.5}, {}});
    Add(*mirrored, strips, -4);
    m_Root->AddChild(mirrored.Get());
    // The first shaft's sides at -8 and -4 fall on the column borders 4 and 12, the second's at 3
    // and 9 on 26 and 38. The lines appear just outside of them, in columns 3, 12, 25 and 38.
    EXPECT_EQ(Look(),
              std::pair(std::string(40, '.'), std::string("...|........|............|............|.")));
}

INSTANTIATE_TEST_SUITE_P(Views, OutlinesTest,
                         testing::Values(std::pair(0u, 1), std::pair(uint32_t{eKelProjectionConic}, 1),
                                         std::pair(uint32_t{eKelProjectionConic}, 2)));

}  // namespace
