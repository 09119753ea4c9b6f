/*
 * Checks how the tracker turns single state changes into the state groups that draws use, one
 * group for each kind. Equal states give the same group object as long as it lives, so the tests
 * compare pointers to see whether a change reached a kind. The fixture creates the tracker's
 * single instance, holds the initial groups and destroys the instance at the end. The tests cover
 * which kinds a change concerns, what a pass overrides, how offsets are locked or given back, what
 * push and pop restore, and how long groups live.
 */
#include "render/vVolStateTracker.h"

#include <gtest/gtest.h>

namespace {

using Kind = vVolStateKind;
using Tracker = vVolStateTracker;

class vVolStateTrackerTest : public testing::Test {
protected:
    vVolStateTrackerTest() {
        Tracker::CreateInstance();
        m_Tracker = Tracker::GetInstance();
        Keep();
    }
    // The members are destroyed after this body, so the groups in m_Kept are released when the
    // tracker is already gone.
    ~vVolStateTrackerTest() override { Tracker::DestroyInstance(); }

    const vStateGroup::Desc& Get(Kind kind) { return m_Tracker->GetStateResource(kind)->GetDesc(); }
    const vRasterizerState::Desc& GetRasterizer(Kind kind) { return Get(kind).m_Rasterizer->GetDesc(); }

    // Takes references and not just pointers: a group that nobody holds is dropped at a new frame,
    // and comparing with its old address would then prove nothing.
    void Keep() {
        for (uint32_t k = 0; k < kVolStateKindCount; ++k) {
            m_Kept[k] = m_Tracker->GetStateResource(static_cast<Kind>(k));
        }
    }
    // Bit n: kind n draws with other states than at the last Keep.
    uint32_t GetChangedKinds() {
        uint32_t changed = 0;
        for (uint32_t k = 0; k < kVolStateKindCount; ++k) {
            // The comparison gives 0 or 1, shifted to the kind's bit. Changes to kinds 2 and 3
            // alone give 0b1100.
            changed |= (m_Kept[k].Get() != m_Tracker->GetStateResource(static_cast<Kind>(k))) << k;
        }
        return changed;
    }

    Tracker* m_Tracker = nullptr;
    std::array<ONK::vRefPtr<vStateGroup>, kVolStateKindCount> m_Kept;
};

TEST_F(vVolStateTrackerTest, ChangesReachTheKindsTheyConcern) {
    const struct {
        const char* m_Name;
        void (*m_Change)(Tracker&);
        uint32_t m_Kinds;
    } cases[] = {
        {"nothing", [](Tracker&) {}, 0},
        {"line width", [](Tracker& t) { t.SetLineWidth(3); }, 0b1100},
        {"stipple", [](Tracker& t) { t.SetLineStipple(true, 2, 0xF0F0); }, 0b1100},
        {"winding", [](Tracker& t) { t.SetWinding(0); }, 0b1010},
        {"fill", [](Tracker& t) { t.SetSolidFill(false); }, 0b1010},
        {"offset", [](Tracker& t) { t.SetPolygonOffsetMode(1); }, 0b1111},
        {"blending", [](Tracker& t) { t.ApplyBlendPreset(Tracker::eAlphaBlend); }, 0b1111},
        {"depth", [](Tracker& t) { t.SetDepthWrite(false); }, 0b1111},
        {"scissor", [](Tracker& t) { t.SetScissor(1, 2, 3, 4); }, 0b1111},
    };
    for (const auto& test : cases) {
        // A new frame also puts the states back to their initial values, so no case sees the
        // changes of the one before, and the groups kept by the constructor serve the whole loop.
        m_Tracker->NotifyNewFrame();
        EXPECT_EQ(GetChangedKinds(), 0u) << "a new frame finds its groups again, before " << test.m_Name;
        test.m_Change(*m_Tracker);
        EXPECT_EQ(GetChangedKinds(), test.m_Kinds) << test.m_Name;
    }

    m_Tracker->NotifyNewFrame();
    m_Tracker->SetSolidFill(false);
    Keep();
    // In the loop above the fill was solid and the line width left kind 1 alone. Without solid
    // fill the width counts there too, so 0b1100 becomes 0b1110.
    m_Tracker->SetLineWidth(3);
    EXPECT_EQ(GetChangedKinds(), 0b1110u) << "in wireframe";
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_LineWidth, 3);
}

