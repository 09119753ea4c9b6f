#pragma once
#include <Anvil/vSampler.h>
#include <Arbor/KelIPhysicalMaterial.h>
#include <Arbor/KelReference.h>
#include <Easel/KelPixelImage.h>
#include <Kiln/vMaterial.h>
#include <OndixBase/vPhysicalMaterialOptions.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <string>
#include <utility>

#include "vPhysicalMaterialNames.h"
#include "vPhysicalMaterialValues.h"

// The engine's implementation of the host's physically based materials. The host owns it; the driver registry
// knows it, so that an engine stop can release its renderer material. Values go straight into that material;
// the object keeps what the renderer can't hold. Main thread only.
//
// Without renderer material, which is so between an engine stop and restart, all that needs it fails.
// Operations on roughness do the same to glossiness first: shaders read only that one.
class vPhysicalMaterial : public KelIPhysicalMaterial {
public:
    // How a texture is read, and the renderer's description that was last built from it or declared by the
    // effect.
    struct Sampling : VPM::SamplingDesc {
        vSampler::Desc m_Desc;
        bool m_IsFromHost = false;
    };

    explicit vPhysicalMaterial(KelIPhysicalMaterialOwner* owner);
    ~vPhysicalMaterial() override;
    vPhysicalMaterial& operator=(const vPhysicalMaterial&) = delete;

    // Null for null and for other implementations. Whoever draws with the material comes by here.
    static vPhysicalMaterial* FromInterface(KelIPhysicalMaterial* material);

    vMaterial* GetMaterial() const { return m_Material.Get(); }  // null while the engine is stopped
    const vPhysicalMaterialOptions& GetMaterialOptions() const { return m_Options; }

    // At the engine's stop and restart. What the host set comes back with the new renderer material.
    void ReleaseMaterial();
    void EnsureMaterial();

    HRESULT SetFloat3TextureMode(VPM::ParameterFloat3::Type type, uint32_t mode) override;
    HRESULT SetFloatTextureMode(VPM::ParameterFloat::Type type, uint32_t mode) override;
    uint32_t GetFloat3TextureMode(VPM::ParameterFloat3::Type type) override;
    uint32_t GetFloatTextureMode(VPM::ParameterFloat::Type type) override;

    HRESULT SetFloat3Parameter(VPM::ParameterFloat3::Type type, float x, float y, float z) override;
    HRESULT SetFloatParameter(VPM::ParameterFloat::Type type, float value) override;
    HRESULT GetFloat3Parameter(VPM::ParameterFloat3::Type type, float& x, float& y, float& z) override;
    HRESULT GetFloatParameter(VPM::ParameterFloat::Type type, float& value) override;
    HRESULT SetMapEnabled(VPM::ParameterMap::Type type, bool enabled) override;
    HRESULT GetMapEnabled(VPM::ParameterMap::Type type, bool& enabled) override;

    // Textures by image or by resource name; each replaces the other.
    HRESULT SetMapTexture(VPM::ParameterMap::Type type, KelPixelImage* image) override;
    HRESULT SetFloat3Texture(VPM::ParameterFloat3::Type type, KelPixelImage* image) override;
    HRESULT SetFloatTexture(VPM::ParameterFloat::Type type, KelPixelImage* image) override;
    KelPixelImage* GetMapTexture(VPM::ParameterMap::Type type) override;
    const KelPixelImage* GetMapTexture(VPM::ParameterMap::Type type) const override;
    KelPixelImage* GetFloat3Texture(VPM::ParameterFloat3::Type type) override;
    const KelPixelImage* GetFloat3Texture(VPM::ParameterFloat3::Type type) const override;
    KelPixelImage* GetFloatTexture(VPM::ParameterFloat::Type type) override;
    const KelPixelImage* GetFloatTexture(VPM::ParameterFloat::Type type) const override;
    bool HasMapTexture(VPM::ParameterMap::Type type) override;
    bool HasFloat3Texture(VPM::ParameterFloat3::Type type) override;
    bool HasFloatTexture(VPM::ParameterFloat::Type type) override;
    HRESULT UpdateMapTexture(VPM::ParameterMap::Type type) override;
    HRESULT UpdateFloat3Texture(VPM::ParameterFloat3::Type type) override;
    HRESULT UpdateFloatTexture(VPM::ParameterFloat::Type type) override;
    HRESULT SetMapTextureName(VPM::ParameterMap::Type type, const char* name) override;
    HRESULT SetFloat3TextureName(VPM::ParameterFloat3::Type type, const char* name) override;
    HRESULT SetFloatTextureName(VPM::ParameterFloat::Type type, const char* name) override;
    HRESULT GetMapTextureName(VPM::ParameterMap::Type type, KelString& name) override;
    HRESULT GetFloat3TextureName(VPM::ParameterFloat3::Type type, KelString& name) override;
    HRESULT GetFloatTextureName(VPM::ParameterFloat::Type type, KelString& name) override;

