/*
 * Checks what an ambiance makes of a host's environment: the passes it skips, the ground and
 * planet data it writes, the lights it keeps and the background materials it hands to the nodes.
 * The tests fill the environment of m_Support, call Refresh and then read m_Data, m_Ambiance or
 * m_Nodes. Where a changed environment has to be built anew, Dirtify goes before Refresh.
 * Backgrounds are read back the way they are drawn, through a filtered and sorted display list,
 * and m_Orders holds the sort positions of the latest such reading.
 */
#include "environment/vNEAmbiance.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRurMaterialServices.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNullCS.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNEFilter.h>

#include <filesystem>

#include "PictureFiles.h"
#include "Reports.h"
#include "SharedEngine.h"
#include "StartedWith.h"
#include "TestSupport.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemUpdater.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Plane = KelRurPlaneEnvExtendedData;
using Background = KelRurBackgroundEnvExtendedData;

// An ambiance in the frames of a viewpoint. Every effect that it asks for is there and takes every parameter.
class Ambiance : public SharedEngine {
protected:
    Ambiance() {
        KelReports::SetEcho(false);
        for (const char* name : {"Ambiance_Background_Uniform", "Ambiance_Background_Gradient",
                                 "Ambiance_Background_CubeMap", "Ambiance_Background_2DTexture",
                                 "Ambiance_Background_Tag", "Ambiance_Ground_BackgroundUniform"}) {
            ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance();
            // The name is set on the effect as well as declared, because GetBackgroundEffects
            // reads it back from the effect of a material.
            effect->SetResourceName(name);
            vResourceManager::GetInstance()->Declare("Effect", name, effect.Get());
        }
        m_Data.m_SceneBoxMax = {1, 1, 1};
    }

    // Runs both steps on the same m_Data, m_Support and m_Ambiance, so a second call shows what is
    // kept, replaced or taken back from the first one.
    void Refresh() {
        m_Ambiance.SaveSupportAmbiance(m_Support, nullptr, m_Data, m_Updater, false);
        m_Ambiance.RefreshBackgroundAndGround(m_Support, *m_Viewpoint, nullptr, m_Data, 1, *m_Nodes);
    }

    // What is drawn behind the scene, in drawing order.
    std::vector<const vMaterial*> GetBackgrounds() {
        vDisplayList list;
        // The mask limits the list to what passes the background filter, so that other nodes in
        // m_Nodes don't count as backgrounds.
        list.m_FilterMask = vNEFilter::GetFilter(vNEFilter::EType::Background).to_ullong();
        vPushContext context;
        context.m_Passes.emplace_back().m_DisplayList = &list;
        m_Nodes->Prepare(context);
        std::vector<const vMaterial*> materials;
        // Cleared for each reading, so that m_Orders[i] belongs to the material at i of the vector
        // returned here.
        m_Orders.clear();
        for (const vSortKeyEntry& entry : list.GetSorted()) {
            materials.push_back(list.GetPacket(entry.m_FirstPacket).m_Material);
            m_Orders.push_back(entry.m_Key.low);
        }
        return materials;
    }
    // Goes through GetBackgrounds and so fills m_Orders too; the tests compare m_Orders right
    // after this call.
    std::vector<std::string> GetBackgroundEffects() {
        std::vector<std::string> names;
        for (const vMaterial* material : GetBackgrounds()) {
            names.push_back(material->GetEffect()->GetResourceName());
        }
        return names;
    }

    static Background MakeBackground(uint32_t type) {
        Background background;
        background.m_Type = type;
        return background;
    }

    TestSupport m_Support;
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    vNEPassSystemUpdater m_Updater;
    vNEViewpointRenderData m_Data;
    ONK::vSmartPtr<vNullCS> m_Nodes = vNullCS::CreateInstance();
    std::vector<uint64_t> m_Orders;  // of the backgrounds
    vNEAmbiance m_Ambiance;
};

