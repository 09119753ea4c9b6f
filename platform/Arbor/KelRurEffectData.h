#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurParameters.h>
#include <Spindle/KelString.h>

#include <array>
#include <cstdint>

// Post effects of the environment.

// An effect of the host's own.
struct KelRurEffectData {
    // For each of the two picture layouts.
    struct Layout {
        uint32_t m_SingleSample = 0;
        float m_Scale = 0.0f;  // 0: off

        bool operator==(const Layout&) const = default;
    };

    uint32_t m_Enabled = 0;
    KelString m_MaterialFile;
    KelString m_SecondMaterialFile;  // may be empty
    KelString m_InstanceTechnique;   // may be empty
    KelRurParameters m_Parameters;
    uint32_t m_Placement = 0;    // 1 in the main chain, else with the scene
    uint32_t m_RepeatCount = 0;  // 0: off
    std::array<Layout, 2> m_Layouts;
};

struct KelRurBloomBasicData {
    float m_Threshold = 0.0f;
    bool m_FireflyFilter = false;
    uint32_t m_LevelCount = 0;
    uint32_t m_MaxQuality = 0;  // 1: on
    uint32_t m_BlurIterations = 0;
    float m_BlurSize = 0.0f;  // percent
    float m_GaussianLevel = 0.0f;
    float m_Intensity = 0.0f;
};

// What both automatic exposures have in common. They leave a picture as bright as it is: a host that measures
// its pictures sets KelRurExposureFixData.
struct KelRurExposureAutomaticData {
    bool m_EyeAdaptation = false;
    float m_Compensation = 0.0f;
    float m_Minimum = 0.0f;
    float m_Maximum = 0.0f;
    float m_SpeedUp = 0.0f;
    float m_SpeedDown = 0.0f;

    bool operator==(const KelRurExposureAutomaticData&) const = default;
};

// Exposure by the average luminance.
struct KelRurExposureAutomaticBasicData : KelRurExposureAutomaticData {
    uint32_t m_LuminanceMapExponent = 0;

    bool operator==(const KelRurExposureAutomaticBasicData&) const = default;
};

// Exposure by the luminances between two percentages of the pixels.
struct KelRurExposureAutomaticHistogramData : KelRurExposureAutomaticData {
    uint32_t m_BinCount = 0;
    float m_LowPercentage = 0.0f;
    float m_HighPercentage = 0.0f;
    float m_HistogramMin = 0.0f;
    float m_HistogramMax = 0.0f;

    bool operator==(const KelRurExposureAutomaticHistogramData&) const = default;
};

// Exposure, tones, grading and vignetting change the main view's picture, but not what further views draw
// over it. In it lines, labels and the background keep their colours, though vignetting darkens them, too.
struct KelRurExposureFixData {
    float m_Exposure = 0.0f;  // 1 more is twice the light
    float m_Reserved = 0.0f;

    bool operator==(const KelRurExposureFixData&) const = default;
};

// Tones leave room for what is brighter than white, so that white parts become grey. With an exposure of 1
// the picture is about as bright as without them, and white a light grey. Scenes with much light need the
// environment's m_HDRMode at 2, too: else all that is brighter than white looks alike.
struct KelRurToneMappingReinhardData {};

// The curve of a film: the strength of its shoulder, strength and angle of its straight part, strength of its
// toe, and the toe's angle as a fraction. What is as bright as the white point becomes white.
struct KelRurToneMappingFilmicALUData {
    float m_A = 0.22f;
    float m_B = 0.3f;
    float m_C = 0.1f;
    float m_D = 0.2f;
    float m_E = 0.01f;
    float m_F = 0.3f;
    float m_WhitePoint = 11.2f;

    bool operator==(const KelRurToneMappingFilmicALUData&) const = default;
};

struct KelRurToneMappingPhotographicData {
    float m_CrushBlacks = 0.0f;     // 0: they stay
    float m_BurnHighlights = 0.0f;  // 0: compressed, 1: they stay
    float m_Saturation = 1.0f;
    KelRurColorf m_ColorCorrection{1, 1, 1, 1};  // multiplies the light

    bool operator==(const KelRurToneMappingPhotographicData&) const = default;
};

// Corners become darker, but keep a quarter of their light: labels there can be read.
struct KelRurVignettingPhotographicData {
    float m_Power = 0.0f;  // 0: not at all; 4 as with a simple wide lens

    bool operator==(const KelRurVignettingPhotographicData&) const = default;
};

// Depth of field. The texture wins over its name.
struct KelRurDOFBokehData {
    IRurTexturePtr m_PatternTexture;
    KelString m_PatternName;
};

// Depth of field by effects of the host's own.
struct KelRurDOFShaderData {
    KelString m_EffectName;
    KelString m_SecondEffectName;  // may be empty
    KelRurParameters m_Parameters;
};

// Colours looked up in a cube of N x N x N, laid out as tiles. The texture wins over its name.
struct KelRurColorGradingLUTData {
    KelString m_FileName;
    IRurTexturePtr m_Texture;
    uint32_t m_Size = 0;
    int32_t m_TilesPerRow = 0;  // negative: N
    uint32_t m_Filtering = 0;   // 0 linear, 1 nearest
    bool m_CorrectLinearInterpolation = false;
    bool m_FlipY = false;

    bool operator==(const KelRurColorGradingLUTData&) const = default;
};

// The colours that black, middle grey and white get.
struct KelRurColorGradingSMHData {
    KelRurColorf m_Shadows;
    KelRurColorf m_Midtones{0.5f, 0.5f, 0.5f, 1};
    KelRurColorf m_Highlights{1, 1, 1, 1};

    bool operator==(const KelRurColorGradingSMHData&) const = default;
};
