/*
 * Checks how an updater carries changed settings into a store of data sources without making the
 * passes anew. A fresh updater has a generation due and pushes no values until SetGenerated or
 * UpdateParameters has ended that; afterwards the compare calls note what changed and
 * UpdateParameters pushes it. Sky and ambiance work by frame and set or clear bits of the skipped
 * passes, and RestoreSaved takes back a frame that was not drawn. CopyDataSourcesTo fills the
 * store for new texts and drops what they no longer name.
 */
#include "model/vNEPassSystemUpdater.h"

#include "model/vNEEngineTextures.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurTexture.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vTextureResource.h>
#include <gtest/gtest.h>

#include <cstring>
#include <optional>

namespace {

using vSkipped = vNEPassSystemUpdater::vSkippedPasses;

// Filters count from 1 and bits from 0, so filter 14 is bit 13.
constexpr size_t Bit(size_t filter) {
    return filter - 1;
}

ONK::vSmartPtr<vTextureResource> MakeTexture() {
    return vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::Type(5), vTexture::UsageDefault, 1, 1, 1, 1, false});
}

class vNEPassSystemUpdaterTest : public testing::Test {
protected:
    // The updater is not handed the environment itself; it reaches it through the settings of
    // m_Support.
    vNEPassSystemUpdaterTest() { m_Host.m_Environment = &m_Environment; }

    // Whether the store has a value of the set; its first four bytes as a T.
    template <class T = float>
    std::optional<T> Get(const char* set, const char* parameter) const {
        uint32_t type;
        const void* value;
        vTextureResource* texture;
        // An entry without a value counts as missing too.
        if (!m_Store.Find(vNEPassSystemDataSources::Hash(set, parameter), type, value, texture) || !value) {
            return {};
        }
        T result;
        // The store hands out untyped memory, so the bytes are copied; for a vector this gives the
        // first component.
        std::memcpy(&result, value, sizeof result);
        return result;
    }

    KelSupport m_Support{100, 100, nullptr};
    // Refers into m_Support and therefore has to be declared after it.
    l_KelSupportSettings& m_Host = m_Support.GetLetter()->m_Settings;
    KelRurInfiniteEnvironment m_Environment;
    vNEPassSystemDataSources m_Store;
    vNEPassSystemUpdater m_Updater;
};

}  // namespace

TEST_F(vNEPassSystemUpdaterTest, CustomPassesAskForAGenerationOrForValues) {
    CustomPassManager manager;
    manager.m_NeedUpdateParameters = true;
    // Without a manager the answer is false, even though a generation is due.
    EXPECT_FALSE(m_Updater.CheckCustomPasses(nullptr));
    // Something is due already: the manager keeps its wish.
    EXPECT_TRUE(m_Updater.CheckCustomPasses(&manager));
    EXPECT_TRUE(manager.NeedUpdateParameters());

    // With the generation done, the wish for new values is taken over once: true, then false, and
    // it does not lead to a generation.
    m_Updater.SetGenerated();
    EXPECT_TRUE(m_Updater.CheckCustomPasses(&manager));
    EXPECT_FALSE(m_Updater.NeedGenerate());
    EXPECT_FALSE(m_Updater.CheckCustomPasses(&manager));

    // This wish also turns NeedGenerate on, which the wish for values did not.
    manager.m_NeedGenerate = true;
    EXPECT_TRUE(m_Updater.CheckCustomPasses(&manager));
    EXPECT_TRUE(m_Updater.NeedGenerate());
}

TEST_F(vNEPassSystemUpdaterTest, CustomPassesAreNamedByTheirPlaceEmptyEntriesIncluded) {
    CustomPassPostProcessDesc pass;
    pass.m_PostFXParameters.SetParamValue("u_Live", 0.5f, 0);
    // Marked as constant, so it stays out of the store, as does the 2D position below.
    pass.m_PostFXParameters.SetParamValue("u_Constant", 0.5f, KelRurParameters::s_Constant);
    pass.m_PostFXParameters.SetParamPosition2D("u_Point", {1, 2}, 0);
    pass.m_PostFXParameters.SetParamUVTransfo("u_Transfo", {}, 0);
    CustomPassBlitDesc blit;
    const auto manager = std::make_shared<CustomPassManager>();
    // Key 6 and position 2 give the name CustomPassSystem_6_2: the null entry and the blit keep
    // their places in the count.
    manager->m_Passes[6] = {nullptr, &blit, &pass};
    manager->m_NeedUpdateParameters = true;
    m_Host.m_CustomPassManager = manager;

    m_Updater.SetGenerated();
    // Takes note of the wish that UpdateParameters then carries out.
    m_Updater.CheckCustomPasses(manager.get());
    m_Updater.UpdateParameters(m_Store, m_Support, true);
    EXPECT_EQ(Get("CustomPassSystem_6_2", "u_Live"), 0.5f);
    // The first float of a default transform is 1, which tells a pushed value from a missing one.
    EXPECT_EQ(Get("CustomPassSystem_6_2", "u_Transfo"), 1.0f);
    EXPECT_FALSE(Get("CustomPassSystem_6_2", "u_Constant"));
    EXPECT_FALSE(Get("CustomPassSystem_6_2", "u_Point"));
}

