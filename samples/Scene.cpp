/*
 * Builds a small machine as a tree of reps and gives it to supports that draw it. The constructor
 * hangs the bearing and the plate below m_Root, adds the lamps, and then puts the root and a note
 * into the one viewpoint. Both forms of ShowIn attach that same viewpoint, so LookFrom and
 * PullBolt later act on what each support shows. The supports get a bare pointer to m_Environment
 * and m_Parts holds bare pointers to reps in the tree, so the scene has to outlive those who use
 * either.
 */
#include "Scene.h"

#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <OndixBase/Driver.h>

#include <array>
#include <cmath>
#include <numbers>

#include "Shapes.h"

namespace {

using Bag = KelReference<Kel3DBagRep>;

constexpr float kHoleRadius = 34;  // of the circle on which the bolts stand
constexpr int kBoltCount = 6;
constexpr int kSelectedBolt = 5;
constexpr int kPulledBolt = 4;

// A note with a line to what it names, both drawn anew in each frame.
class Note : public KelRep {
public:
    // The sphere reaches from z = 58 to z = 78, just the ends of the line below.
    Note() { SetBoundingSphere({{0, 0, 68}, 10}); }

    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        // It captures nothing, so the list can keep it after this call has returned.
        const auto draw = [](KelDrawRender& render) {
            // Two points of three numbers: the line starts 2 above the shaft, which ends at z =
            // 56.
            constexpr float points[] = {0, 0, 58, 0, 0, 78};
            render.SetColor(0.2f, 0.3f, 0.45f, 1);
            render.ImmediateDraw3DLine(points, 2, 1, eTessNone);
            render.SetZTestAnnotation(true);  // parts hide the letters, as they do the label around them
            constexpr int kLabel = 8;
            // The text is centred on the second point, the upper end of the line.
            render.ImmediateDraw3DAnnotationText(points + 3, KelUnicodeString("Shaft"), eKelAnchorCenter, 0,
                                                 kLabel);
        };
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, draw});
    }
};

// The first three rows are the axes, left as they are; the fourth is the shift.
Kel4x4Matrix MoveTo(double x, double y, double z) {
    return {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, y, z}};
}

// Above the flange by the distance.
Kel4x4Matrix MoveToHole(int index, double distance) {
    // Holes are 60 degrees apart, counted from the x axis. Index 4 is at 240 degrees, which gives
    // x = -17 and y = -29.4.
    const double angle = 2 * std::numbers::pi * index / kBoltCount;
    // The flange is 6 high and stands on z = 0, so a distance of 0 puts a bolt's origin on its
    // upper face.
    return MoveTo(kHoleRadius * std::cos(angle), kHoleRadius * std::sin(angle), 6 + distance);
}

// Red in the highest byte, alpha in the lowest.
void Paint(KelRep& part, uint32_t color) {
    auto& look = RurSGOccurrenceHook::Of(part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eSurface | vGfxAttrib::eOwnColor | vGfxAttrib::eAlphaCounts;
    look.m_AttributesB = color;
    look.m_FlagsForRender = RurSGAttributesFeature::eColorAndBlackEdges | RurSGAttributesFeature::eAlpha;
}

// A tile of a chequered floor.
KelReference<KelTexturePixelImage> MakePicture() {
    constexpr int kSize = 256;
    constexpr int kFields = 8;
    auto picture =
        KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage(kSize, kSize, RGB_8BIT));
    for (int i = 0; i < kSize * kSize; ++i) {
        // Evaluated from left to right, so that the division comes last and a field is 32 pixels
        // wide. Pixel 8240 is in column 48 and row 32: 48 * 8 / 256 = 1 and 32 * 8 / 256 = 1, the
        // sum 2 is even, and the pixel gets the lighter grey.
        const int field = i % kSize * kFields / kSize + i / kSize * kFields / kSize;
        std::fill_n(picture->GetPixels() + 3 * i, 3, field % 2 == 0 ? uint8_t{245} : uint8_t{220});
    }
    return picture;
}

}  // namespace

// All members exist before the body runs, which the helpers rely on: _MakeBearing already appends
// to the viewpoint's highlight list, and _AddPlate needs the picture.
Scene::Scene() : m_Picture(MakePicture()) {
    m_Root->AddChild(_MakeBearing().Get());
    _AddPlate();
    constexpr uint32_t kWithViewer = 0;
    constexpr uint32_t kFixed = 1;
    _AddLight({0.3f, -0.6f, -1}, kWithViewer);  // no side of a part is dark
    _AddLight({-0.7f, 0.5f, -1}, kFixed);       // shadows stand still while the view turns
    m_Environment->m_Data->m_GlobalLighting.m_SSAO.emplace();
    m_Viewpoint->SetMain3DViewpoint(1);
    m_Viewpoint->SetProjectionType(eKelProjectionConic);
    LookFrom({130, -330, 215});
    m_Viewpoint->AddRootRep(m_Root.Get());
    // The note goes to the viewpoint and not below the root, and it is not in m_Parts, so it does
    // not count as a part to select.
    m_Viewpoint->AddRep(KelReference<Note>::Adopt(new Note).Get());
}

