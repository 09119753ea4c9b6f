#pragma once
#include <compare>
#include <cstddef>
#include <string>
#include <utility>

// 8-bit text as the host hands it over: names and paths. Compared byte by byte.
class KelString {
public:
    KelString() = default;
    // Null counts as empty.
    KelString(const char* text) : m_Text(text != nullptr ? text : "") {}
    KelString(std::string text) : m_Text(std::move(text)) {}

    const char* c_str() const { return m_Text.c_str(); }
    bool empty() const { return m_Text.empty(); }
    size_t size() const { return m_Text.size(); }
    operator const std::string&() const { return m_Text; }

    friend bool operator==(const KelString&, const KelString&) = default;
    friend std::strong_ordering operator<=>(const KelString&, const KelString&) = default;

private:
    std::string m_Text;
};
