/*
 * Checks how a pool hands out render targets by name and description. An empty name asks for a
 * temporary, which is shared again once its uses have run out; other names take the current suffix
 * and stay bound to one description until NewFrame. A request that cannot be met returns an empty
 * name, with a report where two descriptions clash. The steps of a test build on each other, since
 * the pool carries targets, suffixes and counters along.
 */
#include "model/vNEPassSystemRenderTargetPool.h"

#include <Arbor/IRurTexture.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include "PassSystemTestTools.h"

using Desc = vNEPassSystemTextureDesc;
using Reports = std::vector<std::string>;

namespace {

constexpr const char* s_Conflict = "You try to build the same render target with different parameters";

Desc MakeDesc(vTextureFormat::Type format, uint32_t samples = 1) {
    Desc desc;
    desc.m_Format = format;
    desc.m_SampleCount = samples;
    return desc;
}

const Desc s_Color = MakeDesc(vTextureFormat::RGBA8);
const Desc s_HDR = MakeDesc(vTextureFormat::RGBA16F);

class vNEPassSystemRenderTargetPoolTest : public testing::Test {
protected:
    // GoogleTest makes a new fixture for each test, so reports left by an earlier one are gone
    // before the pool is used.
    vNEPassSystemRenderTargetPoolTest() { KelReports::Clear(); }

    vNEPassSystemRenderTargetPool m_Pool;
};

}  // namespace

TEST_F(vNEPassSystemRenderTargetPoolTest, SharesTemporariesThatNobodyUses) {
    m_Pool.PushSuffix("_Left");
    // A reference into the pool, which is why it is not used again after DeleteTargets. The suffix
    // "_Left" does not show up in the names of temporaries.
    const std::string& first = m_Pool.Acquire("", s_Color);
    EXPECT_EQ(first, "Tmp_ColorTexture_1");
    EXPECT_EQ(m_Pool.Acquire("", s_Color), "Tmp_ColorTexture_2");
    // Depth targets are counted apart from colours, so this is number 1 again, and the sample
    // count joins the name.
    EXPECT_EQ(m_Pool.Acquire("", MakeDesc(vTextureFormat::D24_S8, 4)), "Tmp_ZTexture_1_MSAAx4");
    // A second use on top of the one from Acquire. The first Release leaves one, so the next
    // request gets number 3; the second Release frees the target.
    m_Pool.UseByName(first);
    m_Pool.Release(first);
    EXPECT_EQ(m_Pool.Acquire("", s_Color), "Tmp_ColorTexture_3");
    m_Pool.Release(first);
    EXPECT_EQ(m_Pool.Acquire("", s_Color), first);
    // Ends the open uses at once. None of the existing targets is RGBA16F, so a fourth is made,
    // while number 1 serves RGBA8 again.
    m_Pool.NewFrame();
    EXPECT_EQ(m_Pool.Acquire("", s_HDR), "Tmp_ColorTexture_4");
    EXPECT_EQ(m_Pool.Acquire("", s_Color), first);

    m_Pool.DeleteTargets();
    m_Pool.ResetCounters();
    EXPECT_EQ(m_Pool.FindIndex("Tmp_ColorTexture_1"), -1);
    EXPECT_EQ(m_Pool.Acquire("", s_Color), "Tmp_ColorTexture_1");
}

