/*
 * Checks which parts of the ground plane count as changed between two states of its environment
 * data. Each case copies a starting plane, applies one change to the copy and turns the comparison
 * into a string of letters. The strings must match exactly, so a part raised needlessly fails a
 * case just as a missed one does.
 */
#include "environment/vNEPlaneChanges.h"

#include <Arbor/KelRurPlaneEnvData.h>
#include <gtest/gtest.h>

namespace {

using Plane = KelRurPlaneEnvExtendedData;

// What follows, as letters: everything of the Ground, its Placement, its Lighting, the Backgrounds.
std::string Compare(const Plane& previous, const Plane& current) {
    const vNEPlaneChanges changes = vNEPlaneChanges::Compare(previous, current);
    // The letters come in the fixed order G, P, L, B, so ground and backgrounds together read
    // "GB".
    return std::string(changes.m_Ground ? "G" : "") + (changes.m_Placement ? "P" : "") +
           (changes.m_Lighting ? "L" : "") + (changes.m_Backgrounds ? "B" : "");
}

TEST(vNEPlaneChanges, RaiseOnlyWhatDependsOnTheChange) {
    Plane drawn;
    drawn.m_Active = drawn.m_Material = drawn.m_Grid = drawn.m_Background = 1;
    drawn.m_TextureType = Plane::eShader;
    Plane hidden = drawn;
    hidden.m_Active = 0;
    // Still active, but with nothing that shows a colour or a spacing, so such changes must raise
    // nothing.
    Plane bare = drawn;
    bare.m_Material = bare.m_Grid = bare.m_Background = 0;
    Plane lines = bare;
    lines.m_Grid = 1;

    const struct {
        const char* m_What;
        // A reference to one of the planes above, which several cases share.
        const Plane& m_Plane;
        void (*m_Change)(Plane&);
        const char* m_Expected;
    } cases[] = {
        {"nothing", drawn, [](Plane&) {}, ""},
        {"switched off", drawn, [](Plane& p) { p.m_Active = 0; }, "GB"},
        {"changed while off", hidden, [](Plane& p) { p.m_Color.m_Red = 9; }, ""},
        {"moved", drawn, [](Plane& p) { p.m_PlaneOrigin.x = 1; }, "P"},
        {"fading", drawn, [](Plane& p) { p.m_FadeExponent = 3; }, "G"},
        {"colour", drawn, [](Plane& p) { p.m_Color.m_Red = 9; }, "GB"},
        {"colour without surface", bare, [](Plane& p) { p.m_Color.m_Red = 9; }, ""},
        {"lighting", drawn, [](Plane& p) { p.m_Lighting = 1; }, "L"},
        {"mirror that is off", drawn, [](Plane& p) { p.m_MirrorBlurSize = 1; }, ""},
        {"effect", drawn, [](Plane& p) { p.m_ShaderData.m_EffectName = "Sand"; }, "G"},
        {"bounds", drawn, [](Plane& p) { p.m_ShaderData.m_InBounds = 1; }, "P"},
        {"grid spacing", drawn, [](Plane& p) { p.m_GridSpacing = 1; }, "G"},
        {"brightness of a grid without surface", lines, [](Plane& p) { p.m_Brightness = 2; }, "G"},
        {"spacing without grid", bare, [](Plane& p) { p.m_GridSpacing = 1; }, ""},
        {"backdrop", drawn, [](Plane& p) { p.m_BackgroundEffectName = "Sky"; }, "B"},
    };
    for (const auto& c : cases) {
        // Changing a copy keeps the shared starting plane intact for the cases that follow.
        Plane changed = c.m_Plane;
        c.m_Change(changed);
        EXPECT_EQ(Compare(c.m_Plane, changed), c.m_Expected) << c.m_What;
    }
}

}  // namespace
