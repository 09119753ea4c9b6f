/*
 * Turns a JSON text of pass resources and slots into checked descriptions that are looked up by
 * name. Read parses the text, sends each member of a resource through the key table to ReadMember,
 * collects the slots and finally follows the size references to make sure that their chains end.
 * Resources refer to each other by name, resolved to an index into the list. The first bad entry
 * ends the read with a message and leaves earlier entries in place, so the contents count only
 * after Read has returned true. Read doesn't clear the lists, so a second text would add to them.
 */
#include "Kiln/vResourceTexts.h"

#include "Kiln/vJSONChecks.h"
#include "Kiln/vNameTable.h"

#include <OndixKernel/vHash.h>

#include <algorithm>
#include <array>
#include <span>

namespace {

using Parser = ONK::vJSONParser;
using Desc = vPassResourceDesc;

// Also the upper bound of a scale factor, since ReadSize doesn't know which of the two it reads.
constexpr uint32_t kMaxSize = 32768;  // texels a side
constexpr uint32_t kMaxLayers = 2048;
// Enough for the full chain of the largest side: 32768 is 2 to the power of 15, which makes 15 + 1
// = 16 levels.
constexpr uint32_t kMaxLevels = 16;
constexpr uint32_t kMaxSamples = 64;
// Bounds the memory reserved for the list and the number of reference chains to walk.
constexpr uint32_t kMaxResources = 16384;

// Texts of the enumerations, in their order.
constexpr std::string_view kTypes[] = {"RenderTarget",    "Texture", "TextureBuffer",
                                       "UnorderedBuffer", "AS",      "DLSS"};
constexpr std::string_view kTargets[] = {"Texture1D", "Texture2D", "Texture3D", "TextureCube"};
constexpr std::string_view kSizeModes[] = {"FixedSize", "ScaleParent"};
constexpr std::string_view kContexts[] = {"SharedTemporary", "Global", "PassSystemRuntimePersistent",
                                          "BackBufferPersistent"};
constexpr std::string_view kAccesses[] = {"DISABLED", "READ_ONLY", "READ_WRITE", "WRITE_ONLY"};
constexpr std::string_view kDepthStencilModes[] = {"Depth", "Stencil"};

// The values are positions in kKeys, so a new key goes to the same place in both lists. Count
// stays last, as it gives the table its size.
enum class Key {
    Access,
    Context,
    D3DInterop,
    Depth,
    DepthStencilTextureMode,
    ExtraSharpness,
    File,
    FixedSize,
    Format,
    GenerateMips,
    HDRMode,
    Height,
    InputHeight,
    InputWidth,
    MipLevels,
    Name,
    OutputHeight,
    OutputWidth,
    PerfoMode,
    SampleCount,
    Size,
    SizeMode,
    SizeReference,
    SwapchainID,
    Target,
    TextureView,
    Type,
    ViewFirstMip,
    ViewFirstSlice,
    ViewMipCount,
    ViewOf,
    ViewSliceCount,
    Width,
    Count
};

constexpr vNameTable<static_cast<size_t>(Key::Count)> kKeys({
    "Access",         "Context",        "D3DInterop",    "Depth",          "DepthStencilTextureMode",
    "ExtraSharpness", "File",           "FixedSize",     "Format",         "GenerateMips",
    "HDRMode",        "Height",         "InputHeight",   "InputWidth",     "MipLevels",
    "Name",           "OutputHeight",   "OutputWidth",   "PerfoMode",      "SampleCount",
    "Size",           "SizeMode",       "SizeReference", "SwapchainID",    "Target",
    "TextureView",    "Type",           "ViewFirstMip",  "ViewFirstSlice", "ViewMipCount",
    "ViewOf",         "ViewSliceCount", "Width",
});
// Compares the last entry only: a name left out further up would shift it. The order of the others
// has to be kept by hand.
static_assert(kKeys.Find("Width") == static_cast<int>(Key::Width));

// Matches the whole text, case included, and leaves `out` as it was on failure. The position
// becomes the value: "ScaleParent" is second in kSizeModes and gives 1. An enumeration read this
// way must therefore count up from 0 without gaps.
template <class Enum>
bool ReadChoice(const Parser& text, uint32_t entry, std::span<const std::string_view> choices, Enum& out) {
    std::string_view value;
    if (!text.Read(entry, value)) {
        return false;
    }
    const auto found = std::ranges::find(choices, value);
    if (found == choices.end()) {
        return false;
    }
    out = static_cast<Enum>(found - choices.begin());
    return true;
}

// The maximum itself is allowed: with kMaxLevels 16 passes and 17 fails. On failure `out` keeps
// its value.
bool ReadWord(const Parser& text, uint32_t entry, uint32_t maximum, uint32_t& out) {
    const auto word = vJSONChecks::GetWord(text, entry);
    if (!word || *word > maximum) {
        return false;
    }
    out = *word;
    return true;
}

// Texels or a factor; what it comes to is limited where the texture is made.
bool ReadSize(const Parser& text, uint32_t entry, float& out) {
    float value = 0;
    // Written as a negated range so that a NaN, for which both comparisons are false, is refused
    // as well. 0.5 and 32768 pass, -1 and 40000 don't.
    if (!text.Read(entry, value) || !(value >= 0 && value <= static_cast<float>(kMaxSize))) {
        return false;
    }
    out = value;
    return true;
}

// The format's name belongs to a render target; buffers have free texts under the same key.
bool ReadFormat(const Parser& text, uint32_t entry, Desc& desc) {
    if (!text.Read(entry, desc.m_BufferFormat)) {
        return false;
    }
    // An unknown name is no error yet: the member "Type" may come later in the object, so
    // _ReadResource judges the format once all members are read.
    desc.m_Format = vTextureFormat::FromString(desc.m_BufferFormat);
    return true;
}

bool ReadMember(const Parser& text, uint32_t entry, Key key, Desc& desc) {
    // As a maximum this is the largest 32-bit value, so ReadWord's range check refuses nothing.
    constexpr uint32_t kAny = 0xFFFFFFFF;
    bool isView = false;
    switch (key) {
        case Key::Access:
            return ReadChoice(text, entry, kAccesses, desc.m_Access);
        case Key::Context:
            return ReadChoice(text, entry, kContexts, desc.m_Context);
        case Key::D3DInterop:
            return text.Read(entry, desc.m_D3DInterop);
        case Key::Depth:
            return ReadWord(text, entry, kMaxLayers, desc.m_Depth);
        case Key::DepthStencilTextureMode:
            return ReadChoice(text, entry, kDepthStencilModes, desc.m_DepthStencilMode);
        case Key::ExtraSharpness:
            return text.Read(entry, desc.m_ExtraSharpness);
        case Key::File:
            return text.Read(entry, desc.m_File);
        // Two spellings of one field; if an object has both, the one read last stays.
        case Key::FixedSize:
        case Key::Size:
            return ReadWord(text, entry, kAny, desc.m_Size);
        case Key::Format:
            return ReadFormat(text, entry, desc);
        case Key::GenerateMips:
            return text.Read(entry, desc.m_GenerateMips);
        case Key::HDRMode:
            return text.Read(entry, desc.m_HDRMode);
        case Key::Height:
            return ReadSize(text, entry, desc.m_Height);
        case Key::InputHeight:
            return ReadWord(text, entry, kAny, desc.m_InputHeight);
        case Key::InputWidth:
            return ReadWord(text, entry, kAny, desc.m_InputWidth);
        case Key::MipLevels:
            return ReadWord(text, entry, kMaxLevels, desc.m_MipLevels);
        case Key::Name:
            return text.Read(entry, desc.m_Name);
        case Key::OutputHeight:
            return ReadWord(text, entry, kAny, desc.m_OutputHeight);
        case Key::OutputWidth:
            return ReadWord(text, entry, kAny, desc.m_OutputWidth);
        case Key::PerfoMode:
            return ReadWord(text, entry, kAny, desc.m_PerformanceMode);
        case Key::SampleCount:
            return ReadWord(text, entry, kMaxSamples, desc.m_SampleCount);
        case Key::SizeMode:
            return ReadChoice(text, entry, kSizeModes, desc.m_SizeMode);
        case Key::SizeReference:
            return text.Read(entry, desc.m_SizeReference);
        case Key::SwapchainID:
            return ReadWord(text, entry, kAny, desc.m_SwapchainId);
        case Key::Target:
            return ReadChoice(text, entry, kTargets, desc.m_Target);
        case Key::TextureView:
            // The value is dropped; reading it still refuses a member of the wrong type.
            return text.Read(entry, isView);  // "ViewOf" tells the same
        case Key::Type:
            return ReadChoice(text, entry, kTypes, desc.m_Type);
        case Key::ViewFirstMip:
            return ReadWord(text, entry, kMaxLevels, desc.m_ViewFirstMip);
        case Key::ViewFirstSlice:
            // Counts the faces of cubes singly, six to a layer: 6 * 2048 = 12288.
            return ReadWord(text, entry, 6 * kMaxLayers, desc.m_ViewFirstSlice);
        case Key::ViewMipCount:
            return ReadWord(text, entry, kMaxLevels, desc.m_ViewMipCount);
        case Key::ViewOf:
            return text.Read(entry, desc.m_ViewOf);
        case Key::ViewSliceCount:
            return ReadWord(text, entry, 6 * kMaxLayers, desc.m_ViewSliceCount);
        case Key::Width:
            return ReadSize(text, entry, desc.m_Width);
        // No name leads here. Listing it lets the switch do without a default, so a compiler can
        // warn about a key that has no case.
        case Key::Count:
            break;
    }
    return false;
}

// Used by both the hash and the comparison. They have to change together, or equal names would get
// different hashes and not be found.
char Normalized(char c) {
    return c == '\\' ? '/' : c;
}

}  // namespace

