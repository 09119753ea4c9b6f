/*
 * Renders small scenes through the pass system and compares single texels of the result. The
 * fixture builds one square mesh and one draw command, and the culling system feeds the test's
 * packets, made from a material and a matrix, into pass 0. A test adds packets, runs a frame and
 * reads the back buffer or a named target; a later Read replaces the passes of the constructor.
 * Tests that declare materials or constant buffers must create the resource manager first, and
 * they destroy it at their end.
 */
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/vCommandRecorders.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPacket.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vSemanticManager.h>
#include <Kiln/vVertexDeclaration.h>

#include "FrameTest.h"
#include "Reports.h"

namespace {

constexpr double kPlane[4] = {1, 0, 0, 0};  // keeps what lies right of the middle

constexpr char kPass[] =
    R"({"Action": "RenderSceneGraph", "Name": "s", "Sort": "None", "DepthStencilTarget": "BackBuffer",
        "RenderTargets": ["BackBuffer"], "ClearColor": [0, 0, 0, 1], "ClearZ": 1})";

// Draws packets of the test in the first pass, in their order.
class PacketCS : public vCullingSystem {
public:
    vRecyclePoolRef<vPushContext> PreCull(vRecyclePoolRef<vPushContext> context) override { return context; }
    void Cull(vPushContext&) override {}
    // The index i goes along with each packet. With "Sort": "None" the order of the vector is thus
    // the drawing order, which the depth and blending tests depend on.
    void Prepare(vPushContext& context) override {
        context.SetCurrentPass(0);
        const ONK::vRefPtr<vSemanticContext> semantics = vSemanticContext::CreateFromPushContext(&context);
        for (uint32_t i = 0; i < m_Packets.size(); ++i) {
            vPushContext::PushPacket(context, {0, i}, m_Packets[i], *semantics);
        }
    }

    std::vector<vPacket> m_Packets;
};

// Squares over the whole picture, seen along -z without perspective. Their vertices have a transparent blue.
class vPassDrawingTest : public FrameTest {
protected:
    using Matrix = std::array<double, 16>;

