/*
 * Gives names to the numbers by which stored materials refer to modes, mappings and parameters,
 * and describes how a texture is sampled. Since the values are implied by position, add new names
 * at the end and never reorder or remove any.
 */
#pragma once
#include <Arbor/KelRurColor.h>

#include <cstdint>

// Vocabulary of the physical materials. The numbers stand in stored files.
namespace VPM {

namespace AlphaMode {
enum Type : int32_t { ePhysicalMaterial, eDiffuseChannel };
}
namespace FabricsMode {
enum Type : int32_t { eVelvet, eSilkVelvet, eSatin };
}
namespace Filter {
// eNone is 2 here, so a zeroed value means eNearest and not the absence of a filter.
enum Type : uint32_t { eNearest, eLinear, eNone };
}
namespace Wrapping {
enum Mode : uint32_t { eRepeat, eClampToEdge, eClampToBorder, eMirror, eMirrorOnce };
}
namespace MappingOperator {
enum Type : int32_t { None, Planar, Spherical, Cubic, FiniteCylindrical, InfiniteCylindrical };
}
// A file can hold -1.
namespace NormalMapConvention {
// The fixed underlying type lets a variable hold -1 although no name stands for it, so a switch
// needs a default branch.
enum Type : int32_t { PositiveY, NegativeY };
}
namespace ParameterFloat3 {
// As unknown is -1, the real parameters count from 0: diffuse is 0 and coatingFresnelCoefficient
// is 6.
enum Type : int32_t {
    unknown = -1,
    diffuse,
    fresnelCoefficient,
    emissive,
    edgeColor,
    flakesColor,
    pearlFlakesColor,
    coatingFresnelCoefficient
};
}
namespace ParameterFloat {
// Runs from roughness at 0 to coatingScale at 19.
enum Type : int32_t {
    unknown = -1,
    roughness,
    glossiness,
    anisotropy,
    anisotropyAngle,
    bumpScale,
    transparency,
    opacity,
    edgeColorBias,
    displacement,
    flakesWeight,
    flakesStrength,
    flakesScale,
    flakesBump,
    flakesRoughness,
    flakesDensity,
    pearlFlakesBump,
    pearlFlakesDensity,
    coatingGlossiness,
    coatingBump,
    coatingScale
};
}
namespace ParameterMap {
enum Type : int32_t { unknown = -1, normalMap, heightMap, coatingNormalMap, occlusionMap };
}

// How a texture is read.
struct SamplingDesc {
    Filter::Type MinFilter = Filter::eLinear;
    Filter::Type MagFilter = Filter::eLinear;
    Filter::Type MipFilter = Filter::eLinear;
    Wrapping::Mode TexCoordUWrap = Wrapping::eRepeat;
    Wrapping::Mode TexCoordVWrap = Wrapping::eRepeat;
    KelRurColorf BorderColor{0.0f, 0.0f, 0.0f, 1.0f};

    // Compares member by member, so border colours count even when no wrap mode uses them.
    bool operator==(const SamplingDesc&) const = default;
};

}  // namespace VPM
