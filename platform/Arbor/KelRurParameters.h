#pragma once
#include <Abacus/KelMathTypes.h>
#include <Abacus/KelMatrices.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurColor.h>
#include <Spindle/KelString.h>
#include <Windows/HResult.h>

#include <array>
#include <cstdint>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

// The host's set of named, typed values for a material or a post effect. Indices follow the order in which
// the names were first set; setting a name again replaces its value, type and attribute in place.
class KelRurParameters {
public:
    enum EParamType : uint32_t {
        eFloat = 1,
        eColorRGBA,
        eColorRGB,
        eDirection,
        eVector,
        ePosition,
        eVector2D,
        ePosition2D,
        eState,
        eBool,
        eTextureName,
        eTexture,
        eShaderOption = 14,
        eUVTransfo,
        eMatrix
    };

    // Attribute of a value that never changes; with any other one the value may be refreshed every frame.
    static constexpr uint32_t s_Constant = 1;

    struct ShaderOption {
        bool m_Enabled = false;
        uint32_t m_Value = 0;

        bool operator==(const ShaderOption&) const = default;
    };

    // A parameter without its value.
    struct Key {
        KelString m_Name;
        EParamType m_Type;
        uint32_t m_Attribute;

        bool operator==(const Key&) const = default;
    };

    bool operator==(const KelRurParameters&) const = default;
    // Whatever the order and whatever else the sets hold.
    bool IsSameShaderOptions(const KelRurParameters& other) const;
    // The same parameters; only the values of those that aren't constant may differ.
    bool HasSameConstants(const KelRurParameters& other) const;

    void EmptyParams() { m_Parameters.clear(); }
    // Sets every parameter of the other set here too. The texts are always empty.
    void Update(const KelRurParameters& other, const std::string&, const std::string&);

    // Calls visitor(const Key&, value) for each parameter in index order. Shaders know fewer types than the
    // host, so the value comes as one of: float, std::array<float, 2 | 3 | 4>, int32_t, bool, KelString
    // (name of a texture), IRurTexturePtr, ShaderOption, Kel4x4Matrix.
    template <class Visitor>
    void Visit(Visitor&& visitor) const;

    uint32_t GetParamNumber() const { return static_cast<uint32_t>(m_Parameters.size()); }
    // Negative past the end.
    HRESULT GetParamName(uint32_t index, KelString& name, EParamType& type) const;
    HRESULT GetParamName(uint32_t index, KelString& name, EParamType& type, uint32_t& attribute) const;

    // Negative, and nothing written, when there is no such parameter of the getter's type.
    HRESULT GetParamValue(const KelString& name, float& value) const;
    HRESULT GetParamColor(const KelString& name, KelRurColorf& color) const;  // both colour types
    HRESULT GetParamDirection(const KelString& name, KelMathDirectionf& direction) const;
    HRESULT GetParamVector(const KelString& name, KelMathVectorf& vector) const;
    HRESULT GetParamPosition(const KelString& name, KelMathPoint& position) const;
    HRESULT GetParamVector2D(const KelString& name, KelMathVector2Df& vector) const;
    HRESULT GetParamPosition2D(const KelString& name, KelMathPoint2D& position) const;
    HRESULT GetParamState(const KelString& name, int32_t& state) const;
    HRESULT GetParamBool(const KelString& name, bool& value) const;
    HRESULT GetParamTexture(const KelString& name, KelString& textureName) const;
    HRESULT GetParamTexture(const KelString& name, IRurTexturePtr& texture) const;
    HRESULT GetParamShaderOption(const KelString& name, bool& enabled, uint32_t& value) const;
    HRESULT GetParamUVTransfo(const KelString& name, Kel4x4Matrix& matrix) const;
    HRESULT GetParamMatrix(const KelString& name, Kel4x4Matrix& matrix) const;

    void SetParamValue(const KelString& name, float value, uint32_t attribute);
    // The range and the step are for the host's dialogs; they aren't kept.
    void SetParamValue(const KelString& name, float value, float minimum, float maximum, float step,
                       uint32_t attribute);
    void SetParamColorRGBA(const KelString& name, const KelRurColorf& color, uint32_t attribute);
    void SetParamColorRGB(const KelString& name, const KelRurColorf& color, uint32_t attribute);
    void SetParamDirection(const KelString& name, const KelMathDirectionf& direction, uint32_t attribute);
    void SetParamVector(const KelString& name, const KelMathVectorf& vector, uint32_t attribute);
    void SetParamPosition(const KelString& name, const KelMathPoint& position, uint32_t attribute);
    void SetParamVector2D(const KelString& name, const KelMathVector2Df& vector, uint32_t attribute);
    void SetParamPosition2D(const KelString& name, const KelMathPoint2D& position, uint32_t attribute);
    void SetParamState(const KelString& name, int32_t state, uint32_t attribute);
    void SetParamBool(const KelString& name, bool value, uint32_t attribute);
    void SetParamTexture(const KelString& name, const KelString& textureName, uint32_t attribute);
    void SetParamTexture(const KelString& name, const IRurTexturePtr& texture, uint32_t attribute);
    void SetParamShaderOption(const KelString& name, bool enabled, uint32_t value, uint32_t attribute);
    void SetParamUVTransfo(const KelString& name, const Kel4x4Matrix& matrix, uint32_t attribute);
    void SetParamMatrix(const KelString& name, const Kel4x4Matrix& matrix, uint32_t attribute);

private:
    using Value =
        std::variant<float, KelRurColorf, KelMathDirectionf, KelMathVectorf, KelMathPoint, KelMathVector2Df,
                     KelMathPoint2D, int32_t, bool, KelString, IRurTexturePtr, ShaderOption, Kel4x4Matrix>;

    struct Parameter {
        Key m_Key;
        Value m_Value;

        bool operator==(const Parameter&) const = default;
    };

    const Parameter* _Find(const KelString& name) const;
    // The value when the parameter has that type, else null.
    template <class T>
    const T* _Get(const KelString& name, EParamType type) const;
    void _Set(Parameter parameter);

    std::vector<Parameter> m_Parameters;
};

template <class Visitor>
void KelRurParameters::Visit(Visitor&& visitor) const {
    for (const Parameter& parameter : m_Parameters) {
        const Key& key = parameter.m_Key;
        std::visit(
            [&]<class T>(const T& value) {
                if constexpr (std::is_same_v<T, KelRurColorf>) {
                    if (key.m_Type == eColorRGB) {
                        visitor(key, std::array{value.m_Red, value.m_Green, value.m_Blue});
                    } else {
                        visitor(key, std::array{value.m_Red, value.m_Green, value.m_Blue, value.m_Alpha});
                    }
                } else if constexpr (requires { value.z; }) {
                    visitor(key, std::array{static_cast<float>(value.x), static_cast<float>(value.y),
                                            static_cast<float>(value.z)});
                } else if constexpr (requires { value.y; }) {
                    visitor(key, std::array{static_cast<float>(value.x), static_cast<float>(value.y)});
                } else {
                    visitor(key, value);
                }
            },
            parameter.m_Value);
    }
}
