/*
 * Samples textures on the CPU with the wrapping, filtering and choice of levels that a sampler
 * describes. The constructor gathers decoders, level pointers and the swizzle in one shared
 * Source, and the sampling methods afterwards only read it. A single sample goes from the place to
 * a level, then to a slice or image, then to rows and texels, mixing two neighbours at each step
 * where a weight asks for it. Groups first try faster paths that decode whole rows or use the byte
 * sampler; these report false where they don't apply, and the group is then sampled one by one.
 * All paths must agree on the steps of 1/256 texel that Taps defines.
 */
#include <Anvil/vByteSampler.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vTexelBlocks.h>
#include <Anvil/vTexelFloats.h>
#include <Anvil/vTextureSampler.h>
#include <Bedrock/KelWideLoop.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

namespace {

using Float4 = vTextureSampler::Float4;
using Place = vTextureSampler::Place;

constexpr uint32_t kFaces = 6;
// Wrap gives no other negative value, so a test for equality is enough to find the border.
constexpr int64_t kOutside = -1;

// The pointers lead into the caller's arrays, so index 0 of a result is element `first` there.
std::array<float*, 4> GetPointers(vTextureSampler::Colors& colors, uint32_t first = 0) {
    return {&colors[0][first], &colors[1][first], &colors[2][first], &colors[3][first]};
}

Float4 Mix(const Float4& a, const Float4& b, float weight) {
    Float4 mixed;
    for (size_t c = 0; c < mixed.size(); ++c) {
        mixed[c] = a[c] + (b[c] - a[c]) * weight;
    }
    return mixed;
}

// Which texel of `count` stands at `index`; kOutside: the border.
int64_t Wrap(int64_t index, int64_t count, vWrapMode::Type mode) {
    if (index >= 0 && index < count) {
        return index;
    }
    // With 4 texels, index -1 becomes 3 for Repeat and 0 for Mirror, and index 4 becomes 0 and 3.
    // The remainder of a negative number is negative in C++, hence the count that is added before
    // the second remainder.
    switch (mode) {
        case vWrapMode::Repeat:
            return (index % count + count) % count;
        case vWrapMode::Mirror: {
            const int64_t place = (index % (2 * count) + 2 * count) % (2 * count);
            return place < count ? place : 2 * count - 1 - place;
        }
        case vWrapMode::MirrorOnce:
            // Mirrors around the first edge only: with 4 texels -1 becomes 0 and -3 becomes 2,
            // while -9 and 9 both end at 3.
            return std::min(index < 0 ? -1 - index : index, count - 1);
        case vWrapMode::ClampToBorder:
            return kOutside;
        default:
            return std::clamp<int64_t>(index, 0, count - 1);
    }
}

// The two texels, or slices, that a coordinate falls between. The nearest one alone: both are the same.
struct Taps {
    static constexpr float kFarthest = 1e9f;  // beyond it, and for a NaN, there are no places between texels

    Taps(float coordinate, uint32_t count, vWrapMode::Type mode, vFilter::Type filter) {
        const float position = coordinate * static_cast<float>(count);
        // Keeps the cast to an integer below in range: 1e9 texels times 256 steps fit into 64
        // bits. The comparison is false for a NaN, which therefore reads from position 0.
        const float limited = std::fabs(position) < kFarthest ? position : 0.0f;
        // Weights have eight bits, as on GPUs: a copy texel by texel is exact then, and reads each one once.
        const float place = limited * 256 - (filter == vFilter::Linear ? 127.5f : 0.0f);
        auto steps = static_cast<int64_t>(place);
        // The cast cuts towards zero, which is up for negative places: -0.5 gives 0 and has to
        // become -1. Then the shift yields texel -1 and the mask a weight of 255, as the steps
        // before the first texel need.
        steps -= static_cast<float>(steps) > place;  // down, without a call
        m_First = Wrap(steps >> 8, count, mode);
        m_Second = m_First;
        // For a linear filter the centre of texel 2 is position 2.5: 640 - 127.5 = 512.5, so step
        // 512, texel 2 with weight 0. Position 3.0 gives step 640, texel 2 with weight 128/256,
        // half of each neighbour. Each of the two is wrapped on its own, so one may be the border
        // and the other not.
        if (filter == vFilter::Linear && (steps & 255) != 0) {
            m_Second = Wrap((steps >> 8) + 1, count, mode);
            m_Weight = static_cast<float>(steps & 255) / 256;
        }
    }

