#pragma once
#include <Kiln/vCullingSystem.h>

#include <cstdint>
#include <vector>

class vDirectNode;

// Culls and draws the nodes of one direct scene, which owns it. Main thread; its workers only read.
class vDirectCS : public vCullingSystem {
public:
    uint32_t GetNodeCount() const { return static_cast<uint32_t>(m_Nodes.size()); }
    vDirectNode* GetNode(uint32_t slot) const { return m_Nodes[slot]; }
    void InsertNode(vDirectNode* node);

    // The primitives of the node, or of all nodes for null, are prepared again before they are next drawn:
    // their data left the GPU or lie elsewhere now.
    virtual void PurgeDrawInfos(vDirectNode* node) = 0;

    // The memory manager's frame counter when a node was last drawn, by node id; for all culling systems.
    static std::vector<uint16_t>& GetDrawStamps();

protected:
    // Makes itself known to the memory manager.
    vDirectCS();

private:
    std::vector<vDirectNode*> m_Nodes;  // not owned
};
