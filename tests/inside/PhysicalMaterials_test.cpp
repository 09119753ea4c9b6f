/*
 * Draws a square that fills a small picture with one material setting after another, and compares
 * a pixel of its left half and one of its right half with expected colours. Each row of kLooks
 * holds a function that sets up the material, the two colours and the conditions of the scene. The
 * fixture's constructor builds the scene from that row, the test body then applies the material
 * function, and Draw() renders into an image and reads the pixels back. This is done with a
 * retained scene and without one, and both must match the same colours within one tolerance. The
 * green wall behind the square tells how much a material lets through.
 */
#include <Abacus/KelMatrices.h>
#include <Arbor/Kel3DLightSourceRep.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace {

using Float = VPM::ParameterFloat::Type;
using Float3 = VPM::ParameterFloat3::Type;
using Color = std::array<int, 3>;

constexpr Color kRed = {255, 0, 0};
constexpr Color kBlue = {0, 0, 255};
constexpr Color kWall = {0, 255, 0};
constexpr Color kOtherSpace = {255, 128, 0};  // in the usual colour map

// A square before a green wall, in even light.
struct Look {
    // Becomes a part of the test's name, so it must be unique and made of letters and digits only.
    const char* m_Name;
    // Runs after the fixture's constructor, so it can override what was set there, such as the
    // type of the graphic material. It gets both materials because some settings belong to the
    // physical one and others to the graphic one that holds it.
    std::function<void(KelIPhysicalMaterial&, KelGraphicMaterial&)> m_Set;
    Color m_Left;
    Color m_Right;
    // Applies to the wall as well, which doesn't need any. Without coordinates a picture can only
    // come by projection.
    bool m_HasCoordinates = true;
    uint32_t m_ViewMode = 0;
    bool m_HasLamp = false;  // beside the viewer
    int m_Background3DViewMode = 0;
    // Only the normals turn: the square itself stays flat before the viewer and covers the same
    // pixels.
    std::array<float, 3> m_Normal = {0, 0, 1};  // to the side, where it mirrors something else
    int m_Ribs = 0;                             // half-round ones in place of the square
    bool m_HasBadNormal = false;                // at the last corner of the left half

    // googletest finds this by argument-dependent lookup when it prints a parameter; without it, a
    // failure would show the raw bytes of the struct.
    friend void PrintTo(const Look& look, std::ostream* out) { *out << look.m_Name; }
};

// Red on the left, blue on the right, where it is transparent.
void SetPicture(KelIPhysicalMaterial& material, KelGraphicMaterial&) {
    // Static, so one image serves each call and outlives the materials that are given its pointer.
    // Four texels over the width put two into each half.
    static const auto s_Image =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(4, 1, RGBA_8BIT));
    constexpr std::array<uint8_t, 16> kTexels = {255, 0, 0, 255, 255, 0, 0, 255, 0, 0, 255, 0, 0, 0, 255, 0};
    std::ranges::copy(kTexels, s_Image->GetPixels());
    material.SetFloat3Texture(Float3::diffuse, s_Image.Get());
    // Giving the texture and switching its mode are separate steps; NoTextureInATranslucentView
    // takes the second one alone.
    material.SetFloat3TextureMode(Float3::diffuse, 1);
}

constexpr std::array<uint8_t, 16> kBlackAndWhite = {0,   0,   0,   255, 0,   0,   0,   255,
                                                    255, 255, 255, 255, 255, 255, 255, 255};

// Black on the left, white on the right.
void SetBlackAndWhite(KelIPhysicalMaterial& material, Float type) {
    static const auto s_Image =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(4, 1, RGBA_8BIT));
    // The image is a separate one from that of SetPicture(), so a look can use both without one
    // overwriting the other.
    std::ranges::copy(kBlackAndWhite, s_Image->GetPixels());
    material.SetFloatTexture(type, s_Image.Get());
    material.SetFloatTextureMode(type, 1);
}

void DeclareBlackAndWhite(const char* name) {
    vTexture::TransferDesc transfer;
    // The blob is built from a pointer and a size: 4 texels of 4 bytes, 16 in all. The array has
    // static storage, so the pointer stays valid however late the data is read.
    transfer.m_Data = vDataBlob(kBlackAndWhite.data(), kBlackAndWhite.size());
    const vTexture::ResourceDesc desc(vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 4, 1,
                                      1, 1, false);
    vResourceManager::GetInstance()->Declare("Texture", name,
                                             vTextureResource::CreateInstance(desc, transfer));
}

