/*
 * Fills images and scales or converts them, by nearest texel, linear mixing or the mean of the
 * texels covered. The copies work by target rows: they read the source rows needed, as bytes where
 * that is enough and otherwise as numbers through vTexelCodec, and write the result. Fill,
 * CopyNearest and CopyMean can divide the rows with vParallel; CopyLinear goes through them in
 * order, as its ScaledRows remembers rows from one to the next. CopyMean tries HalveImages first
 * and weighs texels by Shares when that declines.
 */
#include <Anvil/vParallel.h>
#include <Anvil/vTexelImage.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace {

// The two neighbours that a position between texels falls on.
struct Taps {
    // Where texel `index` of `count` lies among `sourceCount` texels that cover the same length.
    Taps(uint32_t index, uint32_t count, uint32_t sourceCount) {
        // Centres are matched, not corners. Enlarging 2 texels to 4, index 1 gives 1.5 * 2 / 4 -
        // 0.5 = 0.25: texels 0 and 1, the second with weight 0.25. Index 0 gives -0.25, which is
        // limited to 0, so edges repeat the outermost texel. There must be at least one source
        // texel.
        const double position = (index + 0.5) * sourceCount / count - 0.5;
        const double limited = std::clamp(position, 0.0, sourceCount - 1.0);
        m_First = static_cast<uint32_t>(limited);
        m_Second = std::min(m_First + 1, sourceCount - 1);
        m_Weight = limited - m_First;
    }

    uint32_t m_First;
    uint32_t m_Second;
    double m_Weight;  // of the second
};

void Mix(vTexel& target, const vTexel& other, double weight) {
    // Not just quicker: an infinite value in the other texel times 0 would make a NaN.
    if (weight == 0.0) {
        return;
    }
    for (size_t c = 0; c < target.size(); ++c) {
        // In this form equal texels stay exactly what they are, infinite ones included.
        target[c] = target[c] == other[c] ? target[c] : target[c] * (1.0 - weight) + other[c] * weight;
    }
}

// Source rows as numbers, scaled to the width of the target. Keeps the last two, which the next row mostly
// needs again.
class ScaledRows {
public:
    // Source and zone are kept as references and must outlive this object.
    ScaledRows(const vTexelImage& source, const vTexelZone& from, uint32_t width)
        : m_Source(source), m_From(from), m_Texels(from.m_Width) {
        for (uint32_t x = 0; x < width; ++x) {
            m_Taps.emplace_back(x, width, from.m_Width);
        }
    }

    const std::vector<vTexel>& Get(uint32_t y) {
        // Rows y and y + 1 differ in parity and so use different slots: fetching the second leaves
        // the first in place. A returned row holds until another of the same parity is asked for.
        Row& row = m_Rows[y % m_Rows.size()];
        // m_Y starts at 0, so the empty test is what makes row 0 load the first time.
        if (row.m_Texels.empty() || row.m_Y != y) {
            row.m_Y = y;
            _Scale(y, row.m_Texels);
        }
        return row.m_Texels;
    }

private:
    struct Row {
        uint32_t m_Y = 0;
        std::vector<vTexel> m_Texels;
    };

    void _Scale(uint32_t y, std::vector<vTexel>& scaled) {
        vTexelCodec::Decode(m_Source.m_Format, m_Source.GetTexel(m_From.m_X, m_From.m_Y + y), m_From.m_Width,
                            m_Texels.data());
        scaled.resize(m_Taps.size());
        for (size_t x = 0; x < m_Taps.size(); ++x) {
            scaled[x] = m_Texels[m_Taps[x].m_First];
            Mix(scaled[x], m_Texels[m_Taps[x].m_Second], m_Taps[x].m_Weight);
        }
    }

    const vTexelImage& m_Source;
    const vTexelZone& m_From;
    std::vector<Taps> m_Taps;
    std::vector<vTexel> m_Texels;
    std::array<Row, 2> m_Rows;
};

// What an element of a level covers of the next larger one's: one, two, or a part of three where these are
// odd in number.
struct Shares {
    // Measured in units where a source element is count long and a target element sourceCount, so
    // the borders are whole numbers. From 5 to 2, element 0 covers 0 to 5 and gives sources 0, 1
    // and 2 the weights 0.4, 0.4 and 0.2; element 1 starts inside source 2 and has 0.2, 0.4 and
    // 0.4. The weights add up to 1.
    Shares(uint64_t index, uint64_t count, uint64_t sourceCount) : m_First(index * sourceCount / count) {
        const uint64_t begin = index * sourceCount;
        const uint64_t end = begin + sourceCount;
        for (uint64_t place = m_First * count; place < end; place += count) {
            const uint64_t length = std::min(place + count, end) - std::max(place, begin);
            m_Weights[m_Count++] = static_cast<double>(length) / static_cast<double>(sourceCount);
        }
    }

