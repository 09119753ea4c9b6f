/*
 * Checks how the switches of a physical material turn into shader options and how its enum values
 * turn into names and back. The option tests change a vPhysicalMaterialOptions through its setters
 * and compare the result of GetOptions with what vShaderOptions::EnableOption builds from nothing,
 * so names and values must both agree. The name tests feed Parse and GetName with input they don't
 * know and pin down what each enum falls back to.
 */
#include <OndixBase/vPhysicalMaterialOptions.h>
#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "vPhysicalMaterialNames.h"

namespace {

using Option = vPhysicalMaterialOptions::Type;
namespace Names = vPhysicalMaterialNames;

int GetValue(const vPhysicalMaterialOptions& options, const char* name) {
    return vShaderOptions::GetValue(options.GetOptions(), name);
}

TEST(PhysicalMaterialOptions, BecomeShaderOptions) {
    vPhysicalMaterialOptions options;
    EXPECT_FALSE(options.GetOptions());

    const struct {
        const char* name;
        std::function<void(bool)> set;
    } cases[] = {
        {"AnisotropicDistribution", [&](bool on) { options.SetOption(Option::AnisotropicDistribution, on); }},
        {"UseSatin", [&](bool on) { options.SetOption(Option::UseSatin, on); }},
        {"roughnessMadModified", [&](bool on) { options.SetMadOption(VPM::ParameterFloat::roughness, on); }},
        {"diffuseAsTexture", [&](bool on) { options.SetTextureOption(VPM::ParameterFloat3::diffuse, on); }},
        {"normalMapEnabled", [&](bool on) { options.SetTextureOption(VPM::ParameterMap::normalMap, on); }},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.name);
        item.set(false);
        EXPECT_FALSE(options.GetOptions());
        // Enabling twice must give the same options as enabling once, and a single disabling must
        // undo both.
        item.set(true);
        item.set(true);
        EXPECT_EQ(options.GetOptions(), vShaderOptions::EnableOption({}, item.name, 1));
        item.set(false);
        EXPECT_FALSE(options.GetOptions());
    }

    options.SetMappingOption(VPM::MappingOperator::Cubic);
    EXPECT_EQ(GetValue(options, "MappingOperator"), 3);
    options.SetMappingOption(VPM::MappingOperator::None);
    EXPECT_EQ(GetValue(options, "MappingOperator"), 0);
}

TEST(PhysicalMaterialOptions, AreValues) {
    vPhysicalMaterialOptions first;
    first.SetOption(Option::Flakes, true);
    vPhysicalMaterialOptions second = first;
    // The copy has a state of its own: Coating set here must not show up in first.
    second.SetOption(Option::Coating, true);
    EXPECT_FALSE(first.GetOption(Option::Coating));
    first.SetOption(Option::Coating, true);
    EXPECT_EQ(first.GetOptions(), second.GetOptions());
    const vPhysicalMaterialOptions taken = std::move(second);
    EXPECT_TRUE(taken.GetOption(Option::Flakes));
    second.SetOption(Option::Fabrics, true);  // usable, and empty before
    EXPECT_EQ(second.GetOptions(), vShaderOptions::EnableOption({}, "Fabrics", 1));
}

TEST(PhysicalMaterialNames, UnknownNamesAndValues) {
    EXPECT_EQ(Names::Parse<VPM::ParameterFloat::Type>("coatingScale"), VPM::ParameterFloat::coatingScale);
    // Matching is case-sensitive, so the capital letter makes this name unknown.
    EXPECT_EQ(Names::Parse<VPM::ParameterFloat::Type>("Roughness"), VPM::ParameterFloat::unknown);
    EXPECT_EQ(Names::Parse<VPM::ParameterMap::Type>(nullptr), VPM::ParameterMap::unknown);
    EXPECT_EQ(Names::Parse<VPM::NormalMapConvention::Type>("eNearest"), -1);
    EXPECT_EQ(Names::Parse<VPM::Filter::Type>("Linear"), VPM::Filter::eLinear);
    EXPECT_EQ(Names::Parse<VPM::Wrapping::Mode>(""), VPM::Wrapping::eRepeat);

    // -1 is what Parse returns for an unknown convention. It still gets a readable name, so a
    // material that holds it can be saved.
    EXPECT_STREQ(Names::GetName(static_cast<VPM::NormalMapConvention::Type>(-1)), "PositiveY");
    EXPECT_STREQ(Names::GetName(VPM::ParameterFloat::unknown), "");
}

}  // namespace
