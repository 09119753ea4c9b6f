/*
 * Draws scenes on the software device twice, with all draws and with those that TakeOut leaves,
 * and checks that the picture is the same and that enough draws are gone. Scene makes random draws
 * from a seed and can turn them into marks or walls; CountSeen clears, draws and compares. TakeOut
 * shortens the scene's own list, so a scene is counted once and has to be changed before that. The
 * fixture's parameter is the depth format, and for some formats no draw may be taken out.
 */
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>
#include <Kiln/programs/vPrograms.h>
#include <Kiln/vConstantBuffers.h>
#include <Kiln/vHiddenDraws.h>
#include <Kiln/vMaterial.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <deque>
#include <random>

namespace {

using Device = vSoftwareDevice;
using Rasterizer = vRasterizerState;

constexpr uint32_t kWidth = 150;
constexpr uint32_t kHeight = 100;

uint32_t MakeBuffer(const void* data, size_t size) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = size;
    desc.m_Data = data;
    uint32_t handle = 0;
    vGraphicsCore::CreateBuffer(nullptr, desc, handle);
    return handle;
}

// Blocks and their edges, scattered before the eye, beside it and behind it.
class Scene {
public:
    static constexpr uint32_t kCount = 3000;

    explicit Scene(uint32_t seed) : m_Random(seed) {
        std::vector<std::array<float, 3>> corners;
        // Bits 0, 1 and 2 of i choose the signs of x, y and z: corner 5 is (1, -1, 1).
        for (uint32_t i = 0; i < 8; ++i) {
            corners.push_back({i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 1.0f : -1.0f});
        }
        const std::vector<uint16_t> triangles = {0, 2, 1, 1, 2, 3, 4, 5, 6, 5, 7, 6, 0, 1, 4, 1, 5, 4,
                                                 2, 6, 3, 3, 6, 7, 0, 4, 2, 2, 4, 6, 1, 3, 5, 3, 7, 5};
        const std::vector<uint16_t> edges = {0, 1, 2, 3, 4, 5, 6, 7, 0, 2, 1, 3,
                                             4, 6, 5, 7, 0, 4, 1, 5, 2, 6, 3, 7};
        const uint32_t vertices = MakeBuffer(corners.data(), corners.size() * sizeof(corners[0]));
        m_Blocks = _MakeMesh(vertices, triangles, vGeometryTopology::TriangleList);
        m_Edges = _MakeMesh(vertices, edges, vGeometryTopology::LineList);
        m_TriangleCommands.Append({{}, vDrawIndexedCommand{static_cast<uint32_t>(triangles.size()), 0, 0}});
        m_EdgeCommands.Append({{}, vDrawIndexedCommand{static_cast<uint32_t>(edges.size()), 0, 0}});

        const auto material =
            ONK::vSmartPtr<vMaterial>(vMaterial::CreateInstance(vEffect::CreateInstance({})));
        // The options add up on one material, and each Bind comes before the next option is set:
        // entry 0 has no alpha test, entry 1 has it. _AddDraw picks one by hasHoles.
        for (const char* const option : {"GlobalGASColor", "AlphaTest"}) {
            material->SetOptions(vShaderOptions::EnableOption(material->GetOptions(), option, 1));
            m_Materials.push_back(GetSurfaceProgram().Bind({*material, {}, vConstantBuffers(), 0, 0}));
        }
        for (uint32_t i = 0; i < kCount; ++i) {
            _AddDraw();
        }
    }

    // As in a scene of molecules, whose unit is the metre.
    void MakeSmall() {
        // Scaling the whole matrix scales w too, so points keep their place on the screen, and a
        // power of two leaves the digits alone. All that differs is how near to 0 the coordinates
        // are.
        for (vDrawValues& values : m_Values) {
            for (double& value : values.m_WorldViewProjection) {
                value *= 0x1p-30;
            }
        }
    }

    // In place of the draws: the marks of so many parts in the map of highlighted elements. Some of the later
    // ones are lines without faces, which only write red.
    void TurnIntoMarks(uint8_t partCount) {
        for (size_t i = 0; i < m_Draws.size(); ++i) {
            Device::Draw& draw = m_Draws[i];
            // With two parts the values alternate: 1, 2, 1, 2. None is 0.
            m_Values[i].m_Mark.m_Outline = static_cast<uint8_t>(1 + i % partCount);
            vBlendState::Target& target = draw.m_Blend.m_Targets[0];
            draw.m_Program = &GetSurfaceProgram().GetMarking();
            draw.m_DepthStencil.m_Comparison = vComparison::LessEqual;
            // This reads the blend flag that the next line clears, so their order matters: blended
            // edges get mask 1, the rest 15.
            target.m_WriteMask = target.m_Blend != 0 && draw.m_Mesh == m_Edges ? 1 : 15;
            target.m_Blend = 0;
        }
    }