// As documents bring it, in the diffuse colour of its model.
template <uint32_t Type>
void SetSceneMaterial(KelIPhysicalMaterial&, KelGraphicMaterial& material) {
    // Type 2 names its colour differently from the other type in use, 4, and the colour is looked
    // for under the name that goes with the type.
    const char* const color = Type == 2 ? "diffuse" : "albedo";
    // Statics of a template exist once per Type, so the two kinds of model don't share a material.
    // The model comes first because the material keeps to its layout: value 0 below is the single
    // parameter declared here.
    static RurMaterialModel s_Model({Type, 4230},
                                    {{KelUnicodeString(color), 3, RurMaterialParameter::eColor}});
    static RurMaterial s_Material(&s_Model);
    s_Material.EditValue(0).m_Floats = {0.2f, 0.4f, 0.8f};
    // Replaces the type that the constructor set, so the look comes from this scene material and
    // not from the physical one.
    material.m_MatType = KelGraphicMaterial::eSceneMaterialHolder;
    material.m_PerformanceMaterial = &s_Material;
}

// The roughness is given in percent to keep the template parameter an integer: 100 becomes 1.0 and
// 0 stays 0. The diffuse colour is black, so what is seen is reflection alone.
template <int Percent>
void SetBrass(KelIPhysicalMaterial& material, KelGraphicMaterial&) {
    material.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
    material.SetFloat3Parameter(Float3::fresnelCoefficient, 1, 0.8f, 0.4f);
    material.SetFloatParameter(Float::roughness, Percent / 100.0f);
}

// Two ways to the same end, an opacity of 0: through the alpha of the diffuse channel, multiplied
// by 0, or through the opacity itself. Roughness 0 would give a sharp reflection at a window, yet
// the looks that use this expect the bare wall.
template <bool ByColor>
void SetClear(KelIPhysicalMaterial& material, KelGraphicMaterial&) {
    material.SetFloatParameter(Float::roughness, 0);
    if (ByColor) {
        material.SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
        material.SetDiffuseAlphaMultiplier(0);
    } else {
        material.SetFloatParameter(Float::opacity, 0);
    }
}

// Of unit length: 0.0625 + 0.3136 + 0.6241 is about 1.
constexpr std::array<float, 3> kToWindow = {0.25f, 0.56f, 0.79f};  // of the room that turns with the viewer

