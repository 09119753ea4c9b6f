#pragma once
#include <Anvil/vCommandList.h>
#include <Kiln/vPlaneInMesh.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

// Takes edges away whose faces a section takes away. In the section's plane they would hang in the air.
class vCutEdges {
public:
    struct Faces {
        uint32_t m_Mesh;
        const vCommandList* m_Commands;
        bool m_AreClosed;  // around a solid: in the plane they stay only when it lies before that
    };
    using FindFaces = std::function<std::vector<Faces>()>;

    // What is left of lines that some planes touch; null: all. The faces are those of the same part, and only
    // looked for when lines lie in a plane. Lines without any stay.
    static std::shared_ptr<const vCommandList> Cut(uint32_t lines, const vCommandList& commands,
                                                   const std::vector<vPlaneInMesh>& planes,
                                                   const FindFaces& findFaces);
};
