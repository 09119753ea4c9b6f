#pragma once
#include <Anvil/vCommandList.h>
#include <Kiln/vPassMemory.h>
#include <Kiln/vPlaneInMesh.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

// Finds the edges whose faces a section takes away. In the section's plane they would hang in the air. A view
// keeps one, which remembers what it has found while the planes stay. Thread that draws only.
class vCutEdges {
public:
    struct Draw {
        // Of the same primitives, whatever mesh they are in.
        bool operator==(const Draw& other) const {
            return m_Version == other.m_Version && m_IsClosed == other.m_IsClosed;
        }

        uint32_t m_Mesh;
        const vCommandList* m_Commands;
        uint64_t m_Version;       // as its box has it
        bool m_IsClosed = false;  // faces around a solid: in a plane they stay only when it lies before that
    };
    using Faces = std::shared_ptr<const std::vector<Draw>>;
    using FindFaces = std::function<Faces()>;
    using Numbers = std::shared_ptr<const std::vector<uint64_t>>;

    // Those of a part's edges, which some planes touch, as vSoftwareDevice::Draw leaves them out. The part's
    // faces are only looked for when edges lie in a plane. Edges without any stay. matrix: the number of the
    // one that places them
    Numbers FindGone(uint32_t matrix, const Draw& edges, const std::vector<vPlaneInMesh>& planes,
                     const FindFaces& findFaces);

    void BeginPass() {
        m_Looks = 0;
        m_Known.BeginPass();
    }

private:
    using Point = vPlaneInMesh::Point;

    // The lesser end first. Both are the same where only a dot is left in a plane.
    using Place = std::pair<Point, Point>;

    struct Known {
        std::vector<vPlaneInMesh> m_Planes;
        std::vector<std::pair<uint64_t, Place>> m_InPlanes;  // edges with their numbers
        Faces m_Faces;
        Numbers m_Gone;
    };

    static Place _GetPlace(const Point& a, const Point& b) { return std::minmax(a, b); }
    static void _FindEdges(const Draw& edges, Known& known);
    static void _FindGone(Known& known);

    vPassMemory<std::pair<uint64_t, uint64_t>, Known> m_Known;  // by matrix and version
    size_t m_Looks = 0;                                         // at draws of faces, in this pass
};
