#include "drawing/vDirectNullCS.h"

void vDirectNullCS::Clear() {
    vNullCS::Clear();
    m_Dirty.Resize(0);
    m_HasRenderables = false;
}

void vDirectNullCS::AddNode3D(vNode3D* node) {
    vNullCS::AddNode3D(node);
    m_Dirty.Resize(GetNumberOfNodes());
    if (GetNumberOfNodes() != 0) {
        m_Dirty.Set(GetNumberOfNodes() - 1);
    }
}

void vDirectNullCS::RemoveNode3D(vNode3D* node) {
    vNullCS::RemoveNode3D(node);
}
