/*
 * Checks the text a JSON writer lays out, its escaping, its number format and the data sources it
 * declares on the way. Each Begin call returns a guard that closes its bracket at the end of its
 * scope, so the blocks in the tests mirror the nesting, and GetText is read after the root has
 * closed. Given a store, the writer puts the value of a named parameter there and writes just the
 * name, whose hash finds the value again.
 */
#include "model/vNEPassSystemJSONWriter.h"

#include <Kiln/vTextureResource.h>
#include <OndixKernel/vJSON.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdio>
#include <limits>
#include <random>

#include "model/vNEEngineTextures.h"
#include "model/vNEPassSystemDataSources.h"

namespace {

std::string Printed(float value) {
    std::string text;
    vNEPassSystemJSONWriter::AppendFloat(text, value);
    return text;
}

// One texture under every name but "none".
class vTestTextures : public vNEEngineTextures {
public:
    // Registers itself as the instance the writer asks for textures; the destructor takes that
    // back, so a later test does not meet a dead object.
    vTestTextures() { SetInstance(this); }
    ~vTestTextures() override { SetInstance(nullptr); }
    ONK::vSmartPtr<vTextureResource> GetResource(const IRurTexturePtr&) override { return m_Texture; }
    ONK::vSmartPtr<vTextureResource> CreateTexture(const char* name) override {
        return std::string_view(name) == "none" ? ONK::vSmartPtr<vTextureResource>() : m_Texture;
    }

    const ONK::vSmartPtr<vTextureResource> m_Texture = vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::Type(5), vTexture::UsageDefault, 1, 1, 1, 1, false});
};

}  // namespace

TEST(vNEPassSystemJSONWriter, LaysOutEveryKindOfMember) {
    const std::array<float, 16> matrix{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0.5f, 0, 0, 1};
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        {
            const auto group = writer.BeginArray("Default");
            {
                const auto pass = writer.BeginObject();
                writer.AddString("Name", "A");
                // 0x80000000 is one more than an int can hold and wraps to -2147483648.
                writer.AddInt("Slot", static_cast<int>(0x80000000u));
                // An empty array leaves no member at all here, while the OrEmpty variant writes
                // []. The null matrix below is left out in the same way.
                writer.AddStringArray("Nothing", {});
                writer.AddStringArrayOrEmpty("RenderTargets", {});
                writer.AddIntArray("Slices", {0, -1});
                // The four floats go straight into the outer array, without brackets of their own.
                writer.AddFloat4Array("Coordinates",
                                      std::vector<std::array<float, 4>>{{0.0f, 0.5f, 1.0f, 1e-7f}});
                writer.AddMatrix("None", nullptr);
                writer.AddMatrix("Matrix", matrix.data());
                {
                    const auto states = writer.BeginObject("PassStates");
                    writer.AddBool("On", false);
                }
                const auto options = writer.BeginArray("Options");
                for (const char* name : {"x", "y"}) {
                    const auto option = writer.BeginInlineObject();
                    writer.AddString("Name", name);
                    writer.AddFloat("Value", 2.0f);
                }
                // Declared after options in the same block and therefore destroyed before it: this
                // object closes first, then the array, then the pass.
                const auto broken = writer.BeginInlineObject();
                writer.AddBool("Value", true);  // breaks the line even here
                writer.AddInt("After", 1);
            }
            const auto empty = writer.BeginObject();
        }
        const auto slots = writer.BeginArray("PassSlots");
    }
    EXPECT_EQ(writer.GetText(), R"({
 "Default": 
 [
  {
   "Name": "A",
   "Slot": -2147483648,
   "RenderTargets": [],
   "Slices": [0, -1],
   "Coordinates": [0, 0.5, 1, 1e-07],
   "Matrix": 
   [
    1, 0, 0, 0, 
    0, 1, 0, 0, 
    0, 0, 1, 0, 
    0.5, 0, 0, 1
   ],
   "PassStates": 
   {
    "On": false
   },
   "Options": 
   [
    {"Name": "x","Value": 2},
    {"Name": "y","Value": 2},
    {"Value": true,
    "After": 1}
   ]
  },
  {
  }
 ],
 "PassSlots": 
 [
 ]
})");
}

