#pragma once
#include <cstdint>

// Codes that the volatile drawing shares. Each kind of thing has its own numbers.

// What a material is set up for.
enum class vVolMaterialKind : int32_t { Text = -1, Points = 0, Lines = 1, Triangles = 2 };

// The render remembers the last material of each slot.
enum class vVolMaterialSlot : uint32_t { Geometry = 0, Marker = 1, Text3D = 2 };
constexpr uint32_t kVolMaterialSlotCount = 3;

// Sets of slots, bit n for slot n.
enum vVolSlotMask : uint32_t {
    eVolSlotGeometry = 1,
    eVolSlotMarker = 2,
    eVolSlotText3D = 4,
    eVolAllSlots = 7
};

// Arguments of a material set-up.
enum vVolSetupFlag : uint32_t {
    eVolSetupPlain = 0,
    eVolSetupUnlitPrimitive = 1,
    eVolSetupSimpleDraw = 2,
    eVolSetupPushedColor = 4,  // the colour may come with each packet
};

// For which primitives a group of render states is made.
enum class vVolStateKind : uint32_t { Points = 0, Triangles = 1, Lines = 2, All = 3 };
constexpr uint32_t kVolStateKindCount = 4;

// Among the element types of dialogs, the one that is drawn transparent.
constexpr uint32_t kVolTransparentDialogType = 30;

// What a pass draws of the host's display lists.
enum vVolDrawListMask : uint32_t {
    eVolDrawOpaque = 0x1,
    eVolDrawSkin = 0x2,
    eVolDrawAlphaTest = 0x4,
    eVolDrawEdge = 0x8,
    eVolDrawTransparent = 0x10,
    eVolDrawTransparentEdge = 0x20,
    eVolDrawOther = 0x40,
    eVolDrawFurtive = 0x80,
    eVolDrawOnTop = 0x100,
    eVolDrawHighlight = 0x200,
    eVolDrawHighlightViewpoint = 0x400,  // while that viewpoint is drawn
    eVolDrawHighlightVariant = 0x800,    // as outline, halo or scan
    eVolDrawHighlightSecondVariant = 0x1000,
    eVolDrawPreHighlight = 0x2000,
    eVolDrawGPGPU = 0x4000,
    eVolDrawDecal = 0x8000,
    eVolDrawSparseTexture = 0x10000,
    eVolDrawShadowCasters = 0x20000,
    eVolDrawReflectionCasters = 0x40000,
    eVolDrawOutline = 0x80000,
};

// State of the render that its materials depend on.
enum vVolShaderFlag : uint32_t {
    eVolLit = 0x1,
    eVolTwoSided = 0x4,
    eVol2DDepth = 0x8,
    eVolClipPlanes = 0x20,
    eVolSections = 0x40,
    eVolVolumes = 0x80,
    eVolClipSpheres = 0x100,
    eVolTextureMatrix = 0x200,
    eVolLightMap = 0x400,
    eVolLightingA = 0x800,
    eVolLightingB = 0x1000,
    eVolReceivesShadows = 0x2000,
    eVolReceivesReflections = 0x4000,
    eVolOtherSpaceB = 0x8000,
    eVolOtherSpaceSurface = 0x10000,
    eVolCapping = 0x20000,
    eVolScissorStencil = 0x40000,
    eVolCurveClipping = 0x80000,
    eVolLocalIBL = 0x100000,
    eVolLocalIBLTransformed = 0x200000,
    eVolIBLCorrection = 0x400000,
    eVolOtherSpaceA = 0x800000,
    eVolZTestAnnotation = 0x1000000,
    eVolFixedSize = 0x2000000,
    eVolCameraFacingArrow = 0x4000000,
    eVolReferencePlane = 0x8000000,
};

// Further conditions of a material's shader options.
enum vVolOptionFlag : uint16_t {
    eVolOptLighting = 0x1,
    eVolOptCapping = 0x2,
    eVolOptSectionMap = 0x4,
    eVolOptVolumeMap = 0x8,
    eVolOptVolumeDebug = 0x10,
    eVolOptUnlit = 0x20,
    eVolOptOverlay = 0x40,
    eVolOptHybridDifference = 0x80,
    eVolOptHighlightedLine = 0x100,
    eVolOptPrimitive = 0x200,
    eVolOptNoOffset = 0x400,
    eVolOptPoints = 0x800,
    eVolOptLines = 0x1000,
    eVolOptTriangles = 0x2000,
    eVolOptPushConstants = 0x4000,
};