    vPassDrawingTest() : m_CS(*new PacketCS) {
        m_Scene->AddCullingSystem(&m_CS);
        Read(kPass);
        // Four vertices of six floats: x and y, then red, green, blue and alpha. That makes the
        // stride 6 * 4 = 24 bytes and puts the colour at byte 8, after the two position floats.
        constexpr float corners[] = {-1, -1, 0, 0, 1, 0.4f, 1, -1, 0, 0, 1, 0.4f,
                                     -1, 1,  0, 0, 1, 0.4f, 1, 1,  0, 0, 1, 0.4f};
        vBuffer::Desc buffer;
        buffer.m_Size = buffer.m_DataSize = sizeof(corners);
        buffer.m_Data = corners;
        vRstMesh::Desc mesh;
        vGraphicsCore::CreateBuffer(nullptr, buffer, mesh.m_VertexBuffers[0].m_Buffer);
        mesh.m_VertexBuffers[0].m_Stride = 24;
        mesh.m_VertexBufferCount = 1;
        mesh.m_Layout.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float2, 0, 0};
        mesh.m_Layout.m_Attributes[1] = {"_SBColor", vAttribFormat::Float4, 0, 8};
        mesh.m_Layout.m_Count = 2;
        // For a strip the corners must come in zigzag order, lower left, lower right, upper left,
        // upper right, so that two triangles fill the square.
        mesh.m_Topology = vGeometryTopology::TriangleStrip;
        vGraphicsCore::CreateMesh(nullptr, mesh, m_Mesh);
        vDrawRecorder recorder;
        recorder.Draw(4, 0);
        m_Command = vCmdGroupManager::CreateDrawCommand(recorder);
    }

    static vEffect::Desc Describe() {
        vEffect::Desc desc;
        desc.m_Program = "Surface";
        return desc;
    }

    // The fixture's vector keeps a reference to the material for as long as the test runs. What is
    // returned refers to the material itself and not to the vector's element, so later calls that
    // make the vector grow do not invalidate it.
    vMaterial& MakeMaterial(std::array<float, 4> color, vEffect::Desc effect = Describe()) {
        const auto& material =
            m_Materials.emplace_back(vMaterial::CreateInstance(vEffect::CreateInstance(std::move(effect))));
        material->SetParameterFloat4("u_DiffuseColor", color.data());
        return *material;
    }

    // The returned reference points into m_Packets, so it must be used before the next Add, which
    // may move the elements, and before the vector is cleared.
    vPacket& Add(vMaterial& material, const Matrix& matrix) {
        vPacket& packet = m_CS.m_Packets.emplace_back();
        packet.m_Material = &material;
        packet.m_Matrix = vRenderMatrix::Create();
        packet.m_Mesh = m_Mesh;
        packet.m_DrawCommand = m_Command;
        vRenderMatrix::Set(packet.m_Matrix, matrix.data());
        return packet;
    }

    // A material that draws the first input of its pass.
    static vMaterial& DeclareCopy() {
        vEffect::Desc map;
        map.m_Program = "Map";
        vMaterial* const copy = vMaterial::CreateInstance(vEffect::CreateInstance(std::move(map)));
        copy->SetSamplerNames({"s_SourceTex"});
        // A pass finds the material through "Copy" as its MaterialName. The manager's instance has
        // to exist by now, so callers create it first.
        vResourceManager::GetInstance()->Declare("Material", "Copy", copy);
        return *copy;
    }

    // The translation stands in the last row, so z is element 14, and y would be element 13. A
    // smaller z is nearer to the viewer, and a negative scaleX mirrors the square.
    static constexpr Matrix At(double z, double scaleX = 1) {
        return {scaleX, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, z, 1};
    }

    Texel Draw(uint32_t x = 0, uint32_t y = 0) {
        Run();
        return Get("BackBuffer", x, y);
    }

    PacketCS& m_CS;
    uint32_t m_Mesh = 0;
    uint32_t m_Command = 0;
    std::vector<ONK::vSmartPtr<vMaterial>> m_Materials;
};

constexpr std::array<float, 4> kRed = {1, 0, 0, 1};
constexpr std::array<float, 4> kGreen = {0, 1, 0, 1};

}  // namespace

// Red lies at -0.5 and green at 0.5 in both rounds; only the order of the packets changes. Without
// a depth test the first round would end green, since green is drawn last.
TEST_F(vPassDrawingTest, ANearerPartHidesAFartherOne) {
    for (const bool isNearFirst : {true, false}) {
        m_CS.m_Packets.clear();
        Add(MakeMaterial(isNearFirst ? kRed : kGreen), At(isNearFirst ? -0.5 : 0.5));
        Add(MakeMaterial(isNearFirst ? kGreen : kRed), At(isNearFirst ? 0.5 : -0.5));
        EXPECT_EQ(Draw(3, 3), (Texel{255, 0, 0, 255})) << isNearFirst;
    }
}

TEST_F(vPassDrawingTest, AMirroredPartHasItsRightSideOut) {
    vEffect::Desc effect = Describe();
    effect.m_States.emplace_back().m_Rasterizer.m_FieldMask = vRasterizerState::eFieldCull;
    effect.m_States[0].m_Rasterizer.m_Flags = vRasterizerState::eCullBack;
    vMaterial& material = MakeMaterial(kRed, effect);
    // Scaling x by -1 reverses the winding of the triangles, so their backs face the viewer and
    // culling leaves only the clear colour.
    vPacket& packet = Add(material, At(0, -1));
    EXPECT_EQ(Draw(), (Texel{0, 0, 0, 255}));
    // The mask limits the override to the front face. The effect's culling stays in force, yet the
    // mirrored square is now seen.
    vRasterizerState::Override mirrored;
    mirrored.m_Mask = vRasterizerState::Override::eFrontFace;
    packet.m_StatesOverride = vStatesOverride::Create(mirrored, {}, {});
    EXPECT_EQ(Draw(), (Texel{255, 0, 0, 255}));
    m_CS.m_Packets.clear();
    Add(material, At(0));
    EXPECT_EQ(Draw(), (Texel{255, 0, 0, 255}));
}

