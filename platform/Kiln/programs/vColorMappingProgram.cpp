#include "Kiln/programs/vPictureProgram.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

using Texels = vDrawProgram::Texels;

// Draws a picture in the colours that Mapping gives for its own. The alpha tells how much of a colour comes
// from the light in the scene: the plain background keeps its colour, and so do labels. A lens shades them
// all.
template <class Mapping>
struct Constants : vPictureConstants {
    explicit Constants(const vProgramInputs& inputs)
        : vPictureConstants(inputs),
          m_Map(inputs.GetTexture(Mapping::kMap, Mapping::kMap)),
          m_Layer(inputs.GetView()),
          m_Mapping(inputs) {}

    void Draw(Texels& texels) const {
        auto& [red, green, blue, alpha] = texels.m_Colors[0];
        m_Map.SampleGroup({texels.m_Varyings[0].data(), texels.m_Varyings[1].data()}, m_Layer, texels.m_Count,
                          texels.m_Colors[0]);
        // Pictures of floats also have what is darker than black, and infinities.
        const auto limit = [](float value) { return std::clamp(value, 0.0f, 1e3f); };
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            const Float3 color = {limit(red[i]), limit(green[i]), limit(blue[i])};
            const Float3 mapped = Add(color, Scale(Subtract(m_Mapping.Map(color), color), alpha[i]));
            const float shade = m_Mapping.GetShade(texels.m_Varyings[0][i], texels.m_Varyings[1][i]);
            red[i] = mapped[0] * shade;
            green[i] = mapped[1] * shade;
            blue[i] = mapped[2] * shade;
        }
    }

    vTextureSampler m_Map;
    uint32_t m_Layer;
    Mapping m_Mapping;
};

// As a camera and its film do: exposure, the film's curve, and the lens, which darkens the corners. All three
// work on light, which is about the square of a screen's colour.
struct Photo {
    static constexpr const char* kMap = "s_SourceTex";

    explicit Photo(const vProgramInputs& inputs)
        : m_Part(inputs.GetVariable<Float4>("Part", {0, 0, 1, 1})),
          m_Exposure(inputs.HasOption("EXPOSURE_FIX") ? inputs.GetFloat("u_Exposure", 1) : 1),
          m_Vignetting(inputs.HasOption("VIGNETTING_PHOTOGRAPHIC") ? inputs.GetFloat("u_Power") : 0),
          m_ShadeScale(kMostShade / std::max(1 - _GetLight(1, 1), kMostShade)) {
        if (inputs.HasOption("TONEMAPPING_REINHARD")) {
            m_Curve = Curve::Reinhard;
        } else if (inputs.HasOption("TONEMAPPING_FILMICALU")) {
            m_Curve = Curve::Filmic;
            constexpr std::array kNames = {"u_A", "u_B", "u_C", "u_D", "u_E", "u_F"};
            std::ranges::transform(kNames, m_Film.begin(),
                                   [&](const char* name) { return inputs.GetFloat(name); });
            m_White = _GetFilmic(inputs.GetFloat("u_W"));
        } else if (inputs.HasOption("TONEMAPPING_PHOTOGRAPHIC")) {
            m_Curve = Curve::Photographic;
            m_CrushedBlacks = inputs.GetFloat("u_CrushBlacks");
            m_BurntHighlights = inputs.GetFloat("u_BurnHighlights");
            m_Saturation = inputs.GetFloat("u_Saturation", 1);
            m_Correction = inputs.GetFloats<3>("u_ColorCorrection", {1, 1, 1});
        }
    }

    Float3 Map(Float3 color) const {
        std::ranges::transform(color, color.begin(), [this](float c) { return c * c * m_Exposure; });
        color = _Develop(color);
        std::ranges::transform(color, color.begin(),
                               [](float light) { return std::sqrt(std::max(light, 0.0f)); });
        return color;
    }

