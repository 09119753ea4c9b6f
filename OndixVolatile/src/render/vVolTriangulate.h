#pragma once
#include <cstddef>
#include <cstdint>

// How the indices of a primitive become those of a batch: each is divided, then moved.
struct vVolIndexRule {
    uint32_t m_Divisor = 1;  // 3: the source counts floats
    uint32_t m_Base = 0;

    uint32_t operator()(uint32_t index) const { return index / m_Divisor + m_Base; }
};

// Each writes to `target` and gives the place behind what it wrote. Fewer than three indices give no
// triangle.

template <class Target, class Source>
Target* vVolCopyIndices(const Source* source, size_t count, vVolIndexRule rule, Target* target) {
    for (size_t i = 0; i < count; ++i) {
        *target++ = static_cast<Target>(rule(source[i]));
    }
    return target;
}

// Every other triangle is turned over, so that all of them face the same side. Triangles without area keep
// their turn, also when they are dropped.
template <class Target, class Source>
Target* vVolTriangulateStrip(const Source* source, size_t count, vVolIndexRule rule, Target* target,
                             bool dropDegenerate = false) {
    for (size_t i = 2; i < count; ++i) {
        const uint32_t a = rule(source[i - 2]);
        const uint32_t b = rule(source[i - 1]);
        const uint32_t c = rule(source[i]);
        if (dropDegenerate && (a == b || b == c || a == c)) {
            continue;
        }
        const bool isTurned = i % 2 != 0;
        *target++ = static_cast<Target>(a);
        *target++ = static_cast<Target>(isTurned ? c : b);
        *target++ = static_cast<Target>(isTurned ? b : c);
    }
    return target;
}

template <class Target, class Source>
Target* vVolTriangulateFan(const Source* source, size_t count, vVolIndexRule rule, Target* target) {
    for (size_t i = 2; i < count; ++i) {
        *target++ = static_cast<Target>(rule(source[0]));
        *target++ = static_cast<Target>(rule(source[i - 1]));
        *target++ = static_cast<Target>(rule(source[i]));
    }
    return target;
}

// Indices that a strip or fan of so many needs at most.
constexpr size_t vVolGetTriangleIndexCount(size_t count) {
    return count < 3 ? 0 : 3 * (count - 2);
}
