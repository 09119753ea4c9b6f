// Draws texts from a texture atlas the way a GPU would, and writes the picture: plain glyphs, glyphs over
// their outline, a small distance field drawn large, and below them the atlas itself.
#include <Easel/KelPixelImage.h>
#include <OndixBase/vTextureFont.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "Picture.h"

namespace {

using Color = std::array<float, 3>;

constexpr int kWidth = 960;
constexpr int kHeight = 760;
constexpr Color kPaper = {0.96f, 0.95f, 0.92f};
constexpr Color kInk = {0.12f, 0.14f, 0.2f};
constexpr Color kAmber = {1.0f, 0.72f, 0.15f};
constexpr Color kBlue = {0.1f, 0.45f, 0.85f};

// Holds the picture with its lowest row first, so y grows upwards in every method. Drawing goes
// through _Blend, and what is drawn later covers what was there.
class Canvas {
public:
    Canvas() : m_Image(kWidth, kHeight, RGB_8BIT) {
        // Full coverage replaces the old value entirely, so it doesn't matter what the new image
        // contains.
        for (int i = 0; i < kWidth * kHeight; ++i) {
            _Blend(i, kPaper, 1.0f);
        }
    }

    KelPixelImage& GetImage() { return m_Image; }

    // `toCoverage` makes the coverage of a pixel from the atlas's value there, both 0 to 1.
    template <class ToCoverage>
    void DrawText(vTextureFont& font, const char* text, float x, float y, float scale, const Color& color,
                  ToCoverage&& toCoverage) {
        std::vector<float> positions;
        std::vector<float> uvs;
        std::vector<uint32_t> indices;
        font.ComputeVertexAttributes(text, positions, uvs, indices);
        // A quad has 4 corners of 3 floats, in positions and uvs alike, hence the step of 12 and
        // the offsets 3 and 6. The indices aren't needed, since each quad is filled as an upright
        // rectangle.
        for (size_t quad = 0; quad < positions.size(); quad += 12) {
            // The second corner is the lower left one, the third the upper right one.
            const float* const low = &positions[quad + 3];
            const float* const high = &positions[quad + 6];
            const float* const uvLow = &uvs[quad + 3];
            const float* const uvHigh = &uvs[quad + 6];
            const float left = x + low[0] * scale;
            const float bottom = y + low[1] * scale;
            const float right = x + high[0] * scale;
            const float top = y + high[1] * scale;
            // The limits keep to the canvas, so text that reaches over an edge is cut off there. A
            // quad without width or height gets no pixels, which also keeps the divisions below
            // from having a zero divisor.
            for (int row = std::max(0, int(bottom)); row < std::min(kHeight, int(top)); ++row) {
                for (int column = std::max(0, int(left)); column < std::min(kWidth, int(right)); ++column) {
                    // Samples at the middle of the pixel: with left = 30 and right = 40, column 30
                    // lies at 0.05 of the width, not at 0.
                    const float u = std::lerp(uvLow[0], uvHigh[0], (column + 0.5f - left) / (right - left));
                    const float v = std::lerp(uvLow[1], uvHigh[1], (row + 0.5f - bottom) / (top - bottom));
                    _Blend(row * kWidth + column, color, toCoverage(_Sample(*font.GetAtlas(), u, v)));
                }
            }
        }
    }

    void DrawAtlas(const vTextureAtlas& atlas, int x, int y) {
        const int width = static_cast<int>(atlas.Width());
        const uint8_t* const texels = atlas.Texture()->GetPixels();
        // Cuts the atlas off at the upper and right edges only, so x and y must not be negative.
        for (int row = 0; row < std::min(static_cast<int>(atlas.Height()), kHeight - y); ++row) {
            for (int column = 0; column < std::min(width, kWidth - x); ++column) {
                const float value = texels[row * width + column] / 255.0f;
                _Blend((y + row) * kWidth + x + column, {value, value, value}, 1.0f);
            }
        }
    }

private:
    // Bilinear, as a sampler does it.
    static float _Sample(const vTextureAtlas& atlas, float u, float v) {
        const int width = static_cast<int>(atlas.Width());
        const int height = static_cast<int>(atlas.Height());
        // Texel centres lie at halves: in an atlas 512 wide, u = 0.5 / 512 gives x = 0, which is
        // texel 0 alone.
        const float x = u * atlas.Width() - 0.5f;
        const float y = v * atlas.Height() - 0.5f;
        // Rounds down even below zero, where a plain cast would not: x = -0.25 gives column -1 and
        // a weight of 0.75 for its right neighbour.
        const int column = static_cast<int>(std::floor(x));
        const int row = static_cast<int>(std::floor(y));
        // Clamping repeats the border texels, as neighbours may lie one step outside the atlas.
        const auto read = [&](int c, int r) {
            return atlas.Texture()
                       ->GetPixels()[std::clamp(r, 0, height - 1) * width + std::clamp(c, 0, width - 1)] /
                   255.0f;
        };
        const float right = x - static_cast<float>(column);
        return std::lerp(std::lerp(read(column, row), read(column + 1, row), right),
                         std::lerp(read(column, row + 1), read(column + 1, row + 1), right),
                         y - static_cast<float>(row));
    }

