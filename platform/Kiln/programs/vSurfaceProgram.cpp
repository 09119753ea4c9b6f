/*
 * Turns vertices and groups of texels into surfaces that are textured, cut and lit. Constants
 * settles at binding what a material needs, and the queries about varyings and coordinates derive
 * from it, so they must stay in step with what RunVertex writes and RunTexels reads. RunTexels
 * fills the base colour, finds caps, gathers vertex colours, decals, paint and texture samples,
 * and leaves the mixing and lighting to _Shade. An ambient colour goes through the same mixing
 * beside the main one, as the lighting takes both.
 */
#include "Kiln/programs/vClippingPlanes.h"
#include "Kiln/programs/vCutSolid.h"
#include "Kiln/programs/vDecal.h"
#include "Kiln/programs/vLighting.h"
#include "Kiln/programs/vPhysicalLook.h"
#include "Kiln/programs/vPrograms.h"
#include "Kiln/programs/vShine.h"

#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <optional>

using namespace vProgramMath;

namespace {

// In the order of the names that the constructor of vSurfaceProgram passes on, as these index
// m_Attributes.
enum Attribute : size_t { ePosition, eNormal, eTexCoord, eLegacyTexCoord, eColor };

// Places of the varyings.
enum Varying : size_t {
    eViewPosition = 0,
    eViewNormal = 3,
    eUV = 6,
    eVertexColor = 8,
    eVaryingCount = 12,
    // The two uses of these places can't meet: a projector comes from a physical look, and that is
    // read only without vertex colours.
    eProjectorPlace = eVertexColor,  // with a projector, which needs no colours
    eProjectorCount = 11,
};

// How a texture changes the colour.
enum class TextureFunction : int32_t { Modulate = 0, Blend = 1, Decal = 2, Replace = 3, Cover = 4 };

// Where texture coordinates come from.
enum class Projection : int32_t { None = 0, Planar = 1, ViewPlanar = 2, Special = 3 };

struct Constants {
    explicit Constants(const vProgramInputs& inputs);

    // As physical looks do where they are lit, unless one colour is shown in place of them.
    bool Shines() const { return m_PhysicalLook && m_Lighting && !m_LowColor; }

    // Has to be declared before m_Ambient, which falls back to it: members are initialised in the
    // order of their declaration.
    Float4 m_Diffuse;
    Float4 m_Ambient;
    Float4 m_Specular;
    float m_Shininess;
    float m_Opacity;
    float m_VertexColorFactor;  // multiplies their red, green and blue
    std::optional<vLighting> m_Lighting;
    // Clipping sets it too, since a cut lets the eye see the backs of faces.
    bool m_IsTwoSided;
    bool m_HasVertexColors;
    bool m_TakesPushedColor;
    bool m_IsAlphaTested;
    bool m_HasCoordinates = false;  // those of m_Texture or of the physical look
    bool m_HasProjector = false;    // they come from there
    bool m_IsMirrorImage;           // as vProgramInputs has it

    vTextureSampler m_Texture;
    TextureFunction m_TextureFunction = TextureFunction::Modulate;
    Projection m_Projection = Projection::None;
    std::array<Float4, 2> m_ProjectionPlanes = {};
    std::optional<vDrawValues::Matrix> m_TextureMatrix;
    std::unique_ptr<const vPhysicalLook> m_PhysicalLook;  // null, or counts in place of the other colours
    // Not owned, so the vector has to outlive these constants.
    const std::vector<vDecal>* m_Decals;                  // null without

    std::optional<Float3> m_LowColor;  // of elements of the space that isn't shown, in place of theirs

