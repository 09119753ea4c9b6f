/*
 * Resamples a picture to a new size, each axis on its own. GetTaps works out for one axis which
 * source pixels feed a new pixel and with what weights. Zoom blends source rows by the row weights
 * into one buffered row and then blends that row across by the column weights. The overload with a
 * factor turns it into a size and calls the other. Float and byte pictures take the same path and
 * differ in type and rounding.
 */
#include <Easel/KelPixelImage.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <type_traits>
#include <vector>

namespace {

// What one pixel of the result takes of a row or column of the source: the weights of pixels from m_First on.
struct Taps {
    int m_First = 0;
    std::vector<float> m_Weights;
};

std::vector<Taps> GetTaps(int from, int to) {
    std::vector<Taps> result(to);
    const double step = double(from) / to;
    for (int i = 0; i < to; ++i) {
        Taps& taps = result[i];
        if (to < from) {
            // Every source pixel counts by how much of it lies below the new pixel.
            const double begin = i * step;
            // The limit keeps rounding errors from reaching past the last source pixel. Shrinking
            // 3 to 2 has a step of 1.5: pixel 0 covers 0 to 1.5 with the weights 2/3 and 1/3,
            // pixel 1 covers 1.5 to 3 with 1/3 and 2/3.
            const double end = std::min(begin + step, double(from));
            taps.m_First = int(begin);
            for (int k = taps.m_First; k < end; ++k)
                taps.m_Weights.push_back(float((std::min(end, k + 1.0) - std::max(begin, double(k))) / step));
        } else {
            // Pixel centers are matched and held inside the source. From 2 to 4, pixel 1 lies at
            // 0.25 and gets 0.75 and 0.25; pixel 3 would lie at 1.25, is held at 1 and takes one
            // weight, so nothing past the end is read.
            const double center = std::clamp((i + 0.5) * step - 0.5, 0.0, from - 1.0);
            taps.m_First = int(center);
            const float second = float(center - taps.m_First);
            taps.m_Weights.push_back(1 - second);
            if (second > 0)
                taps.m_Weights.push_back(second);
        }
    }
    return result;
}

template <typename T>
void Zoom(const T* source, int width, T* target, int newWidth, int channels, const std::vector<Taps>& rows) {
    const std::vector<Taps> columns = GetTaps(width, newWidth);
    const size_t rowSize = size_t(width) * channels;
    std::vector<float> blended(rowSize);
    for (const Taps& row : rows) {
        std::ranges::fill(blended, 0.0f);
        for (size_t k = 0; k < row.m_Weights.size(); ++k) {
            const T* const values = source + (row.m_First + k) * rowSize;
            for (size_t i = 0; i < rowSize; ++i)
                blended[i] += row.m_Weights[k] * values[i];
        }
        for (const Taps& column : columns)
            for (int channel = 0; channel < channels; ++channel) {
                const float* value = &blended[size_t(column.m_First) * channels + channel];
                // Integers are rounded.
                float sum = std::is_integral_v<T> ? 0.5f : 0.0f;
                for (const float weight : column.m_Weights) {
                    sum += weight * *value;
                    value += channels;
                }
                *target++ = static_cast<T>(sum);
            }
    }
}

}  // namespace

KelPixelImage* KelPixelImage::CreateZoomedImage(int width, int height, int) const {
    if (!m_Data || !GetPixelSize())
        return nullptr;
    KelPixelImage* const zoomed = _Create(width, height, m_Format);
    if (!zoomed)
        return nullptr;
    const std::vector<Taps> rows = GetTaps(m_Height, height);
    // GetPixelSize() counts bytes, so a float picture has a quarter as many channels.
    if (const float* pixels = GetFloatPixels())
        Zoom(pixels, m_Width, zoomed->GetFloatPixels(), width, GetPixelSize() / 4, rows);
    else
        Zoom(GetPixels(), m_Width, zoomed->GetPixels(), width, GetPixelSize(), rows);
    return zoomed;
}

KelPixelImage* KelPixelImage::CreateZoomedImage(double factor, int) const {
    // At least one pixel each way: 3 pixels at 0.1 round to 0 and become 1.
    const double width = std::max(std::round(m_Width * factor), 1.0);
    const double height = std::max(std::round(m_Height * factor), 1.0);
    // Written so that a factor that is no number fails too.
    if (!(factor > 0 && std::max(width, height) <= std::numeric_limits<int>::max()))
        return nullptr;
    return CreateZoomedImage(int(width), int(height), 3);
}
