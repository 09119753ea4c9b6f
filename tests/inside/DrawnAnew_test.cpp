/*
 * Draws each scene of a table once as a retained scene and then in several other ways, and demands
 * nearly the same pixels from all of them. A scene is data and callbacks: the helpers before the
 * table build a rep, change the cube or change the support's settings, and Look calls them in a
 * fixed order for each new view. The settings are changed before the support is created, and the
 * cube only once it hangs under the root. Objects whose addresses are stored in settings or
 * features are function-local statics, so they outlast the call and are shared between views.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelColorMap.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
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
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

namespace {

using Stream = vIDrawInfoStream;

// The base of the attributes in the table. Scenes add the kind of surface to it, or leave it as it
// is to have none.
constexpr uint32_t kFirst = vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;

// A scene of one rep, which stands slanted before the viewer.
struct Scene {
    const char* m_Name;
    uint32_t m_Attributes;
    uint32_t m_Color;
    // Gets the cube when it already has its parent and attributes. With m_Make the cube isn't
    // drawn, so a change made here wouldn't be seen.
    std::function<void(KelSurfacicRep&)> m_Change = [](KelSurfacicRep&) {};
    // Gets the model from which the support is then created, after Look has set its ordinary view
    // mode.
    std::function<void(KelSupport&)> m_Set = [](KelSupport&) {};
    // In place of the cube
    std::function<KelReference<KelRep>()> m_Make = nullptr;
    // Leaves out the comparison with the scene in a second viewpoint.
    bool m_IsInMainViewsOnly = false;
    // Applied alike to the three axes of both viewpoints.
    double m_WorldScale = 1;

    // GoogleTest finds this by the type of the argument and prints the name for a failed scene
    // instead of its raw bytes.
    friend void PrintTo(const Scene& scene, std::ostream* out) { *out << scene.m_Name; }
};

// A square in raw buffers, which the host describes itself.
template <bool HasColors = false>
KelReference<KelRep> MakeCanonical() {
    // Static, as the rep is given its address and outlives this call. Each instantiation has its
    // own, so the layouts with and without colours don't mix.
    static vDrawInformation s_Info;
    const auto rep = KelReference<Kel3DCanonicalRep>::Adopt(new Kel3DCanonicalRep);
    KelRawGeometry& geometry = rep->m_Geometry;
    const auto corners = KelReference<RurRawBuffer>::Adopt(new l_RurRawBuffer(
        RurRawBuffer::eVertexData, std::vector<float>{-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0}));
    geometry.AddAttribute({.Role = Stream::ePosition, .ComponentCount = 3}, *corners);
    if (HasColors) {
        // Four floats for each corner: red, green, blue and white, in the order of the positions.
        geometry.AddAttribute(Stream::eColor, 4, {1, 0, 0, 1, 0, 1, 0, 1, 0, 0, 1, 1, 1, 1, 1, 1});
    }
    geometry.SetIndices(std::vector<uint16_t>{0, 1, 2, 0, 2, 3});
    // The corners are √2, about 1.41, from the centre, so 1.5 encloses them.
    rep->SetBoundingSphere(Kel3DBoundingSphere({}, 1.5));
    const auto factory = KelIBufferFactory::CreateFor(*rep);
    vIVertexAssembly* const assembly = factory->CreateVertexAssembly();
    assembly->SetFlags(HasColors);
    vDrawDescription draw;
    draw.m_Count = geometry.GetIndexCount();
    // The description needs the assembly's place in s_Info, so the assembly is added before the
    // draw is.
    draw.m_VertexAssembly = s_Info.AddVertexAssembly(assembly);
    factory->SetVertexBuffer(assembly, factory->CreateVertexBuffer(geometry.GetVertices()));
    factory->SetIndexBuffer(assembly,
                            factory->CreateIndexBuffer(geometry.GetIndexCount(), geometry.GetIndexType(),
                                                       geometry.GetIndexBuffer()));
    s_Info.AddDraws({&draw, 1});
    rep->m_DrawInfo = &s_Info;
    // The local reference is given up on return, so the result takes one of its own instead of
    // adopting.
    return KelReference<KelRep>(rep.Get());
}

// A cube with edges, without normals.
KelReference<KelSurfacicRep> MakeCube() {
    auto cube = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    std::vector<float> positions;
    for (int i = 0; i < 8; ++i) {
        for (int axis = 0; axis < 3; ++axis) {
            // Bit 0 of the corner's number chooses x, bit 1 y and bit 2 z. Corner 5, binary 101,
            // is (1, -1, 1). The index lists here and in the table rely on this numbering.
            positions.push_back((i >> axis & 1) != 0 ? 1.0f : -1.0f);
        }
    }
    cube->m_Vertices.Set(KelVizVertexBuffer::ePositions, std::move(positions));
    // Two triangles for each face, all counter-clockwise when seen from outside. For 0, 2, 3 the
    // cross product of the sides points along -z, away from the cube. Turning one round would show
    // its back.
    cube->m_Triangles = std::vector<uint16_t>{0, 2, 3, 0, 3, 1, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                                              2, 6, 7, 2, 7, 3, 0, 4, 6, 0, 6, 2, 1, 3, 7, 1, 7, 5};
    cube->m_Edges =
        std::vector<uint16_t>{0, 1, 1, 3, 3, 2, 2, 0, 4, 5, 5, 7, 7, 6, 6, 4, 0, 4, 1, 5, 2, 6, 3, 7};
    return cube;
}

void GiveNormals(KelSurfacicRep& cube) {
    const float* const corners = cube.m_Vertices.Get(KelVizVertexBuffer::ePositions);
    // The cube is centred on the origin, so a corner's position also points outwards from it. The
    // 24 floats are 8 corners of 3; the normals have the length √3, not 1.
    cube.m_Vertices.Set(KelVizVertexBuffer::eNormals, {corners, corners + 24});
}

void CutOpen(KelSupport& support) {
    KelSupportSettings& settings = support.m_Settings;
    settings.m_ClippingPlaneMode = 1;
    // Only the first plane is filled in, so the count must stay 1.
    settings.m_ClippingPlanes.m_Count = 1;
    settings.m_ClippingPlanes.m_Normals[0] = {-1, 0, 0};
}

// A mode of the rep's own.
template <uint32_t Mode>
void GiveMode(KelSurfacicRep& rep) {
    auto& look = RurSGOccurrenceHook::Of(rep).Edit<RurSGAttributesFeature>();
    // Replaces the mode for this rep, so it has to name all that is wanted, unlike AddMode, which
    // keeps the support's bits.
    look.m_RepViewMode = Mode;
    look.m_ViewModeWord = RurSGAttributesFeature::eViewModeActive;
}

// One of the support's, besides the ordinary one.
template <uint32_t Mode>
void AddMode(KelSupport& support) {
    // Adds to the mode that Look has already assigned; called before that, it would be
    // overwritten.
    support.m_Settings.m_ViewMode |= Mode;
}

// The lower half is hidden, the upper one mirrored.
void StandOnMirror(KelSupport& support) {
    // The settings keep its address, so it must outlast the support.
    static KelRurInfiniteEnvironment s_Environment;
    KelRurPlaneEnvExtendedData& ground = s_Environment.m_Data->m_Planes[0];
    ground.m_Active = ground.m_Material = ground.m_Reflection = 1;
    ground.m_PlacementMode = 5;
    // Points along y, which is also the upward direction of both viewpoints.
    ground.m_PlaneNormal = {0, 1, 0};
    ground.m_ExtentFactor = 4;
    ground.m_MirrorCoefficient = 0.8f;
    l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
    settings.m_Environment = &s_Environment;
    settings.m_ViewerType = eKelViewerEnvironment;
    settings.m_BoxMinimum = {-1, -1, -1};  // listed reps give the ground no size
    settings.m_BoxMaximum = {1, 1, 1};
    settings.m_StaticQuality.m_GroundReflectionLevel = 2;
}

void LookByElement(KelSupport& support) {
    // The settings get a bare pointer to it, so this static reference is what keeps the material
    // alive.
    static const auto s_Look = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    s_Look->m_PropertiesActivation = 1;
    // Index 2 is blue, which stands out from the scene's own orange.
    s_Look->m_Colors[KelGraphicMaterial::eAmbient][2] = 1;
    s_Look->m_Coefficients[KelGraphicMaterial::eAmbient] = 1;
    support.GetLetter()->m_Settings.m_GASLookMaterial = s_Look.Get();
    AddMode<eKelViewByElement>(support);
}

void AnnotateBlue(KelSurfacicRep& rep) {
    auto& properties = RurSGOccurrenceHook::Of(rep).Edit<RurSGAnnotationValueFeature>().m_Value.m_Properties;
    properties[4] = {true, 1, 0};  // has a colour
    // The blue is in the third byte, as in the colours of the table. A picture that ignored the
    // annotation would be orange.
    properties[KelRurAnnotationValue::s_ColorRGB] = {true, 0x0000FF00, 0};
}

// A red one, which the caller may change.
KelGraphicMaterial& GiveMaterial(KelSurfacicRep& rep) {
    // Both live as long as the scene that names them.
    static const auto s_Material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    static const auto s_Application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    s_Material->m_PropertiesActivation = 1;
    // Both the ambient and the diffuse colour are red, so the part is red by either kind of light.
    for (const auto color : {KelGraphicMaterial::eAmbient, KelGraphicMaterial::eDiffuse}) {
        s_Material->m_Colors[color][0] = 1;
        s_Material->m_Coefficients[color] = 1;
    }
    s_Application->SetGraphicMaterial(s_Material.Get());
    auto& feature = RurSGOccurrenceHook::Of(rep).Edit<RurSGMaterialFeature>();
    // The feature names the material by the number under which the subscriber registers the
    // application, not by a pointer.
    feature.m_MaterialId =
        RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, s_Application.Get());
    feature.m_InheritMode = RurSGMaterialFeature::eInherited;
    // The views are drawn after the callback has returned, so changes made through this reference
    // are in time.
    return *s_Material;
}

// A cube that is half red, in a group whose texture matrix isn't for it.
KelReference<KelRep> MakeTexturedGroup() {
    static const auto s_Image =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(2, 1, RGB_8BIT));
    // The picture has two pixels of three bytes; this whitens the first one only.
    std::fill_n(s_Image->GetPixels(), 3, uint8_t{255});
    const auto cube = MakeCube();
    // A pair for each corner that follows bits 0 and 1 of its number, so u runs along x and v
    // along y. Corner 6 has (0, 1). The sides at z = -1 and z = 1 get the same picture.
    cube->m_Vertices.m_LegacyCoordinates = {0, 0, 1, 0, 0, 1, 1, 1, 0, 0, 1, 0, 0, 1, 1, 1};
    KelGraphicMaterial& material = GiveMaterial(*cube);
    material.m_TextureImage = s_Image.Get();
    material.m_DimTextureImage = 2;
    const auto group = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    group->AddChild(cube.Get());
    // Shifts u by a half. If the cube took it over, its u would run from 0.5 to 1.5 and the two
    // halves would change places.
    RurSGOccurrenceHook::Of(*group).Edit<RurSGTextureMatrixFeature>().m_Matrix =
        Kel4x4Matrix({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.5, 0, 0});
    return KelReference<KelRep>(group.Get());
}

void GiveGlass(KelSurfacicRep& rep) {
    KelGraphicMaterial& glass = GiveMaterial(rep);
    glass.m_Coefficients[KelGraphicMaterial::eTransparency] = 0.5f;
    glass.GetLetter()->m_Transparent = true;
    // Without edges only the glass itself is compared.
    rep.m_Edges = {};
}

// Half transparent, on two instances.
void StickPictures(KelSurfacicRep& rep) {
    // The item and the features refer to these by address, so they are static.
    static KelDecalProjector s_Projector;
    static const auto s_Image =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(2, 2, RGBA_8BIT));
    static const auto s_Material = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    static const auto s_Application = KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    // Red, green, blue and alpha for each pixel: blue at 200 of 255, blue at 0, opaque white, and
    // green at 200. This covers partly transparent, invisible and opaque places at once.
    std::ranges::copy(
        std::array<uint8_t, 16>{0, 0, 255, 200, 0, 0, 255, 0, 255, 255, 255, 255, 0, 255, 0, 200},
        s_Image->GetPixels());
    s_Material->m_TextureImage = s_Image.Get();
    s_Material->m_DimTextureImage = 2;
    s_Application->SetGraphicMaterial(s_Material.Get());
    s_Projector.m_Matrix = {{1.5, 0, 0}, {0, 1.5, 0}, {0, 0, 1}, {0, 0.2, 1}};
    KelDecalItem item;
    item.m_Projector = &s_Projector;
    item.rurMaterial = s_Application.Get();
    item.m_DecalId = 1;
    item.m_OffsetU = 0.4f;
    item.m_Angle = 0.3f;
    item.m_Scale = 0.9f;
    // Each instance is narrowed to 0.6 in x and moved by 0.7 to its side. They reach from -1.3 to
    // -0.1 and from 0.1 to 1.3, so a gap of 0.2 stays between them.
    rep.SetInstances({{{{0.6, 0, 0}, {0, 1, 0}, {0, 0, 1}, {-0.7, 0, 0}},
                       {{0.6, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.7, 0, 0}}},
                      {}});
    KelRep* top = &rep;
    // Leads to the root that Look made. This works because the rep is added to it before m_Change
    // runs; otherwise top would still be the rep itself.
    top->ForEachParent([&top](KelRep& parent) { top = &parent; });
    // The decal is added to the scene of the topmost rep, while the rep's own material feature
    // holds the decal's address as a number.
    RurSGOccurrenceHook::Of(rep).Edit<RurSGMaterialFeature>().m_MappingValue =
        reinterpret_cast<uintptr_t>(&RurSGOccurrenceHook::Of(*top).EditScene().AddDecal(item, rep));
}

void Link(KelSurfacicRep& rep) {
    static const RurMatrixPool::Entry s_Place;
    static RurSGMatrixFeature s_Other;
    // The pool's matrix moves by 0.5 along x, and the static feature names it by its id.
    RurMatrixPool::GetInstance().Set(s_Place.m_Id, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0.5, 0, 0}});
    s_Other.m_MatrixId = s_Place.m_Id;
    auto& matrix = RurSGOccurrenceHook::Of(rep).Edit<RurSGMatrixFeature>();
    matrix.m_State = RurSGMatrixFeature::eLinked;
    // The rep gets no matrix of its own but points to the other feature, which must therefore
    // outlive it.
    matrix.m_Linked = &s_Other;
}

// The names become names of tests, so they must be unique and consist of letters, digits and
// underscores. In the colours the last byte is the alpha: 0xFF8000FF is opaque orange and
// 0xFF800080 the same at 128 of 255.
const Scene kScenes[] = {
    {"Solid", kFirst | vGfxAttrib::eSurface, 0xFF8000FF},
    {"TransparentSolid", kFirst | vGfxAttrib::eSurface, 0xFF800080},
    {"TransparentMaterial", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, GiveGlass},
    {"MaterialWithoutEffect", kFirst | vGfxAttrib::eSurface, 0xFF800080,
     [](KelSurfacicRep& rep) {
         // The material is red but of a kind expected to leave the orange as it is. The markers
         // are at two opposite corners, (-1, -1, -1) and (1, 1, 1).
         GiveMaterial(rep).m_MatType = KelGraphicMaterial::eSceneMaterialHolder;
         rep.m_Markers = std::vector<uint16_t>{0, 7};
     }},
    {"MaterialWithoutEffectInTranslucentMode", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) { GiveMaterial(rep).m_MatType = KelGraphicMaterial::eSceneMaterialHolder; },
     AddMode<eKelViewTranslucent>},
    {"BackOfAnOpenSurface", kFirst | vGfxAttrib::eOpenSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         // One triangle of the side at z = -1, which faces away from the viewer at z = 10, so its
         // back is seen.
         rep.m_Triangles = std::vector<uint16_t>{0, 2, 3};
     }},
    {"DashedThickEdges", kFirst | vGfxAttrib::eSurface | 3u << 12 | 2u << 18, 0xFF8000FF},
    {"BlackEdges", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         RurSGOccurrenceHook::Of(rep).Edit<RurSGAttributesFeature>().m_FlagsForRender =
             RurSGAttributesFeature::eColorAndBlackEdges;
     }},
    {"Markers", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         rep.m_Triangles = rep.m_Edges = {};
         rep.m_Markers = std::vector<uint16_t>{0, 7};
     }},
    {"PointWithoutSize", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         rep.m_Triangles = rep.m_Edges = {};
         // A single point at the origin, whose bounding sphere has the radius 0. It must not be
         // dropped for having no extent.
         rep.m_Vertices.Set(KelVizVertexBuffer::ePositions, {0, 0, 0});
         rep.m_Markers = std::vector<uint16_t>{0};
         rep.SetBoundingSphere({{}, 0});
     }},
    {"Unlit", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {},
     [](KelSupport& support) { support.GetLetter()->ActivateAlgo(KelRurAlgo::eLighting, 0); }, nullptr, true},
    {"LinesInGlass", kFirst | vGfxAttrib::eSurface, 0xFF800080,
     [](KelSurfacicRep& rep) {
         rep.m_Edges = {};
         // Joins opposite corners, 0 with 7 and 1 with 6, so both lines run through the inside of
         // the glass.
         rep.m_Lines = std::vector<uint16_t>{0, 7, 1, 6};
     }},
    {"CappedSection", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {}, CutOpen},
    {"CappedGlass", kFirst | vGfxAttrib::eSurface, 0xFF800080, [](KelSurfacicRep& rep) { rep.m_Edges = {}; },
     CutOpen},
    {"CappedLeaf", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) { GiveMaterial(rep).m_AlphaTest = true; }, CutOpen},
    {"ModeOfItsOwn", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, GiveMode<eKelViewShading>},
    {"WireframeOfItsOwn", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     GiveMode<eKelViewShading | eKelViewWireframe>},
    {"LitWireframe", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, GiveNormals, AddMode<eKelViewWireframe>,
     nullptr, true},
    {"LitWireframeOnAMirror", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, GiveNormals,
     [](KelSupport& support) {
         StandOnMirror(support);
         AddMode<eKelViewWireframe>(support);
     },
     nullptr, true},
    {"WireframeWithoutSurface", kFirst, 0xFF8000FF, GiveMode<eKelViewShading | eKelViewWireframe>},
    {"LookOfTheSupport", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {}, LookByElement,
     nullptr, true},
    {"LookWithoutEffect", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {},
     [](KelSupport& support) {
         // Comes first, since it puts the material into the settings whose kind is changed next.
         LookByElement(support);
         support.GetLetter()->m_Settings.m_GASLookMaterial->m_MatType =
             KelGraphicMaterial::eSceneMaterialHolder;
     },
     nullptr, true},
    {"HiddenLinesOfItsOwn", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     GiveMode<eKelViewHiddenLines | eKelViewEdges>},
    {"Annotated", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, AnnotateBlue},
    {"SurfacesOfTheOtherSpace", kFirst | vGfxAttrib::eSurface, 0x0080FFFF, [](KelSurfacicRep&) {},
     [](KelSupport& support) {
         support.GetLetter()->m_Settings.m_Background3DViewMode = eKelBackgroundSurfaces;
     },
     nullptr, true},
    {"PartOfTheOtherSpace", kFirst | vGfxAttrib::eSurface, 0x0080FFFF, [](KelSurfacicRep&) {},
     [](KelSupport& support) { support.GetLetter()->m_Settings.m_Background3DViewMode = eKelBackgroundLook; },
     nullptr, true},
    {"HalfTransparentMode", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {},
     AddMode<eKelViewTransparent>},
    {"TranslucentMode", kFirst | vGfxAttrib::eSurface, 0xFF800080, [](KelSurfacicRep&) {},
     AddMode<eKelViewTranslucent>},
    {"TranslucentModeWithoutSurface", kFirst, 0xFF8000FF, [](KelSurfacicRep&) {},
     AddMode<eKelViewTranslucent>},
    {"TransparentAmongHiddenLines", kFirst | vGfxAttrib::eSurface, 0xFF800080, [](KelSurfacicRep&) {},
     AddMode<eKelViewHiddenLines>},
    {"BordersOnSurfacesAndMarkers", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         rep.m_Markers = std::vector<uint16_t>{0, 7};
     },
     [](KelSupport& support) {
         AddMode<eKelViewWireframeOnMesh>(support);
         support.m_Settings.m_PointToPixelScale = 2;
     },
     nullptr, true},
    {"GeometryOfTheHost", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {},
     [](KelSupport&) {}, MakeCanonical<>},
    {"ColorsAtVertices", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {},
     [](KelSupport&) {}, MakeCanonical<true>},
    {"TextureInAGroup", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, [](KelSurfacicRep&) {}, [](KelSupport&) {},
     MakeTexturedGroup},
    {"LinkedInAScaledWorld", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, Link, [](KelSupport&) {}, nullptr,
     false, 2},
    {"DecalsOnInstances", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, StickPictures},
    {"DecalsOnGlass", kFirst | vGfxAttrib::eSurface, 0xFF800080, StickPictures},
    {"DecalsInTranslucentMode", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, StickPictures,
     AddMode<eKelViewTranslucent>},
    {"DecalsInASection", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, StickPictures, CutOpen},
    {"DecalsOnALinkedPartInAScaledWorld", kFirst | vGfxAttrib::eSurface, 0xFF8000FF,
     [](KelSurfacicRep& rep) {
         // The two touch different features, the matrix and the material, so both effects are
         // present in one part.
         Link(rep);
         StickPictures(rep);
     },
     [](KelSupport&) {}, nullptr, false, 2},
    {"DecalsInAMirror", kFirst | vGfxAttrib::eSurface, 0xFF8000FF, StickPictures, StandOnMirror, nullptr,
     true},
};

class DrawnAnewTest : public testing::TestWithParam<Scene> {
protected:
    // Look turns each value into one difference from eRetained. A failure prints the number: 3 is
    // eWithSixPlanes, 5 is eListed.
    enum Way { eRetained, eLeftOut, eBySupport, eWithSixPlanes, eInASecondView, eListed };
    static constexpr int kSide = 32;

    DrawnAnewTest() {
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        Driver_InitializeRenderEngine();
        const auto lamp = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
        lamp->m_Diffuse = {0.8f, 0.8f, 0.8f};
        // Runs roughly along the line of sight, so the three sides that the viewer sees, at x = 1,
        // y = 1 and z = 1, face the light.
        lamp->m_Direction = {-0.3f, -0.5f, -0.8f};
        m_Lights.AddLight(lamp.Get());
    }

    // The pixels of a new view.
    std::vector<uint8_t> Look(Way way) const {
        const Scene& scene = GetParam();
        KelColorMap colors;
        KelSupport model(kSide, kSide, nullptr);
        model.m_Settings.m_ColorMap = &colors;
        model.m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
        model.m_Settings.m_GlobalAmbientLight = {0.3f, 0.3f, 0.3f};
        model.m_Settings.m_BoxNbPlane = way == eWithSixPlanes ? 6 : 0;
        // Comes after the ordinary settings, so that a scene can add to them or replace them, and
        // before the support is created from the model.
        scene.m_Set(model);
        // The support is created with this image, and the result is read from it after drawing.
        // Declared before the support, it is also destroyed after it.
        KelPixelImage image(kSide, kSide, RGB_8BIT);
        const auto support = KelReference<KelSupport>::Adopt(
            Driver_CreateSupport(&model, &image, 0, way == eBySupport ? 0 : Driver_RetainScene));

        const auto cube = MakeCube();
        const KelReference<KelRep> rep = scene.m_Make ? scene.m_Make() : KelReference<KelRep>(cube.Get());
        // In a scene with a group these go to the group and not to the cube inside it.
        auto& look = RurSGOccurrenceHook::Of(*rep).Edit<RurSGAttributesFeature>();
        look.m_AttributesA = scene.m_Attributes;
        look.m_AttributesB = scene.m_Color;
        const auto root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
        root->AddChild(rep.Get());
        // Only after AddChild, because StickPictures looks for the topmost parent.
        scene.m_Change(*cube);
        // Tested without observation in one way only; the picture must not depend on it.
        rep->SetObservable(way != eLeftOut);

        const auto main = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        const auto second = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
        main->SetMain3DViewpoint(1);
        for (Kel3DViewpoint* const viewpoint : {main.Get(), second.Get()}) {
            // The direction is -(6, 8, 10) divided by its length, √200 or about 14.14, so the view
            // is centred on the origin.
            viewpoint->Set({6, 8, 10}, {-0.42426407, -0.56568542, -0.70710678}, {0, 1, 0});
            viewpoint->SetFrustum(-2, 2, -2, 2, 1, 40, 0);
            viewpoint->SetWorldScale(scene.m_WorldScale, scene.m_WorldScale, scene.m_WorldScale);
        }
        if (way == eListed) {
            main->AddRep(root.Get());
        } else {
            (way == eInASecondView ? second : main)->AddRootRep(root.Get());
        }
        // The main viewpoint is added in every case. It stays empty when the second one has the
        // scene.
        support->AddViewpoint(main.Get());
        if (way == eInASecondView) {
            support->AddViewpoint(second.Get());
        }
        support->Draw();
        // Copies the 32 * 32 * 3 = 3072 bytes, as the image ends with this call.
        return {image.GetPixels(), image.GetPixels() + size_t{kSide} * kSide * 3};
    }

    // Pixels that differ by more than rounding.
    static int CountDifferences(const std::vector<uint8_t>& a, const std::vector<uint8_t>& b) {
        int count = 0;
        for (size_t i = 0; i < a.size(); i += 3) {
            // A pixel counts once, however many of its three channels are off by more than 8: 100
            // and 108 agree, 100 and 109 don't. Both pictures must have the same size.
            count += !std::equal(&a[i], &a[i] + 3, &b[i], [](int x, int y) { return std::abs(x - y) <= 8; });
        }
        return count;
    }

    KelRurLightSourceManager m_Lights;
};

TEST_P(DrawnAnewTest, LooksAsRetained) {
    const std::vector<uint8_t> retained = Look(eRetained);
    // If all the bytes equal the first one, the picture is blank, and comparing blank pictures
    // would prove nothing.
    EXPECT_NE(std::ranges::count(retained, retained[0]), std::ssize(retained)) << "nothing is seen";
    for (const Way way : {eLeftOut, eBySupport, eWithSixPlanes, eInASecondView, eListed}) {
        if (way == eInASecondView && GetParam().m_IsInMainViewsOnly) {
            continue;
        }
        // Two pixels of the 1024 may differ, which leaves room for edges that are rasterized
        // slightly differently.
        EXPECT_LE(CountDifferences(Look(way), retained), 2) << "way " << way;
    }
}

INSTANTIATE_TEST_SUITE_P(Scenes, DrawnAnewTest, testing::ValuesIn(kScenes),
                         [](const auto& info) { return std::string(info.param.m_Name); });

}  // namespace
