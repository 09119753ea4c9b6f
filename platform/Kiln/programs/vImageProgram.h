#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Pictures that lie flat on the screen. All vertices stand at the anchor; their texture coordinates move them
// apart by the picture's size in pixels.
class vImageProgram final : public vMaterialProgram {
public:
    vImageProgram();
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
