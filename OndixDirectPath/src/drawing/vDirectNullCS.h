#pragma once
#include <Kiln/vNullCS.h>

#include "culling/vDirectBitSet.h"

// The decals of a direct scene, which holds it: one node for each projector and a last one that cleans up
// after them. Main thread.
class vDirectNullCS final : public vNullCS {
public:
    void Clear() override;
    void AddNode3D(vNode3D* node) override;
    void RemoveNode3D(vNode3D* node) override;

    vNode3D* GetNode(uint32_t index) const { return m_Nodes[index].Get(); }
    // Whether the node's renderable must be built; a new node's must.
    bool IsDirty(uint32_t index) const { return m_Dirty.Test(index); }
    void SetDirty(uint32_t index, bool dirty) { m_Dirty.Set(index, dirty); }
    void SetAllDirty() { m_Dirty.SetAll(); }

    bool m_HasRenderables = false;  // a pass has built them

private:
    vDirectBitSet m_Dirty;  // one bit a node
};
