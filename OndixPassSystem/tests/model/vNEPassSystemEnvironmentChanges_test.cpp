/*
 * Fixes which changes of an environment need new passes and which just need new values. Compare
 * takes the old and the new environment and answers in two ways: m_Regenerate asks for the passes
 * to be built anew, while m_Sets names the parameter sets to refresh. If neither is set, the
 * change matters to no pass and to none of these sets. The first test applies one change per row
 * to the result of MakeEnvironment, then looks at shader based blur, capture positions and null
 * pointers. The second repeats the scheme for backgrounds with the mobile flag set.
 */
#include "model/vNEPassSystemEnvironmentChanges.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <gtest/gtest.h>

namespace {

using vChanges = vNEPassSystemEnvironmentChanges;
using vEnvironment = KelRurInfiniteEnvironmentExtendedData;

// Everything that can be on is on.
vEnvironment MakeEnvironment() {
    // The rows below change single fields, and such a change can be without effect while its
    // feature is off, as the row for a blur without mirror shows. So the features start switched
    // on.
    vEnvironment environment;
    environment.m_Lights.resize(1);
    environment.m_Lights[0].m_Shadow = 1;
    environment.m_Planes[0].m_MirrorCoefficient = 0.5f;
    environment.m_GlobalLighting.m_SSAO.emplace().m_Color.m_Alpha = 255;
    environment.m_GlobalLighting.m_VoxelAO.emplace();
    environment.m_GlobalLighting.m_HQAO.emplace();
    environment.m_GlobalLighting.m_SSR.emplace();
    environment.m_GlobalLighting.m_SkyLighting = KelRurProceduralIBLData();
    // A threshold above 0 lets a later row switch it off, which asks for new passes, whereas a new
    // intensity does not.
    environment.m_Effects.m_Bloom.emplace().m_Threshold = 1;
    environment.m_Effects.m_CameraMotion = 0.1f;
    environment.m_Effects.m_DOF = KelRurDOFBokehData();
    environment.m_Effects.m_Exposure = KelRurExposureFixData();
    environment.m_Effects.m_ToneMapping = KelRurToneMappingFilmicALUData();
    environment.m_Effects.m_ColorGrading = KelRurColorGradingSMHData();
    environment.m_Effects.m_CustomEffects.resize(1);
    environment.m_Effects.m_CustomEffects[0].m_Parameters.SetParamValue("x", 0, 0);
    environment.m_SkyScattering.emplace();
    environment.m_Backgrounds.resize(1);
    environment.m_Backgrounds[0].m_Type = KelRurBackgroundEnvData::eTextured2D;
    return environment;
}

// Stands for m_Regenerate in the expected column. With all bits set it differs from the sets and
// combinations used in the rows.
constexpr uint32_t s_Regenerate = UINT32_MAX;

}  // namespace

