/*
 * Draws small off-screen supports and compares pixels, events and executed requests with what the
 * host should get. The fixture starts the render engine; a test then creates a support over an
 * image, a texture or nothing, gives it viewpoints and draws. Captures read the frame that was
 * drawn last, so a draw has to come before them. Events pile up until they are taken or cleared,
 * which tests do before the part they check.
 */
#include "views/vNESupport.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelCharacterFont.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuTexture.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <cstring>
#include <functional>

#include "DrawnView.h"
#include "Reports.h"
#include "textures/vNETexture.h"

namespace {

using vSupport = KelReference<KelSupport>;
using vImage = KelReference<KelPixelImage>;

constexpr const char* kBackground = "ClearQuad : Depth Stencil";

std::string WithBackground(const std::string& requests) {
    // Without requests the background stands alone; otherwise a comma joins them, so view becomes
    // ClearQuad : Depth Stencil, view.
    return kBackground + (requests.empty() ? "" : ", " + requests);
}

// Lets the host do something while it is drawn.
struct Drawing final : KelRep {
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        // The callback runs when the edge list is rendered, not when it is filled, so m_Draw acts
        // in the middle of a draw. It captures this, so the rep must outlive the frame.
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, [this](KelDrawRender&) { m_Draw(); }});
    }
    std::function<void()> m_Draw;
};

// An off-screen support of 20 x 10 pixels, drawn to by a single viewpoint.
class vNESupportTest : public testing::Test {
protected:
    vNESupportTest() { Driver_InitializeRenderEngine(); }

    // Create(nullptr) ends up here, since a null pointer converts to a plain pointer in preference
    // to a class type. The size comes from the 20 x 10 model.
    vSupport Create(KelPixelImage* image) {
        auto support = vSupport::Adopt(Driver_CreateSupport(&m_Model, image, 0, 0));
        support->AddViewpoint(m_View);
        return support;
    }
    vSupport Create(const IRurTexturePtr& target) {
        auto support = vSupport::Adopt(Driver_CreateGPUSupport(nullptr, target, 0, 0));
        support->AddViewpoint(m_View);
        return support;
    }
    static IRurTexturePtr CreateTexture(uint32_t width, uint32_t height,
                                        vTextureFormat::Type format = vTextureFormat::RGBA8,
                                        uint32_t layers = 1, vTexture::Type type = vTexture::Type2D) {
        return vNETexture_WrapResource(vTextureResource::CreateInstance(
            {type, format, vTexture::UsageDefault, width, height, layers, 1, false}));
    }
    static std::array<uint8_t, 4> GetTexel(const IRurTexturePtr& texture, uint32_t layer = 0) {
        std::array<uint8_t, 4> texel{};
        const uint32_t handle = vNETexture_GetResource(texture)->GetHandle();
        std::memcpy(texel.data(), vGraphicsCore::GetTextureData(handle, 0, layer), 4);
        return texel;
    }

    const KelSupport m_Model{20, 10, nullptr};
    const DrawnView m_View{"view", 0.2f};
};

using vTexel = std::array<uint8_t, 4>;
// The view's 0.2 in eight bits: 0.2 x 255 = 51, with full alpha.
constexpr vTexel kRed = {51, 0, 0, 255};

TEST_F(vNESupportTest, DrawsIntoItsImage) {
    const struct {
        KelPixelImageFormat m_Format;
        std::vector<float> m_Pixel;
    } cases[] = {
        {RGB_8BIT, {51, 0, 0}},
        {RGBA_8BIT, {51, 0, 0, 255}},
        {RGB_FLOAT, {0.2f, 0, 0}},
        {RGBA_FLOAT, {0.2f, 0, 0, 1}},
        {R_8BIT, {}},  // can't be drawn
    };
    for (const auto& [format, pixel] : cases) {
        const auto image = vImage::Adopt(new KelPixelImage(6, 4, format));
        const vSupport support = Create(image.Get());
        GetEvents().clear();
        support->Draw();
        EXPECT_EQ(TakeEvents(), pixel.empty() ? "" : "view") << format;
        for (size_t i = 0; i < pixel.size(); ++i) {
            // The image has 6 x 4 = 24 pixels, so this is a component of the last one: for RGBA,
            // 23 x 4 + i gives 92 to 95. A picture that is too small would not reach it.
            const size_t last = 23 * pixel.size() + i;
            EXPECT_EQ(image->GetPixels() ? image->GetPixels()[last] : image->GetFloatPixels()[last], pixel[i])
                << format;
        }
    }
    EXPECT_TRUE(WasReported("must be RGB_8BIT, RGBA_8BIT, RGB_FLOAT or RGBA_FLOAT"));
}

