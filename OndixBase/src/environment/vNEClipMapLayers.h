#pragma once
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <cstdint>
#include <deque>
#include <vector>

// The maps into which the clipping sections or the clipping volumes of a frame are drawn before the
// materials inside them sample them. Each pass of that drawing fills a layer: a texture array with a slice
// for every placed filter, and data beside it. The viewpoint owns one set for each of the two kinds. Main
// thread.
class vNEClipMapLayers {
public:
    using vMatrix = ONK::vTMatrix44<double>;
    using vItem = std::array<float, 4>;

    // Names of the texture and of the data beside it in the materials; texts of the program.
    vNEClipMapLayers(const char* textureName, const char* dataName)
        : m_TextureName(textureName), m_DataName(dataName) {}
    ~vNEClipMapLayers() { ReleaseGPUData(); }
    vNEClipMapLayers(const vNEClipMapLayers&) = delete;
    vNEClipMapLayers& operator=(const vNEClipMapLayers&) = delete;

    // Starts a frame: no layer is current. What lies on the GPU is used again.
    void Reset();
    void NextLayer();
    // Also drops the layers, when the viewpoint builds its passes anew.
    void ReleaseGPUData();

    // These fill the current layer until its images are built. A filter key names the host's filter.
    bool Contains(const vMatrix& matrix, uint64_t filter) const;
    // Gives the slice, the same one for the same placement of a filter; -1 when the layer takes no more.
    int32_t AddMatrix(const vMatrix& matrix, uint64_t filter);
    bool AddItem(const vItem& item);
    uint32_t ItemBytes() const { return static_cast<uint32_t>(m_Items.size() * sizeof(vItem)); }
    // For drawing into the layer, which holds it; null when the layer takes no more.
    vMaterial* AcquireLayerMaterial();
    // Gives the layer its texture, its data and its materials their target. False when there is nothing to
    // draw, or it was done before.
    bool BuildImages(uint32_t width, uint32_t height);

    // The layer of that size which holds the filter so placed, and its slice; -1 and 0 without one.
    int32_t Find(const vMatrix& matrix, uint64_t filter, uint32_t width, uint32_t height,
                 uint32_t& slice) const;
    void BindLayer(vMaterial* material, uint32_t layer) const;
    // Whether its texture is an array, with more than one slice.
    bool IsLayerReady(uint32_t layer) const;

    const char* GetTextureName() const { return m_TextureName; }

private:
    struct Entry {
        vMatrix m_Matrix;
        uint64_t m_Filter;
    };
    struct Layer {
        std::vector<Entry> m_Entries;  // one a slice
        std::vector<ONK::vSmartPtr<vMaterial>> m_Materials;
        ONK::vSmartPtr<vTextureResource> m_Texture;
        uint32_t m_Image = 0;  // writable view of the texture
        uint32_t m_Data = 0;
        uint32_t m_DataCapacity = 0;
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        bool m_IsBuilt = false;
    };

    static int32_t _FindSlice(const Layer& layer, const vMatrix& matrix, uint64_t filter);
    static void _PrepareTexture(Layer& layer);
    void _UploadItems(Layer& layer) const;
    Layer* _GetOpenLayer();

    const char* const m_TextureName;
    const char* const m_DataName;
    std::vector<Layer> m_Layers;
    int32_t m_Current = -1;
    std::deque<ONK::vSmartPtr<vMaterial>> m_FreeMaterials;
    std::vector<vItem> m_Items;  // of the layer that is built next
};
