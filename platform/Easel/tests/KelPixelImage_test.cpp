/*
 * Checks pixel images by building tiny ones from known bytes or floats, running one operation and
 * comparing what comes out byte for byte. Expected values are mostly worked out by hand; the
 * long-row conversion is instead held against the same conversion done pixel by pixel. Besides
 * results, the tests pin down who owns a block of pixels, what a failed call leaves as it was and
 * when a change is announced. Statuses are 0 for success and negative for failure, while
 * operations that make an image give null.
 */
#include <Easel/KelPixelImage.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;
using Image = std::unique_ptr<KelPixelImage, void (*)(KelPixelImage*)>;

// Images from Extract and CreateZoomedImage belong to the caller and go back through Release, not
// delete.
Image Own(KelPixelImage* image) {
    return {image, [](KelPixelImage* i) {
                if (i)
                    i->Release();
            }};
}

// Takes rows as lying without gaps, and suits byte formats alone: for float and compressed ones
// GetPixels is null.
Bytes GetPixels(const KelPixelImage& image) {
    int width, height;
    image.GetSize(width, height);
    return {image.GetPixels(), image.GetPixels() + width * height * image.GetPixelSize()};
}

// Counts what it is told.
class Watched : public KelPixelImage {
public:
    using KelPixelImage::KelPixelImage;
    // A virtual call from the base's constructor wouldn't reach this override, so the count starts
    // after construction.
    void OnPixelsChanged() override { ++m_Changes; }
    int m_Changes = 0;
};

// The kinds are b for bytes, f for floats, c for compressed and - for no pixels. A caller can thus
// tell the kind by which pointer isn't null. Compressed formats have a pixel size of 0, so their
// memory can't be reckoned from it.
TEST(KelPixelImage, EachFormatAnswersThroughItsOwnPointer) {
    const struct {
        int m_Format, m_PixelSize;
        char m_Kind;
    } cases[] = {{0, 1, 'b'},  {1, 2, 'b'},  {2, 3, 'b'},  {3, 4, 'b'}, {4, 0, '-'},   {5, 0, '-'},
                 {6, 0, 'c'},  {7, 0, 'c'},  {8, 0, 'c'},  {9, 0, 'c'}, {10, 12, 'f'}, {11, 16, 'f'},
                 {12, 3, 'b'}, {13, 4, 'b'}, {14, 4, 'f'}, {99, 0, '-'}};
    for (const auto& c : cases) {
        const KelPixelImage image(5, 3, KelPixelImageFormat(c.m_Format));
        EXPECT_EQ(image.GetPixelSize(), c.m_PixelSize);
        EXPECT_EQ(image.GetPixels() != nullptr, c.m_Kind == 'b') << c.m_Format;
        EXPECT_EQ(image.GetFloatPixels() != nullptr, c.m_Kind == 'f') << c.m_Format;
        EXPECT_EQ(image.GetCompressedPixels() != nullptr, c.m_Kind == 'c') << c.m_Format;
    }
}

TEST(KelPixelImage, DataModes) {
    uint8_t own[] = {1, 2, 3, 4};
    const KelPixelImage copied(2, 2, R_8BIT, own, KelPixelImage::COPY);
    const KelPixelImage borrowed(2, 2, R_8BIT, own, KelPixelImage::BORROW);
    // Changing the source afterwards tells the modes apart: the copy keeps its 1, the borrowed
    // image sees the 9.
    own[0] = 9;
    EXPECT_EQ(GetPixels(copied), (Bytes{1, 2, 3, 4}));
    EXPECT_EQ(borrowed.GetPixels(), own);
    const KelPixelImage copy(borrowed);
    EXPECT_NE(copy.GetPixels(), own);
    EXPECT_EQ(GetPixels(copy), (Bytes{9, 2, 3, 4}));

    // The address sanitizer sees whether these are freed once.
    const KelPixelImage adopted(2, 2, R_8BIT, std::calloc(4, 1), KelPixelImage::ADOPT);
    // ADOPT hands the block over even when the size is refused. Nobody here keeps a pointer to it,
    // so the constructor has to free it.
    const KelPixelImage refused(-2, 2, R_8BIT, std::calloc(4, 1), KelPixelImage::ADOPT);
    int width, height;
    refused.GetSize(width, height);
    EXPECT_EQ(width + height, 0);
}

