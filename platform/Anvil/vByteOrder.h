#pragma once
#include <cstring>
#include <type_traits>

// Orders plain records without hidden padding by their bytes: a total order, whatever floats they hold.
template <class T>
struct vByteOrder {
    static_assert(std::is_trivially_copyable_v<T>);
    bool operator()(const T& a, const T& b) const { return std::memcmp(&a, &b, sizeof(T)) < 0; }
};