TEST_F(vPassDrawingTest, APartThatIsNotBlendedIsOpaque) {
    Add(MakeMaterial({1, 0, 0, 0.2f}), At(0));
    EXPECT_EQ(Draw(), (Texel{255, 0, 0, 255}));
}

TEST_F(vPassDrawingTest, ATransparentPartLetsTheColorBehindThrough) {
    vEffect::Desc effect = Describe();
    vBlendState::Target& blend = effect.m_States.emplace_back().m_Blend.m_Targets[0];
    blend = {
        .m_WriteMask = 15, .m_Blend = 1, .m_SrcColor = 4, .m_DstColor = 5, .m_SrcAlpha = 1, .m_DstAlpha = 5};
    blend.m_FieldMask = vBlendState::Target::eFieldAll;
    Add(MakeMaterial(kRed), At(0.5));
    Add(MakeMaterial({0, 1, 0, 0.2f}, effect), At(0));
    // Green has alpha 0.2, so red keeps 0.8 * 255 = 204 and green adds 0.2 * 255 = 51. Alpha comes
    // to 0.2 + 0.8 * 1 = 1, thus 255.
    EXPECT_EQ(Draw(), (Texel{204, 51, 0, 255}));

    // With colours at the vertices the smaller alpha of the two counts.
    vDepthStencilState::Desc& depth = effect.m_States[0].m_DepthStencil;
    depth.m_FieldMask = vDepthStencilState::eFieldDepthTest;
    for (const char* const program : {"Surface", "Surface", "Point"}) {
        effect.m_Program = program;
        depth.m_DepthTest ^= 1;  // drawn row by row without
        for (const float alpha : {0.2f, 1.0f}) {
            vMaterial& part = MakeMaterial({0, 1, 0, alpha}, effect);
            part.SetOptions(vShaderOptions::EnableOption({}, vShaderOptions::eVertexColors, 1));
            m_CS.m_Packets.pop_back();
            Add(part, At(0));
            // The vertices are blue with alpha 0.4. A material alpha of 0.2 is the smaller and
            // gives 204 and 51; with 1.0 the vertices' 0.4 counts, giving 0.6 * 255 = 153 and 0.4
            // * 255 = 102.
            EXPECT_EQ(Draw(), alpha < 1 ? (Texel{204, 0, 51, 255}) : (Texel{153, 0, 102, 255})) << program;
        }
    }
}

TEST_F(vPassDrawingTest, AClippingPlaneCuts) {
    vSemanticManager::RegisterSemantic(
        "TestPlanes",
        [](const vSemanticContext& context, void* output) {
            EXPECT_NE(context.m_Material, nullptr);
            EXPECT_NE(context.m_Camera, nullptr);
            std::copy_n(kPlane, 4, static_cast<float*>(output));
        },
        vSemanticManager::ePerMaterial);
    vResourceManager::CreateInstance();
    vConstantBufferDesc::Variable variable;
    variable.m_Name = "ClippingPlanes";
    variable.m_Semantic = "TestPlanes";
    // Room for six planes of four floats, 6 * 16 = 96 bytes. The callback writes only the first
    // plane, and the count option set to 1 below goes with that.
    variable.m_Size = 96;
    vResourceManager::GetInstance()->Declare("ConstantBuffer", "Planes",
                                             vConstantBufferDesc::CreateInstance(false, {variable}));
    vEffect::Desc effect = Describe();
    effect.m_ConstantBuffers = {"Planes"};
    vMaterial& material = MakeMaterial(kRed, effect);
    Add(material, At(0));
    EXPECT_EQ(Draw(0), (Texel{255, 0, 0, 255}));
    for (const auto option : {vShaderOptions::eClippingPlanes, vShaderOptions::eClippingPlaneCount}) {
        material.SetOptions(vShaderOptions::EnableOption(material.GetOptions(), option, 1));
    }
    // The plane keeps points with x >= 0, so the column left of the middle shows the clear colour
    // and the one right of it shows the square.
    EXPECT_EQ(Draw(kWidth / 2 - 1), (Texel{0, 0, 0, 255}));
    EXPECT_EQ(Draw(kWidth / 2), (Texel{255, 0, 0, 255}));
    vResourceManager::DestroyInstance();
}