    // In place of the draws: ten walls of 60 blocks, from the depth -lastDepth on.
    void BuildWalls(float lastDepth) {
        // None of the first 600 draws blends or has another comparison, since _AddDraw does that
        // only past the first half. Their constants still point to the values with the same index.
        m_Draws.resize(600);
        for (size_t i = 0; i < m_Draws.size(); ++i) {
            // Blocks stand 0.2 apart and are 2 * 0.0985 = 0.197 wide, so the gap of 0.003 is under
            // a quarter of a pixel at 75 pixels a unit. Depth runs evenly from -lastDepth to
            // lastDepth: with -0.9 the first wall is at 0.9, and the last, at -0.9, is foremost.
            const float x = (static_cast<float>(i % 10) - 4.5f) / 5;
            const float y = (static_cast<float>(i / 10 % 6) - 2.5f) / 3;
            const float depth = lastDepth * (static_cast<float>(i / 60) - 4.5f) / 4.5f;
            m_Values[i].m_Material = m_Materials[0].get();
            m_Values[i].m_WorldViewProjection = {0.0985f, 0, 0,     0, 0, 0.164f, 0,     0,
                                                 0,       0, 0.01f, 0, x, y,      depth, 1};
            Device::Draw& draw = m_Draws[i];
            draw.m_Mesh = m_Blocks;
            draw.m_Commands = &m_TriangleCommands;
            draw.m_Rasterizer = {.m_Flags = Rasterizer::eFrontFace | Rasterizer::eSolidFill,
                                 .m_SlopeBias = 1};
            draw.m_HasScissor = false;
        }
    }

    // In the middle of a block of the foremost wall. It lies behind its front by less than its coordinates
    // are rounded, which are far from 0.
    void AddSign() {
        constexpr float kFar = 100000;
        const std::vector<std::array<float, 3>> corners = {
            {-1, -1, kFar}, {1, -1, kFar}, {-1, 1, kFar}, {1, 1, kFar}};
        // BuildWalls has to come first. It cuts the draws to 600 but not the values, so the next
        // index is there to use.
        vDrawValues& values = m_Values[m_Draws.size()];
        values.m_Material = m_Materials[0].get();
        // The far coordinate cancels out: 0.01 * kFar is 1000, and the offset takes it away again
        // and leaves -0.91 + 3e-5, just behind the wall's front at -0.9 - 0.01. Floats near 1000
        // are about 6e-5 apart, so rounding can put the sign on either side.
        values.m_WorldViewProjection = {
            0.03, 0, 0, 0, 0, 0.03, 0, 0, 0, 0, 0.01, 0, 0.12, 0.2, -0.91 + 3e-5 - 0.01 * kFar, 1};
        Device::Draw& draw = m_Draws.emplace_back(m_Draws[0]);
        draw.m_Constants = std::shared_ptr<const void>(std::shared_ptr<void>(), &values);
        draw.m_Mesh = _MakeMesh(MakeBuffer(corners.data(), corners.size() * sizeof(corners[0])),
                                {0, 1, 2, 1, 3, 2}, vGeometryTopology::TriangleList);
        m_SignCommands.Append({{}, vDrawIndexedCommand{6, 0, 0}});
        // The draw keeps only a pointer, so the commands are a member and not a local.
        draw.m_Commands = &m_SignCommands;
    }

    std::vector<Device::Draw> m_Draws;

private:
    static uint32_t _MakeMesh(uint32_t vertices, const std::vector<uint16_t>& indices,
                              vGeometryTopology::Type topology) {
        vRstMesh::Desc desc;
        desc.m_Topology = topology;
        desc.m_VertexBufferCount = 1;
        desc.m_VertexBuffers[0] = {vertices, 0, 3 * sizeof(float), 0};
        desc.m_Layout.m_Count = 1;
        desc.m_Layout.m_Attributes[0] = {"_SBPosition", 2, 0, 0};
        desc.m_IndexBuffer = MakeBuffer(indices.data(), indices.size() * sizeof(uint16_t));
        desc.m_IndexSize = sizeof(uint16_t);
        uint32_t handle = 0;
        vGraphicsCore::CreateMesh(nullptr, desc, handle);
        return handle;
    }

    // Draws take random numbers in a fixed order, so one more call changes all that follow, and
    // with them the counts that the tests limit.
    float _Get(float least, float greatest) {
        return std::uniform_real_distribution<float>(least, greatest)(m_Random);
    }
    bool _Happens(float probability) { return _Get(0, 1) < probability; }

