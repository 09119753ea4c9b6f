/*
 * Fills the small RGBA32F noise textures that ambient occlusion samples, and keeps each one under
 * a name so that it is built once. A request is first turned into a name from the kind, the size
 * and the layer count. Only when that name is not found are texels generated from seeded sample
 * sets and added. For horizon directions a texel holds the cosine and sine of a turn and a jitter
 * value, for rotations it holds a direction.
 */
#include "techniques/vNEAONoise.h"

#include <Arbor/KelRurGlobalLightingData.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>
#include <span>

#include "model/vNESamplingKernels.h"
#include "techniques/vNEComputedTextures.h"

namespace {

using vTexel = vNEAONoise::vTexel;

constexpr uint32_t s_Seed = 16;
// Small textures of a single layer show their pattern most, so their first texels are chosen by hand.
constexpr uint32_t s_LastSmallSize = 5;

constexpr std::array<vTexel, 4> s_FourRotations = {{{0.976169f, -0.216268f, -0.0179732f, 0},
                                                    {-0.27869f, 0.960246f, -0.0161202f, 0},
                                                    {-0.234653f, -0.163321f, 0.958261f, 0},
                                                    {-0.247553f, -0.445313f, -0.860473f, 0}}};
// By the formula of the generator these are turns of 0, 10 and 23 degrees, all inside the 45
// degrees of one sector out of eight.
constexpr std::array<vTexel, 3> s_EighthsOfACircle = {
    {{1, 0, 0.028384f, 0}, {0.984807f, 0.173648f, 0.687323f, 0}, {0.920504f, 0.390731f, 0.984566f, 0}}};

void Replace(std::vector<vTexel>& texels, std::span<const vTexel> first) {
    // The shorter length wins, so a texture of 1 by 1 takes just the first of the chosen texels.
    std::copy_n(first.begin(), std::min(first.size(), texels.size()), texels.begin());
}

}  // namespace

std::vector<vTexel> vNEAONoise::_GenerateAORandomData(uint32_t kind, uint32_t directionCount, uint32_t size,
                                                      uint32_t depth) {
    const uint32_t count = size * size * depth;
    const bool isSmall = size <= s_LastSmallSize && depth == 1;
    vNESamplingKernels kernels;
    kernels.Seed(s_Seed);
    std::vector<vTexel> texels;
    texels.reserve(count);
    if (kind == eHorizonDirections) {
        // Turns stay within one sector: 8 directions give 45 degrees, and a turn of 0.5 becomes
        // 22.5 degrees. A count of zero is taken as one to keep the division defined.
        const auto sector = static_cast<float>(ONK::vTConstants<double>::k2PI / std::max(directionCount, 1u));
        for (const auto [turn, jitter] : kernels.PoissonDisk2D(count)) {
            texels.push_back({std::cos(sector * turn), std::sin(sector * turn), jitter, 0});
        }
        if (isSmall && directionCount == 8) {
            Replace(texels, s_EighthsOfACircle);
        }
        return texels;
    }
    if (kind == eRotations) {
        for (const auto [x, y, z] : kernels.RelaxedDirections(count)) {
            texels.push_back({x, y, z, isSmall ? 0.0f : 1.0f});
        }
        if (isSmall && size == 2) {
            Replace(texels, s_FourRotations);
        }
    }
    // There are no relaxed sets of less than four directions.
    texels.resize(count, {0, 0, 1, 1});
    return texels;
}

std::string vNEAONoise::_GenerateAORandomTexture(const KelRurSSAOData& data, uint32_t sampleCount) {
    const uint32_t size = std::max(data.m_InterleaveSize, 1u);
    const uint32_t depth = std::max(sampleCount, 1u);
    std::string name;
    if (data.m_HBAO == eRotations) {
        name = "SSAORandom_";
    } else if (data.m_HBAO == eHorizonDirections) {
        name = "HBAORandom_Dir" + std::to_string(data.GetNumAOSamplingDir()) + "_";
    }
    // Four samples at size 4 with 8 directions give "HBAORandom_Dir8_4_4", a single sample gives
    // "HBAORandom_Dir8_4".
    name += std::to_string(size);
    if (depth > 1) {
        name += "_" + std::to_string(depth);
    }
    vNEComputedTextures textures(m_Frame);
    // Whatever changes the texels has to be part of the name, or a request would get the texture
    // of another one. Rotations leave out the direction count because their texels do not depend
    // on it.
    if (!textures._Find(name)) {
        const std::vector<vTexel> texels =
            _GenerateAORandomData(data.m_HBAO, data.GetNumAOSamplingDir(), size, depth);
        textures._Add(
            name,
            {vTexture::Type2D, vTextureFormat::RGBA32F, vTexture::UsageDefault, size, size, depth, 1, false},
            vDataBlob(texels.data(), texels.size() * sizeof(vTexel)));
    }
    return textures._Declare(name);
}