// Many names of one hash would make a text slow to read, and are hard to find for this one.
size_t vResourceNameHash::operator()(std::string_view name) const {
    // The name is normalized piece by piece in this buffer, which avoids an allocation for names
    // of any length.
    std::array<char, 128> part;
    uint32_t hash = 0;
    while (!name.empty()) {
        const std::string_view next = name.substr(0, part.size());
        std::ranges::transform(next, part.begin(), Normalized);
        // Each part's hash is the seed of the next, so all parts and their order count. A name of
        // 300 characters is hashed as 128, 128 and 44.
        hash = ONK::MurmurHash3_x86_32(part.data(), next.size(), hash);
        name.remove_prefix(next.size());
    }
    return hash;
}

bool vResourceNameEqual::operator()(std::string_view first, std::string_view second) const {
    // "a\b" equals "a/b", but upper and lower case differ.
    return std::ranges::equal(first, second, {}, Normalized, Normalized);
}

bool vResourceTexts::Read(std::string_view text, std::string& error) {
    if (!m_Text.ReadBuffer(text)) {
        error = "no valid JSON";
        return false;
    }
    const uint32_t resources = m_Text.Find(0, "Resources");
    const uint32_t slots = m_Text.Find(0, "PassSlots");
    // A missing list passes, too; a member of another type doesn't.
    const auto isList = [this](uint32_t entry) {
        return m_Text.GetType(entry) == Parser::eArray || m_Text.GetType(entry) == Parser::eNone;
    };
    if (m_Text.GetType(0) != Parser::eObject || !isList(resources) || !isList(slots) ||
        m_Text.GetCount(resources) > kMaxResources) {
        error = "no lists of resources and slots";
        return false;
    }
    m_Resources.reserve(m_Text.GetCount(resources));
    for (uint32_t i = 0; i < m_Text.GetCount(resources); ++i) {
        if (!_ReadResource(m_Text.GetChild(resources, i), error)) {
            // Puts the position, counted from 0, before the reason, as in: resource 3: bad value
            // of "Width".
            error = "resource " + std::to_string(i) + ": " + error;
            return false;
        }
    }
    for (uint32_t i = 0; i < m_Text.GetCount(slots); ++i) {
        if (!_ReadSlot(m_Text.GetChild(slots, i))) {
            error = "bad slot " + std::to_string(i);
            return false;
        }
    }
    // Has to come last: a resource may refer to one further down, which is found only when all are
    // in the index.
    return _CheckReferences(error);
}

