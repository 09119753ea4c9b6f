#pragma once
#include <cstdint>

class RurMaterialBuilder;
struct RurMaterialTypeDesc;

// What the engine always has at hand: default effects, marker textures, and the builders of scene materials.
class vNEDefaultResources {
public:
    // Loads the resources, also into an instance that exists. 1 when memory runs out.
    static std::int32_t CreateInstance();
    static void DestroyInstance();
    static vNEDefaultResources* GetInstance();

    // Null for a type without builder.
    static RurMaterialBuilder* CreateMaterialBuilder(const RurMaterialTypeDesc& descriptor);
};
