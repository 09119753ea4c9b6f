#include "Kiln/programs/vFading.h"
#include "Kiln/programs/vPrograms.h"

#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

using Texels = vDrawProgram::Texels;

// What the camera sees, on the plane one unit before the eye. The camera of a tile sees a part of what the
// lens does.
struct View {
    explicit View(const vProgramInputs& inputs)
        : m_Section(inputs.GetVariable<Float4>("Section", {-1, -1, 2, 2})),
          m_Part(inputs.GetVariable<Float4>("Part", {0, 0, 1, 1})),
          m_HalfWidth(inputs.GetVariable("SensorSize", 1.0f) / inputs.GetVariable("FocalLength", 1.0f)) {}

    // Of the whole picture. ratio: height to width where a camera knows no more than the lens.
    float GetHalfHeight(float ratio) const {
        const float halfWidth = m_Section[2] / m_Part[2] / 2;
        return std::abs(halfWidth - m_HalfWidth) < 0.01f * m_HalfWidth ? m_Section[3] / m_Part[3] / 2
                                                                       : m_HalfWidth * ratio;
    }

    Float4 m_Section;   // left, bottom, width, height
    Float4 m_Part;      // the same as a part of the viewpoint's picture
    float m_HalfWidth;  // that the lens sees
};

// What lies behind the scene, over the whole view. Constants give the varyings at a place on the view's
// plane, and the colours:
//
//     void SetPlace(const vDrawValues& draw, float x, float y, float* varyings) const;
//     void Draw(vDrawProgram::Texels& texels) const;
template <class Constants>
class vBackgroundProgram final : public vProgramOf<Constants> {
public:
    vBackgroundProgram() : vProgramOf<Constants>({"_SBPosition"}, Constants::kVaryings) {}

    bool IsForPictures() const override { return true; }
    uint32_t GetCoordinates(const void*) const override { return Constants::kCoordinates; }
    void RunVertex(const void* constants, const vDrawProgram::VertexInput& input,
                   vDrawProgram::VertexOutput& output) const override {
        const vDrawValues& draw = vDrawValues::Of(constants);
        const Constants& material = draw.GetMaterial<Constants>();
        const Float4& corner = input.m_Attributes[0];
        output.m_Position = Transform(draw.m_World, {corner[0], corner[1], 0, 1});
        const auto getPlace = [&](size_t axis) {
            const auto share = static_cast<float>(output.m_Position[axis] + 1) / 2;
            return material.m_View.m_Section[axis] + material.m_View.m_Section[axis + 2] * share;
        };
        material.SetPlace(draw, getPlace(0), getPlace(1), output.m_Varyings.data());
        if (Constants::kIsOverMap) {
            std::copy_n(corner.begin(), 2, &output.m_Varyings[Constants::kVaryings - 2]);
        }
    }
    void RunTexels(const void* constants, Texels& texels) const override {
        vDrawValues::Of(constants).GetMaterial<Constants>().Draw(texels);
    }
};

// What is seen goes by the direction in the world, unless the constants say otherwise.
struct Background {
    static constexpr uint32_t kVaryings = 3;
    static constexpr uint32_t kCoordinates = vDrawProgram::kNone;
    static constexpr bool kIsOverMap = false;

    explicit Background(const vProgramInputs& inputs) : m_View(inputs) {}

    void SetPlace(const vDrawValues& draw, float x, float y, float* varyings) const {
        const vDrawValues::Matrix& m = draw.m_Normal;  // inverse and transposed
        for (size_t i = 0; i < 3; ++i) {
            varyings[i] = m[4 * i] * x + m[4 * i + 1] * y - m[4 * i + 2];
        }
    }

    View m_View;
};

// One colour above another.
struct Gradient {
    // shares: of the upper one, for each texel
    void Mix(const Texels::Each<float>& shares, Texels& texels) const {
        Texels::Each<float> parts;
        Texels::Each<float> shifts;
        KelRunWideLoop(
            [](vFading fading, float pixel, const float* share, const int32_t* x, const int32_t* y,
               uint32_t count, float* __restrict part, float* __restrict shift) {
                const auto round = [](float value) {
                    return static_cast<float>(static_cast<int32_t>(value));
                };
                for (uint32_t i = 0; i < count; ++i) {
                    part[i] = fading.Get(share[i] > 0 ? std::min(share[i], 1.0f) : 0.0f);
                    // Each pixel differs by less than a step of a byte: else the steps are seen as bands.
                    const float place = round(static_cast<float>(x[i]) * pixel) * 0.7548777f +
                                        round(static_cast<float>(y[i]) * pixel) * 0.5698403f;
                    shift[i] = (place - round(place) - 0.5f) * (1 / 255.0f);
                }
            },
            m_Fading, m_Pixel, shares.data(), texels.m_X.data(), texels.m_Y.data(), texels.m_Count,
            parts.data(), shifts.data());
        for (size_t c = 0; c < m_Low.size(); ++c) {
            KelRunWideLoop(
                [](float low, float high, float weight, const float* part, const float* shift, uint32_t count,
                   float* __restrict color) {
                    for (uint32_t i = 0; i < count; ++i) {
                        color[i] = low + (high - low) * part[i] + shift[i] * weight;
                    }
                },
                m_Low[c], m_High[c], c < 3 ? 1.0f : 0.0f, parts.data(), shifts.data(), texels.m_Count,
                texels.m_Colors[0][c].data());
        }
    }