TEST_F(vNEPassSystemUpdaterTest, PushesOnlyWhatChangedAndOnlyBetweenGenerations) {
    m_Environment.m_Data->m_Effects.m_Bloom.emplace().m_Intensity = 4;
    m_Host.m_Appearance.m_ViewModeAlpha = 0.25f;
    const RurAppearance opaque;

    // The passes are about to be made anew, with all their values.
    EXPECT_TRUE(m_Updater._CompareColorSetting(opaque, m_Host.m_Appearance));
    m_Updater.UpdateParameters(m_Store, m_Support, true);
    EXPECT_FALSE(Get("ViewModes", "u_Color"));
    EXPECT_FALSE(m_Updater.NeedGenerate());

    EXPECT_FALSE(m_Updater._CompareColorSetting(opaque, opaque));
    // Marks the view modes alone, so the bloom intensity of 4 does not reach the store yet.
    EXPECT_TRUE(m_Updater._CompareColorSetting(opaque, m_Host.m_Appearance));
    m_Updater.UpdateParameters(m_Store, m_Support, true);
    EXPECT_TRUE(Get("ViewModes", "u_Color"));
    EXPECT_FALSE(Get("ToneMapper", "u_BloomIntensity"));

    // Has to be copied before the change, so that 4 stands against 8 in the comparison.
    KelRurInfiniteEnvironmentExtendedData previous = *m_Environment.GetData();
    m_Environment.m_Data->m_Effects.m_Bloom->m_Intensity = 8;
    m_Updater._CompareGlobalLighting(&previous, m_Environment.GetData(), {});
    m_Updater.UpdateParameters(m_Store, m_Support, true);
    EXPECT_EQ(Get("ToneMapper", "u_BloomIntensity"), 8.0f);
}

TEST_F(vNEPassSystemUpdaterTest, OcclusionValuesFitThePassesAsBuilt) {
    auto& data = m_Environment.m_Data->m_GlobalLighting.m_SSAO.emplace();
    data.m_Mode = 2;
    data.m_InterleaveSize = 4;
    data.m_RadiusPixelMin = 8;
    const KelRurInfiniteEnvironmentExtendedData previous = *m_Environment.GetData();
    // Only the radius differs from previous, yet the pixel minimum checked below is pushed along
    // with it.
    data.m_Radius = 1;
    m_Updater.SetGenerated();
    // Says that the dynamic passes were built with mode 0 instead of the 2 in the settings, so
    // their minimum stays 8. The static value is 8 divided by the interleave size 4, which gives
    // 2.
    m_Updater.SetSSAOMode(vNEPassSystemUpdater::eDynamic, 0);
    m_Updater._CompareGlobalLighting(&previous, m_Environment.GetData(), {});
    m_Updater.UpdateParameters(m_Store, m_Support, true);
    EXPECT_EQ(Get("SSAO_Static", "u_RadiusPixelMin"), 2.0f);
    EXPECT_EQ(Get("SSAO_Dynamic", "u_RadiusPixelMin"), 8.0f);
}

TEST_F(vNEPassSystemUpdaterTest, HistoryIsResetOnceAfterAChange) {
    vSkipped skipped;
    // A fresh updater has a reset due: pass 26 runs in the first frame, and from the second on its
    // bit is set.
    EXPECT_TRUE(m_Updater.UpdateAmbianceFlag(skipped));
    EXPECT_FALSE(skipped[Bit(26)]);
    EXPECT_FALSE(m_Updater.UpdateAmbianceFlag(skipped));
    EXPECT_TRUE(skipped[Bit(26)]);
    m_Updater.SetAmbianceChanged();
    // Uses up the change; without RestoreSaved the next call would return false and the reset
    // would be lost.
    m_Updater.UpdateAmbianceFlag(skipped);
    // That frame was not drawn.
    m_Updater.RestoreSaved();
    EXPECT_TRUE(m_Updater.UpdateAmbianceFlag(skipped));
    EXPECT_FALSE(skipped[Bit(26)]);
}