    int64_t m_First;
    int64_t m_Second;
    // The share of m_Second, always below 1. At 0 the second texel need not be read.
    float m_Weight = 0;
};

// The face of a cube that a direction points at, and the place on it. Towards a given face, a neighbour's
// direction gives the place on the same plane.
struct FacePlace {
    // Faces count +x, -x, +y, -y, +z, -z, the order in which the images of a cube lie in its
    // layers. Where two axes are equally long, x goes before y and y before z, so each direction
    // has exactly one face.
    static uint32_t FindFace(const Place& direction) {
        const float x = std::fabs(direction.m_U);
        const float y = std::fabs(direction.m_V);
        const float z = std::fabs(direction.m_W);
        if (x >= y && x >= z) {
            return direction.m_U < 0;
        }
        return y >= z ? 2 + (direction.m_V < 0) : 4 + (direction.m_W < 0);
    }

    // Divides by the part of the direction that points at the face and moves -1..1 to 0..1.
    // Direction (2, 1, 0) on face 0 has u = 0, v = -1 and depth 2, so the place is (0.5, 0.25).
    FacePlace(const Place& d, uint32_t face) {
        const float values[kFaces][3] = {{-d.m_W, -d.m_V, d.m_U}, {d.m_W, -d.m_V, -d.m_U},
                                         {d.m_U, d.m_W, d.m_V},   {d.m_U, -d.m_W, -d.m_V},
                                         {d.m_U, -d.m_V, d.m_W},  {-d.m_U, -d.m_V, -d.m_W}};
        const auto& [u, v, depth] = values[face];
        // A direction that lies beside or behind the plane never meets it. It gets the centre of
        // the face instead of a division by zero or a mirrored place.
        const float scale = depth > 0 ? 0.5f / depth : 0.0f;
        m_U = u * scale + 0.5f;
        m_V = v * scale + 0.5f;
    }

    float m_U;
    float m_V;
};

}  // namespace

// What a sampler knows of its texture. It isn't changed once the constructor has handed it over,
// so copies of a sampler share it and threads read it without a lock. It has at least one level.
struct vTextureSampler::Source {
    using Level = vByteSampler::Level;

    // A place on the images of a level. `m_Layer` counts images, but not in a volume.
    struct ImagePlace {
        float m_U;
        float m_V;
        float m_W;
        uint64_t m_Layer;
    };

    // Turns a direction into a face and a place on it; cube 2 and face 3 make image 15. A layer
    // past the end becomes the last image.
    ImagePlace GetImagePlace(const Place& place) const {
        const uint64_t last = m_Levels[0].m_Layers - 1;
        if (m_Type == vTexture::TypeCube) {
            const uint32_t face = FacePlace::FindFace(place);
            const FacePlace onFace(place, face);
            return {onFace.m_U, onFace.m_V, 0, std::min(uint64_t{place.m_Layer} * kFaces + face, last)};
        }
        return {place.m_U, place.m_V, place.m_W, std::min<uint64_t>(place.m_Layer, last)};
    }

