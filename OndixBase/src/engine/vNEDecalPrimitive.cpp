/*
 * Builds the mesh of a decal's volume from constant tables: for shape 0 a cube of side 1 around
 * the origin, for other shapes a primitive from empty lists.
 */
#include "engine/vNEDecalPrimitive.h"

#include "geometry/vNEShapePrimitive.h"

namespace {

constexpr vNEShapePosition s_BoxVertices[] = {
    {-0.5f, -0.5f, -0.5f}, {-0.5f, -0.5f, 0.5f}, {-0.5f, 0.5f, 0.5f}, {-0.5f, 0.5f, -0.5f},
    {0.5f, -0.5f, -0.5f},  {0.5f, -0.5f, 0.5f},  {0.5f, 0.5f, 0.5f},  {0.5f, 0.5f, -0.5f}};
// Two triangles a face, counter-clockwise from outside in right-handed axes: 1, 6, 2 and 1, 5, 6
// form the face at z = 0.5.
constexpr uint16_t s_BoxTriangles[] = {1, 6, 2, 1, 5, 6, 2, 7, 3, 2, 6, 7, 5, 7, 6, 5, 4, 7,
                                       4, 3, 7, 4, 0, 3, 0, 5, 1, 0, 4, 5, 0, 2, 3, 0, 1, 2};

}  // namespace

std::unique_ptr<vPrimitive> vNECreateDecalPrimitive(uint32_t shape) {
    const bool isBox = shape == 0;
    const auto vertices =
        vNECreateShapeVertices(isBox ? std::span(s_BoxVertices) : std::span<const vNEShapePosition>());
    auto primitive =
        vNECreateShapePrimitive(vertices, isBox ? std::span(s_BoxTriangles) : std::span<const uint16_t>(),
                                vGeometryTopology::TriangleList);
    if (primitive != nullptr) {
        primitive->Prepare(true);
    }
    return primitive;
}