TEST_F(vNESupportTest, TheHostMayReplaceTheFont) {
    const vSupport support = Create(nullptr);
    KelSupport::_kelfont->Release();
    // The host's font is a plain KelCharacterFont; the next support that is created must still
    // offer a vVolCharacterFont.
    KelSupport::_kelfont = new KelCharacterFont;
    EXPECT_TRUE(Create(nullptr)->GetCharacterFont()->IsAKindOf("vVolCharacterFont"));
}

TEST_F(vNESupportTest, DrawsOtherViewpointsForOneFrame) {
    const vSupport support = Create(nullptr);
    support->Draw();
    EXPECT_EQ(GetExecutedRequests(), WithBackground("view"));
    const DrawnView extra("extra");
    // The extra viewpoint is drawn after the support's own and isn't kept.
    support->_PerformDraw(extra);
    EXPECT_EQ(GetExecutedRequests(), WithBackground("view, extra"));
    list<KelViewpoint> viewpoints;
    // Here the list replaces the support's own viewpoints, so an empty one leaves just the
    // background.
    support->DrawWithDefaultRender(viewpoints);
    EXPECT_EQ(GetExecutedRequests(), WithBackground(""));
    support->Draw();
    EXPECT_EQ(GetExecutedRequests(), WithBackground("view"));
    EXPECT_EQ(support->GetListOfViewpoint().GetCount(), 1u);
}

TEST_F(vNESupportTest, KeepsWhatTheHostChangesWhileOtherViewpointsAreDrawn) {
    const DrawnView added("added");
    const auto extra = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const auto rep = KelReference<Drawing>::Adopt(new Drawing);
    extra->AddRep(rep.Get());
    list<KelViewpoint> viewpoints;
    viewpoints.Append(extra.Get());
    for (const bool isExtra : {false, true}) {
        const vSupport support = Create(nullptr);
        // Runs in the middle of a draw with other viewpoints. If the support simply put its
        // earlier list back afterwards, view would return and added would be lost.
        rep->m_Draw = [&] {
            support->RemoveViewpoint(m_View);
            support->AddViewpoint(added);
            // Makes the change a one-off. It stands last because the assignment destroys the
            // closure that is running, captures included.
            rep->m_Draw = [] {};
        };
        isExtra ? support->_PerformDraw(extra.Get()) : support->DrawWithDefaultRender(viewpoints);
        support->Draw();
        EXPECT_EQ(GetExecutedRequests(), WithBackground("added")) << isExtra;
    }
}

TEST_F(vNESupportTest, GoesOnDrawingToAnotherTexture) {
    const IRurTexturePtr textures[] = {CreateTexture(20, 10), CreateTexture(20, 10), CreateTexture(30, 40),
                                       CreateTexture(20, 10, vTextureFormat::RGBA32F)};
    const vSupport support = Create(textures[0]);
    support->Draw();
    EXPECT_EQ(GetTexel(textures[0]), kRed);
    for (const IRurTexturePtr& texture : {textures[1], textures[2]}) {
        EXPECT_TRUE(Driver_RetargetGPUSupport(support.Get(), texture, 0));
        // Still zero: the new target gets nothing of the last picture until the next draw.
        EXPECT_EQ(GetTexel(texture), vTexel{});
        support->Draw();
        EXPECT_EQ(GetTexel(texture), kRed);
    }
    float width = 0;
    float height = 0;
    support->GetWidthAndHeight(width, height);
    EXPECT_EQ(std::pair(width, height), std::pair(30.0f, 40.0f));

    // Another format needs another buffer.
    EXPECT_TRUE(Driver_RetargetGPUSupport(support.Get(), textures[3], 0));
    support->Draw();
    float red = 0;
    std::memcpy(&red, GetTexel(textures[3]).data(), 4);
    EXPECT_EQ(red, 0.2f);
    EXPECT_FALSE(Driver_RetargetGPUSupport(support.Get(), {}, 0));
}

