#pragma once
#include <Arbor/VPM.h>
#include <Windows/HResult.h>

#include <cstdint>

class Kel3x3Matrix;
class Kel4x4Matrix;
class KelPixelImage;
class KelString;
class KelUnicodeString;

// The host object that a physical material belongs to; may be absent, never counted.
class KelIPhysicalMaterialOwner {
public:
    virtual ~KelIPhysicalMaterialOwner() = default;
    virtual void OnPhysicalMaterialChanged(int) = 0;
};

// A physically based material. What an implementation doesn't override is refused. Pictures show the diffuse
// colour, what is reflected (fresnelCoefficient: the colour of a metal, whose diffuse one is black),
// roughness or glossiness, emissive, opacity and transparency. Bumps, displacement, occlusion maps, coatings,
// flakes, fabrics, edge colours and anisotropy are only kept. What is reflected is a room that turns with the
// viewer. The alpha of a part's look doesn't make it transparent. A view mode of its own does, by half: the
// view's with eKelViewTransparent in the look's m_RepViewMode, and eViewModeActive in its m_ViewModeWord. A
// view that has drawn shows changes after NotifyModified of the graphic material. Colours are those of the
// screen, not the linear ones of material charts.
class KelIPhysicalMaterial {
public:
    virtual ~KelIPhysicalMaterial() = default;

    // Only with 1 a texture is seen, in place of the value.
    virtual HRESULT SetFloat3TextureMode(VPM::ParameterFloat3::Type, uint32_t) { return E_NOTIMPL; }
    virtual HRESULT SetFloatTextureMode(VPM::ParameterFloat::Type, uint32_t) { return E_NOTIMPL; }
    virtual uint32_t GetFloat3TextureMode(VPM::ParameterFloat3::Type) { return 0; }
    virtual uint32_t GetFloatTextureMode(VPM::ParameterFloat::Type) { return 0; }

