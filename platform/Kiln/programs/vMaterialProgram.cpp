/*
 * Finds a built-in program by the name an effect gives, and lets each program draw marks in place
 * of its colours. For a mark the program's own texels run first, which settles where something is
 * seen; then values from the draw's vMark overwrite the colours.
 */
#include "Kiln/programs/vMaterialProgram.h"

#include "Kiln/programs/vPrograms.h"

#include <algorithm>

const vMaterialProgram* vMaterialProgram::Find(std::string_view name) {
    // Holds getters, not programs, so that a lookup calls only the one it finds.
    static constexpr struct {
        std::string_view m_Name;
        const vMaterialProgram& (*m_Get)();
    } s_Programs[] = {{"Surface", GetSurfaceProgram},
                      {"Point", GetPointProgram},
                      {"Image", GetImageProgram},
                      {"Text", GetTextProgram},
                      {"SubpixelText", GetSubpixelTextProgram},
                      {"DistanceFieldText", GetDistanceFieldTextProgram},
                      {"Sprite", GetSpriteProgram},
                      {"Map", GetMapProgram},
                      {"Highlight", GetHighlightProgram},
                      {"Glow", GetGlowProgram},
                      {"Ground", GetGroundProgram},
                      {"Uniform", GetUniformProgram},
                      {"Sky", GetSkyProgram},
                      {"Graduated", GetGraduatedProgram},
                      {"Cube", GetCubeProgram},
                      {"Picture", GetPictureProgram},
                      {"GroundCatcher", GetGroundCatcherProgram},
                      {"SmoothEdges", GetSmoothEdgesProgram},
                      {"Occlusion", GetOcclusionProgram},
                      {"OcclusionMap", GetOcclusionMapProgram},
                      {"Photo", GetPhotoProgram},
                      {"Grading", GetGradingProgram}};

    const auto found = std::ranges::find(s_Programs, name, [](const auto& entry) { return entry.m_Name; });
    return found != std::end(s_Programs) ? &found->m_Get() : nullptr;
}

void vMaterialProgram::Marking::RunTexels(const void* constants, Texels& texels) const {
    m_Program.RunTexels(constants, texels);
    for (uint32_t i = 0; i < texels.m_Count; ++i) {
        // Must run before the colours are overwritten, as it reads the program's own alpha. Texels
        // that the program itself dropped stay dropped.
        texels.m_IsDrawn[i] &= texels.m_Colors[0][3][i] > 0;
    }
    const vMark& mark = vDrawValues::Of(constants).m_Mark;
    // The first flag that is set wins: glass gives 0 even when the mark has only lines.
    const float kind = mark.m_IsGlass ? 0 : mark.m_HasOnlyLines ? 0.25f : mark.m_IsOverScene ? 0.5f : 1;
    Float4 color = {static_cast<float>(mark.m_Color) / 255, kind, static_cast<float>(mark.m_Outline) / 255,
                    1};
    for (size_t c = 0; c < color.size(); ++c) {
        // Other than 0, m_Glass replaces all four channels, kind and outline too, with its bytes,
        // lowest first: 0x80FF0000 gives 0, 0, 1 and about 0.5.
        if (mark.m_Glass != 0) {
            color[c] = static_cast<float>(mark.m_Glass >> 8 * c & 255) / 255;
        }
        texels.m_Colors[0][c].fill(color[c]);
        texels.m_SecondColor[c].fill(1);
    }
}
