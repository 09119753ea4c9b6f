/*
 * Host samplers, textures, UV mappings and effect names are turned into what the engine's
 * materials use. Sampler conversion and effect lookup depend on a global manager, so their tests
 * begin without it to see the failure and then create it. The mapping export gives each distinct
 * mapping a dense index, writes projections and matrices in that order and lets the slots refer to
 * the index.
 */
#include "materials/vMaterialBuilderHelpers.h"

#include <Anvil/vGraphicsCore.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <array>

#include "MaterialFixture.h"
#include "Reports.h"

namespace {

using namespace vMaterialBuilderHelpers;

TEST(vMaterialBuilderHelpers, UnknownSamplerNumbersAreReportedAndReplaced) {
    RurMaterialTextureSampler sampler;
    handletd<vSampler> handle;
    // Without the texture manager the conversion fails, even for a default sampler.
    EXPECT_EQ(_ConvertSampler(sampler, 0, handle), E_FAIL);

    vNETextureManager::CreateInstance();
    // 7 as a wrap mode and 3 as a filter are unknown, while 4 and 0 are known. Each unknown number
    // costs a report and gets a replacement, but the call still returns S_OK.
    sampler._u = 7;
    sampler._v = 4;
    sampler._min = 3;
    sampler._mip = 0;
    sampler._border[2] = 0.5f;
    ASSERT_EQ(_ConvertSampler(sampler, 0.25f, handle), S_OK);
    vSampler::Desc expected;
    expected.BorderColor = {0, 0, 0.5f, 0};
    // Replaces the unknown 7. MinFilter is not set in this description, because the unknown filter
    // ends as the default of Desc.
    expected.WrapU = vWrapMode::ClampToEdge;
    expected.WrapV = vWrapMode::MirrorOnce;
    expected.WrapW = vWrapMode::Repeat;
    expected.MipFilter = vFilter::Nearest;
    expected.LODBias = 0.25f;
    expected.MaxAnisotropy = 16;
    EXPECT_EQ(*vGraphicsCore::GetSamplerDesc(handle), expected);
    EXPECT_EQ(CountReports("SUCCEEDED(_Convert"), 2);
    EXPECT_TRUE(WasReported("SUCCEEDED(_ConvertWrapping(iFrom._u, desc.WrapU))"));
    EXPECT_TRUE(WasReported("SUCCEEDED(_ConvertFiltering(iFrom._min, desc.MinFilter))"));
    vNETextureManager::DestroyInstance();
}

TEST(vMaterialBuilderHelpers, TheRegularTextureReplacesAMissingPerformanceTexture) {
    const IRurTexturePtr regular = MakeHostTexture(2, 2);
    const IRurTexturePtr performance = MakeHostTexture(4, 4);
    HostMaterial material({}, {HostParameter::Texture("map", regular)});
    EXPECT_EQ(FindTexture(material, 0), regular);
    // An empty performance texture must not hide the regular one.
    material.EditValue(0).m_PerformanceTexture = IRurTexturePtr();
    EXPECT_EQ(FindTexture(material, 0), regular);
    material.EditValue(0).m_PerformanceTexture = performance;
    EXPECT_EQ(FindTexture(material, 0), performance);
    // A negative index yields no texture and no access out of range.
    EXPECT_FALSE(FindTexture(material, -1));
}

TEST(vMaterialBuilderHelpers, SlotsWithTheSameMappingShareItsIndex) {
    struct Case {
        std::initializer_list<std::pair<RurMaterialEnum::UVSlot, int>> m_Slots;
        uint32_t m_Count;
        // Entry n - 1 belongs to slot n. Entries without a mapping are 0, which is also the index
        // of the first mapping, so only the count tells an empty table from one with a single
        // mapping.
        std::array<int32_t, 8> m_MappingOfSlot;
    };
    // Indices follow the slots and not the order of the list: in the third row slot 1 gives
    // mapping 5 the index 0, slot 2 gives mapping 6 the index 1, and slot 3 reuses 1. In the
    // fourth row slot 1 has no mapping and slot 9 lies past the eight entries, which leaves slot 8
    // with index 0.
    const Case cases[] = {
        {{{1, 5}, {2, 5}}, 1, {}},
        {{{1, 5}, {2, 6}}, 2, {0, 1}},
        {{{3, 6}, {1, 5}, {2, 6}}, 2, {0, 1, 1}},
        {{{1, -1}, {8, 6}, {9, 7}}, 1, {}},
        {{}, 0, {}},
    };
    const HostMaterial material({}, {{"a", RurMaterialParameter::eColor, 3},
                                     {"b", RurMaterialParameter::eTexture, 1},
                                     {"c", RurMaterialParameter::eColor, 1}});
    for (const Case& c : cases) {
        const auto application = MakeHostApplication(const_cast<HostMaterial*>(&material), c.m_Slots);
        const auto target = MakeOpenMaterial();
        EXPECT_EQ(ExportMappings(*application, *target, "COUNT"), c.m_Count);
        std::array<int32_t, 8> mappingOfSlot;
        target->GetParameterIntv("slot_to_mapping", mappingOfSlot.data(), 8);
        EXPECT_EQ(mappingOfSlot, c.m_MappingOfSlot);
        EXPECT_EQ(vShaderOptions::GetValue(target->GetOptions(), "COUNT"), static_cast<int32_t>(c.m_Count));
    }
}

TEST(vMaterialBuilderHelpers, MappingsCarryTheirMatricesAndParametersTheirSlots) {
    HostMaterial material({},
                          {{"a", RurMaterialParameter::eColor, 3}, {"b", RurMaterialParameter::eTexture, 1}});
    const auto application = MakeHostApplication(&material, {{1, 5}, {2, 6}});
    // The host addresses the mapping by its number 6, but the export puts it second, so its
    // results are read at index 1.
    application->m_Mappings[6].m_Projection = 4;
    application->m_Mappings[6].m_UVMatrix.SetComponents({2, 3}, {4, 5}, {6, 7});
    const auto target = MakeOpenMaterial();
    ExportMappings(*application, *target, "COUNT");

    int32_t projections[2] = {};
    target->GetParameterIntv("projection", projections, 2);
    EXPECT_EQ(projections[1], 4);
    std::array<float, 32> transforms = {};
    target->GetParameterMatrixv("transform", transforms.data(), 2);
    // Each pair fills the first two places of a group of four, and the third group also gets a 1.
    // The second matrix starts at float 16.
    const std::array<float, 16> expected = {2, 3, 0, 0, 4, 5, 0, 0, 6, 7, 1, 0, 0, 0, 0, 0};
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), transforms.begin() + 16));
    // Starts at -1 because 0 could be a real slot.
    int32_t slot = -1;
    EXPECT_EQ(target->GetParameterInt("b_slot", slot), S_OK);
    EXPECT_EQ(slot, 1);

    // Without the performance material nothing is exported, and the count is 0.
    application->m_PerformanceMaterial = nullptr;
    EXPECT_EQ(ExportMappings(*application, *target, "COUNT"), 0u);
    EXPECT_TRUE(WasReported("pRurMat"));
}

TEST(vMaterialBuilderHelpers, EffectsAreFoundAnewAfterTheirResourcesAreGone) {
    EXPECT_EQ(FindEffect("TaviPBR"), nullptr);
    EXPECT_TRUE(WasReported("inst"));
    vResourceManager::CreateInstance();
    auto& resources = *vResourceManager::GetInstance();
    // Neither this miss nor the one before may be remembered, or the effect declared below would
    // not be found.
    EXPECT_EQ(FindEffect("TaviPBR"), nullptr);
    // The second run declares a new effect under the same name, so a pointer kept from the first
    // run would be stale.
    for (int run = 0; run < 2; ++run) {
        const ONK::vSmartPtr<vEffect> effect = vEffect::CreateInstance();
        resources.Declare("PZEFX_1", "TaviPBR", effect.Get());
        EXPECT_EQ(FindEffect("TaviPBR"), effect.Get());
        resources.UndeclareAll();
    }
}

}  // namespace
