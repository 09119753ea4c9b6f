/*
 * Turns requests for passes and clears into the lists of passes held by the groups. A pass is
 * cloned, stamped from the frame's stacks and the settings kept here, and appended to the last
 * group. With merging on, clears wait in m_PendingClears until a pass is added or they are
 * flushed; with merging off, a clear becomes a pass at once. The stamping happens inside _AddPass,
 * so frame buffers, options and modes have to be set before that call and may be undone right
 * after it.
 */
#include "generation/vNEFramePasses.h"

#include <Anvil/vRasterizerManager.h>

#include <algorithm>

#include "generation/vNEFrame.h"

namespace {

constexpr const char* s_MultiviewOption = "MultiviewSinglePass";

constexpr uint32_t s_DepthAndStencil = vNEPassClear::Depth | vNEPassClear::Stencil;

const KelRurColorf s_White(1.0f, 1.0f, 1.0f, 1.0f);

// One of the current frame buffer's targets, in a frame buffer of its own.
struct vClearedPart {
    vNEPassSystemFBO m_FBO;
    uint32_t m_Flags;
    int32_t m_Slice;
};

// Depth goes first and the colour targets follow in their order, which _EmitClear relies on when
// it joins the flags. A clear of everything on a frame buffer with depth and two colour targets
// gives three parts; without a depth target it gives two.
std::vector<vClearedPart> GetClearedParts(const vNEPassSystemFBO& fbo, uint32_t flags) {
    vNEPassSystemFBO bare;
    bare.SetSize(fbo.GetSize());
    bare.SetMipSlice(fbo.GetMipSlice());
    bare.SetMultiviewSliceCount(fbo.GetMultiviewSliceCount());

    std::vector<vClearedPart> parts;
    if (flags & s_DepthAndStencil && !fbo.GetDepthStencilTarget().empty()) {
        vClearedPart& part = parts.emplace_back(bare, flags & s_DepthAndStencil, fbo.GetDepthStencilSlice());
        part.m_FBO.SetDepthStencilTarget(fbo.GetDepthStencilTarget(), part.m_Slice);
    }
    if (flags & vNEPassClear::Color) {
        for (const vNEPassSystemFBO::vRenderTarget& target : fbo.GetRenderTargets()) {
            vClearedPart& part = parts.emplace_back(bare, vNEPassClear::Color, target.m_Slice);
            part.m_FBO.AddRenderTarget(target.m_Location, target.m_Name, target.m_Slice);
        }
    }
    return parts;
}

}  // namespace

vNEFramePasses::vNEFramePasses(vNEFrame& frame) : m_GPUMask(vRasterizerManager::s_SLIVR), m_Frame(frame) {}

void vNEFramePasses::_BeginPassGroup(const std::string& name) {
    m_Groups.push_back({name, {}});
}

void vNEFramePasses::_EndPassGroup() {
    // The waiting clears may name targets of this group, so they become its last passes before the
    // pool moves on.
    _FlushClears();
    m_Frame.m_Resources.m_Pool.NewFrame();
}

void vNEFramePasses::_AddPass(const vNEPass& pass) {
    std::unique_ptr<vNEPass> added = pass.Clone();
    // A pass whose Clone gives nothing is dropped before the waiting clears are applied to it.
    if (!added) {
        return;
    }
    const vNEFrameStacks& stacks = m_Frame.m_Stacks;
    m_Frame.m_FrameBuffers.m_Stack.AddMRTLocationOptions(*added);
    added->m_CameraIndex = static_cast<uint32_t>(stacks._GetCurrentCamera());
    added->m_PassFilter = stacks._GetCurrentPassFilter();
    added->m_ColorMode = stacks._GetCurrentColorMode();
    added->m_GPUMask = m_GPUMask;
    for (const vNEFilter::EType type : stacks.GetRequiredFilters()) {
        added->AddRequiredFilter(type);
    }
    for (const auto& [name, value] : m_GlobalOptions) {
        added->SetShaderOption(name, value);
    }
    if (added->m_ColorMode == 1) {
        added->SetShaderOption("SRGB", 1);
    }
    if (m_Frame.m_State.m_ViewportMode == vNEFrameState::eViewportRectangle) {
        added->SetViewport(m_Frame.m_Settings.m_Viewport);
    }
    // Comes after the stamping, so that ApplyToPass sees the finished pass, and before _Append, so
    // that the clears it returns run ahead of the drawing.
    if (m_PendingClears.IsEnabled()) {
        _AddClearPasses(m_PendingClears.ApplyToPass(*added));
    }
    _Append(std::move(added));
}

