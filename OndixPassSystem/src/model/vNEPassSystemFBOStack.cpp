/*
 * Keeps the nested frame buffers of a frame under generation and adjusts the pool's use counts as
 * targets come and go. A push copies a frame buffer and counts its targets, attaching counts one
 * more, detaching and popping release. Attaching looks the name up in the pool, compares sizes
 * with the current frame buffer and then stores the target. The pool has to be set before the
 * first push, or a later pop releases uses that were never counted. Passes finally take a copy of
 * the current frame buffer, so later changes don't reach them.
 */
#include "model/vNEPassSystemFBOStack.h"

#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "model/vNEPass.h"
#include "model/vNEPassSystemGBufferOutputs.h"
#include "model/vNEPassSystemRenderTargetPool.h"

namespace {

const vNEPassSystemFBO& GetEmptyFBO() {
    // Static, so the reference that callers receive outlives the call.
    static const vNEPassSystemFBO s_Empty;
    return s_Empty;
}

void ReportNoCurrentFBO() {
    ONK::LogDefault(4, "Pass System error : No current FBO");
    CheckFailure__("Pass System error : No current FBO");
}

// Whether the target fits beside what the frame buffer holds. The first one determines the size.
bool TakeOrMatchSize(vNEPassSystemFBO& fbo, const vNEPassSystemRenderTarget& target) {
    // Emptiness decides, not whether a size was set before: once the last target is detached, the
    // next one sets the size anew.
    if (fbo.IsEmpty()) {
        fbo.SetSizeFrom(target.GetDesc());
        return true;
    }
    return fbo.MatchesSize(target.GetDesc());
}

}  // namespace

void vNEPassSystemFBOStack::_PushFBO(const vNEPassSystemFBO& fbo) {
    // The argument may be an element of this same deque, as in PushFBOFromCurrent. Growing a deque
    // at its end leaves references to its elements valid, which a vector wouldn't guarantee.
    const vNEPassSystemFBO& pushed = m_FBOs.emplace_back(fbo);
    if (!m_Pool) {
        return;
    }
    m_Pool->UseByName(pushed.GetDepthStencilTarget());
    for (const auto& target : pushed.GetRenderTargets()) {
        m_Pool->UseByName(target.m_Name);
    }
}

void vNEPassSystemFBOStack::_PopFBO() {
    // Returns before anything is released, so the bottom frame buffer keeps its uses along with
    // its place.
    if (m_FBOs.size() < 2) {
        ONK::LogDefault(4, "Pass System error(_PopFBO): probably a call to _PushFBO is missing\n");
        CheckFailure__("Pass System error(_PopFBO): probably a call to _PushFBO is missing");
        return;
    }
    // The names are read from the frame buffer itself, so the releases come before it is removed.
    if (m_Pool) {
        for (const auto& target : m_FBOs.back().GetRenderTargets()) {
            m_Pool->Release(target.m_Name);
        }
        m_Pool->Release(m_FBOs.back().GetDepthStencilTarget());
    }
    m_FBOs.pop_back();
}

void vNEPassSystemFBOStack::PushFBOFromCurrent(int32_t slice) {
    _PushFBO(GetCurrentFBOConst());
    vNEPassSystemFBO& fbo = m_FBOs.back();
    fbo.SetMultiviewSliceCount(0);  // first, it would refuse the slices
    vNEPassSystemFBO::vSize size = fbo.GetSize();
    // DescribeLikeCurrentFBO passes this count on, so textures described while this frame buffer
    // is current get one layer, even if the copied one had several.
    size.m_LayerCount = 1;
    fbo.SetSize(size);
    for (uint32_t i = 0; i < fbo.GetRenderTargetCount(); ++i) {
        fbo.SetRenderTargetSlice(i, slice);
    }
    // Without this test SetDepthStencilSlice would log an error for a frame buffer that has colour
    // targets only.
    if (!fbo.GetDepthStencilTarget().empty()) {
        fbo.SetDepthStencilSlice(slice);
    }
}

vNEPassSystemFBO& vNEPassSystemFBOStack::GetCurrentFBO() {
    if (m_FBOs.empty()) {
        ReportNoCurrentFBO();
        // Emptied on each call, so that attachments made while the stack is empty don't pile up
        // and influence the next size check.
        m_Discarded = {};
        return m_Discarded;
    }
    return m_FBOs.back();
}

const vNEPassSystemFBO& vNEPassSystemFBOStack::GetCurrentFBOConst() const {
    if (m_FBOs.empty()) {
        ReportNoCurrentFBO();
        return GetEmptyFBO();
    }
    return m_FBOs.back();
}

const vNEPassSystemFBO& vNEPassSystemFBOStack::GetFBO(int index) const {
    return index >= 0 && index < GetFBOCount() ? m_FBOs[static_cast<size_t>(index)] : GetEmptyFBO();
}

