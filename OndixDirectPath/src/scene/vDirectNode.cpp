/*
 * Takes a scene node from creation to removal and answers the renderer's questions about it. Init
 * ties it to a rep, then it joins one culling system, once, with the empty geometry and a sphere.
 * Release and removal leave their marks in m_Flags, which the queries test before they ask the
 * rep. The node stays in the system after MarkRemoved; only the destructor takes it out and gives
 * the instance matrix back to its pool.
 */
#include "scene/vDirectNode.h"

#include <Arbor/KelDrawnPart.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelRurAlternateRepManager.h>
#include <Arbor/RurSGOccurrenceNode.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vGeometry.h>

#include <algorithm>
#include <iterator>

#include "culling/vDirectCS.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectWorldRecord.h"
#include "vNEMath.h"

// Any negative index is stored as -1, so later code can compare with that one value.
vDirectNode::vDirectNode(std::atomic<uint32_t>* geometryIds, int32_t instanceIndex)
    : m_GeometryIds(geometryIds), m_InstanceIndex(std::max(instanceIndex, -1)) {}

vDirectNode::~vDirectNode() {
    vDirectWorldRecords::FreeMatrix(m_InstanceMatrix);
    if (m_CullingSystem != nullptr) {
        m_CullingSystem->RemoveNode(this);
    }
}

void vDirectNode::Init(RurSGOccurrenceObserver& observer, RurSGOccurrenceNode* occurrence,
                       const RurSGOccurrenceModifiedFlags& flags) {
    if (occurrence == nullptr) {
        KelFatalError("AssertionFailed:iNode");
    }
    KelRep* const rep = occurrence->GetSGNode();
    // The node then stays without a rep, and ComputeVisibility answers false for it.
    if (rep == nullptr) {
        return;
    }
    m_Rep.Set(rep);
    SetFlag(eOccurrenceType3, occurrence->GetType() == 3);
    Update(&observer, occurrence, flags);
}

void vDirectNode::SetInstanceMatrix(const double* matrix) {
    if (m_InstanceIndex == -1 || m_InstanceMatrix != nullptr || matrix == nullptr) {
        return;
    }
    const double* const identity = ONK::vTMatrix44<double>::kIdentity.Data();
    for (int i = 0; i < 16; i += 4) {
        // Compares four values at a time, and the first group that differs from the identity has
        // the whole matrix stored. A plain translation lies in elements 12 to 14 and so shows only
        // in the fourth pass. When all four agree, m_InstanceMatrix stays null.
        if (!EqualWithin4d(matrix + i, identity + i, ONK::vTConstants<double>::kEpsilon)) {
            m_InstanceMatrix = vDirectWorldRecords::AllocateMatrix();
            if (m_InstanceMatrix != nullptr) {
                CopyMatrix4d(matrix, m_InstanceMatrix);
            }
            return;
        }
    }
}

void vDirectNode::AddToCullingSystem(vDirectCS& system, int32_t /*instanceIndex*/, const double* matrix,
                                     const Kel3DBoundingSphere& sphere, bool useSphere) {
    if (useSphere) {
        _RegisterInCullingSystem(system, matrix, sphere);
    } else if (const KelRep* const rep = GetRep()) {
        const Kel3DBoundingSphere own = rep->GetBoundingSphere();
        _RegisterInCullingSystem(system, matrix, own.IsEmpty() ? sphere : own);
    }
}

void vDirectNode::_RegisterInCullingSystem(vDirectCS& system, const double* matrix,
                                           const Kel3DBoundingSphere& sphere) {
    if (HasFlag(eRemoved) || m_CullingSystem != nullptr) {
        return;
    }
    SetInstanceMatrix(matrix);
    bool isFixedSize = false;
    float radius = GetSphereRadius(sphere, isFixedSize);
    SetFlag(eFixedSize, isFixedSize);
    // Must precede _SetEmptyGeometry: the system writes m_CullingSystem, and while that is null
    // the new state would not be reported to it.
    system.InsertNode(this);
    if (sphere.IsInfinite()) {
        radius = ONK::vTConstants<float>::kMax;
    }
    const KelMathPoint& center = sphere.GetCenter();
    const double bounds[4] = {center.x, center.y, center.z, radius};
    std::transform(std::begin(bounds), std::end(bounds), m_BoundingSphere,
                   [](double value) { return static_cast<float>(value); });
    _SetEmptyGeometry();
    system.UpdateNodeBounds(this, bounds, true,
                            isFixedSize ? vDirectCS::eRadiusInMillimetres : vDirectCS::eInWorldSpace);
}

void vDirectNode::_SetEmptyGeometry() {
    SetRenderable(vGeometry::GetEmptyGeometry());
    if (m_CullingSystem != nullptr) {
        m_CullingSystem->UpdateNodeState(this);
        m_CullingSystem->AddNode(this, false);
    }
}

