#pragma once
#include <cstdint>

class RurMaterial;
class RurMaterialApplication;
class vEffect;
class vMaterial;
struct vMaterialBuilderParams;

// Fills a renderer material from a scene material. Without a destructor slot, because nobody deletes a
// builder through this interface: its material model keeps it to the end of the process.
class RurMaterialBuilder {
public:
    virtual void Build(const RurMaterial* material, vMaterial* target,
                       const vMaterialBuilderParams* parameters) = 0;
    virtual void BuildMappings(const RurMaterialApplication* application, vMaterial* target) = 0;
    virtual vEffect* GetEffect(const RurMaterial* material) = 0;

protected:
    ~RurMaterialBuilder() = default;
};

// Names a kind of scene material and the release of its model.
struct RurMaterialTypeDesc {
    uint32_t m_Type = 0;
    uint32_t m_Release = 0;
};