    uint64_t m_First;
    uint32_t m_Count = 0;
    // Three are enough while sourceCount is at most 2 * count + 1, so callers must keep to that
    // ratio.
    std::array<double, 3> m_Weights = {};
};

// sums needs a texel for each column and keeps what it holds, so that calls for several rows add
// up; the caller zeroes it first.
void AddMean(const std::vector<vTexel>& row, const std::vector<Shares>& columns, double weight,
             std::vector<vTexel>& sums) {
    for (size_t x = 0; x < columns.size(); ++x) {
        const vTexel* const covered = &row[columns[x].m_First];
        vTexel mean = {};
        for (uint32_t i = 0; i < columns[x].m_Count; ++i) {
            for (size_t c = 0; c < mean.size(); ++c) {
                mean[c] += columns[x].m_Weights[i] * covered[i][c];
            }
        }
        for (size_t c = 0; c < mean.size(); ++c) {
            sums[x][c] += weight * mean[c];
        }
    }
}

// From two rows that lie one above the other
template <uint32_t components>
void HalveBytes(const uint8_t* row, const uint8_t* next, uint32_t width, uint8_t* halved) {
    for (uint32_t x = 0; x < width; ++x) {
        for (uint32_t c = 0; c < components; ++c) {
            // The 2 in the sum below rounds to the nearest: 1, 1, 2 and 2 give (6 + 2) / 4 = 2.
            const uint32_t left = 2 * x * components + c;
            const uint32_t right = left + components;
            halved[x * components + c] =
                static_cast<uint8_t>((row[left] + row[right] + next[left] + next[right] + 2) / 4);
        }
    }
}

// Most pictures have bytes and even sides: there the mean needs no numbers in between.
bool HalveImages(std::span<const vTexelImage> source, std::span<const vTexelImage> target) {
    static constexpr std::array kHalve = {HalveBytes<1>, HalveBytes<2>, HalveBytes<3>, HalveBytes<4>};
    const vTexelImage& from = source[0];
    const vTexelImage& to = target[0];
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(from.m_Format);
    // Takes one byte per component, sides exactly halved and as many images as before; an odd
    // side, a side of 1 or a volume that loses slices goes the general way in CopyMean.
    if (format.m_Encoding != vTextureFormat::Encoding::UNorm || format.m_Bytes != format.m_Components ||
        source.size() != target.size() || from.m_Width != to.m_Width * 2 ||
        from.m_Height != to.m_Height * 2) {
        return false;
    }
    const auto halve = kHalve[format.m_Components - 1];
    const auto rowCount = static_cast<uint32_t>(to.m_Height * target.size());
    vParallel::RunRows(from.m_Width, rowCount, [&](uint32_t first, uint32_t end) {
        for (uint32_t row = first; row < end; ++row) {
            const vTexelImage& image = source[row / to.m_Height];
            const uint32_t y = row % to.m_Height;
            halve(image.GetTexel(0, 2 * y), image.GetTexel(0, 2 * y + 1), to.m_Width,
                  target[row / to.m_Height].GetTexel(0, y));
        }
    });
    return true;
}

// Of the target zone, from the nearest texels.
void CopyRows(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
              const vTexelZone& to, uint32_t first, uint32_t end) {
    const uint32_t size = vTextureFormat::GetInfo(source.m_Format).m_Bytes;
    const bool isSameFormat = source.m_Format == target.m_Format;
    const bool isScaled = from.m_Width != to.m_Width;
    // Buffers are made here, not shared, as calls may run at the same time; one that isn't needed
    // stays empty.
    std::vector<uint8_t> gathered(isScaled ? uint64_t{to.m_Width} * size : 0);
    std::vector<vTexel> texels(isSameFormat ? 0 : to.m_Width);
    for (uint32_t y = first; y < end; ++y) {
        const uint8_t* row =
            source.GetTexel(from.m_X, from.m_Y + vTexelImages::FindNearest(y, to.m_Height, from.m_Height));
        if (isScaled) {
            for (uint32_t x = 0; x < to.m_Width; ++x) {
                std::memcpy(gathered.data() + uint64_t{x} * size,
                            row + uint64_t{vTexelImages::FindNearest(x, to.m_Width, from.m_Width)} * size,
                            size);
            }
            row = gathered.data();
        }
        uint8_t* written = target.GetTexel(to.m_X, to.m_Y + y);
        if (isSameFormat) {
            // Source and target row may overlap when both zones lie in one image, which memcpy
            // doesn't allow.
            std::memmove(written, row, uint64_t{to.m_Width} * size);
        } else {
            vTexelCodec::Decode(source.m_Format, row, to.m_Width, texels.data());
            vTexelCodec::Encode(target.m_Format, texels.data(), to.m_Width, written);
        }
    }
}

}  // namespace