    HRESULT SetMapSampling(VPM::ParameterMap::Type type, const VPM::SamplingDesc& sampling) override;
    HRESULT SetFloat3Sampling(VPM::ParameterFloat3::Type type, const VPM::SamplingDesc& sampling) override;
    HRESULT SetFloatSampling(VPM::ParameterFloat::Type type, const VPM::SamplingDesc& sampling) override;
    HRESULT GetMapSampling(VPM::ParameterMap::Type type, VPM::SamplingDesc& sampling) override;
    HRESULT GetFloat3Sampling(VPM::ParameterFloat3::Type type, VPM::SamplingDesc& sampling) override;
    HRESULT GetFloatSampling(VPM::ParameterFloat::Type type, VPM::SamplingDesc& sampling) override;
    HRESULT SetMapsSampling(const VPM::SamplingDesc& sampling) override;
    const VPM::SamplingDesc* GetMapsSampling() override;

    HRESULT SetMapUvTransform(VPM::ParameterMap::Type type, const Kel3x3Matrix& matrix) override;
    HRESULT SetFloat3UvTransform(VPM::ParameterFloat3::Type type, const Kel3x3Matrix& matrix) override;
    HRESULT SetFloatUvTransform(VPM::ParameterFloat::Type type, const Kel3x3Matrix& matrix) override;
    HRESULT GetMapUvTransform(VPM::ParameterMap::Type type, Kel3x3Matrix& matrix) override;
    HRESULT GetFloat3UvTransform(VPM::ParameterFloat3::Type type, Kel3x3Matrix& matrix) override;
    HRESULT GetFloatUvTransform(VPM::ParameterFloat::Type type, Kel3x3Matrix& matrix) override;

    // The multipliers, then the addends.
    HRESULT SetFloat3MADCoefficients(VPM::ParameterFloat3::Type type, float mx, float my, float mz, float ax,
                                     float ay, float az) override;
    HRESULT SetFloatMADCoefficients(VPM::ParameterFloat::Type type, float multiplier, float addend) override;
    HRESULT GetFloat3MADCoefficients(VPM::ParameterFloat3::Type type, float& mx, float& my, float& mz,
                                     float& ax, float& ay, float& az) override;
    HRESULT GetFloatMADCoefficients(VPM::ParameterFloat::Type type, float& multiplier,
                                    float& addend) override;

    HRESULT SetAlphaMode(VPM::AlphaMode::Type mode) override;
    VPM::AlphaMode::Type GetAlphaMode() override { return m_AlphaMode; }
    HRESULT SetAlphaTest(bool enable) override;
    bool GetAlphaTest() override { return m_AlphaTest; }
    float GetDiffuseAlphaMultiplier() override;
    void SetDiffuseAlphaMultiplier(float multiplier) override;
    HRESULT SetNormalMapConvention(VPM::NormalMapConvention::Type convention) override;
    VPM::NormalMapConvention::Type GetNormalMapConvention() override { return m_NormalMapConvention; }
    HRESULT SetUseNormalMap(bool use) override;
    bool GetUseNormalMap() override;
    HRESULT SetUseHeightMap(bool use) override;
    bool GetUseHeightMap() override;
    HRESULT SetNormalMap(const char* name) override;
    const char* GetNormalMap() override;
    HRESULT SetHeightMap(const char* name) override;
    const char* GetHeightMap() override;
    HRESULT SetCoating(bool enable) override;
    bool GetCoating() override;
    HRESULT SetProceduralCoating(bool enable) override;
    bool GetProceduralCoating() override;
    HRESULT SetFabrics(bool enable) override;
    bool GetFabrics() override;
    HRESULT SetFabricsMode(VPM::FabricsMode::Type mode) override;
    VPM::FabricsMode::Type GetFabricsMode() override { return m_FabricsMode; }
    HRESULT SetFlakes(bool enable) override;
    bool GetFlakes() override;
    const char* GetFlakesTexture() override { return m_FlakesTexture.c_str(); }
    virtual HRESULT SetFlakesTexture(const char* name);

    HRESULT SetMappingOperator(VPM::MappingOperator::Type mapping) override;
    VPM::MappingOperator::Type GetMappingOperator() override { return m_MappingOperator; }
    HRESULT SetObjectTransformation(const Kel4x4Matrix& matrix) override;
    HRESULT SetUvTransformation(const Kel3x3Matrix& matrix) override;
    HRESULT GetObjectTransformation(Kel4x4Matrix& matrix) override;
    HRESULT GetUvTransformation(Kel3x3Matrix& matrix) override;
    HRESULT SetRepeatU(bool repeat) override;
    bool GetRepeatU() override;
    HRESULT SetRepeatV(bool repeat) override;
    bool GetRepeatV() override;

