#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Points of a size in pixels, with the shape of their marker texture.
class vPointProgram final : public vMaterialProgram {
public:
    vPointProgram();
    uint32_t GetClipDistanceCount(const void* constants) const override;
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
