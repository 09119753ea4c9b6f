#pragma once
#include <Kiln/vCullingSystem.h>
#include <Kiln/vNodeBase.h>

#include <cstdint>
#include <vector>

// Draws its nodes without culling: backgrounds, grounds, decals. Holds them.
class vNullCS : public vNode3DCS {
public:
    static vNullCS* CreateInstance() { return new vNullCS; }

    ~vNullCS() override;

    // Forgets all nodes at once.
    void Clear() override;
    void Cull(vPushContext&) override {}
    void Prepare(vPushContext& context) override;
    void AddNode3D(vNode3D* node) override;
    // The last node takes the place.
    void RemoveNode3D(vNode3D* node) override;

    uint32_t GetNumberOfNodes() const { return static_cast<uint32_t>(m_Nodes.size()); }
    // Drops what the renderables hold for ray tracing.
    void DisableRT();

protected:
    vNullCS() = default;

    std::vector<ONK::vRefPtr<vNode3D>> m_Nodes;  // by culling index
};
