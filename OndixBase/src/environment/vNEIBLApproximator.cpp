/*
 * Reduces an environment image to a fixed number of directional lights with a median cut. The
 * image is halved again and again into regions of similar luminance, and each final region becomes
 * one light at its center of luminance. A table of summed luminance, filled once on construction,
 * makes the search for a cut cheap, while the lights are computed from the pixels themselves. The
 * overloads for an ambiance and a texture lead to the one for an image, and input without usable
 * pixels yields a default result.
 */
#include <Arbor/KelReference.h>
#include <Arbor/KelRurAmbiance.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/vNEIBLApproximator.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

namespace {

using Light = vNEIBLApproxDirLightsInfo::vLightRecord;
using Color = std::array<double, 3>;

constexpr float kPi = ONK::vTConstants<float>::kPI;
constexpr float k2Pi = ONK::vTConstants<float>::k2PI;

// Part of an image. The ends lie outside.
struct Region {
    int m_FirstColumn;
    int m_EndColumn;
    int m_FirstRow;
    int m_EndRow;
    int m_Margin;  // columns or rows that each half keeps at least when it is split

    int GetWidth() const { return m_EndColumn - m_FirstColumn; }
    int GetHeight() const { return m_EndRow - m_FirstRow; }
};

// A latitude-longitude image of the sphere, whose row 0 is at the lower pole. Rows count by the cosine of
// their latitude, as the solid angles of their pixels do.
class SphereImage {
public:
    // Keeps the pointer without copying, so the pixels must outlive this object.
    SphereImage(const float* pixels, int channelCount, int width, int height)
        : m_Pixels(pixels), m_ChannelCount(channelCount), m_Width(width), m_Height(height) {
        _SumUp();
    }

    // Two parts of about the same luminance.
    std::array<Region, 2> Split(const Region& region) const;
    Light MakeLight(const Region& region) const;

private:
    void _SumUp();
    // Uses the middle of the row. With 4 rows, row 0 lies at -67.5 degrees and weighs about 0.38,
    // row 1 at -22.5 degrees and weighs about 0.92.
    double _GetWeight(int row) const { return std::cos(((row + 0.5) / m_Height - 0.5) * kPi); }
    Color _GetColor(int column, int row) const;
    static double _GetLuminance(const Color& color) {
        return 0.2125 * color[0] + 0.7154 * color[1] + 0.0721 * color[2];
    }
    // The table has one more column and row than the image. Entry (column, row) covers the pixels
    // before both, so the first column and row stay 0.
    double& _GetSum(int column, int row) { return m_Sums[size_t(row) * (m_Width + size_t{1}) + column]; }
    double _GetSum(int column, int row) const { return m_Sums[size_t(row) * (m_Width + size_t{1}) + column]; }
    // Takes the sum up to the far corner, subtracts the strips before the region and adds back the
    // corner that was subtracted twice. Four lookups suffice for a region of any size.
    double _GetLuminance(const Region& region) const {
        return _GetSum(region.m_EndColumn, region.m_EndRow) - _GetSum(region.m_FirstColumn, region.m_EndRow) -
               _GetSum(region.m_EndColumn, region.m_FirstRow) +
               _GetSum(region.m_FirstColumn, region.m_FirstRow);
    }

