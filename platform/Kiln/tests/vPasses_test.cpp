/*
 * Runs passes described as JSON text through the fixture and checks what they leave in textures,
 * buffers and the frame record. Read takes the passes and, as its second text, the resources; Run
 * then executes a frame and returns its record, whose outcomes tell why a pass did not run. Get
 * reads one texel by x, y, slice and mip. Resources are looked up by name in the runtime, which
 * frees its persistent ones at its end.
 */
#include <Kiln/vPassProgram.h>
#include <Kiln/vRenderDataRef.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <bit>

#include "FrameTest.h"
#include "Reports.h"

namespace {

using vPassesTest = FrameTest;

// Sizes form a chain: Half scales Color, which scales the back buffer. Slice has no memory of its
// own and shows the second of the two slices of Color, so writing its slice 0 changes slice 1 of
// Color. Buffer holds 16 bytes, or four words.
constexpr char kTargets[] = R"(
    {"Name": "Color", "Type": "RenderTarget", "Format": "RGBA8", "Target": "Texture2D", "SizeReference": "BackBuffer",
     "SizeMode": "ScaleParent", "Width": 1, "Height": 1, "Depth": 2, "Context": "SharedTemporary", "SwapchainID": 0},
    {"Name": "Half", "Type": "RenderTarget", "Format": "RGBA8", "SizeReference": "Color", "SizeMode": "ScaleParent",
     "Width": 0.5, "Height": 0.5, "MipLevels": 2},
    {"Name": "Fixed", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 3, "Height": 2},
    {"Name": "Sharp", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 5, "Height": 4},
    {"Name": "Slice", "Type": "RenderTarget", "Format": "RGBA8", "TextureView": true, "ViewOf": "Color",
     "ViewFirstSlice": 1, "ViewFirstMip": 0, "ViewSliceCount": 1, "ViewMipCount": 1},
    {"Name": "Z", "Type": "RenderTarget", "Format": "D32F_S8", "Width": 1, "Height": 1},
    {"Name": "Buffer", "Type": "UnorderedBuffer", "FixedSize": 16})";

TEST_F(vPassesTest, TargetsHaveTheSizeOfTheirMode) {
    Read("", kTargets);
    const auto getSize = [this](const char* name) {
        const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(m_Runtime->GetTexture(name));
        return desc != nullptr ? std::pair(desc->m_Width, desc->m_Height) : std::pair(0u, 0u);
    };
    EXPECT_EQ(getSize("BackBuffer"), std::pair(8u, 4u));
    EXPECT_EQ(getSize("Color"), std::pair(8u, 4u));
    EXPECT_EQ(getSize("Half"), std::pair(4u, 2u));
    EXPECT_EQ(getSize("Fixed"), std::pair(3u, 2u));
    EXPECT_EQ(m_Runtime->GetTexture("Slice"), m_Runtime->GetTexture("Color"));
    EXPECT_EQ(m_Runtime->GetTexture("Nothing"), 0u);
    EXPECT_NE(m_Runtime->GetTexture("BackBufferZ"), m_Runtime->GetTexture("BackBufferColor"));

    // Only the render buffer is resized; Half follows through Color: 20 x 10 times 0.5 is 10 x 5.
    vPassResourceManager::ResizeRenderBuffer(m_RenderBuffer, 20, 10);
    EXPECT_EQ(getSize("Half"), std::pair(10u, 5u));
}

