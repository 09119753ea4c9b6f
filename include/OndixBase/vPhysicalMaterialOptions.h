#pragma once
#include <Arbor/VPM.h>
#include <Kiln/vShaderOptions.h>
#include <OndixBase/Export.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// The shader options that a physical material needs. A value: any thread may make and read sets, but nobody
// may read a set while it is changed.
class ONDIXBASE_API vPhysicalMaterialOptions {
public:
    enum class Type : uint32_t {
        AnisotropicDistribution,
        UseAlphaDiffuseChannel,
        UseEdgeColor,
        Coating,
        ProceduralCoating,
        Flakes,
        Fabrics,
        UseVelvet,
        UseSilkVelvet,
        UseSatin,
    };

    bool GetOption(Type option) const;
    void SetOption(Type option, bool enable);

    // The parameter's value or texture is modified by a multiplier and an addend.
    bool GetMadOption(VPM::ParameterFloat3::Type parameter) const;
    bool GetMadOption(VPM::ParameterFloat::Type parameter) const;
    bool GetMadOption(VPM::ParameterMap::Type parameter) const;
    void SetMadOption(VPM::ParameterFloat3::Type parameter, bool enable);
    void SetMadOption(VPM::ParameterFloat::Type parameter, bool enable);
    void SetMadOption(VPM::ParameterMap::Type parameter, bool enable);

    // The parameter comes from a texture.
    bool GetTextureOption(VPM::ParameterFloat3::Type parameter) const;
    bool GetTextureOption(VPM::ParameterFloat::Type parameter) const;
    bool GetTextureOption(VPM::ParameterMap::Type parameter) const;
    void SetTextureOption(VPM::ParameterFloat3::Type parameter, bool enable);
    void SetTextureOption(VPM::ParameterFloat::Type parameter, bool enable);
    void SetTextureOption(VPM::ParameterMap::Type parameter, bool enable);

    // Present from then on, also for None.
    void SetMappingOption(VPM::MappingOperator::Type mapping);

    vShaderOptions::Options GetOptions() const;

private:
    // The one stored copy of a name, so that names are compared by address.
    static const char* GetName(const std::string& name);

    bool _GetOption(const std::string& name) const;
    void _SetOption(const std::string& name, bool enable, uint16_t value);

    // A dozen at most: searching them in a row beats hashing.
    std::vector<std::pair<const char*, uint16_t>> m_Options;
};
