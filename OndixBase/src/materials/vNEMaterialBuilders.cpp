/*
 * Turns the type number in a material's descriptor into a new builder, handing the release on to
 * the two classes that keep one.
 */
#include "materials/vNEMaterialBuilders.h"

#include <new>

RurMaterialBuilder* vNECreateMaterialBuilder(const RurMaterialTypeDesc& descriptor) {
    switch (descriptor.m_Type) {
        case 1:
            // A failed allocation gives null too, so null doesn't prove the type unknown.
            return new (std::nothrow) vMaterialBasicBuilder;
        case 2:
            return new (std::nothrow) vMaterialSpecularGlossinessBuilder(descriptor.m_Release);
        case 3:
            return new (std::nothrow) vMaterialShaderOverrideBuilder;
        case 4:
            return new (std::nothrow) vMaterialTaviPBRBuilder(descriptor.m_Release);
        case 34:
            return new (std::nothrow) vMaterialXRiteCarPaint2Builder;
        default:
            return nullptr;
    }
}
