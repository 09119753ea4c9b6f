/*
 * Lays the pictures of projectors over the parts with their mark. Each decal keeps matrices from
 * the camera's space into its box and its picture. For a group of texels, Find passes over decals
 * that have another mark or are out of reach, and _Add blends the others into one picture in the
 * order of the vector, so that a later one covers those before it. Cover lays the result over a
 * part's colours and needs the picture's colours multiplied by its alpha, as Find leaves them.
 */
#include "Kiln/programs/vDecal.h"

#include <algorithm>
#include <cmath>

using namespace vProgramMath;

namespace {

using Matrix = ONK::vTMatrix44<double>;

// A picture is turned and scaled around its middle.
Matrix GetTextureMatrix(const vProgramInputs& inputs) {
    Matrix matrix;
    if (inputs.HasOption(vShaderOptions::eTextureMatrix)) {
        const auto values =
            inputs.GetFloats<16>("u_TextureMatrix", {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1});
        std::ranges::copy(values, matrix.Data());
    }
    // Added after any turn or scale: places from -0.5 to 0.5 come to lie from 0 to 1, or with a
    // scale of 2 from -0.5 to 1.5, still around the middle.
    matrix.Data()[12] += 0.5;
    matrix.Data()[13] += 0.5;
    return matrix;
}

}  // namespace

vDecal::vDecal(const vProgramInputs& inputs, const Matrix& worldView, uint32_t mark)
    : m_Mark(mark),
      m_PhysicalLook(vPhysicalLook::Read(inputs)),
      m_Texture(inputs.GetTexture("diffuseTexture", "diffuseSampler")),
      m_Color(inputs.GetFloats<4>("u_DiffuseColor", {1, 1, 1, 1})) {
    // The lower one counts, not the product: 0.5 and 0.5 stay 0.5.
    m_Color[3] = std::min(m_Color[3], inputs.GetFloat("u_Transparence", 1));
    const vDrawValues::Matrix box = ToFloats(worldView);
    m_Bounds.m_Middle = {box[12], box[13], box[14]};
    m_Bounds.m_Radius = 0;  // up to that of a sheared box
    for (size_t axis = 0; axis < 3; ++axis) {
        // Half the sides added up reach at least as far as any corner, however sheared the box is:
        // 1.5 for a plain one, whose corners are 0.87 away.
        m_Bounds.m_Radius += std::hypot(box[4 * axis], box[4 * axis + 1], box[4 * axis + 2]) / 2;
    }
    Matrix intoBox;
    Matrix::Invert(intoBox, worldView);
    Matrix intoPicture;
    // Goes into the box first and from there into the picture. Rounding to floats waits until both
    // matrices are done.
    Matrix::MultiplyAB(intoPicture, GetTextureMatrix(inputs), intoBox);
    m_IntoBox = ToFloats(intoBox);
    m_IntoPicture = ToFloats(intoPicture);
}

vDecal::Colors vDecal::Find(const std::vector<vDecal>& decals, uint32_t mark, const Texels& texels) {
    Colors picture = {};
    const Sphere bounds = _GetBounds(texels);
    // A part that stands in thousands of places has as many.
    for (const vDecal& decal : decals) {
        const Float3 way = Subtract(decal.m_Bounds.m_Middle, bounds.m_Middle);
        const float reach = decal.m_Bounds.m_Radius + bounds.m_Radius;
        // The spheres only rule decals out; _Add still tests each texel against the box.
        if (decal.m_Mark == mark && Dot(way, way) <= reach * reach) {
            decal._Add(texels, picture);
        }
    }
    return picture;
}

vDecal::Sphere vDecal::_GetBounds(const Texels& texels) {
    Float3 middle;
    Float3 halfSize;
    for (size_t axis = 0; axis < 3; ++axis) {
        const float* const places = texels.m_Varyings[axis].data();
        const auto [least, most] = std::minmax_element(places, places + texels.m_Count);
        middle[axis] = (*least + *most) / 2;
        halfSize[axis] = (*most - *least) / 2;
    }
    return {middle, std::sqrt(Dot(halfSize, halfSize))};
}