    // How many texels of the first level lie between two places, as a power of two.
    float GetLevel(const Place& place, const Place& right, const Place& next) const {
        const Level& level = m_Levels[0];
        const auto width = static_cast<float>(level.m_Width);
        const auto height = static_cast<float>(level.m_Height);
        const auto depth = m_Type == vTexture::Type3D ? static_cast<float>(level.m_Layers) : 0.0f;
        // All three places are projected onto the face of the first one. Across an edge of the
        // cube the distance would otherwise be taken between coordinates of different faces.
        const uint32_t face = FacePlace::FindFace(place);
        const auto getSquare = [&](const Place& to) {
            float u = to.m_U - place.m_U;
            float v = to.m_V - place.m_V;
            if (m_Type == vTexture::TypeCube) {
                const FacePlace start(place, face);
                const FacePlace end(to, face);
                u = end.m_U - start.m_U;
                v = end.m_V - start.m_V;
            }
            const float w = (to.m_W - place.m_W) * depth;
            return u * width * u * width + v * height * v * height + w * w;
        };
        // The longer of the two distances decides. Half the logarithm of the square saves the
        // root: 8 texels give 64, and 0.5 * 6 is level 3. Without any distance, or with a NaN, the
        // level is so low that the sampler's limits decide.
        const float square = std::max(getSquare(right), getSquare(next));
        return square > 0 ? 0.5f * std::log2(square) : -1000.0f;
    }

    // Needs x, y and layer to be inside of the level. Exactly one way of decoding applies, by
    // texel or by block.
    Float4 Decode(const Level& level, uint32_t x, uint32_t y, uint64_t layer) const {
        const uint8_t* const image = level.m_Texels + layer * level.m_ImageSize;
        if (m_Decode != nullptr) {
            return m_Decode(image + (uint64_t{y} * level.m_Width + x) * m_TexelSize);
        }
        constexpr uint32_t side = vTexelBlocks::kSide;
        // Rounded up, as a block that the right edge cuts still takes its full place in the row.
        // The block is found by dividing x and y by its side, and the remainders name the texel in
        // it.
        const uint64_t columns = (uint64_t{level.m_Width} + side - 1) / side;
        return m_DecodeBlock(image + (y / side * columns + x / side) * m_TexelSize, x % side, y % side);
    }

    Float4 Load(const Level& level, int64_t x, int64_t y, uint64_t layer, const Float4& border) const {
        // The border colour is returned as the sampler has it; the texture's swizzle applies to
        // texels only.
        if (x == kOutside || y == kOutside) {
            return border;
        }
        const Float4 color = Decode(level, static_cast<uint32_t>(x), static_cast<uint32_t>(y), layer);
        if (!m_IsSwizzled) {
            return color;
        }
        // The mask keeps each index within the four channels.
        return {color[m_Swizzle[0] & 3], color[m_Swizzle[1] & 3], color[m_Swizzle[2] & 3],
                color[m_Swizzle[3] & 3]};
    }

    // Reads one, two or four texels, as the weights ask. A cube's face is clamped to its edge
    // whatever the sampler says, so filtering doesn't reach over to the neighbouring face.
    Float4 SampleImage(const Level& level, const ImagePlace& place, uint64_t layer, vFilter::Type filter,
                       const vSampler::Desc& sampler) const {
        const bool isCube = m_Type == vTexture::TypeCube;
        const Taps x(place.m_U, level.m_Width, isCube ? vWrapMode::ClampToEdge : sampler.WrapU, filter);
        const Taps y(place.m_V, level.m_Height, isCube ? vWrapMode::ClampToEdge : sampler.WrapV, filter);
        const auto sampleRow = [&](int64_t row) {
            const Float4 first = Load(level, x.m_First, row, layer, sampler.BorderColor);
            return x.m_Weight > 0
                       ? Mix(first, Load(level, x.m_Second, row, layer, sampler.BorderColor), x.m_Weight)
                       : first;
        };
        const Float4 first = sampleRow(y.m_First);
        return y.m_Weight > 0 ? Mix(first, sampleRow(y.m_Second), y.m_Weight) : first;
    }

