#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Makes the picture of the highlighted elements from their map: the scan colour over them and an outline
// around them. Where the map's red is 1 there is none.
class vHighlightProgram final : public vMaterialProgram {
public:
    vHighlightProgram();
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
