#pragma once
#include <Anvil/vDrawProgram.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vSoftwareDevice.h>
#include <Anvil/vSurfaceTexel.h>

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

// The images that draws write, locked as long as this lives.
class vDrawTargets {
public:
    struct Image {
        uint8_t* GetTexel(int32_t x, int32_t y) const {
            return m_Texels + (static_cast<uint64_t>(y) * m_Width + static_cast<uint64_t>(x)) * m_TexelSize;
        }

        vTextureFormat::Type m_Format = vTextureFormat::None;
        uint8_t* m_Texels = nullptr;  // null: nothing to write
        uint32_t m_Width = 0;
        uint32_t m_TexelSize = 0;
    };

    vDrawTargets(const vSoftwareDevice::Output& output, bool hasSurfaces);
    vDrawTargets(const vDrawTargets&) = delete;
    vDrawTargets& operator=(const vDrawTargets&) = delete;
    ~vDrawTargets();

    // The part that all images have; empty without images, and when one of them can't be drawn to.
    const vSoftwareDevice::Rectangle& GetBounds() const { return m_Bounds; }
    // False where surfaces are drawn, but the depth texture has no memory for them.
    bool KeepsSurfaces() const { return m_Surfaces.m_First != nullptr || !m_HasSurfaces; }

    std::array<Image, vDrawProgram::kMaxTargets> m_Colors;
    Image m_DepthStencil;
    bool m_HasSurfaces = false;  // some of the draws
    vSurfaceTexels m_Surfaces;   // in m_DepthStencil
    uint8_t m_SurfaceAge = 0;    // of those that are drawn
    bool m_HasScaledDepths = false;

private:
    Image _Find(const vSoftwareDevice::Target& target, bool isDepth);

    vSoftwareDevice::Rectangle m_Bounds;
    bool m_IsComplete = true;
    std::vector<std::shared_ptr<vGraphicsTexture>> m_Textures;
    std::vector<std::unique_lock<std::mutex>> m_Locks;
};
