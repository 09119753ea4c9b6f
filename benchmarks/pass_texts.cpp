// Printing and reading the "Pass" text of a large frame, 500 passes and about 200 KB, beside RapidJSON on the
// same content. RapidJSON is installed for this comparison only; without it our own half runs alone.
#include <OndixKernel/vJSON.h>
#include <benchmark/benchmark.h>

#include <array>
#include <string>
#include <vector>

#include "model/vNEPassSystemJSONWriter.h"

#if __has_include(<rapidjson/document.h>)
// Switches on the RapidJSON half at the end of the file.
#define HAS_RAPIDJSON 1
#ifndef __clang__
// Its growing buffer looks wrong to gcc when inlined.
#pragma GCC diagnostic ignored "-Wuse-after-free"
#endif
#include <rapidjson/document.h>
#include <rapidjson/prettywriter.h>
#include <rapidjson/stringbuffer.h>
#endif

namespace {

// What a pass of a post-effect chain holds.
struct vPass {
    std::string m_Name, m_Material;
    // m_ParameterNames[i] names m_Parameters[i]. Both printers loop over the parameters, so there
    // must be at least as many names.
    std::vector<std::string> m_Inputs, m_ParameterNames;
    std::vector<std::array<float, 4>> m_Parameters;
    int m_Camera;
};

// Pass 8, for example, is "PostEffect pass 8" with the material "PostEffect_Blur8" and camera 8 %
// 7 = 1.
std::vector<vPass> MakeFrame() {
    std::vector<vPass> passes(500);
    for (size_t i = 0; i < passes.size(); ++i) {
        const std::string number = std::to_string(i);
        const float value = static_cast<float>(i);
        vPass& pass = passes[i];
        pass.m_Name = "PostEffect pass " + number;
        pass.m_Material = "PostEffect_Blur" + number;
        pass.m_Inputs = {"SceneColor_Left", "Tmp_ZTexture_" + number};
        pass.m_ParameterNames = {"u_Scale", "u_Offset"};
        // Short numbers stand beside ones that need many digits, such as 3 / 7, and small ones up
        // to 0.00499, since the cost of a float depends on its digits.
        pass.m_Parameters = {{1.0f, 0.5f, value / 7.0f, 0.0f}, {value, 0.1f, 1e-5f * value, 1.0f}};
        pass.m_Camera = static_cast<int>(i % 7);
    }
    return passes;
}

// Built once before main, so no benchmark measures it, and both printers read the same content.
const std::vector<vPass> s_Frame = MakeFrame();

// Each Begin call returns an object that ends its JSON element when it is destroyed. They need
// names: an unnamed one would end its element at once. Being locals, they close from the inside
// out, and the text is complete when Print returns.
void Print(vNEPassSystemJSONWriter& writer) {
    const auto root = writer.BeginObject();
    const auto group = writer.BeginArray("Default");
    for (const vPass& pass : s_Frame) {
        const auto object = writer.BeginObject();
        writer.AddString("Action", "RenderFullscreen");
        writer.AddString("MaterialName", pass.m_Material);
        {
            // The block round this array ends it before "Inputs" is written. Otherwise "Inputs"
            // would land inside the array.
            const auto parameters = writer.BeginArray("MaterialParameters");
            for (size_t i = 0; i < pass.m_Parameters.size(); ++i) {
                // Ends with each turn of the loop, so every parameter is an object of its own.
                const auto parameter = writer.BeginInlineObject();
                writer.AddString("Name", pass.m_ParameterNames[i]);
                writer.AddString("Type", "Float4");
                writer.AddFloatArray("Value", pass.m_Parameters[i]);
            }
        }
        writer.AddStringArray("Inputs", pass.m_Inputs);
        writer.AddInt("CameraIndex", pass.m_Camera);
        writer.AddString("Name", pass.m_Name);
        writer.AddInt("GPUMask", -1);
        writer.AddString("ColorMode", "Linear");
    }
}

// Gives the text that both reading benchmarks parse.
std::string PrintFrame() {
    vNEPassSystemJSONWriter writer;
    Print(writer);
    // A copy, since the writer and its text are gone after the return.
    return std::string(writer.GetText());
}

void PrintText(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) {
        // A new writer in each round, so the growth of its buffer is measured.
        // PrintTextWithRapidJSON makes its buffer anew in the same way.
        vNEPassSystemJSONWriter writer;
        Print(writer);
        size = writer.GetText().size();
    }
    // All rounds print the same text, so the size of the last one stands for each.
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
    state.counters["size"] = static_cast<double>(size);
}
BENCHMARK(PrintText)->Unit(benchmark::kMicrosecond);

