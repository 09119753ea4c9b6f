#pragma once
#include <Kiln/programs/vMaterialProgram.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

// Texture coordinates of a group of texels, and of those beside them.
struct vTextureCoordinates {
    using Pair = std::array<vDrawProgram::Texels::Each<float>, 2>;

    vTextureSampler::Places GetPlaces() const {
        return {m_Here[0].data(),  m_Here[1].data(), m_Right[0].data(),
                m_Right[1].data(), m_Next[0].data(), m_Next[1].data()};
    }

    Pair m_Here;
    Pair m_Right;
    Pair m_Next;
};

// Moves, turns and scales a picture on its surface.
class vTextureTransform {
public:
    // origin: the first of its elements in the matrix
    vTextureTransform(const vDrawValues::Matrix& m, size_t origin)
        : m_First{m[0], m[1]}, m_Second{m[4], m[5]}, m_Origin{m[origin], m[origin + 1]} {}

    void Apply(uint32_t count, vTextureCoordinates& coordinates) const {
        for (vTextureCoordinates::Pair* const pair :
             {&coordinates.m_Here, &coordinates.m_Right, &coordinates.m_Next}) {
            auto& [us, vs] = *pair;
            for (uint32_t i = 0; i < count; ++i) {
                const float u = us[i];
                const float v = vs[i];
                us[i] = m_First[0] * u + m_Second[0] * v + m_Origin[0];
                vs[i] = m_First[1] * u + m_Second[1] * v + m_Origin[1];
            }
        }
    }

private:
    std::array<float, 2> m_First;
    std::array<float, 2> m_Second;
    std::array<float, 2> m_Origin;
};

// Puts a picture on a part from outside, as solids have no texture coordinates. It goes with the part, and
// covers what lies in the projector's unit cube.
class vTextureProjector {
public:
    using Float3 = vProgramMath::Float3;
    enum Kind : int32_t { eNone, ePlanar, eSpherical, eCubic, eFiniteCylindrical, eInfiniteCylindrical };

    vTextureProjector() = default;
    // toProjector: from the space of the mesh. The axis of cylinders and spheres is the third one.
    vTextureProjector(Kind kind, const vDrawValues::Matrix& toProjector)
        : m_Kind(kind), m_ToProjector(toProjector) {}

    bool IsActive() const { return m_Kind != eNone; }
    // Which becomes a varying
    vDrawProgram::Float4 GetPlace(const vDrawProgram::Float4& position) const {
        return vProgramMath::Transform(m_ToProjector, position);
    }

    // places: the first of these varyings. getNormal(i): that of the texel's face, in the camera's space
    template <class GetNormal>
    void Project(const vDrawValues& draw, const vDrawProgram::Texels& texels, uint32_t places,
                 const GetNormal& getNormal, vTextureCoordinates& coordinates) const {
        std::array<Float3, 3> axes;
        for (size_t axis = 0; axis < axes.size(); ++axis) {
            const auto [x, y, z, w] = vProgramMath::Transform(
                draw.m_Normal,
                vDrawProgram::Float4{m_ToProjector[axis], m_ToProjector[4 + axis], m_ToProjector[8 + axis]});
            axes[axis] = vProgramMath::Normalize({x, y, z});
        }
        for (uint32_t i = 0; i < texels.m_Count; ++i) {
            const Float3 ofFace = getNormal(i);
            const Float3 normal = {vProgramMath::Dot(axes[0], ofFace), vProgramMath::Dot(axes[1], ofFace),
                                   vProgramMath::Dot(axes[2], ofFace)};
            const auto project = [&](const auto* values) {
                return _Project({values[0][i], values[1][i], values[2][i]}, normal);
            };
            const auto here = project(&texels.m_Varyings[places]);
            const auto set = [&](vTextureCoordinates::Pair& pair, const std::array<float, 2>& at) {
                // Once around the part the picture begins again.
                const float turns = m_Kind != ePlanar && m_Kind != eCubic ? std::round(at[0] - here[0]) : 0;
                pair[0][i] = at[0] - turns + 0.5f;
                pair[1][i] = at[1] + 0.5f;
            };
            set(coordinates.m_Here, here);
            set(coordinates.m_Right, project(texels.m_CoordinatesRight.data()));
            set(coordinates.m_Next, project(texels.m_CoordinatesNext.data()));
        }
    }

private:
    // In the middle of the picture it is (0, 0). From outside, letters aren't mirrored on any side.
    std::array<float, 2> _Project(const Float3& place, const Float3& normal) const {
        constexpr float kHalfTurn = std::numbers::pi_v<float>;
        const auto& [x, y, z] = place;
        // Of faces that look between two axes, all texels take the same one.
        const auto isAlong = [&normal](size_t axis, size_t other) {
            constexpr float kClearly = 1.001f;
            return std::fabs(normal[axis]) > kClearly * std::fabs(normal[other]);
        };
        const auto getOnTop = [&] { return std::array{normal[2] > 0 ? x : -x, y}; };
        switch (m_Kind) {
            case eSpherical:
                return {std::atan2(y, x) / (2 * kHalfTurn), std::atan2(z, std::hypot(x, y)) / kHalfTurn};
            case eCubic:
                if (isAlong(2, 0) && isAlong(2, 1)) {
                    return getOnTop();
                }
                return isAlong(0, 1) ? std::array{normal[0] > 0 ? y : -y, z}
                                     : std::array{normal[1] > 0 ? -x : x, z};
            case eFiniteCylindrical:
                if (normal[2] * normal[2] > 0.51f) {  // its ends, without the chamfers
                    return getOnTop();
                }
                [[fallthrough]];
            case eInfiniteCylindrical:
                return {std::atan2(y, x) / (2 * kHalfTurn), z};
            default:
                return {x, y};
        }
    }

    Kind m_Kind = eNone;
    vDrawValues::Matrix m_ToProjector = {};
};
