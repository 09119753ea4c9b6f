/*
 * Keeps up to three parsed JSON texts and answers lookups on them by name, index or bit. Each read
 * builds a new object and puts it in place only after success, so a refused text leaves the former
 * one in use. Lookups on a text that was not read yet behave as on an empty list: -1, 0, null or
 * no value.
 */
#include "Kiln/vPassSystemDesc.h"

#include "Kiln/vPassTexts.h"
#include "Kiln/vResourceTexts.h"

#include <OndixKernel/vHash.h>
#include <OndixKernel/vLog.h>

#include <cstring>
#include <string>

struct vPassSystemDesc::FilterTexts {
    bool Read(std::string_view text, std::string& error) {
        if (!m_Text.ReadBuffer(text)) {
            error = "no valid JSON";
            return false;
        }
        const uint32_t list = m_Text.Find(0, "Filters");
        // The limit comes from the masks: GetFilterBit shifts a 64-bit one by the index, so entry
        // 63 takes the top bit and a further one would have none.
        if (m_Text.GetType(list) != ONK::vJSONParser::eArray || m_Text.GetCount(list) > kFilterCount) {
            error = "no list of at most 64 names";
            return false;
        }
        m_Names.resize(m_Text.GetCount(list));
        for (uint32_t i = 0; i < m_Names.size(); ++i) {
            if (!m_Text.Read(m_Text.GetChild(list, i), m_Names[i])) {
                error = "filter " + std::to_string(i) + " is no name";
                return false;
            }
        }
        return true;
    }

    ONK::vJSONParser m_Text;
    std::vector<std::string_view> m_Names;
};

namespace {

// Replaces the target only by a text that was read whole.
template <class Texts>
bool Read(std::shared_ptr<const Texts>& target, const char* text, const char* kind) {
    const auto texts = std::make_shared<Texts>();
    std::string error;
    // A string_view must not be built from a null pointer, so null goes on as an empty text.
    if (!texts->Read(text != nullptr ? std::string_view(text) : std::string_view(), error)) {
        ONK::LogDefault(4, "Pass system: \"%s\" text refused: %s", kind, error.c_str());
        return false;
    }
    target = texts;
    return true;
}

}  // namespace

bool vPassSystemDesc::ReadLayersConfigFromBuffer(vPassSystemDesc& desc, const char* text) {
    return Read(desc.m_Passes, text, "Pass");
}

bool vPassSystemDesc::ReadResourceSetFromBuffer(vPassSystemDesc& desc, const char* text) {
    return Read(desc.m_Resources, text, "Textures");
}

bool vPassSystemDesc::ReadFiltersFromBuffer(vPassSystemDesc& desc, const char* text) {
    return Read(desc.m_Filters, text, "Filters");
}

int32_t vPassSystemDesc::FindPass(uint32_t hash, const char* name) const {
    // The hash doesn't speed up the search. It is computed again from the name with seed 0, and a
    // caller whose hash differs gets -1 even when a group has that name.
    if (!m_Passes || name == nullptr || ONK::MurmurHash3_x86_32(name, std::strlen(name), 0) != hash) {
        return -1;
    }
    const std::vector<vPassGroup>& groups = m_Passes->GetGroups();
    for (size_t i = 0; i < groups.size(); ++i) {
        if (groups[i].GetName() == name) {
            return static_cast<int32_t>(i);
        }
    }
    return -1;
}

uint32_t vPassSystemDesc::GetGroupCount() const {
    return m_Passes ? static_cast<uint32_t>(m_Passes->GetGroups().size()) : 0;
}

std::shared_ptr<const vPassGroup> vPassSystemDesc::GetGroup(uint32_t index) const {
    // The pointer aims at one group but shares ownership of the whole text, so the group stays
    // valid after another text has replaced this one.
    return index < GetGroupCount()
               ? std::shared_ptr<const vPassGroup>(m_Passes, &m_Passes->GetGroups()[index])
               : nullptr;
}

const vPassResourceDesc* vPassSystemDesc::GetResource(std::string_view name) const {
    const auto index = m_Resources ? m_Resources->Find(name) : std::nullopt;
    // Nothing is owned by this pointer: it aims into the list and lasts as long as some
    // description holds these texts.
    return index ? &m_Resources->GetResources()[*index] : nullptr;
}

const std::vector<vPassResourceDesc>& vPassSystemDesc::GetResources() const {
    static const std::vector<vPassResourceDesc> s_None;
    return m_Resources ? m_Resources->GetResources() : s_None;
}

std::optional<uint32_t> vPassSystemDesc::GetPassSlot(std::string_view name) const {
    return m_Resources ? m_Resources->FindSlot(name) : std::nullopt;
}

const std::vector<std::string_view>& vPassSystemDesc::GetFilterNames() const {
    static const std::vector<std::string_view> s_None;
    return m_Filters ? m_Filters->m_Names : s_None;
}

uint64_t vPassSystemDesc::GetFilterBit(std::string_view name) const {
    const std::vector<std::string_view>& names = GetFilterNames();
    for (size_t i = 0; i < names.size(); ++i) {
        if (names[i] == name) {
            // The third name gives 1 << 2 = 4. Of equal names the first one's bit counts.
            return uint64_t{1} << i;
        }
    }
    return 0;
}
