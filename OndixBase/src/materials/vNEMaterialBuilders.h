#pragma once
#include <Arbor/RurMaterialBuilder.h>

#include <cstdint>

// The builders that fill renderer materials from scene materials, one for each kind of scene material. Main
// thread. A builder has no state but the release of the material model that it was made for.

// Makes the builder of a scene material's type; null for a type without one. The caller owns it.
RurMaterialBuilder* vNECreateMaterialBuilder(const RurMaterialTypeDesc& descriptor);

// Colours after Phong and one texture, over the effect "BaseShaded".
class vMaterialBasicBuilder final : public RurMaterialBuilder {
public:
    void Build(const RurMaterial* material, vMaterial* target,
               const vMaterialBuilderParams* parameters) override;
    void BuildMappings(const RurMaterialApplication* application, vMaterial* target) override;
    vEffect* GetEffect(const RurMaterial* material) override;
};

// Specular colour and glossiness, under the names of the physical material and over its effect.
class vMaterialSpecularGlossinessBuilder final : public RurMaterialBuilder {
public:
    explicit vMaterialSpecularGlossinessBuilder(uint32_t release) : m_Release(release) {}

    void Build(const RurMaterial* material, vMaterial* target,
               const vMaterialBuilderParams* parameters) override;
    void BuildMappings(const RurMaterialApplication* application, vMaterial* target) override;
    vEffect* GetEffect(const RurMaterial* material) override;

private:
    const uint32_t m_Release;
};

// Models with an effect of their own, which inherits one of the engine's.
class vMaterialShaderOverrideBuilder final : public RurMaterialBuilder {
public:
    void Build(const RurMaterial* material, vMaterial* target,
               const vMaterialBuilderParams* parameters) override;
    void BuildMappings(const RurMaterialApplication* application, vMaterial* target) override;
    vEffect* GetEffect(const RurMaterial* material) override;
};

// Physically based materials, over the effect "TaviPBR".
class vMaterialTaviPBRBuilder final : public RurMaterialBuilder {
public:
    explicit vMaterialTaviPBRBuilder(uint32_t release) : m_Release(release) {}

    void Build(const RurMaterial* material, vMaterial* target,
               const vMaterialBuilderParams* parameters) override;
    void BuildMappings(const RurMaterialApplication* application, vMaterial* target) override;
    vEffect* GetEffect(const RurMaterial* material) override;

private:
    const uint32_t m_Release;
};

// Measured car paint, over the effect "XRiteCarPaint2".
class vMaterialXRiteCarPaint2Builder final : public RurMaterialBuilder {
public:
    void Build(const RurMaterial* material, vMaterial* target,
               const vMaterialBuilderParams* parameters) override;
    void BuildMappings(const RurMaterialApplication* application, vMaterial* target) override;
    vEffect* GetEffect(const RurMaterial* material) override;
};