TEST(KelPixelImage, SetPixelsKeepsTheImageWhenItFails) {
    const uint8_t pixels[] = {1, 2, 3, 4, 5, 6};
    Watched image(1, 1, R_8BIT);
    EXPECT_EQ(image.SetPixels(3, 2, R_8BIT, pixels, 0), 0);
    // A failed call must leave the block with its caller: this one is on the stack, and freeing it
    // would crash.
    EXPECT_LT(image.SetPixels(0, 2, R_8BIT, pixels, 1), 0);
    EXPECT_LT(image.SetPixels(3, 2, R_8BIT, nullptr, 0), 0);
    EXPECT_LT(image.SetPixels(3, 2, UNKNOWN_FORMAT, pixels, 1), 0);
    EXPECT_EQ(GetPixels(image), (Bytes{1, 2, 3, 4, 5, 6}));
    EXPECT_EQ(image.SetPixels(1, 1, R_8BIT, std::calloc(1, 1), 1), 0);
    // The two successful calls count, the three failures don't.
    EXPECT_EQ(image.m_Changes, 2);
}

TEST(KelPixelImage, Converts) {
    const float nan = std::nanf("");
    const float floats[] = {-1, 0.5f, nan, 7};
    const uint8_t bytes[] = {10, 20, 30, 40};
    // One pixel is read from the start of the source. A second channel becomes alpha, a missing
    // alpha 255. Floats are clamped, with NaN as 0, and 0.5 * 255 = 127.5 rounds to 128. Grey from
    // 10, 20, 30 is weighted: a plain mean would be 20, not 18.
    const struct {
        KelPixelImageFormat m_From, m_To;
        Bytes m_Result;
    } cases[] = {{R_8BIT, RGBA_8BIT, {10, 10, 10, 255}},
                 {RG_8BIT, RGBA_8BIT, {10, 10, 10, 20}},
                 {RGB_8BIT, RGBA_8BIT, {10, 20, 30, 255}},
                 {BGR_8BIT, RGBA_8BIT, {30, 20, 10, 255}},
                 {BGRA_8BIT, RGBA_8BIT, {30, 20, 10, 40}},
                 {RGBA_FLOAT, RGBA_8BIT, {0, 128, 0, 255}},
                 {RG_8BIT, R_8BIT, {10}},
                 {RGB_8BIT, R_8BIT, {18}}};
    for (const auto& c : cases) {
        Watched image(1, 1, c.m_From, c.m_From == RGBA_FLOAT ? static_cast<const void*>(floats) : bytes, 0);
        EXPECT_EQ(image.ConvertTo(c.m_To), 0);
        EXPECT_EQ(GetPixels(image), c.m_Result) << c.m_From;
        EXPECT_EQ(image.m_Changes, 1);
    }
    KelPixelImage compressed(4, 4, RGBA_S3TC_DXT5);
    EXPECT_LT(compressed.ConvertTo(RGBA_8BIT), 0);
    EXPECT_EQ(compressed.GetFormat(), RGBA_S3TC_DXT5);
    EXPECT_LT(KelPixelImage(1, 1, RGBA_8BIT).ConvertTo(RGB_8BIT), 0);
}

// Long rows go through vectors, the last pixels don't.
TEST(KelPixelImage, ConvertsManyPixelsAsItConvertsOne) {
    // Not a multiple of 8, 16 or 32, so pixels are left over after vectors of these widths.
    constexpr int count = 1100;
    for (const KelPixelImageFormat from :
         {R_8BIT, RG_8BIT, RGB_8BIT, RGBA_8BIT, BGR_8BIT, BGRA_8BIT, R_FLOAT, RGB_FLOAT, RGBA_FLOAT}) {
        const int pixelSize = KelPixelImage::GetPixelSize(from);
        // Enough for the largest format, four floats a pixel. Byte formats read the same memory as
        // raw bytes.
        std::vector<float> values(count * 4);
        // Runs from -0.1 to about 1.08, so that floats are clamped at both ends.
        for (size_t i = 0; i < values.size(); ++i)
            values[i] = float(i * 7 % 301) / 250 - 0.1f;
        const auto* const bytes = reinterpret_cast<const uint8_t*>(values.data());
        for (const KelPixelImageFormat to : {R_8BIT, RGBA_8BIT}) {
            KelPixelImage image(count, 1, from, bytes, KelPixelImage::COPY);
            ASSERT_EQ(image.ConvertTo(to), 0);
            Bytes expected;
            for (int i = 0; i < count; ++i) {
                KelPixelImage pixel(1, 1, from, bytes + i * pixelSize, KelPixelImage::COPY);
                pixel.ConvertTo(to);
                const Bytes converted = GetPixels(pixel);
                expected.insert(expected.end(), converted.begin(), converted.end());
            }
            EXPECT_EQ(GetPixels(image), expected) << from << " to " << to;
        }
    }
}

