#pragma once

// Work of the host that waits for the end of a viewport's draw step. Here the host has none.
class KelRurBeforeDrawDataManager {
public:
    static KelRurBeforeDrawDataManager* GetManager() {
        static KelRurBeforeDrawDataManager manager;
        return &manager;
    }
    void Run() {}
};
