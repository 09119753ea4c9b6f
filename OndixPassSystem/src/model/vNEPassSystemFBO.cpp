/*
 * Holds what one pass renders into: an ordered list of colour targets, one depth-stencil target,
 * and the slice, mip and view settings that select a part of them. A target's index follows the
 * order of attachment, while its location is a separate key for searching. Layered and multiview
 * exclude each other, and the slice setters refuse while either is on. Attaching doesn't check the
 * size, so a caller first calls SetSizeFrom for the first target or MatchesSize for a later one.
 */
#include "model/vNEPassSystemFBO.h"

#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>

#include "model/vNEPassSystemJSONWriter.h"

namespace {

// Only a report: the slice is stored all the same.
void CheckSlice(int32_t slice) {
    if (slice == -1) {
        ONK::LogDefault(4, "Pass System error : You try to add a render target with slice -1.");
        CheckFailure__("Pass System error: Slice -1 is forbidden");
    }
}

}  // namespace

bool vNEPassSystemFBO::AddRenderTarget(uint32_t location, const std::string& name, int32_t slice) {
    CheckSlice(slice);
    // Name and slice identify an attachment, the location doesn't count. With "A" slice 0 at
    // location 0, adding "A" slice 0 at location 1 returns false and keeps location 0, while "A"
    // slice 1 becomes a second entry.
    const bool attached = std::any_of(
        m_RenderTargets.begin(), m_RenderTargets.end(),
        [&](const vRenderTarget& target) { return target.m_Slice == slice && target.m_Name == name; });
    if (!attached) {
        m_RenderTargets.push_back({name, slice, location});
    }
    return !attached;
}

bool vNEPassSystemFBO::RemoveRenderTarget(uint32_t location) {
    const int index = FindRenderTarget(location);
    if (index < 0) {
        return false;
    }
    // Later targets move down by one index, so an index taken earlier may be stale. Removing
    // location 1 from locations 0, 1, 2 leaves location 2 at index 1.
    m_RenderTargets.erase(m_RenderTargets.begin() + index);
    return true;
}

int vNEPassSystemFBO::FindRenderTarget(uint32_t location) const {
    const auto found =
        std::find_if(m_RenderTargets.begin(), m_RenderTargets.end(),
                     [location](const vRenderTarget& target) { return target.m_Location == location; });
    return found == m_RenderTargets.end() ? -1 : static_cast<int>(found - m_RenderTargets.begin());
}

int32_t vNEPassSystemFBO::GetRenderTargetSlice(uint32_t index) const {
    return index < m_RenderTargets.size() ? m_RenderTargets[index].m_Slice : 0;
}

bool vNEPassSystemFBO::SetRenderTargetSlice(uint32_t index, int32_t slice) {
    if (m_Layered || IsMultiview()) {
        ONK::LogDefault(4,
                        "Pass System error: A specific render target slice cannot be attached when FBO is "
                        "layered or multiview");
        return false;
    }
    if (index >= m_RenderTargets.size()) {
        ONK::LogDefault(4, "Pass System error: Render target %d doesn't exist", static_cast<int>(index));
        return false;
    }
    m_RenderTargets[index].m_Slice = slice;
    return true;
}

bool vNEPassSystemFBO::SetDepthStencilTarget(const std::string& name, int32_t slice) {
    CheckSlice(slice);
    // Stored before the name is compared, so a call with the same name can still move to another
    // slice. The result speaks of the name alone, because the stack counts a new use in the pool
    // only when the name changed.
    m_DepthStencilSlice = slice;
    if (m_DepthStencilTarget == name) {
        return false;
    }
    m_DepthStencilTarget = name;
    return true;
}

bool vNEPassSystemFBO::SetDepthStencilSlice(int32_t slice) {
    CheckSlice(slice);
    if (m_Layered || IsMultiview()) {
        ONK::LogDefault(4,
                        "Pass System error: A specific depth stencil target slice cannot be attached when "
                        "FBO is layered or multiview");
        return false;
    }
    if (m_DepthStencilTarget.empty()) {
        ONK::LogDefault(4, "Pass System error: Depth stencil target doesn't exist");
        return false;
    }
    m_DepthStencilSlice = slice;
    return true;
}

bool vNEPassSystemFBO::SetLayered(bool layered) {
    if (layered && IsMultiview()) {
        ONK::LogDefault(4, "Pass System error: FBO cannot be layered and multiview at the same time");
        return false;
    }
    m_Layered = layered;
    // Switching on discards the slices chosen before, and switching off doesn't bring them back.
    // The -1 is written to the member directly, since CheckSlice would report it.
    if (layered) {
        for (vRenderTarget& target : m_RenderTargets) {
            target.m_Slice = 0;
        }
        m_DepthStencilSlice = -1;
    }
    return true;
}

