#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Glyphs from a texture that holds their coverage, or the distance to their outline.
class vTextProgram final : public vMaterialProgram {
public:
    enum class Kind {
        Coverage,
        Subpixels,  // three coverages a pixel, side by side
        DistanceField,
    };

    explicit vTextProgram(Kind kind);

    bool UsesNeighbours(const void*) const override { return m_Kind == Kind::DistanceField; }
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;

private:
    const Kind m_Kind;
};
