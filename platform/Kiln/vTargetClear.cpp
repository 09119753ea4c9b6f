/*
 * Takes the clear values from a pass's keys once and applies them to parts of textures later. A
 * key that is absent leaves its value empty, and nothing is cleared for it. Both clears share
 * _ClearLayers, which turns the layer asked for into a checked range and clears one layer at a
 * time.
 */
#include "Kiln/vTargetClear.h"

#include "Kiln/vPassDesc.h"

#include <Anvil/vTextureOperations.h>

vTargetClear::vTargetClear(const vPassDesc& desc) : m_ViewCount(desc.GetWord(vPassKey::MultiviewSliceCount)) {
    std::array<float, 4> color;
    if (desc.GetFloats(vPassKey::ClearColor, color)) {
        m_Color = color;
    }
    if (desc.Has(vPassKey::ClearZ)) {
        m_Depth = desc.GetFloat(vPassKey::ClearZ);
    }
    if (desc.Has(vPassKey::StencilRef)) {
        m_Stencil = static_cast<uint8_t>(desc.GetWord(vPassKey::StencilRef));
    }
}

bool vTargetClear::ClearColor(const vTexturePart& target, uint32_t level, uint32_t layer) const {
    if (!m_Color) {
        return true;
    }
    return level < target.m_LevelCount && _ClearLayers(target, layer, [&](uint32_t i) {
               return vTextureOperations::Clear(target.m_Texture, target.m_FirstLevel + level, i, *m_Color);
           });
}

bool vTargetClear::ClearDepthStencil(const vTexturePart& target, uint32_t layer) const {
    if (!m_Depth && !m_Stencil) {
        return true;
    }
    return _ClearLayers(target, layer, [&](uint32_t i) {
        return vTextureOperations::Clear(target.m_Texture, target.m_FirstLevel, i, m_Depth, m_Stencil);
    });
}

template <class Clear>
bool vTargetClear::_ClearLayers(const vTexturePart& target, uint32_t layer, const Clear& clear) const {
    uint32_t first = layer;
    uint32_t end = layer + 1;
    // Handled first, because layer + 1 wraps to 0 for kAllLayers.
    if (layer == kAllLayers) {
        first = 0;
        end = target.m_LayerCount;
    } else if (m_ViewCount > layer) {
        // With 2 views, layer 0 clears 0 and 1, layer 1 clears itself, and layer 2 is beyond the
        // views and stays a single one.
        end = m_ViewCount;
    }
    if (first >= end || end > target.m_LayerCount) {
        return false;
    }
    bool isDone = true;
    for (uint32_t i = first; i < end; ++i) {
        // The call comes first, so a failed layer doesn't keep the later ones from being cleared.
        isDone = clear(target.m_FirstLayer + i) && isDone;
    }
    return isDone;
}
