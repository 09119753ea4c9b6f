/*
 * Cuts the draws of a pass by the planes of sections and closes the solids that are opened. Cut
 * takes one draw at a time, sets the plane shifts in its values and appends it unless it lies
 * behind a plane; closed solids and parts to outline are only remembered. Close has to come after
 * the last Cut, as it needs all draws of a solid to tell whether that is opened. It appends the
 * caps, then the outlines. Appended draws point into values and cuts that this object holds, so it
 * has to outlive them.
 */
#include "Kiln/vCutSolids.h"

#include "Kiln/programs/vOutlineProgram.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vGraphicsMesh.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <utility>

namespace {

using Box = vGraphicsMesh::Box;
using Matrix = vCutSolids::Matrix;

// The volume in the world, then the centre there, so that Close compares by size first. A box from
// 0 to 1 on each axis, doubled and moved to 10, 0, 0, gives 8 and the centre 11, 1, 1.
std::array<double, 4> GetExtent(const Matrix& world, const Box& box) {
    std::array extent = {std::abs(world.Determinant()), world[12], world[13], world[14]};
    for (int axis = 0; axis < 3; ++axis) {
        extent[0] *= double{box.m_Greatest[axis]} - box.m_Least[axis];
        for (int row = 0; row < 3; ++row) {
            extent[1 + row] += world[4 * axis + row] * (double{box.m_Least[axis]} + box.m_Greatest[axis]) / 2;
        }
    }
    return extent;
}

// Where sections meet, a corner is seen: the one that looks most to the upper left keeps its colour. Those
// that face away count, too, so that none changes at once while the view turns.
void SetBrightness(vCutSolids::Planes planes, std::vector<vSectionInView::Plane>& sections) {
    // A single plane has brightness 1. Beside (1, -1, 0) with cosine 1, a plane (0, 0, 1) has
    // cosine 0 and gets 0.7, and the opposite of the first gets 0.4, the least there is.
    constexpr double kContrast = 0.3;
    std::vector<double> cosines;
    for (const vProgramMath::Float4& plane : planes) {
        const double length = std::hypot(plane[0], plane[1], plane[2]);
        cosines.push_back(length > 0 ? (plane[0] - plane[1]) / (std::numbers::sqrt2 * length) : -1);
    }
    for (size_t i = 0; i < planes.size(); ++i) {
        sections[i].m_Brightness =
            static_cast<float>(1 - kContrast * (std::ranges::max(cosines) - cosines[i]));
    }
}

bool IsOfLines(const vCutSolids::Draw& draw) {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(draw.m_Mesh);
    return mesh != nullptr && vGeometryTopology::HasLines(mesh->m_Topology);
}

// A back face in a plane belongs to the other side of it than a front face there.
void ShowBackFaces(vCutSolids::Draw& draw, vDrawValues& values) {
    draw.m_Rasterizer.m_Flags &= ~uint32_t{vRasterizerState::eCullMode};
    draw.m_Rasterizer.m_Flags |= vRasterizerState::eCullFront;
    // kFarBack marks a plane that doesn't cut the draw, and with its sign turned it would no
    // longer mean that. The values must be a copy, as the front faces go on with the shifts they
    // have.
    for (float& shift : values.m_PlaneShifts) {
        shift = shift != vClippingPlanes::kFarBack ? -shift : shift;
    }
}

}  // namespace

vCutSolids::vCutSolids(const vPassView& view, vCutEdges& edges, std::optional<OutlineStyle> outlines)
    : m_View(view), m_Edges(edges), m_OutlineStyle(std::move(outlines)) {
    m_Edges.BeginPass();
    if (m_OutlineStyle) {
        m_OutlineStyle->m_Outlines.BeginPass();
    }
    Matrix::Invert(m_ClipToView, view.m_Projection);
    for (size_t column = 0; column < 4; ++column) {
        const double* const rows = view.m_Projection.Data() + 4 * column;
        // This is z + w in clip space, written as a plane in view space: it is negative for what
        // lies nearer than the near plane.
        m_NearPlane[column] = static_cast<float>(rows[2] + rows[3]);
    }
}

