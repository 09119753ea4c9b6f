#pragma once
#include "streams/vMeshRepBufferFactory.h"

// Makes the buffers of reps whose mesh the host computes on demand: Kel3DCurvedPipeRep and Kel3DCylinderRep.
template <class Rep>
class vObserverRepBufferFactory final : public vMeshRepBufferFactory {
public:
    vObserverRepBufferFactory();
};