void ReadText(benchmark::State& state) {
    // Printed before the loop, so it isn't measured.
    const std::string text = PrintFrame();
    for (auto _ : state) {
        ONK::vJSONParser parser;
        if (!parser.ReadBuffer(text)) {
            // Reports an error instead of a time. A parser that gives up early would otherwise
            // look fast.
            state.SkipWithError("refused");
        }
        benchmark::DoNotOptimize(parser.GetCount(0));
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK(ReadText)->Unit(benchmark::kMicrosecond);

#ifdef HAS_RAPIDJSON

// Writes floats as numbers and anything else as strings. The loop variable is a const reference,
// so the type to compare with is const float&; plain float would never match.
template <typename W, typename T>
void WriteArray(W& writer, const char* key, const T& values) {
    writer.Key(key);
    writer.StartArray();
    for (const auto& value : values) {
        if constexpr (std::is_same_v<decltype(value), const float&>) {
            // The float is widened first, so 0.1f is printed as the double 0.10000000149011612.
            writer.Double(value);
        } else {
            writer.String(value.c_str(), static_cast<rapidjson::SizeType>(value.size()));
        }
    }
    writer.EndArray();
}

// Has to write the same keys and values in the same order as Print. A change made in just one of
// them would have the benchmarks compare different content.
void PrintWithRapidJSON(rapidjson::StringBuffer& buffer) {
    rapidjson::PrettyWriter<rapidjson::StringBuffer> writer(buffer);
    // One space of indentation, and arrays on one line.
    writer.SetIndent(' ', 1);
    writer.SetFormatOptions(rapidjson::kFormatSingleLineArray);
    // The value is passed with its length, as a string_view needn't end in a zero. The key has no
    // length and must.
    const auto string = [&](const char* key, std::string_view value) {
        writer.Key(key);
        writer.String(value.data(), static_cast<rapidjson::SizeType>(value.size()));
    };
    writer.StartObject();
    writer.Key("Default");
    writer.StartArray();
    for (const vPass& pass : s_Frame) {
        writer.StartObject();
        string("Action", "RenderFullscreen");
        string("MaterialName", pass.m_Material);
        writer.Key("MaterialParameters");
        writer.StartArray();
        for (size_t i = 0; i < pass.m_Parameters.size(); ++i) {
            writer.StartObject();
            string("Name", pass.m_ParameterNames[i]);
            string("Type", "Float4");
            WriteArray(writer, "Value", pass.m_Parameters[i]);
            writer.EndObject();
        }
        writer.EndArray();
        WriteArray(writer, "Inputs", pass.m_Inputs);
        writer.Key("CameraIndex");
        writer.Int(pass.m_Camera);
        string("Name", pass.m_Name);
        writer.Key("GPUMask");
        writer.Int(-1);
        string("ColorMode", "Linear");
        writer.EndObject();
    }
    writer.EndArray();
    writer.EndObject();
}

void PrintTextWithRapidJSON(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) {
        // Made anew in each round, as the writer is in PrintText.
        rapidjson::StringBuffer buffer;
        PrintWithRapidJSON(buffer);
        size = buffer.GetSize();
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * size));
    state.counters["size"] = static_cast<double>(size);
}
BENCHMARK(PrintTextWithRapidJSON)->Unit(benchmark::kMicrosecond);

void ReadTextWithRapidJSON(benchmark::State& state) {
    // The text of our own writer and not RapidJSON's, so both parsers read the same bytes.
    const std::string text = PrintFrame();
    for (auto _ : state) {
        rapidjson::Document document;
        // This form of Parse leaves the text unchanged, so each round can read it again.
        document.Parse(text.data(), text.size());
        if (document.HasParseError()) {
            state.SkipWithError("refused");
        }
        // Uses the result, so that the compiler can't drop the parsing. MemberCount needs an
        // object at the root; here it has one member, "Default".
        benchmark::DoNotOptimize(document.MemberCount());
    }
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * text.size()));
}
BENCHMARK(ReadTextWithRapidJSON)->Unit(benchmark::kMicrosecond);

#endif

}  // namespace