// Starts each case from two equal planes, changes one thing and spells the passes that aren't
// skipped as letters. The first plane decides over G and R, its surface and its grid. The second
// one decides over O alone, which stays as long as that plane still has a surface or a grid to
// draw.
TEST_F(Ambiance, SelectsThePassesOfTheGrounds) {
    using namespace vNEPassSwitches;
    const struct {
        const char* m_What;
        void (*m_Change)(Plane& first, Plane& second, l_KelSupportSettings& host);
        const char* m_Drawn;  // Ground, gRid, Overlay
    } cases[] = {
        {"both", [](Plane&, Plane&, l_KelSupportSettings&) {}, "GRO"},
        {"no surface", [](Plane& p, Plane&, l_KelSupportSettings&) { p.m_TextureType = Plane::eNoSurface; },
         "RO"},
        {"no lines", [](Plane& p, Plane&, l_KelSupportSettings&) { p.m_GridLineCount = 0; }, "GO"},
        {"spacing",
         [](Plane& p, Plane&, l_KelSupportSettings&) {
             // A spacing is enough for a grid: with no line count but a spacing of 1 the grid pass
             // stays, whereas a count of 0 by itself takes it away.
             p.m_GridLineCount = 0;
             p.m_GridSpacing = 1;
         },
         "GRO"},
        {"no extent", [](Plane& p, Plane&, l_KelSupportSettings&) { p.m_ExtentFactor = 0; }, "O"},
        {"second off", [](Plane&, Plane& p, l_KelSupportSettings&) { p.m_Active = 0; }, "GR"},
        {"second grid only", [](Plane&, Plane& p, l_KelSupportSettings&) { p.m_Material = 0; }, "GRO"},
        {"switches",
         [](Plane&, Plane&, l_KelSupportSettings& host) {
             // The host's two switches skip the surface and the grid of the first plane, though
             // both are set up to be drawn; the overlay isn't touched by them.
             host.m_GroundPassSwitches = {1, 1};
         },
         "O"},
    };
    for (const auto& c : cases) {
        KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
        // The environment and the switches outlive a case, so both are reset here; otherwise the
        // change of one case would leak into the next.
        environment = {};
        m_Support.m_Host.m_GroundPassSwitches = {};
        for (Plane& plane : environment.m_Planes) {
            plane.m_Active = plane.m_Material = plane.m_Grid = plane.m_GridLineCount = 1;
        }
        c.m_Change(environment.m_Planes[0], environment.m_Planes[1], m_Support.m_Host);
        m_Ambiance.Dirtify();
        Refresh();
        std::string drawn;
        // The letters are appended in this fixed order, so the expected strings have to keep it: a
        // ground without a surface gives "RO". The first pair names the type to which the braces
        // after it are converted.
        for (const auto& [filter, letter] : {std::pair(eGround, 'G'), {eGrid, 'R'}, {eGridOverlay, 'O'}}) {
            if (!m_Data.IsPassSkipped(vNEPassFilter::GetFilter(filter))) {
                drawn += letter;
            }
        }
        EXPECT_EQ(drawn, c.m_Drawn) << c.m_What;
    }
}

// Fills the ground from an environment, takes the environment away and checks which values go back
// to their defaults.
TEST_F(Ambiance, ForgetsTheGroundOfAFormerEnvironment) {
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_UnitRatio = 25;
    environment.m_Gamma = 2;
    Plane& plane = environment.m_Planes[0];
    plane.m_Active = plane.m_Material = 1;
    plane.m_TextureType = Plane::eShader;
    plane.m_Color = {255, 0, 0, 255};
    plane.m_SecondColor = {0, 255, 0, 255};
    // With this mode the second colour becomes the background colour of the ground, as checked
    // below.
    plane.m_ColorMode = 2;
    // Brightness scales the colour channels but not alpha: 255 becomes 1 and then 0.5, while the
    // alpha of 255 stays 1.
    plane.m_Brightness = 0.5f;
    Refresh();
    EXPECT_EQ(m_Data.m_UnitRatio, 25);
    EXPECT_EQ(m_Data.m_Gamma, 2);
    EXPECT_TRUE(m_Data.m_GroundActive);
    EXPECT_FALSE(m_Data.m_GroundBounds.empty());
    EXPECT_EQ(m_Data.m_GroundColor, KelRurColorf(0.5f, 0, 0, 1));
    EXPECT_EQ(m_Data.m_GroundBackgroundColor, KelRurColorf(0, 0.5f, 0, 1));

    // Without an environment there is no plane to read, so what the former one left in m_Data has
    // to be taken back explicitly.
    m_Support.m_Host.m_Environment = nullptr;
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_EQ(m_Data.m_UnitRatio, 1);
    // The gamma is the exception: it keeps the former environment's 2, while the unit ratio goes
    // back to 1.
    EXPECT_EQ(m_Data.m_Gamma, 2);
    EXPECT_FALSE(m_Data.m_GroundActive);
    EXPECT_TRUE(m_Data.m_GroundBounds.empty());
    EXPECT_EQ(m_Nodes->GetNumberOfNodes(), 0u);
}

