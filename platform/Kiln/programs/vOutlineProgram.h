#pragma once
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vCutOutlines.h>

#include <memory>
#include <optional>

// What a draw of GetOutlineProgram has as its constants.
struct vOutlineValues {
    vDrawValues::ExactMatrix m_WorldViewProjection;
    vDrawProgram::Float4 m_Color;
    double m_Reach = 0;       // how far its points may lie beside the section
    vCommandList m_Commands;  // that draw them
    std::shared_ptr<const vCutOutlines::Mesh> m_Mesh;
    std::optional<vPlaneInMesh> m_Ground;  // cuts it off
};

// Draws the outlines of sections.
const vDrawProgram& GetOutlineProgram();
