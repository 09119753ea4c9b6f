/*
 * Clears the targets of a pass before it draws and holds the table of actions that passes may
 * name. Targets are looked up by name through the context's runtime, and a material is drawn only
 * when all of them were found and cleared. The table is one list for the process, kept in order of
 * registration and searched from the front.
 */
#include "Kiln/vPass.h"

#include "Kiln/vPassDesc.h"
#include "Kiln/vPassDrawing.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vTargetClear.h"

#include <algorithm>

namespace {

// Never destroyed: passes hold its objects until exit.
std::vector<vPassRegistry::Entry>& Entries() {
    // Made at the first call, so registering from a static initializer of another file works in
    // whatever order those run.
    static std::vector<vPassRegistry::Entry>& s_Entries = *new std::vector<vPassRegistry::Entry>;
    return s_Entries;
}

}  // namespace

vPass::Outcome vPass::_PrepareTargets(vPushContext& context, const vPassDesc& desc) {
    using Use = vPassSystemRuntime::Use;

    vPassSystemRuntime* const runtime = context.GetRuntime();
    const vTargetClear clear(desc);
    const bool isLayered = desc.GetBool(vPassKey::IsLayered);
    bool isComplete = true;

    const std::string_view depthName = desc.GetText(vPassKey::DepthStencilTarget);
    if (!depthName.empty()) {
        const vTexturePart target = runtime->FindTarget(depthName, Use::Depth);
        // Without a slice key all layers of the depth target are cleared, while a colour target
        // falls back to layer 0.
        const uint32_t layer = desc.GetWord(vPassKey::DepthStencilTargetSlice, vTargetClear::kAllLayers);
        isComplete = target.m_Texture != 0 &&
                     clear.ClearDepthStencil(target, isLayered ? vTargetClear::kAllLayers : layer);
    }
    for (uint32_t i = 0; i < desc.GetCount(vPassKey::RenderTargets); ++i) {
        const vTexturePart target = runtime->FindTarget(desc.GetText(vPassKey::RenderTargets, i), Use::Color);
        const uint32_t layer = desc.GetWord(vPassKey::RenderTargetSlices, i, 0);
        // The old value comes last in the chain, so a target that failed doesn't keep later ones
        // from being cleared, yet the result stays false.
        isComplete = target.m_Texture != 0 &&
                     clear.ClearColor(target, desc.GetWord(vPassKey::RenderTargetMipSlice),
                                      isLayered ? vTargetClear::kAllLayers : layer) &&
                     isComplete;
    }
    return isComplete ? Outcome::Run : Outcome::MissingResource;
}

vPass::Outcome vPass::_DrawMaterial(vPushContext& context, const vPassDesc& desc) {
    const Outcome outcome = _PrepareTargets(context, desc);
    if (outcome == Outcome::Run) {
        vPassDrawing::DrawMaterial(context);
    }
    return outcome;
}

void vPassRegistry::Register(std::string_view action, vPass* pass) {
    const ONK::vRefPtr<vPass> holder(pass);
    if (Find(action) == nullptr) {
        Entries().push_back({action, holder});
    }
}

vPass* vPassRegistry::Find(std::string_view action) {
    const auto found = std::ranges::find(Entries(), action, &Entry::m_Action);
    return found != Entries().end() ? found->m_Pass.Get() : nullptr;
}

const std::vector<vPassRegistry::Entry>& vPassRegistry::GetEntries() {
    return Entries();
}
