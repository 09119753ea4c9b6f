#pragma once
#include <Kiln/vPrimitive.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>

// The engine's own shapes: decal boxes, grounds, backgrounds. Their vertices have only the attribute
// "_SBPosition".
using vNEShapePosition = std::array<float, 3>;

// Null when memory runs out.
ONK::vRefPtr<vVertexStream> vNECreateShapeVertices(std::span<const vNEShapePosition> positions);

// Draws all indices; nothing when there are none. Null without vertices and when memory runs out.
std::unique_ptr<vPrimitive> vNECreateShapePrimitive(const ONK::vRefPtr<vVertexStream>& vertices,
                                                    std::span<const uint16_t> indices,
                                                    vGeometryTopology::Type topology);
std::unique_ptr<vPrimitive> vNECreateShapePrimitive(const ONK::vRefPtr<vVertexStream>& vertices,
                                                    std::span<const uint32_t> indices,
                                                    vGeometryTopology::Type topology);
