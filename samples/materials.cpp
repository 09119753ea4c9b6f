// Balls of copper, paint and glass, which have physical materials, and a decal on the first one.
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <cmath>
#include <fstream>
#include <memory>
#include <numbers>
#include <vector>

using namespace VPM;

// What parts and decals name, for as long as they are shown.
struct Material {
    // Both members are initialized before this body runs, so the application can take the graphic
    // material here.
    Material() { m_Application->SetGraphicMaterial(m_Graphic.Get()); }

    const KelReference<KelGraphicMaterial> m_Graphic =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
};

// Adds the physical material to the pair of the base, whose constructor has run before. The
// graphic material gets a plain pointer while the unique_ptr here keeps the ownership, so this
// object has to outlive whatever draws with it. In main the materials are declared before the
// support and are therefore destroyed after it.
struct PhysicalMaterial : Material {
    PhysicalMaterial() {
        m_Graphic->m_MatType = KelGraphicMaterial::ePhysical;  // m_MaterialType is something else
        m_Graphic->m_PhysicalMaterial = m_Physical.get();
    }

    const std::unique_ptr<KelIPhysicalMaterial> m_Physical{Driver_CreatePhysicalMaterial(nullptr)};
};

// Around the origin, with a radius of 1.
KelReference<KelSurfacicRep> MakeBall() {
    // The grid has 97 * 97 = 9409 vertices, because the seam needs one column for u = 0 and
    // another for u = 1. Indices are 16 bits wide, so 255 sides, with 65536 vertices, are the most
    // that fit.
    constexpr int kSides = 96;
    std::vector<float> positions;
    std::vector<float> coordinates;
    std::vector<uint16_t> triangles;
    for (int i = 0; i < (kSides + 1) * (kSides + 1); ++i) {
        // The column gives u and the row gives v: i = 98 is column 1 of row 1, so both are 1/96.
        const float u = static_cast<float>(i % (kSides + 1)) / kSides;
        const float v = static_cast<float>(i / (kSides + 1)) / kSides;
        const float angle = 2 * std::numbers::pi_v<float> * u;
        // A latitude, from -pi/2 at the lower pole to pi/2 at the upper one.
        const float height = std::numbers::pi_v<float> * (v - 0.5f);
        positions.insert(positions.end(), {std::cos(angle) * std::cos(height),
                                           std::sin(angle) * std::cos(height), std::sin(height)});
        coordinates.insert(coordinates.end(), {u, v, 0});
        // Two triangles for the cell that starts at i: i, i + 1, i + 98 and i, i + 98, i + 97,
        // where 97 is the step to the next row.
        for (const int corner : {0, 1, kSides + 2, 0, kSides + 2, kSides + 1}) {
            // The last column and the last row start no cell; without this test, indices would
            // wrap to the next row or run past the last vertex. 96/96 is exactly 1, so comparing
            // floats works.
            if (u < 1 && v < 1) {
                triangles.push_back(static_cast<uint16_t>(i + corner));
            }
        }
    }
    auto ball = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    ball->m_Vertices.Set(KelVizVertexBuffer::ePositions, positions);
    // On a ball of radius 1 around the origin, a position is its own normal. Another radius or
    // centre would need normals of its own.
    ball->m_Vertices.Set(KelVizVertexBuffer::eNormals, positions);
    ball->m_Vertices.Set(KelVizVertexBuffer::eUVs, coordinates);
    ball->m_Triangles = triangles;
    return ball;
}

