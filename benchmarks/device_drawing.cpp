// Drawing a million small triangles, a lit floor over the whole picture, and the frame of the sample, at 1280
// x 720 on one thread and on eight.
#include <Anvil/vDrawProgram.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vSoftwareDevice.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <benchmark/benchmark.h>
#include <oneapi/tbb/global_control.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "Scene.h"

namespace {

// A cell is two triangles: 1000 * 500 * 2 makes the million, with 3,000,000 indices.
constexpr uint32_t kColumns = 1000;
constexpr uint32_t kRows = 500;

// A surface with a normal, lit by one light.
class LitProgram : public vDrawProgram {
public:
    // The order of the names is the order of m_Attributes in RunVertex: 0 is the position, 1 the
    // normal. The mesh's layout uses the same names.
    const std::vector<std::string_view>& GetAttributes() const override {
        static const std::vector<std::string_view> s_Names = {"_SBPosition", "_SBNormal"};
        return s_Names;
    }
    // The three parts of the normal, which RunVertex writes and RunTexels reads.
    uint32_t GetVaryingCount(const void*) const override { return 3; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }
    bool HasHoles(const void*) const override { return false; }
    // The mesh is made in clip space already, so the position passes through without a matrix.
    void RunVertex(const void*, const VertexInput& input, VertexOutput& output) const override {
        std::ranges::copy(input.m_Attributes[0], output.m_Position.begin());
        std::copy_n(input.m_Attributes[1].begin(), 3, output.m_Varyings.begin());
    }
    // Shades a batch of texels. The varyings are indexed by component first and by texel second.
    void RunTexels(const void*, Texels& texels) const override {
        const auto& normals = texels.m_Varyings;
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            const float x = normals[0][i];
            const float y = normals[1][i];
            const float z = normals[2][i];
            // The light shines along z, so its strength is z of the normalised normal: (0, 0, 1)
            // gives 1, (1, 0, 1) about 0.71. Interpolated normals lose their length, hence the
            // division here and not per vertex. The mesh has z = 1 at each vertex, which keeps the
            // length from being 0.
            const float light = std::max(z, 0.0f) / std::sqrt(x * x + y * y + z * z);
            texels.SetColor(i, {light, light * 0.8f, light * 0.6f, 1});
        }
    }
};

// 24 bytes without gaps. The offsets 0 and 12 in MakeMesh's layout depend on this order.
struct Vertex {
    float m_Position[3];
    float m_Normal[3];
};

uint32_t MakeBuffer(const void* data, size_t size) {
    vBuffer::Desc desc;
    desc.m_Size = desc.m_DataSize = size;
    desc.m_Data = data;
    uint32_t handle = 0;
    vGraphicsCore::CreateBuffer(nullptr, desc, handle);
    return handle;
}

// Makes a texture of the picture's size, 1280 x 720. The caller has to delete it.
uint32_t MakeTarget(vTextureFormat::Type format) {
    uint32_t handle = 0;
    vGraphicsCore::CreateTexture(nullptr, {vTexture::Type2D, format, 71, 1280, 720, 1, 1, false}, {}, handle);
    return handle;
}