// In the even light a plain colour comes out as its value times 255, so 0.2, 0.4, 0.8 gives 51,
// 102, 204. Where the wall shows through, it adds its own share of green. The fields after the
// colours are positional in the short rows, so a new field in the middle of Look would shift them.
const Look kLooks[] = {
    {"Color",
     [](auto& m, auto&) { m.SetFloat3Parameter(Float3::diffuse, 0.2f, 0.4f, 0.8f); },
     {51, 102, 204},
     {51, 102, 204}},
    {"Texture", SetPicture, kRed, kBlue},
    {"MovedAndDarkerTexture",
     [](auto& m, auto& graphic) {
         SetPicture(m, graphic);
         Kel3x3Matrix matrix;
         // Moves the picture by half its width. The left half then reads the blue texels, and the
         // right half runs over the edge and wraps round to the red ones.
         matrix.SetComponents({1, 0}, {0, 1}, {0.5f, 0});
         m.SetFloat3UvTransform(Float3::diffuse, matrix);
         // The first three numbers multiply and the last three add: 0.4 * 255 + 0 = 102 in place
         // of 255.
         m.SetFloat3MADCoefficients(Float3::diffuse, 0.4f, 0.4f, 0.4f, 0, 0, 0);
     },
     {0, 0, 102},
     {102, 0, 0}},
    {"ProjectedTexture",  // turned by half, and as large as the part
     [](auto& m, auto& graphic) {
         SetPicture(m, graphic);
         m.SetMappingOperator(VPM::MappingOperator::Cubic);
         // The square is 2 wide, so a scale of 0.5 fits one picture onto it, and the minus signs
         // turn it by half, which swaps red and blue.
         m.SetObjectTransformation({{-0.5, 0, 0}, {0, -0.5, 0}, {0, 0, 1}, {0, 0, 0}});
     },
     kBlue, kRed, false},
    {"TextureFromPlanes",
     [](auto& m, auto& graphic) {
         SetPicture(m, graphic);
         graphic.m_MappingFunction = 1;
         // The first plane gives u = -0.5 * x + 0.5. The left edge at x = -1 gets u = 1 and the
         // right edge at x = 1 gets u = 0, so the picture appears mirrored.
         graphic.m_Planar[0][0] = -0.5f;
         graphic.m_Planar[0][3] = 0.5f;
     },
     kBlue, kRed, false},
    {"SpecularGlossiness", SetSceneMaterial<2>, {51, 102, 204}, {51, 102, 204}},
    {"TaviPBR", SetSceneMaterial<4>, {51, 102, 204}, {51, 102, 204}},
    {"Metal",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         // The reflectance alone colours the metal in even light: 1, 0.8, 0.4 times 255 is 255,
         // 204, 102.
         m.SetFloat3Parameter(Float3::fresnelCoefficient, 1, 0.8f, 0.4f);
     },
     {255, 204, 102},
     {255, 204, 102}},
    {"Glow",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         m.SetFloat3Parameter(Float3::emissive, 0.8f, 0.4f, 0);
     },
     {204, 102, 0},
     {204, 102, 0}},
    {"Glass",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
         // The paint gives 0.4 * 255 = 102 of blue, and the wall behind keeps 0.6 * 255 = 153 of
         // green.
         m.SetFloatParameter(Float::opacity, 0.4f);
     },
     {0, 153, 102},
     {0, 153, 102}},
    {"CutOutTexture",
     [](auto& m, auto& graphic) {
         SetPicture(m, graphic);
         m.SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
         // With the test on, the transparent part on the right is left out and shows the wall.
         m.SetAlphaTest(true);
     },
     kRed, kWall},
    {"CutOutGlass",
     [](auto& m, auto& graphic) {
         SetPicture(m, graphic);
         m.SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
         // The multiplier must not make the opaque left half fail the alpha test: it stays as
         // glass, with 0.4 * 255 = 102 of red over 0.6 * 255 = 153 of green.
         m.SetDiffuseAlphaMultiplier(0.4f);
         m.SetAlphaTest(true);
     },
     {102, 153, 0},
     kWall},
    {"CutOutByTransparency",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
         // Transparency runs against opacity: black on the left means opaque and stays, white on
         // the right is cut out.
         SetBlackAndWhite(m, Float::transparency);
         m.SetAlphaTest(true);
     },
     kBlue, kWall},
    {"TranslucentView", SetPicture, {102, 61, 0}, {0, 61, 102}, true, eKelViewTranslucent},
    {"CutOutInATranslucentView",  // the number doesn't count beside a texture
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
         // The view makes the wall translucent too. Alone it shows 0.4 * 255 = 102 of green, as on
         // the left where the square is cut out. Behind the square, which covers 0.4 itself, 0.6 *
         // 102 = 61 remain.
         SetBlackAndWhite(m, Float::opacity);
         m.SetFloatParameter(Float::opacity, 0);
         m.SetAlphaTest(true);
     },
     {0, 102, 0},
     {0, 61, 102},
     true,
     eKelViewTranslucent},
    {"NoTextureInATranslucentView",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
         // The mode asks for a texture that was never given. The square must then look as it would
         // without one, neither cut out nor opaque.
         m.SetFloatTextureMode(Float::opacity, 1);
     },
     {0, 61, 102},
     {0, 61, 102},
     true,
     eKelViewTranslucent},
    {"Rough",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         // With a black diffuse colour only the lamp's highlight is left. Roughness 1 spreads it
         // to a faint 30, while the same lamp gives 255 on the smooth square of the next look.
         m.SetFloatParameter(Float::roughness, 1);
     },
     {30, 30, 30},
     {30, 30, 30},
     true,
     0,
     true},
    {"Smooth",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         m.SetFloatParameter(Float::roughness, 0);
     },
     {255, 255, 255},
     {255, 255, 255},
     true,
     0,
     true},
    {"SmoothByPicture",  // with the coefficients that a number would have
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         SetBlackAndWhite(m, Float::roughness);
         // Both halves must show the full highlight of the look before, although the picture
         // differs between them.
         m.SetFloatMADCoefficients(Float::roughness, 1, 1);
     },
     {255, 255, 255},
     {255, 255, 255},
     true,
     0,
     true},
    {"MetalAtAWindow", SetBrass<0>, {255, 240, 183}, {255, 240, 183}, true, 0, false, 0, kToWindow},
    {"MattMetalAtAWindow", SetBrass<100>, {255, 204, 102}, {255, 204, 102}, true, 0, false, 0, kToWindow},
    {.m_Name = "GlassAtAWindow",  // where it hides more of the wall
     .m_Set =
         [](auto& m, auto&) {
             m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
             m.SetFloatParameter(Float::opacity, 0.4f);
             // Neither paint nor wall has any red, so the 92 of red is reflection. If that is
             // grey, 190 - 92 = 98 of green is left from the wall, about 0.38 of it, against 0.6
             // for the same glass without a window.
             m.SetFloatParameter(Float::roughness, 0);
         },
     .m_Left = {92, 190, 157},
     .m_Right = {92, 190, 157},
     .m_Normal = kToWindow},
    {.m_Name = "GlossyBlackPaintInAnIsometricView",  // the side of a box, which mirrors no window
     .m_Set =
         [](auto& m, auto&) {
             m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
             // The expected 8 is what remains of the reflection away from a window, far below the
             // 92 that glass shows at one.
             m.SetFloatParameter(Float::roughness, 0);
         },
     .m_Left = {8, 8, 8},
     .m_Right = {8, 8, 8},
     .m_Normal = {-0.707f, -0.408f, 0.577f}},
    {.m_Name = "ClearPlateFromNearlyItsOwnHeight",
     .m_Set =
         [](auto& m, auto&) {
             m.SetFloatParameter(Float::opacity, 0.1f);
             // The normal's z, 0.174, is the cosine of the angle to the viewer, about 80 degrees.
             // At so flat an angle the reflection hides more than the opacity of 0.1 does: 239 -
             // 39 = 200 of green is left, not 0.9 * 255 = 230.
             m.SetFloatParameter(Float::roughness, 0);
         },
     .m_Left = {39, 239, 39},
     .m_Right = {39, 239, 39},
     .m_Normal = {0, 0.985f, 0.174f}},
    {.m_Name = "RimOfAClearBall",
     .m_Set =
         [](auto& m, auto&) {
             m.SetFloatParameter(Float::opacity, 0.1f);
             // Flatter still, at about 88 degrees: only 197 - 108 = 89 of the wall's green gets
             // through.
             m.SetFloatParameter(Float::roughness, 0);
         },
     .m_Left = {108, 197, 108},
     .m_Right = {108, 197, 108},
     .m_Normal = {0, 0.9992f, 0.04f}},
    {"WithoutOpacityAtAWindow", SetClear<false>, {0, 255, 0}, {0, 255, 0}, true, 0, false, 0, kToWindow},
    {"WithoutAlphaAtAWindow", SetClear<true>, {0, 255, 0}, {0, 255, 0}, true, 0, false, 0, kToWindow},
    {.m_Name = "MetalWithABadNormal",
     .m_Set = SetBrass<100>,
     .m_Left = {255, 204, 102},
     .m_Right = {255, 204, 102},
     .m_HasBadNormal = true},
    {.m_Name = "BackOfGlossyPaintThatIsLitFromOneSide",
     .m_Set =
         [](auto& m, auto&) {
             m.SetFloat3Parameter(Float3::diffuse, 0, 0, 1);
             m.SetFloatParameter(Float::roughness, 0);
             // The normal points away from the viewer, so lighting one side only could leave the
             // square dark; it must still show its blue.
             g_KelVisuSettings.m_TwoSideLightingMode = 0;
         },
     .m_Left = kBlue,
     .m_Right = kBlue,
     .m_Normal = {0, 0, -1}},
    {"ReflectanceThatIsShiftedBelowZero",
     [](auto& m, auto&) {
         m.SetFloat3Parameter(Float3::diffuse, 0, 0, 0);
         m.SetFloatParameter(Float::roughness, 0);
         // The last three numbers are added to the reflectance. A negative result has to act as
         // none at all and give black, where the lamp makes the look "Smooth" white.
         m.SetFloat3MADCoefficients(Float3::fresnelCoefficient, 1, 1, 1, -0.05f, -0.05f, -0.05f);
     },
     {0, 0, 0},
     {0, 0, 0},
     true,
     0,
     true},
    {.m_Name = "RoughnessByTheNameOfAMovedPicture",
     .m_Set =
         [](auto& m, auto& graphic) {
             SetBrass<0>(m, graphic);
             // The picture is declared as a resource and the material knows it by name only,
             // unlike in SetBlackAndWhite(), which hands over the image.
             DeclareBlackAndWhite("BlackAndWhite");
             m.SetFloatTextureName(Float::roughness, "BlackAndWhite");
             m.SetFloatTextureMode(Float::roughness, 1);
             Kel3x3Matrix matrix;
             // The shift swaps the halves: the left one reads white, roughness 1, and looks like
             // MattMetalAtAWindow; the right one reads black, roughness 0, and mirrors the window.
             matrix.SetComponents({1, 0}, {0, 1}, {0.5f, 0});
             m.SetFloatUvTransform(Float::roughness, matrix);
         },
     .m_Left = {255, 204, 102},
     .m_Right = {255, 240, 183},
     .m_Normal = kToWindow},
    // Each texel shows the mean of what a rib mirrors, wherever it lies on it.
    {"MetalRibsAsWideAsATexel", SetBrass<0>, {255, 204, 102}, {255, 204, 102}, true, 0, false, 0, {}, 11},
    {"PictureInTheOtherSpace", SetPicture, kOtherSpace, kOtherSpace, true, 0, false, eKelBackgroundSurfaces},
    {"GlowInTheOtherSpace", [](auto& m, auto&) { m.SetFloat3Parameter(Float3::emissive, 0, 0, 1); },
     kOtherSpace, kOtherSpace, true, 0, false, eKelBackgroundSurfaces},
};

