/*
 * Draws small scenes with the software device and compares the texels with pictures written as
 * text. A vertex's red value is what a texel stores, so a digit tells which draw won or how many
 * were added up. The fixture turns vertices and commands into a mesh, runs it with the states in
 * m_Draw on the target in m_Output, and TakeRows reads the result and clears it. Both members keep
 * their values from draw to draw, and depths outlive TakeRows, so the order of steps within a test
 * matters.
 */
#include <Anvil/vDrawChunk.h>
#include <Anvil/vDrawProgram.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vTextureOperations.h>
#include <gtest/gtest.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numbers>
#include <numeric>
#include <random>

namespace {

using Device = vSoftwareDevice;
using F = vTextureFormat;
using T = vGeometryTopology;
using Rasterizer = vRasterizerState;
using Float4 = vDrawProgram::Float4;
using Rows = std::vector<std::string>;

// A power of two, so borders and centres of texels are exact in clip space, where one texel is 2 /
// 8 = 0.25 wide.
constexpr uint32_t kSide = 8;
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Vertices come in clip space, with a colour.
struct Vertex {
    // The colour follows the position in memory, and DescribeMesh gives its place as the size of
    // one Float4.
    Float4 m_Position;
    // Red 1 gives the digit 1 and a point size of 1. The alpha has to be above 0, or the program
    // drops the texel.
    Float4 m_Color = {1, 1, 1, 1};
};

// Passes positions and colours through. Target 0 gets the colour, target 1 how fast red changes
// from texel to texel, and a few results come from the same inputs so that tests can reach them by
// vertex data alone.
class TestProgram : public vDrawProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Names = {"_SBPosition", "_SBColor"};
        return s_Names;
    }
    uint32_t GetVaryingCount(const void*) const override { return 4; }
    // Any constants at all switch the clip distance on; what they hold isn't read.
    uint32_t GetClipDistanceCount(const void* constants) const override { return constants != nullptr; }
    void RunVertex(const void*, const VertexInput& input, VertexOutput& output) const override {
        std::ranges::copy(input.m_Attributes[0], output.m_Position.begin());
        // A point is as wide as its red value, so one drawn in 2 covers 2 x 2 texels that each
        // show a 2.
        output.m_PointSize = input.m_Attributes[1][0];
        // The distance is x in clip space, which is negative in the left half.
        output.m_ClipDistances[0] = input.m_Attributes[0][0];
        std::copy_n(input.m_Attributes[1].begin(), 4, output.m_Varyings.begin());
    }
    uint32_t GetCoordinates(const void*) const override { return 0; }
    void RunTexels(const void*, Texels& texels) const override {
        std::copy_n(texels.m_Varyings.begin(), 4, texels.m_Colors[0].begin());
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            // The value one texel to the right minus the one here. GetCoordinates names varying 0,
            // which is why red can be compared.
            texels.m_Colors[1][0][i] = texels.m_CoordinatesRight[0][i] - texels.m_Varyings[0][i];
            // Lets a test leave out texels by an alpha of 0 or less.
            texels.m_IsDrawn[i] = texels.m_Varyings[3][i] > 0;
        }
        // A quarter in each channel is the factor that blending by the second colour works with.
        for (auto& channel : texels.m_SecondColor) {
            channel.fill(0.25f);
        }
    }
};

const TestProgram s_Program;

uint32_t MakeBuffer(const void* data, size_t size) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = size;
    desc.m_Data = data;
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateBuffer(nullptr, desc, handle));
    return handle;
}

// Makes a new vertex buffer on each call; callers change the returned description before it
// becomes a mesh.
vRstMesh::Desc DescribeMesh(T::Type topology, const std::vector<Vertex>& vertices) {
    vRstMesh::Desc desc;
    desc.m_Topology = topology;
    desc.m_VertexBufferCount = 1;
    desc.m_VertexBuffers[0] = {MakeBuffer(vertices.data(), vertices.size() * sizeof(Vertex)), 0,
                               sizeof(Vertex), 0};
    desc.m_Layout.m_Count = 2;
    desc.m_Layout.m_Attributes[0] = {"_SBPosition", 3, 0, 0};
    desc.m_Layout.m_Attributes[1] = {"_SBColor", 3, 0, sizeof(Float4)};
    return desc;
}

// Gets no data, so its texels begin as 0, which TakeRows shows as dots.
uint32_t MakeTexture(F::Type format, uint32_t width, uint32_t height, uint32_t layers = 1) {
    uint32_t handle = 0;
    EXPECT_TRUE(vGraphicsCore::CreateTexture(
        nullptr, {vTexture::Type2D, format, 71, width, height, layers, 1, false}, {}, handle));
    return handle;
}

// A small target whose texels can be read as text.
class vSoftwareDeviceTest : public testing::Test {
protected:
    vSoftwareDeviceTest() {
        // Floats aren't cut at 1, so texels that are drawn twice with adding show a 2 instead of
        // looking the same.
        m_Output.m_Colors = {{MakeTexture(F::R32F, kSide, kSide)}};
        m_Draw.m_Program = &s_Program;
        m_Draw.m_Rasterizer.m_Flags = Rasterizer::eSolidFill | Rasterizer::eFrontFace;
        m_Draw.m_Blend.m_Targets[0].m_WriteMask = 15;
    }

    // The pointer to the commands stays in m_Draw after the call. The overload below passes a
    // local list, so a test that runs m_Draw by itself has to set m_Commands first.
    void Draw(const vRstMesh::Desc& mesh, const vCommandList& commands) {
        vGraphicsCore::CreateMesh(nullptr, mesh, m_Draw.m_Mesh);
        m_Draw.m_Commands = &commands;
        Device::Run(m_Output, {m_Draw});
    }
    void Draw(T::Type topology, const std::vector<Vertex>& vertices) {
        vCommandList commands;
        commands.Append({{}, vDrawCommand{static_cast<uint32_t>(vertices.size()), 0}});
        Draw(DescribeMesh(topology, vertices), commands);
    }
    // The whole target, or less, at one depth.
    void DrawSquare(float red, float depth = 0, float side = 1) {
        // With side 0.5 the square covers texels 2 to 5 in both directions, with 0.25 texels 3 and
        // 4.
        const Float4 color = {red, 0, 0, 1};
        Draw(T::TriangleStrip, {{{-side, -side, depth, 1}, color},
                                {{side, -side, depth, 1}, color},
                                {{-side, side, depth, 1}, color},
                                {{side, side, depth, 1}, color}});
    }

    // Before such a square up to the middle
    void DrawSlope(float red) {
        // The depth rises by 1 over 8 texels in clip space. Stored depths run from 0 to 1 instead
        // of -1 to 1, so that is 1/16 for a texel, and the centre of column x has 0.25 + (x + 0.5)
        // / 16. At column 4's left border it meets a square of depth 0.
        const Float4 color = {red, 0, 0, 1};
        Draw(T::TriangleStrip, {{{-1, -1, -0.5f, 1}, color},
                                {{1, -1, 0.5f, 1}, color},
                                {{-1, 1, -0.5f, 1}, color},
                                {{1, 1, 0.5f, 1}, color}});
    }

    // Valid for a target in R32F that is kSide wide, as the row length and the texel size are
    // fixed here.
    float GetRed(uint32_t x, uint32_t y) const {
        const auto* texels = reinterpret_cast<const float*>(
            vGraphicsCore::GetTextureData(m_Output.m_Colors[0].m_Texture, 0, 0));
        return texels[y * kSide + x];
    }
    // Row 0 first: a digit for each texel, '.' for 0. What was read is cleared.
    Rows TakeRows() {
        Rows rows(kSide);
        for (uint32_t y = 0; y < kSide; ++y) {
            for (uint32_t x = 0; x < kSide; ++x) {
                // Rounds to the nearest whole number. The text is readable for 0 to 9; other
                // values become other characters.
                const auto value = static_cast<char>(std::lround(GetRed(x, y)));
                rows[y] += value == 0 ? '.' : static_cast<char>('0' + value);
            }
        }
        // Each picture then shows just what was drawn since the last one. The depth texture isn't
        // touched.
        vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {});
        return rows;
    }

    // Each call gives a new texture at the far depth and also sets the comparison back to nearer
    // or the same, which is number 4 in ComparesDepths. A test that wants another one sets it
    // after this call.
    void AddDepth(F::Type format) {
        m_Output.m_DepthStencil.m_Texture = MakeTexture(format, kSide, kSide);
        vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, uint8_t{0});
        m_Draw.m_DepthStencil.m_DepthTest = m_Draw.m_DepthStencil.m_DepthWrite = 1;
        m_Draw.m_DepthStencil.m_Comparison = 4;
    }

    // Colour and alpha get the same factors and operation. With 1 and 1 the draws add up, which
    // makes overlaps visible.
    void SetBlend(uint32_t source, uint32_t stored, uint32_t operation = 0) {
        vBlendState::Target& target = m_Draw.m_Blend.m_Targets[0];
        target.m_Blend = 1;
        target.m_SrcColor = target.m_SrcAlpha = source;
        target.m_DstColor = target.m_DstAlpha = stored;
        target.m_ColorOp = target.m_AlphaOp = operation;
    }

    Device::Output m_Output;
    Device::Draw m_Draw;
};

// In texels from the lower left corner of clip space, where row 0 begins.
Float4 At(float x, float y, float depth = 0) {
    // At(4, 4) is the middle of clip space, and At(8, 8) its upper corner. The depth is passed on
    // in clip space.
    return {x / kSide * 2 - 1, y / kSide * 2 - 1, depth, 1};
}

const Rows kFull(kSide, "11111111");
const Rows kEmpty(kSide, "........");

}  // namespace

// Sides through the centres of texels, in all directions.
TEST_F(vSoftwareDeviceTest, TrianglesShareTheirSidesWithoutGapsAndOverlaps) {
    // Adding makes an overlap a 2 and a gap a dot, so a full picture of 1s proves that each texel
    // belongs to one triangle.
    SetBlend(1, 1);
    // The centre of the fan is the centre of the texel in column 3 and row 4, and its sides run
    // along that row, that column and diagonals, where a centre lies exactly on a side.
    Draw(T::TriangleFan, {{At(3.5f, 4.5f)},
                          {At(0, 0)},
                          {At(3.5f, 0)},
                          {At(8, 0)},
                          {At(8, 4.5f)},
                          {At(8, 8)},
                          {At(3.5f, 8)},
                          {At(0, 8)},
                          {At(0, 4.5f)},
                          {At(0, 0)}});
    EXPECT_EQ(TakeRows(), kFull);
}

// Whoever keeps something derived from a texture can tell by the version that it is out of date,
// so drawing has to change it like an upload.
TEST_F(vSoftwareDeviceTest, DrawsGiveTheirTargetAnotherVersion) {
    const uint32_t target = m_Output.m_Colors[0].m_Texture;
    const uint64_t before = vGraphicsCore::GetTextureVersion(target);
    DrawSquare(1);
    EXPECT_NE(vGraphicsCore::GetTextureVersion(target), before);
}

TEST_F(vSoftwareDeviceTest, EveryTopologyIsDrawn) {
    m_Draw.m_Rasterizer.m_LineWidth = 1;
    const std::vector<Vertex> corners = {{At(1, 1)}, {At(5, 1)}, {At(5, 5)}, {At(1, 5)}};
    const std::vector<Vertex> strip = {{At(1, 1)}, {At(5, 1)}, {At(1, 5)}, {At(5, 5)}};
    const Rows square = {"........", ".1111...", ".1111...", ".1111...",
                         ".1111...", "........", "........", "........"};
    // A line draws the texel it begins in but not the one it ends in: from column 1 to 5 it covers
    // 1 to 4, and the one running back covers 5 to 2. A strip therefore draws each joint once, and
    // the loop also gets the corner that the strip leaves out.
    const struct {
        T::Type m_Topology;
        std::vector<Vertex> m_Vertices;
        Rows m_Rows;
    } cases[] = {
        {T::Points,
         corners,
         {"........", ".1...1..", "........", "........", "........", ".1...1..", "........", "........"}},
        {T::LineList,
         corners,
         {"........", ".1111...", "........", "........", "........", "..1111..", "........", "........"}},
        {T::LineStrip,
         corners,
         {"........", ".11111..", ".....1..", ".....1..", ".....1..", "..1111..", "........", "........"}},
        {T::LineLoop,
         corners,
         {"........", ".11111..", ".1...1..", ".1...1..", ".1...1..", ".11111..", "........", "........"}},
        {T::TriangleStrip, strip, square},
        {T::TriangleFan, corners, square},
        {T::TriangleList, {strip[0], strip[1], strip[2], strip[1], strip[3], strip[2]}, square},
        {T::QuadPatches, corners, kEmpty},
    };
    for (const auto& c : cases) {
        std::vector<Vertex> vertices = c.m_Vertices;
        // Points and lines come before the triangles in the enumeration. Moved by 1 / 8 in clip
        // space, half a texel, they begin and end in centres, while the triangles keep their
        // corners on borders.
        if (c.m_Topology < T::TriangleList) {
            for (Vertex& vertex : vertices) {  // to the centres of texels
                vertex.m_Position[0] += 1.0f / kSide;
                vertex.m_Position[1] += 1.0f / kSide;
            }
        }
        Draw(c.m_Topology, vertices);
        EXPECT_EQ(TakeRows(), c.m_Rows) << c.m_Topology;
    }
}

