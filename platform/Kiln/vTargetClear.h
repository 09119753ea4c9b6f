#pragma once
#include <Kiln/vPassSystemRuntime.h>

#include <array>
#include <cstdint>
#include <optional>

class vPassDesc;

// The values that a pass's keys clear its targets with.
class vTargetClear {
public:
    static constexpr uint32_t kAllLayers = 0xFFFFFFFF;

    explicit vTargetClear(const vPassDesc& desc);
    bool ClearsNothing() const { return !m_Color && !m_Depth && !m_Stencil; }

    // Layers count from the target's first one, kAllLayers = every layer. Nothing to clear counts as done;
    // false for a level or layer that the target doesn't have.
    bool ClearColor(const vTexturePart& target, uint32_t level, uint32_t layer) const;
    bool ClearDepthStencil(const vTexturePart& target, uint32_t layer) const;

private:
    template <class Clear>
    bool _ClearLayers(const vTexturePart& target, uint32_t layer, const Clear& clear) const;

    std::optional<std::array<float, 4>> m_Color;
    std::optional<float> m_Depth;
    std::optional<uint8_t> m_Stencil;
    uint32_t m_ViewCount;  // of a pass that draws several views at once, else 0
};
