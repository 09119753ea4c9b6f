#pragma once
#include <Kiln/vCamera.h>
#include <Kiln/vColorServices.h>
#include <Kiln/vLight.h>
#include <Kiln/vSemanticContext.h>

#include <array>
#include <concepts>
#include <cstring>
#include <optional>
#include <type_traits>

#include "viewdata/vNEViewpointRenderData.h"

class vMaterial;

// Turns a plain function, or a member, into a semantic's callback. The function names what it needs by its
// parameters: the callback writes nothing when one of them is missing, and never past the destination.
namespace vNESemantics {

using Data = vNEViewpointRenderData;
using Context = vSemanticContext;

// ---- The values' types in the constant buffer ----

using UInt = uint32_t;
using Float = float;
using Float2 = std::array<float, 2>;
using Float3 = std::array<float, 3>;
using Float4 = std::array<float, 4>;
using Matrix = std::array<float, 16>;

// Up to six values of 16 bytes; only the first ones are written.
struct Slots {
    std::array<Float4, 6> m_Values = {};
    size_t m_Count = 0;
};

// Two parts with a word between them that stays untouched.
template <size_t FirstCount, size_t SecondCount>
struct Split {
    std::array<float, FirstCount> m_First;
    std::array<float, SecondCount> m_Second;
};

// Colours, which are converted when the pass writes linear ones. Alpha never is.
struct Color {
    Float3 m_Value;
};
struct ColorAlpha {
    Float4 m_Value;
};

template <typename Rgb>
Float3 ToOutputColor(const Context& context, const Rgb& rgb) {
    Float3 color = {rgb[0], rgb[1], rgb[2]};
    if (context.m_Config != nullptr && context.m_Config->m_ColorSpace == 1) {
        vColorServices::ConvertGammaToLinearSpace(color[0], color[1], color[2]);
    }
    return color;
}

// A vector or matrix of any precision.
template <typename Type, typename From>
Type ToFloats(const From& value) {
    Type result;
    for (size_t i = 0; i < result.size(); ++i) {
        result[i] = static_cast<float>(value[static_cast<int>(i)]);
    }
    return result;
}

template <typename Type, typename From>
Type Convert(const Context& context, const From& value) {
    if constexpr (std::same_as<Type, From>) {
        return value;
    } else if constexpr (std::is_arithmetic_v<Type>) {
        return static_cast<Type>(value);
    } else if constexpr (std::same_as<Type, Color>) {
        return {ToOutputColor(context, value)};
    } else if constexpr (std::same_as<Type, ColorAlpha>) {
        const Float3 rgb = ToOutputColor(context, Float3{value.m_Red, value.m_Green, value.m_Blue});
        return {{rgb[0], rgb[1], rgb[2], value.m_Alpha}};
    } else {
        return ToFloats<Type>(value);
    }
}

// ---- Where they go ----

class Writer {
public:
    Writer(const Context& context, void* output)
        : m_Output(static_cast<uint8_t*>(output)),
          m_Capacity(output == nullptr               ? 0
                     : context.m_OutputCapacity != 0 ? context.m_OutputCapacity
                                                     : SIZE_MAX) {}

    // Whole or not at all. The output may lie at any byte.
    template <typename Type>
    bool Put(size_t offset, const Type& value) {
        static_assert(std::is_trivially_copyable_v<Type>);
        if (offset > m_Capacity || sizeof(Type) > m_Capacity - offset) {
            return false;
        }
        std::memcpy(m_Output + offset, &value, sizeof(Type));
        return true;
    }
    bool Put(size_t offset, const Slots& slots) {
        for (size_t i = 0; i < slots.m_Count; ++i) {
            if (!Put(offset + i * sizeof(Float4), slots.m_Values[i])) {
                return false;
            }
        }
        return true;
    }
    template <size_t FirstCount, size_t SecondCount>
    bool Put(size_t offset, const Split<FirstCount, SecondCount>& value) {
        return Put(offset, value.m_First) &&
               Put(offset + sizeof(value.m_First) + sizeof(float), value.m_Second);
    }

private:
    uint8_t* m_Output;
    size_t m_Capacity;
};

// ---- What the functions may ask for ----

// Position of a light in its list.
enum class LightIndex : size_t {};

struct Inputs {
    const Context& m_Context;
    const vLight* m_Light = nullptr;
    size_t m_LightIndex = 0;

