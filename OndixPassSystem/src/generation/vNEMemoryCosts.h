#pragma once
#include <OndixBase/vNEPassSystemFactory.h>

#include <cstdint>

struct vNEPassSystemTextureDesc;
class vNEFrame;

// Estimates what the resources of a frame take on the graphics card.
class vNEMemoryCosts {
public:
    struct vTargetCost {
        uint32_t m_Width;  // pixels
        uint32_t m_Height;
        uint64_t m_Bytes;  // 0 for a view
    };

    explicit vNEMemoryCosts(const vNEFrame& frame) : m_Frame(frame) {}

    vTargetCost _GetRenderTargetCost(const vNEPassSystemTextureDesc& desc) const;
    // Precise reads the texture files, else their sizes count. False, and no change, without the renderer's
    // resource manager; false as well when nothing takes any memory.
    bool Evaluate(vNEPassSystemFactory::GPUMemoryCost& cost, bool precise) const;

private:
    uint64_t _GetTextureFileCost(const char* path, bool generateMips, bool precise) const;

    const vNEFrame& m_Frame;
};