    vClippingPlanes m_Clipping;
    std::optional<Float4> m_CapColor;  // of solids that are cut: their inside looks filled
};

Constants::Constants(const vProgramInputs& inputs)
    : m_Diffuse(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})),
      m_Ambient(inputs.GetFloats<4>("u_AmbientColor", m_Diffuse)),
      m_Specular(inputs.GetFloats<4>("u_SpecularColor")),
      m_Shininess(inputs.GetFloat("u_Shininess")),
      m_Opacity(inputs.GetFloat("u_Transparence", 1)),
      m_VertexColorFactor(inputs.GetFloat("u_VertexColorFactor", 1)),
      m_IsTwoSided(inputs.HasOption("DoubleSidedLighting") || inputs.HasOption(vShaderOptions::eClipping)),
      m_HasVertexColors(inputs.HasOption(vShaderOptions::eVertexColors)),
      m_TakesPushedColor(inputs.HasOption("GlobalGASColor")),
      m_IsAlphaTested(inputs.HasOption("AlphaTest")),
      m_IsMirrorImage(inputs.m_IsMirrorImage),
      m_Decals(inputs.HasOption("LinePrimitives") ? nullptr : inputs.m_Decals),  // edges lie on them
      m_Clipping(inputs) {
    // Vertex colours win over a physical look. Reading both would let a projector and the colours
    // claim the same varyings.
    if (!m_HasVertexColors) {
        m_PhysicalLook = vPhysicalLook::Read(inputs);
    }
    if (m_PhysicalLook) {
        vPhysicalLook::Paint paint;
        // One texel without coordinates gives a single colour for the whole part, which GetColor
        // and HasHoles need before there are texels.
        m_PhysicalLook->Fill(1, nullptr, paint);
        for (size_t c = 0; c < m_Diffuse.size(); ++c) {
            m_Diffuse[c] = paint.m_Color[c][0];
        }
        m_HasCoordinates = m_PhysicalLook->HasTexture();
        m_HasProjector = m_HasCoordinates && m_PhysicalLook->GetProjector().IsActive();
    }
    if (inputs.HasOption(vShaderOptions::eOtherSpaceB) ||
        inputs.HasOption(vShaderOptions::eOtherSpaceSurface)) {
        m_LowColor = inputs.GetVariable<Float3>("Lowlighting");
    }
    if (m_Clipping.GetCount() != 0 && inputs.HasOption(vShaderOptions::eCapping)) {
        // Comes after the physical look has replaced m_Diffuse, so a cap without a colour of its
        // own takes that of the look.
        m_CapColor = inputs.GetFloats<4>("u_CappingColor", m_Diffuse);
    }
    if (inputs.HasOption("StdLighting") && !inputs.HasOption(vShaderOptions::eUnlit) &&
        !inputs.HasOption("LinePrimitives")) {
        m_Lighting.emplace(inputs);
    }
    // An effect that lists its texture needs no option to show it.
    if (inputs.HasOption("UseTexture") ||
        std::ranges::find(inputs.GetTextureNames(), "diffuseTexture") != inputs.GetTextureNames().end()) {
        m_Texture = inputs.GetTexture("diffuseTexture", "diffuseSampler");
        m_TextureFunction = static_cast<TextureFunction>(inputs.GetInt("u_MaterialTextureFunction"));
        // Adds to what the physical look has set above; a plain assignment would lose its need for
        // coordinates.
        m_HasCoordinates |= m_Texture.HasTexture();
    }
    if (m_HasCoordinates) {
        m_Projection = static_cast<Projection>(inputs.GetInt("u_MaterialTextureProjection"));
        m_ProjectionPlanes = {inputs.GetFloats<4>("u_MaterialTextureProjPlaneS"),
                              inputs.GetFloats<4>("u_MaterialTextureProjPlaneT")};
        if (inputs.HasOption(vShaderOptions::eTextureMatrix)) {
            m_TextureMatrix = inputs.GetFloats<16>(
                "u_TextureMatrix", vDrawValues::Matrix{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1});
        }
    }
}

// Four constants make up one Float4. With another number of them the colour of the material stays.
bool HasPushedColor(const Constants& constants, const vDrawValues& draw) {
    return constants.m_TakesPushedColor && draw.m_PushConstantCount == 4;
}

// Without those of vertices and textures.
Float4 GetColor(const Constants& constants, const vDrawValues& draw) {
    Float4 color = constants.m_Diffuse;
    // The smaller one counts, not the product: an alpha of 0.8 with an opacity of 0.5 gives 0.5,
    // not 0.4.
    color[3] = std::min(color[3], constants.m_Opacity);
    if (HasPushedColor(constants, draw)) {
        // Replaces all four channels, so the opacity of the material no longer counts.
        color = std::bit_cast<Float4>(draw.m_PushConstants);
    }
    if (constants.m_LowColor) {
        // Three values only: the alpha found so far stays.
        std::ranges::copy(*constants.m_LowColor, color.begin());
    }
    return color;
}