// The body runs before the members are destroyed, so the picture is still there to name the
// texture by.
Scene::~Scene() {
    Driver_RemoveTextureImage(m_Picture.Get());  // the engine would keep its texture
}

void Scene::ShowIn(KelSupport& support) const {
    support.m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
    support.m_Settings.m_BackgroundColor = {0.83f, 0.87f, 0.91f, 1};
    // With the lamps this is 1, so that parts keep their colours.
    support.m_Settings.m_GlobalAmbientLight = {0.6f, 0.6f, 0.6f};
    support.m_Settings.m_DefaultMaterialProperties = {1, 0.1f, 20};
    l_KelSupportSettings& settings = support.GetLetter()->m_Settings;
    settings.m_HighlightRendering[0].m_OutlineOn = 1;
    // In bytes, unlike the colours from 0 to 1 above.
    settings.m_HighlightRendering[0].m_OutlineColor = {255, 140, 0, 255};
    _ShowEffects(settings);
    support.AddViewpoint(m_Viewpoint.Get());
}

// With all that each of them needs. The comments at the switches say how a view that has drawn follows them.
void Scene::_ShowEffects(l_KelSupportSettings& settings) const {
    settings.m_GraduatedBackground = true;
    settings.m_GPUSectionProfile = 1;  // outlines of sections
    settings.m_GPUSectionProfileAttributes.m_ThicknessIndex = 2;
    // Darker corners, by the environment's m_SSAO
    settings.m_Environment = m_Environment.get();
    settings.m_ViewerType = eKelViewerEnvironment;
    // Shadows, of each lamp with m_Shadow
    settings.m_Shadows.m_Technique = 1;
    // Both qualities get the switches, so that neither of them forbids the effects chosen above.
    for (RurQualityData* const quality : {&settings.m_StaticQuality, &settings.m_DynamicQuality}) {
        quality->m_AOAllowed = 1;
        quality->m_ShadowMapsAllowed = 1;
    }
}

// Nothing is drawn yet: the caller does that with the support, and has to keep the picture for as
// long as it draws. No model is passed, as the other ShowIn fills in the settings afterwards.
KelReference<KelSupport> Scene::ShowIn(KelPixelImage& picture) const {
    auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(nullptr, &picture, 0, Driver_RetainScene));
    ShowIn(*support);
    return support;
}

void Scene::LookFrom(const KelMathPoint& eye) {
    const KelMathPoint center(0, 0, 16);
    m_Viewpoint->BeginModification();
    // The eye must not be at the centre, where the direction has no length, nor straight above or
    // below it, where the direction is parallel to the upward one.
    m_Viewpoint->Set(eye, KelMathDirection(center - eye), {0, 0, 1});
    m_Viewpoint->EndModification();  // tells those who show it
}

// The distance counts from the flange and not from the last position: PullBolt(10) leaves the bolt
// at z = 16 however often it is called, and 0 puts it back.
void Scene::PullBolt(double distance) {
    RurSGOccurrenceHook::Of(*m_PulledBolt).SetMatrix(MoveToHole(kPulledBolt, distance));
}

