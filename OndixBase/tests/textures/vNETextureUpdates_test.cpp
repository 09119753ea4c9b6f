/*
 * Drives textures through queued and direct updates and compares their texels with what the newest
 * data demand. With the pipelined setting at 1, an update waits until a frame brings it, unless it
 * is immediate or made between BeginPipelinedUpdates and EndPipelinedUpdates. Random updates from
 * buffers, images and shared data check the order of all this, and smaller tests check layers,
 * lifetimes and a stop of the engine. The last part passes data that don't fit, which must be
 * reported once and leave the texels alone.
 */
#include <Anvil/vCapabilitiesManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vRasterizerManager.h>
#include <Arbor/KelReference.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Reports.h"
#include "StartedWith.h"
#include "textures/vNETexture.h"
#include "textures/vNETextureFactory.h"
#include "views/vNEWindow.h"

namespace {

using Bytes = std::vector<uint8_t>;
using TexturePtr = ONK::vSmartPtr<vNETexture>;

constexpr uint32_t kTexel = 4;

TexturePtr MakeTexture(uint32_t size, uint32_t layers) {
    vNETextureFactory factory;
    // The factory's smart pointer lives until the end of the return statement, so the texture is
    // held throughout the change to the other pointer type.
    return static_cast<vNETexture*>(
        factory.CreateTextureLayerGPUOnly(IRurTextureFormat::eRGBA8, size, size, layers, 1).Get());
}

Bytes GetTexels(const TexturePtr& texture) {
    const IRurTextureData data = texture->GetMipData(0);
    // The layers lie one after the other in this block. They are copied because the block belongs
    // to the data object, which ends with this function.
    const auto* bytes = static_cast<const uint8_t*>(data.m_data.get());
    return {bytes, bytes + data.m_DataSize};
}

// Binds the manager to a scope. Tests declare it before their textures, so that it is destroyed
// after them.
struct Manager {
    Manager() { vNETextureManager::CreateInstance(); }
    ~Manager() { vNETextureManager::DestroyInstance(); }
};

// Updates one texture by all roads and keeps the texels that it must have.
class Updater {
public:
    // The members are set up in the order of their declaration, so m_Size is already 64 when the
    // texture and the expected bytes are made. Those start as zeros, 64 * 64 * 4 * 3 = 49152 of
    // them. Texture and clone share their texels, which is why one expectation serves both.
    explicit Updater(unsigned seed)
        : m_Random(seed),
          m_Texture(MakeTexture(m_Size, kLayers)),
          m_Clone(static_cast<vNETexture*>(m_Texture->Clone())),
          m_Expected(GetLayerSize() * kLayers) {}

    // One update in four goes through the clone and one in eight is immediate. Only after an
    // immediate one can the texels be checked at once, and then the whole texture must be right,
    // including layers whose earlier updates were still waiting.
    void UpdateOnce() {
        const TexturePtr& texture = Pick(4) == 0 ? m_Clone : m_Texture;
        const bool immediate = Pick(8) == 0;
        switch (Pick(3)) {
            case 0:
                UpdateFromBuffer(*texture, immediate);
                break;
            case 1:
                UpdateFromImage(*texture, immediate);
                break;
            case 2:
                UpdateLayers(*texture, immediate);
                break;
        }
        if (immediate) {
            Check();
        }
    }

    // A failed assertion leaves only this method, so the updates after it still run.
    void Check() const { ASSERT_TRUE(GetTexels(m_Texture) == m_Expected); }

private:
    static constexpr uint32_t kLayers = 3;

    uint32_t Pick(uint32_t count) { return m_Random() % count; }
    size_t GetLayerSize() const { return size_t{m_Size} * m_Size * kTexel; }
    Bytes MakeTexels(size_t size) {
        // A row has at least 16 * 4 = 64 bytes, so a run of 60 never covers a whole one and rows
        // in the wrong place show up. The last run is cut off: 1024 bytes take 17 full runs and 4
        // bytes more.
        Bytes bytes(size);
        // Other bytes in each row.
        for (size_t i = 0; i < size; i += 60) {
            std::fill_n(bytes.begin() + i, std::min<size_t>(60, size - i), m_Random());
        }
        return bytes;
    }
    // Picks a side from 16 to 195 in one call of ten. A new size empties all layers, so the
    // expectation goes back to zeros. Callers must do this before they make texels, whose number
    // depends on m_Size, and only updates that pass a size can use it.
    void ResizeSometimes() {
        if (Pick(10) == 0) {
            // Large ones are prepared by other threads.
            const uint32_t size = 16 + Pick(180);
            if (size != m_Size) {
                m_Size = size;
                m_Expected.assign(GetLayerSize() * kLayers, 0);
            }
        }
    }
    // The texels may cover several layers in a row, as they do in UpdateLayers.
    void Expect(uint32_t layer, const Bytes& texels) {
        std::copy(texels.begin(), texels.end(), m_Expected.begin() + layer * GetLayerSize());
    }

