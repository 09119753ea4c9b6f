/*
 * Turns a JSON object into flat lists of groups, passes and values. Read parses the text, then the
 * reader takes each member of the root as a group and each element of its array as a pass. Values
 * keep just a key and the index of their JSON entry. The first error ends the reading and leaves
 * the lists half filled, so such an object has to be thrown away.
 */
#include "Kiln/vPassTexts.h"

#include "Kiln/vPassKeys.h"

// Goes once over the entries of a text and builds the groups.
class vPassTextReader {
public:
    vPassTextReader(vPassTexts& texts, std::string& error)
        : m_Texts(texts), m_Text(texts.m_Text), m_Error(error) {}

    bool Run() {
        if (m_Text.GetType(0) != ONK::vJSONParser::eObject) {
            m_Error = "no object of groups";
            return false;
        }
        // Groups and passes point at each other's place, so none may move.
        size_t passCount = 0;
        // Types aren't checked yet, so this may count too much for a text that _ReadGroup refuses
        // later. It can't be too low: groups of 2 and 3 passes reserve 5.
        for (uint32_t i = 0; i < m_Text.GetCount(0); ++i) {
            passCount += m_Text.GetCount(m_Text.GetChild(0, i));
        }
        m_Texts.m_Passes.reserve(passCount);
        m_Texts.m_Groups.reserve(m_Text.GetCount(0));
        // Only an estimate. This list may grow and move, because passes refer to the vector and an
        // index in it, not to an element.
        m_Texts.m_Values.reserve(passCount * 8);
        for (uint32_t i = 0; i < m_Text.GetCount(0); ++i) {
            if (!_ReadGroup(m_Text.GetChild(0, i))) {
                return false;
            }
        }
        return true;
    }

private:
    bool _ReadGroup(uint32_t entry) {
        vPassGroup group;
        group.m_Name = m_Text.GetKey(entry);
        if (m_Text.GetType(entry) != ONK::vJSONParser::eArray) {
            m_Error = "group \"" + std::string(group.m_Name) + "\" is no list of passes";
            return false;
        }
        // The place where the group's first pass will be, taken before that pass exists. It holds
        // only because the reserved memory doesn't move.
        const vPassDesc* const first = m_Texts.m_Passes.data() + m_Texts.m_Passes.size();
        for (uint32_t i = 0; i < m_Text.GetCount(entry); ++i) {
            if (!_ReadPass(m_Text.GetChild(entry, i))) {
                // Puts the place in front of the reason given by _ReadPass, as in: group "Main",
                // pass 2: no "Action".
                m_Error =
                    "group \"" + std::string(group.m_Name) + "\", pass " + std::to_string(i) + ": " + m_Error;
                return false;
            }
        }
        group.m_Passes = {first, m_Text.GetCount(entry)};
        m_Texts.m_Groups.push_back(group);
        return true;
    }

    bool _ReadPass(uint32_t entry) {
        if (m_Text.GetType(entry) != ONK::vJSONParser::eObject) {
            m_Error = "no object";
            return false;
        }
        vPassDesc& pass = m_Texts.m_Passes.emplace_back();
        pass.m_Text = &m_Text;
        pass.m_Values = &m_Texts.m_Values;
        pass.m_FirstValue = static_cast<uint32_t>(m_Texts.m_Values.size());
        for (uint32_t i = 0; i < m_Text.GetCount(entry); ++i) {
            const uint32_t member = m_Text.GetChild(entry, i);
            const auto key = vPassKeys::Find(m_Text.GetKey(member));
            if (!key) {
                continue;  // of a newer writer
            }
            if (!vPassKeys::IsValid(*key, m_Text, member)) {
                m_Error = "bad value of \"" + std::string(m_Text.GetKey(member)) + "\"";
                return false;
            }
            m_Texts.m_Values.push_back({*key, member});
        }
        // The pass owns the values added since its start: with 12 before and 17 now, it has 5 from
        // index 12 on. Skipped keys leave no gap.
        pass.m_ValueCount = static_cast<uint32_t>(m_Texts.m_Values.size()) - pass.m_FirstValue;
        if (!pass.Has(vPassKey::Action)) {
            m_Error = "no \"Action\"";
            return false;
        }
        return true;
    }

    vPassTexts& m_Texts;
    const ONK::vJSONParser& m_Text;
    std::string& m_Error;
};

// Meant for a fresh object: a second text would add its groups to those of the first.
bool vPassTexts::Read(std::string_view text, std::string& error) {
    if (!m_Text.ReadBuffer(text)) {
        error = "no valid JSON";
        return false;
    }
    return vPassTextReader(*this, error).Run();
}