// Whatever a text says of its passes, they draw somewhere in their targets, or nothing.
TEST_F(vPassDrawingTest, DamagedTextsDrawHarmlessly) {
    const std::string texts[] = {
        R"({"Static": [
 {"Action": "RenderSceneGraph", "Sort": "StateSort", "RenderTargets": ["Map"], "DepthStencilTarget": "Z", "ClearZ": 1,
  "RenderTargetSlices": [0], "DepthStencilTargetSlice": 0, "RenderTargetMipSlice": 0, "Viewport": [1, 1, 4, 2, 0, 1],
  "LineWidth": 9, "LineStippleEnable": true, "LineStippleFactor": 1, "LineStipplePattern": 255, "CameraIndex": 0,
  "ShaderOptions": [{"Name": "PlaneClipping", "Value": 1}]},
 {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["Map"], "Coordinates": [0, 0, 0.5, 1, 0.5, 0, 1, 1],
  "RenderTargets": ["BackBuffer"], "DepthStencilTarget": "BackBuffer", "Viewport": [0, 0, 8, 4, 0, 1],
  "MultiviewSliceCount": 1, "MaterialParameters": [{"Name": "u_DiffuseColor", "Type": "Float4", "Value": [1, 0, 0, 1]}]}
]})",
        R"({"Resources": [
 {"Name": "Map", "Type": "RenderTarget", "Format": "RGBA8", "Target": "Texture2D", "SizeMode": "FixedSize",
  "Width": 8, "Height": 4, "Depth": 2, "MipLevels": 2},
 {"Name": "Z", "Type": "RenderTarget", "Format": "D32F_S8", "SizeMode": "FixedSize", "Width": 8, "Height": 4}],
 "PassSlots": []})"};
    vResourceManager::CreateInstance();
    DeclareCopy();
    Add(MakeMaterial(kRed), At(0.5));
    Add(MakeMaterial(kGreen), At(0, -1));
    // The undamaged texts must work first: green at z 0 covers red at 0.5, and the second pass
    // brings it from the map to the back buffer.
    Update(texts[0], texts[1]);
    EXPECT_EQ(Draw(1, 1), (Texel{0, 255, 0, 255}));

    std::mt19937 random(5);
    int accepted = 0;
    for (int i = 0; i < 4000; ++i) {
        std::string damaged[] = {texts[0], texts[1]};
        Damage(damaged[i % 2], random);
        vPassSystemDesc desc;
        if (vPassSystemDesc::ReadLayersConfigFromBuffer(desc, damaged[0].c_str()) &&
            vPassSystemDesc::ReadResourceSetFromBuffer(desc, damaged[1].c_str())) {
            ++accepted;
            m_Runtime = vPassSystemRuntime::CreateInstance(desc, m_RenderBuffer);
            Run();
        }
        KelReports::Clear();
    }
    // Guards against an empty success: if nearly all texts were refused, hardly any frame would
    // have run.
    EXPECT_GT(accepted, 100);
    vResourceManager::DestroyInstance();
}

