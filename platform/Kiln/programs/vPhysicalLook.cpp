/*
 * Turns a material's inputs into the colour, reflection, gloss and alpha of a group of texels.
 * Read picks one of two naming schemes, and its reader brings both to the same values, with
 * roughness turned into glossiness. A look without textures is painted once, right there, for
 * GetPlainPaint to return. Otherwise Fill is called with coordinates for a group: it moves them,
 * samples the values and combines them, alpha first, because the highlights depend on it.
 */
#include "Kiln/programs/vPhysicalLook.h"

#include <algorithm>
#include <iterator>
#include <string>

namespace {

constexpr float kReflectance = 0.04f;  // of plastics, paints and glass

// What multipliers and addends make of a picture may lie outside.
float LimitShare(float value) {
    return value > 0 ? std::min(value, 1.0f) : 0.0f;  // 0 for a NaN
}

// Null for an identity, so that callers can skip the step. The comparison covers the first ten
// elements, up to the two of the origin at 8 and 9; a matrix that differs only after them counts
// as identity, too.
std::optional<vTextureTransform> ReadTransform(const vProgramInputs& inputs, const char* name) {
    constexpr size_t kOrigin = 8;  // a matrix of the plane, whose third element there is 1
    constexpr vDrawValues::Matrix kIdentity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    const vDrawValues::Matrix matrix = inputs.GetFloats<16>(name, kIdentity);
    const bool isIdentity = std::equal(matrix.begin(), matrix.begin() + kOrigin + 2, kIdentity.begin());
    return isIdentity ? std::nullopt : std::optional(vTextureTransform(matrix, kOrigin));
}

// A kind out of range gives the default projector, and the matrix isn't read then.
vTextureProjector ReadProjector(const vProgramInputs& inputs, int32_t kind, const char* matrix) {
    using Projector = vTextureProjector;
    return kind > Projector::eNone && kind <= Projector::eInfiniteCylindrical
               ? Projector(static_cast<Projector::Kind>(kind), inputs.GetFloats<16>(matrix))
               : Projector();
}

}  // namespace

// Materials of different kinds have different names for what belongs to a value.
class vPhysicalLook::Reader {
public:
    // The name of the value stands in place of the star.
    struct Names {
        const char* m_Factor;
        const char* m_Addend;
        const char* m_Option;  // that there is a texture
        const char* m_Texture;
        const char* m_Sampler;
        const char* m_Transform;
    };

    Reader(const vProgramInputs& inputs, const Names& names) : m_Inputs(inputs), m_Names(names) {}

    Value ReadNumber(const char* name, float missing) const {
        return _Read(name, missing, [this](const std::string& part, float other) {
            const float number = m_Inputs.GetFloat(part.c_str(), other);
            // Three equal channels let a number go through the same arithmetic as a colour.
            return std::array{number, number, number};
        });
    }
    Value ReadColor(const char* name, float missing) const {
        return _Read(name, missing, [this](const std::string& part, float other) {
            return m_Inputs.GetFloats<3>(part.c_str(), {other, other, other});
        });
    }

private:
    template <class Get>
    Value _Read(const char* name, float missing, const Get& get) const {
        // Puts the name in place of the first star: "m_*" and "diffuse" give "m_diffuse". A
        // pattern must have a star, or replace throws.
        const auto find = [name](std::string text) { return text.replace(text.find('*'), 1, name); };
        Value value;
        value.m_Factor = get(find(m_Names.m_Factor), 1);
        value.m_Addend = get(find(m_Names.m_Addend), 0);
        value.m_Plain = get(name, missing);
        // The plain value has its factor and addend worked in from here on. Those of a texture
        // stay apart, since they apply to what is sampled.
        for (size_t c = 0; c < value.m_Plain.size(); ++c) {
            value.m_Plain[c] = value.m_Plain[c] * value.m_Factor[c] + value.m_Addend[c];
        }
        if (m_Inputs.HasOption(find(m_Names.m_Option).c_str())) {
            value.m_Texture =
                m_Inputs.GetTexture(find(m_Names.m_Texture).c_str(), find(m_Names.m_Sampler).c_str());
            value.m_Transform = ReadTransform(m_Inputs, find(m_Names.m_Transform).c_str());
        }
        return value;
    }

    const vProgramInputs& m_Inputs;
    // Kept by reference, like the inputs: both must outlive the reader.
    const Names& m_Names;
};

std::unique_ptr<const vPhysicalLook> vPhysicalLook::Read(const vProgramInputs& inputs) {
    const bool isTaviPBR = inputs.HasOption("TaviPBR");  // unlike its effect, which draws classic looks, too
    if (!isTaviPBR && inputs.GetTechnique() != "SpecularGlossiness") {
        return nullptr;
    }
    auto look = std::make_unique<vPhysicalLook>();
    if (isTaviPBR) {
        look->_ReadTaviPBR(inputs);
    } else {
        look->_ReadSpecularGlossiness(inputs);
    }
    // Has to follow the reading of the values. Null coordinates suffice, as nothing is sampled,
    // and kMost texels cover a group of whatever size.
    if (!look->HasTexture()) {
        look->Fill(vDrawProgram::Texels::kMost, nullptr, look->m_Plain.emplace());
    }
    return look;
}

