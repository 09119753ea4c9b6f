#pragma once
#include <Kiln/vResource.h>

#include <cstdint>

class vEffect;

// Loaders of the renderer's own resource types. All read one JSON object, whatever a file's extension says.
// Members may be missing; one of a wrong type or range, or anything but JSON, makes the whole file load as
// null.
class vKilnResourceLoader : public vResourceLoader {
public:
    int32_t Unload(vResource* resource) const override;
};

// "Effect", "Technique", "Samplers": names; the samplers in the material's order.
class vMaterialLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};

// "Material": whether materials fill it; "Variables": objects of "Name", "Type" (vEffectParameter), "Min",
// "Max", "Step", "Semantic", "Size" (bytes; else the type's).
class vConstantBufferXMLLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};

// Lists of names: "Techniques", "Options", "Textures", "ConstantBuffers", "Inherits". Lists of objects:
// "Parameters" of "Name", "Type", "Value"; "Samplers" of "Name" and the members of vSampler::Desc;
// "DepthBias" of "Units", "Slope". "DepthTest": list of booleans. "Transparent", "AlphaTest": booleans.
// Materials take what the effect declares, or everything when it declares nothing.
// "Program": the program of the software device that draws with the effect; without one it draws nothing.
// "States": objects of "Technique" and the states that it claims (vEffect::States), for the techniques whose
// name has that word. The effect formats differ in their folder only.
class vEffectXMLLoader : public vKilnResourceLoader {
public:
    vResource* Load(const char* path) const override;
};
class vPZEFX0Loader : public vEffectXMLLoader {};
class vPZEFX1Loader : public vEffectXMLLoader {};

// Both are lists of what an effect uses, and so have its form.
class vSceneEffectLoader : public vEffectXMLLoader {};
class vResourceDeclarationsLoader : public vEffectXMLLoader {};

// Finds effects, whatever their file format.
class vZEFXLoader {
public:
    // Kinds of effect that `LoadEffect` looks through, in this order.
    enum Format : uint32_t { eEffect = 1, ePZEFX0 = 2, ePZEFX1 = 4 };

    // The first effect of that name among the wanted kinds, or null.
    static vEffect* LoadEffect(uint32_t formats, const char* name, bool load);
};