TEST_F(vSoftwareDeviceTest, LinesHaveWidthAndStipple) {
    // Three texels around y = 4.5 are rows 3 to 5.
    m_Draw.m_Rasterizer.m_LineWidth = 3;
    Draw(T::LineList, {{At(1, 4.5f)}, {At(7, 4.5f)}});
    EXPECT_EQ(TakeRows(), (Rows{"........", "........", "........", ".111111.", ".111111.", ".111111.",
                                "........", "........"}));
    m_Draw.m_Rasterizer.m_LineWidth = 1;
    // Each bit of the pattern lasts for 2 texels. The bits 1, 0, 1, 0 of 0x5 give two texels
    // drawn, two left out, two drawn and two left out.
    m_Draw.m_Rasterizer.m_StippleFactor = 2;
    m_Draw.m_Rasterizer.m_Flags |= Rasterizer::eLineStipple | 0x5;
    // The pattern goes on from line to line, however short, and begins anew elsewhere.
    std::vector<Vertex> list;
    for (float x = 0; x < 3.9f; x += 0.8f) {
        list.insert(list.end(), {{At(x, 0.5f)}, {At(x + 0.8f, 0.5f)}});
    }
    list.insert(list.end(), {{At(5, 0.5f)}, {At(8, 0.5f)}});
    Draw(T::LineList, list);
    // Five lines of 0.8 texels carry one pattern over columns 0 to 3. The last line doesn't begin
    // where they end, so columns 5 and 6 are drawn anew.
    EXPECT_EQ(TakeRows()[0], "11...11.");
    // From the middle of a texel, whose distance is rounded
    Draw(T::LineStrip, {{At(-31.5f, 0.5f)}, {At(17.5f, 0.5f)}});
    // Column 0 has its centre 32 texels from the start, which is 16 bits of 2 texels and so the
    // first bit again. A distance that came out slightly below 32 would still show the last bit.
    EXPECT_EQ(TakeRows()[0], "11..11..");
    Draw(T::LineStrip, {{At(0, 0.5f)}, {At(3, 0.5f)}, {At(8, 0.5f)}});
    EXPECT_EQ(TakeRows()[0], "11..11..");

    // The same after much else.
    Device::Draw other = m_Draw;
    vCommandList points;
    // The points lie in the middle of the picture and don't reach row 0. They come first in the
    // same run, and the strip's pattern must still be counted from its own start.
    points.Append({{}, vDrawCommand{511, 0}});
    other.m_Commands = &points;
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::Points, std::vector<Vertex>(511, {At(4, 4)})),
                              other.m_Mesh);
    vCommandList line;
    line.Append({{}, vDrawCommand{3, 0}});
    m_Draw.m_Commands = &line;
    Device::Run(m_Output, {other, m_Draw});
    EXPECT_EQ(TakeRows()[0], "11..11..");
}

// Of four texels each, in a picture that becomes smaller. Short lines lie where they are.
TEST_F(vSoftwareDeviceTest, LevelAndUprightLinesCoverWholePixels) {
    // Two texels in each direction make a pixel of the smaller picture, and line widths count such
    // pixels.
    m_Output.m_Samples = 2;
    // A line across the picture at 5.9 fills columns 4 and 5, a whole pixel, instead of 5 and 6.
    // The one from 1 to 7 is too short for that and stays at 5 and 6. Below one pixel the line
    // isn't moved either: half a pixel is a single texel.
    const struct {
        float m_Width;
        uint32_t m_Pattern;
        float m_Begin;
        float m_Place;
        std::string m_Along;
        std::string m_Across;
    } cases[] = {{1.4f, 0, 0, 5.9f, "11111111", "....11.."},
                 {1, 0, 1, 5.9f, ".111111.", ".....11."},
                 {2, 0, 0, 4.1f, "11111111", "..1111.."},
                 {1, 0x5, 0, 5.9f, "11..11..", "....11.."},
                 {0.5f, 0, 0, 5.9f, "11111111", ".....1.."}};
    for (const auto& c : cases) {
        m_Draw.m_Rasterizer.m_LineWidth = c.m_Width;
        m_Draw.m_Rasterizer.m_StippleFactor = 1;
        // Each pattern bit now lasts for one pixel, so the same 0x5 gives runs of two texels.
        m_Draw.m_Rasterizer.m_Flags = c.m_Pattern != 0 ? Rasterizer::eLineStipple | c.m_Pattern : 0;
        // Upright lines swap x and y, and the rows are read with swapped indices, so one
        // expectation serves both directions.
        for (const bool isUpright : {false, true}) {
            std::vector<Vertex> line = {{At(c.m_Begin, c.m_Place)}, {At(kSide - c.m_Begin, c.m_Place)}};
            for (Vertex& vertex : line) {
                auto& [x, y, z, w] = vertex.m_Position;
                isUpright ? std::swap(x, y) : void();
            }
            Draw(T::LineList, line);
            const Rows rows = TakeRows();
            for (size_t i = 0; i < kSide; ++i) {
                std::string row;
                for (size_t k = 0; k < kSide; ++k) {
                    row += isUpright ? rows[k][i] : rows[i][k];
                }
                EXPECT_EQ(row, c.m_Across[i] == '1' ? c.m_Along : kEmpty[i]) << c.m_Width << isUpright;
            }
        }
    }
    // Not yet a wide one, which is as wide in all directions
    m_Draw.m_Rasterizer.m_LineWidth = 2;
    m_Draw.m_Rasterizer.m_Flags = 0;
    Draw(T::LineList, {{At(-8, -8)}, {At(16, 16)}});
    // At two pixels the width is measured along the row, which gives 2 x 2 = 4 texels. A line of
    // constant width across its direction would take 4 x 1.41, nearly 6, as
    // WideLinesHaveCornersAndOneWidth expects for its line.
    EXPECT_EQ(std::ranges::count(TakeRows()[4], '1'), 4);
}

// However short they are, and in any direction; but a curve lies where it is.
TEST_F(vSoftwareDeviceTest, PartsOfALevelLineCoverWholePixels) {
    m_Output.m_Samples = 2;
    // One with 16 times as many parts, too
    for (const auto& [isCurve, share] : {std::pair(false, 1), {true, 1}, {false, 16}, {true, 16}}) {
        std::vector<Vertex> strip;
        std::vector<Vertex> pairs;
        // The parts are 1.27 texels long, or a sixteenth of that. The strip runs from about -9 to
        // 17 and so leaves the picture on both sides.
        for (int i = -10 * share; i <= 10 * share; ++i) {
            const float way = static_cast<float>(i) / static_cast<float>(share);
            // The curve bends where it has left the picture, beyond 6 steps from the middle.
            // Inside, both strips have the same height, so the parts in view alone can't tell them
            // apart.
            const float bend = isCurve ? std::max(std::abs(way) - 6, 0.0f) : 0;
            strip.push_back({At(4 + 1.27f * way, 5.9f - 0.1f * bend)});
            if (strip.size() > 1) {
                pairs.insert(pairs.end(), {strip[strip.size() - 2], strip.back()});
            }
            // Turns some of the pairs around, so that neighbours in the list no longer run the
            // same way.
            if (i % 3 == 0 && !pairs.empty()) {
                std::reverse(pairs.end() - 2, pairs.end());
            }
        }
        Rows rows = kEmpty;
        // The straight line moves to rows 4 and 5, a whole pixel, while the curve keeps rows 5 and
        // 6 around 5.9.
        rows[isCurve ? 6 : 4] = rows[5] = kFull[0];
        // The strip is added up, so a texel drawn by two of its parts would show a 2. The pairs
        // are drawn without blending, which compares just what they cover.
        SetBlend(1, 1);
        Draw(T::LineStrip, strip);
        EXPECT_EQ(TakeRows(), rows);
        m_Draw.m_Blend.m_Targets[0].m_Blend = 0;
        Draw(T::LineList, pairs);
        EXPECT_EQ(TakeRows(), rows);
    }
    // Whichever part is drawn first, here of a curve with a longer one
    std::vector<Vertex> curve;
    for (const float x : {-6.0f, -4.0f, -2.0f, 10.0f, 12.0f, 14.0f}) {
        const Vertex next = {At(x, std::abs(x - 4) > 8 ? 5.7f : 5.9f)};
        // Inner points go in twice, as the end of one pair and the start of the next. Without the
        // last copy five pairs remain, and the long one from -2 to 10 crosses the whole picture by
        // itself.
        curve.insert(curve.end(), curve.empty() ? 1 : 2, next);
    }
    curve.pop_back();
    Rows rows = kEmpty;
    rows[5] = rows[6] = kFull[0];
    for (size_t i = 0; i < curve.size(); i += 2) {
        Draw(T::LineList, curve);
        EXPECT_EQ(TakeRows(), rows) << i;
        // Moves the first pair to the end, so each of the five is drawn first once.
        std::ranges::rotate(curve, curve.begin() + 2);
    }
}

TEST_F(vSoftwareDeviceTest, BlendedLinesThatMeetHaveNoPixelInCommon) {
    m_Output.m_Samples = 2;
    // The corner belongs to both lines, and a 2 there would show that both had drawn it.
    SetBlend(1, 1);
    const Rows corner = {"........", "........", "1111....", "1111....",
                         "..11....", "..11....", "..11....", "..11...."};
    // These places lie in the pixel of columns 2 and 3, near its left border, in its middle and
    // near its right one, and have to give the same picture.
    for (const float place : {2.2f, 3.0f, 3.8f}) {
        std::vector<Vertex> line = {{At(-9, place)}, {At(place, place)}, {At(place, 19)}};
        Draw(T::LineStrip, line);
        EXPECT_EQ(TakeRows(), corner) << place;
        // Run backwards, the lines begin and end at each other's places, which must not move the
        // corner.
        std::ranges::reverse(line);
        Draw(T::LineStrip, line);
        EXPECT_EQ(TakeRows(), corner) << place;
    }
}

TEST_F(vSoftwareDeviceTest, WideLinesHaveCornersAndOneWidth) {
    m_Draw.m_Rasterizer.m_LineWidth = 4;
    // The pairs repeat the strip's points without saying that they belong together, so corners
    // have to be found from equal places.
    const auto drawBoth = [&](const std::vector<Vertex>& strip, const Rows& rows) {
        std::vector<Vertex> pairs;
        for (size_t i = 1; i < strip.size(); ++i) {
            pairs.insert(pairs.end(), {strip[i - 1], strip[i]});
        }
        Draw(T::LineStrip, strip);
        EXPECT_EQ(TakeRows(), rows);
        Draw(T::LineList, pairs);
        EXPECT_EQ(TakeRows(), rows);
    };
    // Free ends aren't lengthened: the line ends at 7 and covers columns 2 to 6.
    drawBoth(
        {{At(2, 4)}, {At(7, 4)}},  // as long as it is
        {"........", "........", "..11111.", "..11111.", "..11111.", "..11111.", "........", "........"});
    // The level line ends at x = 5, but its corner reaches on to 7, half a width further, and
    // fills the square outside of the bend.
    drawBoth({{At(0, 5)}, {At(5, 5)}, {At(5, 0)}}, {"...1111.", "...1111.", "...1111.", "1111111.",
                                                    "1111111.", "1111111.", "1111111.", "........"});
    drawBoth({{At(2, 2)}, {At(6, 2)}, {At(6, 6)}, {At(2, 6)}, {At(2, 2)}}, kFull);
    // Points given twice make lines without a length. They have no direction and must not break
    // the corner between their neighbours.
    drawBoth({{At(2, 2)}, {At(6, 2)}, {At(6, 2)}, {At(6, 6)}, {At(2, 6)}, {At(2, 2)}, {At(2, 2)}}, kFull);
    // The loop adds a closing line of length 0, as its last point is the first one.
    Draw(T::LineLoop, {{At(2, 2)}, {At(6, 2)}, {At(6, 6)}, {At(2, 6)}, {At(2, 2)}});
    EXPECT_EQ(TakeRows(), kFull);
    Draw(T::LineList, {{At(-8, -8)}, {At(16, 16)}});
    // Across its direction the line is 4 wide, and at 45 degrees that is 4 x 1.41, about 5.7
    // texels along a row.
    EXPECT_EQ(std::ranges::count(TakeRows()[4], '1'), 6);
}

