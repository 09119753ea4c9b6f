/*
 * Hands out render targets by name or by shape and answers with the target's unique name. Slices,
 * mips and textures from outside all end in Acquire, which normalizes the description and then
 * reuses a fitting target or makes one. m_IndexByName holds positions in m_Targets, which stay
 * right because targets are only appended until DeleteTargets clears both. Suffixes in force
 * become part of a named request, so they must be pushed before it. NewFrame has to run between
 * pass groups, since whether a clash is refused or gives way depends on use in the current group.
 */
#include "model/vNEPassSystemRenderTargetPool.h"

#include <Arbor/IRurTexture.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <utility>

#include "model/vNEEngineTextures.h"
#include "model/vNEPassSystemJSONWriter.h"
#include "model/vNEPassSystemNameRegistry.h"

namespace {

using Lifetime = vNEPassSystemRenderTarget::ELifetime;

// Requests are answered by reference, so the empty answer needs an object that outlives the call.
const std::string s_NoName;

}  // namespace

// Normalizing comes first because stored descriptions were normalized too: a raw one with 0
// samples would not match the target that it made with 1. The suffix joins only a given name, as
// temporaries are told apart by number.
const std::string& vNEPassSystemRenderTargetPool::Acquire(const std::string& name,
                                                          vNEPassSystemTextureDesc desc, bool external) {
    desc.Normalize();
    return name.empty() ? _AcquireTemporary(std::move(desc))
                        : _AcquireNamed(name + m_CurrentSuffix, std::move(desc), external);
}

// Takes the oldest free temporary of equal description, else makes one. A new target isn't passed
// to Use because it starts with a use count of 1.
const std::string& vNEPassSystemRenderTargetPool::_AcquireTemporary(vNEPassSystemTextureDesc desc) {
    for (const auto& target : m_Targets) {
        if (target->IsTemporary() && !target->IsInUse() && target->GetDesc() == desc) {
            target->Use(true);
            return target->GetName();
        }
    }
    auto target = std::make_unique<vNEPassSystemRenderTarget>("", std::move(desc), Lifetime::Temporary);
    // Depth and color count separately: the first color target, with 4 samples, asks for
    // Tmp_ColorTexture_1_MSAAx4, the first depth target, with 1 sample, for Tmp_ZTexture_1.
    std::string name = target->IsDepth() ? "Tmp_ZTexture_" : "Tmp_ColorTexture_";
    vNEPassSystemJSONWriter::AppendUInt(name, target->IsDepth() ? ++m_DepthCounter : ++m_ColorCounter);
    if (target->GetSampleCount() > 1) {
        name += "_MSAAx";
        vNEPassSystemJSONWriter::AppendUInt(name, target->GetSampleCount());
    }
    vNEPassSystemNameRegistry::MakeUnique(*target, name);
    return _Add(std::move(target));
}

// Say pass group one asks for Blur at full width and makes target 0. Group two wants half width:
// target 0 is unused there, so target 1 is made and takes over the name Blur. A third group that
// wants full width again gets target 0 back through _FindReplaced.
const std::string& vNEPassSystemRenderTargetPool::_AcquireNamed(const std::string& name,
                                                                vNEPassSystemTextureDesc desc,
                                                                bool external) {
    // The return type is spelled out since a deduced one would copy the text, and the method would
    // then return a reference to a dead copy.
    const auto refuse = []() -> const std::string& {
        CheckFailure__("You try to build the same render target with different parameters");
        return s_NoName;
    };
    vNEPassSystemRenderTarget* known = _Find(name);
    if (known && !(known->GetDesc() == desc)) {
        // Pass groups may differ in quality: what only earlier ones used gives way.
        if (known->IsUsedThisFrame() || known->IsNamedPersistent()) {
            return refuse();
        }
        known = _FindReplaced(name, desc);
    }
    if (known) {
        known->Use(true);
        return known->GetName();
    }
    auto target = std::make_unique<vNEPassSystemRenderTarget>(
        name, std::move(desc), external ? Lifetime::NamedPersistent : Lifetime::Named);
    // Must come before the check and _Add, which both read the unique name; it is empty until now.
    vNEPassSystemNameRegistry::MakeUnique(*target);
    // Views and swap chains don't count for the registry, so it may give a name that is taken here. The index
    // can't tell: a name may lead to a target that only asked for it.
    const bool isTaken = std::any_of(m_Targets.begin(), m_Targets.end(), [&](const auto& other) {
        return other->GetName() == target->GetName();
    });
    return isTaken ? refuse() : _Add(std::move(target));
}

