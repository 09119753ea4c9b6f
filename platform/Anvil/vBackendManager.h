#pragma once
#include <cstdint>
#include <functional>

// Chooses the graphics API, counts who wants which optional feature and passes the API's events on.
// Process-wide; works before the engine starts.
class vBackendManager {
public:
    // Also forgets the callbacks registered before.
    static void InitializeBackend(const std::uint32_t* apis, std::uint32_t count);
    static void RegisterCallback(std::function<void(std::uint32_t event)> callback);
    // Runs every callback, in the order of registration.
    static void Raise(std::uint32_t event);

    // 0 DLSS, 1 ray tracing
    static void RequestFeature(std::uint32_t feature);
    static void UnrequestFeature(std::uint32_t feature);
    static std::uint32_t GetRequestCount(std::uint32_t feature);

    static bool IsAPIForFeature(std::uint32_t feature, std::uint32_t api);
    static void SetAPIForFeature(std::uint32_t feature, std::uint32_t api, bool value);
};