bool vNEPassSystemFBO::SetMultiviewSliceCount(uint32_t count) {
    // A count of 0 is accepted in any state, which makes it the way out of multiview. Unlike
    // SetLayered, this leaves the slices as they are.
    if (count > 0 && m_Layered) {
        ONK::LogDefault(4, "Pass System error: FBO cannot be layered and multiview at the same time");
        return false;
    }
    m_MultiviewSliceCount = count;
    return true;
}

void vNEPassSystemFBO::SetSizeFrom(const vNEPassSystemTextureDesc& desc) {
    // The values follow the order of the members in vSize, so reordering that struct means
    // reordering them here too.
    m_Size = {desc.m_SizeMode, desc.m_SampleCount, desc.m_SizeReference,
              desc.m_Width,    desc.m_Height,      desc.GetLayerCount()};
}

// Layers matter only to layered and multiview frame buffers: the former need the same count, the
// latter accept fewer. With a stored count of 2, a texture of 1 layer fits multiview but not
// layered, and one of 4 fits neither.
bool vNEPassSystemFBO::MatchesSize(const vNEPassSystemTextureDesc& desc) const {
    return m_Size.m_SampleCount == desc.m_SampleCount && m_Size.m_SizeReference == desc.m_SizeReference &&
           m_Size.m_Width == desc.m_Width && m_Size.m_Height == desc.m_Height &&
           m_Size.m_SizeMode == desc.m_SizeMode &&
           (!m_Layered || m_Size.m_LayerCount == desc.GetLayerCount()) &&
           (!IsMultiview() || m_Size.m_LayerCount >= desc.GetLayerCount());
}

void vNEPassSystemFBO::CollectTargetNames(std::vector<std::string>& names) const {
    if (!m_DepthStencilTarget.empty()) {
        names.push_back(m_DepthStencilTarget);
    }
    for (const vRenderTarget& target : m_RenderTargets) {
        names.push_back(target.m_Name);
    }
}

void vNEPassSystemFBO::ResolveEyeNames() {
    ResolveEyeName(m_DepthStencilTarget);
    for (vRenderTarget& target : m_RenderTargets) {
        ResolveEyeName(target.m_Name);
    }
}

// Colour and depth names end up as the same name, so the two can't be told apart afterwards. Other
// names pass unchanged, and so do resolved ones, which makes a second call harmless.
void vNEPassSystemFBO::ResolveEyeName(std::string& name) {
    if (name == "BackBufferColor" || name == "BackBufferZ") {
        name = "BackBuffer";
    } else if (name == "BackBufferColor_Left" || name == "BackBufferZ_Left") {
        name = "BackBufferLeft";
    } else if (name == "BackBufferColor_Right" || name == "BackBufferZ_Right") {
        name = "BackBufferRight";
    }
}

void vNEPassSystemFBO::Serialize(vNEPassSystemJSONWriter& writer) const {
    if (!m_DepthStencilTarget.empty()) {
        writer.AddString("DepthStencilTarget", m_DepthStencilTarget);
    }
    // Written even without a depth-stencil target, and from the member rather than the getter: an
    // untouched frame buffer gives -1 here, where GetDepthStencilSlice returns 0.
    writer.AddInt("DepthStencilTargetSlice", m_DepthStencilSlice);
    if (!m_RenderTargets.empty()) {
        // Two parallel arrays, where entry i of both describes the same target. Locations aren't
        // written, so the order of the list has to be kept.
        std::vector<std::string> names;
        std::vector<int> slices;
        for (const vRenderTarget& target : m_RenderTargets) {
            names.push_back(target.m_Name);
            slices.push_back(target.m_Slice);
        }
        writer.AddStringArray("RenderTargets", names);
        writer.AddIntArray("RenderTargetSlices", slices);
    }
    // From here on a key appears only when its value differs from the default, so a missing one
    // stands for 0 or false.
    if (m_MipSlice != 0) {
        writer.AddInt("RenderTargetMipSlice", static_cast<int>(m_MipSlice));
    }
    if (m_Layered) {
        writer.AddBool("IsLayered", true);
    }
    if (IsMultiview()) {
        writer.AddInt("MultiviewSliceCount", static_cast<int>(m_MultiviewSliceCount));
    }
}
