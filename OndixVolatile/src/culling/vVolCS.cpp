/*
 * Passes each phase of culling on to a list of listeners and does no culling of its own. PreCull,
 * Cull and Prepare each go through the list from front to back, and AddListener and RemoveListener
 * maintain it.
 */
#include "culling/vVolCS.h"

#include <Arbor/KelCullingRender.h>
#include <Arbor/KelGraphicMaterial.h>
#include <OndixKernel/vWorkerThread.h>

#include <algorithm>
#include <new>
#include <utility>

#include "culling/vVolCullingFrame.h"
#include "render/vVolRenderable.h"

// Gives null instead of throwing when memory runs out.
ONK::vSmartPtr<vVolCS> vVolCS::Create(KelSupport& support, KelViewpoint& viewpoint,
                                      vNEMaterialCache& materials, bool compiledReps, bool isDirectOnly) {
    return new (std::nothrow) vVolCS(support, viewpoint, materials, compiledReps, isDirectOnly);
}

vVolCS::vVolCS(KelSupport& support, KelViewpoint& viewpoint, vNEMaterialCache& materials, bool compiledReps,
               bool isDirectOnly)
    : m_Support(&support),
      m_Viewpoint(&viewpoint),
      m_Materials(&materials),
      m_CompiledReps(compiledReps),
      m_IsDirectOnly(isDirectOnly) {}

vVolCS::~vVolCS() = default;

double vVolCS::_ComputePixelCullingSize(float, float, double, const KelViewpoint*) {
    return 0;
}

vRecyclePoolRef<vPushContext> vVolCS::PreCull(vRecyclePoolRef<vPushContext> context) {
    // Each listener gets the context that the one before returned; without listeners the caller's
    // own comes back. A listener mustn't add or remove listeners during the call, as that would
    // invalidate the loop's iterators.
    for (const auto& listener : m_Listeners) {
        context = listener->PreCull(std::move(context));
    }
    return context;
}

void vVolCS::Cull(vPushContext& context) {
    for (const auto& listener : m_Listeners) {
        listener->Cull(context);
    }
}

void vVolCS::Prepare(vPushContext& context) {
    for (const auto& listener : m_Listeners) {
        listener->Prepare(context);
    }
}

void vVolCS::AddListener(vCullingSystem* system) {
    if (system != nullptr) {
        // Duplicates aren't filtered: a system added twice is called twice and needs two removals.
        m_Listeners.emplace_back(system);
    }
}

void vVolCS::RemoveListener(vCullingSystem* system) {
    const auto found = std::ranges::find_if(m_Listeners, [=](const auto& held) { return held == system; });
    if (found != m_Listeners.end()) {
        // Avoids shifting the rest but changes the order of calls: A, B, C, D without B becomes A,
        // D, C.
        std::swap(*found, m_Listeners.back());
        m_Listeners.pop_back();
    }
}
