/*
 * Tells which edges of a part would be left alone in a section's planes once the faces beside them
 * are gone. FindGone looks up what it knows for the matrix and version; other planes make it
 * forget that and collect the edges in them through _FindEdges. Only if there are some does it ask
 * for the faces, and _FindGone then matches both by their end points.
 */
#include "Kiln/vCutEdges.h"

#include <algorithm>
#include <map>

using Corners = vGraphicsMesh::Corners;
using Side = vPlaneInMesh::Side;

vCutEdges::Numbers vCutEdges::FindGone(uint32_t matrix, const Draw& edges,
                                       const std::vector<vPlaneInMesh>& planes, const FindFaces& findFaces) {
    Known& known = m_Known.Get({matrix, edges.m_Version});
    if (!std::ranges::equal(planes, known.m_Planes, &vPlaneInMesh::IsSame)) {
        known = {};
        known.m_Planes = planes;
        _FindEdges(edges, known);
    }
    if (!known.m_InPlanes.empty()) {
        // A host may draw each of thousands of edges and faces by itself: then the last ones stay, as each
        // edge looks at all faces.
        constexpr size_t kMostLooks = 1 << 18;
        const Faces faces = findFaces();
        const bool isKnown = known.m_Faces != nullptr && *faces == *known.m_Faces;
        // The looks are checked before they are added, so the last search may go past 262144.
        // After that a result stays as it is, or null if the planes have just changed.
        if (!isKnown && m_Looks < kMostLooks) {
            m_Looks += faces->size();
            known.m_Faces = faces;
            _FindGone(known);
        }
    }
    return known.m_Gone;
}

void vCutEdges::_FindEdges(const Draw& edges, Known& known) {
    vGraphicsMesh::Visit(edges.m_Mesh, *edges.m_Commands, [&](uint64_t number, const Corners& corners) {
        const auto& [a, b, last] = corners;
        bool isInPlane = false;
        bool isDot = false;
        for (const vPlaneInMesh& plane : known.m_Planes) {
            const auto [lesser, greater] = std::minmax({plane.GetSide(a), plane.GetSide(b)});
            isInPlane |= greater == Side::In;
            // With one end in the plane and the other on its lesser side, only a dot remains. Its
            // place has the same point twice, by which _FindGone drops it whatever the faces do.
            isDot |= greater == Side::In && lesser != Side::In;
        }
        if (isInPlane) {
            known.m_InPlanes.emplace_back(number, _GetPlace(a, isDot ? a : b));
        }
    });
}

void vCutEdges::_FindGone(Known& known) {
    std::map<Place, bool> sides;  // of faces, in the planes: whether a face stays there
    for (const Draw& faces : *known.m_Faces) {
        vGraphicsMesh::Visit(faces.m_Mesh, *faces.m_Commands, [&](uint64_t, const Corners& triangle) {
            for (size_t corner = 0; corner < 3; ++corner) {
                const auto& a = triangle[corner];
                const auto& b = triangle[(corner + 1) % 3];
                bool isInPlane = false;
                bool stays = true;  // for all planes that the side lies in
                for (const vPlaneInMesh& plane : known.m_Planes) {
                    if (plane.GetSide(a) == Side::In && plane.GetSide(b) == Side::In) {
                        const Side third = plane.GetSide(triangle[(corner + 2) % 3]);
                        isInPlane = true;
                        stays &=
                            third == Side::Before ||
                            (third == Side::In && (!faces.m_IsClosed || plane.IsSeenFromBehind(triangle)));
                    }
                }
                if (isInPlane) {
                    // One face that stays is enough to keep the edge. Of a closed solid behind the
                    // plane with its top in it, neither top nor walls stay, so the top's edges go.
                    sides[_GetPlace(a, b)] |= stays;
                }
            }
        });
    }
    std::vector<uint64_t> gone;
    for (const auto& [number, place] : known.m_InPlanes) {
        const auto side = sides.find(place);
        if (place.first == place.second || (side != sides.end() && !side->second)) {
            gone.push_back(number);
        }
    }
    known.m_Gone = std::make_shared<std::vector<uint64_t>>(std::move(gone));
}
