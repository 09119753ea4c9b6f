#pragma once
#include <Kiln/vPassDesc.h>
#include <OndixKernel/vJSON.h>

#include <string>
#include <string_view>
#include <vector>

// One "Pass" text with everything that was read from it. Groups and passes point into it, so it neither moves
// nor changes once it is read.
class vPassTexts {
public:
    vPassTexts() = default;
    vPassTexts(const vPassTexts&) = delete;
    vPassTexts& operator=(const vPassTexts&) = delete;

    // False with a reason for a text that breaks the grammar.
    bool Read(std::string_view text, std::string& error);

    const std::vector<vPassGroup>& GetGroups() const { return m_Groups; }

private:
    friend class vPassTextReader;

    ONK::vJSONParser m_Text;
    std::vector<vPassGroup> m_Groups;
    std::vector<vPassDesc> m_Passes;
    std::vector<vPassDesc::Value> m_Values;
};
