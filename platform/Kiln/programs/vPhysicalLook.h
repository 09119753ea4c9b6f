#pragma once
#include <Kiln/programs/vLighting.h>
#include <Kiln/programs/vTextureMapping.h>

#include <array>
#include <memory>
#include <optional>

// A material that says how its surface reflects, by values or by textures in their place.
class vPhysicalLook {
public:
    using Colors = vTextureSampler::Colors;

    // What it gives a group of texels.
    struct Paint {
        Colors m_Color;
        vLighting::Each3 m_Reflectance;  // the part of the colour that is mirrored: all of it for metals
        vLighting::Each<float> m_Roughness;
        vLighting::Each<float> m_Presence;  // of the surface, where pictures leave a part of it out
        vLighting::Each3 m_Specular;        // of lamps
        vLighting::Each<float> m_Shininess;
        Colors m_Glow;
    };

    // Null for a material of another kind.
    static std::unique_ptr<const vPhysicalLook> Read(const vProgramInputs& inputs);

    bool HasTexture() const;
    const vTextureProjector& GetProjector() const { return m_Projector; }
    // Places the textures on the coordinates, which change. Without any (null) they count as white, that of
    // the transparency as black: the alpha is that of what isn't cut out.
    void Fill(uint32_t count, vTextureCoordinates* coordinates, Paint& paint) const;
    // Of each texel. Null: textures make them differ.
    const Paint* GetPlainPaint() const { return m_Plain ? &*m_Plain : nullptr; }

private:
    class Reader;

    struct Value {
        // The last channel is the texture's alpha. Of a single number only the first one counts.
        void Fill(uint32_t count, const vTextureCoordinates* coordinates, Colors& colors) const;
        Value GetScaled(float factor, float addend) const;

        std::array<float, 3> m_Plain = {};
        vTextureSampler m_Texture;  // in its place, where there is one; multiplied and shifted as it is
        std::array<float, 3> m_Factor = {1, 1, 1};
        std::array<float, 3> m_Addend = {};
        std::optional<vTextureTransform> m_Transform;
    };

    void _ReadSpecularGlossiness(const vProgramInputs& inputs);
    void _ReadTaviPBR(const vProgramInputs& inputs);

    Value m_Color;
    Value m_Reflectance;  // of what isn't metal
    Value m_Metalness;
    Value m_Glossiness;
    Value m_Glow;
    Value m_Opacity;
    Value m_Transparency;
    std::optional<float> m_AlphaFactor;  // set: the alpha of the colour counts, too: its texture's or 1
    vTextureProjector m_Projector;
    std::optional<vTextureTransform> m_Transform;  // of all textures
    std::optional<Paint> m_Plain;                  // without any
};