int main() {
    Driver_InitializeRenderEngine();
    const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const auto ball = MakeBall();
    // All balls share one mesh. Each gets a bag of its own, which carries the matrix and the
    // material, so that neither affects the other balls. The bag is returned because the decal has
    // to name it.
    const auto addBall = [&](const Material& material, const KelMathPoint& place) {
        auto part = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        part->AddChild(ball.Get());
        root->AddChild(part.Get());
        RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*part);
        hook.SetMatrix({{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, place});
        hook.Edit<RurSGAttributesFeature>().m_AttributesA = vGfxAttrib::eSurface;  // or it isn't lit
        auto& feature = hook.Edit<RurSGMaterialFeature>();
        feature.m_MaterialId =
            RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, material.m_Application.Get());
        feature.m_InheritMode = RurSGMaterialFeature::eInherited;
        return part;
    };

    // Colours are those of a photo, not the linear ones of many charts.
    const PhysicalMaterial copper;
    copper.m_Physical->SetFloat3Parameter(ParameterFloat3::diffuse, 0, 0, 0);  // as all metals
    copper.m_Physical->SetFloat3Parameter(ParameterFloat3::fresnelCoefficient, 0.9f, 0.55f, 0.4f);
    copper.m_Physical->SetFloatParameter(ParameterFloat::roughness, 0.2f);
    const auto copperBall = addBall(copper, {-1.1, 0, 0});

    const auto stripes =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(256, 256, RGB_8BIT));
    for (int i = 0; i < 256 * 256; ++i) {
        // Diagonal stripes, 32 texels wide: column 20 of row 20 gives 40 / 32 = 1 and is yellow,
        // while a sum below 32 is dark. The pattern repeats every 64 texels, which divides 256, so
        // it also fits together at the ball's seam.
        const bool isDark = (i % 256 + i / 256) / 32 % 2 == 0;
        stripes->GetPixels()[3 * i] = isDark ? 30 : 250;
        stripes->GetPixels()[3 * i + 1] = isDark ? 30 : 200;
        stripes->GetPixels()[3 * i + 2] = isDark ? 30 : 0;
    }
    // Of a picture with alpha, SetAlphaMode(AlphaMode::eDiffuseChannel) and SetAlphaTest(true) cut out what
    // is transparent.
    const PhysicalMaterial paint;
    paint.m_Physical->SetFloat3Texture(ParameterFloat3::diffuse, stripes.Get());
    paint.m_Physical->SetFloat3TextureMode(ParameterFloat3::diffuse, 1);  // or the colour counts
    paint.m_Physical->SetFloatParameter(ParameterFloat::roughness, 0.1f);
    addBall(paint, {1.1, 0, 0});

    const PhysicalMaterial glass;
    glass.m_Physical->SetFloatParameter(ParameterFloat::opacity, 0.2f);
    glass.m_Physical->SetFloatParameter(ParameterFloat::roughness, 0.05f);
    addBall(glass, {0, -2, -0.3});

    // Who moves or removes a decal later calls EditScene() of the root again. Several on one part have the
    // same m_DecalId.
    const Material sticker;
    sticker.m_Graphic->m_TextureImage = stripes.Get();  // repeats only with m_TextureWrapping
    sticker.m_Graphic->m_DimTextureImage = 2;
    KelDecalProjector projector;
    // The axes are x, z shortened to 0.4 and -y, followed by the origin. The eye stands at y =
    // -11, hence the -y.
    projector.m_Matrix = {{1, 0, 0}, {0, 0, 0.4}, {0, -1, 0}, {0, -1, 0}};  // on the side of the viewer
    KelDecalItem decal;
    // The item only points to the projector, which has to stay in place while the item is used.
    decal.m_Projector = &projector;
    decal.rurMaterial = sticker.m_Application.Get();
    decal.m_DecalId = 1;
    // The address stored below is that of the item which AddDecal returns, not that of the local
    // one.
    const KelDecalItem& added = RurSGOccurrenceHook::Of(*root).EditScene().AddDecal(decal, *copperBall);
    RurSGOccurrenceHook::Of(*copperBall).Edit<RurSGMaterialFeature>().m_MappingValue =
        reinterpret_cast<uintptr_t>(&added);

    KelRurLightSourceManager lights;
    const auto light = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    light->m_Diffuse = light->m_Specular = {0.6f, 0.6f, 0.6f};
    light->m_Direction = {0.5f, 1, -1};
    lights.AddLight(light.Get());

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    // The eye is at y = -11 and z = 3; adding the direction leads to (0, -0.5, -0.2), close to the
    // middle of the balls. Z points up.
    viewpoint->Set({0, -11, 3}, {0, 10.5, -3.2}, {0, 0, 1});
    viewpoint->AddRootRep(root.Get());

    // Carries the settings for the support that is created from it, so they are all set before
    // that call.
    KelSupport model(640, 480, nullptr);
    model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
    model.m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    model.m_Settings.m_GlobalAmbientLight = {0.4f, 0.4f, 0.4f};
    model.GetLetter()->m_Settings.m_StaticQuality.m_SupersamplingMode = 1;  // smooth edges
    KelPixelImage picture(640, 480, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    support->Draw();

    std::ofstream file("materials.ppm", std::ios::binary);
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        file.write(reinterpret_cast<const char*>(picture.GetPixels()) + row * 640 * 3, 640 * 3);
    }
}
