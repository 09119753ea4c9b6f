/*
 * Checks ambient occlusion, shadows and sky lighting gathered in a hash grid: the sizes of its
 * buffers, the order of its passes and its debug views. Declare creates the resources and fills
 * the grid state of the frame, which the passes then read, so it has to run before them. The kinds
 * of result share one table, each in its own slot, and the number of slots drives the sizes of the
 * targets and change lists. Tests choose the effects through m_RTX and the lights through
 * m_Shadows.
 */
#include "techniques/vNEHashGridAO.h"

#include "TechniqueTestTools.h"
#include "techniques/vNEHashGridResources.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

class vNEHashGridAOTest : public vTechniqueTest {
protected:
    vNEHashGridAOTest() {
        m_Frame.m_Targets.m_Outputs[ELocation::eWorldPosition] = Acquire("Positions");
        m_Frame.m_Targets.m_Outputs[ELocation::eAdditionalData] = Acquire("Data");
        m_Frame.m_Shadows = &m_Shadows;
    }

    // Returns a reference to the state inside the frame, so a caller that keeps it sees the values
    // of the next Declare too.
    const vNEHashGridState& Declare() {
        vNEHashGridResources(m_Frame)._DeclareHRTAOResources(m_Support, false);
        EXPECT_TRUE(TakeReports().empty());
        return m_Frame.m_Targets.m_HashGrid;
    }
    PassText::Group Generate() {
        Declare();
        vNEHashGridAO(m_Frame)._GenerateHRTAO(m_Support, false);
        return TakeSound();
    }
    // Looks a buffer up by its full name and gives 0 when there is none, which no expected size
    // equals.
    uint32_t GetSize(const std::string& buffer) const {
        for (const vNEPassSystemBuffer& candidate : m_Frame.m_Resources.m_Buffers) {
            if (candidate.GetName() == buffer) {
                return candidate.GetDesc().m_Size;
            }
        }
        return 0;
    }
    // Without barriers and clears, repetitions counted.
    static std::string Summarize(const PassText::Group& passes) {
        std::string summary;
        std::string last;
        int count = 0;
        // Writes the run that has just ended. The zero count keeps it from adding an empty line
        // before the first pass or for an empty group.
        const auto finish = [&] {
            if (count != 0) {
                summary += last + (count > 1 ? " x" + std::to_string(count) : "") + "\n";
            }
        };
        for (const PassText::Pass& pass : passes.m_Passes) {
            if (!pass.m_Name.starts_with("PostEffect_") || pass.m_Members["Action"] == "MemoryBarrier") {
                continue;
            }
            if (pass.m_Name != last) {
                finish();
                count = 0;
                last = pass.m_Name;
            }
            ++count;
        }
        // The last run has no successor to end it, so it is written here.
        finish();
        return summary;
    }

    vNEShadows m_Shadows;
    vNEPassSystemFactory::RTXAlgoProperties& m_RTX = m_Frame.m_RTX;
};

}  // namespace

TEST_F(vNEHashGridAOTest, AddsNothingWhenOff) {
    EXPECT_EQ(Generate().List(), "");
    m_Support.m_Host.m_RTAO = RurRTAOInfo{.m_DisplayCells = 1};
    vNEHashGridAO(m_Frame)._GenerateHRTAODebugViews(m_Support);
    EXPECT_EQ(TakeSound().List(), "");
}

TEST_F(vNEHashGridAOTest, FitsItsTableToThePicture) {
    struct {
        std::array<float, 2> m_Size;
        uint32_t m_Level;
        uint32_t m_TableSize;
    } static constexpr s_Cases[] = {
        {{640, 480}, 0, 0x500000}, {{1920, 1080}, 0, 10368000}, {{3840, 2160}, 1, 0xFFFF00}};
    m_RTX.m_HashGridAO = true;
    for (const auto& test : s_Cases) {
        m_Settings.m_ViewportSize = test.m_Size;
        m_Frame.m_Quality.m_HashGridLevel = test.m_Level;
        const vNEHashGridState& grid = Declare();
        EXPECT_EQ(grid.m_HashTableSize, test.m_TableSize);
        // A key takes 12 bytes and a contribution 4. The name of the key buffer ends in its size
        // in bytes.
        EXPECT_EQ(grid.m_Keys, "hashMapBufferKey_" + std::to_string(12 * test.m_TableSize));
        EXPECT_EQ(GetSize(grid.m_Contributions), 4 * test.m_TableSize);
    }
}

