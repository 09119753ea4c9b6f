#pragma once
#include <Anvil/vCommandList.h>
#include <Kiln/vCutEdges.h>
#include <Kiln/vPassMemory.h>
#include <Kiln/vPlaneInMesh.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// Finds the lines in which planes cut the faces of parts: the outlines of sections. A view keeps one, which
// remembers them while planes and faces stay, as it takes long to look at all triangles. Thread that draws
// only.
class vCutOutlines {
public:
    // Of all outlines that were found together: each has few points, and a mesh takes far more memory.
    struct Mesh {
        Mesh() = default;
        Mesh(const Mesh&) = delete;
        Mesh& operator=(const Mesh&) = delete;
        ~Mesh();

        uint32_t m_Buffer = 0;
        uint32_t m_Handle = 0;
    };

    // Strips of lines in the space of the faces.
    struct Outline {
        std::shared_ptr<const Mesh> m_Mesh;
        std::vector<vDrawCommand> m_Strips;  // may be empty
    };

    struct Part {
        std::vector<vCutEdges::Draw> m_Faces;
        vGraphicsMesh::Box m_Box;            // around them
        std::vector<vPlaneInMesh> m_Planes;  // that cut them
        std::shared_ptr<const Outline> m_Outline;
    };

    void BeginPass() { m_Known.BeginPass(); }
    // Sets the outline of each.
    void Find(std::span<Part* const> parts);

private:
    // The same for instances that are cut in the same place. A plane is rounded: where that goes the other
    // way once the camera has moved, the lines are found once more.
    using Key = std::vector<int64_t>;

    struct Known {
        std::vector<vPlaneInMesh> m_Planes;
        std::shared_ptr<Outline> m_Outline;
    };

    static Key _GetKey(const Part& part);

    // While a section is dragged, each place that it leaves behind has outlines of all parts. A frame has one
    // pass with them, or a few.
    vPassMemory<Key, Known, 8> m_Known;
};