// Outlines in both directions, with corners anywhere in texels and on their borders: each texel is drawn
// once, and has the next one on both sides.
TEST_F(vSoftwareDeviceTest, LinesMeetWithoutHolesAndDots) {
    // A fixed seed, so a failing outline comes again with the same number.
    std::mt19937 random(1);
    // The generator gives 32 bits, so the quotient is from 0 to just below 1.
    const auto getRandom = [&](double from, double to) { return from + (to - from) * (random() / 0x1p32); };
    for (int i = 0; i < 640; ++i) {
        const int count = 4 + i % 40;
        // Forty outlines with 4 to 43 corners for each grid in turn. With 2 places for a texel,
        // corners fall on borders and centres exactly.
        const double grid = std::array{256, 8, 4, 2}[i / 40 % 4];  // places for a corner along a texel
        const double radius = getRandom(1.8, 2.9);
        const double start = getRandom(0, 7);
        const double centerX = getRandom(3.5, 4.5);
        const double centerY = getRandom(3.5, 4.5);
        std::vector<Vertex> loop;
        std::vector<Vertex> edges;
        for (int k = 0; k <= count; ++k) {
            // Odd outlines run the other way round. The remainder gives the last point the angle
            // of the first, so both are equal to the last bit and the strip is closed.
            const double angle = start + (i % 2 == 0 ? 2 : -2) * std::numbers::pi * (k % count) / count;
            const double x = std::round((centerX + radius * std::cos(angle)) * grid) / grid;
            const double y = std::round((centerY + radius * std::sin(angle)) * grid) / grid;
            loop.push_back({At(static_cast<float>(x), static_cast<float>(y))});
            if (k > 0) {
                edges.insert(edges.end(), {loop[loop.size() - 2], loop.back()});
                // Turned edges make neighbours that both begin or both end at their common corner.
                if (grid == 256 && random() % 2 == 0) {
                    std::swap(edges.back(), edges[edges.size() - 2]);
                }
            }
        }
        SetBlend(1, 1);
        Draw(T::LineStrip, loop);
        const Rows rows = TakeRows();
        // After so many others that a thread would have no room for all of it.
        std::vector<Vertex> all(vDrawChunk::kPrimitives - 2, {At(-9, -9)});
        vCommandList commands;
        commands.Append({{}, vDrawCommand{static_cast<uint32_t>(all.size()), 0}});
        // The second command starts behind the vertices of the first, which share one place
        // outside of the picture and leave no texels. The loop must look as if it had been drawn
        // alone.
        commands.Append(
            {{}, vDrawCommand{static_cast<uint32_t>(loop.size()), static_cast<uint32_t>(all.size())}});
        all.insert(all.end(), loop.begin(), loop.end());
        Draw(DescribeMesh(T::LineStrip, all), commands);
        EXPECT_EQ(TakeRows(), rows) << i;
        m_Draw.m_Blend.m_Targets[0].m_Blend = 0;
        Draw(T::LineList, edges);
        EXPECT_EQ(TakeRows(), rows) << i;

        // As a host draws them, each by itself, in an opaque colour.
        SetBlend(vBlendFactor::SourceAlpha, vBlendFactor::InverseSourceAlpha);
        for (size_t k = 0; k < edges.size(); k += 2) {
            Draw(T::LineStrip, {edges[k], edges[k + 1]});
        }
        EXPECT_EQ(TakeRows(), rows) << i;
        m_Draw.m_Blend.m_Targets[0].m_Blend = 0;
        m_Draw.m_Blend.m_Targets[0].m_Logic = 1;
        m_Draw.m_Blend.m_Targets[0].m_LogicOp = 10;  // the second time takes the texel away again
        Draw(T::LineStrip, loop);
        EXPECT_EQ(TakeRows(), rows) << i;
        m_Draw.m_Blend.m_Targets[0].m_Logic = 0;

        // x and y are unsigned: one less than 0 is a huge number, which the comparison with kSide
        // turns away, so texels outside count as not drawn.
        const auto isDrawn = [&](size_t x, size_t y) { return x < kSide && y < kSide && rows[y][x] != '.'; };
        for (size_t texel = 0; texel < size_t{kSide} * kSide; ++texel) {
            const size_t x = texel % kSide;
            const size_t y = texel / kSide;
            // The loop over the 3 x 3 texels counts the one in the middle as well, and the start
            // at -1 takes it out again. In a closed outline two neighbours remain at least.
            int neighbours = -1;
            for (size_t k = 0; k < 9; ++k) {
                neighbours += isDrawn(x + k % 3 - 1, y + k / 3 - 1);
            }
            EXPECT_TRUE(!isDrawn(x, y) || (rows[y][x] == '1' && neighbours >= 2))
                << i << ": " << testing::PrintToString(rows);
        }
    }
}

TEST_F(vSoftwareDeviceTest, PointsAreSquaresOfTheirSize) {
    // The point of size 4 in the corner reaches from 6 to 10 and is cut at the border instead of
    // being left out.
    Draw(T::Points, {{At(4, 4), {2, 0, 0, 1}}, {At(1.5f, 1.5f), {1, 0, 0, 1}}, {At(8, 8), {4, 0, 0, 1}}});
    EXPECT_EQ(TakeRows(), (Rows{"........", ".1......", "........", "...22...", "...22...", "........",
                                "......44", "......44"}));
    // Sizes now count pixels of two texels. The point at 2.7, 3.3 fills the pixel of texels 2 and
    // 3, and the other one leaves column 5 empty although it would begin at 5.1.
    m_Output.m_Samples = 2;  // whole pixels
    Draw(T::Points, {{At(2.7f, 3.3f), {1, 0, 0, 1}}, {At(7.1f, 7.1f), {2, 0, 0, 1}}});
    EXPECT_EQ(TakeRows(), (Rows{"........", "........", "..11....", "..11....", "........", "........",
                                "......22", "......22"}));
}

TEST_F(vSoftwareDeviceTest, CullsByTheWindingInClipSpace) {
    // The long side runs through the corner at 8, 8, so either triangle covers the picture.
    const std::vector<Vertex> counterClockwise = {{At(0, 0)}, {At(16, 0)}, {At(0, 16)}};
    const std::vector<Vertex> clockwise = {{At(0, 0)}, {At(0, 16)}, {At(16, 0)}};
    // eFrontFace makes counterclockwise triangles the front. Without it the clockwise ones are, so
    // the same eCullBack then removes the others.
    const struct {
        uint32_t m_Flags;
        bool m_ShowsCounterClockwise;
        bool m_ShowsClockwise;
    } cases[] = {{Rasterizer::eFrontFace, true, true},
                 {Rasterizer::eFrontFace | Rasterizer::eCullBack, true, false},
                 {Rasterizer::eCullBack, false, true},
                 {Rasterizer::eFrontFace | Rasterizer::eCullFront, false, true},
                 {Rasterizer::eCullBack | Rasterizer::eCullFront, false, false}};
    for (const auto& c : cases) {
        m_Draw.m_Rasterizer.m_Flags = c.m_Flags | Rasterizer::eSolidFill;
        Draw(T::TriangleList, counterClockwise);
        EXPECT_EQ(TakeRows() == kFull, c.m_ShowsCounterClockwise) << c.m_Flags;
        Draw(T::TriangleList, clockwise);
        EXPECT_EQ(TakeRows() == kFull, c.m_ShowsClockwise) << c.m_Flags;
        m_Draw.m_Rasterizer.m_Flags = c.m_Flags;  // wireframe
        // This triangle is clockwise like the second one above, so wireframe has to follow the
        // same culling. Its inside, here the texel at 2, 2, stays empty.
        Draw(T::TriangleList, {{At(0.5f, 0.5f)}, {At(0.5f, 6.5f)}, {At(6.5f, 0.5f)}});
        const Rows rows = TakeRows();
        EXPECT_EQ(rows != kEmpty, c.m_ShowsClockwise) << c.m_Flags;
        EXPECT_EQ(rows[2][2], '.');
    }
}

TEST_F(vSoftwareDeviceTest, NearerHidesFartherInAnyOrder) {
    for (const F::Type format : {F::D32F_S8, F::D32F, F::D24_S8, F::D24, F::D16}) {
        // Begins each format with an empty depth texture; the sharing of bits between depth and
        // stencil must not show in the result.
        AddDepth(format);
        DrawSquare(2, 0.5f);
        DrawSquare(1, -0.5f, 0.5f);
        // Lies behind the square of 1s and within it, so it doesn't show at all.
        DrawSquare(3, 0.0f, 0.25f);
        DrawSquare(4, 1.5f);  // beyond the far plane
        const Rows rows = TakeRows();
        EXPECT_EQ(rows[1], "22222222") << format;
        EXPECT_EQ(rows[4], "22111122") << format;
        // Without the test it leaves no depth behind.
        m_Draw.m_DepthStencil.m_DepthTest = 0;
        // Drawn at the near plane. Had it stored its depth there, the square at 0.4 would be
        // hidden; against the 0.5 from before it is seen.
        DrawSquare(1, -1);
        m_Draw.m_DepthStencil.m_DepthTest = 1;
        DrawSquare(2, 0.4f);
        EXPECT_EQ(TakeRows()[1], "22222222") << format;
    }
}

TEST_F(vSoftwareDeviceTest, ComparesDepths) {
    // Of a texel that is nearer, the same, and farther than the one there.
    const std::string passes[] = {"   ", " = ", "< >", "<  ", "<= ", "  >", " =>", "<=>"};
    // The index in the table is the comparison's number, and the three characters belong to the
    // depths 0.1, 0.3 and 0.6 against a stored 0.3.
    for (uint32_t comparison = 0; comparison < std::size(passes); ++comparison) {
        const float depths[] = {0.1f, 0.3f, 0.6f};
        for (size_t i = 0; i < std::size(depths); ++i) {
            AddDepth(F::D24_S8);
            DrawSquare(1, 0.3f);
            // After AddDepth, which resets it, and after the first square, which has to get in by
            // the usual comparison.
            m_Draw.m_DepthStencil.m_Comparison = comparison;
            DrawSquare(2, depths[i]);
            EXPECT_EQ(TakeRows()[0][0] == '2', passes[comparison][i] != ' ') << comparison << ", " << i;
        }
    }
}

TEST_F(vSoftwareDeviceTest, DepthBiasMovesSlopesMore) {
    AddDepth(F::D32F);
    // Twice as wide as the picture: the stored depth rises by 0.5 over 16 texels.
    const std::vector<Vertex> slope = {{{-1, -1, -0.5f, 1}}, {{3, -1, 0.5f, 1}}, {{-1, 3, -0.5f, 1}}};
    Draw(T::TriangleList, slope);
    const auto getDepth = [&] {
        float depth;
        std::memcpy(&depth, vGraphicsCore::GetTextureData(m_Output.m_DepthStencil.m_Texture, 0, 0), 4);
        return depth;
    };
    const float depth = getDepth();
    // Number 7 passes whatever is there, so each triangle replaces the depth that is read next.
    m_Draw.m_DepthStencil.m_Comparison = 7;
    m_Draw.m_Rasterizer.m_SlopeBias = 2;
    Draw(T::TriangleList, slope);
    // Twice the slope of 0.5 / 16 for a texel, 0.0625. The clamp of 0.01 below is less than that
    // and takes its place.
    EXPECT_NEAR(getDepth() - depth, 2 * 0.5f / 16, 1e-6f);
    m_Draw.m_Rasterizer.m_DepthBiasClamp = 0.01f;
    Draw(T::TriangleList, slope);
    EXPECT_NEAR(getDepth() - depth, 0.01f, 1e-6f);
}