    // In a volume m_Layers is the number of slices, and W is filtered between two of them just as
    // U and V are within each: up to eight texels are read. For other types the image was already
    // chosen by GetImagePlace.
    Float4 SampleLevel(uint32_t index, const ImagePlace& place, vFilter::Type filter,
                       const vSampler::Desc& sampler) const {
        const Level& level = m_Levels[index];
        if (m_Type != vTexture::Type3D) {
            return SampleImage(level, place, place.m_Layer, filter, sampler);
        }
        const Taps z(place.m_W, static_cast<uint32_t>(level.m_Layers), sampler.WrapW, filter);
        const auto sampleSlice = [&](int64_t slice) {
            return slice == kOutside
                       ? sampler.BorderColor
                       : SampleImage(level, place, static_cast<uint64_t>(slice), filter, sampler);
        };
        const Float4 first = sampleSlice(z.m_First);
        return z.m_Weight > 0 ? Mix(first, sampleSlice(z.m_Second), z.m_Weight) : first;
    }

    std::shared_ptr<const vGraphicsTexture> m_Texture;  // keeps the texels
    vTexelFloats::Decode m_Decode = nullptr;            // or the other one
    // Decodes texels that lie side by side. Null where the format has no such decoder; the paths
    // for rows are then left out.
    vTexelFloats::DecodeRow m_DecodeRow = nullptr;
    vTexelFloats::DecodeChannels m_DecodeChannels = nullptr;
    vTexelBlocks::Decode m_DecodeBlock = nullptr;
    vTexture::Type m_Type = vTexture::Type2D;
    vTexture::Swizzle m_Swizzle = vTexture::kIdentitySwizzle;
    bool m_IsSwizzled = false;
    uint32_t m_TexelSize = 0;  // or of a block
    // Index 0 is the first level of the part, not of the texture, and the pointers start at the
    // part's first layer. They lead into m_Texture's memory.
    std::vector<Level> m_Levels;
    std::optional<vByteSampler> m_Bytes;  // for groups, where the texture is a usual one
};

vTextureSampler::vTextureSampler(const vTexturePart& part, const vSampler::Desc& sampler, bool isTarget)
    : m_Sampler(sampler) {
    std::shared_ptr<vGraphicsTexture> texture = GetHandleTable<vGraphicsTexture>().Find(part.m_Texture);
    if (texture != nullptr && isTarget) {
        // Holds the original until the lock is released, as `texture` then names the copy and the
        // mutex belongs to the original. The copy is made under the lock, and the draws' own
        // writes don't reach it.
        const std::shared_ptr<vGraphicsTexture> target = std::move(texture);
        const std::lock_guard lock(target->m_Mutex);
        texture = target->Copy();
    }
    if (texture == nullptr) {
        return;
    }
    const vTexture::ResourceDesc& desc = texture->GetDesc();
    auto source = std::make_shared<Source>();
    source->m_Texture = texture;
    source->m_Decode = vTexelFloats::GetDecode(desc.m_Format);
    source->m_DecodeRow = vTexelFloats::GetDecodeRow(desc.m_Format);
    source->m_DecodeChannels = vTexelFloats::GetDecodeChannels(desc.m_Format);
    source->m_DecodeBlock = vTexelBlocks::GetDecode(desc.m_Format);
    // Leaves m_Source empty, which the sampling methods treat like a missing texture.
    if (source->m_Decode == nullptr && source->m_DecodeBlock == nullptr) {
        return;
    }
    // A volume's slices aren't layers.
    const bool isVolume = desc.m_Type == vTexture::Type3D;
    const uint64_t firstLayer = isVolume ? 0 : part.m_FirstLayer;
    const uint64_t layerCount = isVolume ? vTexturePart::kAll : part.m_LayerCount;
    // Fewer than six layers can't be sampled by direction, so such a part of a cube is read as
    // plain 2D images.
    const bool isFace = desc.m_Type == vTexture::TypeCube && layerCount < kFaces;
    source->m_Type = isFace ? vTexture::Type2D : desc.m_Type;
    source->m_Swizzle = desc.m_Swizzle;
    if (source->m_Swizzle == vTexture::kRedOnlySwizzle) {
        source->m_Swizzle[3] = 3;  // a grey picture has no alpha
    }
    source->m_IsSwizzled = desc.m_Swizzle != vTexture::kIdentitySwizzle;
    source->m_TexelSize = vTextureFormat::GetInfo(desc.m_Format).m_Bytes;
    // Added in 64 bits, since the count may be kAll: from level 2 on, a 32-bit sum would wrap
    // around to 1 and leave no levels.
    const uint64_t end =
        std::min<uint64_t>(uint64_t{part.m_FirstLevel} + part.m_LevelCount, vTexture::GetLevelCount(desc));
    for (uint32_t i = part.m_FirstLevel; i < end; ++i) {
        const vTexture::LevelExtent extent = vTexture::GetLevelExtent(desc, i);
        // Also keeps the subtraction below from wrapping around when the part begins past the last
        // layer.
        if (firstLayer < extent.m_Layers) {
            source->m_Levels.push_back({texture->GetData(i, firstLayer), extent.m_Width, extent.m_Height,
                                        std::min(layerCount, extent.m_Layers - firstLayer),
                                        vTexture::GetImageSize(desc, i)});
        }
    }
    // Whoever finds m_Source set may read m_Levels[0] without asking.
    if (source->m_Levels.empty()) {
        return;
    }
    // The byte sampler works on separate images, so it has no part in volumes. For cubes it gets
    // the same clamping that SampleImage uses, or groups and single texels would differ at the
    // edges of faces.
    if (!isVolume) {
        vSampler::Desc ofImages = sampler;
        if (source->m_Type == vTexture::TypeCube) {
            ofImages.WrapU = ofImages.WrapV = vWrapMode::ClampToEdge;
        }
        source->m_Bytes = vByteSampler::Create(desc.m_Format, source->m_Swizzle, source->m_Levels, ofImages);
    }
    m_Source = std::move(source);
}

