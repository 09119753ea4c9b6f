#pragma once
#include <OndixKernel/vJSON.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A "Pass" text as a list of groups and passes, in order:
//
//     const PassText frame(factory.GetPassBuffer());
//     EXPECT_EQ(frame["Static"].List(), "ClearQuad : Color > BackBuffer\n"
//                                       "RenderSceneGraph Opaque > BackBuffer NormalMap\n");
//     EXPECT_EQ(frame["Static"]["PostEffect_Bloom"].m_Options["MSAA"], "4");
class PassText {
public:
    // What isn't there is empty.
    struct Values : std::map<std::string, std::string, std::less<>> {
        std::string operator[](std::string_view key) const {
            const auto found = find(key);
            return found == end() ? std::string() : found->second;
        }
    };

    struct Pass {
        std::string m_Name;
        Values m_Members;     // all of them; the elements of a list with a blank between
        Values m_Options;     // shader options
        Values m_Parameters;  // of the material; empty when the value is a data source
        Values m_Bindings;    // resources by the shader parameter that takes them
    };

    struct Group {
        // The first pass of that name.
        const Pass& operator[](std::string_view name) const { return PassText::_Get(m_Passes, name); }
        // One line a pass: its action, its name and the targets that it draws into.
        std::string List() const;

        std::string m_Name;
        std::vector<Pass> m_Passes;
    };

    // The "Textures" text has the names of the shader parameters; without it they are numbers.
    explicit PassText(const char* text, const char* textures = "{}") {
        Parser parser;
        EXPECT_TRUE(parser.ReadBuffer(textures)) << "no JSON";
        for (const auto& [name, slot] : _ReadPairs(parser, parser.Find(0, "PassSlots"), "Name", "Slot")) {
            m_ShaderParameters.emplace(slot, name);
        }
        EXPECT_TRUE(parser.ReadBuffer(text)) << "no JSON";
        for (uint32_t i = 0; i < parser.GetCount(0); ++i) {
            const uint32_t passes = parser.GetChild(0, i);
            Group& group = m_Groups.emplace_back();
            group.m_Name = parser.GetKey(passes);
            for (uint32_t j = 0; j < parser.GetCount(passes); ++j) {
                group.m_Passes.push_back(_ReadPass(parser, parser.GetChild(passes, j)));
            }
        }
    }

    // The first group of that name.
    const Group& operator[](std::string_view name) const { return _Get(m_Groups, name); }

    std::vector<Group> m_Groups;

private:
    using Parser = ONK::vJSONParser;

    Values m_ShaderParameters;  // by slot

    template <class T>
    static const T& _Get(const std::vector<T>& all, std::string_view name) {
        static const T s_None;
        const auto found = std::ranges::find(all, name, &T::m_Name);
        if (found == all.end()) {
            ADD_FAILURE() << "no " << name;
            return s_None;
        }
        return *found;
    }

    static std::string _Print(const Parser& text, uint32_t entry) {
        std::string result;
        double number = 0;
        bool boolean = false;
        if (text.Read(entry, number)) {
            char digits[32];
            std::snprintf(digits, sizeof digits, "%.10g", number);
            result = digits;
        } else if (text.Read(entry, boolean)) {
            result = boolean ? "true" : "false";
        } else if (!text.Read(entry, result)) {
            for (uint32_t i = 0; i < text.GetCount(entry); ++i) {
                result += (i == 0 ? "" : " ") + _Print(text, text.GetChild(entry, i));
            }
        }
        return result;
    }

    // The objects of a list: one member by another one.
    static Values _ReadPairs(const Parser& text, uint32_t list, const char* key, const char* value) {
        Values values;
        for (uint32_t i = 0; i < text.GetCount(list); ++i) {
            const uint32_t object = text.GetChild(list, i);
            values.emplace(_Print(text, text.Find(object, key)), _Print(text, text.Find(object, value)));
        }
        return values;
    }

    Pass _ReadPass(const Parser& text, uint32_t entry) const {
        Pass pass;
        for (uint32_t i = 0; i < text.GetCount(entry); ++i) {
            const uint32_t member = text.GetChild(entry, i);
            pass.m_Members.emplace(text.GetKey(member), _Print(text, member));
        }
        pass.m_Name = pass.m_Members["Name"];
        pass.m_Options = _ReadPairs(text, text.Find(entry, "ShaderOptions"), "Name", "Value");
        const uint32_t parameters = text.Find(entry, "MaterialParameters");
        pass.m_Parameters = _ReadPairs(text, parameters, "Name", "Value");
        const uint32_t bindings = text.Find(entry, "ResourcesBinding");
        for (const auto& [slot, resource] : _ReadPairs(text, bindings, "Slot", "Name")) {
            const std::string name = m_ShaderParameters[slot];
            pass.m_Bindings.emplace(name.empty() ? slot : name, resource);
        }
        return pass;
    }
};

inline std::string PassText::Group::List() const {
    static constexpr const char* s_TargetKeys[] = {"RenderTargets", "DepthStencilTarget",
                                                   "DepthStencilTargets", "DepthTargets", "StencilTargets"};
    std::string lines;
    for (const Pass& pass : m_Passes) {
        const std::string action = pass.m_Members["Action"];
        lines += pass.m_Name.starts_with(action) ? pass.m_Name : action + " " + pass.m_Name;
        const char* separator = " > ";
        for (const char* const key : s_TargetKeys) {
            if (const std::string targets = pass.m_Members[key]; !targets.empty()) {
                lines += std::exchange(separator, " ") + targets;
            }
        }
        lines += "\n";
    }
    return lines;
}
