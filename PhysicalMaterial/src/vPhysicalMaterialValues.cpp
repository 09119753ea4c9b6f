/*
 * Takes a copy of a renderer material's numbers and puts them back into a material later. Read
 * clears the old copy, tries the names that ForEachValue builds from the vocabulary plus three
 * fixed ones, and keeps those the material answers for. Write sets the kept values by name. The
 * length of each value's vector tells Get and Set which call to use.
 */
#include "vPhysicalMaterialValues.h"

#include <Kiln/vMaterial.h>
#include <Windows/HResult.h>

#include <utility>

#include "vPhysicalMaterialNames.h"

namespace {

namespace Names = vPhysicalMaterialNames;

constexpr size_t kMatrix = 16;

// Calls back with the name of each value of a kind of parameter and its count of numbers; none for kinds that
// have no value of their own.
template <class Type, class Function>
void ForEachValue(size_t count, Function function) {
    // For diffuse this tries "diffuse", "m_diffuse", "a_diffuse" and "diffuseUvTransform"; the
    // transform has no prefixed forms.
    for (size_t i = 0; i < Names::kCount<Type>; ++i) {
        const auto parameter = static_cast<Type>(i);
        const std::string name = Names::GetName(parameter);
        if (count > 0) {
            function(name, count);
            function("m_" + name, count);
            function("a_" + name, count);
        }
        if (Names::IsTextured(parameter)) {
            function(name + "UvTransform", kMatrix);
        }
    }
}

// The vector must already have its final size: 1 and 3 select the float calls, and anything else
// is taken for a matrix, so it needs room for 16 numbers.
int32_t Get(const vMaterial& material, const char* name, std::vector<float>& numbers) {
    switch (numbers.size()) {
        case 1:
            return material.GetParameterFloat(name, numbers[0]);
        case 3:
            return material.GetParameterFloat3(name, numbers.data());
        default:
            return material.GetParameterMatrix(name, numbers.data());
    }
}

int32_t Set(vMaterial& material, const char* name, const std::vector<float>& numbers) {
    switch (numbers.size()) {
        case 1:
            return material.SetParameterFloat(name, numbers[0]);
        case 3:
            return material.SetParameterFloat3(name, numbers.data());
        default:
            return material.SetParameterMatrix(name, numbers.data());
    }
}

}  // namespace

void vPhysicalMaterialValues::Read(const vMaterial& material) {
    m_Values.clear();
    const auto read = [&](std::string name, size_t count) {
        std::vector<float> numbers(count);
        if (SUCCEEDED(Get(material, name.c_str(), numbers))) {
            m_Values.push_back({std::move(name), std::move(numbers)});
        }
    };
    ForEachValue<VPM::ParameterFloat::Type>(1, read);
    ForEachValue<VPM::ParameterFloat3::Type>(3, read);
    // A count of 0 skips the values and leaves the maps' transforms.
    ForEachValue<VPM::ParameterMap::Type>(0, read);
    read("DiffuseAlphaMultiplier", 1);
    read("world2Object", kMatrix);
    read("uvTransformation", kMatrix);
}

// Results are ignored, so one refused value doesn't stop the rest. The copy is kept and can be
// written again.
void vPhysicalMaterialValues::Write(vMaterial& material) const {
    for (const Value& value : m_Values) {
        Set(material, value.m_Name.c_str(), value.m_Numbers);
    }
}
