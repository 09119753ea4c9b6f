#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "model/vNEPassSystemTextureDesc.h"

// What one pass renders into: render targets by unique name, and which part of them. A plain value: the
// frame-buffer stack builds them, every pass holds a copy.
class vNEPassSystemFBO {
public:
    struct vRenderTarget {
        std::string m_Name;
        int32_t m_Slice;
        uint32_t m_Location;  // the shader output that it is bound to
    };

    // What all attachments have in common, with the meaning that the fields have in a texture description.
    struct vSize {
        vNEPassSystemTextureDesc::ESizeMode m_SizeMode = vNEPassSystemTextureDesc::ScaleParent;
        uint32_t m_SampleCount = 1;
        std::string m_SizeReference;
        float m_Width = 1.0f;
        float m_Height = 1.0f;
        uint32_t m_LayerCount = 1;
    };

    // The setters that give a bool log why they refuse and then change nothing.

    // False when the target is attached with that slice already.
    bool AddRenderTarget(uint32_t location, const std::string& name, int32_t slice);
    // Removes the first target at the location; false when there is none.
    bool RemoveRenderTarget(uint32_t location);
    // -1 when there is none.
    int FindRenderTarget(uint32_t location) const;
    uint32_t GetRenderTargetCount() const { return static_cast<uint32_t>(m_RenderTargets.size()); }
    const std::vector<vRenderTarget>& GetRenderTargets() const { return m_RenderTargets; }
    const vRenderTarget& GetRenderTarget(uint32_t index) const { return m_RenderTargets[index]; }
    uint32_t GetRenderTargetLocation(uint32_t index) const { return m_RenderTargets[index].m_Location; }
    // 0 for an index that has no target.
    int32_t GetRenderTargetSlice(uint32_t index) const;
    bool SetRenderTargetSlice(uint32_t index, int32_t slice);

    // True when the name changed; the slice is stored in any case.
    bool SetDepthStencilTarget(const std::string& name, int32_t slice);
    const std::string& GetDepthStencilTarget() const { return m_DepthStencilTarget; }
    bool SetDepthStencilSlice(int32_t slice);
    // 0 without a depth-stencil target.
    int32_t GetDepthStencilSlice() const { return m_DepthStencilTarget.empty() ? 0 : m_DepthStencilSlice; }

    void SetMipSlice(uint32_t mipSlice) { m_MipSlice = mipSlice; }
    uint32_t GetMipSlice() const { return m_MipSlice; }

    // Layered passes write all slices at once, multiview passes several views. Never both.
    bool SetLayered(bool layered);
    bool IsLayered() const { return m_Layered; }
    bool SetMultiviewSliceCount(uint32_t count);
    uint32_t GetMultiviewSliceCount() const { return m_MultiviewSliceCount; }
    bool IsMultiview() const { return m_MultiviewSliceCount > 0; }

    // Nothing is attached.
    bool IsEmpty() const { return m_DepthStencilTarget.empty() && m_RenderTargets.empty(); }

    const vSize& GetSize() const { return m_Size; }
    void SetSize(const vSize& size) { m_Size = size; }
    void SetSizeFrom(const vNEPassSystemTextureDesc& desc);
    // Whether such a target can be attached beside the others.
    bool MatchesSize(const vNEPassSystemTextureDesc& desc) const;

    // Appends the depth-stencil target, then the colour targets.
    void CollectTargetNames(std::vector<std::string>& names) const;

    // Turns the factory's names of the back buffers into those that the renderer knows, just before
    // printing.
    void ResolveEyeNames();
    // The same for one name, wherever it stands in a pass.
    static void ResolveEyeName(std::string& name);

    // Writes the members into the pass that the caller opened.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    std::vector<vRenderTarget> m_RenderTargets;
    uint32_t m_MipSlice = 0;
    std::string m_DepthStencilTarget;
    int32_t m_DepthStencilSlice = -1;  // all
    uint32_t m_MultiviewSliceCount = 0;
    bool m_Layered = false;
    vSize m_Size;
};