    template <typename T>
    const T* Find() const {
        if constexpr (std::same_as<T, Context>) {
            return &m_Context;
        } else if constexpr (std::same_as<T, vCamera>) {
            return m_Context.m_Camera;
        } else if constexpr (std::same_as<T, vMaterial>) {
            return m_Context.m_Material;
        } else if constexpr (std::same_as<T, vLight>) {
            return m_Light;
        } else {
            static_assert(std::derived_from<Data, T>);
            return m_Context.m_RenderData;
        }
    }
};

// A reference must be there; a pointer may be null.
template <typename Parameter>
struct Argument;
template <typename T>
struct Argument<const T&> {
    static bool Exists(const Inputs& inputs) { return inputs.Find<T>() != nullptr; }
    static const T& Get(const Inputs& inputs) { return *inputs.Find<T>(); }
};
template <typename T>
struct Argument<const T*> {
    static bool Exists(const Inputs&) { return true; }
    static const T* Get(const Inputs& inputs) { return inputs.Find<T>(); }
};
template <>
struct Argument<LightIndex> {
    static bool Exists(const Inputs&) { return true; }
    static LightIndex Get(const Inputs& inputs) { return LightIndex{inputs.m_LightIndex}; }
};

template <typename Type, typename Result>
void PutResult(const Inputs& inputs, Writer& writer, size_t offset, const Result& result) {
    writer.Put(offset, Convert<Type>(inputs.m_Context, result));
}
// No value: nothing is written.
template <typename Type, typename Result>
void PutResult(const Inputs& inputs, Writer& writer, size_t offset, const std::optional<Result>& result) {
    if (result) {
        PutResult<Type>(inputs, writer, offset, *result);
    }
}

template <typename Type, typename Result, typename... Parameters>
void Evaluate(Result (*function)(Parameters...), const Inputs& inputs, Writer& writer, size_t offset) {
    if ((Argument<Parameters>::Exists(inputs) && ...)) {
        PutResult<Type>(inputs, writer, offset, function(Argument<Parameters>::Get(inputs)...));
    }
}
template <typename Type, typename Member, typename Owner>
requires(!std::is_function_v<Member>) void Evaluate(Member Owner::*member, const Inputs& inputs,
                                                    Writer& writer, size_t offset) {
    if (const Owner* const owner = inputs.Find<Owner>()) {
        PutResult<Type>(inputs, writer, offset, owner->*member);
    }
}

// ---- The callbacks ----

template <typename Function>
constexpr bool s_ReadsMaterial = false;
template <typename Result, typename... Parameters>
constexpr bool s_ReadsMaterial<Result (*)(Parameters...)> = (std::same_as<Parameters, const vMaterial&> ||
                                                             ...);

// What the renderer is given for a name.
struct Filler {
    vSemanticManager::Callback m_Callback = nullptr;
    vSemanticManager::Kind m_Kind = vSemanticManager::ePerView;
    vSemanticManager::UpdaterFactory m_Factory = nullptr;
};

template <typename Type, auto Function>
void WriteValue(const Context& context, void* output) {
    Writer writer(context, output);
    Evaluate<Type>(Function, {context}, writer, 0);
}

template <typename Type, auto List, auto Function, bool Gated>
void WriteLights(const Context& context, void* output) {
    constexpr size_t kStride = (sizeof(Type) + 15) / 16 * 16;
    if (context.m_RenderData == nullptr || (Gated && context.m_Gate == nullptr)) {
        return;
    }
    Writer writer(context, output);
    const vRenderingOptions::vLights& lights = context.m_RenderData->*List;
    for (size_t i = 0; i < lights.size(); ++i) {
        Evaluate<Type>(Function, {context, lights[i].Get(), i}, writer, i * kStride);
    }
}

// One value of the given type.
template <typename Type, auto Function>
constexpr Filler Value{WriteValue<Type, Function>, s_ReadsMaterial<decltype(Function)>
                                                       ? vSemanticManager::ePerMaterial
                                                       : vSemanticManager::ePerView};

// An array with one value per light of a list, each at a multiple of 16 bytes.
template <typename Type, auto List, auto Function>
constexpr Filler Lights{WriteLights<Type, List, Function, false>};

// The same, written only while a pass is drawn.
template <typename Type, auto List, auto Function>
constexpr Filler PassLights{WriteLights<Type, List, Function, true>};

}  // namespace vNESemantics
