/*
 * Reads pass and resource descriptions from JSON text and checks that good text is given back
 * faithfully, that broken text is refused without touching the description already held, and that
 * damaged text is either refused or yields a frame that runs. The two constants serve as the good
 * state for the first two tests and as raw material for the damage in the third. Passes and
 * resources are read by separate calls into one description, from which a runtime is then created.
 */
#include <OndixKernel/vHash.h>

#include <cstring>
#include <random>

#include "FrameTest.h"

namespace {

using vPassSystemDescTest = FrameTest;

// Holds oddities that the reader has to accept: the group "Static" twice, "CameraIndex" twice in
// one pass, a member set to null, escaped quotes and backslashes, and -1 for an unsigned word.
constexpr char kPasses[] = R"({
"Static": [
 {"PassStates": {"Effect": "e", "Technique": "t", "Pass": "p"}, "Action": "RenderFullscreen", "MaterialName": "Blur",
  "MaterialParameters": [{"Name": "u", "Type": "Float2", "Value": [1, 2e-1]}, {"Name": "v", "Type": "Texture",
   "DataSource": "Set_v"}], "Inputs": ["Color"], "ShaderOptions": [{"Name": "Use", "Value": 1}],
  "SkipFlag": 3, "CameraIndex": 0, "Viewport": [0, 0, 4, 4, 0, 1], "Name": "quote \" slash \\", "GPUMask": -1,
  "ColorMode": "Linear", "DepthStencilTargetSlice": -1, "RenderTargets": ["BackBuffer"], "RenderTargetSlices": [0]},
 {"Action": "RenderSceneGraph", "Sort": "StateSort", "ResourcesBinding": [{"Name": "a\\b", "Type": "Image",
   "Slot": -2147483647}], "Filters": ["Opaque"], "RequiredFilters": ["Edge"], "LineWidth": 2, "Added": null}],
"Static": [{"Action": "MemoryBarrier", "Barrier": ["Uniform", "Query"]}],
"Dynamic": [{"Action": "SensorRootViewDeclaration", "CameraIndex": 2, "ViewIndex": 0, "CameraIndex": 2}]})";

constexpr char kResources[] = R"({"Resources": [
 {"Name": "Color", "Type": "RenderTarget", "Format": "RGBA8", "SizeReference": "Map/Base", "SizeMode": "ScaleParent",
  "Width": 0.5, "Height": 1, "Depth": 1, "SampleCount": 4, "Access": "READ_WRITE"},
 {"Name": "Map\\Base", "Type": "RenderTarget", "Format": "D24_S8", "DepthStencilTextureMode": "Stencil"},
 {"Name": "File", "Type": "Texture", "File": "a\\b.dds", "GenerateMips": false, "Context": "Global"},
 {"Name": "List", "Type": "TextureBuffer", "Size": -1, "Format": "", "Context": "Global"},
 {"Name": "DLSS", "Type": "DLSS", "InputWidth": 4, "HDRMode": true, "PerfoMode": 1}],
 "PassSlots": [{"Name": "Slot", "Slot": 5}]})";

TEST_F(vPassSystemDescTest, GivesWhatTheTextsSay) {
    Update(kPasses, kResources);
    const auto find = [this](const char* name) {
        return m_Desc.FindPass(ONK::MurmurHash3_x86_32(name, std::strlen(name), 0), name);
    };
    EXPECT_EQ(m_Desc.GetGroupCount(), 3u);
    // Of two groups with the same name the first is found, yet both count, so "Dynamic" has index
    // 2.
    EXPECT_EQ(find("Static"), 0);
    EXPECT_EQ(find("Dynamic"), 2);
    EXPECT_EQ(find("Sprite"), -1);
    EXPECT_EQ(m_Desc.GetGroup(3), nullptr);

    const vPassDesc& pass = m_Desc.GetGroup(0)->GetPasses()[0];
    EXPECT_EQ(pass.GetName(), "quote \" slash \\");
    EXPECT_EQ(pass.GetWord(vPassKey::GPUMask), 0xFFFFFFFFu);
    EXPECT_EQ(pass.GetText(vPassKey::RenderTargets, 0), "BackBuffer");

    // The resource is declared with a backslash in its name and looked up with a slash; both lead
    // to the same entry.
    EXPECT_EQ(m_Desc.GetResource("Map/Base"), &m_Desc.GetResources()[1]);
    EXPECT_EQ(m_Desc.GetResource("List")->m_Size, 0xFFFFFFFFu);
    EXPECT_EQ(m_Desc.GetPassSlot("Slot"), 5u);
    // The bit is a mask while names are found by index: "Edge" has index 1 and so the bit 1 << 1 =
    // 2, whereas index 2 is "Skin".
    EXPECT_EQ(m_Desc.GetFilterBit("Edge"), 2u);
    EXPECT_STREQ(m_Runtime->GetFilterName(2), "Skin");
    EXPECT_EQ(m_Runtime->GetFilterName(3), nullptr);
}

