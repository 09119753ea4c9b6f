#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

// Typed 32-bit handle into a table of the engine. T only names the table and is never looked into, so a
// header can store handles of a class that it merely declares. 0 is "none".
template <class T>
class handletd {
public:
    constexpr handletd() = default;
    constexpr explicit handletd(uint32_t value) : m_Value(value) {}

    constexpr explicit operator uint32_t() const { return m_Value; }
    constexpr explicit operator bool() const { return m_Value != 0; }

    constexpr auto operator<=>(const handletd&) const = default;

private:
    uint32_t m_Value = 0;
};

template <class T>
struct std::hash<handletd<T>> {
    size_t operator()(handletd<T> handle) const noexcept { return static_cast<uint32_t>(handle); }
};
