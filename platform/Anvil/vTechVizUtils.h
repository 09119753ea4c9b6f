#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <utility>

// Questions and settings of an external display tool, which the host passes on by number. Nothing listens
// here: answers are what was set, settings are kept.
class vTechVizUtils {
public:
    // 0 and "" for an info without answer
    static double AOIGetInfoNumber(int32_t info);
    static const char* AOIGetInfoString(int32_t info);
    static void AOISetProperty(int32_t property, unsigned value, void* data);

    struct Values {
        std::map<int32_t, double> m_Numbers;
        std::map<int32_t, std::string> m_Strings;
        std::map<int32_t, std::pair<unsigned, void*>> m_Properties;
    };
    static Values& GetValues();
};
