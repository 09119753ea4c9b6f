/*
 * Gathers requested clears as records and turns them either into clear settings of a pass that
 * draws to the target or into separate clear passes. Set adds or merges records. ApplyToPass first
 * hands over what the pass can clear itself, and only then makes clear passes for the records left
 * on the pass's resources; Assign flushes the rest. All of them work on one list, in which a
 * combination of target, slice, mip slice and pass filter occurs only once.
 */
#include "model/vNEPassSystemClearValues.h"

#include <algorithm>
#include <iterator>

namespace {

// The first shader output: where a clear pass expects its targets.
constexpr uint32_t s_ColorLocation = 4;

// A frame buffer names one slice even when the clear covers all.
int32_t GetAttachedSlice(const vNEPassSystemClearValue& record) {
    return std::max(record.m_Slice, 0);
}

// Whether the pass can clear the record's target as well.
bool CanJoin(const vNEPassClear& pass, const vNEPassSystemClearValue& record) {
    // Both must be pure colour clears, so a depth-stencil clear keeps a pass of its own. A slice
    // of -1 becomes 4294967295 here as in MakePass, so clears of all slices join only each other.
    return record.m_Flags == vNEPassClear::Color && pass.m_Flags == vNEPassClear::Color &&
           pass.m_PassFilter == record.m_PassFilter &&
           pass.m_Slice == static_cast<uint32_t>(record.m_Slice) &&
           pass.m_FBO.GetMipSlice() == record.m_MipSlice && pass.m_Color == record.m_Color &&
           pass.m_ColorMode == record.m_ColorMode;
}

std::unique_ptr<vNEPassClear> MakePass(const vNEPassSystemClearValue& record) {
    auto pass = std::make_unique<vNEPassClear>();
    if (record.m_Flags & vNEPassClear::Color) {
        pass->m_FBO.AddRenderTarget(s_ColorLocation, record.m_Target, GetAttachedSlice(record));
        pass->m_FBO.SetMipSlice(record.m_MipSlice);
        pass->m_Color = record.m_Color;
        pass->m_ColorMode = record.m_ColorMode;
    } else {
        pass->m_FBO.SetDepthStencilTarget(record.m_Target, GetAttachedSlice(record));
        pass->m_Depth = record.m_Depth;
        pass->m_Stencil = record.m_Stencil;
    }
    pass->m_Flags = record.m_Flags;
    pass->m_PassFilter = record.m_PassFilter;
    pass->m_Slice = static_cast<uint32_t>(record.m_Slice);
    return pass;
}

}  // namespace

void vNEPassSystemClearValues::Set(const std::string& target, uint32_t passFilter, int32_t slice,
                                   uint32_t mipSlice, const KelRurColorf& color, float depth, int32_t stencil,
                                   uint32_t flags, uint32_t colorMode) {
    if (target.empty()) {
        return;
    }
    // A request for all slices matches a record of any slice. One for slice 2 matches only slice
    // 2, so after a clear of all slices it becomes a record of its own, behind that one.
    const auto matches = [&](const vNEPassSystemClearValue& record) {
        return record.m_Target == target && record.m_MipSlice == mipSlice &&
               record.m_PassFilter == passFilter && (slice < 0 || record.m_Slice == slice);
    };
    const auto match = std::ranges::find_if(m_Records, matches);
    if (match == m_Records.end()) {
        m_Records.push_back({target, slice, mipSlice, passFilter, colorMode, color, depth, stencil, flags});
        return;
    }
    if (slice < 0) {
        // A clear of all slices takes the place of those of single ones.
        match->m_Slice = slice;
        // The search starts behind the match, which meets the condition too and would be erased
        // with the others. With slices 0, 1 and 2 recorded, a request for -1 leaves one record, of
        // slice -1.
        m_Records.erase(std::remove_if(match + 1, m_Records.end(), matches), m_Records.end());
    }
    // Only flagged values are overwritten, so a depth request followed by a stencil request for
    // the same target ends as one record that does both.
    if (flags & vNEPassClear::Color) {
        match->m_ColorMode = colorMode;
        match->m_Color = color;
    }
    if (flags & vNEPassClear::Depth) {
        match->m_Depth = depth;
    }
    if (flags & vNEPassClear::Stencil) {
        match->m_Stencil = stencil;
    }
    match->m_Flags |= flags;
}

const vNEPassSystemClearValue* vNEPassSystemClearValues::Find(const std::string& target, uint32_t passFilter,
                                                              int32_t slice, uint32_t mipSlice) const {
    const auto record = std::ranges::find_if(m_Records, [&](const vNEPassSystemClearValue& candidate) {
        // The slice must be equal: a record for all slices, -1, is not found for slice 0.
        return candidate.m_Target == target && candidate.m_Slice == slice &&
               candidate.m_MipSlice == mipSlice && candidate.m_PassFilter == passFilter;
    });
    return record == m_Records.end() ? nullptr : &*record;
}