TEST_F(vNESupportTest, DrawsNothingWhileTheEngineIsStopped) {
    const IRurTexturePtr texture = CreateTexture(20, 10);
    const IRurTexturePtr next = CreateTexture(10, 10);
    const vSupport support = Create(texture);
    support->Draw();
    Driver_StopRenderEngine();
    TakeEvents();
    support->Draw();
    EXPECT_EQ(support->CaptureColor(0, 0), nullptr);
    // The new target is accepted while the engine is stopped and is used by the first draw after
    // the restart.
    EXPECT_TRUE(Driver_RetargetGPUSupport(support.Get(), next, 0));
    Create(nullptr)->Draw();
    EXPECT_EQ(TakeEvents(), "");
    Driver_RestartRenderEngine();
    support->Draw();
    EXPECT_EQ(TakeEvents(), "view");
    EXPECT_EQ(GetTexel(next), kRed);
}

TEST_F(vNESupportTest, ReadsTheLastFrameIntoMemory) {
    const vSupport support = Create(nullptr);
    support->Draw();
    TakeEvents();
    // The caller owns the block and gives it back with free, so the bytes are copied out first.
    const auto read = [](void* block, size_t offset, size_t size) {
        std::vector<uint8_t> bytes(size);
        std::memcpy(bytes.data(), static_cast<uint8_t*>(block) + offset, size);
        std::free(block);
        return bytes;
    };
    const float floats[] = {0.2f, 0, 0, 1};
    const auto* const floatBytes = reinterpret_cast<const uint8_t*>(floats);
    // Pixel 199 is the last of 200, so the colour reads start at byte 199 x 4 = 796 and at 199 x
    // 16 = 3184. Format 0 gives four bytes a pixel, format 6 four floats.
    constexpr size_t last = 20 * 10 - 1;
    EXPECT_EQ(read(support->CaptureColor(0, 0), last * 4, 4), (std::vector<uint8_t>{51, 0, 0, 255}));
    EXPECT_EQ(read(support->CaptureColor(0, 6), last * 16, 16),
              std::vector<uint8_t>(floatBytes, floatBytes + 16));
    // Depth takes one byte a pixel for 0 and four for 1, so the reads end at bytes 200 and 800.
    EXPECT_EQ(read(support->CaptureDepth(0), last, 1).size(), 1u);
    EXPECT_EQ(read(support->CaptureDepth(1), last * 4, 4).size(), 4u);
    EXPECT_EQ(TakeEvents(), "") << "a capture draws nothing";
}

TEST_F(vNESupportTest, FollowsItsSize) {
    const vSupport support = Create(nullptr);
    support->Draw();
    support->SetViewportSize(40, 30);
    support->Draw();
    // Pixel (39, 29) is the last one of 40 x 30 and lies outside the former 20 x 10 picture.
    const auto image = vImage::Adopt(support->CapturePixelImage(39, 29, 1, 1, nullptr, 0));
    EXPECT_EQ(image->GetPixels()[0], kRed[0]);
}

TEST_F(vNESupportTest, ShowsAPictureAsSoonAsThereIsMemoryForIt) {
    // 1 << 24 is 16777216 texels a side. The failure must leave the support usable, so that a
    // later size that fits gives a picture again.
    const KelSupport model(1 << 24, 1 << 24, nullptr);
    const auto support = vSupport::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
    support->AddViewpoint(m_View);
    support->Draw();
    EXPECT_TRUE(WasReported("A picture of 16777216 x 16777216 texels isn't made"));
    support->SetViewportSize(20, 10);
    support->Draw();
    const auto image = vImage::Adopt(support->CapturePixelImage(0, 0, 1, 1, nullptr, 0));
    EXPECT_EQ(image->GetPixels()[0], kRed[0]);
}