void vTexelImages::Fill(const vTexelImage& image, const vTexel& texel) {
    // Sixteen bytes hold four components of 32 bits. The format must be one that the codec
    // supports, as Encode writes nothing for others.
    std::array<uint8_t, 16> bytes;
    vTexelCodec::Encode(image.m_Format, &texel, 1, bytes.data());
    const uint64_t size = vTextureFormat::GetInfo(image.m_Format).m_Bytes;
    vParallel::RunRows(image.m_Width, image.m_Height, [&](uint32_t first, uint32_t end) {
        // Treats the rows as one run of bytes, so they must lie without gaps.
        uint8_t* const start = image.GetTexel(0, first);
        const uint64_t total = uint64_t{image.m_Width} * (end - first) * size;
        std::memcpy(start, bytes.data(), size);
        // What is filled so far is copied behind itself, so that few large copies do it.
        for (uint64_t filled = size; filled < total;) {
            const uint64_t step = std::min(filled, total - filled);
            // The step is never longer than what is filled, so the two parts don't overlap. For 40
            // bytes of 4-byte texels the steps after the first texel are 4, 8, 16 and 8.
            std::memcpy(start + filled, start, step);
            filled += step;
        }
    });
}

void vTexelImages::CopyNearest(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                               const vTexelZone& to) {
    const auto copy = [&](uint32_t first, uint32_t end) { CopyRows(source, from, target, to, first, end); };
    if (source.m_Texels == target.m_Texels) {
        copy(0, to.m_Height);  // zones may overlap
    } else {
        vParallel::RunRows(to.m_Width, to.m_Height, copy);
    }
}

void vTexelImages::CopyLinear(const vTexelImage& source, const vTexelZone& from, const vTexelImage& target,
                              const vTexelZone& to) {
    ScaledRows rows(source, from, to.m_Width);
    std::vector<vTexel> texels;
    for (uint32_t y = 0; y < to.m_Height; ++y) {
        const Taps taps(y, to.m_Height, from.m_Height);
        // A copy, because mixing changes it and the kept row may serve the next target row as
        // well.
        texels = rows.Get(taps.m_First);
        if (taps.m_Weight > 0.0) {
            const std::vector<vTexel>& next = rows.Get(taps.m_Second);
            for (size_t x = 0; x < texels.size(); ++x) {
                Mix(texels[x], next[x], taps.m_Weight);
            }
        }
        vTexelCodec::Encode(target.m_Format, texels.data(), texels.size(),
                            target.GetTexel(to.m_X, to.m_Y + y));
    }
}

void vTexelImages::CopyMean(std::span<const vTexelImage> source, std::span<const vTexelImage> target) {
    if (HalveImages(source, target)) {
        return;
    }
    const vTexelImage& from = source[0];
    const vTexelImage& to = target[0];
    std::vector<Shares> columns;
    for (uint32_t x = 0; x < to.m_Width; ++x) {
        columns.emplace_back(x, to.m_Width, from.m_Width);
    }
    // The rows of all images at once: one slice of a volume is too little for the threads.
    const auto rowCount = static_cast<uint32_t>(to.m_Height * target.size());
    vParallel::RunRows(from.m_Width, rowCount, [&](uint32_t first, uint32_t end) {
        std::vector<vTexel> texels(from.m_Width);
        std::vector<vTexel> sums;
        for (uint32_t row = first; row < end; ++row) {
            const Shares images(row / to.m_Height, target.size(), source.size());
            const Shares rows(row % to.m_Height, to.m_Height, from.m_Height);
            sums.assign(to.m_Width, vTexel{});
            for (uint32_t i = 0; i < images.m_Count; ++i) {
                for (uint32_t j = 0; j < rows.m_Count; ++j) {
                    const auto y = static_cast<uint32_t>(rows.m_First + j);
                    vTexelCodec::Decode(from.m_Format, source[images.m_First + i].GetTexel(0, y),
                                        from.m_Width, texels.data());
                    // Shares along the images, rows and columns multiply. Halving all three gives
                    // 0.5 * 0.5 * 0.5 = 0.125 for each of eight texels. Decoded colors are linear,
                    // so sRGB formats are averaged in linear light, not by their codes.
                    AddMean(texels, columns, images.m_Weights[i] * rows.m_Weights[j], sums);
                }
            }
            vTexelCodec::Encode(to.m_Format, sums.data(), to.m_Width,
                                target[row / to.m_Height].GetTexel(0, row % to.m_Height));
        }
    });
}
