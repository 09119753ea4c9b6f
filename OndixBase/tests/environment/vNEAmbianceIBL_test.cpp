/*
 * Drives vNEAmbianceIBL through successive frames and checks what it leaves in the viewpoint data.
 * Refresh passes the current environment with the copy saved by the frame before, or null on the
 * first, and then saves the current one, so a change has to be made between two calls to be
 * noticed. m_Data lives on from frame to frame, which lets the tests tell a recomputed value from
 * one that merely stayed.
 */
#include "environment/vNEAmbianceIBL.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <gtest/gtest.h>

#include <string>

#include "Installation.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Environment = KelRurInfiniteEnvironmentExtendedData;
using Double3 = ONK::vTVec3<double>;

void ExpectNear(const Double3& actual, const Double3& expected) {
    EXPECT_LT((actual - expected).Length(), 1e-5) << actual.x << ' ' << actual.y << ' ' << actual.z;
}

class AmbianceIBL : public testing::Test {
protected:
    AmbianceIBL() { setenv("KelGraphicPath", (m_Folder.GetPath() + "/resources/graphic").c_str(), 1); }

    void WritePreset(const char* name, float solidAngle) const {
        vNEIBLApproxDirLightsInfo lights;
        lights.m_Lights[0].m_SolidAngle = solidAngle;
        // The empty file goes first so that the path exists when Export fills it. Write works
        // relative to resources/graphic, while Export takes the full path.
        m_Folder.Write(std::string("tables/") + name + ".bin", "");
        lights.Export((m_Folder.GetPath() + "/resources/graphic/tables/" + name + ".bin").c_str());
    }

    // A white sky as a Radiance file.
    void WriteSky() const {
        // Eight pixels of four bytes: mantissa 129 with exponent 129 gives 129 / 256 * 2, just
        // above 1. A width of 4 is too short for run-length coding, so the bytes are plain pixels.
        const std::string pixels(4 * 4 * 2, '\x81');
        m_Folder.Write("sky.hdr", "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 2 +X 4\n" + pixels);
    }

    KelRurIBLData& UseImages(const char* id, const char* image) {
        m_Environment.m_ID = id;
        // emplace starts again from default values and ends references handed out by earlier
        // calls.
        auto& ibl = m_Environment.m_GlobalLighting.m_SkyLighting.emplace<KelRurIBLData>();
        ibl.m_ImageName = image;
        return ibl;
    }

    // The first light's solid angle after one frame.
    float Refresh(bool approximatesSky = false) {
        m_IBL.RefreshIBL(&m_Environment, m_Saved ? &*m_Saved : nullptr, m_Data, approximatesSky);
        m_Saved = m_Environment;
        return m_Data.m_IBLDirLights.m_Lights[0].m_SolidAngle;
    }

    const Installation m_Folder;
    Environment m_Environment;
    std::optional<Environment> m_Saved;
    vNEAmbianceIBL m_IBL;
    vNEViewpointRenderData m_Data;
};

TEST_F(AmbianceIBL, ReadsThePresetWhenTheImageChanges) {
    WritePreset("Studio", 1);
    WritePreset("City", 2);
    WritePreset("Other", 3);
    UseImages("Studio", "a.hdr");
    EXPECT_EQ(Refresh(), 1);
    WritePreset("Studio", 4);
    EXPECT_EQ(Refresh(), 1) << "the same image";
    UseImages("City", "b.hdr");
    EXPECT_EQ(Refresh(), 2);
    // Other has a file but isn't a preset, and Road is a preset without a file; both leave the
    // last lights in place.
    UseImages("Other", "c.hdr");
    EXPECT_EQ(Refresh(), 2) << "no preset";
    UseImages("Road", "d.hdr");
    EXPECT_EQ(Refresh(), 2) << "no file";
}

TEST_F(AmbianceIBL, ApproximatesTheSkyForWhoWantsIt) {
    WriteSky();
    auto& sky = m_Environment.m_GlobalLighting.m_SkyLighting.emplace<KelRurProceduralIBLData>();
    sky.m_ImageName = m_Folder.GetPath() + "/resources/graphic/sky.hdr";
    EXPECT_EQ(Refresh(false), 0);
    EXPECT_GT(Refresh(true), 0) << "wanted from now on";

    // Cleared so that only a new approximation could bring the value back. What was already done
    // is remembered per vNEAmbianceIBL, as the second object shows with the same image.
    m_Data.m_IBLDirLights = {};
    EXPECT_EQ(Refresh(true), 0) << "the same image";
    vNEAmbianceIBL other;
    other.RefreshIBL(&m_Environment, &*m_Saved, m_Data, true);
    EXPECT_GT(m_Data.m_IBLDirLights.m_Lights[0].m_SolidAngle, 0) << "another viewpoint";

    const vNEIBLApproxDirLightsInfo before = m_Data.m_IBLDirLights;
    sky.m_ImageName = "none.hdr";
    EXPECT_EQ(Refresh(true), before.m_Lights[0].m_SolidAngle) << "an image that can't be read";
}