TEST_F(vNEPassSystemRenderTargetPoolTest, NamedTargetsKeepTheirDescriptionWithinAPassGroup) {
    Desc odd = s_Color;
    // A sample count of 0 is taken as 1, so odd and s_Color are the same description and cause no
    // conflict.
    odd.m_SampleCount = 0;
    const std::string& name = m_Pool.Acquire("Map", odd);
    EXPECT_EQ(name, "Map");
    EXPECT_EQ(&m_Pool.Acquire("Map", odd), &name);
    EXPECT_EQ(&m_Pool.Acquire("Map", s_Color), &name);
    EXPECT_TRUE(TakeReports().empty());
    EXPECT_EQ(m_Pool.Acquire("Map", s_HDR), "");
    EXPECT_EQ(TakeReports(), Reports{s_Conflict});
    EXPECT_EQ(m_Pool.GetTargetCount(), 1);

    // Another group may want it otherwise, and a third one as the first.
    m_Pool.NewFrame();
    // The name now leads to a second target, and a lookup of "Map" finds whichever was asked for
    // last.
    EXPECT_EQ(m_Pool.Acquire("Map", s_HDR), "Map.1");
    EXPECT_EQ(m_Pool.GetTarget(m_Pool.FindIndex("Map")).GetName(), "Map.1");
    EXPECT_EQ(m_Pool.Acquire("Map", s_HDR), "Map.1");
    m_Pool.NewFrame();
    // The first target is found again, down to the same string, instead of a third being made.
    EXPECT_EQ(&m_Pool.Acquire("Map", s_Color), &name);
    EXPECT_EQ(m_Pool.GetTarget(m_Pool.FindIndex("Map")).GetName(), "Map");
    EXPECT_EQ(m_Pool.GetTargetCount(), 2);

    // The next generation finds the names numbered already, in whatever order it asks.
    m_Pool.DeleteTargets();
    // The numbers outlast DeleteTargets: RGBA16F is still Map.1, though it is asked for first this
    // time.
    EXPECT_EQ(m_Pool.Acquire("Map", s_HDR), "Map.1");
    m_Pool.NewFrame();
    EXPECT_EQ(m_Pool.Acquire("Map", s_Color), "Map");
    EXPECT_TRUE(TakeReports().empty());

    // Two swap chains have no names of their own.
    m_Pool.NewFrame();
    Desc swapChain = s_Color;
    // This is the sole difference from s_Color, and even a new group gives no numbered name for
    // it.
    swapChain.m_SwapchainID = 1;
    EXPECT_EQ(m_Pool.Acquire("Map", swapChain), "");
    EXPECT_EQ(TakeReports(), Reports{s_Conflict});
}

TEST_F(vNEPassSystemRenderTargetPoolTest, BackBuffersAreNeitherReplacedNorPrinted) {
    // With true as the last argument, another description in the next group is refused instead of
    // numbered, and the target is left out of the printed text.
    EXPECT_EQ(m_Pool.Acquire("BackBufferColor", s_Color, true), "BackBufferColor");
    m_Pool.NewFrame();
    EXPECT_EQ(m_Pool.Acquire("BackBufferColor", s_HDR, true), "");
    EXPECT_EQ(Print(m_Pool), "{\n}");
}

TEST_F(vNEPassSystemRenderTargetPoolTest, SuffixesNestAndCanBeSetAside) {
    const auto acquire = [this] { return m_Pool.Acquire("ZMap", s_Color); };
    m_Pool.PushSuffix("_A");
    // Even an empty suffix needs its own pop: of "_A", "" and "_A", the two pops below leave the
    // first "_A".
    m_Pool.PushSuffix("");
    m_Pool.PushSuffix("_A");
    EXPECT_EQ(acquire(), "ZMap_A_A");
    m_Pool.PopSuffix();
    m_Pool.PopSuffix();
    EXPECT_EQ(acquire(), "ZMap_A");

    // Saved suffixes form a stack that Reset does not touch. Saving "_A" and then "_B" gives back
    // "_B" first, and a restored suffix can be popped as usual.
    m_Pool.SaveSuffix();
    m_Pool.Reset();
    EXPECT_EQ(acquire(), "ZMap");
    m_Pool.PushSuffix("_B");
    m_Pool.SaveSuffix();
    m_Pool.Reset();
    m_Pool.RestoreLastSuffix();
    EXPECT_EQ(acquire(), "ZMap_B");
    m_Pool.RestoreLastSuffix();
    EXPECT_EQ(acquire(), "ZMap_A");
    m_Pool.PopSuffix();
    EXPECT_TRUE(TakeReports().empty());

    // Nothing is left to pop or to restore: the pop makes the first report, the restore the other
    // two, and the suffix stays empty.
    m_Pool.PopSuffix();
    m_Pool.RestoreLastSuffix();
    EXPECT_EQ(TakeReports(),
              (Reports{"Popsuffix is not working ! The suffix is not found in the string !",
                       "Pass System error : It isn't possible to restore suffix, it hasn't been saved.",
                       "Pass System error(RestoreLastSuffix): Suffix can't be restored"}));
    EXPECT_EQ(acquire(), "ZMap");
}