TEST(vNEPassSystemEnvironmentChanges, TellValuesFromStructure) {
    // Similar fields can fall on either side: the radius of the SSAO refreshes a set, its power
    // asks for new passes, and the power of the HQAO refreshes a set again. Bloom intensity
    // touches two sets, its own and that of the tone mapper. A new field therefore needs a row of
    // its own rather than a guess from its name.
    const struct {
        const char* m_What;
        void (*m_Change)(vEnvironment&);
        uint32_t m_Expected;  // sets, or new passes
    } cases[] = {
        {"nothing", [](vEnvironment&) {}, 0},
        {"light added", [](vEnvironment& e) { e.m_Lights.emplace_back(); }, s_Regenerate},
        {"light color", [](vEnvironment& e) { e.m_Lights[0].m_Color.m_Red = 9; }, 0},
        {"shadow size", [](vEnvironment& e) { e.m_Lights[0].m_ShadowMapSize = 9; }, s_Regenerate},
        {"mirror strength", [](vEnvironment& e) { e.m_Planes[0].m_MirrorCoefficient = 0.7f; }, 0},
        {"mirror off", [](vEnvironment& e) { e.m_Planes[0].m_MirrorCoefficient = 0; }, s_Regenerate},
        {"mirror blur", [](vEnvironment& e) { e.m_Planes[0].m_MirrorBlurSize = 3; }, s_Regenerate},
        {"blur without mirror", [](vEnvironment& e) { e.m_Planes[1].m_MirrorBlurSize = 3; }, 0},
        {"SSAO off", [](vEnvironment& e) { e.m_GlobalLighting.m_SSAO.reset(); }, s_Regenerate},
        {"SSAO radius", [](vEnvironment& e) { e.m_GlobalLighting.m_SSAO->m_Radius = 2; }, vChanges::eSSAO},
        {"SSAO edges", [](vEnvironment& e) { e.m_GlobalLighting.m_SSAO->m_EdgeDetectionZRatio = 0.5f; },
         s_Regenerate},
        {"SSAO power", [](vEnvironment& e) { e.m_GlobalLighting.m_SSAO->m_Power = 2; }, s_Regenerate},
        {"SSAO color", [](vEnvironment& e) { e.m_GlobalLighting.m_SSAO->m_Color.m_Red = 9; }, s_Regenerate},
        {"voxel alpha", [](vEnvironment& e) { e.m_GlobalLighting.m_VoxelAO->m_ColorAlpha = 1; },
         vChanges::eVoxelAO},
        {"voxel debug alpha", [](vEnvironment& e) { e.m_GlobalLighting.m_VoxelAO->m_DebugAlpha = 1; },
         vChanges::eVoxelAO},
        {"voxel size", [](vEnvironment& e) { e.m_GlobalLighting.m_VoxelAO->m_VoxelSize = 1; }, s_Regenerate},
        {"HQAO", [](vEnvironment& e) { e.m_GlobalLighting.m_HQAO->m_Power = 2; }, vChanges::eHQAO},
        {"SSR bias", [](vEnvironment& e) { e.m_GlobalLighting.m_SSR->m_RayZBias = 2; }, vChanges::eSSR},
        {"SSR temporal", [](vEnvironment& e) { e.m_GlobalLighting.m_SSR->m_Temporal = true; }, s_Regenerate},
        {"sky samples",
         [](vEnvironment& e) { e.m_GlobalLighting.GetProceduralIBLData()->m_DiffuseSampleCount = 7; }, 0},
        {"capture of a file",
         [](vEnvironment& e) {
             // The source kind of the sky is at its default here, and the capture position has no
             // say. With m_SourceKind 2, tested further down, the same move asks for new passes.
             e.m_GlobalLighting.GetProceduralIBLData()->m_CapturePosition = {1, 0, 0};
         },
         0},
        {"sky kind", [](vEnvironment& e) { e.m_GlobalLighting.m_SkyLighting = KelRurIBLData(); },
         s_Regenerate},
        {"bloom intensity", [](vEnvironment& e) { e.m_Effects.m_Bloom->m_Intensity = 2; },
         vChanges::eBloom | vChanges::eToneMapper},
        {"bloom threshold off", [](vEnvironment& e) { e.m_Effects.m_Bloom->m_Threshold = 0; }, s_Regenerate},
        {"shutter", [](vEnvironment& e) { e.m_Effects.m_CameraMotion = 0.2f; }, s_Regenerate},
        {"vignetting", [](vEnvironment& e) { e.m_Effects.m_Vignetting.emplace(); }, s_Regenerate},
        {"bokeh",
         [](vEnvironment& e) {
             // The variant still holds the bokeh kind, so refreshing its set is enough.
             e.m_Effects.m_DOF = KelRurDOFBokehData{{}, "star"};
         },
         vChanges::eDepthOfField},
        {"exposure",
         [](vEnvironment& e) {
             // The first value of the fixed exposure asks for new passes, while the second, in the
             // next row, just refreshes the tone mapper.
             e.m_Effects.m_Exposure = KelRurExposureFixData{1, 0};
         },
         s_Regenerate},
        {"exposure's other value",
         [](vEnvironment& e) {
             e.m_Effects.m_Exposure = KelRurExposureFixData{0, 1};
         },
         vChanges::eToneMapper},
        {"curve", [](vEnvironment& e) { e.m_Effects.m_ToneMapping = KelRurToneMappingFilmicALUData{1}; },
         vChanges::eToneMapper},
        {"grading",
         [](vEnvironment& e) {
             e.m_Effects.m_ColorGrading = KelRurColorGradingSMHData{{1, 1, 1, 1}, {}, {}};
         },
         vChanges::eColorGrading},
        {"effect value",
         [](vEnvironment& e) { e.m_Effects.m_CustomEffects[0].m_Parameters.SetParamValue("x", 1, 0); },
         vChanges::eCustomEffects},
        {"effect's new value",
         [](vEnvironment& e) { e.m_Effects.m_CustomEffects[0].m_Parameters.SetParamValue("y", 1, 0); },
         s_Regenerate},
        {"effect option",
         [](vEnvironment& e) {
             // Unlike a new number for the existing x, a shader option asks for new passes.
             e.m_Effects.m_CustomEffects[0].m_Parameters.SetParamShaderOption("z", true, 1, 0);
         },
         s_Regenerate},
        {"haze", [](vEnvironment& e) { e.m_SkyScattering->m_InscatterName = "x"; }, vChanges::eSkyScattering},
        {"refraction", [](vEnvironment& e) { e.m_Refraction = true; }, s_Regenerate},
        {"transparent viewer", [](vEnvironment& e) { e.m_Flags = 2; }, s_Regenerate},
        {"background", [](vEnvironment& e) { e.m_Backgrounds[0].m_Textured2D.m_File = "x"; }, 0},
    };
    const vEnvironment previous = MakeEnvironment();
    for (const auto& [what, change, expected] : cases) {
        // A fresh environment per row keeps one change from reaching the next.
        vEnvironment current = MakeEnvironment();
        change(current);
        const vChanges changes = vChanges::Compare(&previous, &current, false);
        // When m_Regenerate is set, m_Sets is not looked at, so the table leaves open what it
        // holds then.
        EXPECT_EQ(changes.m_Regenerate ? s_Regenerate : changes.m_Sets, expected) << what;
    }

    vEnvironment sharp = MakeEnvironment();
    // Switches the variant from bokeh to shader data. The std::get calls below rely on this and
    // would throw if it held another kind.
    KelRurDOFShaderData& focus = sharp.m_Effects.m_DOF.emplace<KelRurDOFShaderData>();
    focus.m_Parameters.SetParamValue("x", 0, 0);
    vEnvironment blurred = sharp;
    std::get<KelRurDOFShaderData>(blurred.m_Effects.m_DOF).m_Parameters.SetParamValue("x", 1, 0);
    EXPECT_EQ(vChanges::Compare(&sharp, &blurred, false).m_Sets, vChanges::eDepthOfField);
    // The value of x differs already; the additional name y turns the same comparison from a
    // refresh into new passes.
    std::get<KelRurDOFShaderData>(blurred.m_Effects.m_DOF).m_Parameters.SetParamValue("y", 1, 0);
    EXPECT_TRUE(vChanges::Compare(&sharp, &blurred, false).m_Regenerate);

    vEnvironment here = MakeEnvironment();
    here.m_GlobalLighting.GetProceduralIBLData()->m_SourceKind = 2;
    vEnvironment there = here;
    there.m_GlobalLighting.GetProceduralIBLData()->m_CapturePosition = {1, 0, 0};
    EXPECT_TRUE(vChanges::Compare(&here, &there, false).m_Regenerate);

    // Losing the environment needs new passes, but having none before and none now is no change.
    EXPECT_TRUE(vChanges::Compare(&previous, nullptr, false).m_Regenerate);
    EXPECT_FALSE(vChanges::Compare(nullptr, nullptr, false).m_Regenerate);
}

