/*
 * Packs many small 8-bit images into one larger image and reports where each one landed as texture
 * coordinates. Pack drives the rest: it creates the image on demand and asks _Insert for a free
 * rectangle. When none fits, it drops the image with all it held and starts anew, first at the
 * same size and then at a larger one. Each new image raises m_Generation, so that coordinates from
 * an earlier one can be recognized as stale.
 */
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vTextureAtlas.h>

#include <algorithm>

vTextureAtlas::vTextureAtlas(uint32_t width, uint32_t height, int format)
    : m_Width(width), m_Height(height), m_Format(format) {}

vTextureAtlas::~vTextureAtlas() {
    DestroyTexture();
}

// The image gets the size of the atlas; width and height only bound the area that _Insert may
// fill. Failure leaves the atlas without an image and the generation unchanged.
HRESULT vTextureAtlas::CreateTexture(uint32_t width, uint32_t height, int) {
    DestroyTexture();
    auto image = KelReference<KelTexturePixelImage>::Adopt(
        new KelTexturePixelImage(static_cast<int>(m_Width), static_cast<int>(m_Height), R_8BIT));
    if (image->GetPixels() == nullptr) {
        return E_FAIL;
    }
    // Its address may be that of an image which a host freed.
    if (vNETextureManager* const manager = vNETextureManager::GetInstance()) {
        manager->RemoveTexture(image.Get());
    }
    m_Image = std::move(image);
    m_BinWidth = std::min(width, m_Width);
    m_BinHeight = std::min(height, m_Height);
    m_FreeRectangles.reserve(128);
    m_FreeRectangles.clear();
    m_FreeRectangles.push_back({0, 0, static_cast<int32_t>(m_BinWidth), static_cast<int32_t>(m_BinHeight)});
    ++m_Generation;
    return S_OK;
}

void vTextureAtlas::DestroyTexture() {
    // The texture manager knows images by their address, which another image may get.
    if (vNETextureManager* const manager = vNETextureManager::GetInstance(); manager && m_Image) {
        manager->RemoveTexture(m_Image.Get());
    }
    m_Image = {};
}

// Everything packed is lost, and Pack makes the larger image when it next needs one. A side at
// kMaxSize stays as it is while the other doubles.
HRESULT vTextureAtlas::Grow() {
    if (m_Width >= kMaxSize && m_Height >= kMaxSize) {
        return E_FAIL;
    }
    DestroyTexture();
    for (uint32_t* const side : {&m_Width, &m_Height}) {
        if (*side < kMaxSize) {
            *side = std::min(*side * 2, kMaxSize);
        }
    }
    return S_OK;
}

// Takes the free rectangle that leaves the shortest rest, and cuts the rest in two.
std::optional<vTextureAtlas::Rectangle> vTextureAtlas::_Insert(int32_t width, int32_t height) {
    if (width == 0 || height == 0) {
        return Rectangle{0, 0, width, height};
    }
    Rectangle* best = nullptr;
    int64_t bestRest = int64_t{m_BinWidth} + m_BinHeight + 1;
    for (Rectangle& free : m_FreeRectangles) {
        if (free.m_Width < width || free.m_Height < height) {
            continue;
        }
        const int64_t rest = std::min(free.m_Width - width, free.m_Height - height);
        if (rest < bestRest) {
            best = &free;
            bestRest = rest;
            if (rest == 0) {
                break;
            }
        }
    }
    if (best == nullptr) {
        return std::nullopt;
    }

    // A 30 by 20 image in a free 100 by 60 leaves bottom as 30 by 40 and right as 70 by 60. The
    // copy is needed because *best is overwritten below, and that must happen before push_back,
    // which may move the vector's elements.
    const Rectangle free = *best;
    Rectangle right = {free.m_X + width, free.m_Y, free.m_Width - width, free.m_Height};
    Rectangle bottom = {free.m_X, free.m_Y + height, free.m_Width, free.m_Height - height};
    if (free.m_Width <= free.m_Height) {
        right.m_Height = height;
    } else {
        bottom.m_Width = width;
    }
    // An exact fit leaves an empty rectangle behind, which nothing fits into.
    *best = bottom.m_Height > 0 ? bottom : right;
    if (bottom.m_Height > 0 && right.m_Width > 0) {
        m_FreeRectangles.push_back(right);
    }
    return Rectangle{free.m_X, free.m_Y, width, height};
}

HRESULT vTextureAtlas::Pack(const uint8_t* pixels, uint32_t width, uint32_t height, uint32_t padX,
                            uint32_t padY, float uv[4]) {
    const uint64_t borderX = uint64_t{padX} + m_PaddingX;
    const uint64_t borderY = uint64_t{padY} + m_PaddingY;
    const uint64_t fullWidth = width + 2 * borderX;
    const uint64_t fullHeight = height + 2 * borderY;
    // Before anything that is packed gets lost for an image that can never fit.
    if (fullWidth > kMaxSize || fullHeight > kMaxSize) {
        return E_FAIL;
    }

    std::optional<Rectangle> place;
    // The first attempt uses the image at hand, the second an empty one of the same size, the
    // third an empty one that Grow enlarged. An image that finds no place at first thus costs all
    // that was packed.
    for (int attempt = 1; !place; ++attempt) {
        if (!m_Image && FAILED(CreateTexture(m_Width, m_Height, m_Format))) {
            return E_FAIL;
        }
        place = _Insert(static_cast<int32_t>(fullWidth), static_cast<int32_t>(fullHeight));
        if (!place) {
            DestroyTexture();
            if (attempt == 3 || (attempt == 2 && FAILED(Grow()))) {
                return E_FAIL;
            }
        }
    }

    const auto x = static_cast<uint32_t>(place->m_X + borderX);
    const auto y = static_cast<uint32_t>(place->m_Y + borderY);
    if (width != 0 && height != 0) {
        const KelPixelImage image(static_cast<int>(width), static_cast<int>(height), R_8BIT, pixels,
                                  KelPixelImage::BORROW);
        m_Image->CopyFrom(image, static_cast<int>(x), static_cast<int>(y));
    }
    // The coordinates leave out the border and use the size after a possible Grow. With a place at
    // 0, a border of 3 and a width of 10 in an atlas 256 wide, u runs from 3/256 to 13/256.
    uv[0] = static_cast<float>(x) / Width();
    uv[1] = static_cast<float>(y) / Height();
    uv[2] = static_cast<float>(x + width) / Width();
    uv[3] = static_cast<float>(y + height) / Height();
    return S_OK;
}
