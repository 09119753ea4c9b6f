#pragma once
#include "generation/vNEGenerator.h"

class KelRurInfiniteEnvironment;
class KelSupport;
class l_KelSupport;
struct RurRTAOInfo;

// Settings and resources of the hash-grid ambient occlusion, in m_Targets.m_HashGrid, and what all its
// passes are given.
class vNEHashGridResources final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Of the environment map that rays are drawn from by importance
    static constexpr uint32_t s_EnvironmentWidth = 2048;
    static constexpr uint32_t s_EnvironmentHeight = 1024;
    static constexpr uint32_t s_EnvironmentSize = s_EnvironmentWidth * s_EnvironmentHeight;
    static constexpr uint32_t s_SubgroupSize = 32;
    static constexpr uint32_t s_BlockSize = 256;  // threads of a group

    void _DeclareHRTAOResources(KelSupport& support, bool dynamic);
    void _SetHRTAOOptions(const RurRTAOInfo& info, vNEMaterialPass& pass);
    void _SetCutpointParameters(const RurRTAOInfo& info, vNEMaterialPass& pass);
    // The sizes of the grid and the picture.
    void _SetGridParameters(vNEMaterialPass& pass);
    // With the grid's sizes and options.
    void _AddGridPass(const RurRTAOInfo& info, vNEMaterialPass& pass);

private:
    void _ComputeSettings(const l_KelSupport& support, const RurRTAOInfo& info);
    // False when the picture is too large for the buffers.
    bool _DeclareBuffers();
    void _DeclareTargets(const RurRTAOInfo& info);
    void _FindEnvironmentMap(const KelRurInfiniteEnvironment& environment);
    void _DeclareCutpointResources();
    std::string _DeclareBuffer(const std::string& name, uint64_t size);
};