Float4 GetTextureCoordinates(const Constants& constants, const vDrawProgram::VertexInput& input) {
    // The legacy coordinates stand in where the mesh lacks the usual ones.
    Float4 uv = input.m_Attributes[input.m_HasAttribute[eTexCoord] ? eTexCoord : eLegacyTexCoord];
    if (constants.m_Projection == Projection::Planar || constants.m_Projection == Projection::ViewPlanar) {
        const Float4& position = input.m_Attributes[ePosition];
        for (size_t i = 0; i < 2; ++i) {
            const Float4& plane = constants.m_ProjectionPlanes[i];
            // The plane's equation gives the coordinate: with the plane {0.5, 0, 0, 1}, a vertex
            // at x = 4 gets 3.
            uv[i] = plane[0] * position[0] + plane[1] * position[1] + plane[2] * position[2] + plane[3];
        }
    }
    // As a point with w = 1 the coordinates also take the shift of the matrix, not just its turn
    // and scale.
    uv[2] = 0;
    uv[3] = 1;
    return constants.m_TextureMatrix ? Transform(*constants.m_TextureMatrix, uv) : uv;
}

using Texels = vDrawProgram::Texels;
using Colors = vTextureSampler::Colors;

// The texture is a part of the surface and so is lit with it.
void ApplyTexture(TextureFunction function, const Colors& texture, uint32_t count, Colors& colors) {
    const auto apply = [&](size_t channels, const auto& mix) {
        for (size_t c = 0; c < channels; ++c) {
            for (uint32_t i = 0; i < count; ++i) {
                colors[c][i] = mix(colors[c][i], texture[c][i], texture[3][i]);
            }
        }
    };
    const auto multiply = [](float color, float texel, float) { return color * texel; };
    const auto multiplyAlpha = [&] {
        for (uint32_t i = 0; i < count; ++i) {
            colors[3][i] *= texture[3][i];
        }
    };
    switch (function) {
        case TextureFunction::Blend:
            // The texel says how much of the colour is taken away: 0.8 with a texel of 0.25
            // becomes 0.6.
            apply(3, [](float color, float texel, float) { return color * (1 - texel); });
            multiplyAlpha();
            break;
        case TextureFunction::Decal:
            // Moves from the colour to the texel by the texel's alpha: 0.2 towards 1 with an alpha
            // of 0.5 gives 0.6. The surface keeps its own alpha.
            apply(3, [](float color, float texel, float alpha) { return color + (texel - color) * alpha; });
            break;
        case TextureFunction::Replace:
            multiplyAlpha();  // a transparent part stays so
            [[fallthrough]];
        case TextureFunction::Cover:
            // Alone, as for Cover, this leaves the surface's alpha untouched by that of the
            // texture.
            std::copy_n(texture.begin(), 3, colors.begin());
            break;
        // Modulate, and also any number that the enum doesn't name, since the value is cast
        // straight from an input.
        default:
            apply(4, multiply);
    }
}

// On the side that is seen; 0 for a line. Corners in clip space are exact, however far the eye is.
Float3 FindNormal(const vDrawValues& draw, const std::array<const vDrawProgram::Double4*, 3>& corners) {
    using Double4 = vDrawProgram::Double4;
    const Double4& a = *corners[0];
    Double4 b = *corners[1];
    Double4 c = *corners[2];
    // Taking one corner from the other two leaves their common plane as it is.
    for (size_t i = 0; i < a.size(); ++i) {
        b[i] -= a[i];
        c[i] -= a[i];
    }
    const auto cross = [&](size_t i, size_t j) { return b[i] * c[j] - b[j] * c[i]; };
    const double xy = cross(0, 1), xz = cross(0, 2), xw = cross(0, 3);
    const double yz = cross(1, 2), yw = cross(1, 3), zw = cross(2, 3);
    // Four 3 by 3 determinants, expanded along a. The product of this plane with a point in clip
    // space is 0 for points of the face.
    const Double4 plane = {a[1] * zw - a[2] * yw + a[3] * yz, a[2] * xw - a[0] * zw - a[3] * xz,
                           a[0] * yw - a[1] * xw + a[3] * xy, a[1] * xz - a[0] * yz - a[2] * xy};
    // In the mesh's own space it is a normal as those of vertices are.
    std::array<double, 3> normal = {};
    for (size_t i = 0; i < normal.size(); ++i) {
        for (size_t row = 0; row < plane.size(); ++row) {
            // A plane goes back by the transposed matrix: each component is the product of one
            // column with the plane, so no inverse is needed.
            normal[i] += draw.m_WorldViewProjection[4 * i + row] * plane[row];
        }
    }
    const double length = std::sqrt(normal[0] * normal[0] + normal[1] * normal[1] + normal[2] * normal[2]);
    // Corners in one line give a length of 0. Written this way round, the test also ends here for
    // a NaN.
    if (!(length > 0)) {
        return {};
    }
    // With plane[2] below 0 the plane's value grows as depth shrinks, so the normal already looks
    // to the eye; otherwise it is turned round.
    const double scale = (plane[2] < 0 ? 1 : -1) / length;  // towards the eye depths become smaller
    const Float4 scaled = {static_cast<float>(normal[0] * scale), static_cast<float>(normal[1] * scale),
                           static_cast<float>(normal[2] * scale), 0};
    const Float4 inView = Transform(draw.m_Normal, scaled);
    return Normalize({inView[0], inView[1], inView[2]});
}

