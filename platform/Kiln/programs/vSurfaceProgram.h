#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Everything that lies in the scene: surfaces, lit and textured, and lines. Clipping planes cut it.
class vSurfaceProgram final : public vMaterialProgram {
public:
    vSurfaceProgram();
    uint32_t GetClipDistanceCount(const void* constants) const override;
    bool UsesNeighbours(const void* constants) const override;
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