TEST_F(vNEHashGridAOTest, HasASlotForEachKindOfResult) {
    m_RTX.m_HashGridShadows = true;
    const vNEHashGridState& grid = Declare();
    EXPECT_EQ(grid.m_SlotCount, 1u);  // no light, but the resources must be valid
    EXPECT_EQ(GetDesc(grid.m_Output[0]).m_Depth, 1u);
    // A new frame starts before the resources are declared a second time.
    m_Frame.m_Resources.m_Pool.NewFrame();

    m_RTX.m_HashGridAO = true;
    m_Shadows.m_SkippedPointLightCount = 6;
    m_Frame.m_State.m_Eye = vNEFrameState::eInnerRight;
    Declare();
    // Of the six lights only four get a shadow slot; occlusion adds the fifth.
    EXPECT_EQ(grid.m_ShadowSlotCount, 4u);
    EXPECT_EQ(grid.m_SlotCount, 5u);
    EXPECT_TRUE(grid.m_ResultsAsArrays);
    EXPECT_EQ(grid.m_Output[0], "HRTAOOutput_InnerRight");
    EXPECT_EQ(GetDesc(grid.m_Output[0]).m_Depth, 5u);
    EXPECT_EQ(GetDesc(grid.m_Output[0]).m_Format, vTextureFormat::R16F);
    // Each of the 1000 * 800 pixels has 16 bytes in each of 5 slots, and 4 more bytes at the end
    // hold the number of changes.
    EXPECT_EQ(GetSize(grid.m_ChangeLists[1]), 4 * 4 * 5 * 1000 * 800 + 4);
}

TEST_F(vNEHashGridAOTest, KeepsItsBuffersWithin32Bits) {
    m_RTX.m_HashGridShadows = m_RTX.m_HashGridAOWithIBL = m_RTX.m_SpecularShadows = true;
    m_Shadows.m_SkippedPointLightCount = 4;
    m_Settings.m_ViewportSize = {7680, 4320};
    const vNEHashGridState& grid = Declare();
    EXPECT_EQ(grid.m_ShadowSlotCount, 1u);
    // At 44 bytes for a slot, two slots take 2919628800 bytes here. Three would take 4379443200,
    // beyond the 4294967296 that 32 bits can address, so the four lights are cut to one slot. The
    // unsigned factor keeps the product from overflowing an int.
    EXPECT_EQ(GetSize(grid.m_ChangeLists[0]), 44u * 2 * 7680 * 4320 + 4);
    EXPECT_EQ(grid.m_ChangeCountOffset, 44u * 2 * 7680 * 4320);
    // No buffer can hold this one's changes at all.
    m_Settings.m_ViewportSize = {32768, 32768};
    // With 2^30 pixels even 4 bytes each would exceed the limit. Declare then switches the effect
    // off in the frame's own settings, and no passes follow.
    EXPECT_EQ(Generate().List(), "");
    EXPECT_FALSE(m_RTX.m_HashGridShadows);
}

TEST_F(vNEHashGridAOTest, GathersAndFiltersOcclusion) {
    m_RTX.m_HashGridAO = m_RTX.m_HashGridShadows = true;
    m_Shadows.m_SkippedPointLightCount = 2;
    m_Frame.m_Targets.m_AccelerationStructure = "AO_BVH";
    const PassText::Group passes = Generate();
    // Three rounds of commit, clean and propagate follow the rays, and one more commit comes
    // before the results are read. The 12 filter passes are 4 for each of the 3 slots.
    EXPECT_EQ(Summarize(passes),
              "PostEffect_HRTAO_CleanHash\nPostEffect_HRTAO_AllocateHashCell\nPostEffect_HRTAO_Raygen\n"
              "PostEffect_HRTAO_CommitChangeList\nPostEffect_HRTAO_CleanHash\n"
              "PostEffect_HRTAO_PropagateChangeList\n"
              "PostEffect_HRTAO_CommitChangeList\nPostEffect_HRTAO_CleanHash\n"
              "PostEffect_HRTAO_PropagateChangeList\n"
              "PostEffect_HRTAO_CommitChangeList\nPostEffect_HRTAO_CleanHash\n"
              "PostEffect_HRTAO_PropagateChangeList\n"
              "PostEffect_HRTAO_CommitChangeList\nPostEffect_HRTAO_Finalize\n"
              "PostEffect_HRTAO_Filter x12\n");
    const PassText::Pass& rays = passes["PostEffect_HRTAO_Raygen"];
    EXPECT_EQ(rays.m_Members["AS"] + rays.m_Members["InstanceTechnique"], "AO_BVHR");
    // The shader receives the highest index of the table, not its number of entries.
    EXPECT_EQ(rays.m_Parameters["hashTableSize"], std::to_string(0x500000 - 1));
    EXPECT_EQ(rays.m_Parameters["gBufferAdditionalData"], "Data");
    // The texts are joined: 3 slots in all, 2 of them for shadows.
    EXPECT_EQ(rays.m_Options["HASH_SLOT_COUNT"] + rays.m_Options["SO_HRTAO_SHADOWS_COUNT"], "32");
    EXPECT_EQ(rays.m_Options["ENABLE_CUTPOINT_PARAMS"], "");
    // 1000 * 800 pixels in groups of 256 make 3125.
    EXPECT_EQ(passes["PostEffect_HRTAO_CommitChangeList"].m_Members["GroupSize"], "3125 1 1");
    EXPECT_EQ(passes["PostEffect_HRTAO_Finalize"].m_Members["RenderTargets"],
              "HRTAOOutput HRTAOOutput HRTAOOutput");
    const PassText::Pass& last = passes.m_Passes.back();
    EXPECT_EQ(last.m_Options["HASH_SLOT_ID"], "2");
    // The filter alternates between two textures. After an even number of passes the result is
    // back in HRTAOOutput.
    EXPECT_EQ(last.m_Parameters["resultAO"] + last.m_Members["RenderTargets"], "HRTAOOutput1HRTAOOutput");
}

