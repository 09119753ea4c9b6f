/*
 * Keeps one process-wide record of callbacks, request counts and feature and API pairs, made at
 * the first call. Starting the engine anew empties the callbacks alone; counts and pairs outlast
 * it. There is no lock, so calls must not overlap between threads.
 */
#include "Anvil/vBackendManager.h"

#include <map>
#include <set>
#include <utility>
#include <vector>

namespace {

struct Backend {
    std::vector<std::function<void(uint32_t)>> m_Callbacks;
    std::map<uint32_t, uint32_t> m_Requests;
    std::set<std::pair<uint32_t, uint32_t>> m_FeatureAPIs;
};

// Never destroyed: viewpoints may give features back while the process ends.
Backend& GetBackend() {
    static Backend& s_Backend = *new Backend;
    return s_Backend;
}

}  // namespace

void vBackendManager::InitializeBackend(const uint32_t*, uint32_t) {
    GetBackend().m_Callbacks.clear();
}

void vBackendManager::RegisterCallback(std::function<void(uint32_t)> callback) {
    GetBackend().m_Callbacks.push_back(std::move(callback));
}

void vBackendManager::Raise(uint32_t event) {
    // A copy, because a callback may restart the engine, which registers anew.
    const auto callbacks = GetBackend().m_Callbacks;
    for (const auto& callback : callbacks) {
        callback(event);
    }
}

void vBackendManager::RequestFeature(uint32_t feature) {
    ++GetBackend().m_Requests[feature];
}

void vBackendManager::UnrequestFeature(uint32_t feature) {
    // A feature not seen before gets an entry with count 0 here.
    uint32_t& count = GetBackend().m_Requests[feature];
    // One release too many is ignored; the unsigned count would otherwise wrap to 4294967295.
    if (count > 0) {
        --count;
    }
}

uint32_t vBackendManager::GetRequestCount(uint32_t feature) {
    return GetBackend().m_Requests[feature];
}

bool vBackendManager::IsAPIForFeature(uint32_t feature, uint32_t api) {
    return GetBackend().m_FeatureAPIs.contains({feature, api});
}

void vBackendManager::SetAPIForFeature(uint32_t feature, uint32_t api, bool value) {
    if (value) {
        GetBackend().m_FeatureAPIs.insert({feature, api});
    } else {
        // Erasing a pair that isn't there does nothing, so repeated calls are fine.
        GetBackend().m_FeatureAPIs.erase({feature, api});
    }
}
