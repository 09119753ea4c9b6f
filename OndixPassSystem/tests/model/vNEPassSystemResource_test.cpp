/*
 * Checks the keys and JSON entries of texture files, buffers, acceleration structures and DLSS,
 * the names a registry gives them, and the entry of a resource slot. The registry goes by the
 * description to decide whether a wanted name can be given as it is or needs a number. MakeUnique
 * therefore comes before the name is read or printed.
 */
#include "model/vNEPassSystemResource.h"

#include <gtest/gtest.h>

#include "PassSystemTestTools.h"
#include "model/vNEPassSystemNameRegistry.h"
#include "model/vNEPassSystemResourceSlot.h"

namespace {

// Names the resource and checks its key and its text.
void Expect(auto resource, const char* key, const char* text) {
    // Works on a copy taken by value, because MakeUnique writes the final name into the resource.
    vNEPassSystemNameRegistry::MakeUnique(resource);
    EXPECT_EQ(resource.BuildKey(), key);
    EXPECT_EQ(Print(resource), text);
}

}  // namespace

TEST(vNEPassSystemResource, EveryKindHasItsKeyAndText) {
    // The key keeps the path as written, while the text turns both kinds of slash into an escaped
    // backslash.
    Expect(vNEPassSystemTextureFile("File", {"a/b\\c.png", true}), "T:a/b\\c.png:M", R"({
 "Name": "File",
 "Type": "Texture",
 "File": "a\\b\\c.png",
 "GenerateMips": true,
 "Context": "Global"
})");
    Expect(vNEPassSystemBuffer("Buffer", {2, "R32F", 64, vNEPassSystemContext::Global, false}),
           "B:R32F:S64:C1", R"({
 "Name": "Buffer",
 "Type": "TextureBuffer",
 "Size": 64,
 "Format": "R32F",
 "Context": "Global"
})");
    vNEPassSystemBufferDesc unordered;
    // One past the largest int: the key shows it unsigned, the text as the negative number with
    // the same bits.
    unordered.m_Size = 0x80000000u;
    unordered.m_Unordered = true;
    Expect(vNEPassSystemBuffer("Unordered", unordered), "B::S2147483648", R"({
 "Name": "Unordered",
 "Type": "UnorderedBuffer",
 "FixedSize": -2147483648,
 "Context": "PassSystemRuntimePersistent"
})");
    Expect(vNEPassSystemUnorderedBuffer("SSBO", {16}), "UOB::S16", R"({
 "Name": "SSBO",
 "Type": "UnorderedBuffer",
 "FixedSize": 16
})");
    Expect(vNEPassSystemAccelerationStructure("Scene"), "", R"({
 "Name": "Scene",
 "Type": "AS"
})");
    // The sixth value is the sharpness and the seventh HDR, while key and text put HDR first.
    Expect(vNEPassSystemDLSS("DLSS", {1, 2, 3, 4, 5, false, true}), ":IW1:IH2:OW3:OH4:H1:S0:P5", R"({
 "Name": "DLSS",
 "Type": "DLSS",
 "InputWidth": 1,
 "InputHeight": 2,
 "OutputWidth": 3,
 "OutputHeight": 4,
 "HDRMode": true,
 "ExtraSharpness": false,
 "PerfoMode": 5
})");
}

TEST(vNEPassSystemNameRegistry, OneNamePerDescription) {
    const auto getName = [](auto resource) {
        vNEPassSystemNameRegistry::MakeUnique(resource);
        return resource.GetName();
    };
    // The registry outlives the resources, so the second round gets the same names. The file has
    // taken A, hence A.1 for size 16 and A.2 for 32; B is free for 32 although A.2 describes the
    // same.
    for (int i = 0; i < 2; ++i) {  // the same again
        EXPECT_EQ(getName(vNEPassSystemTextureFile("A", {"file", false})), "A");
        EXPECT_EQ(getName(vNEPassSystemUnorderedBuffer("A", {16})), "A.1");
        EXPECT_EQ(getName(vNEPassSystemUnorderedBuffer("A", {32})), "A.2");
        EXPECT_EQ(getName(vNEPassSystemUnorderedBuffer("B", {32})), "B");
    }
    vNEPassSystemUnorderedBuffer buffer("", {16});
    // With A as its base the buffer gets the number already known for size 16, A.1. It answers to
    // both names but not to A.2.
    vNEPassSystemNameRegistry::MakeUnique(buffer, "A");
    EXPECT_EQ(buffer.GetBaseName(), "A");
    EXPECT_TRUE(buffer.MatchesName("A") && buffer.MatchesName("A.1") && !buffer.MatchesName("A.2"));
}

TEST(vNEPassSystemResourceSlot, PrintsOneLineWithOneKindOfSeparator) {
    using EType = vNEPassSystemResourceSlot::EType;
    const auto print = [](const vNEPassSystemResourceSlot& slot) {
        vNEPassSystemJSONWriter writer;
        {
            const auto root = writer.BeginInlineObject();
            slot.Serialize(writer);
        }
        // Copied, because the writer ends here; the inner block has closed the brace by then.
        return std::string(writer.GetText());
    };
    const vNEPassSystemResourceSlot slot("a/b\\c", EType::Image, 3);
    EXPECT_EQ(print(slot), R"({"Name": "a\\b\\c","Type": "Image","Slot": 3})");
    // A type value without a text leaves its member out, whereas slot -1 is written.
    EXPECT_EQ(print({"x", EType{7}, -1}), R"({"Name": "x","Slot": -1})");

    std::vector<std::string> names;
    // Names are collected with their separators as given, and an empty one is passed over.
    slot.AppendName(names);
    vNEPassSystemResourceSlot("", EType::Texture, 0).AppendName(names);
    EXPECT_EQ(names, std::vector<std::string>{"a/b\\c"});
}