// Checks the matrix that leads from the scene to the planet, for both ways of choosing its origin.
TEST_F(Ambiance, PlacesThePlanetBelowTheGround) {
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_UnitRatio = 1000;
    Plane& plane = environment.m_Planes[0];
    plane.m_PlacementMode = 5;
    plane.m_PlaneOrigin = {10, 20, 30};
    // Together with the unit ratio of 1000 this gives 1000 / 1000 = 1 for z at the ground's
    // position, whatever the plane's origin is.
    plane.m_Height = 1000;
    Refresh();
    // From the ground's origin the planet's centre lies one height down, in kilometres.
    const ONK::vTVec3<double> origin = m_Data.m_GroundPlanetMatrix.TransformPoint(m_Data.m_GroundPosition);
    EXPECT_NEAR(origin.x, 0, 1e-9);
    EXPECT_NEAR(origin.z, 1, 1e-9);

    // In this mode the plane's origin at z = 30 no longer enters: the scene point at z = 1000
    // itself comes out as 1000 / 1000 = 1. The refresh follows without Dirtify, so the matrix has
    // to follow the mode by itself.
    environment.m_ReferentialMode = 1;
    Refresh();
    EXPECT_NEAR(m_Data.m_GroundPlanetMatrix.TransformPoint({0, 0, 1000}).z, 1, 1e-9);
}

// Keeps a light when it casts a shadow or gives colour. The first of the three does neither and is
// dropped, the second stays for its shadow alone and the third for its colour.
TEST_F(Ambiance, KeepsTheLightsThatDoSomething) {
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_Flags = KelRurInfiniteEnvironmentExtendedData::eSunShadow;
    environment.m_Lights.resize(3);
    environment.m_Lights[1].m_Shadow = 1;
    environment.m_Lights[2].m_ColorOn = 1;
    environment.m_Lights[2].m_Color = {255, 255, 255, 255};
    // Gives the addresses of the host's lights behind the records. They are compared with the
    // elements of m_Lights, so that vector must not be resized once the ambiance has been
    // refreshed.
    const auto getHostLights = [this] {
        std::vector<vNELightRecord*> records;
        m_Ambiance.GetLightRecords(records);
        std::vector<const void*> lights;
        for (const vNELightRecord* record : records) {
            lights.push_back(record->m_HostLight);
        }
        return lights;
    };
    Refresh();
    EXPECT_EQ(getHostLights(),
              (std::vector<const void*>{&environment.m_Lights[1], &environment.m_Lights[2]}));
    EXPECT_TRUE(m_Ambiance.GetSunShadowSwitch());

    // The records point at lights of the environment, so none of them may be left once the host
    // has taken it away.
    m_Support.m_Host.m_Environment = nullptr;
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_TRUE(getHostLights().empty());
    EXPECT_FALSE(m_Ambiance.GetSunShadowSwitch());
}