// A line without a face is lit as if it faced the eye.
Float3 GetFaceNormal(const vDrawValues& draw, vDrawProgram::Face& face, const Float3& toEye) {
    if (!face.m_Normal) {
        face.m_Normal = FindNormal(draw, face.m_Corners);
    }
    return Dot(*face.m_Normal, *face.m_Normal) > 0 ? *face.m_Normal : toEye;
}

// With a physical look that has textures
void FillPaint(const Constants& material, const vDrawValues& draw, const Texels& texels,
               vPhysicalLook::Paint& paint) {
    const vPhysicalLook& look = *material.m_PhysicalLook;
    vTextureCoordinates coordinates;
    if (material.m_HasProjector) {
        const auto getNormal = [&](uint32_t i) {
            // The eye is the origin of view space, so the negated position leads to it.
            const Float3 toEye = Scale(vLightMath::Get(&texels.m_Varyings[eViewPosition], i), -1);
            return GetFaceNormal(draw, *texels.m_Faces[i], toEye);
        };
        look.GetProjector().Project(draw, texels, eProjectorPlace, getNormal, coordinates);
        if (material.m_TextureMatrix) {
            constexpr size_t kOrigin = 12;
            // Projected coordinates arise only here, so the matrix is applied here. Those from
            // vertices have had it in GetTextureCoordinates, and a second time would be wrong.
            vTextureTransform(*material.m_TextureMatrix, kOrigin).Apply(texels.m_Count, coordinates);
        }
    } else {
        std::copy_n(texels.m_Varyings.begin() + eUV, 2, coordinates.m_Here.begin());
        std::copy_n(texels.m_CoordinatesRight.begin(), 2, coordinates.m_Right.begin());
        std::copy_n(texels.m_CoordinatesNext.begin(), 2, coordinates.m_Next.begin());
    }
    look.Fill(texels.m_Count, &coordinates, paint);
}

// Files have normals of length 0, and NaNs: there the face has its own. That of a two-sided surface looks to
// the side that is seen, whichever way round its corners go.
void FindNormals(const Constants& constants, const vDrawValues& draw, const Texels& texels,
                 vLighting::Surfaces& surfaces) {
    // For speed alone: one that clearly looks to the eye needn't be compared with its face.
    constexpr float kClearly = 0.5f;
    // No cosine is below -1, so with -2 a usable normal of a one-sided surface passes and is never
    // turned. On two sides it passes from 0.5 up, which is within 60 degrees of the way to the
    // eye.
    const float clearly = constants.m_IsTwoSided ? kClearly : -2;
    Texels::Each<float> scales;
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        // On the back of a two-sided surface the normal is turned before the comparison, which
        // spares most such texels the second pass when corners and normals agree.
        scales[i] = constants.m_IsTwoSided && !texels.m_Faces[i]->m_IsFront ? -1.0f : 1.0f;
    }
    Texels::Each<uint8_t> needsFace;
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        const Float3 given = {texels.m_Varyings[eViewNormal][i], texels.m_Varyings[eViewNormal + 1][i],
                              texels.m_Varyings[eViewNormal + 2][i]};
        const float square = Dot(given, given);
        // Fails for 0, for a NaN and for a square that overflows to infinity.
        const bool isUsable = square > 0 && square < std::numeric_limits<float>::infinity();
        // The 1 only avoids a division by 0 or infinity. What it leaves is recognised by its
        // length in the second pass.
        const Float3 normal = Scale(given, scales[i] / std::sqrt(isUsable ? square : 1));
        const Float3 toEye = {surfaces.m_ToEye[0][i], surfaces.m_ToEye[1][i], surfaces.m_ToEye[2][i]};
        for (size_t c = 0; c < 3; ++c) {
            surfaces.m_Normals[c][i] = normal[c];
        }
        // The negation outside makes a NaN in the cosine count as doubtful.
        needsFace[i] = !(isUsable && Dot(normal, toEye) >= clearly);
    }
    // One that lies in the face looks to neither side: rounding would choose one for each texel.
    constexpr float kInFace = 1e-3f;
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        if (needsFace[i] == 0) {
            continue;
        }
        const Float3 toEye = {surfaces.m_ToEye[0][i], surfaces.m_ToEye[1][i], surfaces.m_ToEye[2][i]};
        const Float3 ofFace = GetFaceNormal(draw, *texels.m_Faces[i], toEye);
        const Float3 normal = {surfaces.m_Normals[0][i], surfaces.m_Normals[1][i], surfaces.m_Normals[2][i]};
        const float square = Dot(normal, normal);
        // A normal that could be scaled has a square close to 1 by now. One that couldn't is 0, a
        // NaN or far too long, and falls outside these limits.
        const bool isUsable = square > 0.5f && square < 2;
        const float cosine = Dot(normal, ofFace);
        for (size_t c = 0; c < 3; ++c) {
            // A cosine of -0.2 turns the normal round, while -0.0005 is within the tolerance and
            // leaves it, so neighbouring texels don't flip against each other.
            surfaces.m_Normals[c][i] = !isUsable ? ofFace[c] : cosine < -kInFace ? -normal[c] : normal[c];
        }
    }
}