void vDecal::_Add(const Texels& texels, Colors& picture) const {
    using Values = Texels::Each<float>;
    const auto transform = [&](const vDrawValues::Matrix& m, size_t row, const auto& places) {
        Values values;
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            values[i] =
                m[row] * places[0][i] + m[4 + row] * places[1][i] + m[8 + row] * places[2][i] + m[12 + row];
        }
        return values;
    };
    Values isInside;
    isInside.fill(1);
    const auto leaveOut = [&](const Values& places, float from, float to) {
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            // A texel once left out stays out. A NaN fails the comparisons and is left out, too.
            isInside[i] = places[i] >= from && places[i] <= to ? isInside[i] : 0;
        }
        return std::find(isInside.begin(), isInside.begin() + texels.m_Count, 1) !=
               isInside.begin() + texels.m_Count;
    };
    for (size_t axis = 0; axis < 3; ++axis) {
        if (!leaveOut(transform(m_IntoBox, axis, texels.m_Varyings), -0.5f, 0.5f)) {
            return;
        }
    }
    Colors colors;
    for (size_t c = 0; c < 3; ++c) {
        colors[c].fill(m_Color[c]);
    }
    // The decal's own alpha comes in only at the end, where it counts for a paint or a texture as
    // well.
    colors[3].fill(1);
    const auto getPair = [&](const auto& places) {
        return vTextureCoordinates::Pair{transform(m_IntoPicture, 0, places),
                                         transform(m_IntoPicture, 1, places)};
    };
    const auto getCoordinates = [&] {
        return vTextureCoordinates{getPair(texels.m_Varyings), getPair(texels.m_CoordinatesRight),
                                   getPair(texels.m_CoordinatesNext)};
    };
    if (m_PhysicalLook) {
        vTextureCoordinates coordinates = getCoordinates();
        vPhysicalLook::Paint paint;
        m_PhysicalLook->Fill(texels.m_Count, &coordinates, paint);
        colors = paint.m_Color;
    } else if (m_Texture.HasTexture()) {
        const vTextureCoordinates coordinates = getCoordinates();
        // Beside a picture that doesn't repeat there is nothing.
        if (m_Texture.GetSampler().WrapU == vWrapMode::ClampToEdge) {
            // Otherwise the texels at the picture's edge would be drawn out over the rest of the
            // box. The result isn't needed: what is left out gets an alpha of 0 below.
            leaveOut(coordinates.m_Here[0], 0, 1);
        }
        if (m_Texture.GetSampler().WrapV == vWrapMode::ClampToEdge) {
            leaveOut(coordinates.m_Here[1], 0, 1);
        }
        m_Texture.SampleGroup(coordinates.GetPlaces(), 0, texels.m_Count, colors);
    }
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        const float alpha = colors[3][i] * m_Color[3] * isInside[i];
        for (size_t c = 0; c < 3; ++c) {
            // Red and then blue, each with an alpha of 0.5, give 0.25 red, 0.5 blue and an alpha
            // of 0.75.
            picture[c][i] += (colors[c][i] - picture[c][i]) * alpha;
        }
        picture[3][i] += (1 - picture[3][i]) * alpha;
    }
}

void vDecal::Cover(const Colors& picture, uint32_t count, Colors& colors, Colors& ambient) {
    for (uint32_t i = 0; i < count; ++i) {
        // With an alpha of 0.2 for the part and 0.5 for the picture, 0.1 of the part remains and
        // the sum is 0.6. Dividing by that sum takes the alpha out of the colours again.
        const float below = colors[3][i] * (1 - picture[3][i]);
        const float alpha = picture[3][i] + below;
        // Where both are fully transparent, 0 gives black instead of a NaN.
        const float scale = alpha > 0 ? 1 / alpha : 0;
        for (size_t c = 0; c < 3; ++c) {
            colors[c][i] = (colors[c][i] * below + picture[c][i]) * scale;
            ambient[c][i] = (ambient[c][i] * below + picture[c][i]) * scale;
        }
        colors[3][i] = alpha;
    }
}