    void _AddDraw() {
        vDrawValues& values = m_Values.emplace_back();
        const bool hasHoles = _Happens(0.1f);
        values.m_Material = m_Materials[hasHoles].get();
        values.m_PushConstants = std::bit_cast<std::array<uint32_t, 4>>(
            std::array{_Get(0, 1), _Get(0, 1), _Get(0, 1), _Happens(0.9f) ? 1.0f : 0.0f});
        values.m_PushConstantCount = 4;
        // Turned around the line of sight. The eye looks along z, and w is the distance.
        const float size = std::exp(_Get(-4, 0.5f));
        const float angle = _Get(0, 6);
        const float x = std::cos(angle) * size;
        const float y = std::sin(angle) * size;
        const float distance = _Get(-1, 20);
        const float depth = size * _Get(0.01f, 3);
        // Gives w = depth * z + distance and a clip depth of 1.05 * w - 1, so the depth after
        // division is 1.05 - 1 / w: 0.55 at w = 2 and 1 at w = 20. Distances from -1 on put some
        // draws behind the eye or across the plane w = 0.
        values.m_WorldViewProjection = {x,
                                        y,
                                        0,
                                        0,
                                        -y,
                                        x,
                                        0,
                                        0,
                                        0,
                                        0,
                                        1.05f * depth,
                                        depth,
                                        _Get(-8, 8),
                                        _Get(-8, 8),
                                        1.05f * distance - 1,
                                        distance};

        Device::Draw& draw = m_Draws.emplace_back();
        const bool isBlock = _Happens(0.6f);
        draw.m_Program = &GetSurfaceProgram();
        // Points to the values without owning them, so m_Values has to outlive the use of the
        // draws.
        draw.m_Constants = std::shared_ptr<const void>(std::shared_ptr<void>(), &values);
        draw.m_Mesh = isBlock ? m_Blocks : m_Edges;
        draw.m_Commands = isBlock ? &m_TriangleCommands : &m_EdgeCommands;
        draw.m_Rasterizer.m_Flags = Rasterizer::eFrontFace | (_Happens(0.9f) ? Rasterizer::eSolidFill : 0u) |
                                    (_Happens(0.3f) ? vRasterizerState::eCullBack : 0u);
        draw.m_Rasterizer.m_LineWidth = _Happens(0.1f) ? 15.0f : _Happens(0.5f) ? 2.0f : 1.0f;
        draw.m_Rasterizer.m_SlopeBias = _Happens(0.1f) ? -9.0f : 1.1f;
        draw.m_DepthStencil.m_DepthTest = draw.m_DepthStencil.m_DepthWrite = 1;
        draw.m_DepthStencil.m_Comparison = vComparison::LessEqual;
        draw.m_Blend.m_Targets[0].m_WriteMask = 15;
        // Some of the later ones show what others leave, and the last ones may lie behind others.
        if (m_Draws.size() > kCount / 2 && _Happens(0.05f)) {
            // One and one add the colours, so what lies behind still shows and has to be drawn.
            draw.m_Blend.m_Targets[0].m_Blend = 1;
            draw.m_Blend.m_Targets[0].m_SrcColor = draw.m_Blend.m_Targets[0].m_DstColor = vBlendFactor::One;
        }
        if (m_Draws.size() > kCount * 15 / 16 && _Happens(0.05f)) {
            // Passes only behind what is already there, so it depends on the depths that earlier
            // draws left.
            draw.m_DepthStencil.m_Comparison = vComparison::Greater;
        }
        draw.m_HasScissor = _Happens(0.2f);
        draw.m_Scissor = {0, 0, kWidth / 2, kHeight};
    }

    std::mt19937 m_Random;
    uint32_t m_Blocks = 0;
    uint32_t m_Edges = 0;
    vCommandList m_TriangleCommands;
    vCommandList m_EdgeCommands;
    vCommandList m_SignCommands;
    std::vector<std::shared_ptr<const void>> m_Materials;
    // A deque, because draws keep pointers to its elements, which adding at the end does not move.
    std::deque<vDrawValues> m_Values;
};

class vHiddenDrawsTest : public testing::TestWithParam<vTextureFormat::Type> {
protected:
    vHiddenDrawsTest() {
        m_Output.m_Colors = {{_MakeTarget(vTextureFormat::RGBA8)}};
        m_Output.m_DepthStencil = {_MakeTarget(GetParam())};
    }