// The count before the append is the new target's position. Entries are overwritten, so a base
// name leads to the latest target added under it. The vector may move its pointers when it grows,
// but not the targets, which keeps returned names valid.
const std::string& vNEPassSystemRenderTargetPool::_Add(std::unique_ptr<vNEPassSystemRenderTarget> target) {
    const int index = GetTargetCount();
    m_IndexByName[target->GetName()] = index;
    m_IndexByName[target->GetBaseName()] = index;
    return m_Targets.emplace_back(std::move(target))->GetName();
}

vNEPassSystemRenderTarget* vNEPassSystemRenderTargetPool::_Find(const std::string& name) {
    const int index = FindIndex(name);
    return index < 0 ? nullptr : m_Targets[static_cast<size_t>(index)].get();
}

// A target that had this name before another one took it over. Has the name again afterwards.
vNEPassSystemRenderTarget* vNEPassSystemRenderTargetPool::_FindReplaced(
    const std::string& name, const vNEPassSystemTextureDesc& desc) {
    // A target keeps its base name even when the index leads elsewhere, so the list itself is
    // searched and not m_IndexByName.
    for (size_t i = 0; i < m_Targets.size(); ++i) {
        if (m_Targets[i]->GetBaseName() == name && m_Targets[i]->GetDesc() == desc) {
            m_IndexByName[name] = static_cast<int>(i);
            return m_Targets[i].get();
        }
    }
    return nullptr;
}

const std::string& vNEPassSystemRenderTargetPool::ImportTexture(const std::string& name,
                                                                const IRurTexturePtr& texture) {
    vNEEngineTextures* const textures = vNEEngineTextures::GetInstance();
    return texture && textures ? DeclareTexture(name, textures->GetResource(texture), false) : s_NoName;
}

const std::string& vNEPassSystemRenderTargetPool::DeclareTexture(
    const std::string& name, const ONK::vSmartPtr<vTextureResource>& texture, bool writable) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    if (!texture || !manager) {
        return s_NoName;
    }
    const std::string resourceName = vNEPassSystemRenderTarget::GetImportName(texture.Get());
    if (!manager->Access("Texture", resourceName.c_str())) {
        texture->SetResourceType("Texture");
        texture->SetResourceName(resourceName.c_str());
        texture->SetResourcePath("");
        manager->Declare("Texture", resourceName.c_str(), texture.Get());
    }
    // The shape is left at its defaults, since Normalize fills it in from the texture; access
    // isn't part of that and has to be set here.
    vNEPassSystemTextureDesc desc;
    desc.m_ImportedTexture = texture;
    desc.m_Access = writable ? vNEPassSystemTextureDesc::ReadWrite : vNEPassSystemTextureDesc::Disabled;
    return Acquire(name, std::move(desc));
}

const std::string& vNEPassSystemRenderTargetPool::AcquireSlice(const std::string& name, int slice) {
    const vNEPassSystemRenderTarget* const parent = _Find(name);
    if (!parent || slice < 0 || static_cast<uint32_t>(slice) >= parent->GetDesc().GetLayerCount()) {
        return s_NoName;
    }
    // The view starts as a copy of its parent and so shares format and size. m_ViewOf takes the
    // unique name, as a base name may lead to another target later.
    vNEPassSystemTextureDesc desc = parent->GetDesc();
    desc.m_ViewOf = parent->GetName();
    desc.m_ViewSliceCount = 1;
    desc.m_ViewFirstSlice = static_cast<uint32_t>(slice);
    desc.m_ViewMipCount = desc.m_MipLevels;
    desc.m_ViewFirstMip = 0;
    std::string viewName = name + ".Slice_";
    vNEPassSystemJSONWriter::AppendInt(viewName, slice);
    return Acquire(viewName, std::move(desc));
}