// However far surfaces are pushed back, the nearer one is seen, also when they come in two runs, and of those
// in one plane the later one.
TEST_F(vSoftwareDeviceTest, SurfacesAreSeenWhereTheyLie) {
    // Compared by pushed depths alone, the slope would lose too early. In column 3 it lies at 0.25
    // + 3.5 / 16 = 0.469, and 1.1 / 16 more make 0.538, behind the square's 0.5. It still has to
    // be seen there.
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    for (const F::Type format : {F::D32F, F::D24_S8}) {
        for (const bool isSlopeFirst : {false, true}) {
            AddDepth(format);
            isSlopeFirst ? DrawSlope(1) : DrawSquare(2);
            isSlopeFirst ? DrawSquare(2) : DrawSlope(1);
            EXPECT_EQ(TakeRows(), Rows(kSide, "11112222")) << format << isSlopeFirst;
        }
        // In the plane of the first slope, so it wins in the left half. In the right half the
        // square hides it as before.
        DrawSlope(3);
        EXPECT_EQ(TakeRows(), Rows(kSide, "3333....")) << format;

        // What reads the depths finds them there, too, and in copies: also in a part of a texture, which is
        // cleared and gets them again in each frame.
        const uint32_t copy = MakeTexture(format, kSide, kSide);
        // One column wider, so the copy can lie beside the left border and its places differ from
        // those in the source.
        const uint32_t part = MakeTexture(format, kSide + 1, kSide);
        const uint32_t texture = m_Output.m_DepthStencil.m_Texture;
        vTextureOperations::Blit({texture}, {copy}, vFilter::Nearest);
        for (int frame = 0; frame < 2; ++frame) {
            vTextureOperations::Clear(part, 0, 0, 1.0f, {});
            vTextureOperations::Blit({texture}, {part, 0, 0, 1}, vFilter::Nearest);
        }
        // Decodes the stored depths, which include the push, and lets FindSurfaces replace them by
        // where the surfaces lie.
        const auto findSurfaces = [&](uint32_t read, uint32_t left, size_t count) {
            std::vector<vTexel> texels(count);
            vTexelCodec::Decode(format,
                                vGraphicsCore::GetTextureData(read, 0, 0) + left * F::GetInfo(format).m_Bytes,
                                count, texels.data());
            vTextureOperations::FindSurfaces(read, 0, left, 0, texels);
            return texels;
        };
        for (const auto& [read, left] : {std::pair(texture, 0u), {copy, 0u}, {part, 1u}}) {
            const std::vector<vTexel> texels = findSurfaces(read, left, kSide);
            // The slope at the centre of column 1 and the flat square in column 5. The stored
            // depth of the slope would be larger by about 1.1 / 16.
            EXPECT_NEAR(texels[1][0], 0.25 + 1.5 / 16, 1e-7);
            EXPECT_NEAR(texels[5][0], 0.5, 1e-7);
        }

        // In smaller copies, too, where the middle of their texels is.
        const uint32_t half = MakeTexture(format, kSide / 2, kSide / 2);
        const uint32_t quarter = MakeTexture(format, kSide / 4, kSide / 4);
        vTextureOperations::Blit({texture}, {half}, vFilter::Nearest);
        vTextureOperations::Blit({half}, {quarter}, vFilter::Nearest);
        // A texel of the half copy covers two columns and has its middle at x = 1, one of the
        // quarter copy has it at x = 2. The quarter is made from the half, so what is known of the
        // surfaces has to survive two copies.
        EXPECT_NEAR(findSurfaces(half, 0, 1)[0][0], 0.25 + 1.0 / 16, 1e-7);
        EXPECT_NEAR(findSurfaces(quarter, 0, 1)[0][0], 0.25 + 2.0 / 16, 1e-7);
    }
}

// Also where a later frame has the same depth in the texture. Another layer's clear changes nothing.
TEST_F(vSoftwareDeviceTest, SurfacesEndWithAClearOfTheirLayer) {
    for (const uint32_t cleared : {0, 1}) {
        AddDepth(F::D24_S8);
        const uint32_t texture = MakeTexture(F::D24_S8, kSide, kSide, 2);
        m_Output.m_DepthStencil.m_Texture = texture;
        vTextureOperations::Clear(texture, 0, vTexture::kAll, 1.0f, {});
        // In 24 bits, 1000 steps are about 6e-5 of the stored range.
        m_Draw.m_Rasterizer.m_DepthBias = 1000;
        DrawSquare(1);
        vTextureOperations::Clear(texture, 0, cleared, 1.0f, {});
        m_Draw.m_DepthStencil.m_Comparison = vComparison::Always;
        // Stores the same pushed depth again. After a clear of this layer, nothing may be left of
        // the first square's surface behind that depth.
        DrawSquare(2);  // no surface then
        m_Draw.m_DepthStencil.m_Comparison = vComparison::LessEqual;
        m_Draw.m_Rasterizer.m_DepthBias = 0;
        // A stored difference of 3e-5, as clip space is twice as long. It lies behind the surface
        // of the squares but before their pushed depth, so the third square is seen just when the
        // surface was forgotten.
        constexpr float kBetween = 6e-5f;
        DrawSquare(3, kBetween);
        EXPECT_EQ(TakeRows()[0], cleared == 0 ? "33333333" : "22222222");
    }
}

// As lamps have them: each layer is read before the next one is drawn, and one sees nothing.
TEST_F(vSoftwareDeviceTest, SurfacesAreKnownInEachLayerOfALargeMap) {
    constexpr uint32_t kLargeSide = 4096;
    constexpr uint32_t kLayers = 4;
    constexpr uint32_t kEmpty = 1;
    AddDepth(F::D24_S8);
    m_Draw.m_Rasterizer.m_SlopeBias = 2;
    const uint32_t texture = MakeTexture(F::D24_S8, kLargeSide, kLargeSide, kLayers);
    for (uint32_t layer = 0; layer < kLayers; ++layer) {
        // The colour target stays at 8 x 8, and the slope spans those 8 texels in a corner of the
        // large layer. That is why the depths below rise by 1/16 for each column.
        m_Output.m_DepthStencil = {texture, 0, layer};
        vTextureOperations::Clear(texture, 0, layer, 1.0f, {});
        if (layer != kEmpty) {
            DrawSlope(1);
        }
        const auto take = [&](uint32_t, const auto& rows) {
            for (uint32_t x = 0; x < kSide && layer != kEmpty; ++x) {
                EXPECT_NEAR(rows[1].m_Depths[x], 0.25 + (x + 0.5) / 16, 1e-6) << layer;
                EXPECT_EQ(rows[1].m_SlopesX[x], 1.0f / 16) << layer;
            }
        };
        // Reading succeeds for the layer without surfaces as well; it just has nothing to compare.
        EXPECT_TRUE(vTextureOperations::ReadSurfaces(texture, layer, kSide, 0, kSide, take));
        // Gives up what was kept for this layer before the next is drawn. The following layers
        // must not depend on it.
        vTextureOperations::ReleaseSurfaces(texture, layer);
    }
}

TEST_F(vSoftwareDeviceTest, ShapesOfAFlatDrawingMayLieCloseBehindEachOther) {
    AddDepth(F::D32F);
    DrawSquare(1);
    // Stored, the point lies 1e-7 behind the square, less than two steps of a float at 0.5, and is
    // still hidden.
    Draw(T::Points, {{{0, 0, 2e-7f, 1}, {4, 0, 0, 1}}});
    EXPECT_EQ(TakeRows(), kFull);

    AddDepth(F::D32F);
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    DrawSquare(1);
    // The same with surfaces pushed back. The later of two in one plane would win, so 1e-7 has to
    // count as another plane.
    DrawSquare(2, 2e-7f);
    EXPECT_EQ(TakeRows(), kFull);
}

TEST_F(vSoftwareDeviceTest, OfFacesInOnePlaneTheLeastPushedOneIsSeen) {
    // With equal offsets the later face wins. Otherwise the one with the smaller offset does,
    // whether it comes first or second.
    const struct {
        float m_First;
        float m_Second;
        char m_Seen;
    } cases[] = {{1.1f, 1.1f, '2'}, {1.1f, 2.2f, '1'}, {2.2f, 1.1f, '2'},
                 {0, 0, '2'},       {0, 1.1f, '1'},    {1.1f, 0, '2'}};
    for (const auto& [first, second, seen] : cases) {
        AddDepth(F::D24_S8);
        for (const auto& [red, bias] : {std::pair(1.0f, first), std::pair(2.0f, second)}) {
            m_Draw.m_Rasterizer.m_DepthBias = m_Draw.m_Rasterizer.m_SlopeBias = bias;
            DrawSlope(red);
        }
        EXPECT_EQ(TakeRows(), Rows(kSide, std::string(kSide, seen))) << first << ", " << second;
    }
}

// On a slope, whichever of both is drawn first: an edge lies exactly there, or on a face that begins beside
// it. Other lines may lie behind it by as much as surfaces are pushed back. Without any offset, the slope
// covers what was drawn before.
TEST_F(vSoftwareDeviceTest, LinesAreSeenOnSurfaces) {
    constexpr float kSlope = 0.01f;
    // The vertices of the large triangle give it the depth (x - 4) * kSlope, so it is 0 at the
    // left border of column 4, and one step is what it changes by over a texel.
    AddDepth(F::D32F_S8);
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    std::vector<Device::Draw> draws(2, m_Draw);
    vCommandList triangle;
    triangle.Append({{}, vDrawCommand{3, 0}});
    const Float4 red = {1, 0, 0, 1};
    vGraphicsCore::CreateMesh(nullptr,
                              DescribeMesh(T::TriangleList, {{At(-20, -20, -24 * kSlope), red},
                                                             {At(60, -20, 56 * kSlope), red},
                                                             {At(-20, 60, -24 * kSlope), red}}),
                              draws[0].m_Mesh);
    draws[0].m_Commands = &triangle;
    vCommandList line;
    line.Append({{}, vDrawCommand{2, 0}});
    draws[1].m_Commands = &line;
    const struct {
        float m_Behind;  // in steps of the slope
        bool m_IsEdge;
        bool m_IsSeen;
        bool m_HasStencil = false;
        char m_Beside = '1';  // the line: the slope, a face that it lies on, one behind it, or nothing
        float m_SlopeBias = 1.1f;
        float m_DepthBias = 1;
    } cases[] = {{0, true, true},
                 {0, true, true, true},
                 {0.025f, true, false},
                 {0.5f, true, false},
                 {0.5f, true, true, false, '3'},
                 {0.5f, true, false, false, '4'},
                 {0.5f, true, false, false, '.'},
                 {1.7f, true, false, false, '3'},
                 {0.5f, false, true},
                 {0.5f, false, true, false, '1', 0},
                 {0.5f, false, true, false, '1', 0, 0},
                 {1.7f, false, false}};
    for (const auto& c : cases) {
        // For another neighbour the slope ends after column 4, the column of the line, and columns
        // 5 to 7 show what lies beside it.
        draws[0].m_HasScissor = c.m_Beside != '1';
        draws[0].m_Scissor = {0, 0, 5, kSide};
        draws[0].m_Rasterizer.m_SlopeBias = c.m_SlopeBias;
        draws[0].m_Rasterizer.m_DepthBias = c.m_DepthBias;
        vDepthStencilState::Desc& states = draws[1].m_DepthStencil;
        // The stencil passes everything and must not change the result, as it could if lines took
        // another path with it.
        states.m_Stencil = c.m_HasStencil;
        states.m_Front.m_Comparison = states.m_Back.m_Comparison = vComparison::Always;
        // Beside the centres of texels, where the slope lies nearer or farther
        for (const float place : {4.05f, 4.95f}) {
            // The slope's depth at the line's own place. The texel is compared at its centre of
            // 4.5, though: a line at 4.95 is 0.45 steps farther there than the slope, one at 4.05
            // is as much nearer, and both have to give the same answer.
            const float depth = (place - 4 + c.m_Behind) * kSlope;
            const Float4 green = {2, 0, 0, 1};
            vRstMesh::Desc mesh =
                DescribeMesh(T::LineList, {{At(place, 1.5f, depth), green}, {At(place, 6.5f, depth), green}});
            mesh.m_LiesOnFaces = c.m_IsEdge;
            vGraphicsCore::CreateMesh(nullptr, mesh, draws[1].m_Mesh);
            for (int order = 0; order < 2; ++order) {
                vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, {});
                // Digits above 1 draw a square first, 3 at the line's depth and 4 far behind. The
                // dot is less than the digit 1 as a character, so nothing is drawn for it.
                if (c.m_Beside > '1') {
                    DrawSquare(static_cast<float>(c.m_Beside - '0'), c.m_Beside == '3' ? depth : 0.9f);
                }
                Device::Run(m_Output, draws);
                // In the second round the line comes first. A slope without an offset then covers
                // it, as it would cover anything in its plane.
                const bool isSeen = c.m_IsSeen && (order == 0 || c.m_DepthBias != 0);
                EXPECT_EQ(TakeRows()[3], (isSeen ? "11112" : "11111") + std::string(3, c.m_Beside))
                    << c.m_Behind << ", " << c.m_IsEdge << ", " << place << ", " << order;
                // Two swaps restore the order, so each case begins with the triangle first.
                std::swap(draws[0], draws[1]);
            }
        }
    }
}

