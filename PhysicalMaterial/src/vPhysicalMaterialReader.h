#pragma once
#include <Arbor/VPM.h>
#include <OndixKernel/vJSON.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <string_view>

class Kel3x3Matrix;
class vPhysicalMaterial;

// Applies a parsed text to a physical material, through the material's own operations. Lives on the stack of
// the function that loads the text.
//
// Everything readable is applied, also when other parts of the text are refused; the result then tells of it.
class vPhysicalMaterialReader {
public:
    static constexpr float s_CurrentVersion = 4.0f;

    vPhysicalMaterialReader(vPhysicalMaterial& material, const ONK::vJSONParser& text)
        : m_Material(material), m_Text(text) {}

    // `version` receives that of the text and may be null.
    HRESULT Read(float* version);

private:
    // False when the member is incomplete or the material refuses it.
    bool _ReadMember(uint32_t entry);
    bool _ReadFloatParameters(uint32_t entry);
    bool _ReadFloat3Parameters(uint32_t entry);
    bool _ReadMapParameters(uint32_t entry);
    bool _ReadNormalMap(uint32_t entry);
    bool _ReadHeightMap(uint32_t entry);
    bool _ReadUsedMap(uint32_t entry, std::string_view useKey, HRESULT (vPhysicalMaterial::*setUse)(bool),
                      HRESULT (vPhysicalMaterial::*setName)(const char*));
    bool _ReadMappingOperator(uint32_t entry);

    // The same for one parameter.
    using ReadParameter = bool (vPhysicalMaterialReader::*)(const char* name, uint32_t entry);
    bool _ReadParameters(uint32_t entry, ReadParameter read);
    bool _ReadKeyedParameters(uint32_t entry, ReadParameter read);
    bool _ReadFloatParameter(const char* name, uint32_t entry);
    bool _ReadFloat3Parameter(const char* name, uint32_t entry);
    bool _ReadMapParameter(const char* name, uint32_t entry);

    // False for a key that is no setting of the whole material.
    bool _ReadSetting(std::string_view key, uint32_t entry);

    // Fields that can't be read are those of a new description.
    VPM::SamplingDesc _GetSampling(uint32_t entry) const;
    bool _GetUvTransform(uint32_t entry, Kel3x3Matrix& out) const;
    template <class T>
    bool _Get(uint32_t object, std::string_view key, T& out) const {
        return m_Text.Read(m_Text.Find(object, key), out);
    }
    template <uint32_t count>
    bool _GetArray(uint32_t object, std::string_view key, float (&out)[count]) const {
        return m_Text.Read(m_Text.Find(object, key), out, count);
    }

    vPhysicalMaterial& m_Material;
    const ONK::vJSONParser& m_Text;
    float m_Version = 0.0f;
};
