#pragma once
#include <Anvil/vCommandList.h>
#include <Kiln/vPlaneInMesh.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

// Takes edges away whose faces a section takes away. In the section's plane they would hang in the air. A
// view keeps one, which remembers what is left of a draw while its planes stay. Thread that draws only.
class vCutEdges {
public:
    struct Faces {
        bool operator==(const Faces&) const = default;

        uint32_t m_Mesh;
        const vCommandList* m_Commands;
        uint64_t m_Time;   // as vGraphicsMesh has it
        bool m_AreClosed;  // around a solid: in the plane they stay only when it lies before that
    };
    using FindFaces = std::function<std::vector<Faces>()>;

    // What is left of lines in that box, which some planes touch; null: all. The faces are those of the same
    // part, and only looked for when lines lie in a plane. Lines without any stay.
    std::shared_ptr<const vCommandList> Cut(uint32_t lines, const vCommandList& commands,
                                            const vGraphicsMesh::Box& box,
                                            const std::vector<vPlaneInMesh>& planes,
                                            const FindFaces& findFaces);

    // Forgets draws that haven't been seen for long.
    void BeginPass();

private:
    struct Known {
        uint64_t m_LastPass = 0;  // that drew it
        uint64_t m_Time = 0;
        std::vector<vPlaneInMesh> m_Planes;
        double m_Tolerance = 0;
        bool m_HasEdges = false;  // in the planes
        std::vector<Faces> m_Faces;
        std::shared_ptr<const vCommandList> m_Left;
    };

    std::map<std::pair<uint32_t, const vCommandList*>, Known> m_Known;
    uint64_t m_Pass = 0;
};