// In a picture that becomes smaller, a line may lie behind two slopes that it has its ends on, but not as far
// behind one.
TEST_F(vSoftwareDeviceTest, CurvesAreSeenOnRoundFaces) {
    constexpr float kSlope = 0.01f;
    constexpr float kBehind = 1.8f;
    m_Output.m_Samples = 2;
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    for (const bool isRound : {true, false}) {
        AddDepth(F::D24_S8);
        // Either two faces that meet in a fold at x = 4, nearest to the eye there, or one plane
        // through both ends.
        const auto getDepth = [&](float x) { return kSlope * (isRound ? std::fabs(x - 4) : x - 4); };
        std::vector<Vertex> faces;
        for (const float x : {0.0f, 4.0f, 8.0f}) {
            faces.insert(faces.end(), {{At(x, 0, getDepth(x))}, {At(x, 8, getDepth(x))}});
        }
        Draw(T::TriangleStrip, faces);
        std::vector<Vertex> line;
        for (const float x : {4 - kBehind, 4 + kBehind}) {
            // The ends at 2.2 and 5.8 lie on the two faces, so the line passes 1.8 steps behind
            // the fold. Over the plane it is moved back by the same 1.8 steps along its whole
            // length, and there it has to be hidden.
            const float depth = getDepth(x) + (isRound ? 0 : kBehind * kSlope);
            line.push_back({At(x, 4, depth), {2, 0, 0, 1}});
        }
        Draw(T::LineList, line);
        EXPECT_EQ(TakeRows()[4], isRound ? "11222211" : "11111111");
    }
}

// Beside its middle a wide line lies behind a face that bends away there, and is seen.
TEST_F(vSoftwareDeviceTest, WideLinesAreSeenWhereTheirMiddleLiesOnAFace) {
    constexpr float kSlope = 0.01f;
    struct Case {
        std::vector<std::pair<float, float>> m_Profile;  // where the faces lie, and how far away
        float m_LineWidth;
        float m_LineDepth;
        const char* m_Row;
    };
    for (const auto& [profile, width, lineDepth, row] : {
             // At x = 2.5 the first face has the depth 4 - 2.5 = 1.5, the line's own. In column 4
             // the flat part is nearer by 1.5 steps, yet the line keeps its full width of five
             // columns.
             Case{{{0, 4}, {4, 0}, {8, 0}}, 5, 1.5f, "22222111"},
             // What rises before the face hides the line, also one that hovers before the face.
             {{{0, 4}, {4, 0}, {4, -1}, {8, -1}}, 5, 1.5f, "22221111"},
             {{{0, 4}, {4, 0}, {4, -1.4f}, {8, -1.4f}}, 7, -1, "22221111"},
             // So does a part at its outline, where it is so steep that the line could lie on it.
             {{{2, 12}, {3, 2}, {8, 0}}, 5, 15, "22211111"},
         }) {
        // Sets the bias and width of this case and keeps the fill flags, which the initializer
        // would otherwise reset to 0.
        m_Draw.m_Rasterizer = {.m_Flags = m_Draw.m_Rasterizer.m_Flags,
                               .m_DepthBias = 1,
                               .m_SlopeBias = 1.1f,
                               .m_LineWidth = width};
        AddDepth(F::D24_S8);
        std::vector<Vertex> faces;
        for (const auto& [x, depth] : profile) {
            // Two vertices for each place in the profile make upright bands. Two places with the
            // same x give a step straight towards the eye.
            faces.insert(faces.end(), {{At(x, 0, depth * kSlope)}, {At(x, 8, depth * kSlope)}});
        }
        Draw(T::TriangleStrip, faces);
        Draw(T::LineList, {{At(2.5f, 0, lineDepth * kSlope), {2, 0, 0, 1}},
                           {At(2.5f, 8, lineDepth * kSlope), {2, 0, 0, 1}}});
        EXPECT_EQ(TakeRows()[4], row) << lineDepth;
    }
}

// Glass is drawn after the lines on it.
TEST_F(vSoftwareDeviceTest, GlassDoesntCoverPartsOfTheWideLinesOnIt) {
    AddDepth(F::D24_S8);
    m_Draw.m_Rasterizer.m_LineWidth = 5;
    // The depth of DrawSlope's plane at x = 4.5, so the middle of the line lies on the glass that
    // comes later.
    const float depth = -0.5f + 4.5f / kSide;
    Draw(T::LineList, {{At(4.5f, 0, depth), {2, 0, 0, 1}}, {At(4.5f, 8, depth), {2, 0, 0, 1}}});
    m_Draw.m_Rasterizer.m_DepthBias = m_Draw.m_Rasterizer.m_SlopeBias = 0.55f;
    // The glass is tested against depths but leaves none.
    m_Draw.m_DepthStencil.m_DepthWrite = 0;
    SetBlend(1, 1);
    DrawSlope(1);
    // Glass drawn over the line would make a 3. In columns 2 and 3 the slope is nearer than the
    // flat line and would pass an ordinary test, but the line stays uncovered on both sides of its
    // middle.
    EXPECT_EQ(TakeRows()[4], "11222221");
}

// However their depths were rounded: each piece has ends of its own. What lies behind stays hidden.
TEST_F(vSoftwareDeviceTest, BesideSurfacesDepthsAloneAreCompared) {
    AddDepth(F::D32F);
    DrawSquare(1, 0, 0.5f);
    // Throws away the colours and keeps the depths and surfaces of the square for the lines.
    TakeRows();
    m_Draw.m_DepthStencil.m_Comparison = vComparison::Less;
    for (const float red : {2.0f, 3.0f}) {
        // Row 0 is outside of the square, which begins in row 2. The second line has the depth of
        // the first and fails under Less, as no rule for surfaces applies there.
        Draw(T::LineList, {{At(0, 0.5f, -1), {red, 0, 0, 1}}, {At(8, 0.5f, -1), {red, 0, 0, 1}}});
    }
    EXPECT_EQ(TakeRows()[0], "22222222");
}

TEST_F(vSoftwareDeviceTest, OfLinesInOnePlaceTheLaterOneIsSeen) {
    AddDepth(F::D32F);
    const auto draw = [&](float begin, float end, float red, float behind = 0) {
        // A line oblique in the picture and in depth. Its points are rounded, so lines with other
        // ends get slightly different depths at the same texel.
        const auto at = [&](float x) { return At(x, 1 + 0.7f * x, 0.01f + 0.07f * x + behind); };
        Draw(T::LineList, {{at(begin), {red, 0, 0, 1}}, {at(end), {red, 0, 0, 1}}});
    };
    draw(-3, 11, 1);
    const Rows whole = TakeRows();
    const auto count = [](const Rows& rows, char digit) {
        return std::ranges::count(std::accumulate(rows.begin(), rows.end(), std::string()), digit);
    };
    for (float begin = -3; begin < -1; begin += 0.13f) {
        draw(begin, 9 - begin, 2);
        // The later line has to win in each texel of the first, although its depths can come out a
        // little farther.
        EXPECT_EQ(count(TakeRows(), '2'), count(whole, '1')) << begin;
        draw(begin, 9 - begin, 2, 0.001f);
        // This one is behind by a real 0.001 and must not profit from that tolerance.
        EXPECT_EQ(TakeRows(), kEmpty) << begin;
    }
}

// The depths there are those of other places on the line.
TEST_F(vSoftwareDeviceTest, LinesAreSeenOnThemselvesInASmallerCopy) {
    // The first pass draws depths alone, so the colour targets are set aside and come back for the
    // second.
    const std::vector<Device::Target> colors = m_Output.m_Colors;
    for (const float slope : {-0.05f, 0.05f}) {
        const auto draw = [&](float width) {
            // Two texels in the large texture are as thick as one in its half-sized copy.
            m_Draw.m_Rasterizer.m_LineWidth = width;
            Draw(T::LineList, {{At(0, 4.5f, 0), {1, 0, 0, 1}}, {At(8, 4.5f, 8 * slope), {1, 0, 0, 1}}});
        };
        AddDepth(F::D24_S8);
        const uint32_t copy = m_Output.m_DepthStencil.m_Texture;
        m_Output.m_Colors.clear();
        m_Output.m_DepthStencil.m_Texture = MakeTexture(F::D24_S8, 2 * kSide, 2 * kSide);
        vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, {});
        draw(2);
        // Nearest takes the depth of one of the large texels instead of one in the middle, so the
        // copy is off by a part of the slope, nearer or farther depending on the sign.
        vTextureOperations::Blit({m_Output.m_DepthStencil.m_Texture}, {copy}, vFilter::Nearest);
        m_Output.m_Colors = colors;
        m_Output.m_DepthStencil.m_Texture = copy;
        draw(1);
        EXPECT_EQ(TakeRows()[4], "11111111") << slope;
    }
}

// A texture gets the depths of another one in each frame, and then a part before them: its surfaces count as
// drawn at the same time.
TEST_F(vSoftwareDeviceTest, EdgesAreSeenOnCopiedSurfacesBesideThem) {
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    AddDepth(F::D32F);
    const uint32_t copy = MakeTexture(F::D32F, kSide, kSide);
    constexpr float kDepth = 0.05f;
    for (int frame = 0; frame < 2; ++frame) {
        // The second round repeats the frame, so the copy gets the surfaces again where it has
        // some already.
        vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, {});
        DrawSquare(1, kDepth);
        vTextureOperations::Blit({m_Output.m_DepthStencil.m_Texture}, {copy}, vFilter::Nearest);
    }
    m_Output.m_DepthStencil.m_Texture = copy;
    m_Draw.m_HasScissor = true;
    m_Draw.m_Scissor = {0, 0, 4, kSide};
    // The scissor keeps the slope in columns 0 to 3. At the centre of column 3 its depth is -0.5 +
    // 3.5 / 8 = -0.06, nearer than the square's 0.05.
    DrawSlope(2);
    const Float4 color = {3, 0, 0, 1};
    vRstMesh::Desc edge =
        DescribeMesh(T::LineList, {{At(3.95f, 1.5f, kDepth), color}, {At(3.95f, 6.5f, kDepth), color}});
    edge.m_LiesOnFaces = true;
    vCommandList commands;
    commands.Append({{}, vDrawCommand{2, 0}});
    // The edge itself isn't pushed back; the flags stay.
    m_Draw.m_Rasterizer = {.m_Flags = m_Draw.m_Rasterizer.m_Flags};
    Draw(edge, commands);
    EXPECT_EQ(TakeRows()[3], "22231111");
}

// Both textures have what is known of the surfaces in common until one of them changes it.
TEST_F(vSoftwareDeviceTest, LinesOnCopiedSurfacesLeaveTheSourceAsItWas) {
    m_Draw.m_Rasterizer.m_DepthBias = 1;
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    AddDepth(F::D32F);
    DrawSlope(1);
    const uint32_t source = m_Output.m_DepthStencil.m_Texture;
    const uint32_t copy = MakeTexture(F::D32F, kSide, kSide);
    vTextureOperations::Blit({source}, {copy}, vFilter::Nearest);
    // Drops the colours of the slope, so the rows below show the edge or nothing.
    TakeRows();
    m_Draw.m_Rasterizer = {};
    for (const auto& [texture, behind, row] :
         {std::tuple(copy, 0.0f, "33333333"), {source, 0.05f, "........"}}) {
        m_Output.m_DepthStencil.m_Texture = texture;
        // On the copy the edge lies exactly in the slope and is seen. On the source it lies 0.05
        // behind, which is still before the slope's pushed depth, 1.1 / 8 = 0.14 farther back. It
        // stays hidden just if the source still knows where its surface lies.
        vRstMesh::Desc edge = DescribeMesh(T::LineList, {{At(0, 4.5f, behind - 0.5f), {3, 0, 0, 1}},
                                                         {At(8, 4.5f, behind + 0.5f), {3, 0, 0, 1}}});
        edge.m_LiesOnFaces = true;
        vCommandList commands;
        commands.Append({{}, vDrawCommand{2, 0}});
        Draw(edge, commands);
        EXPECT_EQ(TakeRows()[4], row);
    }
}

TEST_F(vSoftwareDeviceTest, PointsOnASlopeAreWhole) {
    // The point of size 6 covers columns 1 to 6 at depth 0, while the slope is nearer than that
    // left of the middle. It still has to be whole.
    const struct {
        float m_Bias;
        float m_LineBefore;  // the slope; all of them lie on it or before it
        const char* m_Row;
    } cases[] = {{0, 0, "16666661"}, {1.1f, 0, "16666661"}, {1.1f, 0.2f, "16266661"}};
    for (const auto& c : cases) {
        AddDepth(F::D32F);
        m_Draw.m_Rasterizer.m_DepthBias = m_Draw.m_Rasterizer.m_SlopeBias = c.m_Bias;
        DrawSlope(1);
        // The slope's depth at x = 2.5, minus the distance before it. On the slope the point
        // covers the line; 0.2 before it, the line in column 2 hides that part of the point.
        const float depth = -0.5f + 2.5f / kSide - c.m_LineBefore;
        Draw(T::LineList, {{At(2.5f, 0, depth), {2, 0, 0, 1}}, {At(2.5f, 8, depth), {2, 0, 0, 1}}});
        Draw(T::Points, {{At(4, 4), {6, 0, 0, 1}}});
        EXPECT_EQ(TakeRows()[1], c.m_Row) << c.m_Bias << ", " << c.m_LineBefore;
    }
}

