/*
 * Checks that the factory picks the builder class by the material's type number and returns null
 * for a number it doesn't know.
 */
#include "materials/vNEMaterialBuilders.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

// Builders can only be deleted as what they are.
template <class Builder>
bool Makes(uint32_t type) {
    // A failed cast gives null, so a builder of another class counts as wrong just like none.
    return std::unique_ptr<Builder>(dynamic_cast<Builder*>(vNECreateMaterialBuilder({type, 4230}))) !=
           nullptr;
}

TEST(vNEMaterialBuilders, EachTypeHasItsBuilder) {
    EXPECT_TRUE(Makes<vMaterialBasicBuilder>(1));
    EXPECT_TRUE(Makes<vMaterialSpecularGlossinessBuilder>(2));
    EXPECT_TRUE(Makes<vMaterialShaderOverrideBuilder>(3));
    EXPECT_TRUE(Makes<vMaterialTaviPBRBuilder>(4));
    EXPECT_TRUE(Makes<vMaterialXRiteCarPaint2Builder>(34));
    for (const uint32_t type : {0u, 5u, 33u}) {
        EXPECT_EQ(vNECreateMaterialBuilder({type, 0}), nullptr) << type;
    }
}

}  // namespace