    void Clear() {
        vTextureOperations::Clear(m_Output.m_Colors[0].m_Texture, 0, 0, {1, 0, 0, 0});
        vTextureOperations::Clear(m_Output.m_DepthStencil.m_Texture, 0, 0, 1.0f, uint8_t{0});
    }
    // Colours and depths.
    std::array<std::vector<uint8_t>, 2> Read() const {
        const auto read = [](uint32_t texture, vTextureFormat::Type format) {
            const uint8_t* const texels = vGraphicsCore::GetTextureData(texture, 0, 0);
            // Copies the bytes, so the second run cannot change what was read after the first.
            return std::vector(texels, texels + kWidth * kHeight * vTextureFormat::GetInfo(format).m_Bytes);
        };
        return {read(m_Output.m_Colors[0].m_Texture, vTextureFormat::RGBA8),
                read(m_Output.m_DepthStencil.m_Texture, GetParam())};
    }

    // How many draws are left. The picture stays, but for the depths of marks.
    size_t CountSeen(Scene& scene) {
        // Asked before TakeOut, which may remove the first draw.
        const bool areMarks = scene.m_Draws[0].m_Program != &GetSurfaceProgram();
        Clear();
        Device::Run(m_Output, scene.m_Draws);
        const auto expected = Read();
        Clear();
        vHiddenDraws::TakeOut(m_Output, m_Viewport, scene.m_Draws, m_Memory);
        Device::Run(m_Output, scene.m_Draws);
        const auto [colors, depths] = Read();
        EXPECT_EQ(colors, expected[0]);
        EXPECT_TRUE(areMarks || depths == expected[1]);
        return scene.m_Draws.size();
    }

    Device::Output m_Output;
    const vDrawViewport m_Viewport{{0, 0, kWidth, kHeight}, {0, 1}};
    // Kept from one scene to the next within a test, so leftovers must not affect the result.
    std::vector<vDrawState> m_Memory;

private:
    static uint32_t _MakeTarget(vTextureFormat::Type format) {
        uint32_t handle = 0;
        vGraphicsCore::CreateTexture(nullptr, {vTexture::Type2D, format, 71, kWidth, kHeight, 1, 1, false},
                                     {}, handle);
        return handle;
    }
};

using vUnreadDepthsTest = vHiddenDrawsTest;

}  // namespace

TEST_P(vHiddenDrawsTest, ManyAreLeftOutAndThePictureStays) {
    size_t left = 0;
    constexpr uint32_t kScenes = 12;
    for (uint32_t seed = 0; seed < kScenes; ++seed) {
        SCOPED_TRACE(seed);
        Scene scene(seed);
        if (seed % 2 != 0) {
            scene.MakeSmall();
        }
        left += CountSeen(scene);
    }
    // At least 30% have to go: the limit is 25200 of 36000 draws.
    EXPECT_LT(left, kScenes * Scene::kCount * 7 / 10);
}

TEST_P(vHiddenDrawsTest, MarksWithoutHolesHideOthers) {
    // The second number is the share that has to be undercut: 1500 of 3000 draws for one part,
    // 2100 for two.
    for (const auto& [partCount, most] : {std::pair(1, 0.5), std::pair(2, 0.7)}) {
        Scene scene(1);
        scene.TurnIntoMarks(static_cast<uint8_t>(partCount));
        EXPECT_LT(static_cast<double>(CountSeen(scene)), most * Scene::kCount) << partCount;
    }
}

TEST_P(vHiddenDrawsTest, FewWallsAreWorthItWhenTheyComeFromTheBackToTheFront) {
    for (const float lastDepth : {-0.9f, 0.9f}) {
        Scene scene(0);
        scene.BuildWalls(lastDepth);
        // Holds both ways: from back to front, fewer than 200 of the 600 may stay; from front to
        // back, at least 200 have to.
        EXPECT_EQ(CountSeen(scene) < 200, lastDepth < 0);
    }
}

TEST_P(vHiddenDrawsTest, ASignInOnePlaneWithAWallIsSeen) {
    Scene scene(0);
    scene.BuildWalls(-0.9f);
    scene.AddSign();
    // A sign taken out by mistake would show up in the colours that CountSeen compares.
    EXPECT_LT(CountSeen(scene), 200u);
}

INSTANTIATE_TEST_SUITE_P(Formats, vHiddenDrawsTest,
                         testing::Values(vTextureFormat::D24_S8, vTextureFormat::D32F,
                                         vTextureFormat::D32F_S8));

TEST_P(vUnreadDepthsTest, AllDrawsStay) {
    Scene scene(0);
    Clear();
    vHiddenDraws::TakeOut(m_Output, m_Viewport, scene.m_Draws, m_Memory);
    EXPECT_EQ(scene.m_Draws.size(), Scene::kCount);
}

// The fixture is the same under another name, which makes a suite of its own, so these formats
// meet only AllDrawsStay.
INSTANTIATE_TEST_SUITE_P(Formats, vUnreadDepthsTest,
                         testing::Values(vTextureFormat::D16, vTextureFormat::D24));
