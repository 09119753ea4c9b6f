#pragma once
#include <Anvil/vSampler.h>
#include <Kiln/vParameterTable.h>
#include <Kiln/vResource.h>
#include <Kiln/vShaderOptions.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class vEffect;
class vTextureResource;
struct vRuntimeMaterial;

// Typed values by name over an effect. Holds its effect and its textures. One thread writes it at a time; any
// number may read it while nobody writes.
//
// Setters and getters give a code. A setter fails for a name that the effect doesn't declare, or declares for
// another kind of value; an effect that declares nothing takes everything. A getter gives the value that was
// set, else the effect's default; when it fails, the caller's value stays as it was.
class vMaterial : public vResource {
public:
    static vMaterial* CreateInstance(vEffect* effect);  // null for null

    vEffect* GetEffect() const { return m_Effect.Get(); }
    void Reset();                             // no values, textures and options, technique 0
    void CloneFrom(const vMaterial* source);  // values, textures, options and technique; the effect stays
    uint64_t GetSizeInBytes() const;

    int32_t SetParameterInt(const char* name, int32_t value);
    int32_t SetParameterBool(const char* name, bool value);
    int32_t SetParameterFloat(const char* name, float value);
    int32_t SetParameterFloat2(const char* name, float x, float y);
    int32_t SetParameterFloat2(const char* name, const float* values);
    int32_t SetParameterFloat3(const char* name, float x, float y, float z);
    int32_t SetParameterFloat3(const char* name, const float* values);
    int32_t SetParameterFloat4(const char* name, float x, float y, float z, float w);
    int32_t SetParameterFloat4(const char* name, const float* values);
    int32_t SetParameterIntv(const char* name, const int32_t* values, uint32_t count);
    int32_t SetParameterMatrix(const char* name, const float* values);  // 16
    int32_t SetParameterMatrixv(const char* name, const float* values, uint32_t count);

    int32_t SetParameterTexture(const char* name, vTextureResource* texture);  // null unbinds
    // Binds what the resource manager has or loads under that name. While that is missing the call still
    // succeeds: what others load or declare is bound when the material is prepared, and CloneFrom looks for
    // the file again.
    int32_t SetParameterTextureFromResourceName(const char* name, const char* resource);
    int32_t SetParameterSampler(const char* name, handletd<vSampler> sampler);
    int32_t SetParameterImage(const char* name, uint32_t image);
    int32_t SetParameterBuffer(const char* name, uint32_t buffer);
    int32_t SetParameterUnorderedBuffer(const char* name, uint32_t buffer);

    int32_t GetParameterInt(const char* name, int32_t& value) const;
    int32_t GetParameterBool(const char* name, bool& value) const;
    int32_t GetParameterFloat(const char* name, float& value) const;
    int32_t GetParameterFloat2(const char* name, float& x, float& y) const;
    int32_t GetParameterFloat2(const char* name, float* values) const;
    int32_t GetParameterFloat3(const char* name, float& x, float& y, float& z) const;
    int32_t GetParameterFloat3(const char* name, float* values) const;
    int32_t GetParameterFloat4(const char* name, float& x, float& y, float& z, float& w) const;
    int32_t GetParameterFloat4(const char* name, float* values) const;
    // Exactly the first `count` values; fails when fewer were set.
    int32_t GetParameterIntv(const char* name, int32_t* values, uint32_t count) const;
    int32_t GetParameterMatrix(const char* name, float* values) const;
    int32_t GetParameterMatrixv(const char* name, float* values, uint32_t count) const;
    int32_t GetParameterTexture(const char* name,
                                vTextureResource*& texture) const;   // held by the material
    handletd<vSampler> GetParameterSampler(const char* name) const;  // none when not set
    int32_t GetParameterImage(const char* name, uint32_t& image) const;
    int32_t GetParameterBuffer(const char* name, uint32_t& buffer) const;
    int32_t GetParameterUnorderedBuffer(const char* name, uint32_t& buffer) const;

    int32_t SetTechnique(const char* name);
    uint32_t GetTechniqueIndex() const { return m_Technique; }
    const char* GetTechniqueName() const;  // "" when the effect has no techniques
    // Names of the texture samplers in the material's order: its file's list, else the effect's.
    const std::vector<std::string>& GetSamplerNames() const;
    void SetSamplerNames(std::vector<std::string> names);

    void SetOptions(vShaderOptions::Options options) { m_Options = options; }
    vShaderOptions::Options GetOptions() const { return m_Options; }
    int32_t EnableOption(const char* name, uint16_t value);
    int32_t DisableOption(const char* name);

    // Another one for other values and textures, and once texels of these have changed.
    uint64_t GetVersion() const;

    // Binds textures that were missing when they were named and that the resource manager has by now.
    void ResolveTextures();

    // Fills the record with the handles that bind this material; its holder releases them. `resources` is the
    // pass's table of runtime resources.
    void Prepare(uint32_t options, const void* resources, uint32_t passParameters, vRuntimeMaterial& runtime,
                 uint32_t colorMode, uint32_t api);

private:
    explicit vMaterial(vEffect* effect);
    ~vMaterial() override;

    // A texture parameter's word is an index into the bindings.
    struct TextureBinding {
        ONK::vSmartPtr<vTextureResource> m_Texture;
        std::string m_Missing;  // resource name to ask for again
    };

    int32_t _Set(vParameterTable::Slot slot, const char* name, vParameterTable::Type type, const void* words,
                 uint32_t count);
    int32_t _Get(vParameterTable::Slot slot, const char* name, vParameterTable::Type type, void* words,
                 uint32_t count) const;
    int32_t _BindTexture(const char* name, TextureBinding binding);
    int32_t _GetBindingIndex(const char* name, uint32_t& index) const;
    bool _TakesOption(const char* name) const;

    ONK::vSmartPtr<vEffect> m_Effect;
    const std::shared_ptr<const vParameterTable> m_Declared;
    const bool m_TakesEverything;
    vParameterTable m_Values;
    std::vector<TextureBinding> m_Textures;
    std::vector<std::string> m_SamplerNames;
    vShaderOptions::Options m_Options;
    uint32_t m_Technique = 0;
    bool m_HasMissingTextures = false;
};