int vNEPassSystemFBOStack::AttachColorBuffer(uint32_t location, const std::string& name, int32_t slice) {
    static constexpr const char* s_Refused = "Pass System error(Attach Color Buffer): map can't be attached";
    // A missing pool or an empty name is passed over silently, whereas a name unknown to the pool
    // is reported below.
    if (!m_Pool || name.empty()) {
        return -1;
    }
    const int index = m_Pool->FindIndex(name);
    if (index < 0) {
        ONK::LogDefault(
            4, "Pass System error : FBO, you try to attach a color buffer '%s' which hasn't been created",
            name.c_str());
        CheckFailure__(s_Refused);
        return -1;
    }
    const vNEPassSystemRenderTarget& target = m_Pool->GetTarget(index);
    vNEPassSystemFBO& fbo = GetCurrentFBO();
    if (!TakeOrMatchSize(fbo, target)) {
        ONK::LogDefault(4, "Pass System error : FBO, color buffer '%s' hasn't the right size", name.c_str());
        ONK::LogDefault(4, "The FBO can't be created \n");
        CheckFailure__(s_Refused);
        return -1;
    }
    // A target already attached with this slice ends here, before the use is counted. One entry
    // therefore stands for one use, which matches the single release when it is detached or
    // popped.
    if (!fbo.AddRenderTarget(location, target.GetName(), slice)) {
        return -1;
    }
    m_Pool->UseByName(name);
    return static_cast<int>(fbo.GetRenderTargetCount()) - 1;
}

void vNEPassSystemFBOStack::SetZBuffer(const std::string& name, int32_t slice) {
    // A missing pool and an unknown name both end as -1 and leave the current depth-stencil target
    // in place, without the report that AttachColorBuffer gives.
    const int index = m_Pool ? m_Pool->FindIndex(name) : -1;
    if (index < 0) {
        return;
    }
    const vNEPassSystemRenderTarget& target = m_Pool->GetTarget(index);
    vNEPassSystemFBO& fbo = GetCurrentFBO();
    if (!TakeOrMatchSize(fbo, target)) {
        ONK::LogDefault(4, "Pass System error : FBO, zBuffer '%s' hasn't the right properties", name.c_str());
        ONK::LogDefault(4, "The FBO can't be created \n");
        CheckFailure__("Pass System error(Set zBuffer): FBO can't be built");
        return;
    }
    // A target that this one replaces keeps its use: the numbers of later temporaries depend on it.
    if (fbo.SetDepthStencilTarget(target.GetName(), slice)) {
        m_Pool->UseByName(name);
    }
}

void vNEPassSystemFBOStack::AttachColorBuffers() {
    if (m_FBOs.size() < 2) {
        return;
    }
    const vNEPassSystemFBO& below = m_FBOs[m_FBOs.size() - 2];
    // Starts at 1 to leave out the first target. If the frame buffer below holds A, B and C, then
    // B and C are attached at their own locations, each subject to the usual size check.
    for (uint32_t i = 1; i < below.GetRenderTargetCount(); ++i) {
        const vNEPassSystemFBO::vRenderTarget& target = below.GetRenderTarget(i);
        AttachColorBuffer(target.m_Location, target.m_Name, target.m_Slice);
    }
}

void vNEPassSystemFBOStack::DetachColorBuffer(uint32_t location) {
    if (!m_Pool) {
        return;
    }
    vNEPassSystemFBO& fbo = GetCurrentFBO();
    const int index = fbo.FindRenderTarget(location);
    if (index >= 0) {
        // The release reads the name from the entry, so it has to precede the removal. Both look
        // for the first target at the location, hence the one released is the one removed.
        m_Pool->Release(fbo.GetRenderTarget(static_cast<uint32_t>(index)).m_Name);
        fbo.RemoveRenderTarget(location);
    }
}

bool vNEPassSystemFBOStack::HasColorBuffer(uint32_t location) const {
    return GetCurrentFBOConst().FindRenderTarget(location) >= 0;
}

void vNEPassSystemFBOStack::DescribeLikeCurrentFBO(vNEPassSystemTextureDesc& desc) const {
    const vNEPassSystemFBO::vSize& size = GetCurrentFBOConst().GetSize();
    desc.m_Width = size.m_Width;
    desc.m_Height = size.m_Height;
    desc.m_SizeMode = size.m_SizeMode;
    desc.m_SizeReference = size.m_SizeReference;
    desc.m_SampleCount = size.m_SampleCount;
    // The layer count travels in the depth field. Fields not assigned here keep what the caller
    // gave them.
    desc.m_Depth = size.m_LayerCount;
    desc.m_SwapchainID = m_SwapchainID;
}

void vNEPassSystemFBOStack::DescribeLikeCurrentFBOWithSamples(vNEPassSystemFBO& fbo, int samples) const {
    vNEPassSystemFBO::vSize size = GetCurrentFBOConst().GetSize();
    // Clamped while still signed: 0 and -4 both become 1, whereas casting -4 first would give a
    // huge count.
    size.m_SampleCount = static_cast<uint32_t>(std::max(samples, 1));
    fbo.SetSize(size);
}

void vNEPassSystemFBOStack::AddMRTLocationOptions(vNEPass& pass) const {
    pass.m_FBO = GetCurrentFBOConst();
    for (uint32_t i = 0; i < pass.m_FBO.GetRenderTargetCount(); ++i) {
        const auto& output = vNEPassSystemGBufferOutputs::Get(pass.m_FBO.GetRenderTargetLocation(i));
        if (!output.m_MRTName.empty()) {
            // The location selects the name, but the value is the index in the list. Targets
            // attached at locations 0 and 5, in that order, get the values 0 and 1.
            pass.SetShaderOption("SO_MRT_LOCATION_" + std::string(output.m_MRTName),
                                 static_cast<uint16_t>(i));
        }
        if (!output.m_OutputOption.empty()) {
            pass.SetShaderOption(output.m_OutputOption, 1);
        }
    }
}
