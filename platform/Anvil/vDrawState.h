#pragma once
#include <Anvil/vDrawColors.h>
#include <Anvil/vDrawDepths.h>
#include <Anvil/vDrawMesh.h>
#include <Anvil/vSoftwareDevice.h>

#include <array>
#include <cstdint>

// Where clip space lies in the targets. The engine's matrices give a clip space with depths from -w to w; its
// lower edge, y = -w, is row 0, because images of the host begin with their bottom row. Seen so, with y
// upwards, the front of a triangle goes counter-clockwise when the state's bit for the front face is set.
struct vDrawViewport {
    vDrawViewport() = default;
    vDrawViewport(const vSoftwareDevice::Rectangle& rectangle, const std::array<float, 2>& depthRange);

    // False for a place so far off that no target reaches it.
    bool IsUsable() const { return m_Guard[0] >= 1 && m_Guard[1] >= 1; }

    std::array<float, 2> m_Center = {};
    std::array<float, 2> m_HalfSize = {};
    float m_DepthCenter = 0;
    float m_DepthHalfSize = 0;
    // How far beyond its edges, as multiples of w, places can still be told in fixed point.
    std::array<float, 2> m_Guard = {};
};

// One draw, ready to run on any thread.
struct vDrawState {
    vDrawState() = default;
    // The mesh must live as long as this.
    vDrawState(const vSoftwareDevice::Draw& draw, const vDrawMesh& mesh, const vDrawTargets& targets,
               const vDrawViewport& viewport, const vSoftwareDevice::Rectangle& bounds,
               const vSoftwareDevice::Output& output);

    // It is drawn after the surfaces that follow it, so that it is seen on them in any order.
    bool WaitsForSurfaces() const { return m_Depths.MayLieOnSurfaces() && m_IsOpaque; }

    bool WritesNothing() const { return m_Depths.WritesNothing() && m_Colors.WritesNothing(); }

    const vSoftwareDevice::Draw* m_Draw = nullptr;
    const vDrawMesh* m_Mesh = nullptr;
    std::vector<std::vector<vDrawMesh::Run>> m_Runs;  // of each command
    vDrawDepths m_Depths;
    vDrawColors m_Colors;
    vDrawViewport m_Viewport;
    vSoftwareDevice::Rectangle m_Bounds;  // texels that may be drawn
    int32_t m_Samples = 1;                // as vSoftwareDevice::Output has it

    // Values that belong to each vertex: the program's varyings, then its clip distances.
    uint32_t m_VaryingCount = 0;
    uint32_t m_ValueCount = 0;
    uint32_t m_Coordinates = vDrawProgram::kNone;  // varying, as the program gives it
    uint32_t m_CoordinateCount = 0;
    uint32_t m_Normal = vDrawProgram::kNone;  // varying, as the program gives it
    bool m_IsSorted = false;                  // its texels wait for those that lie behind them
    // The program runs for texels of several primitives at once. Otherwise those of one are written before
    // the next one is tested, or mixed with them.
    bool m_FillsGroups = false;
    bool m_FindsNearest = false;  // neither colours nor the order of faces in one plane count

    bool m_IsWireframe = false;
    bool m_IsFrontCulled = false;
    bool m_IsBackCulled = false;
    bool m_IsFrontCounterClockwise = false;
    bool m_HasDepthBias = false;
    bool m_IsOpaque = false;       // nothing of what was there is seen through it
    int32_t m_LineWidth = 1;       // in texels
    int32_t m_LineSquare = 1;      // side of the squares of texels that level and upright lines fill
    bool m_HasWideLines = false;   // which are as wide in all directions and have corners
    uint32_t m_StippleFactor = 0;  // in pixels; 0: lines are whole
    uint32_t m_StipplePattern = 0;
};
