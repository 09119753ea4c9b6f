#pragma once
#include <cstdint>
#include <functional>

// Chooses the graphics API, counts who wants which optional feature and passes the API's events on.
// Process-wide; works before the engine starts.
class vBackendManager {
public:
    // Also forgets the callbacks registered before.
    static void InitializeBackend(const uint32_t* apis, uint32_t count);
    static void RegisterCallback(std::function<void(uint32_t event)> callback);
    // Runs every callback, in the order of registration.
    static void Raise(uint32_t event);

    // 0 DLSS, 1 ray tracing
    static void RequestFeature(uint32_t feature);
    static void UnrequestFeature(uint32_t feature);
    static uint32_t GetRequestCount(uint32_t feature);

    static bool IsAPIForFeature(uint32_t feature, uint32_t api);
    static void SetAPIForFeature(uint32_t feature, uint32_t api, bool value);
};