// Checks the order of all that lies behind the scene: the host's backgrounds in their own order,
// then the backdrop of the ground, then the tag.
TEST_F(Ambiance, DrawsTheBackgroundsInTheirOrder) {
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    // Type 6 can't be drawn. It is reported once and leaves its place empty, so the orders go 0,
    // 2, 3, 4, 5 without a 1.
    environment.m_Backgrounds = {MakeBackground(Background::eTextured2D), MakeBackground(6),
                                 MakeBackground(Background::eUniform), MakeBackground(Background::eSky)};
    environment.m_Backgrounds[2].m_Color = {255, 255, 0, 255};
    // The colour isn't limited to 1: red is 255, thus 1, and a brightness of 2 makes it 2 in the
    // material.
    environment.m_Backgrounds[2].m_Uniform.m_Brightness = 2;
    // The material gets the inverse of this percentage, 100 / 50 = 2. The sky is drawn with the
    // gradient effect.
    environment.m_Backgrounds[3].m_Sky.m_SkyRatio = 50;
    environment.m_Planes[0].m_Active = environment.m_Planes[0].m_Background = 1;
    environment.m_Planes[0].m_BackgroundShape = 1;
    m_Support.m_Host.m_WatermarkVisible[1] = true;
    Refresh();
    EXPECT_EQ(GetBackgroundEffects(),
              (std::vector<std::string>{"Ambiance_Background_2DTexture", "Ambiance_Background_Uniform",
                                        "Ambiance_Background_Gradient", "Ambiance_Ground_BackgroundUniform",
                                        "Ambiance_Background_Tag"}));
    EXPECT_EQ(m_Orders, (std::vector<uint64_t>{0, 2, 3, 4, 5}));
    EXPECT_EQ(CountReports("not implemented yet"), 1);
    // The materials are compared by address further down, which tells a kept material from an
    // equal one that was built anew.
    const std::vector<const vMaterial*> materials = GetBackgrounds();
    float color[4] = {};
    materials[1]->GetParameterFloat4("Color", color);
    EXPECT_EQ(color[0], 2);
    float ratio = 0;
    materials[2]->GetParameterFloat("u_SkyRatio", ratio);
    EXPECT_FLOAT_EQ(ratio, 2);

    // No Dirtify comes before this refresh, so the very same materials have to be drawn again.
    Refresh();
    EXPECT_EQ(GetBackgrounds(), materials) << "nothing has changed";

    // With neither a background nor a backdrop only the tag is left. It comes at 1 as long as
    // there is an environment, and at 0 without one.
    environment.m_Backgrounds.clear();
    environment.m_Planes[0].m_Background = 0;
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_EQ(GetBackgroundEffects(), std::vector<std::string>{"Ambiance_Background_Tag"});
    EXPECT_EQ(m_Orders, std::vector<uint64_t>{1}) << "the empty backdrop counts";
    m_Support.m_Host.m_Environment = nullptr;
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_EQ(GetBackgroundEffects(), std::vector<std::string>{"Ambiance_Background_Tag"});
    EXPECT_EQ(m_Orders, std::vector<uint64_t>{0});
}

// Checks that Dirtify alone doesn't replace a material when the optimised update is on: it stays
// while the background's values are the same, and one changed colour channel is enough to replace
// it.
TEST_F(Ambiance, RebuildsOnlyWhatHasChangedWhenOptimised) {
    // The switch has to be set when the program starts; otherwise the test ends here and checks
    // nothing.
    if (!StartedWith("AMBIANCE_OTIM_UPDATE", "1")) {
        return;
    }
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_Backgrounds = {MakeBackground(Background::eUniform)};
    Refresh();
    const std::vector<const vMaterial*> materials = GetBackgrounds();
    ASSERT_EQ(materials.size(), 1u);
    const ONK::vSmartPtr<const vMaterial> first = materials[0];  // keeps the address from being used again
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_EQ(GetBackgrounds(), materials);
    environment.m_Backgrounds[0].m_Color.m_Red = 9;
    m_Ambiance.Dirtify();
    Refresh();
    EXPECT_NE(GetBackgrounds(), materials);
}

