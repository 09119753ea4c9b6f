#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/programs/vCutSolid.h>
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vCamera.h>
#include <Kiln/vCutEdges.h>
#include <Kiln/vCutOutlines.h>
#include <Kiln/vPassView.h>

#include <array>
#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

// Cuts draws with section planes, and shows the inside of closed parts that they cut open: their back faces,
// or a cap that fills the section and hides what lies behind it. Back faces that the section doesn't lay open
// stay hidden. Parts that no plane crosses cost nothing more.
class vCutSolids {
public:
    using Draw = vSoftwareDevice::Draw;
    using Matrix = vCamera::Matrix;
    using Planes = std::span<const vProgramMath::Float4>;

    // What the section must know of a draw.
    struct Place {
        uint64_t m_Part;    // the same for all its draws
        bool m_IsClosed;    // it shows faces of a solid
        uint32_t m_Matrix;  // the render matrix
        const Matrix& m_World;
        const Matrix& m_WorldView;
        const vCutEdges::FindFaces& m_FindFaces;  // of the part that the draw belongs to
    };

    // How the outlines of sections are drawn.
    struct OutlineStyle {
        vRasterizerState::Desc m_Rasterizer;
        vProgramMath::Float4 m_Color;
        vCutOutlines& m_Outlines;
        bool m_HasGround;  // the last plane is one: it cuts them off, but has none
        bool m_IsAlone;    // nothing else of the parts is drawn
    };

    // The view must live as long as this.
    vCutSolids(const vPassView& view, vCutEdges& edges, std::optional<OutlineStyle> outlines);

    // Appends what the planes leave of the draw, whose values it tells which of them cut it; without edges
    // that lose their faces. The planes are in the camera's space, and stay until the draws have run.
    void Cut(const Place& place, Planes planes, Draw draw, vDrawValues& values, std::vector<Draw>& draws);
    // Appends what shows the parts' inside, and forgets the parts. The draws use this object.
    void Close(std::vector<Draw>& draws);

private:
    using Shifts = vClippingPlanes::Shifts;

    // A bit for each plane.
    struct Sides {
        uint32_t m_Before = ~0u;  // wholly on the side that stays
        uint32_t m_Behind = ~0u;  // wholly on the other one
    };
    using Extent = std::array<double, 4>;  // the volume and the centre in the world
    struct SolidDraw {
        uint64_t m_Solid;
        Draw m_Draw;
        Planes m_Planes;
        const vSectionInView* m_Section;
        Shifts m_EntryShifts;
        Sides m_Sides;
        bool m_ReachesEye;
        Extent m_Extent;
    };
    struct Solid {
        std::span<const SolidDraw> m_Draws;
        Extent m_Extent = {};  // the sum of all draws
    };

    // With the faces that planes may touch.
    struct OutlinedPart : vCutOutlines::Part {
        Draw m_Draw;  // one of them
        Planes m_AllPlanes;
        Matrix m_WorldView;
    };

    const vSectionInView& _GetSection(Planes planes);
    void _AppendOutlines(std::vector<Draw>& draws);
    static bool _IsOpened(std::span<const SolidDraw> draws);
    void _Append(const SolidDraw& source, uint32_t solid, bool reachesEye, bool isInside,
                 std::vector<Draw>& draws);

    const vPassView& m_View;
    vCutEdges& m_Edges;
    Matrix m_ClipToView;
    vProgramMath::Float4 m_NearPlane;  // in the camera's space
    std::optional<vFirstFaces> m_Faces;
    std::map<const vProgramMath::Float4*, vSectionInView> m_Sections;  // by their planes
    std::vector<SolidDraw> m_SolidDraws;
    uint32_t m_SolidCount = 0;
    std::deque<vCutDraw> m_Cuts;
    std::deque<vDrawValues> m_Values;
    const std::optional<OutlineStyle> m_OutlineStyle;
    std::map<std::pair<uint64_t, uint32_t>, OutlinedPart> m_OutlinedParts;  // by part and matrix
};