// Metalness has no input here and keeps its default of 0, so the reflectance is used as read.
void vPhysicalLook::_ReadSpecularGlossiness(const vProgramInputs& inputs) {
    constexpr Reader::Names kNames = {"m_*", "a_*", "*AsTexture", "*", "*Sampler", "*UvTransform"};
    const Reader reader(inputs, kNames);
    m_Color = reader.ReadColor("diffuse", 1);
    m_Reflectance = reader.ReadColor("fresnelCoefficient", kReflectance);
    m_Glossiness = reader.ReadNumber("glossiness", 0);
    if (!m_Glossiness.m_Texture.HasTexture()) {
        // Unlike a number or a name, an image for the roughness isn't set for both: here it gets the same
        // coefficients.
        Value roughness = reader.ReadNumber("roughness", 1);
        if (roughness.m_Texture.HasTexture()) {
            // Inverts the picture before its coefficients: t * f + a becomes (1 - t) * f + a. With
            // f = 0.5, a = 0 and t = 0.2 the glossiness is 0.4. The addend needs the factor before
            // its sign changes. Fill uses just the first channel of a glossiness.
            roughness.m_Addend[0] += roughness.m_Factor[0];
            roughness.m_Factor[0] *= -1;
            m_Glossiness = std::move(roughness);
        }
    } else if (!m_Glossiness.m_Transform) {
        // A name is, but how its picture lies on the part isn't.
        m_Glossiness.m_Transform = ReadTransform(inputs, "roughnessUvTransform");
    }
    m_Glow = reader.ReadColor("emissive", 0);
    m_Opacity = reader.ReadNumber("opacity", 1);
    m_Transparency = reader.ReadNumber("transparency", 0);
    if (inputs.HasOption("UseAlphaDiffuseChannel")) {
        m_AlphaFactor = inputs.GetFloat("DiffuseAlphaMultiplier", 1);
    }
    m_Projector = ReadProjector(inputs, inputs.GetOption("MappingOperator"), "world2Object");
    m_Transform = ReadTransform(inputs, "uvTransformation");
}

void vPhysicalLook::_ReadTaviPBR(const vProgramInputs& inputs) {
    constexpr Reader::Names kNames = {"*_m",   "*_a",           "TaviPBR_*_textured",
                                      "*_map", "*_map_sampler", "*_uv_transform"};
    const Reader reader(inputs, kNames);
    m_Color = reader.ReadColor("albedo", 1);
    // Scales the number to a reflectance: 1 becomes 0.04 and 0.5 becomes 0.02.
    m_Reflectance = reader.ReadNumber("specular", 1).GetScaled(kReflectance, 0);
    m_Metalness = reader.ReadNumber("metallic", 0);
    // Inverts the result after its coefficients, unlike the other kind: with a factor of 0.5, no
    // addend and a sample of 0.2, the glossiness is 1 - 0.1 = 0.9.
    m_Glossiness = reader.ReadNumber("roughness", 1).GetScaled(-1, 1);
    m_Opacity = reader.ReadNumber("cutoutOpacity", 1);
    m_Transparency = reader.ReadNumber("transparency", 0);
    if (inputs.HasOption("SO_TAVIPBR_CUTOUT_FROM_ALBEDO_ALPHA")) {
        m_AlphaFactor = 1;
    }
    // The host's numbers of projections, of which some differ only in what they do at the ends.
    constexpr int32_t kKinds[] = {0, 1, 2, 2, 3, 4, 5, 5};
    // Unsigned, so that a negative number fails the check of the range below, too, and means no
    // projection.
    const auto projection = static_cast<uint32_t>(inputs.GetInt("projection"));
    m_Projector =
        ReadProjector(inputs, projection < std::size(kKinds) ? kKinds[projection] : 0, "object_transform");
    m_Transform = ReadTransform(inputs, "transform");
}

// A new value that can have a texture must be listed here, or Read would take its look for a plain
// one.
bool vPhysicalLook::HasTexture() const {
    return std::ranges::any_of(std::array{&m_Color, &m_Reflectance, &m_Metalness, &m_Glossiness, &m_Glow,
                                          &m_Opacity, &m_Transparency},
                               [](const Value* value) { return value->m_Texture.HasTexture(); });
}

// Scaling factor and addend gives the same as scaling the sampled result: (t * f + a) * factor +
// addend.
vPhysicalLook::Value vPhysicalLook::Value::GetScaled(float factor, float addend) const {
    Value scaled = *this;
    for (size_t c = 0; c < m_Plain.size(); ++c) {
        scaled.m_Plain[c] = m_Plain[c] * factor + addend;
        scaled.m_Factor[c] = m_Factor[c] * factor;
        scaled.m_Addend[c] = m_Addend[c] * factor + addend;
    }
    return scaled;
}

