#pragma once
#include <OndixBase/vVertexAssembly.h>

// The assembly of geometry in raw buffers, which always keep their data.
class vRawVertexAssembly final : public vVertexAssembly {
public:
    void PreserveGeometry() override {}
};
