/*
 * Adds the passes that copy one render target into another. The public methods that take a frame
 * buffer's content or a target pair push a frame buffer around the destination and leave the rest
 * to _Blit, which copies into whatever is current. _Blit tries a plain blit or copy first, then a
 * multisample resolve, then drawing the source with a shader, and as a last resort goes through a
 * temporary target. _BlitTarget alone skips all this and adds its pass directly.
 */
#include "generation/vNETargetCopies.h"

#include <Trowel/KelChecks.h>

#include "generation/vNEMapDrawing.h"

namespace {

// A target and the slice of it that takes part in a copy. Counts as used meanwhile.
struct vEnd {
    vEnd(vNEPassSystemRenderTargetPool& pool, const std::string& name, uint32_t slice)
        : m_Target(pool.GetTarget(pool.FindIndex(name))), m_Slice(slice) {
        pool.UseByName(m_Target.GetName());
        // Captures the pool's target and not this object, so the release doesn't depend on where
        // the vEnd lies.
        m_Use = vNEScope([&pool, &target = m_Target] { pool.Release(target.GetName()); });
    }

    const vNEPassSystemTextureDesc& GetDesc() const { return m_Target.GetDesc(); }
    // The slice after the last one passes too: passes may name it for a target of one slice.
    bool HasSlice() const { return m_Slice <= m_Target.GetSliceNumber(); }

    const vNEPassSystemRenderTarget& m_Target;
    uint32_t m_Slice;
    vNEScope m_Use;
};

// Compares the descriptions and not the resulting pixels: a fixed 1920 x 1080 and a relative size
// that resolves to the same count as different.
bool HaveSameSize(const vNEPassSystemTextureDesc& a, const vNEPassSystemTextureDesc& b) {
    return a.m_Width == b.m_Width && a.m_Height == b.m_Height && a.m_SizeMode == b.m_SizeMode &&
           a.m_SizeReference == b.m_SizeReference;
}

// Reports the failure and gives the result for the caller to return.
bool RefuseTarget() {
    Check_TRUE_Failed__("targetId >= 0", "Invalid Target for Blit");
    return false;
}

void AddBlit(vNEFramePasses& passes, const vEnd& source, const vEnd& target, bool resolve, bool copy,
             uint32_t layerCount, bool allSlices) {
    vNEPassBlit pass(resolve ? "Resolve" : "Blit", resolve, copy);
    pass.m_Source = source.m_Target.GetName();
    pass.m_Destination = target.m_Target.GetName();
    pass.m_SourceSlice = source.m_Slice;
    pass.m_DestinationSlice = target.m_Slice;
    pass.m_Filter = "Nearest";
    pass.m_AllSlices = allSlices;
    // Without layers one pass uses the slices of the two ends. Otherwise those are replaced layer
    // by layer: a count of 2 adds the passes 0 to 0 and 1 to 1.
    if (layerCount == 0) {
        passes._AddPass(pass);
    }
    for (uint32_t layer = 0; layer < layerCount; ++layer) {
        pass.m_SourceSlice = pass.m_DestinationSlice = layer;
        passes._AddPass(pass);
    }
}

}  // namespace

void vNETargetCopies::_BlitToCurrentFBO(const std::string& source, uint32_t sourceSlice) {
    _Blit(source, sourceSlice, false);
}

