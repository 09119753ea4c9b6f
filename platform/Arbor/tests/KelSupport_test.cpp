/*
 * Checks how a support holds its viewpoints, takes settings from a model and fills display lists.
 * References to viewpoints are counted apart from the list that callers may edit, so replacing or
 * clearing that list neither loses nor leaks one. Settings live partly in the support and partly
 * in its letter, and both parts are copied from a model. For drawing, a culling render fills lists
 * that the viewpoints get from a pool and that a reset empties.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <gtest/gtest.h>

#include <algorithm>

#include <memory>

namespace {

int CountReferences(const KelBaseUnknown& object) {
    // Release returns the count that is left, so the pair reads it without changing it. A
    // viewpoint on the stack counts 1 by itself.
    object.AddRef();
    return object.Release();
}

}  // namespace

TEST(KelSupport, HoldsItsViewpointsWhileTheListIsReplaced) {
    Kel3DViewpoint first, second;
    {
        KelSupport support(640, 480, nullptr);
        support.AddViewpoint(&first);
        // The position 0 puts the second viewpoint before the first.
        support.AddViewpoint(&second, 0);
        EXPECT_EQ(support.GetListOfViewpoint()[0], &second);
        EXPECT_EQ(CountReferences(first), 2);

        const list<KelViewpoint> saved = support.GetListOfViewpoint();
        support.GetListOfViewpoint() = {};
        EXPECT_EQ(CountReferences(first), 2);
        support.GetListOfViewpoint() = saved;

        support.RemoveViewpoint(&first);
        // The second removal must not release again, or the count would fall below the viewpoint's
        // own reference.
        support.RemoveViewpoint(&first);
        EXPECT_EQ(CountReferences(first), 1);
        // What the list holds at the end doesn't matter to the references.
        support.GetListOfViewpoint().Clear();
    }
    EXPECT_EQ(CountReferences(second), 1);
}

TEST(KelSupport, TakesOverTheSettingsOfItsModel) {
    KelSupport model(800, 600, nullptr);
    model.m_Settings.m_AAFactor = 4;
    model.GetLetter()->m_Settings.m_ViewerType = 2;
    KelSupport support(&model);
    EXPECT_EQ(support.GetRatioWH(), 800.0f / 600.0f);
    // The letter answers for its own support.
    support.m_Settings.m_AAFactor = 8;
    EXPECT_EQ(support.GetLetter()->GetAAFactor(), 8);
    EXPECT_EQ(model.GetLetter()->GetAAFactor(), 4);
    EXPECT_EQ(support.GetLetter()->GetViewerType(), 2);
}

TEST(KelSupport, LetterWritesOnlyRayTracingSettingsThatWereSet) {
    KelSupport support(1, 1, nullptr);
    RurRTAOInfo info;
    info.m_MotionDecay = 0.7f;
    support.GetLetter()->GetRTAOSettings(info);
    // As long as the letter has no such settings, the caller's value stays. Once they are set, the
    // default of 0.1 overwrites it.
    EXPECT_EQ(info.m_MotionDecay, 0.7f);
    support.GetLetter()->m_Settings.m_RTAO = RurRTAOInfo();
    support.GetLetter()->GetRTAOSettings(info);
    EXPECT_EQ(info.m_MotionDecay, 0.1f);
}

TEST(KelSupport, CullsIntoDisplayListsThatAResetEmpties) {
    // Draws one face, like every rep of the host that has no vertex assembly.
    struct FaceRep : KelRep {
        void FillDisplayList(KelPooledDisplayList& displayList) const override {
            // Parent and child share this class, so the two draws counted later show that a rep
            // with children is drawn itself too.
            displayList.m_Entries[eDLSkin].push_back({1, nullptr, nullptr});
        }
    };
    KelReference<KelRep> parent = KelReference<KelRep>::Adopt(new FaceRep);
    auto child = KelReference<KelRep>::Adopt(new FaceRep);
    parent->AddChild(child.Get());

    KelSupport support(64, 64, nullptr);
    Kel3DViewpoint left, right;
    KelDisplayListPool pool;
    left.SetDisplayListPool(&pool);
    right.SetDisplayListPool(&pool);
    left.AddRep(parent.Get());
    list<KelViewpoint> viewpoints;
    viewpoints.Append(&left);
    const std::unique_ptr<KelRender> render(support.CreateCullingRender());
    support.DrawWithRender(KelSysDynamicCast<KelCullingRender>(render.get()), viewpoints);

    KelPooledDisplayList* filled = left.GetFilledDisplayList()[0];
    ASSERT_NE(filled, nullptr);
    const auto countDraws = [&] {
        // Counts only the entries marked as draws.
        return std::ranges::count_if(filled->m_Entries[eDLSkin], &KelPooledDisplayList::Entry::m_IsDraw);
    };
    EXPECT_EQ(countDraws(), 2);

    // The second eye borrows the list: its reset leaves the first eye's alone.
    right.AddFilledDisplayList(filled);
    // Must come before the reset, as it is what exempts the borrowed list.
    right.DoNotResetFilledDisplayList(filled);
    right.ResetFilledDisplayList();
    EXPECT_EQ(countDraws(), 2);
    support.ResetDL(viewpoints);
    EXPECT_TRUE(left.GetFilledDisplayList().IsEmpty());
}
