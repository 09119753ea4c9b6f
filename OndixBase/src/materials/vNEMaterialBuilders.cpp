#include "materials/vNEMaterialBuilders.h"

#include <new>

RurMaterialBuilder* vNECreateMaterialBuilder(const RurMaterialTypeDesc& descriptor) {
    switch (descriptor.m_Type) {
        case 1:
            return new (std::nothrow) vMaterialBasicBuilder;
        case 2:
            return new (std::nothrow) vMaterialSpecularGlossinessBuilder(descriptor.m_Release);
        default:
            return nullptr;
    }
}