// False when it can't be done. The copy through a temporary target isn't copied through another one.
bool vNETargetCopies::_Blit(const std::string& sourceName, uint32_t sourceSlice, bool isNested) {
    vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    if (pool.FindIndex(sourceName) < 0) {
        return false;
    }
    const vEnd source(pool, sourceName, sourceSlice);
    // The kind of the source picks the destination: depth goes to the depth target, colour to the
    // first colour target.
    const bool isDepth = source.m_Target.IsDepth();
    const vNEPassSystemFBO& fbo = m_FrameBuffers.GetCurrentFBO();
    const std::string targetName =
        isDepth ? fbo.GetDepthStencilTarget() : m_FrameBuffers._GetColorBufferName(0);
    const vEnd target(
        pool, targetName,
        isDepth ? static_cast<uint32_t>(fbo.GetDepthStencilSlice()) : m_FrameBuffers._GetColorBufferSlice(0));
    if (pool.FindIndex(targetName) < 0 || target.m_Target.IsDepth() != isDepth) {
        return RefuseTarget();
    }
    if (!source.HasSlice()) {
        Check_TRUE_Failed__("iSourceSlice <= sourceTexture.GetSliceNumber()",
                            "Invalid source slice for Blit");
        return false;
    }
    if (!target.HasSlice()) {
        Check_TRUE_Failed__("targetSlice <= targetTexture.GetSliceNumber()", "Invalid target slice for Blit");
        return false;
    }

    const vNEPassSystemTextureDesc& from = source.GetDesc();
    const vNEPassSystemTextureDesc& to = target.GetDesc();
    const bool sameSize = HaveSameSize(from, to);
    // Stays 0 outside of multiview or for a source of one layer, which means a single pass with
    // the given slices.
    const uint32_t layerCount = m_State.m_MultiviewSliceCount > 0 && from.m_Depth > 1 ? from.m_Depth : 0;
    if (from.m_SampleCount == to.m_SampleCount && from.m_MipLevels == to.m_MipLevels) {
        // A raw copy can't convert, so format and size have to agree. It takes the layers in one
        // pass by allSlices, hence the layer count of 0; a blit needs a pass for each.
        const bool isCopy = !source.m_Target.IsNamedPersistent() && !target.m_Target.IsNamedPersistent() &&
                            !isDepth && from.m_Format == to.m_Format && sameSize;
        AddBlit(m_Passes, source, target, false, isCopy, isCopy ? 0 : layerCount, isCopy && layerCount > 0);
        return true;
    }
    // A resolve merges samples, for example 4 into 1, but doesn't scale.
    if (from.m_SampleCount > 1 && to.m_SampleCount == 1 && sameSize) {
        AddBlit(m_Passes, source, target, true, false, layerCount, false);
        return true;
    }
    // What is left, such as 1 sample into 4 or different mip counts, is drawn by a shader that
    // reads the source.
    if (!source.m_Target.IsNamedPersistent()) {
        vNEMapDrawing(m_Frame)._DrawMap(source.m_Target.GetName(), vNEMapDrawing::eReplace,
                                        vNEMapDrawing::s_Whole, sourceSlice);
        return true;
    }
    // Shaders can't read what the renderer itself provides, so they read a copy.
    if (isNested) {
        return RefuseTarget();
    }
    // Becomes the current frame buffer, so the nested call copies into it. Its single sample lets
    // a multisampled source be resolved when the sizes agree.
    vNEScope temporary = m_FrameBuffers._PushFBO("Auto", {}, 1);
    const std::string copy = m_FrameBuffers._GetColorBufferName(0);
    if (!_Blit(sourceName, sourceSlice, true)) {
        return false;
    }
    // The draw must go to the caller's frame buffer again. The name of the copy was taken before
    // this, while its target was still current.
    temporary.End();
    vNEMapDrawing(m_Frame)._DrawMap(copy, vNEMapDrawing::eReplace);
    return true;
}

void vNETargetCopies::_CopyTarget(const std::string& source, const std::string& target, uint32_t sourceSlice,
                                  uint32_t samples) {
    // Held until the end of the method, so the caller's frame buffer is current again on return.
    const vNEScope fbo = m_FrameBuffers._PushFBO(target, {}, samples);
    _BlitToCurrentFBO(source, sourceSlice);
}

// The names go into the pass as they are, without the lookups, slice checks and resolve of _Blit.
void vNETargetCopies::_BlitTarget(const std::string& source, const std::string& target) {
    vNEPassBlit pass("Blit", false, false);
    pass.m_Source = source;
    pass.m_Destination = target;
    m_Passes._AddPass(pass);
}

void vNETargetCopies::_CopyColorBufferTo(const std::string& target, uint32_t colorIndex) {
    const std::string source = m_FrameBuffers._GetColorBufferName(colorIndex);
    if (target.empty() || source.empty()) {
        return;
    }
    // Slice and sample count are read here, before _CopyTarget pushes its own frame buffer.
    _CopyTarget(source, target, m_FrameBuffers._GetColorBufferSlice(colorIndex),
                m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
}

void vNETargetCopies::_CopyDepthBufferTo(const std::string& target) {
    const std::string source = m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
    if (target.empty() || source.empty()) {
        return;
    }
    // A frame buffer without a colour target: _Blit sees a depth source and writes to the depth
    // target.
    const vNEScope fbo =
        m_FrameBuffers._PushFBO({}, target, m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
    _BlitToCurrentFBO(source, 0);
}
