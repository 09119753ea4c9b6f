#include "environment/vNELightProfileMap.h"

#include <Anvil/vGraphicsCore.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRurScene.h>
#include <Arbor/KelSceneGraph.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurGPGPUScheduler.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vFrameRecord.h>
#include <Kiln/vRenderManager.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "Reports.h"
#include "engine/vNEComputeManager.h"
#include "textures/vNETexture.h"

namespace {

using vImage = KelReference<KelTexturePixelImage>;
using vTexturePtr = ONK::vSmartPtr<vTextureResource>;

// Gives direct access to the top mip level of one layer; the caller must know that the texture
// holds 32 bit floats.
float* GetTexels(vTextureResource& texture, uint32_t layer) {
    return reinterpret_cast<float*>(vGraphicsCore::GetTextureData(texture.GetHandle(), 0, layer));
}

// Does what the two programs do, in place of the GPU: each source layer goes into a slice of the map, scaled.
class CopyingManager final : public vNEComputeManager {
public:
    // Takes the place of the global compute manager for as long as it lives, so only one should
    // exist at a time.
    CopyingManager() { RurComputeManager::SetInstance(this); }
    ~CopyingManager() override { RurComputeManager::SetInstance(nullptr); }

    HRESULT SetParameterTexture(vPrepareContext*, int32_t, const char* name,
                                IRurTexturePtr texture) override {
        // The parameter name tells which of the two programs is in use: sourceMap for a plain
        // texture, sourceMapArray for an array. It goes into the log with the next dispatch.
        m_SourceName = name;
        m_Source = vNETexture_GetResource(texture);
        return S_OK;
    }
    HRESULT SetParameterImage(vPrepareContext*, int32_t, const char* name, int32_t image) override {
        EXPECT_STREQ(name, "profileMap");
        // Throws for an image that was not created or is already destroyed, which makes the test
        // fail.
        m_Map = m_Maps.at(image);
        return S_OK;
    }
    HRESULT SetParameterFloat(vPrepareContext*, int32_t, const char* name, float value) override {
        EXPECT_STREQ(name, "u_SliceStart");
        m_SliceStart = static_cast<uint32_t>(value);
        return S_OK;
    }
    HRESULT CreateImage(IRurTexturePtr texture, int32_t& image) override {
        const HRESULT result = vNEComputeManager::CreateImage(texture, image);
        // Remembers which texture the number stands for, since SetParameterImage passes only the
        // number. The entry also counts as a live image until DestroyImage removes it.
        m_Maps[image] = vNETexture_GetResource(texture);
        return result;
    }
    HRESULT DestroyImage(int32_t image) override {
        m_Maps.erase(image);
        return vNEComputeManager::DestroyImage(image);
    }
    // Uses the source, map and slice that were set last, so all three parameters must be set
    // before. x and y are only logged, while z is the number of layers to copy. A log entry reads
    // "sourceMap 1: 2x3x1" for slice 1 and 2 x 3 x 1 groups.
    HRESULT Dispatch(vExecutionContext*, int32_t, uint32_t x, uint32_t y, uint32_t z) override {
        m_Dispatches.push_back(m_SourceName + " " + std::to_string(m_SliceStart) + ": " + std::to_string(x) +
                               "x" + std::to_string(y) + "x" + std::to_string(z));
        const vTexture::ResourceDesc& from = m_Source->GetDesc();
        const vTexture::ResourceDesc& to = m_Map->GetDesc();
        for (uint32_t layer = 0; layer < z; ++layer) {
            for (uint32_t i = 0; i < to.m_Width * to.m_Height; ++i) {
                // Stretches the source over the whole slice by picking the nearest texel. The
                // product has to come before the division: column 19 of a map 20 wide takes column
                // 19 * 4 / 20 = 3 of a source 4 wide, where 4 / 20 first would give 0.
                const uint32_t column = i % to.m_Width * from.m_Width / to.m_Width;
                const uint32_t row = i / to.m_Width * from.m_Height / to.m_Height;
                GetTexels(*m_Map, m_SliceStart + layer)[i] =
                    GetTexels(*m_Source, layer)[row * from.m_Width + column];
            }
        }
        return S_OK;
    }