// Waves that fill the screen.
uint32_t MakeMesh() {
    std::vector<Vertex> vertices;
    std::vector<uint32_t> indices;
    for (uint32_t row = 0; row <= kRows; ++row) {
        for (uint32_t column = 0; column <= kColumns; ++column) {
            // Maps columns 0 to 1000 to -1 to 1, so column 250 lies at -0.5. The rows do the same
            // for y.
            const float x = 2.0f * static_cast<float>(column) / kColumns - 1;
            const float y = 2.0f * static_cast<float>(row) / kRows - 1;
            vertices.push_back({{x, y, 0.1f * std::sin(20 * x) * std::cos(20 * y)},
                                {std::cos(20 * x), std::sin(20 * y), 1}});
            // The last row and the last column of vertices close the cells before them and begin
            // none: 1001 * 501 vertices make 1000 * 500 cells.
            if (row < kRows && column < kColumns) {
                // A row has one vertex more than it has cells. Row 1, column 0 has first = 1001
                // and next = 2002, so its triangles are (1001, 1002, 2002) and (1002, 2003, 2002).
                const uint32_t first = row * (kColumns + 1) + column;
                const uint32_t next = first + kColumns + 1;
                // Both triangles go round in the same direction. If one were turned, the two would
                // face opposite sides.
                indices.insert(indices.end(), {first, first + 1, next, first + 1, next + 1, next});
            }
        }
    }
    vRstMesh::Desc mesh;
    mesh.m_Topology = vGeometryTopology::TriangleList;
    mesh.m_VertexBufferCount = 1;
    mesh.m_VertexBuffers[0] = {MakeBuffer(vertices.data(), vertices.size() * sizeof(Vertex)), 0,
                               sizeof(Vertex), 0};
    mesh.m_Layout.m_Count = 2;
    mesh.m_Layout.m_Attributes[0] = {"_SBPosition", 2, 0, 0};
    mesh.m_Layout.m_Attributes[1] = {"_SBNormal", 2, 0, 12};
    mesh.m_IndexBuffer = MakeBuffer(indices.data(), indices.size() * sizeof(uint32_t));
    // Four bytes, since vertex numbers go up to 501500, more than 16 bits hold.
    mesh.m_IndexSize = 4;
    uint32_t handle = 0;
    vGraphicsCore::CreateMesh(nullptr, mesh, handle);
    return handle;
}

