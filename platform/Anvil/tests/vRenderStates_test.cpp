/*
 * Merges state descriptions by their field masks and checks that equal states share one object or
 * handle. A field mask names the fields that a description claims: ResolveInPlace takes claimed
 * fields from its second argument or keeps those of its first, depending on the numbers passed
 * after them. Overrides and state groups are found again by their contents, until their tables are
 * cleared.
 */
#include <Anvil/vRenderStates.h>
#include <Anvil/vStateGroup.h>
#include <gtest/gtest.h>

using Rasterizer = vRasterizerState;
using Resolve = vRasterizerStructs_Override;

// The cull field goes from the pass's flags of 0 to the target: 0xD1234 loses the bit 0x40000 and
// becomes 0x91234, while the bits of other fields stay. The stipple factor isn't claimed and keeps
// its 1.
TEST(vRasterizerStructs_Override, ClaimedFieldsReplaceThoseOfTheTarget) {
    Rasterizer::Desc target{.m_StippleFactor = 1, .m_Flags = 0xD1234, .m_LineWidth = 1};
    const Rasterizer::Desc pass{.m_StippleFactor = 9,
                                .m_Flags = 0,
                                .m_LineWidth = 3,
                                .m_FieldMask = Rasterizer::eFieldCull | Rasterizer::eFieldLineWidth};
    Resolve::ResolveInPlace(target, pass, 2, 2);
    EXPECT_EQ(target.m_Flags, 0x91234u);
    EXPECT_EQ(target.m_LineWidth, 3);
    EXPECT_EQ(target.m_StippleFactor, 1u);
    EXPECT_EQ(target.m_FieldMask, pass.m_FieldMask);
}

TEST(vRasterizerStructs_Override, ClaimedFieldsOfTheTargetStay) {
    vBlendState::Desc pass;
    // Target 1 is claimed as a whole, so even its write mask of 0 stays. Target 0 claims its blend
    // field alone and takes the write mask 15 from the other side.
    pass.m_FieldMask = vBlendState::eFieldTarget0 << 1;
    pass.m_Targets[0].m_FieldMask = vBlendState::Target::eFieldBlend;
    pass.m_Targets[0].m_Blend = 1;
    pass.m_Targets[1].m_SrcColor = 4;
    vBlendState::Desc current;
    for (auto& target : current.m_Targets) {
        target.m_WriteMask = 15;
        target.m_SrcColor = 1;
    }
    current.m_TargetCount = 2;

    // Kept for comparison, as the merge must not turn fields it filled in into claims.
    const vBlendState::Desc claims = pass;
    Resolve::ResolveInPlace(pass, current, 3, 0);
    EXPECT_EQ(pass.m_TargetCount, 2);
    EXPECT_EQ(pass.m_Targets[0].m_Blend, 1);
    EXPECT_EQ(pass.m_Targets[0].m_WriteMask, 15u);
    EXPECT_EQ(pass.m_Targets[1].m_WriteMask, 0u);
    EXPECT_EQ(pass.m_Targets[1].m_SrcColor, 4u);
    EXPECT_EQ(pass.m_Targets[2], current.m_Targets[2]);
    EXPECT_EQ(pass.m_FieldMask, claims.m_FieldMask);
    EXPECT_EQ(pass.m_Targets[0].m_FieldMask, claims.m_Targets[0].m_FieldMask);

    // Clearing has to reach the mask inside the target, too, or that target would go on claiming
    // its blend field.
    Resolve::Clear(pass, 0, 1, 1);
    EXPECT_EQ(pass.m_FieldMask | pass.m_Targets[0].m_FieldMask, 0u);
}

// Handle 0 stands for no override at all, and Get answers it with null, as it does for a handle
// that wasn't given yet.
TEST(vStatesOverride, EqualRecordsShareOneHandle) {
    EXPECT_EQ(vStatesOverride::Create({}, {}, {}), 0u);
    EXPECT_EQ(vStatesOverride::Get(0), nullptr);
    const uint32_t wide = vStatesOverride::Create({.m_LineWidth = 2}, {}, {});
    const uint32_t decal = vStatesOverride::Create({}, {.m_StencilMask = 255}, {});
    EXPECT_NE(wide, 0u);
    EXPECT_NE(wide, decal);
    EXPECT_EQ(vStatesOverride::Create({.m_LineWidth = 2}, {}, {}), wide);
    EXPECT_EQ(vStatesOverride::Get(decal)->m_DepthStencil.m_StencilMask, 255);
    EXPECT_EQ(vStatesOverride::Get(decal + 1), nullptr);
}

TEST(vStateGroup, HeldGroupsOutliveTheTables) {
    vBlendStateResource* blend = vBlendStateResource::CreateInstance({.m_TargetCount = 1});
    EXPECT_EQ(vBlendStateResource::CreateInstance({.m_TargetCount = 1}), blend);
    EXPECT_NE(vBlendStateResource::CreateInstance({.m_TargetCount = 2}), blend);

    const vStateGroup::Desc desc{.m_Blend = blend, .m_Scissor = {0, 0, 10, 10}, .m_ScissorEnabled = 1};
    // The counted pointer keeps the group alive once the tables drop theirs.
    const ONK::vRefPtr<vStateGroup> group = vStateGroup::CreateInstance(desc);
    EXPECT_EQ(vStateGroup::CreateInstance(desc), group.Get());
    EXPECT_EQ(vStateGroup::Find(group->GetId()), group.Get());

    vStateGroup::ClearStateGroups();
    vBlendStateResource::ClearMap();
    EXPECT_EQ(vStateGroup::Find(group->GetId()), nullptr);
    // The table's reference is gone and the one held here is left. An equal description then makes
    // a new group with another id, so an old id can't find it.
    EXPECT_EQ(group->GetReferenceCount(), 1);
    EXPECT_NE(vStateGroup::CreateInstance(desc)->GetId(), group->GetId());
}