TEST_F(vPassesTest, ClearsFillExactlyWhatTheyName) {
    // Slice -1 stands for all slices and Offset -1 for the whole buffer. The second pass writes
    // over part of the first: slice 0 of the view is slice 1 of Color, which turns green while
    // slice 0 stays red. In the same way the fourth pass sets only depth and must leave the
    // stencil of 7 that the third wrote.
    Read(
        R"({"Action": "Clear", "ClearColor": [1, 0, 0, 1], "Slice": -1, "Name": "all", "RenderTargets": ["Color"]},
            {"Action": "Clear", "ClearColor": [0, 1, 0, 0.5], "Slice": 0, "RenderTargets": ["Slice", "BackBuffer"]},
            {"Action": "Clear", "ClearZ": 0.25, "StencilRef": 7, "Slice": 0, "DepthStencilTargets": ["Z"]},
            {"Action": "Clear", "ClearZ": 0.5, "Slice": 0, "DepthTargets": ["Z"]},
            {"Action": "ClearBuffer", "Buffer": "Buffer", "Offset": -1, "Type": "Int", "Value": -1},
            {"Action": "ClearBuffer", "Buffer": "Buffer", "Offset": 4, "Type": "UInt", "Value": 5},
            {"Action": "RenderFullscreen", "MaterialName": "m", "ClearColor": [0, 0, 1, 1],
             "RenderTargets": ["Half"], "RenderTargetSlices": [0], "RenderTargetMipSlice": 1})",
        kTargets);
    for (const vFrameRecord::Pass& pass : Run().m_Passes) {
        EXPECT_EQ(pass.m_Outcome, Outcome::Run) << pass.m_Action;
    }
    EXPECT_EQ(Get("Color", 7, 3, 0), (Texel{255, 0, 0, 255}));
    // An alpha of 0.5 is 127.5 of 255 and rounds up to 128.
    EXPECT_EQ(Get("Color", 7, 3, 1), (Texel{0, 255, 0, 128}));
    EXPECT_EQ(Get("BackBuffer"), (Texel{0, 255, 0, 128}));
    EXPECT_EQ(Get("Half"), (Texel{0, 0, 0, 0}));
    EXPECT_EQ(Get("Half", 1, 0, 0, 1), (Texel{0, 0, 255, 255}));
    float depth = 0;
    const uint8_t* const texel = vGraphicsCore::GetTextureData(m_Runtime->GetTexture("Z"), 0, 0);
    // The texel is plain bytes: four of float depth, then one of stencil. Copying avoids reading a
    // float through a byte pointer.
    std::copy_n(texel, 4, reinterpret_cast<uint8_t*>(&depth));
    EXPECT_EQ(depth, 0.5f);
    EXPECT_EQ(texel[4], 7);
    std::array<uint32_t, 4> words;
    std::copy_n(vGraphicsCore::GetBufferData(m_Runtime->GetBuffer("Buffer")), 16,
                reinterpret_cast<uint8_t*>(words.data()));
    // Offset 4 counts bytes, so the 5 lands in word 1 and the words around it keep the -1 of the
    // first clear.
    EXPECT_EQ(words, (std::array<uint32_t, 4>{0xFFFFFFFF, 5, 0xFFFFFFFF, 0xFFFFFFFF}));
}

TEST_F(vPassesTest, BlitsCopyZonesAndSlices) {
    // Zones are left, top, right and bottom, the last two exclusive: [2, 1, 4, 3] covers x 2 to 3
    // and y 1 to 2. The order matters, because the resolve must copy the back buffer after the
    // zone is drawn. The last two passes name a target that does not exist and slice 2 of a
    // texture that has only slices 0 and 1.
    Read(R"({"Action": "Clear", "ClearColor": [1, 1, 1, 1], "Slice": 0, "RenderTargets": ["Fixed"]},
            {"Action": "Blit", "Filter": "Nearest", "SrcZone": [0, 0, 3, 2], "DstZone": [2, 1, 4, 3],
             "Src": "Fixed", "Dst": "BackBuffer"},
            {"Action": "Resolve", "AllSlices": true, "Src": "BackBuffer", "Dst": "Color", "DstSlice": 1},
            {"Action": "Clear", "ClearZ": 1, "Slice": 0, "DepthTargets": ["Z"]},
            {"Action": "Blit", "Filter": "Nearest", "Src": "Z", "Dst": "BackBuffer"},
            {"Action": "Blit", "Filter": "Linear", "Src": "Fixed", "Dst": "Half"},
            {"Action": "GenerateMips", "Texture": "Half"},
            {"Action": "EvalDLSS", "InputColorMap": "Fixed", "OutputUpscaledMap": "Sharp"},
            {"Action": "Blit", "Filter": "Linear", "Src": "Fixed", "Dst": "Nowhere"},
            {"Action": "Blit", "Filter": "Linear", "Src": "Fixed", "Dst": "Color", "DstSlice": 2})",
         kTargets);
    const auto& passes = Run().m_Passes;
    for (size_t i = 0; i < passes.size(); ++i) {
        EXPECT_EQ(passes[i].m_Outcome, i < 8 ? Outcome::Run : Outcome::MissingResource) << i;
    }
    const Texel white = {255, 255, 255, 255};
    for (uint32_t y = 0; y < kHeight; ++y) {
        for (uint32_t x = 0; x < kWidth; ++x) {
            const bool isInside = x >= 2 && x < 4 && y >= 1 && y < 3;
            // The later blit from Z also names BackBuffer, but it must go to the depth texture
            // there and leave these colours alone.
            EXPECT_EQ(Get("BackBuffer", x, y), isInside ? white : Texel{}) << x << ' ' << y;
        }
    }
    EXPECT_EQ(Get("Color", 3, 2, 1), white);
    EXPECT_EQ(Get("Color", 3, 2, 0), Texel{});
    EXPECT_EQ(Get("Half", 1, 0, 0, 1), white);
    EXPECT_EQ(Get("Sharp", 4, 3), white);
    const uint32_t depths = m_Runtime->FindTarget("BackBuffer", vPassSystemRuntime::Use::Depth).m_Texture;
    EXPECT_NE(*vGraphicsCore::GetTextureData(depths, 0, 0), 0);
}

