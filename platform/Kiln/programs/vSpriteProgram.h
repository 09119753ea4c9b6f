#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Coloured vertices times an image and the coverage of a glyph, for hosts that fill their vertices
// themselves.
class vSpriteProgram final : public vMaterialProgram {
public:
    vSpriteProgram();
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
