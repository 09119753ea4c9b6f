#pragma once
#include "streams/vMeshRepBufferFactory.h"

// Makes the buffers of a KelVizVertexBufferRep.
class vVertexRepBufferFactory final : public vMeshRepBufferFactory {
public:
    vVertexRepBufferFactory();
};
