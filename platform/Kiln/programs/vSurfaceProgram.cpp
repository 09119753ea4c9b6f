#include "Kiln/programs/vClippingPlanes.h"
#include "Kiln/programs/vCutSolid.h"
#include "Kiln/programs/vLighting.h"
#include "Kiln/programs/vPrograms.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <optional>

using namespace vProgramMath;

namespace {

enum Attribute : size_t { ePosition, eNormal, eTexCoord, eLegacyTexCoord, eColor };

// Places of the varyings.
enum Varying : size_t { eViewPosition = 0, eViewNormal = 3, eUV = 6, eVertexColor = 8, eVaryingCount = 12 };

// How a texture changes the colour.
enum class TextureFunction : int32_t { Modulate = 0, Blend = 1, Decal = 2, Replace = 3, Cover = 4 };

// Where texture coordinates come from.
enum class Projection : int32_t { None = 0, Planar = 1, ViewPlanar = 2, Special = 3 };

struct Constants {
    explicit Constants(const vProgramInputs& inputs);

    Float4 m_Diffuse;
    Float4 m_Ambient;
    Float4 m_Specular;
    float m_Shininess;
    float m_Opacity;
    std::optional<vLighting> m_Lighting;
    bool m_IsTwoSided;
    bool m_HasVertexColors;
    bool m_TakesPushedColor;
    bool m_IsAlphaTested;

    vTextureSampler m_Texture;
    TextureFunction m_TextureFunction = TextureFunction::Modulate;
    Projection m_Projection = Projection::None;
    std::array<Float4, 2> m_ProjectionPlanes = {};
    std::optional<vDrawValues::Matrix> m_TextureMatrix;

    vClippingPlanes m_Clipping;
    std::optional<Float4> m_CapColor;  // of solids that are cut: their inside looks filled
};

Constants::Constants(const vProgramInputs& inputs)
    : m_Diffuse(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})),
      m_Ambient(inputs.GetFloats<4>("u_AmbientColor", m_Diffuse)),
      m_Specular(inputs.GetFloats<4>("u_SpecularColor")),
      m_Shininess(inputs.GetFloat("u_Shininess")),
      m_Opacity(inputs.GetFloat("u_Transparence", 1)),
      m_IsTwoSided(inputs.HasOption("DoubleSidedLighting") || inputs.HasOption(vShaderOptions::eClipping)),
      m_HasVertexColors(inputs.HasOption(vShaderOptions::eVertexColors)),
      m_TakesPushedColor(inputs.HasOption("GlobalGASColor")),
      m_IsAlphaTested(inputs.HasOption("AlphaTest")),
      m_Clipping(inputs) {
    if (m_Clipping.GetCount() != 0 && inputs.HasOption(vShaderOptions::eCapping)) {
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
        m_Projection = static_cast<Projection>(inputs.GetInt("u_MaterialTextureProjection"));
        m_ProjectionPlanes = {inputs.GetFloats<4>("u_MaterialTextureProjPlaneS"),
                              inputs.GetFloats<4>("u_MaterialTextureProjPlaneT")};
        if (inputs.HasOption(vShaderOptions::eTextureMatrix)) {
            m_TextureMatrix = inputs.GetFloats<16>(
                "u_TextureMatrix", vDrawValues::Matrix{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1});
        }
    }
}

bool HasPushedColor(const Constants& constants, const vDrawValues& draw) {
    return constants.m_TakesPushedColor && draw.m_PushConstantCount == 4;
}

// Without those of vertices and textures.
Float4 GetColor(const Constants& constants, const vDrawValues& draw) {
    if (HasPushedColor(constants, draw)) {
        return std::bit_cast<Float4>(draw.m_PushConstants);
    }
    Float4 color = constants.m_Diffuse;
    color[3] = std::min(color[3], constants.m_Opacity);
    return color;
}

Float3 Read3(const float* varyings, size_t first) {
    return {varyings[first], varyings[first + 1], varyings[first + 2]};
}

