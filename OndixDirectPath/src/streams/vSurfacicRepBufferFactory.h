#pragma once
#include "streams/vMeshRepBufferFactory.h"

// Makes the buffers of a KelSurfacicRep.
class vSurfacicRepBufferFactory final : public vMeshRepBufferFactory {
public:
    vSurfacicRepBufferFactory();
};
