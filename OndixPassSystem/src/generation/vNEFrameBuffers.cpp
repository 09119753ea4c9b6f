/*
 * Keeps the stack of frame buffers that generators draw into, and works out names, formats and
 * sizes from the one on top. A push returns a scope that takes the stack back to its former
 * height, so scopes must end in the reverse order of their pushes. Attaching by name uses a target
 * that the pool knows, or acquires one described like the current frame buffer; that is why a new
 * frame buffer is pushed before its targets are attached. The guards at the end change a location
 * or a name for a while and put it back.
 */
#include "generation/vNEFrameBuffers.h"

#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cmath>

#include "generation/vNEFrame.h"
#include "viewdata/vNEShadows.h"

namespace {

constexpr uint32_t s_ColorLocation = vNEPassSystemGBufferOutputs::eColor;

// Asks for a target without naming one: _IsKnown always rejects it, and _AcquireLikeCurrentFBO
// passes an empty name to the pool in its place.
constexpr std::string_view s_Auto = "Auto";

}  // namespace

vNEFrameBuffers::vNEFrameBuffers(vNEFrame& frame) : m_Frame(frame) {
    m_Stack.SetPool(&frame.m_Resources.m_Pool);
}

// For the frame buffer that was pushed last.
vNEScope vNEFrameBuffers::_EndWithStack() {
    // The count is the height before the push. If a push took the stack from 2 to 3, the scope
    // pops until 2 are left, including anything pushed later and not yet popped. The lambda holds
    // this object, so the scope mustn't outlive it.
    return vNEScope([this, count = m_Stack.GetFBOCount() - 1] {
        // This scope's frame buffer has already been popped by someone else. The mismatch is
        // reported, and the loop below finds nothing to do.
        if (m_Stack.GetFBOCount() <= count) {
            static constexpr const char* s_Text =
                "Pass System error(_PopFBO): probably a call to _PushFBO is missing";
            ONK::LogDefault(4, "%s\n", s_Text);
            CheckFailure__(s_Text);
        }
        // The lowest frame buffer is never popped, even if the count is 0, so that there is still
        // a current one.
        while (m_Stack.GetFBOCount() > std::max(count, 1)) {
            m_Stack._PopFBO();
        }
    });
}

// Starts from the current frame buffer's description and overrides samples, slice count and mip
// level. Empty names are allowed and leave that part without a target.
vNEScope vNEFrameBuffers::_PushNew(const std::string& color, const std::string& depth, uint32_t samples,
                                   const vBinding& binding) {
    vNEPassSystemFBO fbo;
    m_Stack.DescribeLikeCurrentFBOWithSamples(fbo, static_cast<int>(samples));
    fbo.SetMultiviewSliceCount(m_Frame.m_State.m_MultiviewSliceCount);
    if (binding.m_Layered) {
        fbo.SetLayered(true);
    }
    fbo.SetMipSlice(binding.m_MipSlice);
    // The names may belong to what gets changed.
    const std::string colorName = color;
    const std::string depthName = depth;
    vNEScope scope = _PushFBO(fbo);
    // An automatic depth target is described like the frame buffer as it stands at that moment, so
    // the colour must be attached before it. In the other cases the depth goes first.
    if (depthName == s_Auto) {
        _AttachColorBuffer(colorName, binding.m_ColorSlice);
        _SetZBuffer(depthName, binding.m_DepthSlice);
    } else {
        _SetZBuffer(depthName, binding.m_DepthSlice);
        _AttachColorBuffer(colorName, binding.m_ColorSlice);
    }
    return scope;
}

vNEScope vNEFrameBuffers::_PushFBO(const std::string& color, const std::string& depth, uint32_t samples,
                                   uint32_t colorSlice, uint32_t depthSlice, uint32_t mipSlice) {
    return _PushNew(color, depth, samples, {colorSlice, depthSlice, mipSlice, false});
}