TEST_F(vNESupportTest, ReadsTheLastFrameIntoImages) {
    const vSupport support = Create(nullptr);
    support->Draw();
    const auto capture = [&](KelPixelImage* image) {
        return support->CapturePixelImage(2, 1, 8, 4, image, 0);
    };
    const auto getPixel = [](KelPixelImage& image, size_t index) {
        vTexel pixel;
        std::memcpy(pixel.data(), image.GetPixels() + index * 4, 4);
        return pixel;
    };
    const auto created = vImage::Adopt(capture(nullptr));
    EXPECT_EQ(getPixel(*created, 31), kRed);

    // An image that has a format is written if it is RGBA_8BIT and at least 8 x 4; one without a
    // format is set up by the capture. The same image is returned either way.
    const struct {
        int m_Width;
        int m_Height;
        KelPixelImageFormat m_Format;
        bool m_IsWritten;
    } cases[] = {
        {8, 4, RGBA_8BIT, true},  {9, 9, RGBA_8BIT, true},  {8, 3, RGBA_8BIT, false},
        {1, 1, RGBA_8BIT, false}, {8, 4, BGRA_8BIT, false}, {0, 0, NO_FORMAT, true},
    };
    for (const auto& [width, height, format, isWritten] : cases) {
        const auto image = vImage::Adopt(new KelPixelImage(width, height, format));
        EXPECT_EQ(capture(image.Get()), image.Get());
        EXPECT_EQ(getPixel(*image, 0), isWritten ? kRed : vTexel{}) << width << " x " << height;
    }
    EXPECT_TRUE(WasReported("must be RGBA_8BIT and have at least 8 x 4 pixels"));
    const auto wider = vImage::Adopt(new KelPixelImage(9, 4, RGBA_8BIT));
    capture(wider.Get());
    // In a row of 9, index 8 is the column right of the eight captured ones. 3 x 9 + 7 = 34 is the
    // last captured pixel, so rows have to be stepped by the image's width.
    EXPECT_EQ(getPixel(*wider, 8), vTexel{}) << "beside the picture";
    EXPECT_EQ(getPixel(*wider, 3 * 9 + 7), kRed);

    const auto depths = vImage::Adopt(support->CaptureTexturePixelImage(0, 0, 3, 2, nullptr, 0));
    EXPECT_EQ(depths->GetFormat(), R_FLOAT);
    // More than there is memory
    EXPECT_EQ(support->CapturePixelImage(0, 0, UINT32_MAX, UINT32_MAX, nullptr, 0), nullptr);
}

TEST_F(vNESupportTest, MayBeGivenUpWhileItDraws) {
    KelPixelImage image(20, 10, RGB_8BIT);
    vSupport support = Create(&image);
    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    const auto rep = KelReference<Drawing>::Adopt(new Drawing);
    viewpoint->AddRep(rep.Get());
    support->AddViewpoint(viewpoint.Get());
    // Drops the test's reference in the middle of Draw, so the support has to stay alive by itself
    // until the frame is in the image. The raw pointer used below must not be touched after the
    // call.
    rep->m_Draw = [&] { support = {}; };
    support.Get()->Draw();
    EXPECT_FALSE(support);
    EXPECT_NE(image.GetPixels()[0], 0) << "the frame was finished";
}

TEST_F(vNESupportTest, ReadsTheLastFrameIntoTextures) {
    const vSupport support = Create(nullptr);
    support->Draw();
    const IRurTexturePtr cube = CreateTexture(4, 4, vTextureFormat::RGBA8, 1, vTexture::TypeCube);
    const IRurTexturePtr layers = CreateTexture(4, 4, vTextureFormat::RGBA8, 4);
    // Index 9 is beyond both targets and is taken as the last one there is: face 5 of the cube and
    // layer 3 of the four layers. Face 4 stays zero.
    support->CaptureTexture(0, 0, 4, 4, cube, 9);
    support->CaptureTexture(0, 0, 4, 4, layers.Get(), 9);
    support->CaptureTexture(0, 0, 4, 4, IRurTexturePtr(), 0);
    support->CaptureVisuTexture(0, 0, 4, 4, nullptr);
    EXPECT_EQ(GetTexel(cube, 5), kRed);
    EXPECT_EQ(GetTexel(cube, 4), vTexel{});
    EXPECT_EQ(GetTexel(layers, 3), kRed);

    const std::unique_ptr<KelVisuContextFactory> factory(Driver_SpecificCreateVisuContextFactory());
    const auto texture =
        KelReference<KelVisuTexture>::Adopt(factory->NewVisuTexture(4, 4, KelTextureFormat{}, 0));
    support->CaptureVisuTexture(0, 0, 4, 4, texture.Get());
    EXPECT_TRUE(texture->IsTexturePreMultiplied());
}

}  // namespace
