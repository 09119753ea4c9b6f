#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// Of the rectangle over which a pass draws a map; its place in the map is the first two varyings.
inline void PlaceMapCorner(const vDrawValues& draw, bool isUpsideDown, const vDrawProgram::VertexInput& input,
                           vDrawProgram::VertexOutput& output) {
    const vDrawProgram::Float4& corner = input.m_Attributes[0];
    output.m_Position = vProgramMath::Transform(draw.m_World, {corner[0], corner[1], 0, 1});
    output.m_Varyings[0] = corner[0];
    output.m_Varyings[1] = isUpsideDown ? 1 - corner[1] : corner[1];
}
