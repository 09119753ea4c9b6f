#pragma once
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vMemoryBlock.h>
#include <Anvil/vSurfaceTexel.h>
#include <Anvil/vTexelImage.h>
#include <Anvil/vTexture.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

// The texels of one texture; the graphics core's table owns it. All samples of a texel are one value, because
// nothing here draws parts of a texel. The callers hold m_Mutex while they use the texels or the record.
class vGraphicsTexture {
public:
    // Whether a texture can be made of them, without making it.
    static bool IsComplete(const vTexture::ResourceDesc& desc, const vTexture::TransferDesc& transfer);
    // Null for a description without texels or beyond the memory.
    static std::shared_ptr<vGraphicsTexture> Create(const vTexture::ResourceDesc& desc);
    // The texels as they are now; null beyond the memory.
    std::shared_ptr<vGraphicsTexture> Copy() const;

    const vTexture::ResourceDesc& GetDesc() const { return m_Desc; }
    // Null outside the texture.
    uint8_t* GetData(uint32_t level, uint64_t layer) const;
    // For uncompressed formats, and a level and layer that exist.
    vTexelImage GetImage(uint32_t level, uint64_t layer) const;
    // What is known of the surfaces in a layer's texels, and kept until they are released. isWritten: the
    // caller changes it. Otherwise it may be another texture's, and null when there is none yet. Null for all
    // but the first level, without memory, and for textures so large that it would take too much.
    vSurfaceTexel* GetSurfaces(uint32_t level, uint64_t layer, bool isWritten);
    // Of wide lines and points there. Only after GetSurfaces has given those of the layer.
    vMiddleTexel* GetMiddles(uint64_t layer) const;
    // Nobody needs those of the layer any more: another one that is drawn may have their memory.
    void ReleaseSurfaces(uint64_t layer) {
        if (layer < m_Surfaces.size()) {
            m_Surfaces[layer].m_IsReleased = m_Surfaces[layer].m_Texels != nullptr;
        }
    }
    // A clear of the layer raises it, so that what was drawn before can be told from what is drawn after it.
    // After 255 of them it can't, which may show some texels of hidden edges. It is never 0: that is the age
    // of texels where no surface was drawn yet.
    uint8_t GetSurfaceAge(uint64_t layer) const {
        return layer < m_Surfaces.size() ? m_Surfaces[layer].m_Age : 1;
    }
    void OnDepthCleared(uint64_t layer) {
        if (layer < m_Surfaces.size()) {
            m_Surfaces[layer].Outdate();
        }
        m_HasScaledDepths = false;
    }
    // After all depths of `source` were copied to this texture, both of one layer, on the thread that also
    // draws to both. What is drawn there later may be in the way, but then seldom belongs to the depths that
    // are stored here.
    void ShareSurfaces(const vGraphicsTexture& source);

    bool Upload(const vTexture::TransferDesc& transfer);
    // Makes the levels behind `level` from it.
    void GenerateMips(uint32_t level);

    // Another one once texels have changed. Whoever writes some says so when that is done: else who looks
    // meanwhile would take half of them for all. Any thread, also without m_Mutex.
    uint64_t GetVersion() const { return m_Version; }
    void OnTexelsChanged() { ++m_Version; }

    // Of colours.
    struct Clear {
        bool operator==(const Clear&) const = default;

        uint32_t m_Level;
        uint32_t m_Layer;
        std::array<float, 4> m_Color;
        uint64_t m_Version;  // right after it
    };

    std::mutex m_Mutex;
    vTextureRecord m_Record;
    std::optional<Clear> m_LastClear;
    // Some of the depths came from a texture of another size, each from up to half a texel aside.
    bool m_HasScaledDepths = false;

private:
    static constexpr uint32_t kMaxLevels = 32;

    // Of a layer.
    struct Surfaces {
        void Outdate() { m_Age = static_cast<uint8_t>(m_Age % 255 + 1); }

        std::shared_ptr<uint8_t[]> m_Texels;  // and then their middles
        // Those that it writes. Kept while it shares another's, for the next time
        std::shared_ptr<uint8_t[]> m_OwnTexels;
        uint8_t m_Age = 1;
        bool m_IsReleased = false;
    };

    explicit vGraphicsTexture(const vTexture::ResourceDesc& desc) : m_Desc(desc) {}
    std::vector<vTexelImage> _GetImages(uint32_t level) const;
    void _GenerateMip(uint32_t level);
    void _MakeOwn(Surfaces& surfaces);

    const vTexture::ResourceDesc m_Desc;
    std::array<uint64_t, kMaxLevels> m_LevelOffsets = {};
    vPictureMemory m_Texels;
    std::vector<Surfaces> m_Surfaces;  // of each layer, once there are some
    std::atomic<uint64_t> m_Version = 0;
};
