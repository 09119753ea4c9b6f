#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace ONK {

// One step of the engine's start and end.
class vLifeCycleModule {
public:
    virtual bool Initialize() = 0;
    virtual bool Terminate() = 0;
    virtual ~vLifeCycleModule() = default;
};

// The engine's modules in their order of start; owns them.
class vLifeCycleManager {
public:
    bool IsRegistered(std::string_view name) const;
    void Register(std::string_view name, std::unique_ptr<vLifeCycleModule> module);

    // Starts all, also after one that answered false: the engine comes up without, say, its configuration.
    // After one that threw, the next call goes on with it.
    bool InitializeModules();
    // Ends every started module in reverse order, whatever its start answered.
    bool TerminateModules();
    // The modules stay until the manager is deleted.
    void Finalize() {}

private:
    struct Entry {
        std::string m_Name;
        std::unique_ptr<vLifeCycleModule> m_Module;
        bool m_Started = false;
    };

    std::vector<Entry> m_Modules;
};

// Holds the logger's place in the order. Logging itself works before and after it.
class vLoggerLifeCycle : public vLifeCycleModule {
public:
    bool Initialize() override { return true; }
    bool Terminate() override { return true; }
};

}  // namespace ONK