void vPhysicalLook::Value::Fill(uint32_t count, const vTextureCoordinates* coordinates,
                                Colors& colors) const {
    // Without coordinates a texture counts as 1, which leaves factor plus addend. These fills
    // cover the whole arrays, not just the first count texels.
    if (!m_Texture.HasTexture() || coordinates == nullptr) {
        for (size_t c = 0; c < m_Plain.size(); ++c) {
            colors[c].fill(m_Texture.HasTexture() ? m_Factor[c] + m_Addend[c] : m_Plain[c]);
        }
        colors[3].fill(1);
        return;
    }
    vTextureCoordinates own;
    if (m_Transform) {
        // Works on a copy, because the other values sample at the same coordinates.
        own = *coordinates;
        m_Transform->Apply(count, own);
        coordinates = &own;
    }
    m_Texture.SampleGroup(coordinates->GetPlaces(), 0, count, colors);
    // The alpha in the fourth channel stays as sampled.
    for (size_t c = 0; c < m_Factor.size(); ++c) {
        for (uint32_t i = 0; i < count; ++i) {
            colors[c][i] = colors[c][i] * m_Factor[c] + m_Addend[c];
        }
    }
}

void vPhysicalLook::Fill(uint32_t count, vTextureCoordinates* coordinates, Paint& paint) const {
    if (m_Transform && coordinates != nullptr) {
        // Changes the caller's coordinates, so they must be fresh for each call. A value's own
        // transform comes on top of this one.
        m_Transform->Apply(count, *coordinates);
    }
    const auto find = [&](const Value& value) {
        Colors colors;
        value.Fill(count, coordinates, colors);
        return colors;
    };
    const Colors reflectance = find(m_Reflectance);
    const auto metalness = find(m_Metalness)[0];
    const auto glossiness = find(m_Glossiness)[0];
    const auto opacity = find(m_Opacity)[0];
    auto transparency = find(m_Transparency)[0];
    if (coordinates == nullptr && m_Transparency.m_Texture.HasTexture()) {
        // A sample of 0 leaves just the addend. White would make the part look as clear as its
        // factor allows.
        transparency.fill(m_Transparency.m_Addend[0]);
    }
    m_Color.Fill(count, coordinates, paint.m_Color);
    m_Glow.Fill(count, coordinates, paint.m_Glow);
    for (uint32_t i = 0; i < count; ++i) {
        const float gloss = LimitShare(glossiness[i]);
        paint.m_Roughness[i] = 1 - gloss;
        paint.m_Shininess[i] = vLightMath::GetPower(2, 1 + 10 * gloss);
        // Even the clearest glass is seen, but not what has no opacity.
        constexpr float kClearest = 0.9f;
        const float cover = LimitShare(opacity[i]);
        // Takes the colour's alpha as sampled, before the line for the final alpha overwrites it.
        // A plain opacity doesn't count here, as it leaves out no part of the surface.
        const float presence =
            (m_AlphaFactor ? paint.m_Color[3][i] : 1) * (m_Opacity.m_Texture.HasTexture() ? cover : 1);
        const float alpha = (m_AlphaFactor ? LimitShare(paint.m_Color[3][i] * *m_AlphaFactor) : 1) * cover;
        paint.m_Color[3][i] = alpha * (1 - kClearest * LimitShare(transparency[i]));
        // Presence fades once alpha falls below 0.1 and is no less than the final alpha. A plain
        // opacity of 0.5 keeps a presence of 1, one of 0.05 gives 0.5, and 0 gives 0.
        paint.m_Presence[i] = std::max(std::min(presence, alpha / (1 - kClearest)), paint.m_Color[3][i]);
    }
    for (size_t c = 0; c < paint.m_Specular.size(); ++c) {
        for (uint32_t i = 0; i < count; ++i) {
            float& color = paint.m_Color[c][i];
            // Goes from the reflectance to the colour as metalness rises: 0.04 and 0.8 give 0.42
            // at a metalness of 0.5. It needs the colour before the next step raises it.
            const float reflected =
                std::max(reflectance[c][i] + (color - reflectance[c][i]) * LimitShare(metalness[i]), 0.0f);
            // The mirrored part belongs to the colour, so even black gets at least that much.
            color = std::max(color, reflected);
            paint.m_Reflectance[c][i] = reflected;
            // The smaller a highlight is, the brighter, up to what the colour lacks of white.
            const float brightness = reflected * paint.m_Shininess[i] / 8;
            // The last quotient stays below 1. A reflected 0.04 with a shininess of 256 has a
            // brightness of 1.28 and a quotient of 0.56; an opaque colour of 0.5 halves that to
            // 0.28.
            paint.m_Specular[c][i] =
                std::max(1 - color * paint.m_Color[3][i], 0.0f) * brightness / (1 + brightness);
        }
    }
}