    // The clone isn't in the driver registry: its renderer material outlives an engine stop.
    KelIPhysicalMaterial* Clone(KelIPhysicalMaterialOwner* owner) override;
    int GetImplementationType() override { return 0; }

    const char* GetMapName(VPM::ParameterMap::Type type) override;
    const char* GetFloat3Name(VPM::ParameterFloat3::Type type) override;
    const char* GetFloatName(VPM::ParameterFloat::Type type) override;
    VPM::ParameterFloat::Type GetFloatType(const char* name) override;
    VPM::ParameterFloat3::Type GetFloat3Type(const char* name) override;
    VPM::ParameterMap::Type GetMapType(const char* name) override;

    // JSON texts. `version` receives the text's own.
    HRESULT LoadFromResource(const char* name, float* version) override;
    HRESULT LoadFromBuffer(const char* text, float* version) override;
    HRESULT SaveToBuffer(KelUnicodeString& text) override;

private:
    // One parameter's texture: an image, a resource name or neither.
    struct Texture {
        std::string m_Name;
        KelReference<KelPixelImage> m_Image;
        Sampling m_Sampling;
    };
    template <class Type>
    using Textures = std::array<Texture, vPhysicalMaterialNames::kCount<Type>>;

    // For Clone, which replaces what the two must not share.
    vPhysicalMaterial(const vPhysicalMaterial&) = default;

    HRESULT _CreateMaterial();
    // Gives a new renderer material what the released one had.
    void _RestoreMaterial();
    void _WriteNormalMapScale();
    void _Notify() const;  // the owner, that its material looks different
    // Gives glossiness the coefficients that turn the value of roughness into it.
    void _MirrorRoughnessCoefficients();

    // Null for a value outside the names.
    const Texture* _GetTexture(VPM::ParameterFloat::Type type) const;
    const Texture* _GetTexture(VPM::ParameterFloat3::Type type) const;
    const Texture* _GetTexture(VPM::ParameterMap::Type type) const;
    template <class Type>
    Texture* _GetTexture(Type type) {
        return const_cast<Texture*>(std::as_const(*this)._GetTexture(type));
    }

    // What the interface offers once for each kind of parameter.
    template <class Type>
    HRESULT _SetImage(Type type, KelPixelImage* image);
    template <class Type>
    HRESULT _UpdateImage(Type type);
    // Binds the image's texture and tells the owner.
    template <class Type>
    HRESULT _ApplyImage(Type type, const KelPixelImage& image);
    template <class Type>
    KelPixelImage* _GetImage(Type type) const;
    template <class Type>
    HRESULT _SetTextureName(Type type, const char* name);
    template <class Type>
    HRESULT _GetTextureName(Type type, KelString& name) const;
    template <class Type>
    HRESULT _SetSampling(Type type, const VPM::SamplingDesc& sampling);
    template <class Type>
    HRESULT _GetSampling(Type type, VPM::SamplingDesc& sampling) const;
    template <class Type>
    HRESULT _SetUvTransform(Type type, const Kel3x3Matrix& matrix);
    template <class Type>
    HRESULT _GetUvTransform(Type type, Kel3x3Matrix& matrix) const;
    HRESULT _StoreSampling(Sampling& record, const VPM::SamplingDesc& sampling, const char* parameter);

    // Starts the sampling records from the samplers that the effect declares.
    void _TakeDeclaredSamplings();
    HRESULT _BindSampler(const char* parameter, const vSampler::Desc& desc);
    // Gives a new renderer material the held images, names and flakes, and new samplers for those bound
    // before: the old ones ended with the engine. Without telling the owner.
    void _RestoreTextures();
    void _RestoreSamplers();
    // The renderer material of a clone outlives an engine stop, its samplers don't.
    void _RenewSamplers();

    ONK::vSmartPtr<vMaterial> m_Material;
    vPhysicalMaterialValues m_Values;  // of the material released at the last stop
    vPhysicalMaterialOptions m_Options;
    Textures<VPM::ParameterFloat::Type> m_FloatTextures;
    Textures<VPM::ParameterFloat3::Type> m_Float3Textures;
    Textures<VPM::ParameterMap::Type> m_MapTextures;
    Sampling m_MapsSampling;           // of all maps
    handletd<vSampler> m_LastSampler;  // bound last
    std::string m_FlakesTexture;
    VPM::MappingOperator::Type m_MappingOperator = VPM::MappingOperator::None;
    VPM::AlphaMode::Type m_AlphaMode = VPM::AlphaMode::ePhysicalMaterial;
    VPM::FabricsMode::Type m_FabricsMode = VPM::FabricsMode::eVelvet;
    VPM::NormalMapConvention::Type m_NormalMapConvention = VPM::NormalMapConvention::PositiveY;
    bool m_AlphaTest = false;
    KelIPhysicalMaterialOwner* m_Owner;
};
