#pragma once
#include <Arbor/RurRayTracingInfo.h>

#include "generation/vNEGenerator.h"

class KelSupport;

// Ray-traced ambient occlusion and shadows that gather in a hash grid over the surfaces, see
// vNEHashGridState. They need the resources of vNEHashGridResources.
class vNEHashGridAO final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateHRTAO(KelSupport& support, bool dynamic);
    void _GenerateHRTAODebugViews(KelSupport& support);

private:
    // The steps, in their order
    void _FindCutpoints();
    void _ClearGrid();
    void _CleanGrid(bool isCleanup);
    void _AllocateCells();
    void _TraceRays(KelSupport& support, bool dynamic);
    void _CommitChanges(uint32_t step);
    void _PropagateChanges(uint32_t step);
    void _WriteResults(bool dynamic);

    void _ClearBuffer(const std::string& buffer, uint32_t offset = UINT32_MAX);
    vNEPassComputeShader _MakeChangesPass(const char* material, uint64_t threadCount, uint32_t step) const;
    void _SetOcclusionParameters(vNEMaterialPass& pass, bool dynamic) const;
    const char* _GetTechnique() const { return m_Grid.m_Color ? "RGB" : "R"; }

    const vNEHashGridState& m_Grid = m_Targets.m_HashGrid;
    RurRTAOInfo m_Info;
};
