/*
 * Fills parameter sets through the typed setters and checks what visitors, getters and comparisons
 * make of them. A set behaves like an ordered table by name, in which each entry carries a type,
 * an attribute and a value. Print turns a whole set into one line of text, so that order, types
 * and values can be compared at once. The comparisons come in three strengths: full equality,
 * shader options only, and all but the values that may change while in use.
 */
#include <Arbor/KelRurParameters.h>
#include <gtest/gtest.h>

#include <sstream>

namespace {

// "name:type/attribute=value" of every parameter, in the order and the form that visitors see.
std::string Print(const KelRurParameters& parameters) {
    std::ostringstream text;
    // The visitor is a template because the value arrives in its own C++ type. The branches are
    // decided at compile time, so each type needs only the code that fits it.
    parameters.Visit([&]<class T>(const KelRurParameters::Key& key, const T& value) {
        text << key.m_Name.c_str() << ':' << key.m_Type << '/' << key.m_Attribute << '=';
        if constexpr (std::is_same_v<T, KelString>) {
            text << value.c_str();
        } else if constexpr (std::is_same_v<T, IRurTexturePtr>) {
            text << (value ? "texture" : "null");
        } else if constexpr (std::is_same_v<T, KelRurParameters::ShaderOption>) {
            text << value.m_Enabled << ',' << value.m_Value;
        } else if constexpr (std::is_same_v<T, Kel4x4Matrix>) {
            text << "matrix";
        } else if constexpr (std::is_arithmetic_v<T>) {
            text << value;
        } else {
            // What is left are the colors, vectors, points and directions, which can be walked
            // through as floats.
            for (const float element : value) {
                text << element << ',';
            }
        }
        text << ' ';
    });
    return text.str();
}

}  // namespace

TEST(KelRurParameters, VisitsEveryTypeInTheOrderOfItsFirstSetting) {
    KelRurParameters parameters;
    parameters.SetParamValue("a", 0.5f, 0);
    parameters.SetParamColorRGBA("b", {1, 2, 3, 4}, 1);
    // The fourth component is dropped here, so the text below shows only 1,2,3.
    parameters.SetParamColorRGB("c", {1, 2, 3, 4}, 0);
    parameters.SetParamDirection("d", {1, 2, 3}, 0);
    parameters.SetParamVector("e", {4, 5, 6}, 0);
    parameters.SetParamPosition("f", {7, 8, 9}, 0);
    parameters.SetParamVector2D("g", {1, 2}, 0);
    parameters.SetParamPosition2D("h", {3, 4}, 0);
    parameters.SetParamState("i", -7, 0);
    parameters.SetParamBool("j", true, 0);
    parameters.SetParamTexture("k", "wood.png", 0);
    parameters.SetParamTexture("l", IRurTexturePtr(), 0);
    parameters.SetParamShaderOption("m", true, 3, 0);
    parameters.SetParamUVTransfo("n", {}, 0);
    parameters.SetParamMatrix("o", {}, 0);
    // Replacing keeps the place, whatever the new type is.
    parameters.SetParamState("a", 2, 9);
    EXPECT_EQ(Print(parameters),
              "a:9/9=2 b:2/1=1,2,3,4, c:3/0=1,2,3, d:4/0=1,2,3, e:5/0=4,5,6, f:6/0=7,8,9, g:7/0=1,2, "
              "h:8/0=3,4, i:9/0=-7 j:10/0=1 k:11/0=wood.png l:12/0=null m:14/0=1,3 n:15/0=matrix "
              "o:16/0=matrix ");

    KelString name;
    KelRurParameters::EParamType type;
    uint32_t attribute;
    ASSERT_TRUE(SUCCEEDED(parameters.GetParamName(0, name, type, attribute)));
    EXPECT_EQ(name, "a");
    EXPECT_EQ(type, KelRurParameters::eState);
    EXPECT_EQ(attribute, 9u);
    // The names a to o fill the places 0 to 14, so 15 is the first one past the end.
    EXPECT_TRUE(FAILED(parameters.GetParamName(15, name, type)));
}

