#pragma once
#include <Arbor/KelVersion.h>
#include <Arbor/KelVisuTexture.h>
#include <Bedrock/KelBaseUnknown.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

class KelDecalProjector;
class KelGraphicMaterial;
class KelIPhysicalMaterial;
class KelIShader;
class KelTexturePixelImage;
class RurMaterial;

// The part of a graphic material that only the visualization knows.
class l_KelGraphicMaterial {
public:
    explicit l_KelGraphicMaterial(const KelGraphicMaterial& material) : m_Material(material) {}

    KelVisuTexture* GetVisuTexture() const { return m_VisuTexture; }
    bool IsTransparent() const;  // by itself, its shader or its physical material

    KelVisuTexture* m_VisuTexture = nullptr;  // not owned
    // Glass needs this and a coefficient for eTransparency: 1 is invisible. What its texture's alpha lets
    // through needs this alone, and an m_TextureFunction of 1 or 3.
    bool m_Transparent = false;
    uint8_t m_SparseTexture = 0;

private:
    const KelGraphicMaterial& m_Material;
};

// How a surface looks: classic colours, a physical material, a shader or a holder of scene materials. Kept
// and compared by address.
class KelGraphicMaterial : public KelBaseUnknown {
public:
    enum MaterialType : int { eClassic = 0, ePhysical = 4, eSceneMaterialHolder = 9 };
    enum Color : uint32_t { eAmbient, eDiffuse, eSpecular, eTransparency, eShininess, eColorCount };

    KelGraphicMaterial() = default;
    explicit KelGraphicMaterial(const char* shaderFile) : m_ShaderFile(shaderFile) {}
    KelGraphicMaterial(const KelGraphicMaterial&) = delete;
    KelGraphicMaterial& operator=(const KelGraphicMaterial&) = delete;
    ~KelGraphicMaterial() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    l_KelGraphicMaterial* GetLetter() { return &m_Letter; }

    int GetMatType() const { return m_MatType; }
    int GetMaterialType() const { return m_MaterialType; }
    int GetMaterialPropertiesActivation() const { return m_PropertiesActivation; }
    // Both leave the answer at 0 for an unknown kind.
    void GetColor(uint32_t kind, float rgb[3]) const;
    float GetCoefficient(uint32_t kind) const;

    KelTexturePixelImage* GetTextureImage() const { return m_TextureImage; }
    // Above 0 for a textured material.
    int GetDimTextureImage() const { return m_DimTextureImage; }
    // For axis 0, 1 or 2.
    KelTextureWrapping GetTextureWrapping(uint32_t axis) const {
        return axis < 3 ? m_TextureWrapping[axis] : KelTextureWrapping{};
    }
    void GetTextureFilter(KelTextureFilter& min, KelTextureFilter& mag) const {
        min = m_MinFilter;
        mag = m_MagFilter;
    }
    int GetTextureFunction() const { return m_TextureFunction; }
    int GetMappingFunction() const { return m_MappingFunction; }
    // Plane of texture coordinate 0 or 1.
    void GetPlanar(uint32_t component, float out[4]) const;

    // Null for materials of another kind.
    KelIShader* IsShader() const { return m_Shader; }
    KelIPhysicalMaterial* GetPhysicalMaterial() const { return m_PhysicalMaterial; }
    virtual KelDecalProjector* GetTextureProjector() const { return m_TextureProjector; }
    bool IsAlphaTestEnabled() const;  // by itself, its shader or its physical material

    const std::string& GetShaderFile() const { return m_ShaderFile; }
    void SetShaderParameter(const char* name, std::vector<float> values) {
        m_ShaderParameters[name] = std::move(values);
    }
    const std::map<std::string, std::vector<float>>& GetShaderParameters() const {
        return m_ShaderParameters;
    }

    // Set by the host, which calls NotifyModified after its changes. Nothing here is owned.
    void NotifyModified();
    // Another one after each change; no two materials share one.
    uint64_t GetVersion() const { return m_Version; }
    int m_MatType = eClassic;  // a MaterialType, which m_MaterialType isn't
    int m_MaterialType = 0;
    // 1: the colours eAmbient and eDiffuse count, each times its coefficient. 0: the part's colour does. The
    // specular colour and the shininess count with both.
    int m_PropertiesActivation = 0;
    float m_Colors[eColorCount][3] = {};
    float m_Coefficients[eColorCount] = {};
    // Of 16,384 texels a side at most. Where it is transparent its colour counts, too: black gives dark rims.
    KelTexturePixelImage* m_TextureImage = nullptr;
    int m_DimTextureImage = 0;
    KelTextureWrapping m_TextureWrapping[3] = {};  // by default textures don't repeat
    KelTextureFilter m_MinFilter{};
    KelTextureFilter m_MagFilter{};  // this one decides whether there are mipmaps; by default there are none
    // The texture lies over the colour as its alpha says (0), multiplies it (1), multiplies it by its
    // negative (2) or replaces it (3). With m_AlphaTest, all but 0 cut out what is transparent.
    int m_TextureFunction = 0;
    int m_MappingFunction = 0;
    float m_Planar[2][4] = {};
    KelIShader* m_Shader = nullptr;
    KelIPhysicalMaterial* m_PhysicalMaterial = nullptr;
    KelDecalProjector* m_TextureProjector = nullptr;
    bool m_AlphaTest = false;  // parts with it are seen from both sides
    // Of a holder; RurMaterialHolder reads them.
    RurMaterial* m_PerformanceMaterial = nullptr;
    RurMaterial* m_NonPerformanceMaterial = nullptr;

private:
    uint64_t m_Version = KelMakeVersion();
    l_KelGraphicMaterial m_Letter{*this};
    std::string m_ShaderFile;
    std::map<std::string, std::vector<float>> m_ShaderParameters;
};