TEST(vNEPassSystemEnvironmentChanges, MobileFramesHaveTheBackgroundInTheirPasses) {
    using vBackground = KelRurBackgroundEnvExtendedData;
    // The third argument of Compare is true here. Without it a new background file gave 0 in the
    // table above. With it the file, the sky colour and the kind ask for new passes, while the
    // brightness of a plain background still does not.
    const struct {
        const char* m_What;
        uint32_t m_Type;
        void (*m_Change)(vBackground&);
        bool m_Regenerate;
    } cases[] = {
        {"nothing", vBackground::eSky, [](vBackground&) {}, false},
        {"picture", vBackground::eTextured2D, [](vBackground& b) { b.m_Textured2D.m_File = "x"; }, true},
        {"sky", vBackground::eSky, [](vBackground& b) { b.m_Sky.m_TopColor.m_Red = 9; }, true},
        {"kind", vBackground::eTextured2D, [](vBackground& b) { b.m_Type = vBackground::eSky; }, true},
        {"plain", vBackground::eUniform, [](vBackground& b) { b.m_Uniform.m_Brightness = 0; }, false},
    };
    for (const auto& [what, type, change, regenerate] : cases) {
        vEnvironment previous;
        previous.m_Backgrounds.resize(1);
        previous.m_Backgrounds[0].m_Type = type;
        vEnvironment current = previous;
        change(current.m_Backgrounds[0]);
        EXPECT_EQ(vChanges::Compare(&previous, &current, true).m_Regenerate, regenerate) << what;
    }
}