void vCutSolids::Cut(const Place& place, Planes planes, Draw draw, vDrawValues& values,
                     std::vector<Draw>& draws) {
    const Box box = vGraphicsMesh::FindBox(draw.m_Mesh, *draw.m_Commands);
    if (box.IsEmpty()) {
        return;
    }
    const vSectionInView& section = _GetSection(planes);
    Shifts entryShifts;
    entryShifts.fill(vClippingPlanes::kFarBack);
    Sides sides = {0, 0};
    bool hasEntry = false;
    bool isTouched = false;
    std::vector<vPlaneInMesh> touching;
    for (size_t i = 0; i < planes.size(); ++i) {
        const vPlaneInMesh plane(planes[i], place.m_WorldView, box);
        const double tolerance = plane.GetTolerance();
        const bool isEntry = section.IsEntry(i);
        // With a tolerance of 0.01, a box from -0.002 to 3 counts as before the plane and isn't
        // cut by it, and one from -1 to 0.002 as behind it. One from -0.002 to 0.002 is both: it
        // lies in the plane, gets neither bit and still counts as touching.
        const bool isBefore = plane.GetLeast() > -tolerance / 2;
        const bool isBehind = plane.GetGreatest() < tolerance / 2;
        // What lies in a plane stays, unless it is the face of a solid whose other faces lie behind the
        // plane.
        const auto shift = static_cast<float>(isEntry || !place.m_IsClosed ? tolerance : -tolerance);
        values.m_PlaneShifts[i] = isBefore && !isBehind ? vClippingPlanes::kFarBack : shift;
        if (!isBefore || isBehind) {
            touching.push_back(plane);
        }
        isTouched |= plane.GetLeast() < tolerance;
        sides.m_Before |= uint32_t{isBefore && !isBehind} << i;
        sides.m_Behind |= uint32_t{isBehind && !isBefore} << i;
        // The shift is kept even where the plane leaves this draw whole, as it may cut others of
        // the same solid.
        if (isEntry) {
            entryShifts[i] = shift;
            hasEntry = true;
        }
    }
    // Draws that only reach a plane are taken, too: _AppendOutlines judges by the box around the
    // whole part. The copy is made before FindGone gives its numbers of edges, which wouldn't fit
    // the outline's mesh. The last draw's planes and matrix stand for all with this key, so they
    // have to be the same.
    if (m_OutlineStyle && isTouched && sides.m_Behind == 0 && draw.HasFaces()) {
        OutlinedPart& part = m_OutlinedParts[{place.m_Part, place.m_Matrix}];
        part.m_Faces.push_back({draw.m_Mesh, draw.m_Commands, box.m_Version, place.m_IsClosed});
        part.m_Box.Extend(box);
        part.m_Draw = draw;
        part.m_AllPlanes = planes;
        part.m_WorldView = place.m_WorldView;
    }
    if (m_OutlineStyle && m_OutlineStyle->m_IsAlone) {
        return;
    }
    if (sides.m_Behind == 0 && !touching.empty() && IsOfLines(draw)) {
        draw.m_LeftOut = m_Edges.FindGone(place.m_Matrix, {draw.m_Mesh, draw.m_Commands, box.m_Version},
                                          touching, place.m_FindFaces);
    }
    // This comes before draws behind a plane are dropped: _IsOpened needs them, as a solid may
    // have some draws behind a plane and others before it.
    if (place.m_IsClosed && hasEntry) {
        const bool reachesEye = vPlaneInMesh(m_NearPlane, place.m_WorldView, box).GetLeast() < 0;
        m_SolidDraws.push_back({place.m_Part, draw, planes, &section, entryShifts, sides, reachesEye,
                                GetExtent(place.m_World, box)});
    }
    if (sides.m_Behind != 0) {
        return;
    }
    const bool isCulled = (draw.m_Rasterizer.m_Flags & vRasterizerState::eCullMode) != 0;
    if (place.m_IsClosed && !isCulled && !touching.empty()) {
        // Both sides of glass are seen, and in a plane each goes by a shift of its own.
        draw.m_Surface = &values;
        // m_Values mustn't move its elements, as draws point to them. The shared pointer below
        // keeps only the old constants alive, not this copy.
        vDrawValues& backValues = m_Values.emplace_back(values);
        Draw& back = draws.emplace_back(draw);
        back.m_Constants = std::shared_ptr<const void>(draw.m_Constants, &backValues);
        ShowBackFaces(back, backValues);
        draw.m_Rasterizer.m_Flags |= vRasterizerState::eCullBack;
    }
    draws.push_back(std::move(draw));
}