TEST_F(vNEPassSystemUpdaterTest, TexturesOutliveTheTextsThatNameThem) {
    const auto texture = MakeTexture();
    // Held twice from here on, directly and as a data source, so clearing the sources alone does
    // not free it.
    m_Updater.HoldTexture(texture);
    m_Updater.GetDataSources().SetTexture(1, texture);
    m_Updater.SaveDataSources();
    m_Updater.ClearDataSources();
    m_Updater.GetDataSources().SetInt(2, 5);
    EXPECT_GT(texture->GetReferenceCount(), 1);
    // Lets go of the held texture and of the saved sources. Only entry 2, set after the clearing,
    // arrives in the store.
    m_Updater.CopyDataSourcesTo(m_Store);
    EXPECT_EQ(texture->GetReferenceCount(), 1);
    uint32_t type;
    const void* value;
    vTextureResource* found;
    EXPECT_TRUE(m_Store.Find(2, type, value, found));
    EXPECT_FALSE(m_Store.Find(1, type, value, found));
}

TEST_F(vNEPassSystemUpdaterTest, FiltersTheWholeSkyAtOnceUnlessDeferred) {
    KelRurProceduralIBLData sky;
    sky.m_DiffuseSampleCount = 10000;
    sky.m_SpecularSampleCount = 1000;
    sky.m_SpecularMapSize = 256;
    m_Environment.m_Data->m_GlobalLighting.m_SkyLighting = sky;
    vSkipped skipped;
    // With false at the end the work is not spread over frames, so none of the passes is skipped.
    m_Updater.UpdateProceduralIBL(m_Store, skipped, 1, m_Support, false);
    EXPECT_TRUE(skipped.none());
    // The 10000 diffuse samples asked for are cut to 4096, and the range of Specular4 ends at 128
    // of the 1000 asked for.
    EXPECT_EQ(Get<int>("IBLProceduralDiffuse", "u_SampleEnd"), 4096);
    EXPECT_EQ(Get<int>("IBLProceduralSpecular4", "u_SampleEnd"), 128);

    // The same frame again, then a frame with nothing left to do.
    m_Updater.UpdateProceduralIBL(m_Store, skipped, 1, m_Support, false);
    EXPECT_TRUE(skipped.none());
    m_Updater.UpdateProceduralIBL(m_Store, skipped, 2, m_Support, false);
    // Three set bits moved up by 13: filters 14, 15 and 16 are skipped and no others.
    EXPECT_EQ(skipped, vSkipped(7).operator<<=(Bit(14)));
}

TEST_F(vNEPassSystemUpdaterTest, LooksForNoPictureOfASkyThatIsCaptured) {
    struct vTextures final : vNEEngineTextures {
        // Stays registered until the end of the test, so a lookup during the update lands in this
        // object.
        vTextures() { SetInstance(this); }
        ~vTextures() override { SetInstance(nullptr); }
        ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr&) override { return {}; }
        ONK::vSmartPtr<vTextureResource> CreateTexture(const char* name) override {
            // Fails the test and shows the name as soon as a texture is asked for by name.
            ADD_FAILURE() << '"' << name << '"';
            return {};
        }
    } textures;
    KelRurProceduralIBLData sky;
    sky.m_SourceKind = 2;
    m_Environment.m_Data->m_GlobalLighting.m_SkyLighting = sky;
    vSkipped skipped;
    m_Updater.UpdateProceduralIBL(m_Store, skipped, 1, m_Support, false);
    // The pass is still needed for such a sky, even though no picture is looked up.
    EXPECT_FALSE(skipped[Bit(14)]);
}

