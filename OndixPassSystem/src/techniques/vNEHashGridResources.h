#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;
struct RurRTAOInfo;

/// Settings and resources of the hash-grid ambient occlusion, in m_Targets.m_HashGrid.
class vNEHashGridResources final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _DeclareHRTAOResources(KelSupport& support, bool dynamic);
    void _SetHRTAOOptions(const RurRTAOInfo& info, vNEMaterialPass& pass);
    void _SetCutpointParameters(const RurRTAOInfo& info, vNEMaterialPass& pass);
};