    const float* const m_Pixels;
    const int m_ChannelCount;
    const int m_Width;
    const int m_Height;
    // Luminance of everything before a column and a row. Floats would lose the pixels of large images.
    std::vector<double> m_Sums;
};

void SphereImage::_SumUp() {
    m_Sums.resize((m_Width + size_t{1}) * (m_Height + size_t{1}));
    for (int row = 0; row < m_Height; ++row) {
        const double weight = _GetWeight(row);
        double rowSum = 0;
        for (int column = 0; column < m_Width; ++column) {
            rowSum += weight * _GetLuminance(_GetColor(column, row));
            // The sum of this row so far plus the entry above, which already covers the earlier
            // rows.
            _GetSum(column + 1, row + 1) = _GetSum(column + 1, row) + rowSum;
        }
    }
}

Color SphereImage::_GetColor(int column, int row) const {
    const float* const pixel = m_Pixels + (size_t(row) * m_Width + column) * m_ChannelCount;
    Color color;
    for (int i = 0; i < 3; ++i) {
        // With one or two channels the first one serves as gray. A fourth channel is ignored.
        const float value = pixel[m_ChannelCount < 3 ? 0 : i];
        // One damaged pixel must not take all lights with it.
        color[i] = std::isfinite(value) ? value : 0;
    }
    return color;
}

// Cuts across the longer side, counted in pixels; a square is cut between rows. The two parts
// together cover the region without overlap.
std::array<Region, 2> SphereImage::Split(const Region& region) const {
    std::array<Region, 2> halves = {region, region};
    const bool isWide = region.GetWidth() > region.GetHeight();
    const int size = isWide ? region.GetWidth() : region.GetHeight();
    const int first = isWide ? region.m_FirstColumn : region.m_FirstRow;
    // A reference into the first half, so moving it in the search also changes the region whose
    // luminance is measured.
    int& end = isWide ? halves[0].m_EndColumn : halves[0].m_EndRow;

    const double half = _GetLuminance(region) / 2;
    int split = 0;
    // For columns of luminance 1, 1, 1 and 5 half is 4, which the fourth column reaches, so split
    // is 3. The column that reaches the half goes to the second part: 3 against 5. A region
    // without light stops at once with 0, and the margin then decides.
    for (; split < size; ++split) {
        end = first + split + 1;
        if (_GetLuminance(halves[0]) >= half) {
            break;
        }
    }
    split = split < region.m_Margin ? region.m_Margin : std::min(size - region.m_Margin, split);
    // The margins of a small region may not both fit.
    end = first + std::clamp(split, 0, size);

    (isWide ? halves[1].m_FirstColumn : halves[1].m_FirstRow) = end;
    for (Region& part : halves) {
        // Smaller regions get a smaller margin, one less with each level of cuts.
        --part.m_Margin;
    }
    return halves;
}

// The direction comes from the mean position weighted by luminance, the color from the sum over
// the pixels and the solid angle from the borders of the region.
Light SphereImage::MakeLight(const Region& region) const {
    Color sum = {};
    double columnSum = 0;
    double rowSum = 0;
    double total = 0;
    for (int row = region.m_FirstRow; row < region.m_EndRow; ++row) {
        const double weight = _GetWeight(row);
        for (int column = region.m_FirstColumn; column < region.m_EndColumn; ++column) {
            const Color color = _GetColor(column, row);
            for (size_t i = 0; i < sum.size(); ++i) {
                sum[i] += weight * color[i];
            }
            const double luminance = weight * _GetLuminance(color);
            columnSum += column * luminance;
            rowSum += row * luminance;
            total += luminance;
        }
    }
    // A dark region has its light in the middle.
    const bool isDark = !(total > 0);
    const double column = isDark ? (region.m_FirstColumn + region.m_EndColumn - 1) / 2.0 : columnSum / total;
    const double row = isDark ? (region.m_FirstRow + region.m_EndRow - 1) / 2.0 : rowSum / total;

    // The middle of the image has longitude 0 and polar angle pi / 2, which gives the direction
    // (0, 1, 0). A quarter of the width from the left gives -1 in x, and row 0 points down along
    // z.
    const auto longitude = static_cast<float>(0.5 - column / m_Width) * k2Pi;
    const auto polar = static_cast<float>(1 - row / m_Height) * kPi;
    const float rowAngle = kPi / static_cast<float>(m_Height);
    const float columnAngle = k2Pi / static_cast<float>(m_Width);

    Light light;
    light.m_Direction[0] = -std::sin(polar) * std::sin(longitude);
    light.m_Direction[1] = std::sin(polar) * std::cos(longitude);
    light.m_Direction[2] = std::cos(polar);
    // Difference of the cosines at the row borders times the width as an angle. The whole image
    // gives 2 * 2 pi, the full sphere.
    light.m_SolidAngle = (std::cos(static_cast<float>(region.m_FirstRow) * rowAngle) -
                          std::cos(static_cast<float>(region.m_EndRow) * rowAngle)) *
                         static_cast<float>(region.GetWidth()) * columnAngle;
    for (size_t i = 0; i < sum.size(); ++i) {
        // The weight of the row is already in the sum, so these two angles complete the solid
        // angle of a pixel. The color is a sum over the region, not a mean: an image of plain 1
        // adds up to about 4 pi over its lights.
        light.m_Color[i] = static_cast<float>(sum[i] * rowAngle * columnAngle);
    }
    return light;
}

}  // namespace

vNEIBLApproxDirLightsInfo vNEIBLApproximator::Approximate(const KelPixelImage* image) {
    vNEIBLApproxDirLightsInfo result;
    const float* const pixels = image != nullptr ? image->GetFloatPixels() : nullptr;
    if (pixels == nullptr) {
        return result;
    }
    int width = 0;
    int height = 0;
    image->GetSize(width, height);
    const int channelCount = image->GetPixelSize() / static_cast<int>(sizeof(float));
    const SphereImage sphere(pixels, channelCount, width, height);

    std::vector<Region> regions = {{0, width, 0, height, 5}};
    // Each pass doubles the regions, so the number of lights must be a power of two: the transform
    // below writes one record per region. Halves stay side by side, which gives lights of
    // neighboring regions nearby indices.
    while (regions.size() < std::size(result.m_Lights)) {
        std::vector<Region> halves;
        for (const Region& region : regions) {
            const std::array<Region, 2> parts = sphere.Split(region);
            halves.insert(halves.end(), parts.begin(), parts.end());
        }
        regions = std::move(halves);
    }
    std::ranges::transform(regions, result.m_Lights,
                           [&](const Region& region) { return sphere.MakeLight(region); });
    return result;
}

vNEIBLApproxDirLightsInfo vNEIBLApproximator::Approximate(const IRurTexturePtr& texture) {
    if (!texture) {
        return {};
    }
    // The adopted reference is a temporary that lasts until the call returns, so the pixels stay
    // valid while they are read.
    return Approximate(KelReference<KelPixelImage>::Adopt(IRurTextureExporter::Export(texture)).Get());
}

vNEIBLApproxDirLightsInfo vNEIBLApproximator::Approximate(const KelRurAmbiance& ambiance) {
    constexpr uint32_t kImage = 2;
    // Other kinds of environment light give a default result without loading a texture.
    if (ambiance.GetEnvironmentLightType() != kImage) {
        return {};
    }
    return Approximate(ambiance.GetEnvironmentLight().LoadIRurTexture());
}