TEST_F(vSoftwareDeviceTest, Blends) {
    // With factors 4 and 5 the result is 4 * 0.5 + 2 * 0.5 = 3. Factors 12 and 13 use the
    // program's second colour of a quarter: 4 * 0.25 + 2 * 0.75 = 2.5. The last two operations
    // take the smaller and the greater value, and the factors of 0 don't matter to them.
    const struct {
        uint32_t m_Source;
        uint32_t m_Stored;
        uint32_t m_Operation;
        float m_Result;  // of 4 with alpha 0.5 on 2 with alpha 1
    } cases[] = {{1, 0, 0, 4},      {4, 5, 0, 3},     {1, 1, 1, 2}, {1, 1, 2, -2}, {9, 8, 0, 2},
                 {12, 13, 0, 2.5f}, {0, 15, 0, 1.5f}, {0, 0, 3, 2}, {0, 0, 4, 4}};
    // Floats also show the -2 of the reversed subtraction, which a format from 0 to 1 would cut
    // off.
    m_Output.m_Colors[0].m_Texture = MakeTexture(F::RGBA32F, kSide, kSide);
    const auto* const texel =
        reinterpret_cast<const float*>(vGraphicsCore::GetTextureData(m_Output.m_Colors[0].m_Texture, 0, 0));
    for (const auto& c : cases) {
        vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {2, 2, 2, 1});
        SetBlend(c.m_Source, c.m_Stored, c.m_Operation);
        // Binary 1101 leaves out the second channel, so green keeps its 2.
        m_Draw.m_Blend.m_Targets[0].m_WriteMask = 13;
        const Float4 color = {4, 4, 4, 0.5f};
        Draw(T::TriangleList, {{At(0, 0), color}, {At(16, 0), color}, {At(0, 16), color}});
        EXPECT_FLOAT_EQ(texel[0], c.m_Result) << c.m_Source << ", " << c.m_Stored;
        EXPECT_FLOAT_EQ(texel[1], 2) << "green isn't written";
    }
}

TEST_F(vSoftwareDeviceTest, WithoutASecondColorItIsZero) {
    // Never fills the second colour, where the base class sets a quarter.
    class : public TestProgram {
        void RunTexels(const void*, Texels& texels) const override {
            std::copy_n(texels.m_Varyings.begin(), 4, texels.m_Colors[0].begin());
        }
    } const program;
    const Float4 color = {8, 0, 0, 1};
    const std::vector<Vertex> half = {{At(0, 0), color}, {At(4, 0), color}, {At(0, 32), color}};
    vCommandList commands;
    commands.Append({{}, vDrawCommand{3, 0}});
    m_Draw.m_Commands = &commands;
    SetBlend(vBlendFactor::SecondColor, vBlendFactor::One);
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleList, half), m_Draw.m_Mesh);
    Device::Draw plain = m_Draw;
    plain.m_Program = &program;
    // The first draw adds 8 * 0.25 = 2. The other one runs right after it and must add 0; a
    // quarter left over from the first would make it 4.
    Device::Run(m_Output, {m_Draw, plain});
    EXPECT_EQ(TakeRows()[0], "2222....");
}

TEST_F(vSoftwareDeviceTest, BlendsFromTheFarthestToTheNearest) {
    AddDepth(F::D32F);
    m_Output.m_IsSortedByDepth = true;
    m_Draw.m_DepthStencil.m_DepthWrite = 0;
    constexpr int kCount = 5000;  // more than wait at once
    std::vector<Vertex> vertices;
    const auto add = [&](float red, float depth) {
        const Float4 color = {red, 0, 0, 0.5f};
        vertices.insert(
            vertices.end(),
            {{{-1, -1, depth, 1}, color}, {{3, -1, depth, 1}, color}, {{-1, 3, depth, 1}, color}});
    };
    constexpr float kStep = std::numeric_limits<float>::epsilon() * 2;  // as between distant parts in a room
    for (int i = 0; i < kCount; ++i) {
        // 1999 has no factor in common with 5000, so each place from 0 to 4999 comes once, in a
        // scattered order. Higher places lie nearer and are redder.
        const auto place = static_cast<float>(i * 1999 % kCount);
        add(place, 0.5f - place * kStep);
    }
    SetBlend(4, 5);
    Draw(T::TriangleList, vertices);
    // Each half of what lies in front of it
    for (uint32_t i = 0; i < kSide; ++i) {
        // From the front, the shares are 4999 / 2 + 4998 / 4 + 4997 / 8 and so on, which comes to
        // 4999 - 1 = 4998. Two triangles in the wrong order near the front would change it by more
        // than the tolerance.
        EXPECT_NEAR(GetRed(i, i), kCount - 2, 0.01f);
    }

    // Draws without a test for depth lie over those before them, wherever they are.
    m_Output.m_Colors[0].m_Texture = MakeTexture(F::R32F, kSide, kSide);
    vCommandList commands;
    commands.Append({{}, vDrawCommand{3, 0}});
    std::vector<Device::Draw> draws;
    // The draw without the test lies farther away but divides the run: the one before it is
    // blended first, the one after it last.
    for (const bool isTested : {true, false, true}) {
        vertices.clear();
        add(isTested ? 4 : 8, isTested ? 0.0f : 0.5f);
        vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleList, vertices), m_Draw.m_Mesh);
        m_Draw.m_Commands = &commands;
        m_Draw.m_DepthStencil.m_DepthTest = isTested;
        draws.push_back(m_Draw);
    }
    Device::Run(m_Output, draws);
    // 4 / 2 = 2, then 8 / 2 + 2 / 2 = 5, then 4 / 2 + 5 / 2 = 4.5. Sorted by depth throughout, it
    // would be 4.
    EXPECT_EQ(GetRed(0, 0), (4 / 2 + 8) / 4.0f + 4 / 2);
}

// They are blended at once, however different their draws are.
TEST_F(vSoftwareDeviceTest, SortedTexelsAreBlendedAsTheirOwnDrawsSay) {
    AddDepth(F::D32F);
    m_Output.m_IsSortedByDepth = true;
    m_Draw.m_DepthStencil.m_DepthWrite = 0;
    const std::vector<Vertex> near = {
        {At(0, 0), {4, 0, 0, 1}}, {At(16, 0), {4, 0, 0, 1}}, {At(0, 16), {4, 0, 0, 1}}};
    // Begins at column 4 and lies farther away, but is submitted second.
    std::vector<Vertex> far = {
        {At(4, 0, 0.5f), {8, 0, 0, 1}}, {At(20, 0, 0.5f), {8, 0, 0, 1}}, {At(4, 16, 0.5f), {8, 0, 0, 1}}};
    vCommandList commands;
    commands.Append({{}, vDrawCommand{3, 0}});
    m_Draw.m_Commands = &commands;
    std::vector<Device::Draw> draws;
    SetBlend(12, 13);  // by the program's second colour, which is a quarter
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleList, near), m_Draw.m_Mesh);
    draws.push_back(m_Draw);
    SetBlend(1, 1);
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleList, far), m_Draw.m_Mesh);
    draws.push_back(m_Draw);
    Device::Run(m_Output, draws);
    // On the left the near triangle gives 4 * 0.25 = 1. On the right the far one adds 8 first, and
    // the near one then makes 4 * 0.25 + 8 * 0.75 = 7, each with the factors of its own draw.
    EXPECT_EQ(TakeRows()[0], "11117777");
}

TEST_F(vSoftwareDeviceTest, WhereTwoFacesOfASurfaceMeetTheNearerOneStaysInFront) {
    AddDepth(F::D32F);
    m_Output.m_IsSortedByDepth = true;
    m_Draw.m_DepthStencil.m_DepthWrite = 0;
    SetBlend(4, 5);
    // They meet right behind the middles of a diagonal row of texels.
    constexpr float kEnd = 8 + 1.0f / 256;
    const auto getFace = [](float red, float depth, bool isTurned) {
        const Float4 color = {red, 0, 0, 0.5f};
        std::vector<Vertex> face = {{At(0, 0), color}, {At(kEnd, 0), color}, {At(0, kEnd), color}};
        face[0].m_Position[2] = depth;
        // Swapping two corners turns the winding and leaves the shape. The other face gets the
        // opposite one, as front and back of a closed shape have.
        if (isTurned) {
            std::swap(face[1], face[2]);
        }
        return face;
    };
    vCommandList triangles;
    triangles.Append({{}, vDrawCommand{6, 0}});
    m_Draw.m_Commands = &triangles;
    // The same pointer in each draw marks them as parts of one surface; its value just has to be
    // equal.
    m_Draw.m_Surface = this;
    for (const bool isTurned : {false, true}) {
        std::vector<Vertex> vertices = getFace(4, -0.5f, isTurned);
        const std::vector<Vertex> farther = getFace(8, 0.5f, !isTurned);
        vertices.insert(vertices.end(), farther.begin(), farther.end());
        vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleList, vertices), m_Draw.m_Mesh);
        // The same mesh twice, first without its front faces and then without its back faces.
        // Depending on the winding, the nearer face comes in the first draw or the second.
        std::vector<Device::Draw> apart(2, m_Draw);
        apart[0].m_Rasterizer.m_Flags |= Rasterizer::eCullFront;
        apart[1].m_Rasterizer.m_Flags |= Rasterizer::eCullBack;
        for (const std::vector<Device::Draw>& draws : {std::vector{m_Draw}, apart}) {
            vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {});
            Device::Run(m_Output, draws);
            for (uint32_t i = 0; i < kSide; ++i) {
                // The farther face gives 8 / 2 = 4, and the nearer one makes 4 / 2 + 4 / 2 = 4 of
                // it. The wrong order would give 5.
                EXPECT_EQ(GetRed(i, kSide - 1 - i), 8 / 4 + 4 / 2)
                    << i << ", " << isTurned << ", " << draws.size();
            }
        }
    }
}

// Whichever of both is drawn first, and where the face lies nearer than its edge in a texel's middle.
TEST_F(vSoftwareDeviceTest, SortedEdgesLieOnTheirFacesOrBehindGlass) {
    constexpr float kSlope = 0.01f;
    AddDepth(F::D32F);
    m_Output.m_IsSortedByDepth = true;
    m_Draw.m_DepthStencil.m_DepthWrite = 0;
    SetBlend(4, 5);
    std::vector<Device::Draw> draws(2, m_Draw);
    const Float4 glass = {4, 0, 0, 0.5f};
    // The same plane as in LinesAreSeenOnSurfaces, with a depth of 0 at x = 4, now half
    // transparent.
    vGraphicsCore::CreateMesh(nullptr,
                              DescribeMesh(T::TriangleList, {{At(-20, -20, -24 * kSlope), glass},
                                                             {At(60, -20, 56 * kSlope), glass},
                                                             {At(-20, 60, -24 * kSlope), glass}}),
                              draws[0].m_Mesh);
    vCommandList triangle;
    triangle.Append({{}, vDrawCommand{3, 0}});
    draws[0].m_Commands = &triangle;
    vCommandList line;
    line.Append({{}, vDrawCommand{2, 0}});
    draws[1].m_Commands = &line;
    // An edge on the glass or before it keeps its full 8. Four steps behind, it is seen through
    // the glass: half of 8 and half of 4 make 6.
    const struct {
        float m_Behind;  // in steps of the slope
        float m_Width;
        float m_Result;
    } cases[] = {{0, 1, 8}, {0, 3, 8}, {4, 1, 8 / 2 + 4 / 2}, {-4, 1, 8}};
    for (const auto& c : cases) {
        for (const float place : {4.05f, 4.95f}) {
            const float depth = (place - 4 + c.m_Behind) * kSlope;
            const Float4 color = {8, 0, 0, 1};
            vRstMesh::Desc edge =
                DescribeMesh(T::LineList, {{At(place, 1.5f, depth), color}, {At(place, 6.5f, depth), color}});
            edge.m_LiesOnFaces = true;
            vGraphicsCore::CreateMesh(nullptr, edge, draws[1].m_Mesh);
            draws[1].m_Rasterizer.m_LineWidth = c.m_Width;
            for (int order = 0; order < 2; ++order) {
                vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {});
                Device::Run(m_Output, draws);
                // Width 1 checks column 4, and width 3 also column 5, where the glass lies farther
                // back than the middle of the line.
                for (int x = 4; x < 4 + std::lround(c.m_Width + 1) / 2; ++x) {
                    EXPECT_EQ(GetRed(x, 3), c.m_Result) << c.m_Behind << ", " << c.m_Width << ", " << place;
                }
                // Sorting has to make the order of the draws meaningless, so both are tried, and
                // the second swap restores the first.
                std::swap(draws[0], draws[1]);
            }
        }
    }

    // Just before the edge; a point has no slope, whatever was drawn before it.
    vCommandList point;
    point.Append({{}, vDrawCommand{1, 0}});
    // Puts the point between the glass and the edge, with the glass's states. The edge is still
    // the last one of the loop, at (4.95 - 4 - 4) = -3.05 steps, and the point is at -3.5.
    draws.insert(draws.begin() + 1, draws[0]);
    draws[1].m_Commands = &point;
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::Points, {{At(4.5f, 3.5f, -3.5f * kSlope), glass}}),
                              draws[1].m_Mesh);
    vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {});
    Device::Run(m_Output, draws);
    // The point covers the edge by half. Had it taken over the slope of the glass before it, the
    // edge could pass as lying on it and would show 8.
    EXPECT_EQ(GetRed(4, 3), 8 / 2 + 4 / 2);
}