TEST_F(vPassDrawingTest, DrawsIntoAndReadsPartsOfTextures) {
    vResourceManager::CreateInstance();
    DeclareCopy();
    // The first pass draws red through the view "Part", which is layer 1, level 1 of "Map". The
    // second copies it to layer 2 of the same level. The third reads "Map" from layer 0 at level
    // 0, which no pass has drawn to, hence the empty texel expected in the back buffer.
    Read(
        R"({"Action": "RenderSceneGraph", "Sort": "None", "RenderTargets": ["Part"]},
           {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["Part"], "RenderTargets": ["Map"],
            "RenderTargetSlices": [2], "RenderTargetMipSlice": 1},
           {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["Map"], "RenderTargets": ["BackBuffer"]})",
        R"({"Name": "Map", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 8, "Height": 4,
            "Depth": 3, "MipLevels": 2},
           {"Name": "Part", "Type": "RenderTarget", "Format": "RGBA8", "TextureView": true, "ViewOf": "Map",
            "ViewFirstSlice": 1, "ViewFirstMip": 1, "ViewSliceCount": 1, "ViewMipCount": 1})");
    Add(MakeMaterial(kRed), At(0));
    EXPECT_EQ(Draw(), Texel{});
    for (uint32_t level = 0; level < 2; ++level) {
        for (uint32_t layer = 0; layer < 3; ++layer) {
            EXPECT_EQ(Get("Map", 0, 0, layer, level)[0], level == 1 && layer > 0 ? 255 : 0)
                << level << ", " << layer;
        }
    }
    vResourceManager::DestroyInstance();
}

TEST_F(vPassDrawingTest, ViewsDrawnAtOnceHaveALayerEach) {
    vResourceManager::CreateInstance();
    DeclareCopy();
    // Layer 0 is cleared to red and layer 1 to green, and the pass with two views copies them
    // layer by layer. The last pass must come after that because it overwrites "Eyes", this time
    // from a source with a single layer.
    Read(
        R"({"Action": "Clear", "ClearColor": [1, 0, 0, 1], "Slice": 0, "RenderTargets": ["Eyes"]},
           {"Action": "Clear", "ClearColor": [0, 1, 0, 1], "Slice": 1, "RenderTargets": ["Eyes"]},
           {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["Eyes"], "RenderTargets": ["Copies"],
            "MultiviewSliceCount": 2}, {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["BackBuffer"],
            "RenderTargets": ["Eyes"], "MultiviewSliceCount": 2})",
        R"({"Name": "Eyes", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 8, "Height": 4,
            "Depth": 2},
           {"Name": "Copies", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 8,
            "Height": 4, "Depth": 2})");
    Run();
    EXPECT_EQ(Get("Copies", 0, 0, 0), (Texel{255, 0, 0, 255}));
    EXPECT_EQ(Get("Copies", 0, 0, 1), (Texel{0, 255, 0, 255}));
    EXPECT_EQ(Get("Eyes", 0, 0, 1), Get("BackBuffer")) << "both see the only layer";
    vResourceManager::DestroyInstance();
}

// Turns a map over into itself.
TEST_F(vPassDrawingTest, ReadsItsOwnTargetAsItWas) {
    vResourceManager::CreateInstance();
    DeclareCopy().EnableOption("POSTEFFECT_INVERTY", 1);
    Read(
        R"({"Action": "RenderSceneGraph", "Sort": "None", "RenderTargets": ["Map"], "ClearColor": [0, 0, 0, 1]},
           {"Action": "RenderFullscreen", "MaterialName": "Copy", "Inputs": ["Map"], "RenderTargets": ["Map"]})",
        R"({"Name": "Map", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 8, "Height": 4})");
    // Element 13 moves the square up by 1, so it covers only half of the map. A square over the
    // whole map would look the same when turned over.
    Matrix upwards = At(0);
    upwards[13] = 1;
    Add(MakeMaterial(kRed), upwards);
    Run();
    for (uint32_t y = 0; y < kHeight; ++y) {
        // If the pass read texels it had already written, a red row would be copied to its mirror
        // row and from there back again, and both halves would end up red.
        EXPECT_EQ(Get("Map", 0, y)[0], y < kHeight / 2 ? 255 : 0) << y;
    }
    vResourceManager::DestroyInstance();
}