    // Empties the log as well, so each check sees only the dispatches since the previous one.
    std::vector<std::string> TakeDispatches() { return std::exchange(m_Dispatches, {}); }
    size_t GetImageCount() const { return m_Maps.size(); }

private:
    // Holds references, so a map stays alive while an image of it exists.
    std::map<int32_t, vTexturePtr> m_Maps;
    std::string m_SourceName;
    vTexturePtr m_Source;
    vTexturePtr m_Map;
    uint32_t m_SliceStart = 0;
    std::vector<std::string> m_Dispatches;
};

class LightProfileMap : public testing::Test {
protected:
    using Strings = std::vector<std::string>;

    LightProfileMap() {
        KelReports::SetEcho(false);
        Driver_InitializeRenderEngine();
        KelSupport::SetSupportCreator(
            [](const KelSupport& model) { return Driver_CreateSupport(&model, nullptr, 0, 0); });
    }

    // Makes a gray image of one value. As 8 bit values become fractions of 255, 51 turns into 0.2
    // and 255 into 1 in the map. The pixels are copied because the vector ends with this function.
    static vImage CreateImage(int width, int height, uint8_t value) {
        const std::vector<uint8_t> pixels(static_cast<size_t>(width) * height, value);
        return vImage::Adopt(
            new KelTexturePixelImage(width, height, R_8BIT, pixels.data(), KelPixelImage::COPY));
    }
    static vTexturePtr CreateTexture(uint32_t width, uint32_t height, float value) {
        const std::vector<float> texels(width * height, value);
        vTexture::TransferDesc transfer;
        transfer.m_Data = vDataBlob(texels.data(), texels.size() * sizeof(float));
        return vTextureResource::CreateInstance(
            {vTexture::Type2D, vTextureFormat::R32F, vTexture::UsageDefault, width, height, 1, 1, false},
            transfer);
    }
    // The last texel of a profile's slice; -1 without one.
    float GetValue(uint32_t profile) const {
        const int32_t slice = m_Map.GetSliceIndex(profile);
        // Needs a map even for a profile without a slice, so call it only while GetTexture returns
        // one.
        const vTexture::ResourceDesc& desc = m_Map.GetTexture()->GetDesc();
        // The last texel also shows that a small profile was stretched to the full size of the map
        // and not just put in its corner.
        return slice < 0 ? -1 : GetTexels(*m_Map.GetTexture(), slice)[desc.m_Width * desc.m_Height - 1];
    }
    std::vector<float> GetValues(std::initializer_list<uint32_t> profiles) const {
        std::vector<float> values;
        for (const uint32_t profile : profiles) {
            values.push_back(GetValue(profile));
        }
        return values;
    }
    std::array<uint32_t, 3> GetSize() const {
        const vTexture::ResourceDesc& desc = m_Map.GetTexture()->GetDesc();
        return {desc.m_Width, desc.m_Height, desc.m_Depth};
    }

