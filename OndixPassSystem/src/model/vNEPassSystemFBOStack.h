#pragma once
#include <cstdint>
#include <deque>
#include <string>

#include "model/vNEPassSystemFBO.h"

class vNEPass;
class vNEPassSystemRenderTargetPool;

// The frame buffers that techniques render into while a frame is generated; the last one is current. Owned
// by the factory. Everything attached counts as a use in the pool until its frame buffer is popped, so
// temporaries stay reserved meanwhile.
//
// References to a frame buffer stay valid until it is popped. What can't be done is reported, and generation
// goes on.
class vNEPassSystemFBOStack {
public:
    // The pool outlives the stack's use. Without one nothing can be attached.
    void SetPool(vNEPassSystemRenderTargetPool* pool) { m_Pool = pool; }
    void SetSwapchainID(uint8_t id) { m_SwapchainID = id; }

    // Pushes a copy.
    void _PushFBO(const vNEPassSystemFBO& fbo);
    // The bottom one stays.
    void _PopFBO();
    // Pushes the current one bound to a single slice.
    void PushFBOFromCurrent(int32_t slice);

    // With an empty stack the changes to it go nowhere.
    vNEPassSystemFBO& GetCurrentFBO();
    const vNEPassSystemFBO& GetCurrentFBOConst() const;
    // An empty one for an index without a frame buffer.
    const vNEPassSystemFBO& GetFBO(int index) const;
    int GetFBOCount() const { return static_cast<int>(m_FBOs.size()); }

    // The index of the target in the current frame buffer, -1 when it isn't attached.
    int AttachColorBuffer(uint32_t location, const std::string& name, int32_t slice);
    void SetZBuffer(const std::string& name, int32_t slice);
    // Attaches what the frame buffer below the current one has beside its first colour target.
    void AttachColorBuffers();
    void DetachColorBuffer(uint32_t location);
    bool HasColorBuffer(uint32_t location) const;

    // Gives the description the size, samples and layers of the current frame buffer.
    void DescribeLikeCurrentFBO(vNEPassSystemTextureDesc& desc) const;
    // The same for a frame buffer, with a number of samples of its own.
    void DescribeLikeCurrentFBOWithSamples(vNEPassSystemFBO& fbo, int samples) const;

    // Lets the pass render into the current frame buffer and tells its shaders what to write where.
    void AddMRTLocationOptions(vNEPass& pass) const;

    // Forgets the frame buffers and leaves the pool alone.
    void Clear() { m_FBOs.clear(); }

private:
    std::deque<vNEPassSystemFBO> m_FBOs;
    vNEPassSystemFBO m_Discarded;  // stands in for the current one while there is none
    vNEPassSystemRenderTargetPool* m_Pool = nullptr;
    uint8_t m_SwapchainID = 0;
};