// The first range: threads; the second: draws that the triangles are spread over.
void DrawMillionTriangles(benchmark::State& state) {
    // Made at the first run and shared by the later ones, so building the mesh isn't measured and
    // its handle must not be deleted at the end of a run.
    static const uint32_t s_Mesh = MakeMesh();
    static const LitProgram s_Program;
    // Limits TBB's threads as long as this object lives, which is to the end of the run.
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism,
                                      static_cast<size_t>(state.range(0)));
    const auto drawCount = static_cast<uint32_t>(state.range(1));
    // With 10000 draws each gets 300 indices, a hundred triangles. A draw count has to divide the
    // million triangles evenly, or the rest would not be drawn.
    const uint32_t indexCount = kColumns * kRows * 6 / drawCount;
    vSoftwareDevice::Draw draw;
    draw.m_Program = &s_Program;
    draw.m_Mesh = s_Mesh;
    draw.m_Rasterizer.m_Flags = vRasterizerState::eSolidFill | vRasterizerState::eFrontFace;
    draw.m_DepthStencil.m_DepthTest = draw.m_DepthStencil.m_DepthWrite = 1;
    draw.m_DepthStencil.m_Comparison = 7;
    draw.m_Blend.m_Targets[0].m_WriteMask = 15;
    // Has its full size from the start, because the draws keep pointers to its elements, which
    // growing would move.
    std::vector<vCommandList> commands(drawCount);
    std::vector<vSoftwareDevice::Draw> draws(drawCount, draw);
    for (uint32_t i = 0; i < drawCount; ++i) {
        // Each draw begins where the one before ended: with 300 indices each, draw 2 starts at
        // index 600.
        commands[i].Append({{}, vDrawIndexedCommand{indexCount, i * indexCount, 0}});
        draws[i].m_Commands = &commands[i];
    }
    vSoftwareDevice::Output output;
    output.m_Colors = {{MakeTarget(vTextureFormat::RGBA8)}};
    output.m_DepthStencil = {MakeTarget(vTextureFormat::D32F)};
    for (auto _ : state) {
        vSoftwareDevice::Run(output, draws);
    }
    // The targets belong to this run, unlike the mesh.
    vGraphicsCore::DeleteTexture(nullptr, output.m_Colors[0].m_Texture);
    vGraphicsCore::DeleteTexture(nullptr, output.m_DepthStencil.m_Texture);
}
BENCHMARK(DrawMillionTriangles)
    ->ArgsProduct({{1, 8}, {1, 10000}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// What the floor is like: each is drawn in another way.
enum Floor { ePlain, eTextured, eHalfTransparent };

// The first range: threads; the second: a Floor.
void DrawFloor(benchmark::State& state) {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
    Driver_InitializeRenderEngine();
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism,
                                      static_cast<size_t>(state.range(0)));
    constexpr uint32_t kSide = 1024;
    // One image for the textured and the half transparent floor. The plain one leaves it unused.
    const auto tiles =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(kSide, kSide, RGB_8BIT));
    for (uint32_t i = 0; i < kSide * kSide * 3; ++i) {
        // Stripes 128 pixels wide of 128 and 192, plus a small pattern of 0 to 31; the largest
        // value, 223, fits a byte. i / 3 is the pixel: for i = 600 that is pixel 200, in the
        // second stripe, so 192 + 4200 % 32 = 200. As 1024 is a multiple of 256, the stripes line
        // up from row to row.
        tiles->GetPixels()[i] = static_cast<uint8_t>(128 + (i / 3 / 128 % 2) * 64 + i * 7 % 32);
    }
    const auto material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    material->m_PropertiesActivation = 1;
    // The half transparent floor gets the texture too, so its difference from the textured one is
    // the transparency alone.
    if (state.range(1) != ePlain) {
        material->m_TextureImage = tiles.Get();
        material->m_DimTextureImage = 2;
        material->m_TextureWrapping[0] = material->m_TextureWrapping[1] = eKelTextureWrappingRepeat;
        material->m_MinFilter = material->m_MagFilter = eKelTextureFilterLinearMipLinear;
        material->m_TextureFunction = 1;
    }
    if (state.range(1) == eHalfTransparent) {
        // The transparency is set in two places, the flag of the letter and the coefficient.
        material->GetLetter()->m_Transparent = true;
        material->m_Coefficients[KelGraphicMaterial::eTransparency] = 0.5f;
    }
    const auto application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    application->SetGraphicMaterial(material.Get());

    const auto floor = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    // A square of 40 x 40 units at height 0.
    floor->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-20, -20, 0, 20, -20, 0, 20, 20, 0, -20, 20, 0});
    floor->m_Vertices.Set(KelVizVertexBuffer::eNormals, {0, 0, 1, 0, 0, 1, 0, 0, 1, 0, 0, 1});
    // Three values per vertex, the third 0. The coordinates run to 20, so a repeat covers 2 units;
    // this needs the wrapping mode set above.
    floor->m_Vertices.Set(KelVizVertexBuffer::eUVs, {0, 0, 0, 20, 0, 0, 20, 20, 0, 0, 20, 0});
    floor->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
    RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*floor);
    hook.Edit<RurSGAttributesFeature>().m_AttributesA = vGfxAttrib::eSurface;
    auto& shown = hook.Edit<RurSGMaterialFeature>();
    // The occurrence refers to its material by the number that the subscriber gives for the
    // application.
    shown.m_MaterialId = RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, application.Get());
    shown.m_InheritMode = RurSGMaterialFeature::eInherited;

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    viewpoint->AddRootRep(floor.Get());
    // Serves to create `support`, which is the one that gets the viewpoint and is drawn.
    KelSupport model(1280, 720, nullptr);
    model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
    KelPixelImage picture(1280, 720, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    double place = 0;
    for (auto _ : state) {
        // Swaps the eye's x between 0.1 and 0, so that no frame has the camera of the one before.
        // From height 4 the middle of the view meets the floor at y = -2.
        viewpoint->Set({place = 0.1 - place, -10, 4}, {0, 10, -5}, {0, 0, 1});
        support->Draw();
    }
}
BENCHMARK(DrawFloor)
    ->ArgsProduct({{1, 8}, {ePlain, eTextured, eHalfTransparent}})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// All of it: the engine's part, the passes and the copy into the host's picture. A part moves in each frame.
void DrawSampleFrame(benchmark::State& state) {
    setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 0);
    Driver_InitializeRenderEngine();
    const tbb::global_control control(tbb::global_control::max_allowed_parallelism,
                                      static_cast<size_t>(state.range(0)));
    KelPixelImage picture(1280, 720, RGB_8BIT);
    Scene scene;
    const KelReference<KelSupport> support = scene.ShowIn(picture);
    // The first frame is drawn outside the loop, so what it sets up isn't measured.
    support->Draw();
    double distance = 0;
    for (auto _ : state) {
        // The distance goes 20, 0, 20 and so on, so each measured frame differs from the last.
        scene.PullBolt(distance = 20 - distance);
        support->Draw();
    }
}
BENCHMARK(DrawSampleFrame)->Arg(1)->Arg(8)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