void vNEFramePasses::_AddPassInto(const vNEPass& pass, const std::string& target) {
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(target, {}, 1);
    _AddPass(pass);
}

void vNEFramePasses::_Append(std::unique_ptr<vNEPass> pass) {
    // Passes may arrive before any group was begun; back() needs one to exist.
    if (m_Groups.empty()) {
        _BeginPassGroup("Default");
    }
    m_Groups.back().m_Passes.push_back(std::move(pass));
}

// Appends directly instead of through _AddPass, which would apply the waiting clears to these
// passes in turn. Camera and GPU mask are those of the moment the passes are made, not of the
// _Clear call.
void vNEFramePasses::_AddClearPasses(vNEPassSystemClearValues::vClearPasses passes) {
    for (std::unique_ptr<vNEPassClear>& pass : passes) {
        pass->m_CameraIndex = static_cast<uint32_t>(m_Frame.m_Stacks._GetCurrentCamera());
        pass->m_GPUMask = m_GPUMask;
        _Append(std::move(pass));
    }
}

void vNEFramePasses::_SetGlobalShaderOption(std::string_view name, uint16_t value) {
    m_GlobalOptions.insert_or_assign(std::string(name), value);
}

void vNEFramePasses::_RemoveGlobalShaderOption(std::string_view name) {
    const auto option = m_GlobalOptions.find(name);
    if (option != m_GlobalOptions.end()) {
        m_GlobalOptions.erase(option);
    }
}

vNEScope vNEFramePasses::_PushGlobalShaderOption(std::string_view name, uint16_t value) {
    // Empty means that the option didn't exist, which differs from a value of 0. With the option
    // at 1, pushing 2 brings back 1 at the end; without it, the end removes it. Nested scopes for
    // one name have to end in reverse order.
    std::optional<uint16_t> previous;
    if (const auto option = m_GlobalOptions.find(name); option != m_GlobalOptions.end()) {
        previous = option->second;
    }
    _SetGlobalShaderOption(name, value);
    return vNEScope([this, name = std::string(name), previous] {
        if (previous) {
            _SetGlobalShaderOption(name, *previous);
        } else {
            _RemoveGlobalShaderOption(name);
        }
    });
}

void vNEFramePasses::_SetMultiviewSliceCount(uint32_t count) {
    m_Frame.m_State.m_MultiviewSliceCount = count;
    if (count > 0) {
        _SetGlobalShaderOption(s_MultiviewOption, static_cast<uint16_t>(count));
    } else {
        _RemoveGlobalShaderOption(s_MultiviewOption);
    }
}

void vNEFramePasses::_Clear(const KelRurColorf& color, float depth, int32_t stencil, uint32_t flags) {
    if (!m_PendingClears.IsEnabled()) {
        _EmitClear(color, depth, stencil, flags);
        return;
    }
    const vNEPassSystemFBO& fbo = m_Frame.m_FrameBuffers.GetCurrentFBO();
    const uint32_t filter = m_Frame.m_Stacks._GetCurrentPassFilter();
    const uint32_t colorMode = m_Frame.m_Stacks._GetCurrentColorMode();
    if (flags & s_DepthAndStencil) {
        // A layered frame buffer has no single slice to record, so -1 goes in its place.
        const int32_t slice = fbo.IsLayered() ? -1 : fbo.GetDepthStencilSlice();
        m_PendingClears.Set(fbo.GetDepthStencilTarget(), filter, slice, 0, color, depth, stencil,
                            flags & s_DepthAndStencil, colorMode);
    }
    if (flags & vNEPassClear::Color) {
        for (const vNEPassSystemFBO::vRenderTarget& target : fbo.GetRenderTargets()) {
            m_PendingClears.Set(target.m_Name, filter, fbo.IsLayered() ? -1 : target.m_Slice,
                                fbo.GetMipSlice(), color, depth, stencil, vNEPassClear::Color, colorMode);
        }
    }
}