    // Values, textures by image or by name
    virtual HRESULT SetMapTexture(VPM::ParameterMap::Type, KelPixelImage*) { return E_NOTIMPL; }
    virtual HRESULT SetMapTextureName(VPM::ParameterMap::Type, const char*) { return E_NOTIMPL; }
    virtual HRESULT SetFloat3Parameter(VPM::ParameterFloat3::Type, float, float, float) { return E_NOTIMPL; }
    virtual HRESULT SetFloat3Texture(VPM::ParameterFloat3::Type, KelPixelImage*) { return E_NOTIMPL; }
    virtual HRESULT SetFloat3TextureName(VPM::ParameterFloat3::Type, const char*) { return E_NOTIMPL; }
    virtual HRESULT SetFloatParameter(VPM::ParameterFloat::Type, float) { return E_NOTIMPL; }
    virtual HRESULT SetFloatTexture(VPM::ParameterFloat::Type, KelPixelImage*) { return E_NOTIMPL; }
    virtual HRESULT SetFloatTextureName(VPM::ParameterFloat::Type, const char*) { return E_NOTIMPL; }
    virtual HRESULT SetMapSampling(VPM::ParameterMap::Type, const VPM::SamplingDesc&) { return E_NOTIMPL; }
    virtual HRESULT SetFloat3Sampling(VPM::ParameterFloat3::Type, const VPM::SamplingDesc&) {
        return E_NOTIMPL;
    }
    virtual HRESULT SetFloatSampling(VPM::ParameterFloat::Type, const VPM::SamplingDesc&) {
        return E_NOTIMPL;
    }
    virtual HRESULT SetMapUvTransform(VPM::ParameterMap::Type, const Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT SetFloat3UvTransform(VPM::ParameterFloat3::Type, const Kel3x3Matrix&) {
        return E_NOTIMPL;
    }
    virtual HRESULT SetFloatUvTransform(VPM::ParameterFloat::Type, const Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT SetMapEnabled(VPM::ParameterMap::Type, bool) { return E_NOTIMPL; }
    virtual HRESULT GetMapTextureName(VPM::ParameterMap::Type, KelString&) { return E_NOTIMPL; }
    virtual HRESULT GetFloat3Parameter(VPM::ParameterFloat3::Type, float&, float&, float&) {
        return E_NOTIMPL;
    }
    virtual HRESULT GetFloat3TextureName(VPM::ParameterFloat3::Type, KelString&) { return E_NOTIMPL; }
    virtual HRESULT GetFloatParameter(VPM::ParameterFloat::Type, float&) { return E_NOTIMPL; }
    virtual HRESULT GetFloatTextureName(VPM::ParameterFloat::Type, KelString&) { return E_NOTIMPL; }
    virtual HRESULT GetMapSampling(VPM::ParameterMap::Type, VPM::SamplingDesc&) { return E_NOTIMPL; }
    virtual HRESULT GetFloat3Sampling(VPM::ParameterFloat3::Type, VPM::SamplingDesc&) { return E_NOTIMPL; }
    virtual HRESULT GetFloatSampling(VPM::ParameterFloat::Type, VPM::SamplingDesc&) { return E_NOTIMPL; }
    virtual KelPixelImage* GetMapTexture(VPM::ParameterMap::Type) { return nullptr; }
    virtual const KelPixelImage* GetMapTexture(VPM::ParameterMap::Type) const { return nullptr; }
    virtual KelPixelImage* GetFloat3Texture(VPM::ParameterFloat3::Type) { return nullptr; }
    virtual const KelPixelImage* GetFloat3Texture(VPM::ParameterFloat3::Type) const { return nullptr; }
    virtual KelPixelImage* GetFloatTexture(VPM::ParameterFloat::Type) { return nullptr; }
    virtual const KelPixelImage* GetFloatTexture(VPM::ParameterFloat::Type) const { return nullptr; }
    virtual HRESULT GetMapUvTransform(VPM::ParameterMap::Type, Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT GetFloat3UvTransform(VPM::ParameterFloat3::Type, Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT GetFloatUvTransform(VPM::ParameterFloat::Type, Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT GetMapEnabled(VPM::ParameterMap::Type, bool&) { return E_NOTIMPL; }
    virtual bool HasMapTexture(VPM::ParameterMap::Type) { return false; }
    virtual bool HasFloat3Texture(VPM::ParameterFloat3::Type) { return false; }
    virtual bool HasFloatTexture(VPM::ParameterFloat::Type) { return false; }
    // The image has new pixels.
    virtual HRESULT UpdateMapTexture(VPM::ParameterMap::Type) { return E_NOTIMPL; }
    virtual HRESULT UpdateFloat3Texture(VPM::ParameterFloat3::Type) { return E_NOTIMPL; }
    virtual HRESULT UpdateFloatTexture(VPM::ParameterFloat::Type) { return E_NOTIMPL; }

    // Multiplier and addend applied to the value or to what a texture gives in its place
    virtual HRESULT SetFloat3MADCoefficients(VPM::ParameterFloat3::Type, float, float, float, float, float,
                                             float) {
        return E_NOTIMPL;
    }
    virtual HRESULT SetFloatMADCoefficients(VPM::ParameterFloat::Type, float, float) { return E_NOTIMPL; }
    virtual HRESULT GetFloat3MADCoefficients(VPM::ParameterFloat3::Type, float&, float&, float&, float&,
                                             float&, float&) {
        return E_NOTIMPL;
    }
    virtual HRESULT GetFloatMADCoefficients(VPM::ParameterFloat::Type, float&, float&) { return E_NOTIMPL; }

    // The whole material. Only with eDiffuseChannel the alpha of the diffuse texture counts, also for the
    // alpha test.
    virtual HRESULT SetAlphaMode(VPM::AlphaMode::Type) { return E_NOTIMPL; }
    virtual VPM::AlphaMode::Type GetAlphaMode() { return {}; }
    virtual HRESULT SetAlphaTest(bool) { return E_NOTIMPL; }
    virtual bool GetAlphaTest() { return false; }
    virtual float GetDiffuseAlphaMultiplier() { return 1.0f; }
    virtual void SetDiffuseAlphaMultiplier(float) {}
    virtual HRESULT SetNormalMapConvention(VPM::NormalMapConvention::Type) { return E_NOTIMPL; }
    virtual VPM::NormalMapConvention::Type GetNormalMapConvention() { return {}; }
    virtual HRESULT SetUseNormalMap(bool) { return E_NOTIMPL; }
    virtual bool GetUseNormalMap() { return false; }
    virtual HRESULT SetUseHeightMap(bool) { return E_NOTIMPL; }
    virtual bool GetUseHeightMap() { return false; }
    virtual HRESULT SetNormalMap(const char*) { return E_NOTIMPL; }
    virtual const char* GetNormalMap() { return nullptr; }
    virtual HRESULT SetHeightMap(const char*) { return E_NOTIMPL; }
    virtual const char* GetHeightMap() { return nullptr; }
    virtual HRESULT SetCoating(bool) { return E_NOTIMPL; }
    virtual bool GetCoating() { return false; }
    virtual HRESULT SetProceduralCoating(bool) { return E_NOTIMPL; }
    virtual bool GetProceduralCoating() { return false; }
    virtual HRESULT SetFabrics(bool) { return E_NOTIMPL; }
    virtual bool GetFabrics() { return false; }
    virtual HRESULT SetFabricsMode(VPM::FabricsMode::Type) { return E_NOTIMPL; }
    virtual VPM::FabricsMode::Type GetFabricsMode() { return {}; }
    virtual HRESULT SetFlakes(bool) { return E_NOTIMPL; }
    virtual bool GetFlakes() { return false; }
    virtual const char* GetFlakesTexture() { return nullptr; }
    virtual HRESULT SetMapsSampling(const VPM::SamplingDesc&) { return E_NOTIMPL; }
    virtual const VPM::SamplingDesc* GetMapsSampling() { return nullptr; }
    // For parts without texture coordinates. A texture covers the unit cube around the origin of the
    // operator's space, to which the object transformation leads from that of the part; what turns there has
    // the axis z.
    virtual HRESULT SetMappingOperator(VPM::MappingOperator::Type) { return E_NOTIMPL; }
    virtual VPM::MappingOperator::Type GetMappingOperator() { return {}; }
    virtual HRESULT SetObjectTransformation(const Kel4x4Matrix&) { return E_NOTIMPL; }
    virtual HRESULT SetUvTransformation(const Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT GetObjectTransformation(Kel4x4Matrix&) { return E_NOTIMPL; }
    virtual HRESULT GetUvTransformation(Kel3x3Matrix&) { return E_NOTIMPL; }
    virtual HRESULT SetRepeatU(bool) { return E_NOTIMPL; }
    virtual bool GetRepeatU() { return false; }
    virtual HRESULT SetRepeatV(bool) { return E_NOTIMPL; }
    virtual bool GetRepeatV() { return false; }
    virtual KelIPhysicalMaterial* Clone(KelIPhysicalMaterialOwner*) { return nullptr; }

    // 0: the engine's own class
    virtual int GetImplementationType() { return -1; }

    // Names of the parameters
    virtual const char* GetMapName(VPM::ParameterMap::Type) { return nullptr; }
    virtual const char* GetFloat3Name(VPM::ParameterFloat3::Type) { return nullptr; }
    virtual const char* GetFloatName(VPM::ParameterFloat::Type) { return nullptr; }
    virtual VPM::ParameterFloat::Type GetFloatType(const char*) { return VPM::ParameterFloat::unknown; }
    virtual VPM::ParameterFloat3::Type GetFloat3Type(const char*) { return VPM::ParameterFloat3::unknown; }
    virtual VPM::ParameterMap::Type GetMapType(const char*) { return VPM::ParameterMap::unknown; }

    // Files and their texts
    virtual HRESULT LoadFromResource(const char*, float*) { return E_NOTIMPL; }
    virtual HRESULT LoadFromBuffer(const char*, float*) { return E_NOTIMPL; }
    virtual HRESULT SaveToBuffer(KelUnicodeString&) { return E_NOTIMPL; }
};