vShine::Finish GetFinish(const Constants& material, const vPhysicalLook::Paint& paint, const Colors& decals,
                         const Texels& texels) {
    vShine::Finish finish;
    // Points into paint, which therefore has to outlive the finish.
    finish.m_Reflectance = paint.m_Reflectance.data();
    finish.m_IsUpsideDown = material.m_IsMirrorImage;
    Texels::Each<float> turns;
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        turns[i] = texels.m_Faces[i]->m_Turn;
    }
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        finish.m_Presence[i] = std::min(paint.m_Presence[i], material.m_Opacity);
        // A texel of a thin wire is the mean of half of the room.
        const float rough = paint.m_Roughness[i] * paint.m_Roughness[i];
        // The roughness is squared, then widened by the turn of the face: a roughness of 0.5 and a
        // turn of 0.5 give the root of 0.0625 + 0.25, about 0.56. The result stops at 1.
        const float blur = std::min(std::sqrt(rough * rough + turns[i] / 2), 1.0f);
        const float picture = material.m_Decals != nullptr ? decals[3][i] : 0;  // it is matt
        // Goes towards 1 with the decal's alpha: a blur of 0.4 under a picture of 0.5 becomes 0.7,
        // and a full picture gives 1.
        finish.m_Blur[i] = blur + (1 - blur) * picture;
    }
    return finish;
}

// Everything that lies in the scene: surfaces, lit and textured, and lines. Clipping planes cut it.
class vSurfaceProgram final : public vProgramOf<Constants> {
public:
    vSurfaceProgram();
    uint32_t GetVaryingCount(const void* constants) const override;
    uint32_t GetClipDistanceCount(const void* constants) const override;
    uint32_t GetCoordinates(const void* constants) const override;
    uint32_t GetCoordinateCount(const void* constants) const override;
    uint32_t GetNormal(const void* constants) const override;
    bool MovesTexels(const void* constants) const override;
    std::optional<Surface> GetSurface(const void* material) const override;
    bool IsUnlit(const void* material) const override {
        return !static_cast<const Constants*>(material)->m_Lighting;
    }
    bool HasHoles(const vDrawValues& draw, bool isMark) const override;
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    void RunTexels(const void* constants, Texels& texels) const override;

private:
    // With isMoved false it decides just which texels are drawn; with true it also moves them into
    // the section.
    static void _FindCaps(const vCutDraw& cut, bool isMoved, Texels& texels);
    // What depends on the texel alone.
    static void _Shade(const Constants& material, const vDrawValues& draw, const Colors& texture,
                       const Colors& decals, Colors& ambient, const vPhysicalLook::Paint& paint,
                       Texels& texels);
};

}  // namespace

vSurfaceProgram::vSurfaceProgram()
    : vProgramOf({"_SBPosition", "_SBNormal", "_SBTexCoord0", "_SBLegacyUV", "_SBColor"}, eVaryingCount) {}

// Up to the last one that RunTexels reads.
uint32_t vSurfaceProgram::GetVaryingCount(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    // From the largest set to the smallest, each a prefix of the one above: 12 with vertex
    // colours, 11 with a projector, 8 with plain coordinates, 6 for lighting or decals, else 0.
    // RunTexels may stop early at 0.
    if (material.m_HasVertexColors) {
        return eVaryingCount;
    }
    if (material.m_HasCoordinates) {
        return material.m_HasProjector ? eProjectorCount : eVertexColor;
    }
    return material.m_Lighting || material.m_Decals != nullptr ? uint32_t{eUV} : 0;
}