TEST(KelRurParameters, GettersRefuseOtherTypesAndWriteNothing) {
    KelRurParameters parameters;
    parameters.SetParamVector("v", {1, 2, 3}, 0);
    parameters.SetParamColorRGB("c", {1, 2, 3, 4}, 0);
    KelMathDirectionf direction(9, 9, 9);
    KelMathVectorf vector;
    KelRurColorf color;
    float value = 5;
    // A vector and a direction both hold three floats, but the stored type decides. A refused
    // getter leaves the caller's variable as it was, so defaults can be set before the call.
    EXPECT_TRUE(FAILED(parameters.GetParamDirection("v", direction)));
    EXPECT_EQ(direction, KelMathDirectionf(9, 9, 9));
    EXPECT_TRUE(SUCCEEDED(parameters.GetParamVector("v", vector)));
    EXPECT_EQ(vector, KelMathVectorf(1, 2, 3));
    EXPECT_TRUE(SUCCEEDED(parameters.GetParamColor("c", color)));
    EXPECT_TRUE(FAILED(parameters.GetParamValue("missing", value)));
    EXPECT_EQ(value, 5);
}

TEST(KelRurParameters, ComparesShaderOptionsApartFromTheRest) {
    KelRurParameters first;
    first.SetParamShaderOption("x", true, 1, 0);
    first.SetParamShaderOption("y", false, 0, 0);
    KelRurParameters second;
    second.SetParamValue("value", 1, 0);
    second.SetParamShaderOption("y", false, 0, 0);
    second.SetParamShaderOption("x", true, 1, 0);
    // The order of x and y differs and the second set has a value besides, neither of which
    // matters to the options. Full equality does see it.
    EXPECT_TRUE(first.IsSameShaderOptions(second));
    EXPECT_NE(first, second);

    second.SetParamShaderOption("x", true, 2, 0);
    EXPECT_FALSE(first.IsSameShaderOptions(second));
    // Overwrites x and y and adds the value, which makes three parameters and not five.
    first.Update(second, "", "");
    EXPECT_TRUE(first.IsSameShaderOptions(second));
    EXPECT_EQ(first.GetParamNumber(), 3u);
    second.SetParamShaderOption("z", true, 2, 0);
    EXPECT_FALSE(first.IsSameShaderOptions(second));
}

TEST(KelRurParameters, ComparesConstantsApartFromLiveValues) {
    KelRurParameters first;
    first.SetParamValue("live", 1, 0);
    first.SetParamValue("constant", 1, KelRurParameters::s_Constant);
    first.SetParamPosition2D("point", {1, 1}, 0);
    KelRurParameters second = first;
    // Only the number of a parameter without the constant attribute changes, so the constants
    // still count as the same.
    second.SetParamValue("live", 2, 0);
    EXPECT_TRUE(first.HasSameConstants(second));
    // Each of these changes alone must make a difference: a constant's value, the loss of its
    // attribute, a 2D position even without that attribute, another type under the same name, and
    // a new name. The plus signs turn the lambdas into plain function pointers, which gives the
    // list a single element type.
    for (const auto& change : {+[](KelRurParameters& p) { p.SetParamValue("constant", 2, p.s_Constant); },
                               +[](KelRurParameters& p) { p.SetParamValue("constant", 1, 0); },
                               +[](KelRurParameters& p) { p.SetParamPosition2D("point", {}, 0); },
                               +[](KelRurParameters& p) { p.SetParamState("live", 1, 0); },
                               +[](KelRurParameters& p) { p.SetParamValue("new", 1, 0); }}) {
        // A fresh copy for each change, so that an earlier one can't hide that a later one goes
        // unnoticed.
        KelRurParameters changed = second;
        change(changed);
        EXPECT_FALSE(first.HasSameConstants(changed));
    }
}
