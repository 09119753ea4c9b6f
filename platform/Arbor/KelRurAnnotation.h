#pragma once
#include <cstdint>
#include <map>

// A mark by which occurrences are shown or hidden. Owned by the host; compared by address.
class KelRurAnnotation {
public:
    explicit KelRurAnnotation(int mode = 1) : m_Mode(mode) {}
    int GetMode() const { return m_Mode; }  // 1 to 4

private:
    int m_Mode;
};

// What an annotation changes in the look of its occurrence, by property ids. The host sets the properties.
class KelRurAnnotationValue {
public:
    // Besides single bits, the two parts of a colour are ids of values.
    static constexpr uint32_t s_ColorRGB = 0xFFFFFF00;
    static constexpr uint32_t s_ColorAlpha = 0xFF;

    bool IsPropertyOverloaded(uint32_t id) const {
        const auto found = m_Properties.find(id);
        return found != m_Properties.end() && found->second.m_IsOverloaded;
    }
    // 0 for what the host didn't set.
    uint32_t GetPropertyValue(uint32_t id) const {
        const auto found = m_Properties.find(id);
        return found != m_Properties.end() ? found->second.m_Value : 0;
    }
    // 0, 1 or 2
    int GetInheritance(uint32_t id) const {
        const auto found = m_Properties.find(id);
        return found != m_Properties.end() ? found->second.m_Inheritance : 0;
    }
    uint32_t GetOverrideViewModeType() const { return m_OverrideViewModeType; }

    struct Property {
        bool m_IsOverloaded = false;
        uint32_t m_Value = 0;
        int m_Inheritance = 0;
    };

    uint8_t m_Flags = 0;  // bits 0 and 1
    uint32_t m_OverrideViewModeType = 0;
    std::map<uint32_t, Property> m_Properties;
};
