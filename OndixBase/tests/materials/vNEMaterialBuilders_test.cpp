#include "materials/vNEMaterialBuilders.h"

#include <gtest/gtest.h>

#include <typeinfo>
#include <utility>
#include <vector>

namespace {

TEST(vNEMaterialBuilders, EachTypeHasItsBuilder) {
    const std::pair<uint32_t, const std::type_info*> types[] = {
        {1, &typeid(vMaterialBasicBuilder)},           {2, &typeid(vMaterialSpecularGlossinessBuilder)},
        {3, &typeid(vMaterialShaderOverrideBuilder)},  {4, &typeid(vMaterialTaviPBRBuilder)},
        {34, &typeid(vMaterialXRiteCarPaint2Builder)},
    };
    // Reachable to the end, as with the host: builders are never deleted through their interface.
    static std::vector<RurMaterialBuilder*> s_Builders;
    for (const auto& [type, expected] : types) {
        s_Builders.push_back(vNECreateMaterialBuilder({type, 4230}));
        ASSERT_NE(s_Builders.back(), nullptr) << type;
        EXPECT_EQ(typeid(*s_Builders.back()), *expected) << type;
    }
    for (const uint32_t type : {0u, 5u, 33u}) {
        EXPECT_EQ(vNECreateMaterialBuilder({type, 0}), nullptr) << type;
    }
}

}  // namespace