// Skips passes of flag 64 and holds two floats under one name.
class TestRenderData : public vRenderDataReader {
public:
    // SkipFlag counts from 1 in the text and bits count from 0 here, so 64 arrives as 63, and 1 as
    // bit 0, which does not skip.
    bool IsPassSkipped(uint32_t bit) const override { return bit == 63; }
    bool FindDataSource(uint32_t hash, uint32_t& type, const void*& value,
                        vTextureResource*&) const override {
        // Type and value are filled in for every hash; the result alone tells whether they count.
        // Type 3 suits a Float2 parameter and not a Float4 one, as GiveMaterialsTheirValues
        // checks.
        type = 3;
        value = m_Values;
        return hash == ONK::MurmurHash3_x86_32("Set_u", 5, 0);
    }

private:
    const float m_Values[2] = {3, 4};
};

TEST_F(vPassesTest, RunInTextOrderUnlessSomethingIsInTheWay) {
    // The names are not in alphabetical order, so sorting by name would show. Pass a would clear
    // the white of b to zero if its flag were ignored, and e asks for camera 4, which
    // MakeRequest(2) does not provide.
    Read(R"({"Name": "b", "Action": "Clear", "ClearColor": [1, 1, 1, 1], "RenderTargets": ["BackBuffer"]},
            {"Name": "a", "Action": "Clear", "ClearColor": [0, 0, 0, 0], "RenderTargets": ["BackBuffer"],
             "SkipFlag": 64},
            {"Name": "e", "Action": "RenderSceneGraph", "Sort": "", "CameraIndex": 4},
            {"Name": "d", "Action": "Somersault"},
            {"Name": "c", "Action": "RenderSceneGraph", "Sort": "", "SkipFlag": 1, "CameraIndex": 1,
             "DepthStencilTarget": "BackBuffer", "DepthStencilTargetSlice": -1,
             "RenderTargets": ["BackBuffer"], "RenderTargetSlices": [0]})");
    const TestRenderData renderData;
    vRenderRequest request = MakeRequest(2);
    request.m_RenderData = vRenderDataRef(nullptr, &renderData);

    const vFrameRecord::Request& record = Run(request);
    EXPECT_EQ(record.m_GroupName, "Static");
    std::string order;
    std::vector<Outcome> outcomes;
    for (const vFrameRecord::Pass& pass : record.m_Passes) {
        order += pass.m_Name;
        outcomes.push_back(pass.m_Outcome);
    }
    EXPECT_EQ(order, "baedc");
    EXPECT_EQ(outcomes, (std::vector{Outcome::Run, Outcome::SkipFlag, Outcome::BadCamera,
                                     Outcome::UnknownAction, Outcome::Run}));
    EXPECT_EQ(record.m_Passes[4].m_CameraIndex, 1u);
    EXPECT_EQ(record.m_Passes[4].m_Targets.size(), 2u);
    EXPECT_EQ(Get("BackBuffer"), (Texel{255, 255, 255, 255}));
}