class PhysicalMaterialsTest : public testing::TestWithParam<Look> {
protected:
    static constexpr int kSide = 16;

    PhysicalMaterialsTest() {
        // Set before the first call into the driver, so that it is there when the engine looks for
        // its installation.
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        m_Physical.reset(Driver_CreatePhysicalMaterial(nullptr));
        m_Material->m_MatType = KelGraphicMaterial::ePhysical;
        m_Material->m_PhysicalMaterial = m_Physical.get();
        m_Application->SetGraphicMaterial(m_Material.Get());
        if (GetParam().m_HasLamp) {
            const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
            lamp->m_Diffuse = {1, 1, 1};
            // The lamp shines along the viewer's line of sight, so a square that faces the viewer
            // sends the highlight straight back.
            lamp->m_Direction = {0, 0, -1};
            m_Lights.AddLight(lamp.Get());
        }
        // The wall added below lies at z = -1, further from the viewer at z = 8, and is twice as
        // large. It gets no material feature and keeps its own colour.
        const auto part = _AddSquare(1, 0, 0xFFFFFFFF, GetParam().m_Normal);
        if (GetParam().m_Ribs > 0) {
            _MakeRibs(*part);
        }
        auto& feature = RurSGOccurrenceHook::Of(*part).Edit<RurSGMaterialFeature>();
        feature.m_MaterialId =
            RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, m_Application.Get());
        feature.m_InheritMode = RurSGMaterialFeature::eInherited;
        _AddSquare(2, -1, 0x00FF00FF, {0, 0, 1});
        m_Viewpoint->SetMain3DViewpoint(1);
        m_Viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
        m_Viewpoint->SetFrustum(-1, 1, -1, 1, 1, 20, 0);
        m_Viewpoint->AddRootRep(m_Root.Get());
    }

    // In the middle of the left half and of the right one.
    std::array<Color, 2> Draw(bool isRetained) const {
        KelColorMap colors;
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials | GetParam().m_ViewMode;
        model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
        model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
        model.GetLetter()->m_Settings.m_Background3DViewMode = GetParam().m_Background3DViewMode;
        KelPixelImage image(kSide, kSide, RGB_8BIT);
        // The support works on the model and the image by pointer. It is declared after them and
        // so is destroyed before them.
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &image, 0, isRetained ? Driver_RetainScene : 0));
        support->AddViewpoint(m_Viewpoint.Get());
        support->Draw();
        const auto get = [&image](int x) {
            // Three bytes per pixel and no gap between rows: for x = 4 in row 8 the offset is (8 *
            // 16 + 4) * 3 = 396.
            const uint8_t* const pixel = image.GetPixels() + (kSide / 2 * kSide + x) * 3;
            return Color{pixel[0], pixel[1], pixel[2]};
        };
        return {get(kSide / 4), get(kSide * 3 / 4)};
    }

    // Declared before m_Material, which holds its raw pointer, so the fixture gives up the graphic
    // material first and this one after it.
    std::unique_ptr<KelIPhysicalMaterial> m_Physical;
    const KelReference<KelGraphicMaterial> m_Material =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);