    void _Blend(int pixel, const Color& color, float coverage) {
        uint8_t* const channels = m_Image.GetPixels() + 3 * pixel;
        for (int i = 0; i < 3; ++i) {
            // Coverage has to be from 0 to 1, or the result may leave the range of a byte.
            // Rounding instead of cutting off avoids a drift to darker values.
            channels[i] = static_cast<uint8_t>(
                std::lround(std::lerp(static_cast<float>(channels[i]), color[i] * 255.0f, coverage)));
        }
    }

    KelPixelImage m_Image;
};

float ToItself(float value) {
    return value;
}

// The edge of a distance field lies at one value, and a lower one draws the text bolder.
auto MakeEdge(float value, float scale) {
    // Steps of the field per pixel of the font, spread over the pixels of the picture.
    const float softness = 16.0f / 255.0f / scale;
    // Coverage is 0.5 where the sample equals the edge. At scale 6 the softness is about 0.0105,
    // so the ramp goes from 0 to 1 within some 0.005 on either side. The values are captured by
    // copy, as they end with this call.
    return [=](float sample) { return std::clamp((sample - value) / softness + 0.5f, 0.0f, 1.0f); };
}

}  // namespace

int main(int argc, char** argv) {
    const char* const path = argc > 1 ? argv[1] : "text.png";
    // All fonts share this atlas, so drawing it once at the end shows the glyphs of each.
    const auto atlas = KelReference<vTextureAtlas>::Adopt(new vTextureAtlas(512, 256, 4));
    atlas->SetPaddingX(1);
    atlas->SetPaddingY(1);
    KelFreeTypeFace large("DejaVu Sans", 700, KelFreeTypeFace::eRegular, 0, 64);
    KelFreeTypeFace small("DejaVu Sans", 400, KelFreeTypeFace::eRegular, 0, 28);
    KelFreeTypeTextFormat fieldFormat;
    // The format takes the address of the face, which is declared earlier and so outlives it.
    fieldFormat.SetFace(&small);
    fieldFormat.m_FormatHint = KelFreeTypeTextFormat::eDistanceField2;

    vTextureFont plain(atlas.Get(), &small);
    vTextureFont fill(atlas.Get(), &large);
    vTextureFont field(atlas.Get(), fieldFormat);
    vTextureFont* const outline = fill.GetOutlineFont(4.0f);
    // The test for null comes first, so that outline isn't used without a font. The strings are
    // the ones drawn below; a change there belongs here, too.
    if (outline == nullptr || FAILED(plain.CacheString("Plain glyphs, one to one")) ||
        FAILED(fill.CacheString("Outlined")) || FAILED(outline->CacheString("Outlined")) ||
        FAILED(field.CacheString("Distance"))) {
        std::fputs("The texts can't be drawn: is a font installed?\n", stderr);
        return EXIT_FAILURE;
    }

    Canvas canvas;
    canvas.DrawText(plain, "Plain glyphs, one to one", 30, 700, 1, kInk, ToItself);
    // The outline goes first and the fill over it at the same place; the other way round, ink
    // would cover the amber.
    canvas.DrawText(*outline, "Outlined", 30, 590, 1, kInk, ToItself);
    canvas.DrawText(fill, "Outlined", 30, 590, 1, kAmber, ToItself);
    constexpr float kScale = 6.0f;
    // The lower edge of 0.4 makes a bolder dark text, of which a rim stays visible around the blue
    // one drawn over it at 0.5.
    canvas.DrawText(field, "Distance", 30, 370, kScale, kInk, MakeEdge(0.4f, kScale));
    canvas.DrawText(field, "Distance", 30, 370, kScale, kBlue, MakeEdge(0.5f, kScale));
    canvas.DrawAtlas(*atlas, 30, 30);
    if (!WritePicture(path, canvas.GetImage())) {
        std::fprintf(stderr, "Can't write %s\n", path);
        return EXIT_FAILURE;
    }
    std::printf("Wrote %s; the atlas has %.0f x %.0f texels and started %u time(s)\n", path, atlas->Width(),
                atlas->Height(), atlas->TextureID());
    return EXIT_SUCCESS;
}
