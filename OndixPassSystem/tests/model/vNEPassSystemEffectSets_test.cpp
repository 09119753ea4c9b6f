/*
 * Checks the functions that turn lighting and effect data into shader parameters and the name of
 * their set. The cases probe the edges of the arithmetic: empty ranges, zero counts, limits in the
 * wrong order and unknown kinds, where a plain formula could give infinity, NaN or a division by
 * zero. Results are read back by name, values through Value and integer states through State, and
 * both fail the test if the name is missing.
 */
#include "model/vNEPassSystemEffectSets.h"

#include <Arbor/KelRurEffectData.h>
#include <Arbor/KelRurGlobalLightingData.h>
#include <Arbor/KelRurParameters.h>
#include <gtest/gtest.h>

#include <cmath>

namespace {

using vSets = vNEPassSystemEffectSets;

float Value(const KelRurParameters& parameters, const char* name) {
    float value = 0;
    EXPECT_TRUE(SUCCEEDED(parameters.GetParamValue(name, value))) << name;
    return value;
}

int State(const KelRurParameters& parameters, const char* name) {
    int value = 0;
    EXPECT_TRUE(SUCCEEDED(parameters.GetParamState(name, value))) << name;
    return value;
}

}  // namespace

TEST(vNEPassSystemEffectSets, ColorGradingStaysFinite) {
    // The midtone counts relative to the range: 0.25 between 0 and 1 needs a gamma of log(0.25) /
    // log(0.5) = 2. The last three rows have no range, or a midtone at or below the shadows, so
    // the logarithm is of no use and 1 is expected.
    const struct {
        float m_Shadows, m_Midtones, m_Highlights, m_Gamma;
    } cases[] = {
        {0, 0.5f, 1, 1}, {0, 0.25f, 1, 2}, {0.5f, 0.5f, 0.5f, 1},  // no range at all
        {0, 0, 1, 1},    {1, 0, 2, 1},
    };
    for (const auto& [shadows, midtones, highlights, gamma] : cases) {
        KelRurColorGradingSMHData data;
        data.m_Shadows.m_Green = shadows;
        data.m_Midtones.m_Green = midtones;
        data.m_Highlights.m_Green = highlights;
        KelRurParameters parameters;
        std::string name;
        vSets::FillColorGradingParameters(parameters, name, data);
        KelMathVectorf gammas, gain;
        parameters.GetParamVector("u_Gamma", gammas);
        parameters.GetParamVector("u_Gain", gain);
        EXPECT_NEAR(gammas.y, gamma, 1e-6f);
        EXPECT_FLOAT_EQ(gain.y, highlights - shadows);
    }
}

TEST(vNEPassSystemEffectSets, SpreadsTheSamplesOfTheSkyOverTheSteps) {
    // 512 samples over 32 steps make 16 per step, so step 3 covers 48 to 64. 1024 steps are
    // limited to 512 with one sample each, 0 steps count as 1, and with 0 samples the range still
    // holds one.
    const struct {
        uint32_t m_Samples, m_Step, m_StepCount;
        int m_Stride, m_Start, m_End;
    } cases[] = {
        {512, 3, 32, 32, 48, 64},
        {512, 3, 1024, 512, 3, 4},
        {512, 0, 0, 1, 0, 512},
        {0, 0, 1, 0, 0, 1},
    };
    for (const auto& expected : cases) {
        KelRurProceduralIBLData data;
        data.m_DiffuseSampleCount = expected.m_Samples;
        KelRurParameters parameters;
        std::string name;
        vSets::FillIBLProceduralParameters(parameters, name, 1, data, 4, expected.m_Step,
                                           expected.m_StepCount);
        EXPECT_EQ(name, "IBLProceduralDiffuse");
        EXPECT_EQ(State(parameters, "u_SampleStride"), expected.m_Stride);
        EXPECT_EQ(State(parameters, "u_SampleStart"), expected.m_Start);
        EXPECT_EQ(State(parameters, "u_SampleEnd"), expected.m_End);
        EXPECT_EQ(State(parameters, "u_Mip"), 0);
    }

    KelRurProceduralIBLData data;
    data.m_SpecularMapSize = 256;
    // Mip 0 gets a roughness of 0.01 rather than 0, and mip 4 of a map of size 256 reaches 1.
    for (const auto& [mip, roughness] : {std::pair(0u, 0.01f), std::pair(4u, 1.0f)}) {
        KelRurParameters parameters;
        std::string name;
        vSets::FillIBLProceduralParameters(parameters, name, 2, data, mip, 0, 1);
        EXPECT_EQ(name, "IBLProceduralSpecular" + std::to_string(mip));
        EXPECT_NEAR(Value(parameters, "u_Roughness"), roughness, 1e-6f);
    }
}

