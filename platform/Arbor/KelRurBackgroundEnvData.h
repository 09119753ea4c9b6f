#pragma once
#include <Abacus/KelMathTypes.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/KelRurParameters.h>
#include <Spindle/KelString.h>

#include <array>
#include <cstdint>

// What a background of the environment is. Its colours' alpha counts: {255, 0, 0} leaves that at 1 of 255, so
// nothing is seen.
struct KelRurBackgroundEnvData {
    enum KelRurBackgroundType : uint32_t {
        eUniform = 0,
        eSky = 2,
        eCubeMap = 3,
        eShader = 4,
        eTextured2D = 5,  // the others draw nothing
    };

    uint32_t m_Type = eUniform;
    KelRurColor m_Color{0, 0, 0, 255};
    KelMathDirectionf m_Direction{0, 0, -1};  // of a sky: down

    bool operator==(const KelRurBackgroundEnvData&) const = default;

    uint32_t GetType() const { return m_Type; }
};

struct KelRurUniformEnvData {
    float m_Brightness = 1.0f;

    bool operator==(const KelRurUniformEnvData&) const = default;
};

// The lower colour up to the horizon, from there on more and more of the upper one.
struct KelRurSkyEnvData {
    float m_SkyRatio = 100.0f;    // percent of the way up where the upper colour is reached; never 0
    uint32_t m_GradientMode = 0;  // 2 cubic, 3 bicubic: softer
    KelRurColor m_TopColor{0, 0, 0, 255};
    KelRurColor m_BottomColor{0, 0, 0, 255};
    float m_Brightness = 1.0f;

    bool operator==(const KelRurSkyEnvData&) const = default;
};

struct KelRurTexturedEnvData {
    // Square pictures of one size, as seen from inside: towards x and -x, the upper and the lower one,
    // towards y and -y.
    std::array<KelString, 6> m_Faces;
    float m_Intensity = 1.0f;

    bool operator==(const KelRurTexturedEnvData&) const = default;
};

struct KelRurShaderEnvData {
    KelString m_EffectName;
    KelRurParameters m_Parameters;

    bool operator==(const KelRurShaderEnvData&) const = default;
};

struct KelRurTextured2DBackgroundEnvData {
    KelString m_File;

    bool operator==(const KelRurTextured2DBackgroundEnvData&) const = default;
};

// A background of the environment. The type decides which of the records is in force; the getters of the
// others give null.
struct KelRurBackgroundEnvExtendedData : KelRurBackgroundEnvData {
    KelRurUniformEnvData m_Uniform;
    KelRurSkyEnvData m_Sky;
    KelRurTexturedEnvData m_Textured;
    KelRurShaderEnvData m_Shader;
    KelRurTextured2DBackgroundEnvData m_Textured2D;

    bool operator==(const KelRurBackgroundEnvExtendedData&) const = default;

    const KelRurUniformEnvData* GetUniformData() const { return m_Type == eUniform ? &m_Uniform : nullptr; }
    const KelRurSkyEnvData* GetSkyData() const { return m_Type == eSky ? &m_Sky : nullptr; }
    const KelRurTexturedEnvData* GetTexturedData() const {
        return m_Type == eCubeMap ? &m_Textured : nullptr;
    }
    const KelRurShaderEnvData* GetShaderData() const { return m_Type == eShader ? &m_Shader : nullptr; }
    const KelRurTextured2DBackgroundEnvData* GetTextured2DData() const {
        return m_Type == eTextured2D ? &m_Textured2D : nullptr;
    }
};
