/*
 * Checks the records that describe image based lighting and how they are built from material
 * parameters. The first test covers storage by index, where any index can be read. The others call
 * the static builders, which report by their result whether the parameters describe something
 * usable, and check how the placement matrix ends up in the record.
 */
#include "environment/vNEIBLRecords.h"

#include <Arbor/KelMaterialIBLParameters.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include "textures/vNETexture.h"

namespace {

// The translation lies in elements 12 to 14.
const double kMoved[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 7, 8, 9, 1};

TEST(vNEIBLRecords, FillsGapsWithDefaults) {
    vNEIBLRecords records;
    vNEIBLCorrectionRecord record;
    record.m_ShapeValue = 3;
    records.SetCorrection(5, record);
    EXPECT_EQ(records.GetCorrection(5).m_ShapeValue, 3);
    // 0 and 4 lie in the gap before the record that was set, 6 and UINT32_MAX beyond it; all must
    // read as defaults.
    for (const uint32_t index : {0u, 4u, 6u, UINT32_MAX}) {
        EXPECT_EQ(records.GetCorrection(index).m_LocalIndex, -1);
        EXPECT_EQ(records.GetCorrection(index).m_ShapeValue, 0);
    }
    EXPECT_EQ(records.GetLocal(0).m_DiffuseFactor, 1);
}

// Type 1 needs its second and third size, type 2 its first two, types 3 and 4 only the first, and
// type 5 none. Types 3 and 5 ignore the shape value, so it stays 0 in the record.
TEST(vNEIBLRecords, BuildsTheShapesThatHaveAnExtent) {
    const struct {
        uint32_t m_Type;
        float m_Sizes[3];
        uint16_t m_Result;
        float m_Value;
    } cases[] = {
        {0, {1, 1, 1}, 0, 0}, {1, {1, 1, 1}, 1, 4}, {1, {1, 1, 0}, 0, 0}, {1, {1, 0, 1}, 0, 0},
        {2, {1, 1, 0}, 2, 4}, {2, {1, 0, 1}, 0, 0}, {3, {1, 0, 0}, 3, 0}, {3, {0, 1, 1}, 0, 0},
        {4, {1, 0, 0}, 4, 4}, {4, {0, 1, 1}, 0, 0}, {5, {0, 0, 0}, 5, 0},
    };
    for (const auto& c : cases) {
        KelMaterialIBLParameters parameters;
        parameters.m_CorrectionShapeType = c.m_Type;
        std::copy_n(c.m_Sizes, 3, parameters.m_CorrectionShapeSizes);
        parameters.m_CorrectionShapeValue = 4;
        const double scaled[16] = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1};
        parameters.m_Correction = Kel4x4Matrix(scaled);

        // A new record for each case, so that a rejected shape can be seen to leave the matrix
        // element at 0.
        vNEIBLCorrectionRecord record;
        EXPECT_EQ(vNEIBLRecords::BuildCorrection(&parameters, ONK::vTMatrix44<double>(kMoved), record),
                  c.m_Result)
            << c.m_Type;
        EXPECT_EQ(record.m_ShapeValue, c.m_Value) << c.m_Type;
        // Moving by 7 and then scaling by 2 gives 14; the other order would give 7.
        EXPECT_EQ(record.m_Matrix[12], c.m_Result != 0 ? 14 : 0) << "the placement acts first";
    }
    vNEIBLCorrectionRecord record;
    EXPECT_EQ(vNEIBLRecords::BuildCorrection(nullptr, {}, record), 0);
}

TEST(vNEIBLRecords, BuildsALocalProbeFromOneTexture) {
    KelMaterialIBLParameters parameters;
    vNEIBLLocalRecord record;
    EXPECT_FALSE(vNEIBLRecords::BuildLocal(nullptr, record));
    // Without any texture there is no probe.
    EXPECT_FALSE(vNEIBLRecords::BuildLocal(&parameters, record));

    ONK::vSmartPtr<vTextureResource> texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 4, 4, 1, 0, false});
    // Only the second texture is set, and it has to serve as the diffuse one too. The factor is
    // not shared: the diffuse one stays 1.
    parameters.m_SecondTexture = RurTextureReference(vNETexture_WrapResource(texture.Get()));
    parameters.m_SecondFactor = 2;
    double placement[16];
    std::copy_n(kMoved, 16, placement);
    placement[0] = 4;
    parameters.m_Placement = Kel4x4Matrix(placement);
    ASSERT_TRUE(vNEIBLRecords::BuildLocal(&parameters, record));
    EXPECT_EQ(record.m_DiffuseTexture.Lock(), texture);
    EXPECT_EQ(record.m_SpecularTexture.Lock(), texture);
    EXPECT_EQ(record.m_DiffuseFactor, 1);
    EXPECT_EQ(record.m_SpecularFactor, 2);
    EXPECT_EQ(record.m_Origin, ONK::vTVec3<double>(7, 8, 9));
    // The placement scales by 4, so its inverse has 1 / 4. The translation goes to the origin
    // alone, which is why element 12 is 0.
    EXPECT_EQ(record.m_Orientation[0], 0.25f) << "the inverse";
    EXPECT_EQ(record.m_Orientation[12], 0);

    // A zero scale makes the matrix singular. The probe is still built, with the identity as its
    // orientation.
    placement[0] = 0;
    parameters.m_Placement = Kel4x4Matrix(placement);
    ASSERT_TRUE(vNEIBLRecords::BuildLocal(&parameters, record));
    EXPECT_EQ(record.m_Orientation, ONK::vTMatrix44<float>::kIdentity) << "it has no inverse";

    // The parameters and the local pointer are the two owners here; with both gone, the record's
    // weak reference must come up empty.
    parameters.m_SecondTexture = {};
    texture.Reset();
    EXPECT_FALSE(record.m_DiffuseTexture.Lock()) << "the record keeps it alive";
}

}  // namespace