TEST(vNEPassSystemEffectSets, OcclusionRadiiFollowTheResolutionOfThePass) {
    KelRurSSAOData data;
    data.m_Radius = 50;
    data.m_RadiusRelative = true;
    // The minimum exceeds the maximum here, and the results below expect the maximum to be lifted
    // to the minimum.
    data.m_RadiusPixelMin = 8;
    data.m_RadiusPixelMax = 4;
    data.m_InterleaveSize = 4;
    data.m_SlotAngle = 90;
    data.m_Contrast = 1;
    for (const uint32_t mode : {0u, 2u}) {
        for (const uint32_t kind : {0u, 1u}) {
            data.m_Mode = mode;
            KelRurParameters parameters;
            std::string name;
            vSets::FillSSAOParameters(parameters, name, kind, data, 1);
            // For mode 2 with kind 0 the pixel radii are divided by the interleave size, so 8
            // becomes 8 / 4 = 2.
            const float pixels = mode == 2 && kind == 0 ? 2.0f : 8.0f;
            EXPECT_EQ(Value(parameters, "u_Radius"), 0.5f);
            EXPECT_EQ(Value(parameters, "u_RadiusPixelMin"), pixels);
            EXPECT_EQ(Value(parameters, "u_RadiusPixelMax"), pixels);
        }
    }

    // The other formula of the contrast has a pole at this angle, and no division by a size of 0.
    data.m_LinearAO = 1;
    // The mode is still 2 from the loop above and the kind is 0, so this is the case that divides
    // by the interleave size. With 0 the minimum has to stay 8.
    data.m_InterleaveSize = 0;
    KelRurParameters parameters;
    std::string name;
    vSets::FillSSAOParameters(parameters, name, 0, data, 2);
    EXPECT_EQ(name, "SSAO_Dynamic");
    EXPECT_EQ(Value(parameters, "u_SlotAngle"), 1.0f);
    EXPECT_TRUE(std::isfinite(Value(parameters, "u_Contrast")));
    EXPECT_EQ(Value(parameters, "u_RadiusPixelMin"), 8.0f);
}

TEST(vNEPassSystemEffectSets, ConesStandAroundTheNormal) {
    KelRurVoxelAOData data;
    data.m_ConeHalfAngle = 30;
    data.m_AngleFactor = 1;
    KelRurParameters parameters;
    std::string name;
    vSets::FillVoxelAOParameters(parameters, name, 0, data, 3);
    EXPECT_EQ(name, "VoxelAOConeTracing_VR");
    KelMathDirectionf direction;
    ASSERT_TRUE(SUCCEEDED(parameters.GetParamDirection("u_SamplingDir1", direction)));
    // The cone leans 40 degrees off the z axis, 50 above the plane: x is sin 40 and z is cos 40.
    EXPECT_NEAR(direction.x, 0.64278761f, 1e-6f);  // 50 degrees
    EXPECT_NEAR(direction.y, 0, 1e-6f);
    EXPECT_NEAR(direction.z, 0.76604444f, 1e-6f);
    EXPECT_NEAR(Value(parameters, "u_AngleMultiplier"), 0.72794047f, 1e-6f);  // 2 tan(20 degrees)
    EXPECT_TRUE(SUCCEEDED(parameters.GetParamDirection("u_SamplingDir5", direction)));
}

TEST(vNEPassSystemEffectSets, AnUnknownKindNamesNothing) {
    KelRurParameters parameters;
    // A name left from before must be overwritten, or the caller would go on with the wrong set.
    std::string name = "old";
    vSets::FillIBLProceduralParameters(parameters, name, 3, {}, 0, 0, 1);
    EXPECT_EQ(name, "");
    vSets::FillVoxelAOParameters(parameters, name, 3, {}, 1);
    // The suffix follows from the last argument and is appended even without a base name: 1 gives
    // _Static, as 2 and 3 gave _Dynamic and _VR above.
    EXPECT_EQ(name, "_Static");
    EXPECT_EQ(parameters.GetParamNumber(), 0u);
    vSets::FillDrawMapParameters(parameters, name, 7, false, 2);
    EXPECT_EQ(name, "RayTracer_Right");
}