    float GetShade(float u, float v) const {
        if (m_Vignetting == 0) {
            return 1;
        }
        const float x = 2 * (m_Part[0] + m_Part[2] * u) - 1;
        const float y = 2 * (m_Part[1] + m_Part[3] * v) - 1;
        return std::sqrt(1 - (1 - _GetLight(x, y)) * m_ShadeScale);
    }

private:
    enum class Curve { None, Reinhard, Filmic, Photographic };

    // The part of their light that corners lose at most, as labels there must be read.
    static constexpr float kMostShade = 0.75f;

    Float3 _Develop(Float3 light) const {
        switch (m_Curve) {
            case Curve::Photographic:
                return _GetPhotographic(light);
            case Curve::Reinhard:
                std::ranges::transform(light, light.begin(), [](float c) { return c / (1 + c); });
                return light;
            case Curve::Filmic:
                std::ranges::transform(light, light.begin(),
                                       [this](float c) { return _GetFilmic(c) / m_White; });
                return light;
            default:
                return light;
        }
    }

    // What the lens lets through, by the angle to its axis, which is 45 degrees in the corners.
    float _GetLight(float x, float y) const { return std::pow(1 + (x * x + y * y) / 2, -m_Vignetting / 2); }

    // With the strength of the shoulder, the strength and angle of the straight part, the strength of the
    // toe, and its angle as a fraction.
    float _GetFilmic(float c) const {
        const auto& [a, b, straight, d, e, f] = m_Film;
        return (c * (a * c + straight * b) + d * e) / (c * (a * c + b) + d * f) - e / f;
    }

    Float3 _GetPhotographic(Float3 light) const {
        const float grey = Dot(light, {0.2126f, 0.7152f, 0.0722f});
        for (size_t c = 0; c < light.size(); ++c) {
            const float own = std::max((grey + (light[c] - grey) * m_Saturation) * m_Correction[c], 0.0f);
            light[c] = std::pow(own * (1 + own * m_BurntHighlights) / (1 + own), 1 + m_CrushedBlacks);
        }
        return light;
    }

    Float4 m_Part;  // of the whole picture: left, bottom, width, height
    float m_Exposure;
    float m_Vignetting;
    float m_ShadeScale;
    Curve m_Curve = Curve::None;
    std::array<float, 6> m_Film = {};
    float m_White = 1;
    float m_CrushedBlacks = 0;
    float m_BurntHighlights = 0;  // 1: highlights aren't compressed
    float m_Saturation = 1;
    Float3 m_Correction = {1, 1, 1};
};

// Black, the middle and white each get a colour of their own.
struct Grading {
    static constexpr const char* kMap = "s_EyeMap";

    explicit Grading(const vProgramInputs& inputs)
        : m_Lift(inputs.GetFloats<3>("u_Lift")),
          m_Gain(inputs.GetFloats<3>("u_Gain", {1, 1, 1})),
          m_Gamma(inputs.GetFloats<3>("u_Gamma", {1, 1, 1})) {}

    static float GetShade(float, float) { return 1; }
    Float3 Map(Float3 color) const {
        for (size_t c = 0; c < color.size(); ++c) {
            const float power = m_Gamma[c] == 1 ? color[c] : std::pow(std::max(color[c], 0.0f), m_Gamma[c]);
            // There is none where black and white have the same colour.
            color[c] = m_Lift[c] + (m_Gain[c] != 0 ? m_Gain[c] * power : 0);
        }
        return color;
    }

private:
    Float3 m_Lift;
    Float3 m_Gain;
    Float3 m_Gamma;
};

template <class Mapping>
class vColorMappingProgram final : public vPictureProgram<Constants<Mapping>> {
public:
    bool MapsColors() const override { return true; }
};

}  // namespace

const vMaterialProgram& GetPhotoProgram() {
    static const vColorMappingProgram<Photo> s_Program;
    return s_Program;
}

const vMaterialProgram& GetGradingProgram() {
    static const vColorMappingProgram<Grading> s_Program;
    return s_Program;
}