    void UpdateFromBuffer(vNETexture& texture, bool immediate) {
        ResizeSometimes();
        Bytes texels = MakeTexels(GetLayerSize());
        const uint32_t layer = Pick(kLayers);
        // This call counts layers from 1, while the expectation counts from 0.
        texture._UpdateFromBuffer(texels.data(), IRurTextureFormat::eRGBA8, m_Size, m_Size, layer + 1, 0,
                                  false, false, immediate);
        const size_t row = size_t{m_Size} * kTexel;
        for (uint32_t y = 0; y < m_Size; ++y) {
            // Rows from a buffer end upside down: with a side of 64, row 0 goes to row 63. The
            // other two ways keep the order of the rows.
            std::copy_n(texels.begin() + y * row, row,
                        m_Expected.begin() + layer * GetLayerSize() + (m_Size - 1 - y) * row);
        }
        // The caller's memory is free again.
        std::fill(texels.begin(), texels.end(), 0);
    }

    void UpdateFromImage(vNETexture& texture, bool immediate) {
        ResizeSometimes();
        const Bytes texels = MakeTexels(GetLayerSize());
        const uint32_t layer = Pick(kLayers);
        const int size = static_cast<int>(m_Size);
        // Image and texels are both gone when this method returns, so an update that waits can't
        // rely on either of them.
        const auto image =
            KelReference<KelPixelImage>::Adopt(new KelPixelImage(size, size, RGBA_8BIT, texels.data(), 0));
        texture._UpdateFromImage(image.Get(), layer + 1, false, false, immediate);
        Expect(layer, texels);
    }

    void UpdateLayers(vNETexture& texture, bool immediate) {
        const uint32_t first = Pick(kLayers);
        IRurTextureUpdateData data;
        data.m_FirstLayer = first;
        // Keeps the range inside the texture: from layer 1 on, Pick(2) gives 0 or 1, hence one or
        // two layers.
        data.m_LayersToUpload = 1 + Pick(kLayers - first);
        const auto texels = std::make_shared<Bytes>(MakeTexels(GetLayerSize() * data.m_LayersToUpload));
        // This pointer shows the bytes but shares ownership of the vector, so the texels live as
        // long as an update holds the data.
        data.m_data = std::shared_ptr<void>(texels, texels->data());
        data.m_DataSize = texels->size();
        texture._Update(data, immediate);
        Expect(first, *texels);
    }