vNEScope vNEFrameBuffers::_PushLayeredFBO(const std::string& color, const std::string& depth,
                                          uint32_t samples, uint32_t mipSlice) {
    return _PushNew(color, depth, samples, {0, 0, mipSlice, true});
}

// A part that isn't wanted stays an empty name, for which nothing is attached. Of the colour
// targets only the first is taken over; the mip level and the sample count are kept.
vNEScope vNEFrameBuffers::_PushFBOFromCurrent(EPart part) {
    const vNEPassSystemFBO& current = GetCurrentFBO();
    std::string color;
    std::string depth;
    vBinding binding{0, 0, current.GetMipSlice(), false};
    if (part != eDepth) {
        color = _GetColorBufferName(0);
        binding.m_ColorSlice = _GetColorBufferSlice(0);
    }
    if (part != eColor) {
        depth = current.GetDepthStencilTarget();
        binding.m_DepthSlice = static_cast<uint32_t>(current.GetDepthStencilSlice());
    }
    return _PushNew(color, depth, current.GetSize().m_SampleCount, binding);
}

vNEScope vNEFrameBuffers::_PushFBO(const vNEPassSystemFBO& fbo) {
    m_Stack._PushFBO(fbo);
    return _EndWithStack();
}

vNEScope vNEFrameBuffers::_PushSliceOfCurrentFBO(int32_t slice) {
    m_Stack.PushFBOFromCurrent(slice);
    return _EndWithStack();
}

bool vNEFrameBuffers::_IsKnown(const std::string& name) const {
    return name != s_Auto && m_Frame.m_Resources.m_Pool.FindIndex(name) >= 0;
}

std::string vNEFrameBuffers::_AcquireLikeCurrentFBO(const std::string& name, vTextureFormat::Type format) {
    return m_Frame.m_Resources._AcquireRenderTarget(name == s_Auto ? std::string() : name,
                                                    _DescribeLikeCurrentFBO(format));
}

// Gives -1 for an empty name and attaches nothing, else what the stack returns. A name that the
// pool doesn't know gets a new target in the format of kind 0.
int32_t vNEFrameBuffers::_AttachColorBuffer(const std::string& name, uint32_t slice) {
    if (name.empty()) {
        return -1;
    }
    const std::string target = _IsKnown(name) ? name : _AcquireLikeCurrentFBO(name, _GetColorFormat(0));
    return m_Stack.AttachColorBuffer(s_ColorLocation, target, static_cast<int32_t>(slice));
}

void vNEFrameBuffers::_AttachColorBufferAt(uint32_t location, const std::string& name) {
    const auto& outputs = m_Frame.m_Targets.m_Outputs;
    // An empty name stands for the map that belongs to the location, but only above the colour
    // location and within m_Outputs. The location guard relies on this to attach a map again.
    const bool isOwnMap = name.empty() && location > s_ColorLocation && location < outputs.size();
    const std::string target = isOwnMap ? outputs[location] : name;
    m_Stack.AttachColorBuffer(location, target, 0);
}

void vNEFrameBuffers::_SetZBuffer(const std::string& name, uint32_t slice) {
    if (name.empty()) {
        return;
    }
    // A known target is attached without a release, since it wasn't acquired here.
    if (_IsKnown(name)) {
        m_Stack.SetZBuffer(name, static_cast<int32_t>(slice));
        return;
    }
    const std::string target = _AcquireLikeCurrentFBO(name, m_Frame.m_Settings.m_DepthFormat);
    m_Stack.SetZBuffer(target, static_cast<int32_t>(slice));
    // From here on the frame buffer alone holds it. Colour targets stay reserved for the whole group instead.
    m_Frame.m_Resources.m_Pool.Release(target);
}

vNEPassSystemTextureDesc vNEFrameBuffers::_DescribeLikeCurrentFBO(vTextureFormat::Type format) const {
    vNEPassSystemTextureDesc desc;
    m_Stack.DescribeLikeCurrentFBO(desc);
    desc.m_Format = format;
    return desc;
}