bool vTextureSampler::HasLevels() const {
    return m_Source && m_Source->m_Levels.size() > 1 && m_Sampler.MipFilter != vFilter::None;
}

uint32_t vTextureSampler::GetWidth() const {
    return m_Source ? m_Source->m_Levels[0].m_Width : 0;
}

uint32_t vTextureSampler::GetHeight() const {
    return m_Source ? m_Source->m_Levels[0].m_Height : 0;
}

Float4 vTextureSampler::Sample(const Place& place, const Place& right, const Place& next) const {
    return Sample(place, m_Source ? m_Source->GetLevel(place, right, next) : 0);
}

Float4 vTextureSampler::Sample(const Place& place, float level) const {
    if (!m_Source) {
        return {0, 0, 0, 1};
    }
    const auto last = static_cast<float>(m_Source->m_Levels.size() - 1);
    // The upper limit comes last and wins if the two contradict each other. The sign of the result
    // then tells whether the texture is made smaller or larger, and this chooses the filter even
    // where there is only one level.
    level = std::min(std::max(level + m_Sampler.LODBias, m_Sampler.MinLOD), m_Sampler.MaxLOD);
    const vFilter::Type filter = level > 0 ? m_Sampler.MinFilter : m_Sampler.MagFilter;
    // A NaN becomes 0.
    level = level > 0 && m_Sampler.MipFilter != vFilter::None ? std::min(level, last) : 0.0f;
    // Level 1.5 becomes 2. The last level is a whole number, so rounding can't go past it.
    if (m_Sampler.MipFilter == vFilter::Nearest) {
        level = std::floor(level + 0.5f);
    }
    const Source::ImagePlace on = m_Source->GetImagePlace(place);
    const auto first = static_cast<uint32_t>(level);
    // Level 2.25 takes three quarters of level 2 and one quarter of level 3. Since the level is at
    // most the last one, a weight above 0 means that the next level exists.
    const float weight = level - static_cast<float>(first);
    const Float4 color = m_Source->SampleLevel(first, on, filter, m_Sampler);
    return weight > 0 ? Mix(color, m_Source->SampleLevel(first + 1, on, filter, m_Sampler), weight) : color;
}