    std::minstd_rand m_Random;
    uint32_t m_Size = 64;
    TexturePtr m_Texture;
    TexturePtr m_Clone;
    Bytes m_Expected;
};

void UpdateFromEverywhere() {
    const Manager manager;
    // Fixed seeds give the same sequence of updates in each run, so a failure can be repeated.
    for (unsigned seed = 1; seed <= 3; ++seed) {
        SCOPED_TRACE(seed);
        Updater first(seed);
        // A second texture takes turns with the first, so that the queue holds updates for both at
        // once.
        Updater second(seed + 100);
        for (int frame = 0; frame < 5; ++frame) {
            for (int i = 0; i < 30; ++i) {
                first.UpdateOnce();
                second.UpdateOnce();
            }
            vNETextureManager::BeginPipelinedUpdates();
            // Made inside the frame, this update is direct and must still win over older ones that
            // wait for the same layer.
            first.UpdateOnce();
            vNETextureManager::EndPipelinedUpdates();
            first.Check();
            // The second texture gets nothing inside the frame, yet the frame must have brought
            // all that it was waiting for.
            second.Check();
        }
    }
}

TEST(vNETextureUpdates, QueuedOnesEndInTheNewestTexels) {
    // This test and the next run the same updates with the setting at 1 and at 0, so both ways are
    // held to the same texels.
    if (StartedWith("RurTexturePipelinedUpdate", "1")) {
        UpdateFromEverywhere();
    }
}

TEST(vNETextureUpdates, DirectOnesEndInTheNewestTexels) {
    if (StartedWith("RurTexturePipelinedUpdate", "0")) {
        UpdateFromEverywhere();
    }
}

TEST(vNETextureUpdates, OtherLayersStayWhenOneChangesTheTexture) {
    const Manager manager;
    const TexturePtr texture = MakeTexture(2, 2);
    const TexturePtr clone = static_cast<vNETexture*>(texture->Clone());
    Bytes first, second(4 * kTexel, 200);
    for (int i = 0; i < 4; ++i) {
        first.insert(first.end(), {10, 20, 30, 255});
    }
    texture->_UpdateFromBuffer(first.data(), IRurTextureFormat::eRGBA8, 2, 2, 1, 0, false, false, true);

    // Another order of the channels
    texture->_UpdateFromBuffer(second.data(), IRurTextureFormat::eBGRA8, 2, 2, 2, 0, false, false, true);
    EXPECT_EQ(clone->GetFormat(), IRurTextureFormat::eBGRA8);
    Bytes texels = GetTexels(texture);
    // The first layer was written as 10, 20, 30 in RGBA and reads 30, 20, 10 in BGRA, with the
    // same colors.
    EXPECT_EQ(Bytes(texels.begin(), texels.begin() + kTexel), (Bytes{30, 20, 10, 255}));
    EXPECT_EQ(texels.back(), 200);

    // Further levels
    IRurTextureUpdateData data;
    data.m_DescriptionGiven = data.m_GenerateMipMaps = true;
    data.m_Width = data.m_Height = data.m_LayerCount = 2;
    data.m_Format = IRurTextureFormat::eRGBA8;
    // Here layers count from 0, so this is the second layer again. The first gets no new data and
    // must come through the change of format and levels.
    data.m_FirstLayer = 1;
    // The vector owns the bytes, so the deleter does nothing. That holds because the update is
    // immediate and the vector outlives it.
    data.m_data = std::shared_ptr<void>(second.data(), [](void*) {});
    data.m_DataSize = second.size();
    texture->_Update(data, true);
    texels = GetTexels(texture);
    EXPECT_EQ(Bytes(texels.begin(), texels.begin() + kTexel), (Bytes{10, 20, 30, 255}));
}

TEST(vNETextureUpdates, WaitForTheFrame) {
    if (!StartedWith("RurTexturePipelinedUpdate", "1")) {
        return;
    }
    const Manager manager;
    TexturePtr texture = MakeTexture(1, 1);
    const auto update = [&](uint8_t value) {
        // The bytes die with this call, so an update that waits needs its own copy of them.
        Bytes texels(kTexel, value);
        texture->Update(texels.data(), IRurTextureFormat::eRGBA8, 1, 1, 0, 0, false, false);
    };
    update(1);
    EXPECT_EQ(GetTexels(texture), Bytes(kTexel, 0));
    vNETextureManager::BeginPipelinedUpdates();
    // Beginning a frame doesn't yet bring what waits.
    EXPECT_EQ(GetTexels(texture), Bytes(kTexel, 0));
    update(2);
    EXPECT_EQ(GetTexels(texture), Bytes(kTexel, 2));
    vNETextureManager::EndPipelinedUpdates();
    // The 1 from before the frame is older than the direct 2, so the end of the frame must not
    // write it over the newer texel.
    EXPECT_EQ(GetTexels(texture), Bytes(kTexel, 2));

    // An empty frame ends the direct updates too.
    vNETextureManager::BeginPipelinedUpdates();
    vNETextureManager::EndPipelinedUpdates();
    update(3);
    EXPECT_EQ(GetTexels(texture), Bytes(kTexel, 2));

    // The queue holds the texture, and ends while other threads still turn rows.
    const ONK::vWeakPtr<vNETexture> held(texture.Get());
    // Each update has 512 * 512 * 4 bytes, 1 MiB, which gives the other threads enough to do to be
    // still busy at the end.
    for (int i = 0; i < 20; ++i) {
        Bytes texels(512 * 512 * kTexel);
        texture->Update(texels.data(), IRurTextureFormat::eRGBA8, 512, 512, 0, 0, false, false);
    }
    // With the test's own reference gone, only the waiting updates keep the texture alive, and
    // destroying the manager must release it.
    texture.Reset();
    EXPECT_TRUE(held.Lock());
    // The destructor of Manager calls this once more, when there is no instance left.
    vNETextureManager::DestroyInstance();
    EXPECT_FALSE(held.Lock());
}

TEST(vNETextureUpdates, OnlyTheNewestDataWait) {
    if (!StartedWith("RurTexturePipelinedUpdate", "1")) {
        return;
    }
    const Manager manager;
    const TexturePtr texture = MakeTexture(1, 2);
    std::weak_ptr<void> waiting[6];
    for (uint32_t i = 0; i < 6; ++i) {
        IRurTextureUpdateData data;
        data.m_data = std::make_shared<uint32_t>(i);
        data.m_DataSize = kTexel;
        // Even numbers go to the first layer and odd ones to the second, so 4 and 5 are the newest
        // for their layers and 0 to 3 are replaced.
        data.m_FirstLayer = i % 2;
        texture->Update(data);
        // The loop's own data end with each pass, so a weak pointer stays valid only while the
        // queue holds the bytes.
        waiting[i] = data.m_data;
    }
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(waiting[i].expired(), i < 4) << i;
    }
    // The end of a frame brings the queue even without a beginning.
    vNETextureManager::EndPipelinedUpdates();
    EXPECT_EQ(GetTexels(texture), (Bytes{4, 0, 0, 0, 5, 0, 0, 0}));
}