    Float4 m_Low;
    Float4 m_High;
    vFading m_Fading;
    float m_Pixel;  // a texel as a part of it
};

struct Uniform : Background {
    static constexpr uint32_t kVaryings = 0;

    explicit Uniform(const vProgramInputs& inputs)
        : Background(inputs), m_Color(inputs.GetFloats<4>("Color", {1, 1, 1, 1})) {}

    void SetPlace(const vDrawValues&, float, float, float*) const {}
    void Draw(Texels& texels) const {
        for (size_t c = 0; c < m_Color.size(); ++c) {
            texels.m_Colors[0][c].fill(m_Color[c]);
        }
    }

    Float4 m_Color;
};

// Turns with the camera: its lower colour up to the horizon, from there on more and more of the other one.
struct Sky : Background {
    explicit Sky(const vProgramInputs& inputs)
        : Background(inputs),
          m_Down(Normalize(inputs.GetFloats<3>("u_Normal", {0, 0, -1}))),
          m_Ratio(inputs.GetFloat("u_SkyRatio", 1)),
          m_Gradient{GetColor(inputs, "u_Color"), GetColor(inputs, "u_ColorTop"),
                     vFading::Find(inputs, "GRADIENT"), 1.0f / static_cast<float>(inputs.m_Samples)} {}

    void Draw(Texels& texels) const {
        Texels::Each<float> shares;
        KelRunWideLoop(
            [](Float3 down, float ratio, const float* x, const float* y, const float* z, uint32_t count,
               float* __restrict share) {
                for (uint32_t i = 0; i < count; ++i) {
                    const float depth = x[i] * down[0] + y[i] * down[1] + z[i] * down[2];
                    const float square = x[i] * x[i] + y[i] * y[i] + z[i] * z[i];
                    share[i] = -depth * ratio / std::sqrt(square);
                }
            },
            m_Down, m_Ratio, texels.m_Varyings[0].data(), texels.m_Varyings[1].data(),
            texels.m_Varyings[2].data(), texels.m_Count, shares.data());
        m_Gradient.Mix(shares, texels);
    }

    static Float4 GetColor(const vProgramInputs& inputs, const char* name) {
        Float4 color = inputs.GetFloats<4>(name, {1, 1, 1, 1});
        for (size_t c = 0; c < 3; ++c) {
            color[c] *= inputs.GetFloat("u_Intensity", 1);
        }
        return color;
    }

    Float3 m_Down;
    float m_Ratio;
    Gradient m_Gradient;
};

// Stands still behind the scene. Its height goes by the width of the whole picture, which the camera of each
// tile knows.
struct Graduated : Background {
    static constexpr bool kIsOverMap = true;

    explicit Graduated(const vProgramInputs& inputs)
        : Background(inputs),
          m_Gradient{GetColor(inputs, "GraduatedColor"),
                     GetColor(inputs, "BackGroundColor"),
                     {vFading::eCubic},
                     1.0f / static_cast<float>(inputs.m_Samples)},
          m_Map(inputs.GetTexture("s_SourceTex", "s_SourceTex", vSampler::GetNearest())),
          m_Layer(static_cast<uint32_t>(std::max(inputs.GetOption("SOURCE_ARRAY_ID"), 0))) {}