TEST_F(vSoftwareDeviceTest, CombinesBits) {
    m_Output.m_Colors[0].m_Texture = MakeTexture(F::RGBA8, kSide, kSide);
    vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {0.2f, 1, 0, 1});
    m_Draw.m_Blend.m_Targets[0].m_Logic = 1;
    m_Draw.m_Blend.m_Targets[0].m_LogicOp = 10;
    const std::vector<Vertex> corners = {{At(0, 0)}, {At(16, 0)}, {At(0, 16)}};
    Draw(T::TriangleList, corners);
    const uint8_t* const texel = vGraphicsCore::GetTextureData(m_Output.m_Colors[0].m_Texture, 0, 0);
    // 0.2 is stored as 51. Drawing white flips each bit: 51 becomes 204, 255 becomes 0 and 0
    // becomes 255.
    EXPECT_EQ(std::vector<int>(texel, texel + 4), (std::vector<int>{204, 0, 255, 0}));
    vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {0.2f, 1, 0, 1});
    // A fixed alpha replaces the combined one, so the last byte is 255 instead of 0.
    m_Draw.m_Alpha = 1;
    Draw(T::TriangleList, corners);
    EXPECT_EQ(std::vector<int>(texel, texel + 4), (std::vector<int>{204, 0, 255, 255}));
}

TEST_F(vSoftwareDeviceTest, DrawsWhereTheStencilIsMarked) {
    AddDepth(F::D24_S8);
    vDepthStencilState::Desc& state = m_Draw.m_DepthStencil;
    state.m_Stencil = 1;
    state.m_StencilMask = 255;
    state.m_StencilReference = 3;
    // Writes the 3 whether or not the depth test lets the texel through. The square has red 0, so
    // it marks texels 2 to 5 without a visible colour.
    state.m_Front = state.m_Back = {.m_Fail = vStencilOperation::Replace,
                                    .m_Pass = vStencilOperation::Replace,
                                    .m_Comparison = vComparison::Always};
    DrawSquare(0, 0, 0.5f);
    state.m_Front = state.m_Back = {.m_Comparison = vComparison::Equal};
    // Passes at any depth, which leaves the stencil alone to decide.
    state.m_Comparison = 7;
    DrawSquare(1);
    EXPECT_EQ(TakeRows(), (Rows{"........", "........", "..1111..", "..1111..", "..1111..", "..1111..",
                                "........", "........"}));
    // Counts clip shapes without ever passing, then draws inside of one.
    state.m_Front = state.m_Back = {.m_Fail = vStencilOperation::Increment};
    DrawSquare(1, 0, 0.25f);
    EXPECT_EQ(TakeRows(), kEmpty);
    state.m_Front = state.m_Back = {.m_Comparison = vComparison::Equal};
    // Just the inner 2 x 2 texels were counted up to 4.
    state.m_StencilReference = 4;
    DrawSquare(1);
    EXPECT_EQ(TakeRows(), (Rows{"........", "........", "........", "...11...", "...11...", "........",
                                "........", "........"}));
}

TEST_F(vSoftwareDeviceTest, StaysInScissorAndViewport) {
    // Left, top, right and bottom, with the last two outside. The square reaches three times as
    // far as the viewport, which cuts it at column 2 and rows 1 and 4.
    m_Output.m_Viewport = {2, 1, 20, 5};
    DrawSquare(1, 0, 3);
    EXPECT_EQ(TakeRows(), (Rows{"........", "..111111", "..111111", "..111111", "..111111", "........",
                                "........", "........"}));
    m_Output.m_Viewport = {2, 2, 6, 6};
    m_Draw.m_HasScissor = true;
    // The scissor may reach beyond the target on any side. With the viewport it leaves columns 3
    // to 5 and rows 2 and 3.
    m_Draw.m_Scissor = {3, -5, 100, 4};
    DrawSquare(1);
    EXPECT_EQ(TakeRows(), (Rows{"........", "........", "...111..", "...111..", "........", "........",
                                "........", "........"}));
}

// Of the picture, which may lie beside the target, too.
TEST_F(vSoftwareDeviceTest, WhatFillsTheViewportLooksAsDrawnByTheRasterizer) {
    constexpr uint32_t kWidth = 100;
    // Red, green and alpha change over the picture. Alpha falls from 1 to -1, so the program drops
    // the right half and both ways have to leave the same texels out.
    const std::vector<Vertex> corners = {{{-1, -1, 0, 1}, {0, 10, 3, 1}},
                                         {{1, -1, 0, 1}, {100, 20, 3, -1}},
                                         {{-1, 1, 0, 1}, {5, 90, 3, 1}},
                                         {{1, 1, 0, 1}, {105, 100, 3, -1}}};
    vGraphicsCore::CreateMesh(nullptr, DescribeMesh(T::TriangleStrip, corners), m_Draw.m_Mesh);
    vCommandList commands;
    commands.Append({{}, vDrawCommand{4, 0}});
    m_Draw.m_Commands = &commands;
    using Rectangles = std::pair<Device::Rectangle, Device::Rectangle>;
    // Viewports begin outside, are larger than the target, or miss it entirely to the right and
    // above. An empty rectangle means no limit.
    for (const auto& [viewport, scissor] : std::vector<Rectangles>{{{}, {}},
                                                                   {{-17, -3, 130, 12}, {}},
                                                                   {{20, 2, 90, 5}, {}},
                                                                   {{kWidth, 0, 2 * kWidth, 8}, {}},
                                                                   {{0, -8, 100, 0}, {}},
                                                                   {{}, {30, 3, 200, 6}},
                                                                   {{20, 2, 90, 5}, {0, 6, 100, 8}}}) {
        m_Output.m_Viewport = viewport;
        m_Draw.m_HasScissor = !scissor.IsEmpty();
        m_Draw.m_Scissor = scissor;
        std::array<std::vector<float>, 2> found;
        for (const bool fillsViewport : {false, true}) {
            // The same draw goes once through the rasterizer and once as a filled rectangle.
            m_Draw.m_FillsViewport = fillsViewport;
            // The second target holds the change of red between neighbours, so the comparison
            // covers that value, too.
            m_Output.m_Colors = {{MakeTexture(F::RGBA32F, kWidth, kSide)},
                                 {MakeTexture(F::R32F, kWidth, kSide)}};
            Device::Run(m_Output, {m_Draw});
            for (const auto& [target, channels] :
                 {std::pair(m_Output.m_Colors[0], 4), {m_Output.m_Colors[1], 1}}) {
                const auto* const texels =
                    reinterpret_cast<const float*>(vGraphicsCore::GetTextureData(target.m_Texture, 0, 0));
                found[fillsViewport].insert(found[fillsViewport].end(), texels,
                                            texels + channels * kWidth * kSide);
            }
        }
        for (size_t i = 0; i < found[0].size(); ++i) {
            ASSERT_NEAR(found[0][i], found[1][i], 1e-4) << viewport.m_Left << ' ' << i;
        }
    }
}

TEST_F(vSoftwareDeviceTest, WritesEachTargetAndLayer) {
    const uint32_t layers = MakeTexture(F::RGBA32F, kSide, kSide, 3);
    // Level 0 and layer 2, so layer 1 has to stay at 0.
    m_Output.m_Colors.push_back({layers, 0, 2});
    Draw(T::TriangleList, {{At(0, 0), {0, 0, 0, 1}}, {At(16, 0), {4, 0, 0, 1}}, {At(0, 16), {0, 0, 0, 1}}});
    const auto getRed = [&](uint32_t layer) {
        return *reinterpret_cast<const float*>(vGraphicsCore::GetTextureData(layers, 0, layer));
    };
    EXPECT_EQ(getRed(1), 0);
    // Red rises from 0 to 4 over 16 texels, which is 4 / 16 for each.
    EXPECT_FLOAT_EQ(getRed(2), 0.25f) << "from one texel to the next";
}

// A floor from below the eye to far away: half of its triangles lie behind the eye.
TEST_F(vSoftwareDeviceTest, CutsAtTheEyeAndKeepsPerspective) {
    const auto project = [](float x, float z, float depth) {  // eye at 0, looking along z; the floor 1 below
        // With z as the fourth coordinate, what lies at z < 0 is behind the eye. The third one
        // reaches the near plane at a distance of about 1.
        return Vertex{{x, -1, (z - 2) * 1.001f, z}, {depth, 0, 0, 1}};
    };
    Draw(T::TriangleStrip, {project(-1000, -100, -100), project(1000, -100, -100), project(-1000, 1000, 1000),
                            project(1000, 1000, 1000)});
    for (uint32_t y = 0; y < kSide; ++y) {
        // The row's direction meets the floor at this distance.
        const float slope = 1 - (static_cast<float>(y) + 0.5f) / kSide * 2;
        const float distance = slope > 0.002f && 1 / slope >= 1 ? 1 / slope : 0;
        for (const uint32_t x : {0u, 7u}) {
            // Red was given as the distance at the vertices, so it must come out as the distance
            // at each texel, at both borders alike. Blending it evenly over the picture would
            // fail.
            EXPECT_NEAR(GetRed(x, y), distance, 1e-3f * distance) << x << ", " << y;
        }
    }
}

TEST_F(vSoftwareDeviceTest, CutsWhereTheProgramSays) {
    // The value isn't used. A pointer that isn't null turns on the program's clip distance, which
    // is negative in columns 0 to 3.
    m_Draw.m_Constants = std::make_shared<int>();
    DrawSquare(1);
    EXPECT_EQ(TakeRows(), Rows(kSide, "....1111"));
}

TEST_F(vSoftwareDeviceTest, ReadsStoredIndices) {
    const std::vector<Vertex> vertices = {{At(0, 0)}, {At(9, 9)}, {At(0, 0)}, {At(2, 0)}, {At(0, 2)},
                                          {At(2, 2)}, {At(4, 4)}, {At(6, 4)}, {At(4, 6)}, {At(6, 6)}};
    vRstMesh::Desc mesh = DescribeMesh(T::TriangleStrip, vertices);
    // The command skips the two 9s and takes nine indices. Stored ones get 1 added and the
    // command's base vertex adds another 1, so 0 to 3 become vertices 2 to 5, the first square.
    const uint16_t narrow[] = {9, 9, 0, 1, 2, 3, 0xFFFF, 4, 5, 6, 7};
    mesh.m_IndexBuffer = MakeBuffer(narrow, sizeof(narrow));
    mesh.m_IndexSize = 4;
    // The mesh says 4 bytes for an index, but these are stored in 2. The mark 0xFFFF has to be
    // recognized in the stored width and before anything is added, or the strip would run on from
    // one square to the other.
    mesh.m_StoredIndices = {mesh.m_IndexBuffer, 0, 2, 1};
    vCommandList commands;
    commands.Append({{}, vDrawIndexedCommand{9, 2, 1}});
    Draw(mesh, commands);
    const Rows rows = {"11......", "11......", "........", "........",
                       "....11..", "....11..", "........", "........"};
    EXPECT_EQ(TakeRows(), rows);

    // The same vertices without stored indices: these are already larger by 1, and the mark has
    // all 32 bits set.
    const uint32_t wide[] = {1, 2, 3, 4, 0xFFFFFFFF, 5, 6, 7, 8};
    mesh.m_IndexBuffer = MakeBuffer(wide, sizeof(wide));
    mesh.m_StoredIndices = {};
    commands.Clear();
    commands.Append({{}, vDrawIndexedCommand{9, 0, 1}});
    Draw(mesh, commands);
    EXPECT_EQ(TakeRows(), rows);
}

