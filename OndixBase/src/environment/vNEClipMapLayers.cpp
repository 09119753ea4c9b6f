/*
 * Manages the layers of clipping maps, each an image with one slice for every pair of matrix and
 * filter, plus a buffer of items. NextLayer opens a layer; matrices, items and materials are then
 * added, and BuildImages closes it by readying the texture, handing its image to the materials and
 * uploading the items. After that, Find tells which layer and slice hold a matrix, and BindLayer
 * gives their data to a material. Reset starts over but keeps textures, buffers and materials for
 * reuse, while ReleaseGPUData lets them go.
 */
#include "environment/vNEClipMapLayers.h"

#include <Anvil/vGraphicsCore.h>

#include <utility>

#include "engine/vNEDefaultResources.h"
#include "vNEMath.h"

namespace {

// Compares the sixteen values four at a time within a tolerance, so matrices that differ only by
// rounding share a slice.
bool AreEqual(const vNEClipMapLayers::vMatrix& a, const vNEClipMapLayers::vMatrix& b) {
    for (int row = 0; row < 16; row += 4) {
        if (!EqualWithin4d(a.Data() + row, b.Data() + row, ONK::vTConstants<double>::kEpsilon)) {
            return false;
        }
    }
    return true;
}

}  // namespace

// Texture, image and buffer stay with their layer, so the next round can use them again. The
// materials go back to the free list, from which any layer may take them.
void vNEClipMapLayers::Reset() {
    m_Current = -1;
    for (Layer& layer : m_Layers) {
        layer.m_Entries.clear();
        for (auto& material : layer.m_Materials) {
            m_FreeMaterials.push_back(std::move(material));
        }
        layer.m_Materials.clear();
        layer.m_IsBuilt = false;
    }
}

void vNEClipMapLayers::NextLayer() {
    // After a reset the index is -1, so the first call opens layer 0. The list grows only past its
    // end; before that, an earlier layer is taken up again with its GPU data.
    if (static_cast<size_t>(++m_Current) >= m_Layers.size()) {
        m_Layers.resize(m_Current + 1);
    }
    m_Layers[m_Current].m_IsBuilt = false;
}

// Image and buffer are bare handles and have to be deleted by hand. This happens before the layers
// are cleared, as that drops the textures the images look at.
void vNEClipMapLayers::ReleaseGPUData() {
    for (const Layer& layer : m_Layers) {
        if (layer.m_Data != 0) {
            vGraphicsCore::DeleteBuffer(nullptr, layer.m_Data);
        }
        if (layer.m_Image != 0) {
            vGraphicsCore::DeleteImage(nullptr, layer.m_Image);
        }
    }
    m_Layers.clear();
    m_FreeMaterials.clear();
    m_Current = -1;
}

// The index of the entry is the number of the slice. The filter has to be equal, the matrix only
// within the tolerance.
int32_t vNEClipMapLayers::_FindSlice(const Layer& layer, const vMatrix& matrix, uint64_t filter) {
    for (size_t i = 0; i < layer.m_Entries.size(); ++i) {
        const Entry& entry = layer.m_Entries[i];
        if (entry.m_Filter == filter && AreEqual(entry.m_Matrix, matrix)) {
            return static_cast<int32_t>(i);
        }
    }
    return -1;
}

// Null before the first NextLayer and again once the layer is built, which keeps entries from
// being added after the texture was sized for them.
vNEClipMapLayers::Layer* vNEClipMapLayers::_GetOpenLayer() {
    return m_Current >= 0 && !m_Layers[m_Current].m_IsBuilt ? &m_Layers[m_Current] : nullptr;
}

bool vNEClipMapLayers::Contains(const vMatrix& matrix, uint64_t filter) const {
    return m_Current >= 0 && _FindSlice(m_Layers[m_Current], matrix, filter) >= 0;
}

// Adding a known pair gives its old slice, even when the layer is already built: A, B, A gives 0,
// 1, 0. A new pair needs an open layer, or the result is -1.
int32_t vNEClipMapLayers::AddMatrix(const vMatrix& matrix, uint64_t filter) {
    if (m_Current < 0) {
        return -1;
    }
    if (const int32_t slice = _FindSlice(m_Layers[m_Current], matrix, filter); slice >= 0) {
        return slice;
    }
    Layer* const layer = _GetOpenLayer();
    if (!layer) {
        return -1;
    }
    layer->m_Entries.push_back({matrix, filter});
    return static_cast<int32_t>(layer->m_Entries.size() - 1);
}

// Items are gathered in one list that belongs to no layer yet; the next successful BuildImages
// uploads them for its own.
bool vNEClipMapLayers::AddItem(const vItem& item) {
    m_Items.push_back(item);
    return true;
}

// Has to be called before BuildImages, since that sets the image on the materials the layer holds
// at that moment.
vMaterial* vNEClipMapLayers::AcquireLayerMaterial() {
    Layer* const layer = _GetOpenLayer();
    if (!layer) {
        return nullptr;
    }
    ONK::vSmartPtr<vMaterial> material;
    if (!m_FreeMaterials.empty()) {
        material = std::move(m_FreeMaterials.front());
        m_FreeMaterials.pop_front();
    } else if (const auto* const resources = vNEDefaultResources::GetInstance()) {
        material =
            vMaterial::CreateInstance(resources->GetEffect(vNEDefaultResources::Effect::DrawClippingMap));
    }
    if (!material) {
        return nullptr;
    }
    layer->m_Materials.push_back(material);
    return material.Get();
}