void vNEPassSystemClearValues::_TakeDepthStencil(const vNEPass& pass, vNEPassSystemClearValue& taken) {
    const vNEPassSystemFBO& fbo = pass.m_FBO;
    const vNEPassSystemClearValue* const record =
        Find(fbo.GetDepthStencilTarget(), pass.m_PassFilter, fbo.GetDepthStencilSlice(), 0);
    if (record) {
        // Copied out first, since the record is gone after _Remove.
        taken.m_Depth = record->m_Depth;
        taken.m_Stencil = record->m_Stencil;
        taken.m_Flags |= record->m_Flags & (vNEPassClear::Depth | vNEPassClear::Stencil);
        _Remove(*record);
    }
}

// All or nothing: a pass clears its colour targets together, in one colour.
void vNEPassSystemClearValues::_TakeColor(const vNEPass& pass, vNEPassSystemClearValue& taken) {
    const std::vector<vNEPassSystemFBO::vRenderTarget>& targets = pass.m_FBO.GetRenderTargets();
    const auto find = [&](const vNEPassSystemFBO::vRenderTarget& target) {
        return Find(target.m_Name, pass.m_PassFilter, target.m_Slice, pass.m_FBO.GetMipSlice());
    };
    const vNEPassSystemClearValue* const first = targets.empty() ? nullptr : find(targets.front());
    const auto isLikeFirst = [&](const vNEPassSystemFBO::vRenderTarget& target) {
        const vNEPassSystemClearValue* const record = find(target);
        return record && record->m_Color == first->m_Color && record->m_ColorMode == first->m_ColorMode;
    };
    // The order matters: isLikeFirst reads through first and may run only when it is not null. If
    // one of three targets has no record, or one of another colour, the records of all three stay
    // in the list.
    if (!first || !std::ranges::all_of(targets, isLikeFirst)) {
        return;
    }
    taken.m_Color = first->m_Color;
    taken.m_Flags |= vNEPassClear::Color;
    for (const vNEPassSystemFBO::vRenderTarget& target : targets) {
        // None is left for a target that is attached twice.
        if (const vNEPassSystemClearValue* const record = find(target)) {
            _Remove(*record);
        }
    }
}

void vNEPassSystemClearValues::_Remove(const vNEPassSystemClearValue& record) {
    // The record must be an element of m_Records, as its index comes from its address: the third
    // gives 2. Later records move down, so pointers from Find have to be looked up again.
    m_Records.erase(m_Records.begin() + (&record - m_Records.data()));
}

vNEPassSystemClearValues::vClearPasses vNEPassSystemClearValues::ApplyToPass(vNEPass& pass) {
    if (m_Records.empty()) {
        // With nothing pending, the pass keeps the clear settings it already has.
        return {};
    }
    if (pass.AcceptsClear()) {
        vNEPassSystemClearValue taken;
        _TakeDepthStencil(pass, taken);
        _TakeColor(pass, taken);
        // Also without any flag: clears that are pending replace the pass's own.
        pass.SetClear(taken.m_Flags, taken.m_Color, taken.m_Depth, taken.m_Stencil);
    }
    std::vector<std::string> names;
    pass.ListResources(names);
    std::vector<vNEPassSystemClearValue> before;
    for (const std::string& name : names) {
        // Takes out every record of the name, whatever its slice, mip slice or filter. Both parts
        // keep their recorded order.
        const auto moved = std::stable_partition(
            m_Records.begin(), m_Records.end(),
            [&](const vNEPassSystemClearValue& record) { return record.m_Target != name; });
        std::move(moved, m_Records.end(), std::back_inserter(before));
        m_Records.erase(moved, m_Records.end());
    }
    return _Merge(before);
}

vNEPassSystemClearValues::vClearPasses vNEPassSystemClearValues::Assign() {
    vClearPasses passes = _Merge(m_Records);
    m_Records.clear();
    return passes;
}

vNEPassSystemClearValues::vClearPasses vNEPassSystemClearValues::_Merge(
    const std::vector<vNEPassSystemClearValue>& records) {
    vClearPasses passes;
    for (const vNEPassSystemClearValue& record : records) {
        // The first pass that fits takes the record. Red for A, blue for B and red for C, with all
        // else equal, give two passes: A with C, then B.
        const auto joined = std::ranges::find_if(
            passes, [&](const std::unique_ptr<vNEPassClear>& pass) { return CanJoin(*pass, record); });
        if (joined == passes.end()) {
            passes.push_back(MakePass(record));
        } else {
            (*joined)->m_FBO.AddRenderTarget(s_ColorLocation, record.m_Target, GetAttachedSlice(record));
        }
    }
    return passes;
}