    CopyingManager m_Manager;  // outlives the map's programs
    vNELightProfileMap m_Map;
};

using vSize = std::array<uint32_t, 3>;

TEST_F(LightProfileMap, TakesImagesOfAllFormats) {
    const float light = 7.5f;
    const auto floats = vImage::Adopt(new KelTexturePixelImage(1, 1, R_FLOAT, &light, KelPixelImage::COPY));
    const std::vector<uint8_t> white(16 * 8 * 3, 255);
    const auto colors =
        vImage::Adopt(new KelTexturePixelImage(16, 8, RGB_8BIT, white.data(), KelPixelImage::COPY));
    const auto blocks = vImage::Adopt(new KelTexturePixelImage(16, 8, RGB_S3TC_DXT1));
    const vImage mipmapped = CreateImage(16, 8, 255);
    mipmapped->SetUnsupportedType(true);
    // The percent sign shows that the path is reported as plain text and not read as a format.
    mipmapped->SetPath("lamp%s.dds");

    m_Map.AddProfile(mipmapped.Get(), 9);
    m_Map.AddProfile(floats.Get(), 4);
    // A profile without an image gets no slice, so the map has five for six calls.
    m_Map.AddProfile(nullptr, 5);
    m_Map.AddProfile(colors.Get(), 2);
    m_Map.AddProfile(blocks.Get(), 6);
    // The only outside reference ends with this statement, so AddProfile itself must keep what
    // Update needs.
    m_Map.AddProfile(CreateImage(4, 16, 51).Get(), 3);
    m_Map.Update();
    // The largest width, 16, and the largest height, 16, come from different images.
    EXPECT_EQ(GetSize(), (vSize{16, 16, 5}));
    // Profile 5 has no slice and gives -1. Profiles 6 and 9 do have one, but it is black.
    EXPECT_EQ(GetValues({2, 3, 4, 5, 6, 9}), (std::vector<float>{1, 0.2f, 7.5f, -1, 0, 0}));
    // Slices follow the profile numbers and not the order of the calls: 2 was added after 9 and 4.
    EXPECT_EQ(m_Map.GetSliceIndex(2), 0);
    // The conversion to floats must not touch the image of the caller.
    EXPECT_EQ(colors->GetFormat(), RGB_8BIT);
    EXPECT_TRUE(WasReported("Light profile map generation: texture type is unsupported!"));
    EXPECT_TRUE(WasReported(" => Texture path: lamp%s.dds"));
    EXPECT_TRUE(WasReported(" => Please use a simple 2D texture (no mipmap, no cube map)"));
    EXPECT_EQ(m_Manager.TakeDispatches(), Strings());
}

TEST_F(LightProfileMap, IsBuiltAgainForOtherImagesOnly) {
    const vImage first = CreateImage(4, 4, 51);
    // Adds the images as profiles 0, 1 and so on, as one round of the host would, and returns the
    // resulting map.
    const auto update = [&](std::initializer_list<vImage> images) {
        uint32_t profile = 0;
        for (const vImage& image : images) {
            m_Map.AddProfile(image.Get(), profile++);
        }
        m_Map.Update();
        return m_Map.GetTexture();
    };
    const vTexturePtr texture = update({first, CreateImage(4, 4, 255)});
    // A round without new images keeps the map.
    EXPECT_EQ(update({}), texture);
    // Also one that could lie where the former one did.
    const vTexturePtr other = update({first, CreateImage(4, 4, 0)});
    EXPECT_FALSE(other == texture);
    EXPECT_EQ(GetValues({0, 1}), (std::vector<float>{0.2f, 0}));
    update({first});
    // The images of a round replace those of the round before, so the map shrinks to one slice.
    EXPECT_EQ(GetSize(), (vSize{4, 4, 1}));
    EXPECT_EQ(update({first}), m_Map.GetTexture());
    EXPECT_EQ(m_Map.GetSliceIndex(1), -1);
}

TEST_F(LightProfileMap, CopiesTexturesOnTheGPU) {
    const vTexturePtr textures[] = {CreateTexture(20, 4, 1), CreateTexture(4, 40, 2), CreateTexture(4, 4, 3)};
    m_Map.AddGPUProfile(textures[0], 10);
    m_Map.Update();
    // A single texture needs no copy: it serves as the map itself.
    EXPECT_EQ(m_Map.GetTexture(), textures[0]);
    EXPECT_EQ(m_Manager.TakeDispatches(), Strings());

    m_Map.AddGPUProfile(textures[2], 12);
    m_Map.AddGPUProfile(textures[1], 11);
    // Added twice on purpose. It takes one slice, but has to be removed as often as it was added.
    m_Map.AddGPUProfile(textures[1], 11);
    m_Map.Update();
    EXPECT_EQ(GetSize(), (vSize{20, 40, 3}));
    EXPECT_EQ(GetValues({10, 11, 12}), (std::vector<float>{1, 2, 3}));
    // The numbers fit groups of 16 texels, rounded up: 20 / 16 gives 2 and 40 / 16 gives 3. Every
    // texture has a dispatch and a slice of its own.
    EXPECT_EQ(m_Manager.TakeDispatches(),
              (Strings{"sourceMap 0: 2x3x1", "sourceMap 1: 2x3x1", "sourceMap 2: 2x3x1"}));
    m_Map.Update();
    EXPECT_EQ(m_Manager.TakeDispatches(), Strings());

    // Two lights share the second one.
    m_Map.RemoveGPUProfile(11);
    m_Map.RemoveGPUProfile(10);
    // This one was not added, and removing it must change nothing.
    m_Map.RemoveGPUProfile(13);
    m_Map.Update();
    // Profile 11 has one use left and keeps its value, while 10 is gone.
    EXPECT_EQ(GetValues({10, 11, 12}), (std::vector<float>{-1, 2, 3}));
    m_Map.RemoveGPUProfile(11);
    m_Map.Update();
    // With one texture left, it is the map itself once more, in slice 0.
    EXPECT_EQ(m_Map.GetTexture(), textures[2]);
    EXPECT_EQ(m_Map.GetSliceIndex(12), 0);
    // The images made for the copies must be destroyed again, or each rebuild would leave some
    // behind.
    EXPECT_EQ(m_Manager.GetImageCount(), 0u);
}

TEST_F(LightProfileMap, KeepsImagesWhenTexturesChange) {
    m_Map.AddProfile(CreateImage(4, 4, 51).Get(), 5);
    m_Map.Update();
    m_Map.AddGPUProfile(CreateTexture(4, 4, 2), 1);
    m_Map.Update();
    EXPECT_EQ(GetSize(), (vSize{4, 4, 2}));
    // The image was not added again, yet its value is still there: it is copied into the new map
    // as slice 0. Images come before textures, even though 5 is the higher number.
    EXPECT_EQ(GetValues({5, 1}), (std::vector<float>{0.2f, 2}));
    EXPECT_EQ(m_Manager.TakeDispatches(), (Strings{"sourceMap 0: 1x1x1", "sourceMap 1: 1x1x1"}));

    // An array is copied by the other program.
    m_Map.AddGPUProfile(CreateTexture(32, 4, 3), 2);
    m_Map.Update();
    EXPECT_EQ(GetSize(), (vSize{32, 4, 3}));
    EXPECT_EQ(GetValues({5, 1, 2}), (std::vector<float>{0.2f, 2, 3}));
    // The image now comes out of an array, and a z of 1 takes just its first layer. All dispatches
    // are 2 groups wide because the new texture widened the map to 32.
    EXPECT_EQ(m_Manager.TakeDispatches(),
              (Strings{"sourceMapArray 0: 2x1x1", "sourceMap 1: 2x1x1", "sourceMap 2: 2x1x1"}));

    // There is room enough.
    const vTexturePtr texture = m_Map.GetTexture();
    // Fewer profiles of the same size fit into the present map, so only the index of profile 1 has
    // to go.
    m_Map.RemoveGPUProfile(1);
    m_Map.Update();
    EXPECT_EQ(m_Map.GetTexture(), texture);
    EXPECT_EQ(GetValues({5, 1, 2}), (std::vector<float>{0.2f, -1, 3}));

    m_Map.AddProfile(CreateImage(4, 8, 255).Get(), 7);
    m_Map.Update();
    EXPECT_EQ(GetSize(), (vSize{32, 8, 2}));
    // The new image replaces the former one, so profile 5 loses its slice, whereas texture 2 stays
    // until it is removed.
    EXPECT_EQ(GetValues({5, 7, 2}), (std::vector<float>{-1, 1, 3}));
}

TEST_F(LightProfileMap, ComesBackAfterItWasCleared) {
    const vImage image = CreateImage(4, 4, 51);
    const vTexturePtr texture = CreateTexture(4, 4, 2);
    m_Map.AddProfile(image.Get(), 0);
    m_Map.AddGPUProfile(texture, 1);
    m_Map.Update();
    // Drops the map and its slices but not the registered textures. The next Update therefore
    // finds the one texture again and uses it directly, while the image has to be added anew.
    m_Map.Clear();
    EXPECT_FALSE(m_Map.GetTexture());
    EXPECT_EQ(m_Map.GetSliceIndex(1), -1);
    m_Map.Update();
    EXPECT_EQ(m_Map.GetTexture(), texture);
    m_Map.AddProfile(image.Get(), 0);
    m_Map.Update();
    EXPECT_EQ(GetValues({0, 1}), (std::vector<float>{0.2f, 2}));
}

// Without the compute manager or the scheduler the textures cannot be copied. The images must
// still appear in the map, and a later Update must make up for the copies without any profile
// being added again.
TEST_F(LightProfileMap, TriesAgainWhatTheHostCouldNotDo) {
    const struct {
        std::function<void(bool)> m_Switch;
        const char* m_Report;
    } cases[] = {
        {[&](bool on) { RurComputeManager::SetInstance(on ? &m_Manager : nullptr); }, "computeManager"},
        {[](bool on) { RurGPGPUScheduler::SetAvailable(on); }, "gpgpuScheduler"},
    };
    uint32_t profile = 0;
    for (const auto& [setOn, report] : cases) {
        setOn(false);
        // Each case uses new numbers, 100 and 0, then 101 and 1, so what the first one left in the
        // map cannot satisfy the second.
        m_Map.AddProfile(CreateImage(4, 4, 51).Get(), 100 + profile);
        m_Map.AddGPUProfile(CreateTexture(4, 4, 2), profile);
        m_Map.Update();
        EXPECT_TRUE(WasReported(report));
        EXPECT_EQ(GetValues({100 + profile, profile}), (std::vector<float>{0.2f, -1}));
        // Both switches are global, so this also restores the state for whatever runs next.
        setOn(true);
        m_Map.Update();
        EXPECT_EQ(GetValues({100 + profile, profile}), (std::vector<float>{0.2f, 2}));
        ++profile;
    }
}

// The copies need frames of their own while another one is being prepared.
TEST_F(LightProfileMap, CopiesForTheFrameThatIsPrepared) {
    KelSceneGraph graph;
    KelRurScene scene;
    graph.m_Scene = &scene;
    // Two lights are needed, as a single texture would be used without a copy.
    for (const uint32_t light : {1, 2}) {
        KelRurLightSettings settings;
        settings.m_Type = KelRurLightSettings::eProfile;
        settings.m_ProfileTexture = vNETexture_WrapResource(CreateTexture(4, 4, 1).Get());
        scene.GetImpl()->AddLight(light, settings);
    }
    const auto view = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    view->SetSceneGraph(&graph);
    view->SetMain3DViewpoint(1);
    const KelSupport model(20, 10, nullptr);
    const auto support = KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, nullptr, 0, 0));
    support->AddViewpoint(view.Get());
    // The first draw copies both profiles. The second finds them unchanged and must not dispatch
    // anything.
    for (const Strings& dispatches : {Strings{"sourceMap 0: 1x1x1", "sourceMap 1: 1x1x1"}, Strings()}) {
        support->Draw();
        EXPECT_EQ(m_Manager.TakeDispatches(), dispatches);
        const auto& requests = vRenderManager::GetFrameRecord().GetRequests();
        // Stops here on a wrong count, because the next line reads the second request.
        ASSERT_EQ(requests.size(), 2u);  // the background and the view
        EXPECT_NE(requests[1].m_GroupName, "GPGPU");
    }
}

}  // namespace