// Gives the position in m_Resources; of several resources with one name, the first.
std::optional<uint32_t> vResourceTexts::Find(std::string_view name) const {
    const auto found = m_Indices.find(name);
    return found != m_Indices.end() ? std::optional(found->second) : std::nullopt;
}

// Gives the number that the text assigns to the slot, not its position in the list.
std::optional<uint32_t> vResourceTexts::FindSlot(std::string_view name) const {
    const auto found = m_Slots.find(name);
    return found != m_Slots.end() ? std::optional(found->second) : std::nullopt;
}

bool vResourceTexts::_ReadResource(uint32_t entry, std::string& error) {
    Desc desc;
    for (uint32_t i = 0; i < m_Text.GetCount(entry); ++i) {
        const uint32_t member = m_Text.GetChild(entry, i);
        // Keys that aren't in the table are skipped without an error; only a known key with a bad
        // value fails the resource.
        const int32_t key = kKeys.Find(m_Text.GetKey(member));
        if (key >= 0 && !ReadMember(m_Text, member, static_cast<Key>(key), desc)) {
            error = "bad value of \"" + std::string(m_Text.GetKey(member)) + "\"";
            return false;
        }
    }
    // Presence of "Type" is looked up in the text, because the field alone doesn't show whether a
    // member has set it.
    if (desc.m_Name.empty() || m_Text.GetType(m_Text.Find(entry, "Type")) == Parser::eNone) {
        error = "no \"Name\" or \"Type\"";
        return false;
    }
    // Checked after the loop, when type and format are both known in whatever order they came. A
    // render target without a format passes; for other types the text is kept unjudged.
    if (desc.m_Type == Desc::Type::RenderTarget && desc.m_Format == vTextureFormat::None &&
        !desc.m_BufferFormat.empty()) {
        error = "unknown format";
        return false;
    }
    // The size before push_back is the index of the new entry. A second resource of the same name
    // doesn't replace the first in the index but still joins the list, so positions there match
    // those in the text.
    m_Indices.try_emplace(desc.m_Name, static_cast<uint32_t>(m_Resources.size()));
    m_Resources.push_back(desc);
    return true;
}

