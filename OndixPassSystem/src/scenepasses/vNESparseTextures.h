#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Finds out which parts of sparse textures the frame needs.
class vNESparseTextures final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // The slot, 0 to 2, names the targets.
    void _GenerateSparseTexturePrepassAlgo(KelSupport& support, uint32_t passFilterType, uint32_t slot);
    void _GenerateSparseTextureRenderPass(KelSupport& support, uint32_t passFilterType, uint32_t slot);
};
