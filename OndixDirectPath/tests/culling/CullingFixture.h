#pragma once
#include <deque>

#include "DirectFixture.h"
#include "culling/vDirectCSImpl.h"

// Nodes that a test puts into the scene's culling system itself, with geometries of its own.
class CullingFixture : public DirectFixture {
protected:
    CullingFixture() : m_System(*GetScene().GetCullingSystem()) {
        GetScene().SetRefreshDeferred(true);  // the nodes belong to no rep that it could build them from
        GetScene().NextVisibilityFrame();
    }

    // At the point (0, 0, z), which cameras of DirectFrame see for z between -500 and 500.
    vDirectNode& Add(const ONK::vRefPtr<vGeometry>& geometry, float z = 0, uint64_t filterMask = ~0ull) {
        vDirectNode& node = m_Nodes.emplace_back();
        node.m_BoundingSphere[2] = z;
        node.m_BoundingSphere[3] = 1;
        node.m_FilterMask = filterMask;
        node.SetRenderable(geometry.Get());
        m_System.InsertNode(&node);
        m_System.AddNode(&node, true);
        return node;
    }
    vDirectNode& Add(std::initializer_list<DirectGroup> groups, float z = 0, uint64_t filterMask = ~0ull) {
        return Add(MakeDirectGeometry(*m_Material, groups), z, filterMask);
    }

    const vDirectCSImpl& GetImpl() const { return *m_System.GetImpl(); }

    const ONK::vSmartPtr<vMaterial> m_Material = MakeOpenMaterial();
    vDirectCS& m_System;
    std::deque<vDirectNode> m_Nodes;
};