TEST_F(vPassDrawingTest, DrawsNothingWithoutProgramOrWhenSwitchedOff) {
    // The empty description replaces the default one, so this effect has no program. Neither it
    // nor the decal below may leave a mark on the clear colour.
    Add(MakeMaterial(kRed, {}), At(0));
    vMaterial& decal = MakeMaterial(kGreen);
    decal.SetOptions(vShaderOptions::EnableOption(decal.GetOptions(), vShaderOptions::eDecalProjection, 1));
    Add(decal, At(0));
    EXPECT_EQ(Draw(), (Texel{0, 0, 0, 255}));
    Add(MakeMaterial(kRed), At(0));
    // The switch is not tied to the fixture, so it has to be turned on again before the test ends.
    vSoftwareDevice::SetDrawing(false);
    EXPECT_EQ(Draw(), (Texel{0, 0, 0, 255}));
    vSoftwareDevice::SetDrawing(true);
    EXPECT_EQ(Draw(), (Texel{255, 0, 0, 255}));
}

// Every frame would say it again.
TEST_F(vPassDrawingTest, SaysOnceWhatAnEffectNamesInVain) {
    vResourceManager::CreateInstance();
    vConstantBufferDesc::Variable variable;
    variable.m_Semantic = "ViewportSise";
    variable.m_Size = 8;
    vResourceManager::GetInstance()->Declare("ConstantBuffer", "Viewport",
                                             vConstantBufferDesc::CreateInstance(false, {variable}));
    vEffect::Desc effect = Describe();
    effect.m_ConstantBuffers = {"Viewport"};
    Add(MakeMaterial(kRed, std::move(effect)), At(0));
    vEffect::Desc misspelt;
    misspelt.m_Program = "Surfase";
    Add(MakeMaterial(kRed, std::move(misspelt)), At(0));
    // Both names fail in both frames, so a count of 1 shows that the second frame stayed silent.
    Run();
    Run();
    EXPECT_EQ(CountReports("ViewportSise"), 1);
    EXPECT_EQ(CountReports("Surfase"), 1);
    vResourceManager::DestroyInstance();
}

TEST_F(vPassDrawingTest, AHighlightedPartIsScannedAndOutlined) {
    constexpr char scene[] =
        R"({"Action": "RenderSceneGraph", "Sort": "None", "RenderTargets": ["Map"], "ClearColor": [1, 0, 0, 1]},)";
    constexpr char highlight[] =
        R"({"Action": "RenderFullscreen", "MaterialName": "Highlight", "RenderTargets": ["BackBuffer"],
            "MaterialParameters": [{"Name": "s_EyeMap", "Type": "Texture", "Value": "Map"},
                {"Name": "u_OutlineColor", "Type": "Float4", "Value": [1, 1, 0, 1]},
                {"Name": "u_ScanEffectColor", "Type": "Float4", "Value": [0, 0, 1, 0]},
                {"Name": "u_ScanEffectIntensity", "Type": "Float", "Value": 0.2}]})";
    vResourceManager::CreateInstance();
    vEffect::Desc effect;
    effect.m_Program = "Highlight";
    vResourceManager::GetInstance()->Declare("Material", "Highlight",
                                             vMaterial::CreateInstance(vEffect::CreateInstance(effect)));
    Read(
        std::string(scene) + highlight,
        R"({"Name": "Map", "Type": "RenderTarget", "Format": "RGBA8", "SizeMode": "FixedSize", "Width": 8, "Height": 4})");
    Add(MakeMaterial(kGreen), At(0, 0.25));
    // Scaled to a quarter, the square covers columns 3 and 4 of the map's eight. Column 0 lies
    // beyond its outline and column 1 within it. Inside, the scan colour appears with an alpha of
    // 0.2 * 255 = 51, from the intensity parameter.
    EXPECT_EQ(Draw(0), (Texel{0, 0, 0, 0}));
    EXPECT_EQ(Draw(1), (Texel{255, 255, 0, 255}));
    EXPECT_EQ(Draw(kWidth / 2), (Texel{0, 0, 255, 51}));
    vResourceManager::DestroyInstance();
}
