#pragma once
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "model/vNEPassSystemRenderTarget.h"

class IRurTexture;
class vTextureResource;
using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

// Owns the render targets of one factory and finds them by name. Techniques ask it for what they need: equal
// requests share a target.
//
// A request gives the target's unique name, to be used in passes, frame buffers and further calls. It is
// empty when the request was refused; generation then goes on without the target. The references stay valid
// until DeleteTargets.
class vNEPassSystemRenderTargetPool {
public:
    vNEPassSystemRenderTargetPool() = default;
    vNEPassSystemRenderTargetPool(const vNEPassSystemRenderTargetPool&) = delete;
    vNEPassSystemRenderTargetPool& operator=(const vNEPassSystemRenderTargetPool&) = delete;

    // With a name: the target of that name and the current suffix, refused when the pass group uses it with
    // another description. Without one: a free temporary. External targets are provided by the renderer.
    const std::string& Acquire(const std::string& name, vNEPassSystemTextureDesc desc, bool external = false);
    // A named target over a texture of the host.
    const std::string& ImportTexture(const std::string& name, const IRurTexturePtr& texture);
    // The same over a texture of the renderer; writable ones can be written by compute passes.
    const std::string& DeclareTexture(const std::string& name,
                                      const ONK::vSmartPtr<vTextureResource>& texture, bool writable);
    // A named view on one slice of a target. Refused without a report when there is no such slice.
    const std::string& AcquireSlice(const std::string& name, int slice);
    // The same on one mip level.
    const std::string& AcquireMip(const std::string& name, uint32_t level);

    // Names are unique or base names here; a suffix is not added.

    // -1 for an unknown or empty name.
    int FindIndex(const std::string& name) const;
    // GetNoRenderTarget() for an index that names no target.
    const vNEPassSystemRenderTarget& GetTarget(int index) const;
    int GetTargetCount() const { return static_cast<int>(m_Targets.size()); }
    // SharedTemporary for an unknown name.
    vNEPassSystemContext GetContext(const std::string& name) const;
    // Count a use and its end; nothing for an unknown name.
    void UseByName(const std::string& name);
    void Release(const std::string& name);

    // The suffix keeps apart the targets of techniques that build the same passes more than once: per eye,
    // per resolution, per sample count.

    void PushSuffix(std::string_view suffix);
    void PopSuffix();
    // Remembers the suffixes; a Reset then starts a part of the frame that names its targets without them.
    void SaveSuffix();
    // Forgets the suffixes in force, not the saved ones.
    void Reset();
    // The last saved first.
    void RestoreLastSuffix();

    // Numbers the anonymous temporaries from 1 again: at the start of a generation.
    void ResetCounters();
    // Frees all temporaries: at the end of a pass group.
    void NewFrame();
    void DeleteTargets();

    // One entry per target that the renderer has to make.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    const std::string& _AcquireTemporary(vNEPassSystemTextureDesc desc);
    const std::string& _AcquireNamed(const std::string& name, vNEPassSystemTextureDesc desc, bool external);
    const std::string& _Add(std::unique_ptr<vNEPassSystemRenderTarget> target);
    vNEPassSystemRenderTarget* _Find(const std::string& name);
    vNEPassSystemRenderTarget* _FindReplaced(const std::string& name, const vNEPassSystemTextureDesc& desc);

    std::vector<std::unique_ptr<vNEPassSystemRenderTarget>> m_Targets;
    std::unordered_map<std::string, int> m_IndexByName;  // unique and base names
    uint32_t m_ColorCounter = 0;
    uint32_t m_DepthCounter = 0;
    std::vector<std::string> m_Suffixes;
    std::vector<std::vector<std::string>> m_SavedSuffixes;
    std::string m_CurrentSuffix;  // m_Suffixes in one text
};