// Reached with merging off, so _AddPass doesn't touch the waiting clears here. A layered frame
// buffer takes one pass, and so do targets that share a slice; otherwise there is one pass per
// target. Without layers, flags that match no target add nothing.
void vNEFramePasses::_EmitClear(const KelRurColorf& color, float depth, int32_t stencil, uint32_t flags) {
    const vNEPassSystemFBO& fbo = m_Frame.m_FrameBuffers.GetCurrentFBO();
    vNEPassClear pass;
    pass.m_Color = color;
    pass.m_Depth = depth;
    pass.m_Stencil = stencil;
    pass.m_MultiviewSliceCount = fbo.GetMultiviewSliceCount();
    if (fbo.IsLayered()) {
        pass.m_Flags = flags;
        pass.m_Slice = vNEPassClear::s_AllSlices;
        _AddPass(pass);
        return;
    }
    const std::vector<vClearedPart> parts = GetClearedParts(fbo, flags);
    if (parts.empty()) {
        return;
    }
    pass.m_Slice = static_cast<uint32_t>(parts.front().m_Slice);
    if (std::ranges::all_of(parts, [&](const auto& part) { return part.m_Slice == parts[0].m_Slice; })) {
        // A depth part can only be at the front, and colour parts have equal flags, so these two
        // cover all parts. Depth and two colours at slice 2 give one pass with both kinds of
        // flags; a lone part is joined with itself.
        pass.m_Flags = parts.front().m_Flags | parts.back().m_Flags;
        _AddPass(pass);
        return;
    }
    // One pass clears the same slice of all its targets.
    for (const vClearedPart& part : parts) {
        // Makes the part the current frame buffer while _AddPass runs, so the pass has one target.
        // Depth at slice 0 and colour at slice 3 give two passes. The parts are copies, so pushing
        // can't move the names they hold.
        const vNEScope single = m_Frame.m_FrameBuffers._PushFBO(part.m_FBO);
        pass.m_Flags = part.m_Flags;
        pass.m_Slice = static_cast<uint32_t>(part.m_Slice);
        _AddPass(pass);
    }
}

void vNEFramePasses::_ClearAll(const KelRurColorf& color, float depth, int32_t stencil) {
    _Clear(color, depth, stencil, vNEPassClear::Color | s_DepthAndStencil);
}

void vNEFramePasses::_ClearColor(const KelRurColorf& color) {
    _Clear(color, 1.0f, 0, vNEPassClear::Color);
}

void vNEFramePasses::_ClearDepth(float depth) {
    _Clear(s_White, depth, 0, vNEPassClear::Depth);
}

void vNEFramePasses::_ClearDepthStencil(float depth, int32_t stencil) {
    _Clear(s_White, depth, stencil, s_DepthAndStencil);
}

void vNEFramePasses::_ClearStencil(int32_t stencil) {
    _Clear(s_White, 1.0f, stencil, vNEPassClear::Stencil);
}

void vNEFramePasses::_ClearTarget(const std::string& target, const KelRurColorf& color) {
    // With merging on, the clear is noted under the target's name and so outlasts this scope.
    const vNEScope fbo = m_Frame.m_FrameBuffers._PushFBO(target, {}, 1);
    _ClearColor(color);
}

void vNEFramePasses::_FlushClears() {
    _AddClearPasses(m_PendingClears.Assign());
}

void vNEFramePasses::_SetClearMerging(bool merge) {
    if (merge != m_PendingClears.IsEnabled()) {
        // Flushing first puts the waiting clears ahead of the passes added in the new mode. Once
        // merging is off, _AddPass no longer looks at them, and they would be left until a later
        // flush.
        _FlushClears();
        m_PendingClears.SetEnabled(merge);
    }
}

vNEScope vNEFramePasses::_PushClearMerging(bool merge) {
    const bool previous = m_PendingClears.IsEnabled();
    _SetClearMerging(merge);
    return vNEScope([this, previous] { _SetClearMerging(previous); });
}

void vNEFramePasses::_AddImageBarrier(std::string_view name) {
    _AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "Image Barrier(" + std::string(name) + ")"));
}

void vNEFramePasses::_AddTextureBarrier(std::string_view name) {
    _AddPass(vNEPassBarrier(vNEPassBarrier::TextureBarrier, "Texture Barrier(" + std::string(name) + ")"));
}

void vNEFramePasses::_AddShaderBarrier(const char* name) {
    _AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess | vNEPassBarrier::UnorderedBuffer, name));
}

vNEMultiviewSinglePassGuard::vNEMultiviewSinglePassGuard(vNEFrame& frame)
    : m_Passes(frame.m_Passes), m_SliceCount(frame.m_State.m_MultiviewSliceCount) {
    // The count was read in the initialiser list, before it drops to 0 here. With 2 views, the
    // option goes now and comes back as 2 at the end; with 0, neither end does anything.
    if (m_SliceCount > 0) {
        m_Passes._EndMultiviewSinglePass();
    }
}

vNEMultiviewSinglePassGuard::~vNEMultiviewSinglePassGuard() {
    if (m_SliceCount > 0) {
        m_Passes._SetMultiviewSliceCount(m_SliceCount);
    }
}
