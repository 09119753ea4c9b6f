#pragma once
#include <array>
#include <cstdint>
#include <string>

#include "model/vNEPassSystemFBOStack.h"
#include "model/vNEPassSystemTextureDesc.h"
#include "vNEScope.h"

class vNEFrame;

// The frame buffers that passes draw into, in terms of target names. Part of vNEFrame.
//
// A new frame buffer has the size of the current one. Where a target is asked for, "Auto" stands for a
// temporary one of fitting size and format, a name that the pool doesn't know makes a new target of that
// name, and an empty name attaches nothing.
class vNEFrameBuffers {
public:
    enum EPart : uint32_t { eColor, eDepth, eColorAndDepth };

    explicit vNEFrameBuffers(vNEFrame& frame);

    vNEScope _PushFBO(const std::string& color, const std::string& depth, uint32_t samples,
                      uint32_t colorSlice = 0, uint32_t depthSlice = 0, uint32_t mipSlice = 0);
    // Bound to all slices of its targets.
    vNEScope _PushLayeredFBO(const std::string& color, const std::string& depth, uint32_t samples,
                             uint32_t mipSlice = 0);
    // With the first colour target of the current frame buffer, its depth target, or both.
    vNEScope _PushFBOFromCurrent(EPart part);
    // A copy, targets included.
    vNEScope _PushFBO(const vNEPassSystemFBO& fbo);
    // Bound to one slice of the current frame buffer's targets.
    vNEScope _PushSliceOfCurrentFBO(int32_t slice);

    // Changes to the current frame buffer

    // Its index among the colour targets, -1 when nothing was attached.
    int32_t _AttachColorBuffer(const std::string& name, uint32_t slice = 0);
    // At a location of vNEPassSystemGBufferOutputs. An empty name stands for the frame's own map of that
    // output. The target must exist.
    void _AttachColorBufferAt(uint32_t location, const std::string& name = {});
    void _SetZBuffer(const std::string& name, uint32_t slice = 0);

    // Questions about the current frame buffer

    const vNEPassSystemFBO& GetCurrentFBO() const { return m_Stack.GetCurrentFBOConst(); }
    // Describes a target of its size, samples and layers.
    vNEPassSystemTextureDesc _DescribeLikeCurrentFBO(vTextureFormat::Type format) const;
    // Width and height in pixels.
    std::array<float, 2> _GetCurrentFBOSize() const;
    // Its size in fractions of the viewport: axis 0 x, 1 y, 2 the smaller of both.
    float _GetViewportScale(uint32_t axis) const;
    // Empty without such a target. A copy: attaching and pushing move the names.
    std::string _GetColorBufferName(uint32_t index) const;
    uint32_t _GetColorBufferSlice(uint32_t index) const;
    bool _IsMRT() const { return GetCurrentFBO().GetRenderTargetCount() > 1; }

    // Formats, names and sizes

    // kind: 0 the frame's output, 1 and 2 those of HDRMode
    vTextureFormat::Type _GetColorFormat(int32_t kind) const;
    vTextureFormat::Type _GetShadowMapFormat() const;
    const std::string& _GetMainColorBufferName() const;
    // "_Left" and so on for the eye in work; nothing for a mono view.
    const char* _GetEyeSuffix() const;
    // The pixels of a target or frame buffer whose size may follow that of others.
    std::array<float, 2> _ResolveSize(vNEPassSystemTextureDesc::ESizeMode mode, float width, float height,
                                      const std::string& reference) const;
    // How many levels a chain of halved depth maps has.
    static uint32_t _GetHiZMipCount(uint32_t maximum, uint32_t width, uint32_t height);

    vNEPassSystemFBOStack m_Stack;

private:
    struct vBinding {
        uint32_t m_ColorSlice;
        uint32_t m_DepthSlice;
        uint32_t m_MipSlice;
        bool m_Layered;
    };

    vNEScope _PushNew(const std::string& color, const std::string& depth, uint32_t samples,
                      const vBinding& binding);
    vNEScope _EndWithStack();
    bool _IsKnown(const std::string& name) const;
    std::string _AcquireLikeCurrentFBO(const std::string& name, vTextureFormat::Type format);

    vNEFrame& m_Frame;
};

// Takes the target at a location off the current frame buffer, and puts the frame's own map of that output
// back when the scope ends.
class [[nodiscard]] vNEFBOLocationGuard {
public:
    vNEFBOLocationGuard(vNEFrame& frame, uint32_t location);
    vNEFBOLocationGuard(const vNEFBOLocationGuard&) = delete;
    vNEFBOLocationGuard& operator=(const vNEFBOLocationGuard&) = delete;
    ~vNEFBOLocationGuard();

private:
    vNEFrameBuffers& m_FrameBuffers;
    uint32_t m_Location;
    bool m_WasAttached;
};

// Lets a name of a layered target stand for the slice of the view in work, for the length of the scope.
class [[nodiscard]] vNESliceViewNameScope {
public:
    vNESliceViewNameScope(vNEFrame& frame, std::string& name);
    vNESliceViewNameScope(const vNESliceViewNameScope&) = delete;
    vNESliceViewNameScope& operator=(const vNESliceViewNameScope&) = delete;
    ~vNESliceViewNameScope();

private:
    std::string& m_Name;
    std::string m_Saved;  // empty when nothing was replaced
};