TEST_F(vVolStateTrackerTest, ThePassRulesWhatItClaims) {
    vRasterizerState::Desc rasterizer;
    // The field masks name what the pass claims. Fields outside them, such as the solid fill and
    // the depth test, still come from the tracker.
    rasterizer.m_FieldMask = vRasterizerState::eFieldCull | vRasterizerState::eFieldDepthBias;
    rasterizer.m_Flags = vRasterizerState::eCullBack;
    rasterizer.m_DepthBias = 7;
    vDepthStencilState::Desc depth;
    depth.m_FieldMask = vDepthStencilState::eFieldDepthWrite;
    vBlendState::Desc blend;
    blend.m_TargetCount = 1;
    blend.m_FieldMask = vBlendState::eFieldTarget0;
    blend.m_Targets[0].m_SrcColor = 4;
    m_Tracker->SetPassOverrides(rasterizer, depth, blend);
    // Both calls come after the overrides. The write mask reaches target 0 although the pass
    // claims that target, while the source color 5 shows only in target 1 and target 0 keeps the
    // pass's 4.
    m_Tracker->SetWriteMask(9);
    m_Tracker->SetSrcColorBlend(5);

    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_Flags & vRasterizerState::eCullMode,
              vRasterizerState::eCullBack);
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_Flags & vRasterizerState::eSolidFill,
              vRasterizerState::eSolidFill);
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_DepthBias, 7);
    // The mask only steers the merging and is not carried into the built state.
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_FieldMask, 0u);
    EXPECT_EQ(Get(Kind::Lines).m_DepthStencil->GetDesc().m_DepthWrite, 0);
    EXPECT_EQ(Get(Kind::Lines).m_DepthStencil->GetDesc().m_DepthTest, 1);
    const vBlendState::Desc& built = Get(Kind::Lines).m_Blend->GetDesc();
    EXPECT_EQ(built.m_Targets[0].m_SrcColor, 4u);
    EXPECT_EQ(built.m_Targets[0].m_WriteMask, 9u) << "is never the pass's";
    EXPECT_EQ(built.m_Targets[1].m_SrcColor, 5u);

    // While locked, the tracker's own offset wins over the pass's: mode 2 gives a bias of 3 in
    // place of 7.
    m_Tracker->LockPolygonOffset();
    m_Tracker->SetPolygonOffsetMode(2);
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_DepthBias, 3);
    m_Tracker->UnlockPolygonOffset();

    // Empty masks claim nothing, so the tracked values appear again: no culling, and for target 0
    // the source color 5 that the pass had covered.
    m_Tracker->SetPassOverrides({}, {}, {});
    EXPECT_EQ(GetRasterizer(Kind::Triangles).m_Flags & vRasterizerState::eCullMode, 0u);
    EXPECT_EQ(Get(Kind::Lines).m_Blend->GetDesc().m_Targets[0].m_SrcColor, 5u);
}

TEST_F(vVolStateTrackerTest, LockedOffsetsAreNotRemembered) {
    const auto getBias = [this] { return m_Tracker->GetRasterizerDesc().m_DepthBias; };
    m_Tracker->SetPolygonOffsetMode(2);
    m_Tracker->LockPolygonOffset();
    m_Tracker->SetPolygonOffsetMode(1);
    EXPECT_EQ(getBias(), 1);
    // The lock stops explicit offsets but not the modes: the 9 is ignored, while modes 1 and 3
    // take effect.
    m_Tracker->SetPolygonOffset(9, 9);
    EXPECT_EQ(getBias(), 1);
    m_Tracker->SetPolygonOffsetMode(3);
    EXPECT_EQ(getBias(), 3);
    EXPECT_EQ(m_Tracker->GetRasterizerDesc().m_SlopeBias, 2.2f);
    m_Tracker->UnlockPolygonOffset();
    // One unlock more than there were locks must still end unlocked.
    m_Tracker->UnlockPolygonOffset();
    EXPECT_FALSE(m_Tracker->IsPolygonOffsetLocked());
}

TEST_F(vVolStateTrackerTest, AMaterialsOwnStatesGiveWay) {
    // The bias of 5 replaces mode 1's bias of 1, and the depth test is on unless the material
    // turns it off, so both values can only be the material's.
    const auto isOwn = [this] {
        return m_Tracker->GetRasterizerDesc().m_DepthBias == 5 &&
               m_Tracker->GetDepthStencilDesc().m_DepthTest == 0;
    };
    m_Tracker->SetPolygonOffsetMode(1);
    m_Tracker->SetPolygonOffset(5, 1);
    m_Tracker->SetMaterialDepthTest(false);
    EXPECT_TRUE(isOwn());

    // also when other draws come between
    m_Tracker->PushState(Tracker::eAllStates);
    // Ends the material's states for the draws in between. The pushed copy still has them, along
    // with the fact that they are pending.
    m_Tracker->ApplyPendingPolygonOffsets();
    EXPECT_FALSE(isOwn());
    m_Tracker->ApplyDepthStencilPreset(Tracker::eNoDepth);
    m_Tracker->SetPolygonOffsetMode(2);
    m_Tracker->PopState(Tracker::eAllStates);
    EXPECT_TRUE(isOwn());

    // What to return to was pushed too: the bias goes from 5 to mode 1's value of 1, not to that
    // of mode 2 set in between.
    m_Tracker->ApplyPendingPolygonOffsets();
    EXPECT_EQ(m_Tracker->GetRasterizerDesc().m_DepthBias, 1);
    EXPECT_EQ(m_Tracker->GetDepthStencilDesc().m_DepthTest, 1);
    EXPECT_FALSE(m_Tracker->HasPendingPolygonOffsets());
}

