#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Draws a map, a colour or a map times a colour over a rectangle of the targets.
class vMapProgram final : public vMaterialProgram {
public:
    vMapProgram();
    std::shared_ptr<const void> Bind(const vProgramInputs& inputs) const override;
    void RunVertex(const void* constants, const VertexInput& input, VertexOutput& output) const override;
    bool RunTexel(const void* constants, const TexelInput& input, TexelOutput& output) const override;

    // A corner of the rectangle; its place in the map is the first two varyings.
    static void PlaceCorner(const vDrawValues& draw, bool isUpsideDown, const VertexInput& input,
                            VertexOutput& output);
};
