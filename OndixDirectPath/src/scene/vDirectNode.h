#pragma once
#include <Arbor/KelRep.h>
#include <Kiln/vNodeBase.h>

#include <cstdint>
#include <vector>

class vDrawInformation;

// The retained copy of one observed occurrence, or of one instance of it. Its scene owns it.
class vDirectNode : public vNodeBase {
public:
    enum Flag : uint32_t { eRemoved = 0x80 };

    // Adds what the node draws, unless that is to be unloaded already.
    void CollectDrawInfo(std::vector<vDrawInformation*>& drawInfos) const;

    vCycleBreakerWeakRefPointer m_Rep;
    int32_t m_InstanceIndex = -1;  // -1: the rep has no instances
};