// A relative size is a factor on its reference, which may itself be relative, so factors multiply
// along the chain until a fixed size or an unknown name, which stands for the viewport. Half of a
// target that is half of a viewport 1920 wide gives 0.5 * 0.5 * 1920 = 480.
std::array<float, 2> vNEFrameBuffers::_ResolveSize(vNEPassSystemTextureDesc::ESizeMode mode, float width,
                                                   float height, const std::string& reference) const {
    const vNEPassSystemRenderTargetPool& pool = m_Frame.m_Resources.m_Pool;
    const std::string* next = &reference;
    // Each target can follow another one at most once.
    for (int i = 0; mode != vNEPassSystemTextureDesc::FixedSize && i <= pool.GetTargetCount(); ++i) {
        // The loop allows one turn more than there are targets, for the final step to the
        // viewport: a chain of three targets takes four turns. References that run in a circle end
        // there too.
        const int index = pool.FindIndex(*next);
        if (index < 0) {
            // The viewport is cut to whole pixels before it is scaled: half of 1280.6 gives 640,
            // not 640.3.
            width *= std::trunc(m_Frame.m_Settings.m_ViewportSize[0]);
            height *= std::trunc(m_Frame.m_Settings.m_ViewportSize[1]);
            break;
        }
        const vNEPassSystemTextureDesc& desc = pool.GetTarget(index).GetDesc();
        width *= desc.m_Width;
        height *= desc.m_Height;
        mode = desc.m_SizeMode;
        next = &desc.m_SizeReference;
    }
    return {width, height};
}

std::array<float, 2> vNEFrameBuffers::_GetCurrentFBOSize() const {
    const vNEPassSystemFBO::vSize& size = GetCurrentFBO().GetSize();
    return _ResolveSize(size.m_SizeMode, size.m_Width, size.m_Height, size.m_SizeReference);
}

// Axis 0 is the width, 1 the height, 2 the smaller of both scales; others give 1. A frame buffer
// of 960 by 1080 for a viewport of 1920 by 1080 gives 0.5, 1 and 0.5. An empty viewport counts as
// scale 1, which avoids a division by zero.
float vNEFrameBuffers::_GetViewportScale(uint32_t axis) const {
    const std::array<float, 2> size = _GetCurrentFBOSize();
    const std::array<float, 2>& viewport = m_Frame.m_Settings.m_ViewportSize;
    const auto getScale = [&](size_t i) { return viewport[i] == 0.0f ? 1.0f : size[i] / viewport[i]; };
    switch (axis) {
        case 0:
        case 1:
            return getScale(axis);
        case 2:
            return std::min(getScale(0), getScale(1));
        default:
            return 1.0f;
    }
}

// An index past the last target gives an empty name, which the attaching methods take as no
// target.
std::string vNEFrameBuffers::_GetColorBufferName(uint32_t index) const {
    const vNEPassSystemFBO& fbo = GetCurrentFBO();
    return index < fbo.GetRenderTargetCount() ? fbo.GetRenderTarget(index).m_Name : std::string();
}

uint32_t vNEFrameBuffers::_GetColorBufferSlice(uint32_t index) const {
    return static_cast<uint32_t>(GetCurrentFBO().GetRenderTargetSlice(index));
}

// Kinds 1 and 2 name a float format outright. Kind 0 follows the frame: half float for HDR output,
// else sRGB in colour mode 1, else plain RGBA8. A negative kind follows HDR output too but ignores
// the colour mode, so -1 gives RGBA8 where 0 would give sRGB.
vTextureFormat::Type vNEFrameBuffers::_GetColorFormat(int32_t kind) const {
    if (kind == 1 || (kind <= 0 && m_Frame.m_Algo.HDROutput)) {
        return vTextureFormat::RGBA16F;
    }
    if (kind == 2) {
        return vTextureFormat::RGBA32F;
    }
    return kind == 0 && m_Frame.m_Stacks._GetCurrentColorMode() == 1 ? vTextureFormat::RGBA8_SRGB
                                                                     : vTextureFormat::RGBA8;
}