TEST_F(vNEPassSystemUpdaterTest, SpreadsADeferredSkyOverFramesAndStartsAgainForAnotherOne) {
    KelRurProceduralIBLData sky;
    sky.m_DiffuseSampleCount = 256;  // two steps
    sky.m_SpecularSampleCount = 12;  // three
    m_Environment.m_Data->m_GlobalLighting.m_SkyLighting = sky;
    vSkipped skipped;
    std::string log;
    uint32_t frame = 0;
    // One call is one deferred frame. It logs passes 14, 15 and 16 in this order, x for one that
    // runs and - for one that is skipped.
    const auto draw = [&] {
        m_Updater.UpdateProceduralIBL(m_Store, skipped, ++frame, m_Support, true);
        for (const size_t filter : {14, 15, 16}) {
            log += skipped[Bit(filter)] ? '-' : 'x';
        }
        log += ' ';
    };
    draw();
    draw();
    // The second frame was not drawn: its progress is taken back and its number used again, which
    // is why the log shows -xx twice.
    m_Updater.RestoreSaved();
    --frame;
    draw();
    draw();
    draw();
    // Pass 14 runs in the first frame only, 15 through its two steps and 16 through its three, and
    // then nothing is left.
    EXPECT_EQ(log, "xxx -xx -xx --x --- ");

    m_Updater.SetGenerated();
    // The plus turns each lambda into a plain function pointer, since the list needs one type for
    // both.
    for (const auto change :
         {+[](KelRurProceduralIBLData& data) { data.m_ImageName = "night"; },
          +[](KelRurProceduralIBLData& data) { data.m_SourceTexture = IRurTexturePtr(new RurTexture); }}) {
        const KelRurInfiniteEnvironmentExtendedData previous = *m_Environment.GetData();
        change(*m_Environment.m_Data->m_GlobalLighting.GetProceduralIBLData());
        m_Updater._CompareGlobalLighting(&previous, m_Environment.GetData(), {});
        // Another picture starts the filtering from the first step, but the passes stay as they
        // are.
        EXPECT_FALSE(m_Updater.NeedGenerate());
        log.clear();
        draw();
        EXPECT_EQ(log, "xxx ");
    }

    // The renderer keeps what it filtered from texts to texts, but not over texts without the maps.
    log.clear();
    // Round one starts over, since no maps were declared before it, and round two goes on with the
    // second step. Round three declares none but its frame still continues, as --x. Round four
    // follows texts without maps and therefore begins again.
    for (const bool isLit : {true, true, false, true}) {
        m_Updater.SaveDataSources();
        if (isLit) {
            m_Updater.DeclareProceduralIBL();  // for the static passes
            m_Updater.DeclareProceduralIBL();  // and the dynamic ones
        }
        m_Updater.CopyDataSourcesTo(m_Store);
        draw();
    }
    EXPECT_EQ(log, "xxx -xx --x xxx ");
}

TEST_F(vNEPassSystemUpdaterTest, HandsOnTheRayTracersPictureOfEachEye) {
    struct vTextures final : vNEEngineTextures {
        vTextures() { SetInstance(this); }
        ~vTextures() override { SetInstance(nullptr); }
        ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr&) override { return m_Picture; }
        ONK::vSmartPtr<vTextureResource> CreateTexture(const char*) override { return {}; }
        const ONK::vSmartPtr<vTextureResource> m_Picture = MakeTexture();
    } textures;

    m_Updater.UpdateRayTracing(m_Store, m_Support, nullptr, true);  // without a ray tracer

    KelRurSupportRayTracer rayTracer;
    rayTracer.m_Activated = true;
    // The first ID is the left eye and the second the right, and the refresh modes follow the same
    // order: a picture for 4, and a ratio of zero for 5, which has no result.
    rayTracer.m_IDsToRefresh = {4, 5};
    rayTracer.m_Results[4] = {IRurTexturePtr(new RurTexture), 0.75f};
    rayTracer.m_Properties.m_WeightedResults = 1;
    rayTracer.m_RefreshModes = {KelRurSupportRayTracer::ePushTexture, KelRurSupportRayTracer::ePushRatioZero};
    m_Host.m_RayTracer = &rayTracer;
    m_Support.m_Settings.m_StereoMode = 1;
    // With false at the end nothing is refreshed, and no ID is reported as done.
    m_Updater.UpdateRayTracing(m_Store, m_Support, nullptr, false);
    EXPECT_TRUE(rayTracer.m_RefreshedIDs.empty());
    m_Updater.UpdateRayTracing(m_Store, m_Support, nullptr, true);
    EXPECT_EQ(Get("RayTracer_Left", "u_Ratio"), 0.75f);
    // One reference is the member itself, the other belongs to the store.
    EXPECT_EQ(textures.m_Picture->GetReferenceCount(), 2);
    EXPECT_EQ(Get("RayTracer_Right", "u_Ratio"), 0.0f);
    // ID 5 is reported as well, although it had no picture to hand on.
    EXPECT_EQ(rayTracer.m_RefreshedIDs, (std::vector<int>{4, 5}));

    // New passes can go on with them.
    m_Updater.CopyDataSourcesTo(m_Store, true);
    EXPECT_EQ(Get("RayTracer_Left", "u_Ratio"), 0.75f);
    EXPECT_EQ(textures.m_Picture->GetReferenceCount(), 2);
    m_Updater.CopyDataSourcesTo(m_Store);
    EXPECT_EQ(Get("RayTracer_Left", "u_Ratio"), std::nullopt);
    EXPECT_EQ(textures.m_Picture->GetReferenceCount(), 1);
}