uint32_t vSurfaceProgram::GetClipDistanceCount(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    // Where caps are drawn, the planes mustn't cut the faces beforehand: a cap may need a texel
    // whose face lies on the side that is cut away. FindCap decides for each texel instead.
    return MovesTexels(constants) ? 0 : draw.GetMaterial<Constants>().m_Clipping.GetCount(draw);
}

uint32_t vSurfaceProgram::GetCoordinates(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    // Decals need neighbours of the view position, which lies at 0. The range then runs over all
    // varyings, so it also holds those of the texture, and RunTexels moves them to the front.
    return material.m_Decals != nullptr ? uint32_t{eViewPosition}
           : !material.m_HasCoordinates ? kNone
           : material.m_HasProjector    ? uint32_t{eProjectorPlace}
                                        : uint32_t{eUV};
}

uint32_t vSurfaceProgram::GetCoordinateCount(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    // A projector's place has three components, ordinary coordinates have two.
    return material.m_Decals != nullptr ? GetVaryingCount(constants) : material.m_HasProjector ? 3 : 2;
}

uint32_t vSurfaceProgram::GetNormal(const void* constants) const {
    return vDrawValues::Of(constants).GetMaterial<Constants>().Shines() ? uint32_t{eViewNormal} : kNone;
}

// A cap lies in the section, wherever the face is that it is drawn with.
bool vSurfaceProgram::MovesTexels(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    // Also governs the clip distances and the path through RunTexels, so all three have to ask
    // this same question.
    return draw.m_Cut != nullptr && (draw.GetMaterial<Constants>().m_CapColor || draw.m_Mark.m_IsCapped);
}

std::optional<vMaterialProgram::Surface> vSurfaceProgram::GetSurface(const void* material) const {
    const auto& constants = *static_cast<const Constants*>(material);
    return Surface{constants.m_Clipping.Get(), constants.m_CapColor.has_value()};
}

// What isn't seen at all has no mark.
bool vSurfaceProgram::HasHoles(const vDrawValues& draw, bool isMark) const {
    const auto& material = draw.GetMaterial<Constants>();
    // A cut or an alpha test can drop texels in any draw. For a mark, an alpha that may vary over
    // the part counts too, as does one below 1; the negated comparison includes a NaN.
    return draw.m_Cut != nullptr || material.m_IsAlphaTested ||
           (isMark &&
            (material.m_HasVertexColors || material.m_HasCoordinates || !(GetColor(material, draw)[3] >= 1)));
}

std::shared_ptr<const void> vSurfaceProgram::Bind(const vProgramInputs& inputs) const {
    // The box around what a decal's projector reaches would hide the part under it.
    return inputs.HasOption(vShaderOptions::eDecalProjection) ? nullptr : std::make_shared<Constants>(inputs);
}

void vSurfaceProgram::RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    Float4 position = input.m_Attributes[ePosition];
    position[3] = 1;
    _PutIntoView(draw.m_WorldViewProjection, position, input, output);
    const Float4 inView = Transform(draw.m_WorldView, position);
    // Stands before the return below, since the planes cut even a draw that wants no varyings.
    vClippingPlanes::Clip(material.m_Clipping.Get(), draw.m_PlaneShifts, inView, output);
    if (!input.m_NeedsVaryings) {
        return;
    }
    float* const varyings = output.m_Varyings.data();
    std::copy_n(inView.begin(), 3, varyings + eViewPosition);
    // Without the attribute the normal stays 0, which FindNormals takes as a sign to use that of
    // the face.
    Float4 normal = {};
    if (input.m_HasAttribute[eNormal]) {
        const auto& [x, y, z, w] = input.m_Attributes[eNormal];
        // With w = 0 it is a direction, which the matrix turns but doesn't shift.
        normal = Transform(draw.m_Normal, Float4{x, y, z, 0});
    }
    std::copy_n(normal.begin(), 3, varyings + eViewNormal);
    const Float4 uv = material.m_HasCoordinates ? GetTextureCoordinates(material, input) : Float4{};
    std::copy_n(uv.begin(), 2, varyings + eUV);
    if (material.m_HasProjector) {
        std::ranges::copy(material.m_PhysicalLook->GetProjector().GetPlace(position),
                          varyings + eProjectorPlace);
        // The place fills varyings 8 to 10. Going on would write the vertex colour over it.
        return;
    }
    // White where the mesh has no colours. The factor below scales red, green and blue but not
    // alpha.
    Float4 color = {1, 1, 1, 1};
    if (material.m_HasVertexColors && input.m_HasAttribute[eColor]) {
        color = input.m_Attributes[eColor];
    }
    std::for_each_n(color.begin(), 3, [&material](float& value) { value *= material.m_VertexColorFactor; });
    std::ranges::copy(color, varyings + eVertexColor);
}