TEST_F(vSoftwareDeviceTest, ReadsEveryAttributeFormat) {
    // Twice the value 1, as the format has it; fractions: the largest.
    const uint32_t one = 1;
    const float number = 1;
    const double longNumber = 1;
    // The bits of 1.0 as a half float.
    const uint16_t half = 0x3C00;
    const uint8_t ones[] = {1, 1, 1, 1};
    const uint8_t bytes[] = {0x7F, 0x7F, 0x7F, 0x7F};
    const uint8_t unsignedBytes[] = {0xFF, 0xFF, 0xFF, 0xFF};
    const uint16_t shortOne = 1;
    const uint16_t largest = 0x7FFF;
    const uint16_t unsignedLargest = 0xFFFF;
    const struct {
        uint32_t m_Format;
        const void* m_Data;
        size_t m_Size;
    } cases[] = {{0, &number, 4},    {4, &half, 2},     {7, &longNumber, 8},       {11, ones, 4},
                 {12, ones, 4},      {13, bytes, 4},    {14, unsignedBytes, 4},    {15, &shortOne, 2},
                 {17, &shortOne, 2}, {19, &largest, 2}, {21, &unsignedLargest, 2}, {23, &one, 4},
                 {27, &one, 4}};
    for (const auto& c : cases) {
        vRstMesh::Desc mesh = DescribeMesh(T::TriangleList, {{At(0, 0)}, {At(16, 0)}, {At(0, 16)}});
        // Sixteen bytes filled with copies of the value, so formats with one component and with
        // several can read from the same kind of buffer.
        std::vector<uint8_t> data(16);
        for (size_t i = 0; i + c.m_Size <= data.size(); i += c.m_Size) {
            std::memcpy(data.data() + i, c.m_Data, c.m_Size);
        }
        // A stride of 0 gives each of the three vertices the same colour, read from slot 1.
        mesh.m_VertexBuffers[1] = {MakeBuffer(data.data(), data.size()), 0, 0, 1};
        mesh.m_VertexBufferCount = 2;
        mesh.m_Layout.m_Attributes[1] = {"_SBColor", c.m_Format, 1, 0};
        vCommandList commands;
        commands.Append({{}, vDrawCommand{3, 0}});
        Draw(mesh, commands);
        EXPECT_EQ(TakeRows(), kFull) << c.m_Format;
    }
}

TEST_F(vSoftwareDeviceTest, BadInputDrawsNothing) {
    const std::vector<Vertex> whole = {{At(0, 0)}, {At(16, 0)}, {At(0, 16)}};
    const vRstMesh::Desc good = DescribeMesh(T::TriangleList, whole);
    vCommandList commands;
    commands.Append({{}, vDrawCommand{3, 0}});

    // Each of these breaks one field of a mesh that draws well otherwise: a missing buffer,
    // offsets that would overflow or leave too little data, a slot and a format without meaning,
    // and an unknown topology.
    const std::function<void(vRstMesh::Desc&)> damages[] = {
        [](auto& mesh) { mesh.m_VertexBuffers[0].m_Buffer = 0x7FFFFFFF; },
        [](auto& mesh) { mesh.m_VertexBuffers[0].m_Offset = ~uint64_t{0}; },
        [](auto& mesh) { mesh.m_VertexBuffers[0].m_Offset = 1; },
        [](auto& mesh) { mesh.m_VertexBuffers[0].m_Slot = 3; },
        [](auto& mesh) { mesh.m_Layout.m_Attributes[0].m_Format = 77; },
        [](auto& mesh) { mesh.m_Layout.m_Attributes[1].m_Offset = 0xFFFFFFFF; },
        [](auto& mesh) { mesh.m_Topology = static_cast<T::Type>(99); },
    };
    for (size_t i = 0; i < std::size(damages); ++i) {
        vRstMesh::Desc mesh = good;
        damages[i](mesh);
        Draw(mesh, commands);
        EXPECT_EQ(TakeRows(), kEmpty) << i;
    }

    commands.Clear();
    // In 32 bits this count and first vertex add up to 0, and the next command's to 2. Both would
    // look harmless if the sum wrapped around.
    commands.Append({{}, vDrawCommand{0xFFFFFFFF, 1}});
    commands.Append({{}, vDrawCommand{3, 0xFFFFFFFF}});
    commands.Append({{}, vDrawIndexedCommand{0xFFFFFFFF, 1, 0}});
    vRstMesh::Desc mesh = good;
    Draw(mesh, commands);
    // The indices hold vertices beyond the buffer, the mark for a restart and a number with the
    // highest bit set, and the command asks for more of them than there are.
    const uint32_t indices[] = {0, 0, 1, 3, 0xFFFFFFFF, 0x80000000, 1};
    mesh.m_IndexBuffer = MakeBuffer(indices, sizeof(indices));
    mesh.m_IndexSize = 4;
    Draw(mesh, commands);
    EXPECT_EQ(TakeRows(), kEmpty);

    for (const float bad : {kNaN, std::numeric_limits<float>::infinity(), 3e38f}) {
        for (size_t i = 0; i < 4; ++i) {
            std::vector<Vertex> vertices = whole;
            vertices[1].m_Position[i] = bad;
            for (const T::Type topology : {T::Points, T::LineStrip, T::TriangleList}) {
                // Made of the bad vertex alone, the shape must leave nothing. For the mix with
                // good vertices the picture isn't compared, and it is cleared after the loop.
                Draw(topology, {vertices[1], vertices[1], vertices[1]});
                EXPECT_EQ(TakeRows(), kEmpty) << bad << ", " << i;
                Draw(topology, vertices);
            }
        }
    }
    TakeRows();

    // Columns 4 to 7 of this viewport lie on the target, but one as wide as this draws nothing at
    // all.
    m_Output.m_Viewport = {4, 0, std::numeric_limits<int32_t>::max(), 8};
    DrawSquare(1);
    EXPECT_EQ(TakeRows(), kEmpty);
    m_Output.m_Viewport = {};

    m_Draw.m_Mesh = 0x7FFFFFFF;
    m_Draw.m_Commands = &commands;
    // An unknown mesh and a draw without anything set have to pass without harm to the target.
    Device::Run(m_Output, {m_Draw, {}});
    const uint32_t target = m_Output.m_Colors[0].m_Texture;
    // A missing texture, level or layer stops the whole draw, so the good target beside it stays
    // empty as well. Handle 0 means no target in that place, and the other one is drawn as usual.
    const Device::Target targets[] = {{0x7FFFFFFF, 0, 0}, {target, 1, 0}, {target, 0, 1}, {}};
    for (const Device::Target& bad : targets) {
        m_Output.m_Colors = {{target}, bad};
        DrawSquare(1);
        EXPECT_EQ(TakeRows(), bad.m_Texture != 0 ? kEmpty : kFull);
    }
}

// Far beyond the target, its part of a triangle is still right.
TEST_F(vSoftwareDeviceTest, HugeCoordinatesAreClipped) {
    // The left side runs exactly along x = 4. Errors from cutting such a large triangle would move
    // it by whole columns.
    const float far = 1e9f;
    Draw(T::TriangleList, {{At(4, -far)}, {At(far, 4)}, {At(4, far)}});
    EXPECT_EQ(TakeRows(), Rows(kSide, "....1111"));
    Draw(T::LineList, {{At(-far, 3.5f)}, {At(far, 3.5f)}});
    EXPECT_EQ(TakeRows()[3], "11111111");
}

TEST_F(vSoftwareDeviceTest, ThreadsDontChangeThePicture) {
    constexpr uint32_t width = 150;
    constexpr uint32_t height = 100;
    // Starts from its default seed, so the scene is the same in each run.
    std::minstd_rand random;
    std::uniform_real_distribution<float> place(-1.2f, 1.2f);
    std::uniform_real_distribution<float> size(-0.1f, 0.1f);
    std::vector<Vertex> vertices;
    for (uint32_t i = 0; i < 1500; ++i) {
        const Float4 center = {place(random), place(random), place(random), 1};
        for (uint32_t corner = 0; corner < 3; ++corner) {
            // One triangle in a hundred is 20 times as large and reaches over many tiles, where
            // different threads meet.
            const float reach = i % 100 == 0 ? 20.0f : 1.0f;
            // The last coordinate lies between 0.5 and 1.5, which gives the triangles perspective.
            vertices.push_back({{center[0] + size(random) * reach, center[1] + size(random) * reach,
                                 center[2] + size(random), 1 + 5 * size(random)},
                                {place(random), place(random), place(random), 0.5f}});
        }
    }
    AddDepth(F::D32F);
    m_Draw.m_Rasterizer.m_SlopeBias = 1.1f;
    m_Draw.m_Rasterizer.m_LineWidth = 5;
    const auto draw = [&](size_t threads) {
        // Limits the threads until the end of this call. Each call also gets new textures, so the
        // runs share no depths.
        const tbb::global_control control(tbb::global_control::max_allowed_parallelism, threads);
        m_Output.m_Colors = {{MakeTexture(F::RGBA8, width, height)}};
        m_Output.m_DepthStencil = {MakeTexture(F::D32F, width, height)};
        vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, {});
        Draw(T::TriangleList, vertices);
        Draw(T::LineList, vertices);  // they look at the faces in other tiles
        const uint8_t* const texels = vGraphicsCore::GetTextureData(m_Output.m_Colors[0].m_Texture, 0, 0);
        return std::vector<uint8_t>(texels, texels + size_t{width} * height * 4);
    };
    for (const bool isBlended : {false, true}) {
        if (isBlended) {
            SetBlend(4, 5);
        }
        const std::vector<uint8_t> alone = draw(1);
        // Guards against a comparison of two empty pictures: some bytes are 0, but fewer than half
        // of them.
        EXPECT_GT(std::count(alone.begin(), alone.end(), 0), 0);
        EXPECT_LT(std::count(alone.begin(), alone.end(), 0), 2 * ptrdiff_t{width} * height);
        EXPECT_TRUE(alone == draw(8)) << isBlended;
    }
}

// The usual formats are mixed by themselves, many texels at once.
TEST_F(vSoftwareDeviceTest, BytesAreMixedLikeFloats) {
    constexpr uint32_t kWidth = 150;
    constexpr uint32_t kHeight = 5;
    // The first pair replaces what is there and is drawn with blending off; the others mix by
    // alpha, by fixed factors, or by both.
    constexpr std::pair<uint32_t, uint32_t> kFactors[] = {{1, 0}, {4, 5}, {1, 5}, {6, 0}, {1, 1}};
    for (const auto& [source, stored] : kFactors) {
        const auto draw = [&](F::Type format) {
            const uint32_t texture = m_Output.m_Colors[0].m_Texture = MakeTexture(format, kWidth, kHeight);
            vTextureOperations::Clear(texture, 0, 0, {0.3, 0.6, 0.9, 0.5});
            SetBlend(source, stored);
            m_Draw.m_Blend.m_Targets[0].m_Blend = stored != 0 || source != 1;
            // Without blending the alpha is fixed at 1, so that case covers writing a constant
            // alpha as well.
            m_Draw.m_Alpha = m_Draw.m_Blend.m_Targets[0].m_Blend == 0 ? std::optional(1.0f) : std::nullopt;
            // The sides are slanted and leave parts of the target free, so runs of texels begin
            // and end at changing columns, and the cleared colour is compared, too.
            Draw(T::TriangleStrip, {{{-1, -0.9f, 0, 1}, {0, 0, 0, 0}},
                                    {{0.8f, -1, 0, 1}, {0, 0, 0, 0}},
                                    {{-0.9f, 1, 0, 1}, {0, 0, 0, 0}},
                                    {{1, 0.7f, 0, 1}, {1, 0.5f, 0.2f, 0.9f}}});
            return vGraphicsCore::GetTextureData(texture, 0, 0);
        };
        // Points into the texture of that draw, which stays while the byte formats are drawn into
        // others.
        const auto* const floats = reinterpret_cast<const float*>(draw(F::RGBA32F));
        for (const F::Type format : {F::RGBA8, F::BGRA8}) {
            const uint8_t* const bytes = draw(format);
            for (uint32_t i = 0; i < kWidth * kHeight * 4; ++i) {
                // BGRA8 has red and blue exchanged. Flipping the bit of value 2 turns channel 0
                // into 2 and 2 into 0; the odd ones, green and alpha, keep their places.
                const uint32_t channel = format == F::BGRA8 && i % 2 == 0 ? i ^ 2 : i;
                // Bytes end at 0 and 255, so the floats are cut to the same range first. A
                // difference of one step is allowed for rounding.
                ASSERT_NEAR(bytes[i], std::clamp(floats[channel], 0.0f, 1.0f) * 255, 1.01f)
                    << source << " " << stored << " " << i;
            }
        }
    }
}
