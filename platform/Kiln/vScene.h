#pragma once
#include <Kiln/vCullingSystem.h>
#include <OndixKernel/vPointers.h>

#include <vector>

// The lights of a scene. Only held.
class vLightSystem : public ONK::vSmartPtrObject {
public:
    static vLightSystem* CreateInstance() { return new vLightSystem; }

private:
    vLightSystem() = default;
};

// What a request draws: culling systems, in the order in which they work, and light systems.
class vScene : public ONK::vRefPtrObject {
public:
    static vScene* CreateInstance() { return new vScene; }

    // Hold the system as long as the scene lives; null is ignored.
    void AddCullingSystem(vCullingSystem* system);
    void AddLightSystem(vLightSystem* system);

    const std::vector<ONK::vSmartPtr<vCullingSystem>>& GetCullingSystems() const { return m_CullingSystems; }
    const std::vector<ONK::vSmartPtr<vLightSystem>>& GetLightSystems() const { return m_LightSystems; }

private:
    vScene() = default;

    std::vector<ONK::vSmartPtr<vCullingSystem>> m_CullingSystems;
    std::vector<ONK::vSmartPtr<vLightSystem>> m_LightSystems;
};