bool vNEClipMapLayers::BuildImages(uint32_t width, uint32_t height) {
    Layer* const layer = _GetOpenLayer();
    // With no entries or no items the layer stays open and the items are kept.
    if (!layer || layer->m_Entries.empty() || m_Items.empty()) {
        return false;
    }
    layer->m_Width = width;
    layer->m_Height = height;
    layer->m_IsBuilt = true;
    _PrepareTexture(*layer);
    // Goes by the slices of the texture and not by the entries: a reused texture with 4 slices is
    // still an array when only one matrix is left.
    const bool isArray = layer->m_Texture && layer->m_Texture->GetDesc().m_Depth > 1;
    for (const auto& material : layer->m_Materials) {
        material->SetParameterImage("clippingMap", layer->m_Image);
        if (isArray) {
            material->EnableOption("ImageArray", 1);
        } else {
            // A material from the free list may still have the option on from its last use.
            material->DisableOption("ImageArray");
        }
    }
    _UploadItems(*layer);
    m_Items = {};
    return true;
}

// The texture of an earlier frame serves again if it is of the size and has slices enough.
void vNEClipMapLayers::_PrepareTexture(Layer& layer) {
    const auto sliceCount = static_cast<uint32_t>(layer.m_Entries.size());
    if (layer.m_Texture && layer.m_Image != 0) {
        const vTexture::ResourceDesc& desc = layer.m_Texture->GetDesc();
        // Width and height must match exactly, but spare slices do no harm: a texture with 4
        // serves 3 entries, while 5 need a new one.
        if (desc.m_Width == layer.m_Width && desc.m_Height == layer.m_Height && desc.m_Depth >= sliceCount) {
            return;
        }
    }
    // Without a texture the old view must go too: it would show a texture that has ended.
    if (layer.m_Image != 0) {
        // The handle is set to 0 along with the deletion, so if the new texture fails, no stale
        // image is left to be used or deleted twice.
        vGraphicsCore::DeleteImage(nullptr, std::exchange(layer.m_Image, 0));
    }
    layer.m_Texture = vTextureResource::CreateInstance(
        vTexture::ResourceDesc(vTexture::Type2D, vTextureFormat::R32I, vTexture::UsageDefault, layer.m_Width,
                               layer.m_Height, sliceCount, 1, false));
    if (layer.m_Texture && layer.m_Texture->Prepare()) {
        vImage::Desc desc;
        desc.m_Texture = layer.m_Texture->GetHandle();
        desc.m_Kind = 3;
        vGraphicsCore::CreateImage(nullptr, desc, layer.m_Image);
    }
}

// Overwrites the buffer if the items fit, enlarges it if they don't and creates it if there is
// none. It never shrinks: with a capacity of 400 bytes, 300 are written in place and 500 make it
// grow.
void vNEClipMapLayers::_UploadItems(Layer& layer) const {
    const uint32_t size = ItemBytes();
    if (layer.m_Data != 0 && layer.m_DataCapacity >= size) {
        vGraphicsCore::UpdateBuffer(nullptr, layer.m_Data, m_Items.data(), 0, size, 0, 0, 0, 0xFFFFFFFF);
        return;
    }
    if (layer.m_Data != 0) {
        vGraphicsCore::ResizeBuffer(layer.m_Data, m_Items.data(), size);
    } else {
        vBuffer::Desc desc;
        desc.m_Size = desc.m_DataSize = size;
        desc.m_Data = m_Items.data();
        desc.m_Kind = 3;
        desc.m_Usage = 1;
        vGraphicsCore::CreateBuffer(nullptr, desc, layer.m_Data);
    }
    layer.m_DataCapacity = size;
}

// Returns the first layer of that size with the pair and puts its slice in `slice`. When nothing
// is found, `slice` is 0 as well, so the result of -1 has to be checked.
int32_t vNEClipMapLayers::Find(const vMatrix& matrix, uint64_t filter, uint32_t width, uint32_t height,
                               uint32_t& slice) const {
    for (size_t i = 0; i < m_Layers.size(); ++i) {
        const Layer& layer = m_Layers[i];
        if (layer.m_Width != width || layer.m_Height != height) {
            continue;
        }
        if (const int32_t found = _FindSlice(layer, matrix, filter); found >= 0) {
            slice = found;
            return static_cast<int32_t>(i);
        }
    }
    slice = 0;
    return -1;
}

void vNEClipMapLayers::BindLayer(vMaterial* material, uint32_t layer) const {
    if (!material || layer >= m_Layers.size()) {
        return;
    }
    const Layer& source = m_Layers[layer];
    // A layer that is empty or still open leaves the material as it was.
    if (source.m_Entries.empty() || !source.m_IsBuilt) {
        return;
    }
    if (source.m_Texture) {
        material->SetParameterTexture(m_TextureName, source.m_Texture.Get());
    }
    if (source.m_Data != 0) {
        material->SetParameterBuffer(m_DataName, source.m_Data);
    }
}

// Asks for at least two slices, so a layer whose texture has a single one gives false.
bool vNEClipMapLayers::IsLayerReady(uint32_t layer) const {
    return layer < m_Layers.size() && m_Layers[layer].m_Texture &&
           m_Layers[layer].m_Texture->GetDesc().m_Depth >= 2;
}