TEST(vNEPassSystemJSONWriter, NoTextOfTheHostBreaksOut) {
    // Holds a quote that would end the string and begin an "Action" member, a line break, a
    // control character, and a final backslash that would swallow the closing quote.
    const std::string hostile = "a\",\"Action\": \"Clear\n\x01\\";
    vNEPassSystemJSONWriter writer;
    {
        const auto root = writer.BeginObject();
        writer.AddString("Text", hostile);
        writer.AddString(hostile, "key");
        // A pair of backslashes is kept as it is and a single one is doubled, so both come out as
        // a pair. AddPath does the same to the forward slash.
        writer.AddString("Doubled", R"(a\\b\c)");
        writer.AddPath("Path", R"(a/b\c)");
        // Escaping doubles 100 strings of 5000 quotes to a million characters, so long texts are
        // covered as well.
        writer.AddStringArray("Long", std::vector<std::string>(100, std::string(5000, '"')));
    }
    EXPECT_NE(writer.GetText().find(R"("Doubled": "a\\b\\c")"), std::string::npos);
    EXPECT_NE(writer.GetText().find(R"("Path": "a\\b\\c")"), std::string::npos);
    ONK::vJSONParser parser;
    // The text has to survive a parser: hostile must come back unchanged as a value and as a key,
    // and a count of exactly five members shows that none was smuggled in.
    ASSERT_TRUE(parser.ReadBuffer(writer.GetText()));
    ASSERT_EQ(parser.GetCount(0), 5u);
    std::string text;
    EXPECT_TRUE(parser.Read(parser.Find(0, "Text"), text));
    EXPECT_EQ(text, hostile);
    EXPECT_EQ(parser.GetKey(parser.GetChild(0, 1)), hostile);
    EXPECT_TRUE(parser.Read(parser.GetChild(parser.Find(0, "Long"), 99), text));
    EXPECT_EQ(text, std::string(5000, '"'));
}

TEST(vNEPassSystemJSONWriter, PrintsNumbersAsPrintfDoes) {
    // Many of these lie where %g changes its form: near 1e-4 and 1e6, where it goes over to an
    // exponent, and on halves after the sixth digit, where 123456.5 gives 123456 but 123457.5
    // gives 123458.
    std::vector<float> values{0.0f,        -0.0f,           1.0f,        -1.5f,     0.1f, 1e-4f,
                              9.99995e-5f, 0.000123456789f, 999999.0f,   999999.5f, 1e6f, 123456.5f,
                              123457.5f,   0.99999995f,     16777216.0f, 3.4e38f};
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        // Random bits can also be NaN or infinity, which the comparison below passes over.
        values.push_back(std::bit_cast<float>(static_cast<uint32_t>(random())));
        // At most seven digits over a power of two up to 2^29: both fit a float exactly, so the
        // quotient is exact and can fall right on a rounding tie.
        values.push_back(static_cast<float>(random() % 10000000) / static_cast<float>(1u << random() % 30));
    }
    for (const float value : values) {
        char expected[32];
        std::snprintf(expected, sizeof expected, "%g", value);
        if (std::isfinite(value)) {
            ASSERT_EQ(Printed(value), expected);
        }
    }
    // JSON has no notation for NaN or infinity, so NaN becomes 0 and minus infinity the lowest
    // finite float.
    EXPECT_EQ(Printed(std::numeric_limits<float>::quiet_NaN()), "0");
    EXPECT_EQ(Printed(-std::numeric_limits<float>::infinity()), "-3.40282e+38");
}

TEST(vNEPassSystemJSONWriter, DeclaresParametersAsDataSources) {
    // Has to live through the calls below, because the writer finds it through the instance and
    // not through a parameter.
    const vTestTextures textures;
    vNEPassSystemDataSources store;
    vNEPassSystemJSONWriter writer(&store);
    // Without a name the writer counts up, DataSource0 and then DataSource1; a name of the
    // caller's own comes back as it is.
    const std::string first = writer.MakeDataSourceName(""), second = writer.MakeDataSourceName("");
    EXPECT_EQ(writer.MakeDataSourceName("Mine"), "Mine");
    {
        const auto root = writer.BeginInlineObject();
        // Without a data source name the value itself goes into the text.
        writer.AddFloatValue(0.5f, nullptr, "u_Fixed");
        writer.AddFloat3Value({1, 2, 3}, first.c_str(), "u_Color");
        writer.AddNamedTextureValue("some.dds", second.c_str(), "u_Map");
        // No texture comes back for "none": the name is written all the same, but the store gets
        // no entry. The null texture below is not even written.
        writer.AddNamedTextureValue("none", second.c_str(), "u_None");
        writer.AddTextureValue({}, second.c_str(), "u_Null");
    }
    EXPECT_EQ(writer.GetText(),
              R"({"Value": 0.5,"DataSource": "DataSource0_u_Color","DataSource": "DataSource1_u_Map",)"
              R"("DataSource": "DataSource1_u_None"})");

    uint32_t type = 0;
    const void* value = nullptr;
    vTextureResource* texture = nullptr;
    ASSERT_TRUE(store.Find(vNEPassSystemDataSources::Hash("DataSource0_u_Color"), type, value, texture));
    EXPECT_EQ(type, vNEPassSystemDataSources::eFloat3);
    EXPECT_EQ(static_cast<const float*>(value)[2], 3.0f);
    // Set and parameter given apart reach the entry that the text calls DataSource1_u_Map.
    ASSERT_TRUE(store.Find(vNEPassSystemDataSources::Hash("DataSource1", "u_Map"), type, value, texture));
    EXPECT_EQ(texture, textures.m_Texture.Get());
    EXPECT_FALSE(store.Find(vNEPassSystemDataSources::Hash("DataSource1", "u_None"), type, value, texture));
}