// Builds a cube map from six picture files. First come faces that are refused, then the name and
// size of a good one, and finally which requests share a texture and which don't.
TEST_F(Ambiance, MakesCubeMapsOfSixSquares) {
    const PictureFiles files;
    // Makes a picture of three bytes for each pixel, all of the same value, and gives the path
    // under which it was written.
    const auto write = [&files](const std::string& name, uint16_t width, uint16_t height, uint8_t value) {
        return KelString(files.Write(
            name, PictureFiles::MakeTIFF(width, height, PictureFiles::Bytes(3u * width * height, value))));
    };
    std::array<KelString, 6> faces;
    // The first name has two dots on purpose. The texture's name takes only what stands before the
    // first one, so "px.a.tif" adds "px".
    const char* const names[] = {"px.a.tif", "nx.tif", "py.tif", "ny.tif", "pz.tif", "nz.tif"};
    for (uint8_t i = 0; i < 6; ++i) {
        faces[i] = write(names[i], 2, 2, i);
    }
    KelRurInfiniteEnvironmentExtendedData& environment = m_Support.UseEnvironment();
    environment.m_Backgrounds = {MakeBackground(Background::eCubeMap)};
    // Shows the six faces as the only background and gives the texture that its material got, or
    // null when it got none. Each call makes the ambiance dirty, so a texture that comes back
    // unchanged was found again by the texture lookup and not merely left in place.
    const auto getSky = [&](const std::array<KelString, 6>& files) {
        environment.m_Backgrounds[0].m_Textured.m_Faces = files;
        m_Ambiance.Dirtify();
        Refresh();
        vTextureResource* texture = nullptr;
        GetBackgrounds().at(0)->GetParameterTexture("s_SkyMap", texture);
        return ONK::vSmartPtr<vTextureResource>(texture);
    };
    // Replaces a single good face by a bad one. The report has to name that file, and the
    // background still has to be drawn.
    const auto refuse = [&](int face, const KelString& file, const char* report) {
        std::array<KelString, 6> files = faces;
        files[face] = file;
        getSky(files);
        EXPECT_TRUE(WasReported("(" + std::string(file) + "): " + report));
        EXPECT_EQ(GetBackgroundEffects().size(), 1u) << "drawn without its picture";
    };
    refuse(0, "nowhere.tif", "not found");
    // The picture of 2 x 1 isn't square. The one of 3 x 3 below is, but it differs from the other
    // five of 2 x 2.
    refuse(2, write("flat.tif", 2, 1, 0), "width and height have to be equal");
    refuse(5, write("large.tif", 3, 3, 0), "width and height of all textures have to be equal");

    const ONK::vSmartPtr<vTextureResource> sky = getSky(faces);
    ASSERT_TRUE(sky);
    EXPECT_EQ(sky->GetResourceName(), "CubeMap_pxnxpynypznz");
    EXPECT_EQ(sky->GetDesc().m_Type, vTexture::TypeCube);
    EXPECT_EQ(sky->GetDesc().m_Width, 2u);

    std::array<KelString, 6> others = faces;
    // Two faces come from another folder: this one by its full path, the next by a bare name that
    // is found through the texture path. Both keep their file names, so the name built from the
    // six faces is the same as before and can't be what tells the two skies apart.
    others[2] = write("other/py.tif", 2, 2, 9);
    const std::filesystem::path file = std::string(write("other/ny.tif", 2, 2, 9));
    KelRurMaterialServices::SetTexturePath({file.parent_path()});
    others[3] = "ny.tif";
    const ONK::vSmartPtr<vTextureResource> otherSky = getSky(others);
    EXPECT_NE(otherSky, sky) << "of files with the same names in another folder";
    EXPECT_EQ(getSky(faces), sky);
    // With the files gone, the same texture can come only from what is kept in memory.
    std::filesystem::remove(std::string(others[2]));
    std::filesystem::remove(file);
    EXPECT_EQ(getSky(others), otherSky) << "whose files aren't needed any more";

    // The six names "1" to "6" join to this resource name. None of them is a file, so a declared
    // texture has to be found before any file is looked for.
    vResourceManager::GetInstance()->Declare("Texture", "CubeMap_123456", sky.Get());
    EXPECT_EQ(getSky({"1", "2", "3", "4", "5", "6"}), sky) << "the host's own one";
}

}  // namespace