TEST(KelPixelImage, CopiesAndExtractsWhatLiesInside) {
    const uint8_t pixels[] = {1, 2, 3, 4};
    const KelPixelImage small(2, 2, R_8BIT, pixels, 0);
    // The place is where the small image's first pixel lands. At 2, 1 its left column, 1 and 3,
    // falls into the last column of rows 1 and 2. The extreme places would overflow if a width or
    // height were simply added to them; having nothing to copy still succeeds.
    const struct {
        int m_X, m_Y;
        Bytes m_Result;
    } cases[] = {{0, 0, {1, 2, 0, 3, 4, 0, 0, 0, 0}},
                 {2, 1, {0, 0, 0, 0, 0, 1, 0, 0, 3}},
                 {-1, -1, {4, 0, 0, 0, 0, 0, 0, 0, 0}},
                 {INT32_MAX, 0, Bytes(9)},
                 {0, INT32_MIN, Bytes(9)}};
    for (const auto& c : cases) {
        KelPixelImage image(3, 3, R_8BIT);
        EXPECT_EQ(image.CopyFrom(small, c.m_X, c.m_Y), 0);
        EXPECT_EQ(GetPixels(image), c.m_Result) << c.m_X << ", " << c.m_Y;
    }
    EXPECT_LT(KelPixelImage(3, 3, RG_8BIT).CopyFrom(small, 0, 0), 0);

    // The arguments are two corners, the second one excluded. Here 9, 9 is cut to 2, 2, which
    // leaves the right column.
    EXPECT_EQ(GetPixels(*Own(small.Extract(1, 0, 9, 9))), (Bytes{2, 4}));
    // Corners may come in either order: this is x from 0 to 1 and y from 1 to 2.
    EXPECT_EQ(GetPixels(*Own(small.Extract(1, 2, 0, 1))), (Bytes{3}));
    EXPECT_EQ(small.Extract(2, 0, 9, 9), nullptr);
    // Both corners have the same y, so nothing lies between them.
    EXPECT_EQ(small.Extract(0, 1, 2, 1), nullptr);
}

TEST(KelPixelImage, ZoomsByAverageAndInterpolation) {
    const uint8_t pixels[] = {0, 10, 20, 30, 100, 110, 120, 130};
    const KelPixelImage image(4, 2, R_8BIT, pixels, 0);
    // Each result is the mean of a block of 2 by 2: (0 + 10 + 100 + 110) / 4 = 55.
    EXPECT_EQ(GetPixels(*Own(image.CreateZoomedImage(2, 1, 3))), (Bytes{55, 75}));
    // Pixels of 4/3: 0 and a third of 10; two thirds of 10 and of 20; a third of 20 and 30.
    EXPECT_EQ(GetPixels(*Own(image.CreateZoomedImage(3, 2, 2))), (Bytes{3, 15, 28, 103, 115, 128}));
    // The new centres lie at -0.25, 0.25, 0.75 and 1.25 of the old pixels. The outer ones keep the
    // edge's value, the inner ones give 2.5 and 7.5, rounded up.
    EXPECT_EQ(GetPixels(*Own(Own(image.Extract(0, 0, 2, 1))->CreateZoomedImage(4, 1, 3))),
              (Bytes{0, 3, 8, 10}));
    // A side doesn't shrink below one pixel, here the mean of all eight: 520 / 8.
    EXPECT_EQ(GetPixels(*Own(image.CreateZoomedImage(0.01))), (Bytes{65}));
    EXPECT_EQ(GetPixels(*Own(image.CreateZoomedImage(1.0))), Bytes(pixels, pixels + 8));

    const float floats[] = {1, -1, 1e6f, 3, 1, 0};
    // The source is gone after this statement, so the result must have pixels of its own. Float
    // averages aren't clamped to 0 and 1.
    const Image small = Own(KelPixelImage(2, 1, RGB_FLOAT, floats, 0).CreateZoomedImage(1, 1, 3));
    EXPECT_EQ(small->GetFormat(), RGB_FLOAT);
    EXPECT_EQ(std::memcmp(small->GetFloatPixels(), (std::vector<float>{2, 0, 5e5f}).data(), 12), 0);

    EXPECT_EQ(image.CreateZoomedImage(0, 2, 3), nullptr);
    EXPECT_EQ(image.CreateZoomedImage(1e12), nullptr);
    EXPECT_EQ(image.CreateZoomedImage(std::nan("")), nullptr);
    EXPECT_EQ(KelPixelImage(4, 4, RGB_S3TC_DXT1).CreateZoomedImage(2, 2, 3), nullptr);
}

}  // namespace