bool vResourceTexts::_ReadSlot(uint32_t entry) {
    std::string_view name;
    const auto slot = vJSONChecks::GetWord(m_Text, m_Text.Find(entry, "Slot"));
    // Number and name must both be readable; an empty name isn't refused.
    if (!slot || !m_Text.Read(m_Text.Find(entry, "Name"), name)) {
        return false;
    }
    // If a name comes twice, the first number stays.
    m_Slots.try_emplace(name, *slot);
    return true;
}

// Walks the chain from each resource with a step limit instead of marking what was visited. A
// resource that scales with itself runs into the limit and is refused, and so is a chain that ends
// but is too long.
bool vResourceTexts::_CheckReferences(std::string& error) const {
    for (const Desc& start : m_Resources) {
        const Desc* desc = &start;
        for (uint32_t step = 0; desc != nullptr; ++step) {
            // Step 0 is the start itself, so exactly kMaxReferences references are allowed. Were
            // it 2, A to B to C would pass with steps 0, 1 and 2, and a fourth resource would be
            // refused.
            if (step > kMaxReferences) {
                error = "size references of \"" + std::string(start.m_Name) + "\" have no end";
                return false;
            }
            // A view has its texture's size.
            const auto next = Find(desc->m_ViewOf.empty() ? desc->m_SizeReference : desc->m_ViewOf);
            // Only render targets pass the walk on, as a view or by scaling with a parent. One of
            // fixed size ends it, even if it names a size reference.
            const bool refers = desc->m_Type == Desc::Type::RenderTarget &&
                                (!desc->m_ViewOf.empty() || desc->m_SizeMode == Desc::SizeMode::ScaleParent);
            // A name that isn't in the list ends the chain and is no error.
            desc = refers && next ? &m_Resources[*next] : nullptr;
        }
    }
    return true;
}
