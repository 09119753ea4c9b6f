#pragma once
#include <Kiln/vResource.h>

#include <cstdint>

class vEffect;

// Loaders of the renderer's own resource types. All read JSON, whatever a file's extension says; anything
// else, and any text that names something twice over or of the wrong type, loads as null.
class vKilnResourceLoader : public vResourceLoader {
public:
    std::int32_t Unload(vResource* resource) const override;
};

class vMaterialLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};

class vConstantBufferXMLLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};

// The formats of an effect differ in their folder only.
class vEffectXMLLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};
class vPZEFX0Loader : public vEffectXMLLoader {};
class vPZEFX1Loader : public vEffectXMLLoader {};

// Scene effects and resource declarations hold only what the effects they refer to need to be found.
class vSceneEffectLoader : public vEffectXMLLoader {};
class vResourceDeclarationsLoader : public vEffectXMLLoader {};

class vZEFXLoader {
public:
    // Kinds of effect that `LoadEffect` looks through, in this order.
    enum Format : std::uint32_t { eEffect = 1, ePZEFX0 = 2, ePZEFX1 = 4 };

    // The first effect of that name among the wanted kinds, or null.
    static vEffect* LoadEffect(std::uint32_t formats, const char* name, bool load);
};
