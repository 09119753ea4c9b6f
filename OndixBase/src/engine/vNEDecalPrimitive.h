#pragma once
#include <cstdint>
#include <memory>

class vPrimitive;

// The volume that a decal of this shape is projected into, ready to be drawn. Only the box has triangles.
// Null when its streams can't be made.
std::unique_ptr<vPrimitive> vNECreateDecalPrimitive(uint32_t shape);
