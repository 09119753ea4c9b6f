#pragma once
#include "generation/vNEGenerator.h"

struct RurRTAOInfo;

// Smooths the results of the hash-grid ambient occlusion, and shows its grid to whoever looks for faults.
class vNEHashGridFilters final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _FilterResults(const RurRTAOInfo& info);
    void _DisplayCells(const RurRTAOInfo& info);
    void _DisplayHashMap();

private:
    void _FilterOcclusion(const RurRTAOInfo& info);
    void _FilterGlossy(const RurRTAOInfo& info);
    void _SetFilterParameters(vNEMaterialPass& pass, const char* material, const RurRTAOInfo& info,
                              uint32_t displayCells) const;

    const vNEHashGridState& m_Grid = m_Targets.m_HashGrid;
};