void ApplyVertexColor(const float* varyings, Float4& color) {
    std::copy_n(varyings + eVertexColor, 3, color.begin());
    color[3] = std::min(color[3], varyings[eVertexColor + 3]);
}

Float4 GetTextureCoordinates(const Constants& constants, const vDrawProgram::VertexInput& input) {
    Float4 uv = input.m_Attributes[input.m_HasAttribute[eTexCoord] ? eTexCoord : eLegacyTexCoord];
    if (constants.m_Projection == Projection::Planar || constants.m_Projection == Projection::ViewPlanar) {
        const Float4& position = input.m_Attributes[ePosition];
        for (size_t i = 0; i < 2; ++i) {
            const Float4& plane = constants.m_ProjectionPlanes[i];
            uv[i] = plane[0] * position[0] + plane[1] * position[1] + plane[2] * position[2] + plane[3];
        }
    }
    uv[2] = 0;
    uv[3] = 1;
    return constants.m_TextureMatrix ? Transform(*constants.m_TextureMatrix, uv) : uv;
}

vTextureSampler::Place GetPlace(const float* varyings) {
    return {varyings[eUV], varyings[eUV + 1], 0, 0};
}

// The texture is a part of the surface and so is lit with it.
void ApplyTexture(const Constants& constants, const vDrawProgram::TexelInput& input, Float4& color) {
    const Float4 texel = constants.m_Texture.Sample(
        GetPlace(input.m_Varyings), GetPlace(input.m_VaryingsRight), GetPlace(input.m_VaryingsNext));
    for (size_t i = 0; i < 3; ++i) {
        switch (constants.m_TextureFunction) {
            case TextureFunction::Blend:
                color[i] *= 1 - texel[i];
                break;
            case TextureFunction::Decal:
                color[i] += (texel[i] - color[i]) * texel[3];
                break;
            case TextureFunction::Replace:
            case TextureFunction::Cover:
                color[i] = texel[i];
                break;
            default:
                color[i] *= texel[i];
        }
    }
    if (constants.m_TextureFunction == TextureFunction::Replace) {
        color[3] = texel[3];
    } else if (constants.m_TextureFunction != TextureFunction::Decal &&
               constants.m_TextureFunction != TextureFunction::Cover) {
        color[3] *= texel[3];
    }
}