TEST(vNETextureUpdates, SurviveAStopOfTheEngine) {
    if (!StartedWith("RurTexturePipelinedUpdate", "1")) {
        return;
    }
    Driver_InitializeRenderEngine();
    const TexturePtr texture = MakeTexture(1, 2);
    Bytes texels(kTexel, 7);
    // The first layer is written at once and the second waits, so the stop meets one of each.
    texture->_UpdateFromBuffer(texels.data(), IRurTextureFormat::eRGBA8, 1, 1, 1, 0, false, false, true);
    texture->Update(texels.data(), IRurTextureFormat::eRGBA8, 1, 1, 2, 0, false, false);
    vCapabilitiesManager::GetInstance()->SetFeatureSupported(vCapabilitiesManager::eContextNeverLost, false);
    Driver_StopRenderEngine();
    // Makes sure that the engine was really down, since the texels would otherwise prove nothing
    // about the restart.
    ASSERT_EQ(vRasterizerManager::GetInstance(), nullptr);
    Driver_RestartRenderEngine();
    // The written layer is back, and the waiting one is neither lost nor brought too early.
    EXPECT_EQ(GetTexels(texture), (Bytes{7, 7, 7, 7, 0, 0, 0, 0}));

    // The next frame brings what waits.
    const auto window = KelReference<KelGraphicWindow>::Adopt(Driver_CreateGraphicWindow(20, 10, 0));
    window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 20, 10})));
    window->Expose();
    // Drawing the window directly makes a whole frame without waiting for the host to ask for one.
    static_cast<vNEWindow&>(*window)._PerformDraw(0, 0, 0);
    EXPECT_EQ(GetTexels(texture), Bytes(2 * kTexel, 7));
}

// --- What can't be

struct HostileUpdate {
    const char* m_Name;
    // The lambdas in the table capture nothing, so they turn into plain function pointers and the
    // table can be constexpr.
    void (*m_Update)(vNETexture& texture, Bytes& texels);
    // The message ends with the resource name that RefuseHostileUpdates gives to each texture. An
    // entry names its own message only where another one is expected.
    const char* m_Message = "The data don't fit the texture's size, levels and layers, cannot update : name";
};

IRurTextureUpdateData MakeData(const Bytes& texels) {
    IRurTextureUpdateData data;
    data.m_data = std::make_shared<Bytes>(texels);
    // The first pointer owns a copy of the vector, and this one points to its bytes while sharing
    // that ownership. The test's texels can therefore go while the data are still held.
    data.m_data = std::shared_ptr<void>(data.m_data, static_cast<Bytes*>(data.m_data.get())->data());
    data.m_DataSize = texels.size();
    return data;
}