void vCutSolids::Close(std::vector<Draw>& draws) {
    // Draws of a solid have to lie side by side, as the loop makes one span of each run. The spans
    // point into m_SolidDraws, which therefore stays unchanged until the caps are appended.
    std::ranges::stable_sort(m_SolidDraws, {}, &SolidDraw::m_Solid);
    std::vector<Solid> solids;
    for (auto first = m_SolidDraws.begin(); first != m_SolidDraws.end();) {
        const auto end = std::find_if(first, m_SolidDraws.end(),
                                      [&](const SolidDraw& draw) { return draw.m_Solid != first->m_Solid; });
        if (const std::span<const SolidDraw> ofSolid(first, end); _IsOpened(ofSolid)) {
            Solid& solid = solids.emplace_back(ofSolid);
            for (const SolidDraw& draw : ofSolid) {
                std::ranges::transform(solid.m_Extent, draw.m_Extent, solid.m_Extent.begin(), std::plus());
            }
        }
        first = end;
    }
    // Where solids share a place their caps do, too. The last one is seen: always the smallest, and of
    // equally large ones always the same, whichever came first into the view.
    std::ranges::stable_sort(solids, std::greater(), &Solid::m_Extent);
    if (!solids.empty() && !m_Faces) {
        m_Faces.emplace(m_View.m_Width, m_View.m_Height);
    }
    for (const Solid& solid : solids) {
        ++m_SolidCount;
        const bool reachesEye = std::ranges::any_of(solid.m_Draws, &SolidDraw::m_ReachesEye);
        // All draws of a solid go through the first round before any shows its back faces: both
        // rounds share m_Faces and the solid's number, and the solid may be spread over several
        // draws.
        for (const bool isInside : {false, true}) {
            for (const SolidDraw& draw : solid.m_Draws) {
                _Append(draw, m_SolidCount, reachesEye, isInside, draws);
            }
        }
    }
    m_SolidDraws.clear();
    _AppendOutlines(draws);
}

void vCutSolids::_AppendOutlines(std::vector<Draw>& draws) {
    std::vector<vCutOutlines::Part*> parts;
    for (auto& [key, part] : m_OutlinedParts) {
        // The ground is the last plane and gets no outline: of 4 planes with a ground, 3 are used.
        // A plane that the part's box passes by no more than the tolerance is left out as well.
        for (const vProgramMath::Float4& place :
             part.m_AllPlanes.first(part.m_AllPlanes.size() - m_OutlineStyle->m_HasGround)) {
            const vPlaneInMesh plane(place, part.m_WorldView, part.m_Box);
            if (plane.GetLeast() < -plane.GetTolerance()) {
                part.m_Planes.push_back(plane);
            }
        }
        if (!part.m_Planes.empty()) {
            parts.push_back(&part);
        }
    }
    if (!parts.empty()) {
        m_OutlineStyle->m_Outlines.Find(parts);
    }
    for (const auto& [key, part] : m_OutlinedParts) {
        if (part.m_Outline == nullptr || part.m_Outline->m_Strips.empty()) {
            continue;
        }
        auto values = std::make_shared<vOutlineValues>();
        values->m_WorldViewProjection = vDrawValues::Of(part.m_Draw.m_Constants.get()).m_WorldViewProjection;
        values->m_Color = m_OutlineStyle->m_Color;
        for (const vPlaneInMesh& plane : part.m_Planes) {
            values->m_Reach = std::max(values->m_Reach, plane.GetReach());
        }
        values->m_Mesh = part.m_Outline->m_Mesh;
        for (const vDrawCommand& strip : part.m_Outline->m_Strips) {
            values->m_Commands.Append({{}, strip});
        }
        if (m_OutlineStyle->m_HasGround) {
            values->m_Ground.emplace(part.m_AllPlanes.back(), part.m_WorldView, part.m_Box);
        }
        Draw& draw = draws.emplace_back(part.m_Draw);
        draw.m_Program = &GetOutlineProgram();
        draw.m_Mesh = values->m_Mesh->m_Handle;
        draw.m_Commands = &values->m_Commands;
        // From here on the draw owns the values, and through them the commands and the mesh that
        // it points to. They are moved only now, as the lines above still read them.
        draw.m_Constants = std::move(values);
        draw.m_Rasterizer = m_OutlineStyle->m_Rasterizer;
        draw.m_Blend.m_Targets[0].m_WriteMask = 15;  // faces may only hide what is behind them
    }
    m_OutlinedParts.clear();
}