const std::string& vNEPassSystemRenderTargetPool::AcquireMip(const std::string& name, uint32_t level) {
    const vNEPassSystemRenderTarget* const parent = _Find(name);
    if (!parent || level >= parent->GetDesc().m_MipLevels) {
        return s_NoName;
    }
    vNEPassSystemTextureDesc desc = parent->GetDesc();
    desc.m_ViewOf = parent->GetName();
    desc.m_ViewSliceCount = 1;
    desc.m_ViewMipCount = 1;
    desc.m_ViewFirstMip = level;
    return Acquire(name + ".Mip" + std::to_string(level), std::move(desc));
}

int vNEPassSystemRenderTargetPool::FindIndex(const std::string& name) const {
    const auto found = m_IndexByName.find(name);
    return found == m_IndexByName.end() ? -1 : found->second;
}

const vNEPassSystemRenderTarget& vNEPassSystemRenderTargetPool::GetTarget(int index) const {
    return index >= 0 && index < GetTargetCount() ? *m_Targets[static_cast<size_t>(index)]
                                                  : vNEPassSystemRenderTarget::GetNoRenderTarget();
}

vNEPassSystemContext vNEPassSystemRenderTargetPool::GetContext(const std::string& name) const {
    return GetTarget(FindIndex(name)).GetDesc().m_Context;
}

void vNEPassSystemRenderTargetPool::UseByName(const std::string& name) {
    if (vNEPassSystemRenderTarget* const target = _Find(name)) {
        target->Use(true);
    }
}

void vNEPassSystemRenderTargetPool::Release(const std::string& name) {
    if (vNEPassSystemRenderTarget* const target = _Find(name)) {
        target->Use(false);
    }
}

void vNEPassSystemRenderTargetPool::PushSuffix(std::string_view suffix) {
    m_CurrentSuffix += m_Suffixes.emplace_back(suffix);
}

// With _L and _Half pushed, the text is _L_Half; popping cuts its last 5 characters and leaves _L.
// This holds only while m_CurrentSuffix is exactly the pushed parts in order.
void vNEPassSystemRenderTargetPool::PopSuffix() {
    if (m_Suffixes.empty()) {
        CheckFailure__("Popsuffix is not working ! The suffix is not found in the string !");
        return;
    }
    m_CurrentSuffix.resize(m_CurrentSuffix.size() - m_Suffixes.back().size());
    m_Suffixes.pop_back();
}

void vNEPassSystemRenderTargetPool::SaveSuffix() {
    m_SavedSuffixes.push_back(m_Suffixes);
}

void vNEPassSystemRenderTargetPool::Reset() {
    m_Suffixes.clear();
    m_CurrentSuffix.clear();
}

// Replaces the suffixes in force rather than adding to them, and rebuilds the joined text, on
// whose length PopSuffix relies.
void vNEPassSystemRenderTargetPool::RestoreLastSuffix() {
    if (m_SavedSuffixes.empty()) {
        ONK::LogDefault(4, "Pass System error : It isn't possible to restore suffix, it hasn't been saved.");
        CheckFailure__("Pass System error(RestoreLastSuffix): Suffix can't be restored");
        return;
    }
    m_Suffixes = std::move(m_SavedSuffixes.back());
    m_SavedSuffixes.pop_back();
    m_CurrentSuffix.clear();
    for (const std::string& suffix : m_Suffixes) {
        m_CurrentSuffix += suffix;
    }
}

void vNEPassSystemRenderTargetPool::ResetCounters() {
    m_ColorCounter = 0;
    m_DepthCounter = 0;
}

void vNEPassSystemRenderTargetPool::NewFrame() {
    for (const auto& target : m_Targets) {
        target->ResetFrame();
    }
}

// Both go together, as the index would otherwise hold positions of targets that are gone. Names
// handed out before dangle from here on; counters and suffixes stay.
void vNEPassSystemRenderTargetPool::DeleteTargets() {
    m_Targets.clear();
    m_IndexByName.clear();
}

void vNEPassSystemRenderTargetPool::Serialize(vNEPassSystemJSONWriter& writer) const {
    for (const auto& target : m_Targets) {
        if (!target->IsNamedPersistent()) {
            const auto entry = writer.BeginObject();
            target->Serialize(writer);
        }
    }
}
