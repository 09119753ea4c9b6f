/*
 * Turns the names of pass keys into vPassKey and checks the JSON value under a key against a fixed
 * rule. Find looks a name up in kNames, and the key it gives is what IsValid uses as an index into
 * kKeys to get the rule. The rule's kind then selects a check, which goes down into arrays and
 * objects where the kind has them. The tables are constants and nothing is kept between calls, so
 * a value is judged on its own, without regard to other keys. A new key needs an entry at the same
 * position in vPassKey, kKeys and kNames.
 */
#include "Kiln/vPassKeys.h"

#include "Kiln/vJSONChecks.h"
#include "Kiln/vNameTable.h"

#include <algorithm>
#include <span>

namespace {

using Parser = ONK::vJSONParser;

// More than any frame needs; a longer list is a damaged text.
constexpr uint32_t kMaxFilters = 64;
// Limits the elements of lists of texts as well as of words: Inputs and RenderTargets are held to
// it just as CascadeIDs is.
constexpr uint32_t kMaxWords = 1024;
// For the elements of Coordinates. Their number isn't compared with CoordinatesCount here, as each
// key is checked alone.
constexpr uint32_t kMaxNumbers = 65536;

// The length of this table is also the largest number of elements that Barrier may have, 15 at
// present, so a new name raises that limit too.
constexpr std::string_view kBarriers[] = {
    "VertexAttrib",      "ElementArray", "Uniform",       "TextureFetch",    "ShaderImageAccess",
    "Command",           "PixelBuffer",  "TextureUpdate", "BufferUpdate",    "Framebuffer",
    "TransformFeedback", "Query",        "AtomicCounter", "UnorderedBuffer", "TextureBarrier"};
// Compared exactly, as all the choices are: "SRGB" passes and "srgb" doesn't.
constexpr std::string_view kColorModes[] = {"Linear", "SRGB"};
constexpr std::string_view kEyes[] = {"Left", "Right"};
// For the key Filter. Filters and RequiredFilters take free texts instead, limited in number by
// kMaxFilters.
constexpr std::string_view kFilters[] = {"Linear", "Nearest"};
constexpr std::string_view kSortOrders[] = {"", "None", "StateSort", "BackToFront", "FrontToBack"};
constexpr std::string_view kTypes[] = {  // of buffer values and of markers
    "UInt",
    "Int",
    "BeginViewpoint",
    "EndViewpoint",
    "BeginWatermarkViewpoint",
    "EndWatermarkViewpoint",
    "BeginMainViewpoint",
    "EndMainViewpoint",
    "Unknown"};
// For the optional Type within an element of ResourcesBinding; the key Type itself is held to
// kTypes.
constexpr std::string_view kBindingTypes[] = {"Texture", "RenderTarget", "UnorderedBuffer", "TextureBuffer",
                                              "Image"};

// In the order of vPassParameter::Type, because FindParameterType casts the position found here to
// that type. The vector types must also stay at positions 1 to 3, from which IsParameter derives
// how many numbers they have.
constexpr std::string_view kParameterTypes[] = {"Float", "Float2", "Float3", "Float4",
                                                "Int",   "Bool",   "Texture"};

// Selects the check in IsValid. The plural kinds and the last three but PassStates are arrays,
// whose elements are checked one by one; PassStates is a single object.
enum class Kind : uint8_t {
    Text,
    Bool,
    Word,
    Number,
    Numbers,
    Words,
    Texts,
    Choice,
    Choices,
    PassStates,
    ShaderOptions,
    Bindings,
    Parameters
};

// What the bounds mean depends on the kind: for arrays they limit the number of elements, for Word
// the maximum limits the value, and the other kinds ignore them. The defaults let an array have
// any length, which is what the rules written as a bare kind rely on.
struct Rule {
    Kind m_Kind;
    uint32_t m_Minimum = 0;           // elements
    uint32_t m_Maximum = 0xFFFFFFFF;  // elements, or the largest word
    std::span<const std::string_view> m_Choices = {};
};

constexpr Rule Text() {
    return {Kind::Text};
}
constexpr Rule Bool() {
    return {Kind::Bool};
}
// Without an argument the maximum is the largest uint32_t, so whatever GetWord accepts passes.
constexpr Rule Word(uint32_t maximum = 0xFFFFFFFF) {
    return {Kind::Word, 0, maximum};
}
constexpr Rule Number() {
    return {Kind::Number};
}
// Exactly this many: Numbers(4) refuses three elements as well as five.
constexpr Rule Numbers(uint32_t count) {
    return {Kind::Numbers, count, count};
}
constexpr Rule Numbers(uint32_t minimum, uint32_t maximum) {
    return {Kind::Numbers, minimum, maximum};
}
// The bounds are for the number of words, not for their values: Words(2, 2) wants two words of any
// size.
constexpr Rule Words(uint32_t minimum, uint32_t maximum) {
    return {Kind::Words, minimum, maximum};
}
constexpr Rule Texts(uint32_t maximum) {
    return {Kind::Texts, 0, maximum};
}
// The rule keeps a view of the names and no copy, so they have to be in a table that lives as long
// as kKeys, like those above. The zero bounds aren't read for a single choice.
constexpr Rule ChoiceOf(std::span<const std::string_view> choices) {
    return {Kind::Choice, 0, 0, choices};
}
// Allows from no element up to as many as there are names. Duplicates aren't looked for, so the
// same name given twice passes within that limit.
constexpr Rule ChoicesOf(std::span<const std::string_view> choices) {
    return {Kind::Choices, 0, static_cast<uint32_t>(choices.size()), choices};
}

// The key is there for the check of the order below; IsValid finds the rule by position and reads
// nothing but m_Rule.
struct Key {
    vPassKey m_Key;
    Rule m_Rule;
};

// In the order of vPassKey.
constexpr Key kKeys[] = {
    {vPassKey::Action, Text()},
    {vPassKey::AllSlices, Bool()},
    {vPassKey::Anchor, Text()},
    {vPassKey::AS, Text()},
    {vPassKey::BackbufferScale, Number()},
    {vPassKey::BackFaceCulling, Text()},
    {vPassKey::BackgroundColor, Numbers(4)},
    {vPassKey::Barrier, ChoicesOf(kBarriers)},
    {vPassKey::Buffer, Text()},
    {vPassKey::BufferName, Text()},
    {vPassKey::CameraIndex, Word()},
    {vPassKey::CameraIndices, Words(2, 2)},
    {vPassKey::CascadeIDs, Words(0, kMaxWords)},
    {vPassKey::CascadeSplitIndex, Word()},
    {vPassKey::ClearColor, Numbers(4)},
    {vPassKey::ClearZ, Number()},
    {vPassKey::Color, Numbers(4)},
    {vPassKey::ColorLeft, Text()},
    {vPassKey::ColorMode, ChoiceOf(kColorModes)},
    {vPassKey::Coordinates, Numbers(0, kMaxNumbers)},
    {vPassKey::CoordinatesCount, Word()},
    {vPassKey::CurveClippingData, Text()},
    {vPassKey::DebugBox, Bool()},
    {vPassKey::DepthBias, Number()},
    {vPassKey::DepthLeft, Text()},
    {vPassKey::DepthLeftHighRes, Text()},
    {vPassKey::DepthRight, Text()},
    {vPassKey::DepthRightHighRes, Text()},
    {vPassKey::DepthSlopeFactor, Number()},
    {vPassKey::DepthStencilTarget, Text()},
    {vPassKey::DepthStencilTargets, Texts(1)},
    {vPassKey::DepthStencilTargetSlice, Word()},
    {vPassKey::DepthTargets, Texts(1)},
    {vPassKey::DLSS, Text()},
    {vPassKey::Dst, Text()},
    {vPassKey::DstGPUMask, Word()},
    {vPassKey::DstSlice, Word()},
    {vPassKey::DstZone, Numbers(4)},
    {vPassKey::Dump, Bool()},
    {vPassKey::Eye, ChoiceOf(kEyes)},
    {vPassKey::Feedback, Text()},
    {vPassKey::Filter, ChoiceOf(kFilters)},
    {vPassKey::Filters, Texts(kMaxFilters)},
    {vPassKey::FontAtlas, Text()},
    {vPassKey::GPUMask, Word()},
    {vPassKey::GPUPickingMap, Text()},
    {vPassKey::GroupSize, Numbers(3)},
    {vPassKey::InputColorMap, Text()},
    {vPassKey::InputDepthMap, Text()},
    {vPassKey::InputExposureMap, Text()},
    {vPassKey::InputMotionVectorMap, Text()},
    {vPassKey::Inputs, Texts(kMaxWords)},
    {vPassKey::InstanceTechnique, Text()},
    {vPassKey::IsCopy, Bool()},
    {vPassKey::IsLayered, Bool()},
    {vPassKey::Left, Text()},
    {vPassKey::LeftHighRes, Text()},
    {vPassKey::LineStippleEnable, Bool()},
    {vPassKey::LineStippleFactor, Word()},
    {vPassKey::LineStipplePattern, Word(65535)},
    {vPassKey::LineWidth, Number()},
    {vPassKey::LocalSize, Numbers(3)},
    {vPassKey::MaterialName, Text()},
    {vPassKey::MaterialParameters, {Kind::Parameters}},
    {vPassKey::Mode, Word()},
    {vPassKey::MultiviewSliceCount, Word()},
    {vPassKey::Name, Text()},
    {vPassKey::NbCascades, Word()},
    {vPassKey::NbLayer, Word()},
    {vPassKey::NbMaxPts, Word()},
    {vPassKey::Offset, Word()},
    {vPassKey::OutputUpscaledMap, Text()},
    {vPassKey::PartialPrepare, Bool()},
    {vPassKey::PassStates, {Kind::PassStates}},
    {vPassKey::Position, Numbers(2)},
    {vPassKey::PushMaterials, Bool()},
    {vPassKey::RaytraceOutput, Text()},
    {vPassKey::RenderTargetMipSlice, Word()},
    {vPassKey::RenderTargets, Texts(kMaxWords)},
    {vPassKey::RenderTargetSlices, Words(0, kMaxWords)},
    {vPassKey::RequiredFilters, Texts(kMaxFilters)},
    {vPassKey::RequireGPUPicking, Bool()},
    {vPassKey::RequireOcclusion, Bool()},
    {vPassKey::RequireRTMaterial, Bool()},
    {vPassKey::Resolution, Word()},
    {vPassKey::ResourcesBinding, {Kind::Bindings}},
    {vPassKey::Right, Text()},
    {vPassKey::RightHighRes, Text()},
    {vPassKey::SampleShadingEnable, Bool()},
    {vPassKey::Scale, Number()},
    {vPassKey::SensorCameraIndex, Word()},
    {vPassKey::SensorMode, Word()},
    {vPassKey::ShaderOptions, {Kind::ShaderOptions}},
    {vPassKey::ShadowIDs, Words(0, kMaxWords)},
    {vPassKey::ShadowIndex, Word()},
    {vPassKey::ShadowMatrices, Text()},
    {vPassKey::SideBySide, Bool()},
    {vPassKey::SkipFlag, Word(64)},
    {vPassKey::SLI, Bool()},
    {vPassKey::Slice, Word()},
    {vPassKey::Sort, ChoiceOf(kSortOrders)},
    {vPassKey::SparseComputedMipmapData, Text()},
    {vPassKey::Src, Text()},
    {vPassKey::SrcGPU, Word()},
    {vPassKey::SrcSlice, Word()},
    {vPassKey::SrcZone, Numbers(4)},
    {vPassKey::StencilRef, Word()},
    {vPassKey::StencilTargets, Texts(1)},
    {vPassKey::TechniqueSuffix, Text()},
    {vPassKey::Text, Text()},
    {vPassKey::Texture, Text()},
    {vPassKey::Type, ChoiceOf(kTypes)},
    {vPassKey::UseOpenXR, Bool()},
    {vPassKey::UseVarjo, Bool()},
    {vPassKey::Value, Word()},
    {vPassKey::ViewIndex, Word()},
    {vPassKey::Viewport, Numbers(6)},
    {vPassKey::VRSEnable, Bool()},
    {vPassKey::VRSShadingRate, Word()},
};

constexpr size_t kKeyCount = static_cast<size_t>(vPassKey::Count);
// The size of kKeys follows from its entries, so a key that was added to vPassKey without a rule
// stops the build here.
static_assert(std::size(kKeys) == kKeyCount);
// IsValid indexes kKeys by the key without comparing m_Key, so an entry out of place would apply
// another key's rule. With the first two swapped, for example, Action would have to be a boolean
// and AllSlices a text. The lambda runs at compile time and costs nothing later.
static_assert([] {
    for (size_t i = 0; i < kKeyCount; ++i) {
        if (kKeys[i].m_Key != static_cast<vPassKey>(i)) {
            return false;
        }
    }
    return true;
}());

// Find casts the position of a name to vPassKey, so the names must be in the order of that
// enumeration, the same as in kKeys.
constexpr vNameTable<kKeyCount> kNames({
    "Action",
    "AllSlices",
    "Anchor",
    "AS",
    "BackbufferScale",
    "BackFaceCulling",
    "BackgroundColor",
    "Barrier",
    "Buffer",
    "BufferName",
    "CameraIndex",
    "CameraIndices",
    "CascadeIDs",
    "CascadeSplitIndex",
    "ClearColor",
    "ClearZ",
    "Color",
    "ColorLeft",
    "ColorMode",
    "Coordinates",
    "CoordinatesCount",
    "CurveClippingData",
    "DebugBox",
    "DepthBias",
    "DepthLeft",
    "DepthLeftHighRes",
    "DepthRight",
    "DepthRightHighRes",
    "DepthSlopeFactor",
    "DepthStencilTarget",
    "DepthStencilTargets",
    "DepthStencilTargetSlice",
    "DepthTargets",
    "DLSS",
    "Dst",
    "DstGPUMask",
    "DstSlice",
    "DstZone",
    "Dump",
    "Eye",
    "Feedback",
    "Filter",
    "Filters",
    "FontAtlas",
    "GPUMask",
    "GPUPickingMap",
    "GroupSize",
    "InputColorMap",
    "InputDepthMap",
    "InputExposureMap",
    "InputMotionVectorMap",
    "Inputs",
    "InstanceTechnique",
    "IsCopy",
    "IsLayered",
    "Left",
    "LeftHighRes",
    "LineStippleEnable",
    "LineStippleFactor",
    "LineStipplePattern",
    "LineWidth",
    "LocalSize",
    "MaterialName",
    "MaterialParameters",
    "Mode",
    "MultiviewSliceCount",
    "Name",
    "NbCascades",
    "NbLayer",
    "NbMaxPts",
    "Offset",
    "OutputUpscaledMap",
    "PartialPrepare",
    "PassStates",
    "Position",
    "PushMaterials",
    "RaytraceOutput",
    "RenderTargetMipSlice",
    "RenderTargets",
    "RenderTargetSlices",
    "RequiredFilters",
    "RequireGPUPicking",
    "RequireOcclusion",
    "RequireRTMaterial",
    "Resolution",
    "ResourcesBinding",
    "Right",
    "RightHighRes",
    "SampleShadingEnable",
    "Scale",
    "SensorCameraIndex",
    "SensorMode",
    "ShaderOptions",
    "ShadowIDs",
    "ShadowIndex",
    "ShadowMatrices",
    "SideBySide",
    "SkipFlag",
    "SLI",
    "Slice",
    "Sort",
    "SparseComputedMipmapData",
    "Src",
    "SrcGPU",
    "SrcSlice",
    "SrcZone",
    "StencilRef",
    "StencilTargets",
    "TechniqueSuffix",
    "Text",
    "Texture",
    "Type",
    "UseOpenXR",
    "UseVarjo",
    "Value",
    "ViewIndex",
    "Viewport",
    "VRSEnable",
    "VRSShadingRate",
});
// A name left out or added before this one would shift its position and stop the build. It tells
// nothing about two earlier names that changed places, so their order has to be kept by hand.
static_assert(kNames.Find("Viewport") == static_cast<int>(vPassKey::Viewport));

// Tests the type alone: no range is applied, and fractions and negative numbers pass.
bool IsNumber(const Parser& text, uint32_t entry) {
    return text.GetType(entry) == Parser::eNumber;
}
// Given the result of Find for a member that is absent, this is false, since the entry has the
// type eNone then. That is how the checks below make a member required.
bool IsText(const Parser& text, uint32_t entry) {
    return text.GetType(entry) == Parser::eString;
}
// Read comes first, so an entry that it can't read as a string is refused before the names are
// searched.
bool IsChoice(const Parser& text, uint32_t entry, std::span<const std::string_view> choices) {
    std::string_view value;
    return text.Read(entry, value) && std::ranges::find(choices, value) != choices.end();
}
// GetWord gives an empty result for what it doesn't take as a word; that is refused before the
// maximum, which is itself still allowed, is compared.
bool IsWord(const Parser& text, uint32_t entry, uint32_t maximum) {
    const auto word = vJSONChecks::GetWord(text, entry);
    return word && *word <= maximum;
}

// Both members are required, and the value may be at most 65535. Further members are ignored.
bool IsShaderOption(const Parser& text, uint32_t entry) {
    return IsText(text, text.Find(entry, "Name")) && IsWord(text, text.Find(entry, "Value"), 65535);
}

// Name and Slot are required. Type may be absent, but if it is there it has to be one of
// kBindingTypes; a wrong one isn't treated as absent.
bool IsBinding(const Parser& text, uint32_t entry) {
    const uint32_t type = text.Find(entry, "Type");
    return IsText(text, text.Find(entry, "Name")) && IsWord(text, text.Find(entry, "Slot"), 0xFFFFFFFF) &&
           (text.GetType(type) == Parser::eNone || IsChoice(text, type, kBindingTypes));
}

// A value, a data source, or neither.
bool IsParameter(const Parser& text, uint32_t entry) {
    using Type = vPassParameter::Type;

    // The result of Read needs no check of its own: if the type is missing, the name stays empty,
    // matches no entry of kParameterTypes and is refused by the test of type below.
    std::string_view typeName;
    text.Read(text.Find(entry, "Type"), typeName);
    const auto type = vPassKeys::FindParameterType(typeName);
    const uint32_t source = text.Find(entry, "DataSource");
    if (!type || !IsText(text, text.Find(entry, "Name")) ||
        (text.GetType(source) != Parser::eNone && !IsText(text, source))) {
        return false;
    }
    // Also reached when there is a data source, so a parameter that has both must have a value
    // that fits its type.
    const uint32_t value = text.Find(entry, "Value");
    if (text.GetType(value) == Parser::eNone) {
        return true;
    }
    switch (*type) {
        case Type::Float:
            return IsNumber(text, value);
        case Type::Int:
            return IsWord(text, value, 0xFFFFFFFF);
        case Type::Bool:
            return text.GetType(value) == Parser::eBoolean;
        case Type::Texture:
            return IsText(text, value);
        default: {
            // Float2, Float3 and Float4 have the values 1, 2 and 3, so one more is their number of
            // components: Float3 gives 2 + 1 = 3 and needs an array of exactly three numbers. A
            // type added later that isn't a vector needs its own case, or it ends up here.
            const uint32_t count = static_cast<uint32_t>(*type) + 1;
            return vJSONChecks::IsArray(text, value, count, count, [&](auto e) { return IsNumber(text, e); });
        }
    }
}

}  // namespace

