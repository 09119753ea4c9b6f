#include "scene/vDirectNode.h"

#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/vDrawInformation.h>

#include <algorithm>

void vDirectNode::CollectDrawInfo(std::vector<vDrawInformation*>& drawInfos) const {
    if ((m_Flags & eRemoved) != 0) {
        return;
    }
    const KelCompDrawInformations* all = KelRepDrawInfoServices::GetCompDrawInformationsBorrow(m_Rep.Get());
    const auto instance = static_cast<uint32_t>(std::max(m_InstanceIndex, 0));
    vDrawInformation* drawInfo = all != nullptr ? all->GetDrawInformation(instance) : nullptr;
    if (drawInfo != nullptr && !drawInfo->IsSetToUnload()) {
        drawInfos.push_back(drawInfo);
    }
}