TEST_F(vPassSystemDescTest, RefusesBrokenTextsWithOneLineAndKeepsTheFormer) {
    Update(kPasses, kResources);
    const auto group = m_Desc.GetGroup(0);
    // Wraps a few members in an otherwise valid pass, so that a refusal is due to those members.
    const auto pass = [](const char* members) {
        return std::string(R"({"G": [{"Action": "Clear", )") + members + "}]}";
    };
    const auto resource = [](const char* members) {
        return std::string(R"({"Resources": [{"Name": "A", "Type": "RenderTarget", )") + members + "}]}";
    };

    const std::string passes[] = {
        "",
        "[]",
        "{",
        R"({"G": {}})",
        R"({"G": [1]})",
        R"({"G": [{"Name": "x"}]})",
        pass(R"("SkipFlag": 65)"),
        pass(R"("SkipFlag": -1)"),
        pass(R"("Name": 1)"),
        pass(R"("ClearColor": [1, 1, 1])"),
        pass(R"("ClearColor": [1, 1, 1, "1"])"),
        pass(R"("Slice": 1.5)"),
        pass(R"("Slice": 1e10)"),
        pass(R"("RenderTargets": "A")"),
        pass(R"("Sort": "Random")"),
        pass(R"("Barrier": ["Wall"])"),
        pass(R"("MaterialParameters": [{"Name": "a", "Type": "Float3", "Value": [1]}])"),
        pass(R"("DepthTargets": ["a", "b"])"),
        pass(R"("ShaderOptions": {})")};
    for (const std::string& text : passes) {
        // Refusal alone is not enough: it must add exactly one line to the log, neither none nor a
        // cascade.
        const size_t logs = CountLogs();
        EXPECT_FALSE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, text.c_str())) << text;
        EXPECT_EQ(CountLogs(), logs + 1) << text;
    }
    EXPECT_FALSE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, nullptr));
    // Still the same group as before the failed reads, so no refused text has replaced it.
    EXPECT_EQ(m_Desc.GetGroup(0), group);

    // The last three texts refer back to themselves, directly or in a circle: A takes its size
    // from B, B is a view of C, and C takes its size from A. Such a chain has no end from which to
    // start.
    const std::string resources[] = {
        "",
        R"({"Resources": 1})",
        R"({"Resources": [{"Name": "A"}]})",
        R"({"PassSlots": [{"Name": "A"}]})",
        resource(R"("Width": -1)"),
        resource(R"("Width": 1e30)"),
        resource(R"("Depth": 100000)"),
        resource(R"("Format": "RGBA9")"),
        resource(R"("Target": "Texture4D")"),
        resource(R"("SampleCount": 4096)"),
        resource(R"("SizeReference": "A")"),
        resource(R"("ViewOf": "A")"),
        R"({"Resources": [{"Name": "A", "Type": "RenderTarget", "SizeReference": "B"},
                          {"Name": "B", "Type": "RenderTarget", "ViewOf": "C"},
                          {"Name": "C", "Type": "RenderTarget", "SizeReference": "A"}]})"};
    for (const std::string& text : resources) {
        EXPECT_FALSE(vPassSystemDesc::ReadResourceSetFromBuffer(m_Desc, text.c_str())) << text;
    }
    EXPECT_EQ(m_Desc.GetResources().size(), 5u);
    // The first name is valid and the second is a number; the whole list is refused, and the three
    // names held before remain.
    EXPECT_FALSE(vPassSystemDesc::ReadFiltersFromBuffer(m_Desc, R"({"Filters": ["a", 2]})"));
    EXPECT_EQ(m_Desc.GetFilterNames().size(), 3u);
}

// Whatever a text says, it is refused or its frame runs.
TEST_F(vPassSystemDescTest, SurvivesDamagedTexts) {
    const std::string texts[] = {kPasses, kResources};
    std::mt19937 random(7);
    int accepted = 0;
    for (int i = 0; i < 4000; ++i) {
        std::string damaged[] = {texts[0], texts[1]};
        Damage(damaged[i % 2], random);
        vPassSystemDesc desc;
        // The second text is read only if the first was accepted, and a runtime is made only from
        // a description that passed both.
        const bool isRead = vPassSystemDesc::ReadLayersConfigFromBuffer(desc, damaged[0].c_str()) &&
                            vPassSystemDesc::ReadResourceSetFromBuffer(desc, damaged[1].c_str());
        if (isRead) {
            ++accepted;
            m_Runtime = vPassSystemRuntime::CreateInstance(desc, m_RenderBuffer);
            Run();
        }
        KelReports::Clear();
    }
    EXPECT_GT(accepted, 100);

    // A hundred thousand nested arrays: a reader that calls itself for each level without a limit
    // could exhaust the stack.
    const std::string deep = R"({"G": )" + std::string(100000, '[') + std::string(100000, ']') + "}";
    EXPECT_FALSE(vPassSystemDesc::ReadLayersConfigFromBuffer(m_Desc, deep.c_str()));
}

}  // namespace
