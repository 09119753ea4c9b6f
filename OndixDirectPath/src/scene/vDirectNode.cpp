#include "scene/vDirectNode.h"

#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/vDrawInformation.h>
#include <Kiln/vGeometry.h>

#include <algorithm>

#include "culling/vDirectCS.h"
#include "scene/vDirectWorldRecord.h"

vDirectNode::vDirectNode(std::atomic<uint32_t>* geometryIds, int32_t instanceIndex)
    : m_GeometryIds(geometryIds), m_InstanceIndex(std::max(instanceIndex, -1)) {}

vDirectNode::~vDirectNode() {
    vDirectWorldRecords::FreeMatrix(m_InstanceMatrix);
    if (m_CullingSystem != nullptr) {
        m_CullingSystem->RemoveNode(this);
    }
}

void vDirectNode::Init(RurSGOccurrenceObserver& /*observer*/, RurSGOccurrenceNode* /*occurrence*/,
                       const RurSGOccurrenceModifiedFlags& /*flags*/) {}

void vDirectNode::AddToCullingSystem(vDirectCS& /*system*/, int32_t /*instanceIndex*/,
                                     const double* /*matrix*/, const Kel3DBoundingSphere& /*sphere*/,
                                     bool /*useSphere*/) {}

void vDirectNode::_RegisterInCullingSystem(vDirectCS& /*system*/, const double* /*matrix*/,
                                           const Kel3DBoundingSphere& /*sphere*/) {}

void vDirectNode::ReleaseGeometry() {}

void vDirectNode::MarkRemoved() {
    SetFlag(eRemoved, true);
}

bool vDirectNode::ComputeVisibility(uint32_t /*settings*/, uint32_t /*mode*/) const {
    return GetRep() != nullptr && !HasFlag(eHidden);
}

int32_t vDirectNode::GetOSBB(ONK::vBoxVolume& box) const {
    return _GetOSBB(box);
}

bool vDirectNode::DirtifyIfUsesMaterial(uint32_t /*materialId*/) {
    return false;
}

void vDirectNode::ApplyDrawOrder() {}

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