// An unknown name gives a negative position and thus an empty result, which leaves it to the
// caller what to do with such a key.
std::optional<vPassKey> vPassKeys::Find(std::string_view name) {
    const int32_t i = kNames.Find(name);
    return i < 0 ? std::nullopt : std::optional(static_cast<vPassKey>(i));
}

// The offset in the table is the value of the type: "Float4" is found at 3 and "Texture" at 6.
// Unknown names give an empty result.
std::optional<vPassParameter::Type> vPassKeys::FindParameterType(std::string_view name) {
    const auto found = std::ranges::find(kParameterTypes, name);
    return found != std::end(kParameterTypes)
               ? std::optional(static_cast<vPassParameter::Type>(found - kParameterTypes))
               : std::nullopt;
}

// The key must be below vPassKey::Count, as the index isn't checked; the keys that Find returns
// are. The answer is about form alone: whether a text names something that exists isn't looked up.
bool vPassKeys::IsValid(vPassKey key, const ONK::vJSONParser& text, uint32_t entry) {
    const Rule& rule = kKeys[static_cast<size_t>(key)].m_Rule;
    // Used by the array kinds only, because for Word m_Maximum is a value and not a number of
    // elements.
    const auto isArrayOf = [&](const auto& check) {
        return vJSONChecks::IsArray(text, entry, rule.m_Minimum, rule.m_Maximum, check);
    };
    switch (rule.m_Kind) {
        case Kind::Text:
            return IsText(text, entry);
        case Kind::Bool:
            return text.GetType(entry) == Parser::eBoolean;
        case Kind::Word:
            return IsWord(text, entry, rule.m_Maximum);
        case Kind::Number:
            return IsNumber(text, entry);
        case Kind::Numbers:
            return isArrayOf([&](uint32_t e) { return IsNumber(text, e); });
        case Kind::Words:
            // The elements get the full range, since m_Maximum is already taken by their number.
            return isArrayOf([&](uint32_t e) { return IsWord(text, e, 0xFFFFFFFF); });
        case Kind::Texts:
            return isArrayOf([&](uint32_t e) { return IsText(text, e); });
        case Kind::Choice:
            return IsChoice(text, entry, rule.m_Choices);
        case Kind::Choices:
            return isArrayOf([&](uint32_t e) { return IsChoice(text, e, rule.m_Choices); });
        case Kind::PassStates:
            // All three texts are required; one that is missing or of another type makes the whole
            // value invalid.
            return IsText(text, text.Find(entry, "Effect")) && IsText(text, text.Find(entry, "Technique")) &&
                   IsText(text, text.Find(entry, "Pass"));
        case Kind::ShaderOptions:
            return isArrayOf([&](uint32_t e) { return IsShaderOption(text, e); });
        case Kind::Bindings:
            return isArrayOf([&](uint32_t e) { return IsBinding(text, e); });
        case Kind::Parameters:
            return isArrayOf([&](uint32_t e) { return IsParameter(text, e); });
    }
    // Each present kind returns from its case. One added without a case would end here, and every
    // value of its keys would be refused.
    return false;
}