constexpr HostileUpdate kHostileUpdates[] = {
    {"a layer that isn't there",
     [](vNETexture& texture, Bytes& texels) {
         // The texture has two layers, counted from 1 here, so 3 is the first number past the end.
         texture.Update(texels.data(), IRurTextureFormat::eRGBA8, 4, 4, 3, 0, false, false);
     }},
    {"the last of all layers",
     [](vNETexture& texture, Bytes& texels) {
         texture.Update(texels.data(), IRurTextureFormat::eRGBA8, 4, 4, ~0u, 0, false, false);
     }},
    {"a size beyond 64 bits",
     [](vNETexture& texture, Bytes& texels) {
         // Nearly 2^32 texels on each side at 16 bytes each come to about 2^68 bytes, which a
         // 64-bit product can't hold.
         texture.Update(texels.data(), IRurTextureFormat::eRGBA32F, ~0u, ~0u, 0, 0, false, true);
     }},
    {"an unknown format",
     [](vNETexture& texture, Bytes& texels) {
         texture.Update(texels.data(), IRurTextureFormat::eNone, 4, 4, 0, 0, false, false);
     }},
    {"another size at a small level",
     [](vNETexture& texture, Bytes& texels) {
         // Level 1 of a 4 by 4 texture is 2 by 2, so these sides would mean another texture, which
         // a single small level can't define.
         texture.Update(texels.data(), IRurTextureFormat::eRGBA8, 4, 4, 0, 1, false, false);
     },
     "Texture parameters were changed, a full update is required : name"},
    {"an image without pixels",
     [](vNETexture& texture, Bytes&) {
         const auto image = KelReference<KelPixelImage>::Adopt(new KelPixelImage);
         texture.Update(image.Get(), 0, false, false);
     }},
    {"fewer bytes than texels",
     [](vNETexture& texture, Bytes& texels) {
         IRurTextureUpdateData data = MakeData(texels);
         // Full data for one layer are 4 * 4 * 4 = 64 bytes, so one is missing.
         data.m_DataSize = 63;
         texture.Update(data);
     }},
    {"levels that wrap",
     [](vNETexture& texture, Bytes& texels) {
         IRurTextureUpdateData data = MakeData(texels);
         // In 32 bits the first level plus two wraps around to 1, so a check of that sum alone
         // would find the range valid.
         data.m_FirstMipMap = ~0u;
         data.m_MipMapsToUpload = 2;
         texture.Update(data);
     }},
    {"a description that the data don't fill",
     [](vNETexture& texture, Bytes& texels) {
         IRurTextureUpdateData data = MakeData(texels);
         data.m_DescriptionGiven = true;
         // 2^31 * 2^31 * 4 bytes is exactly 2^64, which is 0 in 64 bits, and a wrapped size of 0
         // would be met by any data.
         data.m_Width = data.m_Height = 1u << 31;
         data.m_LayerCount = ~0u;
         data.m_Format = IRurTextureFormat::eRGBA8;
         texture.Update(data);
     }},
};

void RefuseHostileUpdates() {
    const Manager manager;
    for (const HostileUpdate& update : kHostileUpdates) {
        SCOPED_TRACE(update.m_Name);
        const TexturePtr texture = MakeTexture(4, 2);
        texture->SetResourceName("name");
        Bytes texels(4 * 4 * kTexel, 1);
        // Most entries share one message and the whole table can run twice, so only the difference
        // in the count tells what this update reported.
        const int reports = CountReports(update.m_Message);
        update.m_Update(*texture, texels);
        EXPECT_EQ(CountReports(update.m_Message), reports + 1);
        // Ends a frame so that an update wrongly left in the queue would reach the texels before
        // they are compared with zeros.
        vNETextureManager::EndPipelinedUpdates();
        EXPECT_EQ(GetTexels(texture), Bytes(2 * 4 * 4 * kTexel, 0));
    }
}

TEST(vNETextureUpdates, RefuseHostileSizes) {
    RefuseHostileUpdates();
    if (StartedWith("RurTexturePipelinedUpdate", "1")) {
        // With queued updates the same refusals must happen in the call itself, since the reports
        // are counted before the frame ends.
        RefuseHostileUpdates();
    }
}

}  // namespace