void vSurfaceProgram::RunTexels(const void* constants, Texels& texels) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    const uint32_t count = texels.m_Count;
    Colors& colors = texels.m_Colors[0];
    const auto fill = [](Colors& to, const Float4& color) {
        for (size_t c = 0; c < color.size(); ++c) {
            to[c].fill(color[c]);
        }
    };
    const Float4 color = GetColor(material, draw);
    const bool isCap = MovesTexels(constants);
    if (isCap) {
        const Float4 cap = material.m_CapColor.value_or(color);
        // The cap takes the alpha of the surface, so a transparent solid gets a cap that is just
        // as transparent.
        fill(colors, {cap[0], cap[1], cap[2], color[3]});
    } else {
        fill(colors, color);
    }
    if (draw.m_Cut != nullptr) {
        // Follows the fill, as it multiplies the colours by the cap's brightness.
        _FindCaps(*draw.m_Cut, isCap, texels);
    }
    // A cap is finished here, without texture or lighting. So is a part of one plain colour; a
    // physical look goes on even without varyings because it may glow.
    if (isCap || (texels.m_VaryingCount == 0 && !material.m_IsAlphaTested && !material.m_PhysicalLook)) {
        return;
    }
    Colors ambient;
    if (material.m_HasVertexColors) {
        std::copy_n(texels.m_Varyings.begin() + eVertexColor, 3, colors.begin());
        for (uint32_t i = 0; i < count; ++i) {
            // The smaller alpha wins again: 0.5 from the material and 0.8 from the vertices give
            // 0.5.
            colors[3][i] = std::min(colors[3][i], texels.m_Varyings[eVertexColor + 3][i]);
        }
        ambient = colors;
    } else {
        // A pushed colour replaces the ambient one as well, or the material's own would still show
        // in it.
        fill(ambient, HasPushedColor(material, draw) ? color : material.m_Ambient);
    }
    Colors decals;
    if (material.m_Decals != nullptr) {
        // Has to precede the copies below, which overwrite the neighbours of the view position.
        decals = vDecal::Find(*material.m_Decals, draw.m_StencilMark, texels);
        // Textures of the part look for theirs at the front.
        const size_t own = material.m_HasProjector ? eProjectorPlace : eUV;
        // Places 6 to 8, or 8 to 10 with a projector, go to 0 to 2. The ranges don't overlap, and
        // the third value matters only to a projector.
        std::copy_n(texels.m_CoordinatesRight.begin() + own, 3, texels.m_CoordinatesRight.begin());
        std::copy_n(texels.m_CoordinatesNext.begin() + own, 3, texels.m_CoordinatesNext.begin());
    }
    // Stays unfilled without a physical look or with a plain one. _Shade reads paint only where
    // there is a look, just as it reads texture and decals only under the conditions they are
    // filled by.
    vPhysicalLook::Paint texturedPaint;
    const vPhysicalLook::Paint* paint = &texturedPaint;
    if (material.m_PhysicalLook) {
        // A look that doesn't vary has its paint ready, so nothing is filled for each group of
        // texels.
        if (const vPhysicalLook::Paint* const plain = material.m_PhysicalLook->GetPlainPaint()) {
            paint = plain;
        } else {
            FillPaint(material, draw, texels, texturedPaint);
        }
        colors = paint->m_Color;
        for (uint32_t i = 0; i < count; ++i) {
            colors[3][i] = std::min(colors[3][i], material.m_Opacity);
        }
        ambient = colors;
    }
    Colors texture;
    if (material.m_Texture.HasTexture()) {
        material.m_Texture.SampleGroup(
            {texels.m_Varyings[eUV].data(), texels.m_Varyings[eUV + 1].data(),
             texels.m_CoordinatesRight[0].data(), texels.m_CoordinatesRight[1].data(),
             texels.m_CoordinatesNext[0].data(), texels.m_CoordinatesNext[1].data()},
            0, count, texture);
    }
    KelRunWideLoop([](auto... arguments) { _Shade(*arguments...); }, &material, &draw, &texture, &decals,
                   &ambient, paint, &texels);
}