TEST_F(vVolStateTrackerTest, PopsWhatItsMaskSays) {
    for (const int32_t mask : {Tracker::eAllStates, Tracker::eAllButLines}) {
        // Both masks start from the initial states, whatever the previous round left behind.
        m_Tracker->NotifyNewFrame();
        m_Tracker->PushState(mask);
        m_Tracker->SetStencilTest(3);
        m_Tracker->SetLineWidth(4);
        m_Tracker->SetWinding(0);
        m_Tracker->SetScissor(1, 1, 2, 2);
        EXPECT_EQ(Get(Kind::Triangles).m_DepthStencil->GetDesc().m_StencilReference, 3);
        EXPECT_EQ(Get(Kind::Triangles).m_Blend->GetDesc().m_TargetCount, 2);

        m_Tracker->PopState(mask);
        const vStateGroup::Desc& popped = Get(Kind::Lines);
        EXPECT_EQ(popped.m_DepthStencil->GetDesc().m_Stencil, 0);
        EXPECT_EQ(popped.m_Blend->GetDesc().m_TargetCount, 0);
        // The line width is where the masks differ: 1 from before the push, or the 4 that was set
        // after it.
        EXPECT_EQ(popped.m_Rasterizer->GetDesc().m_LineWidth, mask == Tracker::eAllStates ? 1 : 4);
        EXPECT_EQ(popped.m_Rasterizer->GetDesc().m_Flags,
                  0xD0000u | static_cast<uint32_t>(vRasterizerState::eScissor));
        EXPECT_EQ(m_Tracker->GetWinding(), 1);
    }
    Keep();
    // Each push above had its pop, so the stack is empty and this call must change nothing.
    m_Tracker->PopState(Tracker::eAllStates);
    EXPECT_EQ(GetChangedKinds(), 0u) << "nothing was pushed";
}

TEST_F(vVolStateTrackerTest, ANewFrameLetsGoOfWhatNobodyHolds) {
    std::vector<uint32_t> ids;
    for (const float width : {1.0f, 2.0f, 3.0f}) {
        m_Tracker->SetScissor(0, 0, width, 1);
        ids.push_back(m_Tracker->GetStateResource(Kind::Lines)->GetId());
        // From here m_Kept holds the group of width 1. The group of width 2 has no such holder,
        // yet it stays until the new frame.
        if (width == 1) {
            Keep();
        }
    }
    EXPECT_TRUE(vStateGroup::Find(ids[1]));
    m_Tracker->NotifyNewFrame();
    EXPECT_EQ(vStateGroup::Find(ids[0]), m_Kept[static_cast<uint32_t>(Kind::Lines)].Get());
    EXPECT_FALSE(vStateGroup::Find(ids[1]));
}

TEST_F(vVolStateTrackerTest, DrawsAfterAnEngineStop) {
    EXPECT_EQ(Tracker::CreateInstance(), 0);
    EXPECT_EQ(Tracker::GetInstance(), m_Tracker);
    // Clean answers 0 while an instance exists and 1 once it is destroyed. The maps are then
    // emptied behind the tracker's back, and the next request must still give a complete group.
    EXPECT_EQ(Tracker::Clean(), 0);
    vStateGroup::ClearStateGroups();
    vBlendStateResource::ClearMap();
    vRasterizerStateResource::ClearMap();
    vDepthStencilStateResource::ClearMap();
    EXPECT_EQ(Get(Kind::All).m_Blend->GetDesc().m_Targets[0].m_WriteMask, 15u);
    EXPECT_EQ(Get(Kind::All).m_DepthStencil->GetDesc().m_Comparison, 3u);
    // m_Tracker dangles from here on, so only static calls may follow. The fixture's destructor
    // calls DestroyInstance a second time.
    Tracker::DestroyInstance();
    EXPECT_EQ(Tracker::Clean(), 1);
}

}  // namespace