void vDirectNode::ReleaseGeometry() {
    if (!HasFlag(eBuilt)) {
        return;
    }
    // While the geometry is exchanged, this flag makes GetOSBB return a reset box instead of
    // asking the rep's drawable.
    SetFlag(eReleasing, true);
    if (m_Renderable) {
        _SetEmptyGeometry();
        m_FilterMask = 0;
    }
    SetFlag(eBuilt | eReleasing, false);
}

void vDirectNode::MarkRemoved() {
    SetFlag(eRemoved, true);
    if (m_Renderable && m_CullingSystem != nullptr) {
        // The radius is the largest float negated: where a plane test adds it to a distance of,
        // say, 5, the sum stays far below zero.
        const double nowhere[4] = {0, 0, 0, -double{ONK::vTConstants<float>::kMax}};
        m_CullingSystem->UpdateNodeBounds(this, nowhere, false, vDirectCS::eInWorldSpace);
    }
}

bool vDirectNode::ComputeVisibility(uint32_t background3DViewMode, uint32_t showSpace) const {
    if (GetRep() == nullptr || HasFlag(eHidden)) {
        return false;
    }
    // Stays empty for a node without annotations, so that Shows can tell "no say" from "hidden".
    // With showSpace 1 only eHiddenInMode1 counts, with any other value only eHiddenInOtherModes.
    std::optional<bool> byAnnotations;
    if (HasFlag(eAnnotated)) {
        byAnnotations = !HasFlag(showSpace == 1 ? eHiddenInMode1 : eHiddenInOtherModes);
    }
    const KelPartView view{.m_Background3DViewMode = background3DViewMode, .m_ShowSpace = showSpace};
    return view.Shows(m_AttributesA, m_RenderFlags, byAnnotations);
}

// Prefers the box of the draw information, then the rep's axis-aligned box. Without a rep, a
// drawable or bounds the base class answers, and also when there is a draw information that has no
// box: the rep's bounds are not tried then.
int32_t vDirectNode::GetOSBB(ONK::vBoxVolume& box) const {
    box = {};
    if (HasFlag(eReleasing)) {
        return 0;
    }
    KelRep* rep = GetRep();
    if (rep == nullptr) {
        return _GetOSBB(box);
    }
    const KelReference<vIDrawable> drawable = RetrieveDrawableExtension(*rep);
    if (!drawable) {
        return _GetOSBB(box);
    }
    // Only the rep that is asked about changes; the drawable remains that of the original rep.
    if (HasFlag(eAlternateRep)) {
        KelRep* const alternate = KelRurAlternateRepManager::GetAlternateRep(rep);
        rep = alternate != nullptr ? alternate : rep;
    }
    // A rep without instances has index -1 and uses entry 0.
    const auto instance = static_cast<uint32_t>(std::max(m_InstanceIndex, 0));
    if (const vDrawInformation* const drawInfo = drawable->GetDrawInformation(rep, instance)) {
        if (drawInfo->GetBox() == nullptr) {
            return _GetOSBB(box);
        }
        box = *drawInfo->GetBox();
        return 0;
    }
    KelAABox bounds;
    if (FAILED(drawable->GetAxisAlignedBox(rep, bounds))) {
        return _GetOSBB(box);
    }
    const auto toFloats = [](const KelMathPoint& p) {
        return ONK::vTVec3<float>(static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z));
    };
    box = ONK::vBoxVolume(toFloats(bounds.GetCenter()), toFloats(bounds.GetHalfSize()));
    return 0;
}

bool vDirectNode::DirtifyIfUsesMaterial(uint32_t materialId) {
    // 0 is also the initial value of the node's material ids, so it would match nodes that have no
    // material.
    if (materialId == 0) {
        return false;
    }
    const auto* const geometry = m_Properties.Get<vDirectGeometryIds>();
    const bool isUsed = materialId == m_MaterialId || materialId == m_AnnotationMaterialId ||
                        (geometry != nullptr && std::ranges::count(geometry->m_Ids, materialId) != 0);
    if (isUsed) {
        SetFlag(eContentDirty, true);
    }
    return isUsed;
}

void vDirectNode::ApplyDrawOrder() {
    // Without a renderable the flag stays set, and a later call applies the order.
    if (HasFlag(eDrawOrderChanged) && m_Renderable) {
        m_Renderable->UpdateGeomIndex(m_DrawOrder, 9);
        SetFlag(eDrawOrderChanged, false);
    }
}

void vDirectNode::CollectDrawInfo(std::vector<vDrawInformation*>& drawInfos) const {
    if (HasFlag(eRemoved)) {
        return;
    }
    const KelCompDrawInformations* all = KelRepDrawInfoServices::GetCompDrawInformationsBorrow(GetRep());
    const auto instance = static_cast<uint32_t>(std::max(m_InstanceIndex, 0));
    vDrawInformation* drawInfo = all != nullptr ? all->GetDrawInformation(instance) : nullptr;
    if (drawInfo != nullptr && !drawInfo->IsSetToUnload()) {
        drawInfos.push_back(drawInfo);
    }
}