TEST_F(AmbianceIBL, ResetsScalesAndOrientation) {
    KelRurIBLData& ibl = UseImages("", "");
    ibl.m_DiffuseScaleFactor = 2;
    ibl.m_SpecularScaleFactor = 3;
    // A quarter turn about z with a translation. The turn goes to m_IBLTransform, whose own
    // translation stays 0, and (7, 8, 9) goes to m_IBLPlacement.
    const double turned[16] = {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 7, 8, 9, 1};
    ibl.m_Orientation = Kel4x4Matrix(turned);
    Refresh();
    EXPECT_EQ(m_Data.m_IBLDiffuseScale, 2);
    EXPECT_EQ(m_Data.m_IBLSpecularScale, 3);
    EXPECT_EQ(m_Data.m_IBLTransform[1], 1);
    EXPECT_EQ(m_Data.m_IBLTransform[4], -1);
    EXPECT_EQ(m_Data.m_IBLTransform[12], 0);
    ExpectNear(m_Data.m_IBLPlacement, {7, 8, 9});

    // Without an environment the scales and the orientation go back to neutral, but the placement
    // stays.
    m_IBL.RefreshIBL(nullptr, nullptr, m_Data, false);
    EXPECT_EQ(m_Data.m_IBLDiffuseScale, 1);
    EXPECT_EQ(m_Data.m_IBLSpecularScale, 1);
    EXPECT_EQ(m_Data.m_IBLTransform, ONK::vTMatrix44<float>::kIdentity);
    ExpectNear(m_Data.m_IBLPlacement, {7, 8, 9});
}

// A scene of 6 x 8 x 0 around (3, 4, 5), and a ground of radius 10 below it that looks along X.
TEST_F(AmbianceIBL, ProjectsOntoAShapeAroundTheScene) {
    m_Data.m_SceneBoxMin = {0, 0, 5};
    m_Data.m_SceneBoxMax = {6, 8, 5};
    m_Data.m_GroundPosition = {1, 0, 0};
    m_Data.m_GroundNormal = {1, 0, 0};
    m_Data.m_GroundRadius = 10;
    KelRurIBLData& ibl = UseImages("", "");
    ibl.m_DefaultCorrection = 1;
    ibl.m_CorrectionSizes = {1, 2, 3};
    const double up[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 1, 1};
    ibl.m_Projection = Kel4x4Matrix(up);
    ibl.m_Orientation = ibl.m_Projection;
    ibl.m_Height = 0.5f;

    // The box has the diagonal 10, so the second case gets the size 5 and an origin 5 above the
    // centre (3, 4, 5). The last case takes the ground's radius 10 and lies 10 along its normal
    // from the same centre; its value is 1 - 3 along X, less a tiny offset. Without a ground, the
    // modes 2 and 2 give the results of the first case.
    const struct {
        uint32_t m_Shape, m_Center;
        bool m_HasGround;
        float m_Size, m_Value;
        Double3 m_ShapeOrigin, m_Placement;
    } cases[] = {
        {0, 0, true, 1, 0, {0, 0, 1}, {0, 0, 1}},
        {1, 1, false, 5, -5, {3, 4, 10}, {3, 4, 5}},
        {2, 2, false, 1, 0, {0, 0, 1}, {0, 0, 1}},
        {2, 2, true, 10, -2.00001f, {13, 4, 5}, {6, 0, 10}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.m_Shape);
        ibl.m_ShapeMode = c.m_Shape;
        ibl.m_CenterMode = c.m_Center;
        // The last two cases differ in this alone, and it isn't part of the environment, so
        // RefreshIBL has to recompute although the saved copy is equal.
        m_Data.m_GroundActive = c.m_HasGround;
        Refresh();
        const vNEIBLCorrectionRecord& record = m_Data.m_ClipAndProbes.m_DefaultIBLCorrection;
        EXPECT_FLOAT_EQ(record.m_Sizes[0], c.m_Size);
        EXPECT_FLOAT_EQ(record.m_ShapeValue, c.m_Value);
        EXPECT_EQ(record.m_LocalIndex, -1);
        ExpectNear(record.m_Matrix.TransformPoint({}), c.m_ShapeOrigin);
        ExpectNear(m_Data.m_IBLPlacement, c.m_Placement);
    }
}

}  // namespace