// On the side that is seen; 0 for a line. Corners in clip space are exact, however far the eye is.
Float3 FindNormal(const vDrawValues& draw, const std::array<const vDrawProgram::Double4*, 3>& corners) {
    using Double4 = vDrawProgram::Double4;
    const Double4& a = *corners[0];
    Double4 b = *corners[1];
    Double4 c = *corners[2];
    for (size_t i = 0; i < a.size(); ++i) {
        b[i] -= a[i];
        c[i] -= a[i];
    }
    const auto cross = [&](size_t i, size_t j) { return b[i] * c[j] - b[j] * c[i]; };
    const double xy = cross(0, 1), xz = cross(0, 2), xw = cross(0, 3);
    const double yz = cross(1, 2), yw = cross(1, 3), zw = cross(2, 3);
    const Double4 plane = {a[1] * zw - a[2] * yw + a[3] * yz, a[2] * xw - a[0] * zw - a[3] * xz,
                           a[0] * yw - a[1] * xw + a[3] * xy, a[1] * xz - a[0] * yz - a[2] * xy};
    // In the mesh's own space it is a normal as those of vertices are.
    std::array<double, 3> normal = {};
    for (size_t i = 0; i < normal.size(); ++i) {
        for (size_t row = 0; row < plane.size(); ++row) {
            normal[i] += draw.m_WorldViewProjection[4 * i + row] * plane[row];
        }
    }
    const double length = std::sqrt(normal[0] * normal[0] + normal[1] * normal[1] + normal[2] * normal[2]);
    if (!(length > 0)) {
        return {};
    }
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

// Files have normals of length 0, and NaNs: there the face has its own. That of a two-sided surface looks to
// the side that is seen, whichever way round its corners go.
Float3 GetNormal(const Constants& constants, const vDrawValues& draw, const vDrawProgram::TexelInput& input,
                 const Float3& toEye) {
    const Float3 given = Read3(input.m_Varyings, eViewNormal);
    const float square = Dot(given, given);
    if (!(square > 0 && square < std::numeric_limits<float>::infinity())) {
        return GetFaceNormal(draw, *input.m_Face, toEye);
    }
    const bool isBack = constants.m_IsTwoSided && !input.m_IsFrontFace;
    const Float3 normal = Scale(given, (isBack ? -1 : 1) / std::sqrt(square));
    // For speed alone: one that clearly looks to the eye needn't be compared with its face.
    constexpr float kClearly = 0.5f;
    // One that lies in the face looks to neither side: rounding would choose one for each texel.
    constexpr float kInFace = 1e-3f;
    const bool isTurned = constants.m_IsTwoSided && Dot(normal, toEye) < kClearly &&
                          Dot(normal, GetFaceNormal(draw, *input.m_Face, toEye)) < -kInFace;
    return isTurned ? Scale(normal, -1) : normal;
}

// Everything that lies in the scene: surfaces, lit and textured, and lines. Clipping planes cut it.
class vSurfaceProgram final : public vProgramOf<Constants> {
public:
    vSurfaceProgram();
    uint32_t GetVaryingCount(const void* constants) const override;
    uint32_t GetClipDistanceCount(const void* constants) const override;
    bool UsesNeighbours(const void* constants) const override;
    bool MovesTexels(const void* constants) const override;
    std::optional<Surface> GetSurface(const void* material) const override;
    bool HasHoles(const vDrawValues& draw, bool isMark) const override;
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
    bool RunsRows(const void* constants) const override;
    void RunRow(const void* constants, const RowInput& input, Float4* colors) const override;
};

}  // namespace

vSurfaceProgram::vSurfaceProgram()
    : vProgramOf({"_SBPosition", "_SBNormal", "_SBTexCoord0", "_SBLegacyUV", "_SBColor"}, eVaryingCount) {}

// Up to the last one that RunTexel reads.
uint32_t vSurfaceProgram::GetVaryingCount(const void* constants) const {
    const auto& material = vDrawValues::Of(constants).GetMaterial<Constants>();
    if (material.m_HasVertexColors) {
        return eVaryingCount;
    }
    if (material.m_Texture.HasTexture()) {
        return eVertexColor;
    }
    return material.m_Lighting ? uint32_t{eUV} : 0;
}

uint32_t vSurfaceProgram::GetClipDistanceCount(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    return MovesTexels(constants) ? 0 : draw.GetMaterial<Constants>().m_Clipping.GetCount(draw);
}

bool vSurfaceProgram::UsesNeighbours(const void* constants) const {
    return vDrawValues::Of(constants).GetMaterial<Constants>().m_Texture.HasTexture();
}

// A cap lies in the section, wherever the face is that it is drawn with.
bool vSurfaceProgram::MovesTexels(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    return draw.m_Cut != nullptr && draw.GetMaterial<Constants>().m_CapColor;
}

std::optional<vMaterialProgram::Surface> vSurfaceProgram::GetSurface(const void* material) const {
    const auto& constants = *static_cast<const Constants*>(material);
    return Surface{constants.m_Clipping.Get(), constants.m_CapColor.has_value()};
}

