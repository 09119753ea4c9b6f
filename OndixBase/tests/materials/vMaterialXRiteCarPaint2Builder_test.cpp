/*
 * Builds a measured car paint from a large integer table, a texture and an identifier, once for
 * each state of the clear coat switch. The table and the identifier have to arrive unchanged, the
 * texture under its name with a suffix, and nothing may be reported as unsupported.
 */
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <numeric>

#include "MaterialFixture.h"
#include "Reports.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"

namespace {

TEST(XRiteCarPaint2Builder, ExportsTheMeasuredPaint) {
    vNETextureManager::CreateInstance();
    const auto texture = MakeHostTexture(2, 2);
    std::vector<int32_t> slices(64);
    // Counting from 100 keeps the values apart from the zeros in the buffer they are read back
    // into.
    std::iota(slices.begin(), slices.end(), 100);
    HostParameter table = HostParameter::Integers("thetaFI_sliceLUT", slices).Textured(texture);
    // The declared count disagrees with the 64 values on purpose: the table still has to arrive
    // whole.
    table.m_Description.m_ComponentCount = 2;

    struct Case {
        std::vector<HostParameter> m_ClearCoat;
        int32_t m_Option;
    };
    // A missing switch and a zero leave the option unset, and a value of 2 sets it to 1.
    const Case cases[] = {{{}, -1},
                          {{HostParameter::Integers("clearcoat_enabled", {0})}, -1},
                          {{HostParameter::Integers("clearcoat_enabled", {2})}, 1}};
    for (const Case& c : cases) {
        std::vector<HostParameter> parameters = {table, HostParameter::Texture("BTF", texture),
                                                 HostParameter::Integers("PLMID", {7})};
        parameters.insert(parameters.end(), c.m_ClearCoat.begin(), c.m_ClearCoat.end());
        const HostMaterial material({34, 0}, parameters);
        const auto target = MakeOpenMaterial();
        const vMaterialBuilderParams params;
        vMaterialXRiteCarPaint2Builder().Build(&material, target.Get(), &params);

        EXPECT_EQ(vShaderOptions::GetValue(target->GetOptions(), "XRiteCarPaint2"), 1);
        EXPECT_EQ(vShaderOptions::GetValue(target->GetOptions(), "SO_XRITE_CARPAINT2_CLEARCOAT"), c.m_Option);
        std::vector<int32_t> written(64);
        target->GetParameterIntv("thetaFI_sliceLUT", written.data(), 64);
        EXPECT_EQ(written, slices);
        vTextureResource* bound = nullptr;
        // A nonzero result means that the parameter doesn't exist: the texture attached to the
        // table is left out, while the one of BTF is bound.
        EXPECT_NE(target->GetParameterTexture("thetaFI_sliceLUT_map", bound), 0);
        EXPECT_EQ(target->GetParameterTexture("BTF_map", bound), 0);
        EXPECT_EQ(bound, vNETexture_GetResource(texture).Get());
        EXPECT_TRUE(target->GetParameterSampler("BTF_map_sampler"));
        int32_t identifier = 0;
        target->GetParameterInt("PLMID", identifier);
        // Unlike the TaviPBR builder, this one passes the identifier on.
        EXPECT_EQ(identifier, 7);
    }
    EXPECT_EQ(CountReports("Unsupported combination"), 0);
    vNETextureManager::DestroyInstance();
}

}  // namespace
