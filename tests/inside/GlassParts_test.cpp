/*
 * Compares pictures of boxes of coloured glass with colours computed by following lines of sight.
 * The constructor builds a scene from a seed, LookFromAnywhere places the eye and Draw renders.
 * For a pixel, FindLayers then lists the faces behind its middle and Blend lays their colours over
 * one another, while IsEven leaves out pixels near an edge, where one line can't stand for the
 * whole pixel. Scene and views share one random generator, so the order of its calls is part of
 * what a seed means: an added call changes what comes after it.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

namespace {

using Vector = std::array<double, 3>;

struct Block {
    Vector m_Low;
    Vector m_High;
    uint32_t m_Color;  // with the alpha
};

// A face that a line of sight goes through.
struct Layer {
    // A share of the way from the near end of the line, 0, to its far end, 1, and not a length.
    double m_Distance;
    bool m_IsFront;
    // Points into m_Blocks, which must not change while layers are in use.
    const Block* m_Block;
};

// A block that is cut at random: most pieces are of glass, some opaque, some left out, and at times a larger
// one of glass lies around them. Each pixel is compared with the faces that lie behind it.
class GlassPartsTest : public testing::TestWithParam<int> {
protected:
    static constexpr int kSide = 48;
    // Has to match the size of the picture, since FindLayers turns pixels into lines with it.
    static constexpr KelViewportRectangle kViewport = {0, 0, kSide, kSide};

    GlassPartsTest() : m_Random(GetParam()) {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        std::array<std::vector<double>, 3> cuts;
        for (std::vector<double>& axis : cuts) {
            // In sixteenths, the inner cuts lie in -2.5 to -0.25 and in 0.25 to 2.5. The four
            // values therefore rise, no piece is thinner than 0.5, and neighbours share exactly
            // the same number.
            axis = {-3, _Get(-40, -4) / 16.0, _Get(4, 40) / 16.0, 3};
        }
        for (size_t i = 0; i < 27; ++i) {
            // x runs fastest: i = 14 is x = 2, y = 1, z = 1.
            const size_t x = i % 3, y = i / 3 % 3, z = i / 9;
            // Two of three places are filled on average, and one of nine pieces is opaque.
            if (_Get(0, 2) != 0) {
                _Add({cuts[0][x], cuts[1][y], cuts[2][z]}, {cuts[0][x + 1], cuts[1][y + 1], cuts[2][z + 1]},
                     _Get(0, 8) == 0);
            }
        }
        if (_Get(0, 1) != 0) {
            // Reaches 0.5 beyond the pieces on each side, so that its faces never coincide with
            // theirs.
            _Add({-3.5, -3.5, -3.5}, {3.5, 3.5, 3.5}, false);
        }
        // Otherwise the parts would be added in the order of their places, with the large one
        // last, and a picture that depends on the order of adding could pass.
        std::ranges::shuffle(m_Blocks, m_Random);
        for (const Block& block : m_Blocks) {
            m_Root->AddChild(_MakePart(block).Get());
        }
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->AddRootRep(m_Root.Get());
    }

    void LookFromAnywhere() {
        // Three normal values give a direction that favours no side; evenly spread ones would
        // favour the corners of a cube.
        std::normal_distribution<> anywhere;
        Vector eye = {anywhere(m_Random), anywhere(m_Random), anywhere(m_Random)};
        const double length = std::hypot(eye[0], eye[1], eye[2]);
        // The corners are at most 3.5 * sqrt(3) = 6.1 away from the origin, so the eye stays
        // outside the glass.
        constexpr float kDistance = 20;
        m_Viewpoint->SetProjectionType(_Get(0, 1) * eKelProjectionConic);
        m_Viewpoint->SetFocusDistance(kDistance);
        m_Viewpoint->SetFieldAngle(14);
        m_Viewpoint->Set(
            {eye[0] / length * kDistance, eye[1] / length * kDistance, eye[2] / length * kDistance},
            {-eye[0] / length, -eye[1] / length, -eye[2] / length}, {0.3, 0.2, 0.9});
    }

    void Draw(bool isRetained, KelPixelImage& image) {
        // Declared before the support that gets its address, so that it is destroyed after it.
        KelColorMap colors;
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_ViewMode = eKelViewShading;
        model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &image, 0, isRetained ? Driver_RetainScene : 0));
        support->AddViewpoint(m_Viewpoint.Get());
        support->Draw();
    }

    // The nearest first. Where parts touch, one ends before the next begins.
    std::vector<Layer> FindLayers(double x, double y) const {
        // The viewpoint that draws also gives the line, from depth 0 to depth 1, so parallel and
        // conic sight need no separate cases here.
        const KelMathPoint from = m_Viewpoint->UnprojectFromPixels({x, y, 0}, kViewport);
        const KelMathPoint to = m_Viewpoint->UnprojectFromPixels({x, y, 1}, kViewport);
        const Vector start = {from.x, from.y, from.z};
        const Vector way = {to.x - from.x, to.y - from.y, to.z - from.z};
        std::vector<Layer> layers;
        for (const Block& block : m_Blocks) {
            // Along each axis the line is between two faces of the block for a span of its way,
            // and it is inside where all spans overlap: 0.2 to 0.6, 0.3 to 0.9 and 0.1 to 0.5
            // leave 0.3 to 0.5.
            double first = 0;
            double last = 1;
            for (size_t axis = 0; axis < 3; ++axis) {
                // Puts the two crossings in order, as the line may run against the axis. The
                // braces matter: minmax of a list returns values, while minmax of two arguments
                // would return references to temporaries.
                const auto [in, out] = std::minmax({(block.m_Low[axis] - start[axis]) / way[axis],
                                                    (block.m_High[axis] - start[axis]) / way[axis]});
                first = std::max(first, in);
                last = std::min(last, out);
            }
            // A line that only touches the block has equal ends and counts as a miss.
            if (first < last) {
                layers.push_back({first, true, &block});
                layers.push_back({last, false, &block});
            }
        }
        std::ranges::sort(layers, {},
                          [](const Layer& layer) { return std::pair(layer.m_Distance, layer.m_IsFront); });
        return layers;
    }

    static std::array<double, 3> Blend(const std::vector<Layer>& layers) {
        // Starts with black, the background that the picture must have. A block tints twice, at
        // its back and at its front: a red of 255 with an alpha of 128 gives 128, then 128 + 127 *
        // 128 / 255 = 192.
        std::array<double, 3> color = {};
        // Compares before it counts down, so an empty list ends the loop at once and leaves black.
        for (size_t i = layers.size(); i-- > 0;) {
            const uint32_t own = layers[i].m_Block->m_Color;
            for (size_t c = 0; c < 3; ++c) {
                color[c] += ((own >> (24 - 8 * c) & 255) - color[c]) * (own & 255) / 255;
            }
        }
        return color;
    }

    // Whether the same faces lie behind the whole pixel and a bit around it. Opaque ones are drawn as far
    // behind their place as they change in a pixel, for their edges to be seen.
    bool IsEven(int x, int y, const std::vector<Layer>& layers) const {
        const auto isSame = [](const Layer& a, const Layer& b) {
            return a.m_Block == b.m_Block && a.m_IsFront == b.m_IsFront;
        };
        const bool hasOpaque = std::ranges::any_of(
            layers, [](const Layer& layer) { return (layer.m_Block->m_Color & 255) == 255; });
        // From the middle, 0.6 goes just beyond the edge of the pixel at 0.5.
        const double reach = hasOpaque ? 2.5 : 0.6;
        for (const double dx : {-reach, reach}) {
            for (const double dy : {-reach, reach}) {
                // One block more or less, or another order, at one of the four corners is enough
                // to reject the pixel.
                if (!std::ranges::equal(layers, FindLayers(x + 0.5 + dx, y + 0.5 + dy), isSame)) {
                    return false;
                }
            }
        }
        return true;
    }

private:
    // Both ends are included.
    int _Get(int least, int greatest) { return std::uniform_int_distribution(least, greatest)(m_Random); }

    void _Add(const Vector& low, const Vector& high, bool isOpaque) {
        // Glass has 160 at most, so IsEven can tell the opaque ones by their 255.
        const auto alpha = static_cast<uint32_t>(isOpaque ? 255 : _Get(40, 160));
        m_Blocks.push_back({low, high, static_cast<uint32_t>(_Get(0, 0xFFFFFF)) << 8 | alpha});
    }

    KelReference<KelSurfacicRep> _MakePart(const Block& block) {
        auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        std::vector<float> corners;
        // Bits 0, 1 and 2 of i choose the upper side in x, y and z: corner 5 is (+, -, +). The
        // corners are relative to the middle of the block, where the matrix puts them.
        for (size_t i = 0; i < 8; ++i) {
            for (size_t axis = 0; axis < 3; ++axis) {
                const double half = (block.m_High[axis] - block.m_Low[axis]) / 2;
                corners.push_back(static_cast<float>((i >> axis & 1) != 0 ? half : -half));
            }
        }
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions, corners);
        part->m_Triangles = std::vector<uint16_t>{0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                                  2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
        RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*part);
        auto& look = hook.Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
        look.m_AttributesB = block.m_Color;
        // The corners lie evenly around the middle, so mirroring leaves the block in its place and
        // only turns the winding of its triangles. FindLayers needn't know of it.
        hook.SetMatrix({{_Get(0, 1) != 0 ? 1.0 : -1.0, 0, 0},  // some are mirrored
                        {0, 1, 0},
                        {0, 0, 1},
                        {(block.m_Low[0] + block.m_High[0]) / 2, (block.m_Low[1] + block.m_High[1]) / 2,
                         (block.m_Low[2] + block.m_High[2]) / 2}});
        return part;
    }

    std::mt19937 m_Random;
    std::vector<Block> m_Blocks;
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);

protected:
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

TEST_P(GlassPartsTest, AreSeenInTheirOrderFromAllSides) {
    int seen = 0;
    constexpr int kViews = 12;
    for (int view = 0; view < kViews; ++view) {
        LookFromAnywhere();
        KelPixelImage image(kSide, kSide, RGB_8BIT);
        Draw(view % 2 == 0, image);
        int wrong = 0;
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) {
                const std::vector<Layer> layers = FindLayers(x + 0.5, y + 0.5);
                if (layers.empty() || !IsEven(x, y, layers)) {
                    continue;
                }
                ++seen;
                const uint8_t* const pixel = image.GetPixels() + (y * kSide + x) * 3;
                // The blend isn't rounded, while the picture holds whole numbers, hence the
                // tolerance.
                wrong += !std::ranges::equal(Blend(layers), std::span(pixel, 3),
                                             [](double a, int b) { return std::fabs(a - b) < 4; });
            }
        }
        EXPECT_EQ(wrong, 0) << "view " << view;
    }
    // Keeps the test from passing by skipping nearly everything: more than 12 * 48 * 48 / 16 =
    // 1728 of 27648 pixels must have been compared.
    EXPECT_GT(seen, kViews * kSide * kSide / 16);
}

// The end is left out, so the seeds are 0 to 5.
INSTANTIATE_TEST_SUITE_P(Seeds, GlassPartsTest, testing::Range(0, 6));

}  // namespace