// Besides building the tree it fills m_Parts, sets m_PulledBolt and selects a bolt, so it is meant
// to run once.
Scene::Bag Scene::_MakeBearing() {
    const auto bearing = Bag::Adopt(new Kel3DBagRep);
    // Returns the part, so that the caller can go on with it, as _CutOpen does with the housing.
    const auto add = [&](const Mesh& part, uint32_t color, double z) {
        Paint(*part, color);
        RurSGOccurrenceHook::Of(*part).SetMatrix(MoveTo(0, 0, z));
        bearing->AddChild(part.Get());
        m_Parts.push_back(part.Get());
        return part;
    };
    add(MakeRing(12, 42, 6), 0x6E87A8FF, 0);
    // The line ends where it began, which closes the wall. Standing on the flange at 6 and being
    // 36 high, the housing ends at z = 42, where the cover is put.
    const Mesh housing =
        MakeTurned({{22, 0}, {26, 0}, {26, 30}, {20, 36}, {11, 36}, {11, 32}, {18, 32}, {22, 28}, {22, 0}});
    _CutOpen(*add(housing, 0xC8503CFF, 6));
    add(MakeTurned({{0, 0}, {9, 0}, {9, 20}, {15, 20}, {15, 28}, {9, 28}, {9, 56}, {0, 56}}), 0xD8DCE0FF, 0);
    // The alpha of 0x50 is 80 of 255, so the cover is about a third opaque.
    add(MakeRing(10, 30, 4), 0x78C8E650, 42);

    const Bag bolt = _MakeBolt();
    for (int i = 0; i < kBoltCount; ++i) {
        // A matrix on the bolt itself would move all six, as they share it. Each place is
        // therefore a bag with its own matrix, and it is the place that is selected or pulled.
        const auto place = Bag::Adopt(new Kel3DBagRep);
        RurSGOccurrenceHook::Of(*place).SetMatrix(MoveToHole(i, 0));
        place->AddChild(bolt.Get());
        bearing->AddChild(place.Get());
        m_Parts.push_back(place.Get());
        if (i == kSelectedBolt) {
            m_Viewpoint->GetHighlightRepList().Append(place.Get());
        } else if (i == kPulledBolt) {
            m_PulledBolt = place;
        }
    }
    return bearing;
}

Scene::Bag Scene::_MakeBolt() {
    auto bolt = Bag::Adopt(new Kel3DBagRep);
    // Six sides stay flat, which makes a hexagonal head.
    const Mesh head = MakeCylinder(5, 4, 6);
    const Mesh shank = MakeCylinder(2.5f, 11);
    Paint(*head, 0xE0B040FF);
    Paint(*shank, 0xA0A4A8FF);
    // The shank hangs below the head, from 0 down to -11. On the flange it reaches z = -5, through
    // the flange and into the plate, which ends at -6.
    RurSGOccurrenceHook::Of(*shank).SetMatrix(MoveTo(0, 0, -11));
    bolt->AddChild(head.Get());
    bolt->AddChild(shank.Get());
    return bolt;
}

void Scene::_AddPlate() {
    m_Material->m_TextureImage = m_Picture.Get();
    m_Material->m_DimTextureImage = 2;
    m_Material->m_MinFilter = m_Material->m_MagFilter = eKelTextureFilterLinearMipLinear;
    m_Application->SetGraphicMaterial(m_Material.Get());

    // Moved down by half its height, so that its upper face is at z = 0 below the flange.
    const Mesh plate = MakeBox({110, 110, 6});
    Paint(*plate, 0xB8A888FF);
    RurSGOccurrenceHook::Of(*plate).SetMatrix(MoveTo(0, 0, -3));
    auto& material = RurSGOccurrenceHook::Of(*plate).Edit<RurSGMaterialFeature>();
    // The part names its material by an id, which is given out for the application; the material
    // has to be set in that first.
    material.m_MaterialId =
        RurSGMaterialUpdateSubscriber::GetInstance().AddRefMat(nullptr, m_Application.Get());
    material.m_InheritMode = RurSGMaterialFeature::eInherited;
    m_Root->AddChild(plate.Get());
    m_Parts.push_back(plate.Get());
}

// Takes away what lies before the plane, for this part only.
void Scene::_CutOpen(KelRep& part) {
    constexpr float point[] = {0, 0, 0};
    constexpr float normal[] = {0, 1, 0};
    // The plane belongs to the scene, and the part only names its collection by id, so parts
    // without this filter stay whole. It runs through the axis, so half of the housing goes.
    RurSGClippingPlanes& planes = RurSGOccurrenceHook::Of(*m_Root).EditScene().m_ClippingPlanes;
    const uint32_t cut = planes.CreateCollection(this);
    planes.AddClippingPlane(cut, point, normal);
    auto& filter = RurSGOccurrenceHook::Of(part).Edit<RurSGFilterFeature>();
    filter.m_Planes.m_Id = cut;
    filter.m_Any = 1;  // the wall is filled where it is cut
}

void Scene::_AddLight(const std::array<float, 3>& direction, uint32_t mode) {
    const auto light = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    // Two lamps of 0.2 and the ambient light of 0.6 make the 1 that ShowIn counts on; another lamp
    // would need smaller shares.
    light->m_Diffuse = {0.2f, 0.2f, 0.2f};
    light->m_Mode = mode;
    // Only the lamp that stands still casts shadows.
    light->m_Shadow = mode != 0;
    light->m_Direction = direction;
    m_Lights.AddLight(light.Get());
}