void vTextureSampler::SampleGroup(const Places& places, uint32_t layer, uint32_t count, Colors& to,
                                  uint32_t first) const {
    const std::array<float*, 4> colors = GetPointers(to, first);
    // The order is from the fastest path to the slowest. Rows are tried only without neighbours,
    // as they read the first level alone. A path that gives false may have written some colours
    // already; the next one sets all `count` again. Cubes don't go to the byte sampler here
    // because the places hold no third axis.
    if (m_Source && count > 0 &&
        ((places.m_RightU == nullptr && _SampleRows(places, layer, count, colors)) ||
         (m_Source->m_Bytes && m_Source->m_Type != vTexture::TypeCube &&
          m_Source->m_Bytes->SampleGroup(places, layer, count, colors)))) {
        return;
    }
    for (uint32_t i = 0; i < count; ++i) {
        // Places are read from index 0 on; `first` moves only where the colours go.
        const Place place = {places.m_U[i], places.m_V[i], 0, layer};
        const Float4 color = places.m_RightU != nullptr
                                 ? Sample(place, {places.m_RightU[i], places.m_RightV[i], 0, layer},
                                          {places.m_NextU[i], places.m_NextV[i], 0, layer})
                                 : Sample(place);
        for (size_t c = 0; c < colors.size(); ++c) {
            colors[c][i] = color[c];
        }
    }
}

void vTextureSampler::SampleCube(const std::array<const float*, 3>& directions, uint32_t count,
                                 Colors& colors) const {
    const auto& [x, y, z] = directions;
    if (m_Source && m_Source->m_Bytes && count > 0) {
        // Most groups lie on one face.
        const uint32_t face = FacePlace::FindFace({x[0], y[0], z[0]});
        vDrawProgram::Texels::Each<float> u = {};
        vDrawProgram::Texels::Each<float> v = {};
        uint32_t found = 0;
        // Projects until a direction leaves the face of the first one. Then `found` stays below
        // `count`, and the whole group is sampled singly, each direction with its own face.
        for (; found < count; ++found) {
            const Place direction = {x[found], y[found], z[found]};
            if (FacePlace::FindFace(direction) != face) {
                break;
            }
            const FacePlace place(direction, face);
            u[found] = place.m_U;
            v[found] = place.m_V;
        }
        if (found == count &&
            m_Source->m_Bytes->SampleGroup({u.data(), v.data()}, face, count, GetPointers(colors))) {
            return;
        }
    }
    for (uint32_t i = 0; i < count; ++i) {
        const Float4 color = Sample({x[i], y[i], z[i]});
        for (size_t c = 0; c < colors.size(); ++c) {
            colors[c][i] = color[c];
        }
    }
}

// Level and layer count from the start of the part, and in a volume the layer is a slice. Filters
// and wrapping play no role. Without a texture the result is all zero too, unlike that of Sample.
Float4 vTextureSampler::Load(uint32_t x, uint32_t y, uint32_t layer, uint32_t level) const {
    if (!m_Source || level >= m_Source->m_Levels.size()) {
        return {};
    }
    const Source::Level& image = m_Source->m_Levels[level];
    return x < image.m_Width && y < image.m_Height && layer < image.m_Layers
               ? m_Source->Load(image, x, y, layer, {})
               : Float4{};
}

