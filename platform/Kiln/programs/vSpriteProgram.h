#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Coloured vertices times an image and the coverage of a glyph, for hosts that fill their vertices
// themselves.
class vSpriteProgram final : public vMaterialProgram {
public:
    const std::vector<std::string_view>& GetAttributes() const override;
    uint32_t GetVaryingCount() const override { return 7; }
    uint32_t GetClipDistanceCount(const void*) const override { return 0; }
    bool UsesNeighbours(const void*) const override { return false; }
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;
};