void vSurfaceProgram::_FindCaps(const vCutDraw& cut, bool isMoved, Texels& texels) {
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        const std::optional<vCutDraw::Cap> cap = cut.FindCap(vCutTexel(texels, i));
        // Sets the flag rather than narrowing it, so this has to run before the alpha test in
        // _Shade, which combines its result with &=.
        texels.m_IsDrawn[i] = cap.has_value();
        // Without a move the texel keeps the depth and colour of its own face, and only its
        // presence is decided.
        if (cap && isMoved) {
            texels.m_Depths[i] = cap->m_Depth;
            texels.m_Places[i] = cap->m_Unbiased;
            texels.m_Slopes[i] = cap->m_Slopes;
            for (size_t c = 0; c < 3; ++c) {
                texels.m_Colors[0][c][i] *= cap->m_Brightness;
            }
        }
    }
}

// The order matters: texture, alpha test, decals, low colour, light, glow. Each step works on the
// colours that the one before has left.
void vSurfaceProgram::_Shade(const Constants& material, const vDrawValues& draw, const Colors& texture,
                             const Colors& decals, Colors& ambient, const vPhysicalLook::Paint& paint,
                             Texels& texels) {
    constexpr float kAlphaLimit = 0.5f;
    Colors& colors = texels.m_Colors[0];
    if (material.m_Texture.HasTexture()) {
        ApplyTexture(material.m_TextureFunction, texture, texels.m_Count, colors);
        ApplyTexture(material.m_TextureFunction, texture, texels.m_Count, ambient);
    }
    // Stands before the decals, so a picture can't fill the holes that the texture leaves.
    if (material.m_IsAlphaTested) {
        // A part that is transparent as a whole keeps its shape.
        const float limit = kAlphaLimit * GetColor(material, draw)[3];
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            texels.m_IsDrawn[i] &= !(colors[3][i] < limit);
        }
    }
    if (material.m_Decals != nullptr) {
        vDecal::Cover(decals, texels.m_Count, colors, ambient);
    }
    // Comes after texture and decals to hide them both, and before the light, so the one colour is
    // still lit. Alpha isn't touched.
    for (size_t c = 0; c < 3 && material.m_LowColor; ++c) {
        colors[c].fill((*material.m_LowColor)[c]);
        ambient[c].fill((*material.m_LowColor)[c]);
    }
    if (material.m_Lighting) {
        vLighting::Surfaces surfaces;
        surfaces.m_Count = texels.m_Count;
        // Positions and ambient are pointers to data of the caller, valid for the length of this
        // call.
        surfaces.m_Positions = &texels.m_Varyings[eViewPosition];
        surfaces.m_Ambient = ambient.data();
        if (material.m_PhysicalLook) {
            surfaces.m_Specular = paint.m_Specular;
            surfaces.m_Shininess = paint.m_Shininess;
            surfaces.m_HasHighlights = true;
        } else {
            const auto& [red, green, blue, alpha] = material.m_Specular;
            surfaces.m_Specular[0].fill(red);
            surfaces.m_Specular[1].fill(green);
            surfaces.m_Specular[2].fill(blue);
            surfaces.m_Shininess.fill(material.m_Shininess);
            // A shininess of 0 or a black specular colour can give no highlight.
            surfaces.m_HasHighlights = material.m_Shininess > 0 && (red != 0 || green != 0 || blue != 0);
        }
        // Fills m_ToEye, which FindNormals reads, and both must be done before any light is worked
        // out.
        material.m_Lighting->FindWaysToEye(surfaces);
        FindNormals(material, draw, texels, surfaces);
        if (material.Shines()) {
            // colors goes in as the surface's own colour and comes out lit, as in the other
            // branch.
            vShine::Light(*material.m_Lighting, surfaces, GetFinish(material, paint, decals, texels),
                          colors.data());
        } else {
            material.m_Lighting->Light(surfaces, colors.data());
        }
    }
    // Added after the light so that it isn't dimmed by it, and also without lighting. The low
    // colour replaces it.
    if (material.m_PhysicalLook && !material.m_LowColor) {
        for (size_t c = 0; c < 3; ++c) {
            for (uint32_t i = 0; i < texels.m_Count; ++i) {
                colors[c][i] += paint.m_Glow[c][i];
            }
        }
    }
}

const vMaterialProgram& GetSurfaceProgram() {
    // Made at the first call and shared from then on. What differs between materials is in
    // Constants, so one program serves them all.
    static const vSurfaceProgram s_Program;
    return s_Program;
}