    void SetPlace(const vDrawValues&, float, float y, float* varyings) const {
        constexpr float kHeight = 0.75f;
        varyings[0] = 0.5f + 0.5f * y / (kHeight * m_View.m_HalfWidth);
    }
    void Draw(Texels& texels) const {
        m_Gradient.Mix(texels.m_Varyings[0], texels);
        if (!m_Map.HasTexture()) {
            return;
        }
        vTextureSampler::Colors there;
        m_Map.SampleGroup({texels.m_Varyings[1].data(), texels.m_Varyings[2].data()}, m_Layer, texels.m_Count,
                          there);
        const float* const alpha = there[3].data();
        uint32_t count = 0;
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            count += alpha[i] > 0;
        }
        if (count == 0) {
            return;
        }
        for (size_t c = 0; c < 3; ++c) {
            float* const color = texels.m_Colors[0][c].data();
            for (uint32_t i = 0; i < texels.m_Count; ++i) {
                color[i] += (there[c][i] - color[i]) * alpha[i];
            }
        }
        std::copy_n(alpha, texels.m_Count, texels.m_Colors[0][3].data());
    }

    // An alpha of 0 tells that there is nothing but the background.
    static Float4 GetColor(const vProgramInputs& inputs, const char* name) {
        const auto color = inputs.GetFloats<4>(name, {1, 1, 1, 1});
        return {std::min(color[0], 1.0f), std::min(color[1], 1.0f), std::min(color[2], 1.0f), 0};
    }

    Gradient m_Gradient;
    vTextureSampler m_Map;  // of what has been drawn before, whose alpha tells where
    uint32_t m_Layer;
};

struct Cube : Background {
    explicit Cube(const vProgramInputs& inputs)
        : Background(inputs),
          m_Map(inputs.GetTexture("s_SkyMap", "s_SkyMap")),
          m_Intensity(inputs.GetFloat("u_Intensity", 1)) {
        // What is shown in place of a missing texture is no cube.
        const auto* const texture = vGraphicsCore::GetTextureDesc(inputs.FindTexture("s_SkyMap").m_Texture);
        m_IsThere = texture != nullptr && texture->m_Type == vTexture::TypeCube;
    }

    void Draw(Texels& texels) const {
        auto& colors = texels.m_Colors[0];
        const auto& directions = texels.m_Varyings;
        // The upper side is the cube's third.
        m_Map.SampleCube({directions[0].data(), directions[2].data(), directions[1].data()}, texels.m_Count,
                         colors);
        for (size_t c = 0; c < 3; ++c) {
            for (uint32_t i = 0; i < texels.m_Count; ++i) {
                colors[c][i] *= m_Intensity;
            }
        }
        colors[3].fill(m_IsThere);
    }

    vTextureSampler m_Map;
    float m_Intensity;
    bool m_IsThere;
};

// A file over the whole picture. It stands still, so no ground mirrors it.
struct Picture : Background {
    static constexpr uint32_t kVaryings = 2;
    static constexpr uint32_t kCoordinates = 0;

    explicit Picture(const vProgramInputs& inputs)
        : Background(inputs),
          m_Map(inputs.HasOption("DRAW_MIRROR")
                    ? vTextureSampler()
                    : inputs.GetTexture("s_BackgroundTexture", "s_BackgroundTexture",
                                        {.WrapU = vWrapMode::ClampToEdge, .WrapV = vWrapMode::ClampToEdge})),
          m_HalfHeight(m_View.GetHalfHeight(static_cast<float>(m_Map.GetHeight()) /
                                            static_cast<float>(m_Map.GetWidth()))) {}

    void SetPlace(const vDrawValues&, float x, float y, float* varyings) const {
        varyings[0] = 0.5f + 0.5f * x / m_View.m_HalfWidth;
        varyings[1] = 0.5f + 0.5f * y / m_HalfHeight;
    }
    void Draw(Texels& texels) const {
        m_Map.SampleGroup({texels.m_Varyings[0].data(), texels.m_Varyings[1].data(),
                           texels.m_CoordinatesRight[0].data(), texels.m_CoordinatesRight[1].data(),
                           texels.m_CoordinatesNext[0].data(), texels.m_CoordinatesNext[1].data()},
                          0, texels.m_Count, texels.m_Colors[0]);
        if (!m_Map.HasTexture()) {
            texels.m_Colors[0][3].fill(0);
        }
    }

    vTextureSampler m_Map;
    float m_HalfHeight;
};

template <class Constants>
const vMaterialProgram& Get() {
    static const vBackgroundProgram<Constants> s_Program;
    return s_Program;
}

}  // namespace

const vMaterialProgram& GetUniformProgram() {
    return Get<Uniform>();
}
const vMaterialProgram& GetSkyProgram() {
    return Get<Sky>();
}
const vMaterialProgram& GetGraduatedProgram() {
    return Get<Graduated>();
}
const vMaterialProgram& GetCubeProgram() {
    return Get<Cube>();
}
const vMaterialProgram& GetPictureProgram() {
    return Get<Picture>();
}