private:
    KelReference<KelSurfacicRep> _AddSquare(float half, float z, uint32_t color,
                                            const std::array<float, 3>& normal) {
        const auto [nx, ny, nz] = normal;
        auto part = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
        part->m_Vertices.Set(KelVizVertexBuffer::ePositions,
                             {-half, -half, z, half, -half, z, half, half, z, -half, half, z});
        std::vector<float> normals = {nx, ny, nz, nx, ny, nz, nx, ny, nz, nx, ny, nz};
        // The last normal belongs to the upper left corner. Interpolation spreads the NaN over the
        // whole triangle 0, 2, 3, and the left sample at about (-0.44, 0) lies in it, above the
        // diagonal. The right sample lies in the other triangle and serves as a comparison.
        if (GetParam().m_HasBadNormal) {
            normals.back() = NAN;
        }
        part->m_Vertices.Set(KelVizVertexBuffer::eNormals, std::move(normals));
        if (GetParam().m_HasCoordinates) {
            part->m_Vertices.Set(KelVizVertexBuffer::eUVs, {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0});
        }
        part->m_Triangles = std::vector<uint16_t>{0, 1, 2, 0, 2, 3};
        auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor;
        look.m_AttributesB = color;
        m_Root->AddChild(part.Get());
        return part;
    }

    // Replaces the vertices of a finished square. Each rib is a flat strip of four corners, 2 / 11
    // wide for 11 ribs; only its normals make it look round.
    static void _MakeRibs(KelSurfacicRep& part) {
        std::vector<float> positions;
        std::vector<float> normals;
        std::vector<uint16_t> triangles;
        for (int i = 0; i < GetParam().m_Ribs; ++i) {
            const float width = 2 / static_cast<float>(GetParam().m_Ribs);
            const float left = static_cast<float>(i) * width - 1;
            positions.insert(positions.end(),
                             {left, -1, 0, left + width, -1, 0, left + width, 1, 0, left, 1, 0});
            // From one edge to the other the normals swing from left to right, and halfway they
            // interpolate to (0, 0, 0.1), straight at the viewer. They aren't of unit length.
            normals.insert(normals.end(), {-1, 0, 0.1f, 1, 0, 0.1f, 1, 0, 0.1f, -1, 0, 0.1f});
            for (const int corner : {0, 1, 2, 0, 2, 3}) {
                // Every rib has four vertices of its own, so rib 2 uses 8 to 11. Sharing them
                // would blend the opposite normals of neighbours. The 16-bit indices allow 16384
                // ribs.
                triangles.push_back(static_cast<uint16_t>(4 * i + corner));
            }
        }
        part.m_Vertices.Set(KelVizVertexBuffer::ePositions, std::move(positions));
        part.m_Vertices.Set(KelVizVertexBuffer::eNormals, std::move(normals));
        // The square's four coordinates no longer match the number of vertices, so they are taken
        // away.
        part.m_Vertices.Set(KelVizVertexBuffer::eUVs, {});
        part.m_Triangles = std::move(triangles);
    }

    KelRurLightSourceManager m_Lights;
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
};

TEST_P(PhysicalMaterialsTest, AreSeenInBothWaysOfDrawing) {
    // It also bounds what the dark looks can prove: an expected 8 accepts black, but the 30 of
    // "Rough" does not.
    constexpr int kTolerance = 12;  // plastics reflect a little of all colours
    GetParam().m_Set(*m_Physical, *m_Material);
    for (const bool isRetained : {true, false}) {
        const std::array<Color, 2> seen = Draw(isRetained);
        for (size_t c = 0; c < 3; ++c) {
            EXPECT_NEAR(seen[0][c], GetParam().m_Left[c], kTolerance) << "channel " << c;
            EXPECT_NEAR(seen[1][c], GetParam().m_Right[c], kTolerance) << "channel " << c;
        }
    }
}

// The generator names each test after its look, so a failure tells which row of kLooks it comes
// from.
INSTANTIATE_TEST_SUITE_P(Looks, PhysicalMaterialsTest, testing::ValuesIn(kLooks),
                         [](const auto& look) { return std::string(look.param.m_Name); });

}  // namespace