TEST_F(vPassesTest, GiveMaterialsTheirValues) {
    Read(R"({"Action": "ComputeShader", "MaterialName": "m", "MaterialParameters": [
                {"Name": "given", "Type": "Float3", "Value": [1, 2, 3]}, {"Name": "word", "Type": "Int", "Value": -1},
                {"Name": "texture", "Type": "Texture", "Value": "BackBuffer"},
                {"Name": "source", "Type": "Float2", "DataSource": "Set_u"},
                {"Name": "other type", "Type": "Float4", "DataSource": "Set_u"},
                {"Name": "unknown", "Type": "Float2", "DataSource": "Set_v"}, {"Name": "none", "Type": "Float"}]})");
    const TestRenderData renderData;
    vRenderRequest request = MakeRequest();
    request.m_RenderData = vRenderDataRef(nullptr, &renderData);
    const auto& parameters = Run(request).m_Passes[0].m_Parameters;
    ASSERT_EQ(parameters.size(), 7u);
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    using Words = std::array<uint32_t, 4>;
    EXPECT_EQ(parameters[0].m_Words, (Words{bits(1), bits(2), bits(3), 0}));
    EXPECT_EQ(parameters[1].m_Words, Words{0xFFFFFFFF});
    EXPECT_EQ(parameters[2].m_Words, Words{m_Runtime->GetTexture("BackBuffer")});
    EXPECT_EQ(parameters[3].m_Words, (Words{bits(3), bits(4)}));
    // The last three stay without a value: a source of another type, a source that is not found,
    // and a parameter with neither value nor source.
    for (size_t i = 0; i < parameters.size(); ++i) {
        EXPECT_EQ(parameters[i].m_HasValue, i < 4) << parameters[i].m_Name;
    }
}

TEST_F(vPassesTest, OnlyAnUnchangedResourceKeepsItsMemory) {
    const auto describe = [](int width) {
        return R"({"Name": "Kept", "Type": "RenderTarget", "Context": "PassSystemRuntimePersistent", "Width": 1},
                  {"Name": "Other", "Type": "RenderTarget", "Context": "PassSystemRuntimePersistent",
                   "SizeMode": "FixedSize", "Height": 2, "Width": )" +
               std::to_string(width) + "}";
    };
    Read("", describe(2));
    const uint32_t kept = m_Runtime->GetTexture("Kept");
    const uint32_t other = m_Runtime->GetTexture("Other");
    // Only the width of Other differs between the two texts, so this must keep the handle of Kept,
    // while the old texture of Other is freed at once.
    Read("", describe(3));
    EXPECT_EQ(m_Runtime->GetTexture("Kept"), kept);
    EXPECT_NE(m_Runtime->GetTexture("Other"), other);
    EXPECT_EQ(vGraphicsCore::GetTextureDesc(other), nullptr);
    m_Runtime = nullptr;
    EXPECT_EQ(vGraphicsCore::GetTextureDesc(kept), nullptr);
}

// A short text could name any number of gigabytes.
TEST_F(vPassesTest, GiveNoMemoryBeyondWhatAPictureNeeds) {
    Read("", R"({"Name": "Large", "Type": "RenderTarget", "Context": "PassSystemRuntimePersistent",
                 "SizeMode": "FixedSize", "Width": 20000, "Height": 20000})");
    EXPECT_EQ(m_Runtime->GetTexture("Large"), 0u);
    EXPECT_TRUE(WasReported("\"Large\" of 20000 x 20000"));

    // The texture is asked for again without a new Read: a refusal is not final, and the limit
    // grows with the draw size. Here the texture has four times as many texels as the picture.
    m_Runtime->SetDrawSize({10000, 10000});  // of a supersampled picture
    EXPECT_NE(m_Runtime->GetTexture("Large"), 0u);
}

TEST_F(vPassesTest, ClaimsTheCullingThatItsTextNames) {
    using State = vRasterizerState;
    for (const auto& [text, field, flags] :
         std::initializer_list<std::tuple<const char*, uint64_t, uint32_t>>{
             {"", 0, 0},
             {"None", State::eFieldCull, 0},
             {"Front", State::eFieldCull, State::eCullFront},
             {"Back", State::eFieldCull, State::eCullBack}}) {
        // An empty name must leave the cull field unclaimed, while None claims it with no flag
        // set: mask 0 against eFieldCull, both with flags 0. The program is built straight from
        // the description, so no frame has to run.
        Read(R"({"Action": "RenderSceneGraph", "BackFaceCulling": ")" + std::string(text) + "\"}");
        const auto program = vPassProgram::Create(m_Desc, 0);
        const State::Desc& state = program->m_Steps[0].m_Rasterizer;
        EXPECT_EQ(state.m_FieldMask, field) << text;
        EXPECT_EQ(state.m_Flags, flags) << text;
    }
}

}  // namespace