// What isn't seen at all has no mark.
bool vSurfaceProgram::HasHoles(const vDrawValues& draw, bool isMark) const {
    const auto& material = draw.GetMaterial<Constants>();
    return draw.m_Cut != nullptr || material.m_IsAlphaTested ||
           (isMark && (material.m_HasVertexColors || material.m_Texture.HasTexture() ||
                       !(GetColor(material, draw)[3] >= 1)));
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
    vClippingPlanes::Clip(material.m_Clipping.Get(), draw.m_PlaneShifts, inView, output);
    if (!input.m_NeedsVaryings) {
        return;
    }
    float* const varyings = output.m_Varyings.data();
    std::copy_n(inView.begin(), 3, varyings + eViewPosition);
    Float4 normal = {};
    if (input.m_HasAttribute[eNormal]) {
        normal = input.m_Attributes[eNormal];
        normal[3] = 0;
        normal = Transform(draw.m_Normal, normal);
    }
    std::copy_n(normal.begin(), 3, varyings + eViewNormal);
    const Float4 uv = material.m_Texture.HasTexture() ? GetTextureCoordinates(material, input) : Float4{};
    std::copy_n(uv.begin(), 2, varyings + eUV);
    const Float4 white = {1, 1, 1, 1};
    std::copy_n(
        (material.m_HasVertexColors && input.m_HasAttribute[eColor] ? input.m_Attributes[eColor] : white)
            .begin(),
        4, varyings + eVertexColor);
}

bool vSurfaceProgram::RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const {
    constexpr float kAlphaLimit = 0.5f;
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    const bool isCap = MovesTexels(constants);
    if (draw.m_Cut != nullptr) {
        const std::optional<vCutDraw::Cap> cap = draw.m_Cut->FindCap(input);
        if (!cap) {
            return false;
        }
        if (isCap) {
            output.m_Depth = cap->m_Depth;
            output.m_Unbiased = cap->m_Unbiased;
            output.m_Slopes = cap->m_Slopes;
        }
    }
    Float4 color = GetColor(material, draw);
    Float4 ambient = HasPushedColor(material, draw) ? color : material.m_Ambient;
    if (isCap) {
        output.m_Colors[0] = *material.m_CapColor;
        output.m_Colors[0][3] = color[3];
        return true;
    }
    if (material.m_HasVertexColors) {
        ApplyVertexColor(input.m_Varyings, color);
        ambient = color;
    }
    if (material.m_Texture.HasTexture()) {
        ApplyTexture(material, input, color);
        ApplyTexture(material, input, ambient);
    }
    if (material.m_IsAlphaTested && color[3] < kAlphaLimit) {
        return false;
    }
    if (material.m_Lighting) {
        const Float3 position = Read3(input.m_Varyings, eViewPosition);
        const Float3 toEye = material.m_Lighting->GetWayToEye(position);
        const Float3 lit = material.m_Lighting->Light(
            {.m_Position = position,
             .m_Normal = GetNormal(material, draw, input, toEye),
             .m_ToEye = toEye,
             .m_Ambient = {ambient[0], ambient[1], ambient[2]},
             .m_Diffuse = {color[0], color[1], color[2]},
             .m_Specular = {material.m_Specular[0], material.m_Specular[1], material.m_Specular[2]},
             .m_Shininess = material.m_Shininess});
        std::copy(lit.begin(), lit.end(), color.begin());
    }
    output.m_Colors[0] = color;
    return true;
}

bool vSurfaceProgram::RunsRows(const void* constants) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    return !material.m_Lighting && !material.m_Texture.HasTexture() && !HasHoles(draw, false);
}

void vSurfaceProgram::RunRow(const void* constants, const RowInput& input, Float4* colors) const {
    const vDrawValues& draw = vDrawValues::Of(constants);
    const auto& material = draw.GetMaterial<Constants>();
    std::fill_n(colors, input.m_Count, GetColor(material, draw));
    for (uint32_t i = 0; i < input.m_Count && material.m_HasVertexColors; ++i) {
        ApplyVertexColor(input.m_Varyings + i * eVaryingCount, colors[i]);
    }
}

const vMaterialProgram& GetSurfaceProgram() {
    static const vSurfaceProgram s_Program;
    return s_Program;
}
