#include "materials/vNEMaterialBuilders.h"

// No type has a builder yet.
RurMaterialBuilder* vNECreateMaterialBuilder(const RurMaterialTypeDesc& /*descriptor*/) {
    return nullptr;
}