// The texels of a 2D area lie in rows of the texture, or between two. False where they lie otherwise.
bool vTextureSampler::_SampleRows(const Places& places, uint32_t layer, uint32_t count,
                                  const std::array<float*, 4>& colors) const {
    // Only what Sample would read from level 0 with the magnifying filter may pass. A bias or
    // lower limit above 0 could ask for a smaller level or the other filter.
    if (m_Source->m_Type != vTexture::Type2D || m_Source->m_DecodeRow == nullptr ||
        std::max(m_Sampler.LODBias, m_Sampler.MinLOD) > 0) {
        return false;
    }
    const Source::Level& level = m_Source->m_Levels[0];
    // In steps of 1/256 texel, as Taps has them; -1 where another texel than the next one is beside it.
    using Steps = std::array<int32_t, kGroup>;
    // The same steps as in Taps, but only for places that need no wrapping. With 4 texels and a
    // linear filter, 0.5 gives 512 - 127.5, step 384: texel 1 with weight 128/256. When clamping,
    // places outside move to the first or last step; in other modes they become negative, and
    // _SampleRow refuses them.
    const auto findSteps = [&](const float* coordinates, uint32_t size, vWrapMode::Type mode, Steps& steps) {
        const bool isLinear = m_Sampler.MagFilter == vFilter::Linear;
        const float scale = static_cast<float>(size) * 256;
        const float offset = isLinear ? 127.5f : 0.0f;
        // The greatest step that needs no texel past the edge. With 4 texels it is 768 for a
        // linear filter, texel 3 with weight 0, and 1023 for the nearest one, still texel 3.
        const float last = isLinear ? scale - 256 : scale - 1;
        const float below = mode == vWrapMode::ClampToEdge ? 0.0f : -1.0f;
        const float above = mode == vWrapMode::ClampToEdge ? last : -1.0f;
        // For the nearest filter the weight is cut off, so that only whole texels remain. A -1
        // becomes -256 and stays negative.
        const int32_t mask = isLinear ? -1 : -256;
        KelRunWideLoop(
            [=](const float* from, int32_t* __restrict to, uint32_t end) {
                for (uint32_t i = 0; i < end; ++i) {
                    const float place = from[i] * scale - offset;
                    const float least = place >= 0 ? place : below;
                    // Taps reads places this far away from position 0, not from the last texel, so
                    // clamping them here would give another colour.
                    const float most = place < Taps::kFarthest * 256 ? above : -1.0f;
                    to[i] = static_cast<int32_t>(least <= last ? least : most) & mask;
                }
            },
            coordinates, steps.data(), count);
    };
    Steps x;
    Steps y;
    findSteps(places.m_U, level.m_Width, m_Sampler.WrapU, x);
    findSteps(places.m_V, level.m_Height, m_Sampler.WrapV, y);
    uint32_t rowCount = 1;
    // Counts runs of equal y, not different rows: a row that comes back later counts again.
    for (uint32_t i = 1; i < count; ++i) {
        rowCount += y[i] != y[i - 1];
    }
    constexpr uint32_t kLeastInRow = 4;
    // Decoding rows pays off from four texels a run on average. Of 8 texels, 2 runs pass (8 > 8 is
    // false) and 3 don't (12 > 8). A single run passes however short it is.
    if (rowCount > 1 && rowCount * kLeastInRow > count) {
        return false;
    }
    // A single run needs no search for its end. Otherwise `end` stops at the first texel with
    // another y, which begins the next run.
    for (uint32_t first = 0, end = rowCount > 1 ? 1 : count; first < count; first = end++) {
        while (end < count && y[end] == y[first]) {
            ++end;
        }
        if (!_SampleRow(&x[first], y[first], layer, end - first,
                        {colors[0] + first, colors[1] + first, colors[2] + first, colors[3] + first})) {
            return false;
        }
    }
    return true;
}

