#pragma once

// Key under which renders keep what they store on the GPU. The renders pass it on.
class KelRurGPUStorageManager {
public:
    explicit KelRurGPUStorageManager(void* /*visualizationContext*/) {}
    virtual ~KelRurGPUStorageManager() = default;
    KelRurGPUStorageManager(const KelRurGPUStorageManager&) = delete;
    KelRurGPUStorageManager& operator=(const KelRurGPUStorageManager&) = delete;
};