TEST_F(vNEPassSystemRenderTargetPoolTest, ViewsSeeOneSlice) {
    Desc array = s_Color;
    array.m_Depth = 2;
    array.m_MipLevels = 3;
    // An older "Array" with a single slice, so that the view has to pick Array.1, the target asked
    // for last.
    m_Pool.Acquire("Array", s_Color);
    m_Pool.NewFrame();
    ASSERT_EQ(m_Pool.Acquire("Array", array), "Array.1");
    const std::string& view = m_Pool.AcquireSlice("Array", 1);
    EXPECT_EQ(view, "Array.Slice_1");
    const Desc& desc = m_Pool.GetTarget(m_Pool.FindIndex(view)).GetDesc();
    EXPECT_EQ(desc.m_ViewOf, "Array.1");
    EXPECT_EQ(desc.m_ViewFirstSlice, 1u);
    EXPECT_EQ(desc.m_ViewSliceCount, 1u);
    EXPECT_EQ(desc.m_ViewMipCount, 3u);
    // A depth of 2 allows slices 0 and 1. The view has one slice, so its slice 1 is refused as
    // well.
    EXPECT_EQ(m_Pool.AcquireSlice("Array", 2), "");
    EXPECT_EQ(m_Pool.AcquireSlice("Array", -1), "");
    EXPECT_EQ(m_Pool.AcquireSlice(view, 1), "");
    EXPECT_EQ(m_Pool.AcquireSlice("Unknown", 0), "");
}

TEST_F(vNEPassSystemRenderTargetPoolTest, ImportedTexturesAreKnownToTheRenderer) {
    const ONK::vSmartPtr<vTextureResource> texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 4, 4, 1, 1, false});
    EXPECT_EQ(m_Pool.DeclareTexture("Image", texture, false), "");  // without a manager
    ASSERT_TRUE(vResourceManager::CreateInstance());
    EXPECT_EQ(m_Pool.DeclareTexture("Image", {}, false), "");
    EXPECT_EQ(m_Pool.ImportTexture("Image", {}), "");
    EXPECT_EQ(m_Pool.DeclareTexture("Image", texture, true), "Image");
    EXPECT_EQ(m_Pool.GetContext("Image"), vNEPassSystemContext::Global);
    const std::string name = vNEPassSystemRenderTarget::GetImportName(texture.Get());
    EXPECT_EQ(vResourceManager::GetInstance()->Access("Texture", name.c_str()), texture.Get());
    m_Pool.DeleteTargets();
    // One reference means the local pointer alone: DeleteTargets has given up what the pool and
    // the manager held.
    EXPECT_EQ(texture->GetReferenceCount(), 1);
    vResourceManager::DestroyInstance();
}

TEST_F(vNEPassSystemRenderTargetPoolTest, UnknownNamesAreHarmless) {
    m_Pool.UseByName("Unknown");
    m_Pool.Release("");
    EXPECT_EQ(m_Pool.GetContext("Unknown"), vNEPassSystemContext::SharedTemporary);
    for (const int index : {-1, 0}) {
        // An index outside the pool gives one common object instead of failing, hence the
        // comparison by address.
        EXPECT_EQ(&m_Pool.GetTarget(index), &vNEPassSystemRenderTarget::GetNoRenderTarget());
    }
    EXPECT_TRUE(TakeReports().empty());
}
