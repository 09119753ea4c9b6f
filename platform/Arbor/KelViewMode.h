#pragma once
#include <cstdint>

// The bits of a support's view mode, KelSupportSettings::m_ViewMode. The ordinary one has the first two and
// eKelViewMaterials, a line drawing eKelViewEdges and eKelViewHiddenLines. Surfaces are shaded without
// eKelViewShading, too, and without any bit, where reps with markers aren't drawn. A rep whose own mode is
// eKelViewHiddenLines needs a support with that bit or eKelViewByElement: elsewhere its surfaces hide
// nothing.
//
// Lines have the colours of their parts. The edges of shaded parts are black with eColorAndBlackEdges in the
// m_FlagsForRender of their look. Black lines in line drawings, as other CAD applications have them, come
// from the letter's m_CustomRenderingStyle, whose style 0 has an m_EdgeVisibility of 1 and a black
// m_EdgeAttribute. With it surfaces are black, too, where they are seen, but dashes come from the parts' own
// looks. For a wireframe of edges its m_MeshMaterial is invisible, too, in a mode of eKelViewEdges and
// eKelViewTransparent. Sections in line drawings have borders with the letter's m_GPUSectionProfile.
enum KelViewMode : uint32_t {
    eKelViewShading = 1u << 0,  // with edges alone primitive groups are wireframes
    // Edges on the surfaces, as transparent as their part: for clear ones add a rep with its m_Edges alone.
    eKelViewEdges = 1u << 1,
    // What the host draws in eDLOutline: the outlines of round parts, which the engine doesn't find:
    // samples/Outlines.h does. Without them a shaft in a line drawing has no sides.
    eKelViewOutlines = 1u << 2,
    eKelViewMaterials = 1u << 3,  // materials, textures and decals; without it surfaces have a colour only
    // Surfaces hide lines behind them, but no shaded parts, and aren't seen themselves. For some coloured
    // parts in a line drawing, shade the others in white.
    eKelViewHiddenLines = 1u << 5,
    eKelViewDashedGrids = 1u << 6,
    eKelViewWireframe = 1u << 7,     // the borders of the triangles in place of surfaces
    eKelViewPlain = 1u << 8,         // in the view mode of a rep: it is drawn without any bit
    eKelViewTransparent = 1u << 10,  // surfaces are half transparent
    eKelViewByElement = 1u << 11,    // reps' own view modes count; no material: the support's look
    eKelViewFaintGrids = 1u << 12,
    eKelView13 = 1u << 13,           // not known
    eKelViewTranslucent = 1u << 14,  // surfaces are more than half transparent, lines lie over each other
    eKelView15 = 1u << 15,           // not known, as the next three
    eKelView17 = 1u << 17,
    eKelView18 = 1u << 18,
    eKelView19 = 1u << 19,
    eKelViewRayTracing = 1u << 21,       // what can't be traced is told apart
    eKelViewWireframeOnMesh = 1u << 28,  // the borders of the triangles on the surfaces
    eKelViewDefaultMaterial = 1u << 30,  // by element, too, no material means the support's default one
};

// The bits of a support's background 3D view mode: what becomes of the elements of the space that isn't
// shown.
enum KelBackground3DViewMode : uint32_t {
    eKelBackgroundSurfaces = 1u << 0,  // their surfaces have the colour map's eSecondState
    eKelBackgroundNone = 1u << 1,      // they aren't drawn
    eKelBackgroundLook = 1u << 3,      // their edges, too
    eKelBackgroundGhosts = 1u << 4,    // they are ghosts
    eKelBackgroundIsOther = 1u << 5,   // the main space is the one that is shown
};