// Planes turn into clip space by the inverse of what turns points.
const vSectionInView& vCutSolids::_GetSection(Planes planes) {
    // The address of the planes is the key, so they must neither move nor change while this object
    // is in use. Solid draws also keep a pointer to the section found here.
    const auto found = m_Sections.find(planes.data());
    if (found != m_Sections.end()) {
        return found->second;
    }
    std::vector<vSectionInView::Plane> projected(planes.size());
    for (size_t i = 0; i < planes.size(); ++i) {
        for (size_t column = 0; column < 4; ++column) {
            for (size_t row = 0; row < 4; ++row) {
                projected[i].m_Place[column] += planes[i][row] * m_ClipToView.Data()[4 * column + row];
            }
        }
    }
    SetBrightness(planes, projected);
    // A 0 here means that w doesn't depend on depth, so the lines of sight are parallel.
    const bool isParallel = m_View.m_Projection.Data()[11] == 0;
    return m_Sections.try_emplace(planes.data(), std::move(projected), m_View.GetViewport(), isParallel)
        .first->second;
}

// Whether a plane that lines of sight enter by goes through the solid.
bool vCutSolids::_IsOpened(std::span<const SolidDraw> draws) {
    Sides sides;
    uint32_t entries = 0;
    for (const SolidDraw& draw : draws) {
        // A bit is left only where all draws lie on that side. If one lies before plane 0 and
        // another behind it, both bits go and an entry plane opens the solid; if all lie before
        // it, there is no cap.
        sides.m_Before &= draw.m_Sides.m_Before;
        sides.m_Behind &= draw.m_Sides.m_Behind;
        for (size_t i = 0; i < draw.m_Planes.size(); ++i) {
            entries |= uint32_t{draw.m_Section->IsEntry(i)} << i;
        }
    }
    return sides.m_Behind == 0 && (entries & ~sides.m_Before) != 0;
}

void vCutSolids::_Append(const SolidDraw& source, uint32_t solid, bool reachesEye, bool isInside,
                         std::vector<Draw>& draws) {
    using Rasterizer = vRasterizerState;
    // Each round gets a copy of its own, as m_Cut is set in it and ShowBackFaces turns its shifts.
    vDrawValues& values = m_Values.emplace_back(vDrawValues::Of(source.m_Draw.m_Constants.get()));
    // Caps lie behind the lines in the section, as faces do, and those of glass behind the caps of opaque
    // parts in it, whose faces have 1 and vDrawDepths::kUsualSlopeBias, which must stay below 1.2. The marks
    // of glass cover those, or the parts would have an outline inside theirs.
    const bool isBlended = source.m_Draw.m_Blend.m_Targets[0].m_Blend != 0 && !values.m_Mark.m_IsGlass;
    const Rasterizer::Desc& faces = source.m_Draw.m_Rasterizer;
    const auto [depthBias, slopeBias] =
        isBlended ? std::pair(2.0f, 1.2f) : std::pair(faces.m_DepthBias, faces.m_SlopeBias);
    values.m_Cut = &m_Cuts.emplace_back(*m_Faces, solid, reachesEye, *source.m_Section, source.m_Planes,
                                        source.m_EntryShifts, depthBias,
                                        slopeBias * static_cast<float>(m_View.m_Output.m_Samples), isBlended);
    Draw& draw = draws.emplace_back(source.m_Draw);
    draw.m_Constants = std::shared_ptr<const void>(source.m_Draw.m_Constants, &values);
    if (isInside) {
        ShowBackFaces(draw, values);
        return;
    }
    // The first round takes both sides of the faces, whatever the material culls or blends.
    draw.m_Rasterizer.m_Flags &= ~uint32_t{Rasterizer::eCullMode};
    draw.m_Program = &GetFirstFacesProgram();
    draw.m_DepthStencil = {};
    draw.m_Blend = {};
}