// Without shadow data, or with a mode other than 0 and 1, the result is D32F.
vTextureFormat::Type vNEFrameBuffers::_GetShadowMapFormat() const {
    if (m_Frame.m_Shadows) {
        switch (m_Frame.m_Shadows->m_Settings.m_DepthMapFormatMode) {
            case 0:
                return vTextureFormat::D24;
            case 1:
                return m_Frame.m_Settings.m_DepthFormat;
            default:
                break;
        }
    }
    return vTextureFormat::D32F;
}

const std::string& vNEFrameBuffers::_GetMainColorBufferName() const {
    return m_Frame.m_Algo.MSAASamples < 2 ? m_Frame.m_Targets.m_MainColor : m_Frame.m_Targets.m_MainColorMSAA;
}

const char* vNEFrameBuffers::_GetEyeSuffix() const {
    // Indexed by m_Eye: 0 adds nothing, 2 gives "_Right". A number past the end adds nothing
    // either.
    static constexpr std::array s_Suffixes = {"", "_Left", "_Right", "_InnerLeft", "_InnerRight"};
    const uint32_t eye = m_Frame.m_State.m_Eye;
    return eye < s_Suffixes.size() ? s_Suffixes[eye] : "";
}

// Halves both sides, rounding down, while both are above 8, and counts the levels including the
// first. 1920 by 1080 shrinks in seven steps to 15 by 8, which gives 8 levels; a maximum of 5 cuts
// that to 5.
uint32_t vNEFrameBuffers::_GetHiZMipCount(uint32_t maximum, uint32_t width, uint32_t height) {
    uint32_t count = 1;
    for (; width > 8 && height > 8; width /= 2, height /= 2) {
        ++count;
    }
    return std::min(count, maximum);
}

// Keeps a location free while the guard lives. Whether it was attached must be noted before the
// detach, as the destructor decides by it.
vNEFBOLocationGuard::vNEFBOLocationGuard(vNEFrame& frame, uint32_t location)
    : m_FrameBuffers(frame.m_FrameBuffers),
      m_Location(location),
      m_WasAttached(m_FrameBuffers.m_Stack.HasColorBuffer(location)) {
    if (m_WasAttached) {
        m_FrameBuffers.m_Stack.DetachColorBuffer(location);
    }
}

vNEFBOLocationGuard::~vNEFBOLocationGuard() {
    const bool isAttached = m_FrameBuffers.m_Stack.HasColorBuffer(m_Location);
    if (isAttached && !m_WasAttached) {
        m_FrameBuffers.m_Stack.DetachColorBuffer(m_Location);
    } else if (!isAttached && m_WasAttached) {
        // No name was remembered: this attaches the location's own map from m_Outputs. The guard
        // therefore suits locations above the colour one whose target is that map.
        m_FrameBuffers._AttachColorBufferAt(m_Location);
    }
}

// Swaps the caller's string for the name of the current view's slice. The string is held by
// reference and must outlive the scope. If the pool gives no slice name, the string stays as it is
// and m_Saved stays empty, which tells the destructor to restore nothing.
vNESliceViewNameScope::vNESliceViewNameScope(vNEFrame& frame, std::string& name) : m_Name(name) {
    const std::string& slice = frame.m_Resources.m_Pool.AcquireSlice(name, frame.m_State.m_View);
    if (!slice.empty()) {
        m_Saved = std::exchange(m_Name, slice);
    }
}

vNESliceViewNameScope::~vNESliceViewNameScope() {
    if (!m_Saved.empty()) {
        m_Name = std::move(m_Saved);
    }
}