// x, y: in steps. What is between the first texel and the last one is decoded once for all of them.
bool vTextureSampler::_SampleRow(const int32_t* x, int32_t y, uint32_t layer, uint32_t count,
                                 const std::array<float*, 4>& colors) const {
    const Source::Level& level = m_Source->m_Levels[0];
    const uint64_t image = std::min<uint64_t>(layer, level.m_Layers - 1);
    const auto getTexels = [&](int32_t column, int32_t row) {
        const uint64_t texel = static_cast<uint64_t>(row) * level.m_Width + static_cast<uint64_t>(column);
        return level.m_Texels + image * level.m_ImageSize + texel * m_Source->m_TexelSize;
    };
    int32_t otherDistances = 0;
    for (uint32_t i = 0; i < count; ++i) {
        // Stays 0 only if each step is exactly one texel after the one before, as when a picture
        // is copied without scaling.
        otherDistances |= x[i] ^ (x[0] + 256 * static_cast<int32_t>(i));
    }
    // With no weights and no swizzle the texels can be decoded straight into the channels, without
    // mixing.
    if (x[0] >= 0 && y >= 0 && otherDistances == 0 && ((x[0] | y) & 255) == 0 && !m_Source->m_IsSwizzled) {
        m_Source->m_DecodeChannels(getTexels(x[0] >> 8, y >> 8), count, colors);
        return true;
    }
    const auto [least, most] = std::minmax_element(x, x + count);
    const int32_t first = *least >> 8;
    // Rounding up includes the right neighbour of the last texel if it has a weight. Steps from
    // 384 to 700 need texels 1 to 3: first is 1, and (700 + 255) >> 8 is 3.
    const auto texelCount = static_cast<size_t>(((*most + 255) >> 8) - first + 1);
    std::array<std::array<Float4, 256>, 2> rows;
    // Must come before any texel is read: negative steps mark places that these rows can't serve,
    // and a wider span than the buffer holds is left to the other paths.
    if (*least < 0 || y < 0 || texelCount > rows[0].size()) {
        return false;
    }
    m_Source->m_DecodeRow(getTexels(first, y >> 8), texelCount, rows[0].data());
    // Mixes the two rows before the columns, once for each decoded texel however many places share
    // it. A weight here means that the next row exists, since findSteps ends at the last row with
    // weight 0.
    if ((y & 255) != 0) {
        m_Source->m_DecodeRow(getTexels(first, (y >> 8) + 1), texelCount, rows[1].data());
        const float weight = static_cast<float>(y & 255) / 256;
        for (size_t i = 0; i < texelCount; ++i) {
            rows[0][i] = Mix(rows[0][i], rows[1][i], weight);
        }
    }
    // Takes four places at a time. In the last round `some` may be less; the other lanes stay zero
    // and aren't stored.
    for (uint32_t i = 0; i < count; i += 4) {
        const uint32_t some = std::min(count - i, 4u);
        std::array<vLanes::Floats, 4> mixed = {};
        for (uint32_t k = 0; k < some; ++k) {
            const int32_t weight = x[i + k] & 255;
            const Float4* const texel = &rows[0][static_cast<size_t>((x[i + k] >> 8) - first)];
            const vLanes::Floats left = vLanes::Load(texel[0].data(), 4);
            // Index 1 is used only with a weight. Otherwise the left texel is taken twice, as the
            // one after it may not have been decoded.
            const vLanes::Floats right = vLanes::Load(texel[weight != 0].data(), 4);
            mixed[k] = left + (right - left) * (static_cast<float>(weight) / 256);
        }
        // Turns four texels of four channels into four channels of four texels, so that the
        // swizzle is just a choice of which one to store.
        const std::array<vLanes::Floats, 4> channels = vLanes::Transpose(mixed);
        for (size_t c = 0; c < colors.size(); ++c) {
            vLanes::Store(channels[m_Source->m_Swizzle[c] & 3], colors[c] + i, some);
        }
    }
    return true;
}

// Needs a texture, and x + count within the width. It reads the first layer of the first level,
// with no sampler involved. The swizzle isn't part of the row decoder, so swizzled textures, like
// formats without such a decoder, go through Load texel by texel.
void vTextureSampler::LoadRow(uint32_t x, uint32_t y, size_t count, Float4* colors) const {
    const Source::Level& level = m_Source->m_Levels[0];
    if (m_Source->m_DecodeRow != nullptr && !m_Source->m_IsSwizzled) {
        m_Source->m_DecodeRow(level.m_Texels + (uint64_t{y} * level.m_Width + x) * m_Source->m_TexelSize,
                              count, colors);
        return;
    }
    for (size_t i = 0; i < count; ++i) {
        colors[i] = m_Source->Load(level, static_cast<int64_t>(x + i), y, 0, {});
    }
}
