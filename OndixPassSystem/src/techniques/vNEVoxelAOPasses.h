#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurVoxelAOData;

// Ambient occlusion from a coarse volume of the scene. The volume is made once for all views.
class vNEVoxelAOPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateVoxelMap(KelSupport& support);
    void _GenerateVoxelAO(KelSupport& support, bool dynamic);

private:
    void _ClearVoxels(const KelRurVoxelAOData& data);
    void _DrawVoxels(const KelRurVoxelAOData& data);
    void _GenerateVoxelMips(const KelRurVoxelAOData& data, const vNEPassSystemTextureDesc& volume);

    void _TraceCones(const KelRurVoxelAOData& data, uint32_t technique);
    void _DrawDebugView(const KelRurVoxelAOData& data, uint32_t technique);
};