TEST_F(vNEHashGridAOTest, SharesNoSizeWithTheInnerDisplays) {
    m_RTX.m_HashGridAO = true;
    for (const bool isInner : {false, true}) {
        m_Frame.m_State.m_SwapchainID = isInner;
        Declare();
        vNEHashGridAO(m_Frame)._GenerateHRTAO(m_Support, true);
        const std::string texts = TakeLiveTexts();
        EXPECT_NE(texts.find("HQAO_Dynamic_aoRadius"), std::string::npos);
        // The outer display publishes its resolution and the inner one must not, while both
        // publish the radius.
        EXPECT_EQ(texts.find("HQAO_Dynamic_resX") == std::string::npos, isInner);
    }
}

TEST_F(vNEHashGridAOTest, LightsWithTheSkyAndItsReflections) {
    m_RTX.m_HashGridAOWithIBL = m_RTX.m_SpecularShadows = true;
    KelRurIBLData sky;
    sky.m_SpecularFileName = "sky.dds";
    m_Support.UseEnvironment().m_GlobalLighting.m_SkyLighting = sky;
    const PassText::Group passes = Generate();
    // The sky is turned into sampling tables first, since the rays choose their directions from
    // them.
    EXPECT_TRUE(Summarize(passes).starts_with(
        "PostEffect_LatLongPreProcess\nPostEffect_HRTAO_SkydomeCutpointImportance\n"
        "PostEffect_HRTAO_SkydomeCutpointCDF\nPostEffect_HRTAO_SkydomeCutpointFinalize\n"
        "PostEffect_HRTAO_CleanHash\n"));
    EXPECT_EQ(passes["PostEffect_LatLongPreProcess"].m_Parameters["s_EnvMap"], "hdrMapOrig");
    EXPECT_EQ(passes["PostEffect_LatLongPreProcess"].m_Options["SO_CUBE_MAP"], "1");
    EXPECT_EQ(passes["PostEffect_HRTAO_SkydomeCutpointImportance"].m_Members["GroupSize"], "8192 1 1");
    EXPECT_EQ(passes["PostEffect_HRTAO_SkydomeCutpointCDF"].m_Members["GroupSize"], "256 1 1");
    EXPECT_EQ(passes["PostEffect_HRTAO_Finalize"].m_Members["RenderTargets"],
              "HRTAOResultDiffuse HRTAOResultGlossy");
    const PassText::Pass& filter = passes["PostEffect_HRTAO_FilterGlossy"];
    EXPECT_EQ(filter.m_Members["GroupSize"], "63 50 1");
    EXPECT_EQ(filter.m_Parameters["outputImageGlossy"], "HRTAOGlossyOutput1");

    // Without the filter the scene reads the results as they are.
    m_Support.m_Host.m_RTAO = RurRTAOInfo{.m_Filter = 0};
    EXPECT_EQ(Summarize(Generate()).find("Filter"), std::string::npos);
    // The output name now points at the unfiltered texture, so readers need not know whether the
    // filter ran.
    EXPECT_EQ(m_Frame.m_Targets.m_HashGrid.m_GlossyOutput[0], "HRTAOResultGlossy");
}

TEST_F(vNEHashGridAOTest, ShowsItsGrid) {
    m_RTX.m_HashGridAO = true;
    m_Support.m_Host.m_RTAO = RurRTAOInfo{.m_DisplayCells = 2, .m_Flags = RurRTAOInfo::eHashMapView};
    // The group returned here is dropped, which leaves only the debug passes for TakeSound below.
    Generate();
    vNEHashGridAO(m_Frame)._GenerateHRTAODebugViews(m_Support);
    const PassText::Group passes = TakeSound();
    EXPECT_EQ(Summarize(passes),
              "PostEffect_HRTAO_Filter\nPostEffect_HRTAO_HashmapVisualize x3\nPostEffect_DrawMap\n");
    EXPECT_EQ(passes["PostEffect_HRTAO_Filter"].m_Parameters["displayCells"], "2");
    std::string viewports;
    for (const PassText::Pass& pass : passes.m_Passes) {
        if (pass.m_Name == "PostEffect_HRTAO_HashmapVisualize") {
            viewports += pass.m_Members["Viewport"] + "\n";
        }
    }
    // The views are a strip over the full width and a quarter of the height, then two tiles an
    // eighth of the width at the right edge: 1000 - 125 = 875.
    EXPECT_EQ(viewports, "0 0 1000 200 0 1\n875 200 125 200 0 1\n875 400 125 200 0 1\n");
}
