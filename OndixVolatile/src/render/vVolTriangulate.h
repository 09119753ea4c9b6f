#pragma once
#include <cstddef>
#include <cstdint>

// How the indices of a primitive become those of a batch.
struct vVolIndexRule {
    bool m_CountsFloats = false;  // the source has the place of a vertex among floats, three a vertex
    uint32_t m_Base = 0;          // is added

    // Calls write with the conversion of one index. Its divisor is a constant, so that long runs are
    // converted several indices at a time.
    template <class Write>
    auto Apply(Write write) const {
        const uint32_t base = m_Base;
        return m_CountsFloats ? write([base](uint32_t index) { return index / 3 + base; })
                              : write([base](uint32_t index) { return index + base; });
    }
};

// Each writes to `target` and gives the place behind what it wrote. Fewer than three indices give no
// triangle.

template <class Target, class Source>
Target* vVolCopyIndices(const Source* source, size_t count, vVolIndexRule rule, Target* target) {
    return rule.Apply([=](auto convert) {
        for (size_t i = 0; i < count; ++i) {
            target[i] = static_cast<Target>(convert(source[i]));
        }
        return target + count;
    });
}

// Every other triangle is turned over, so that all of them face the same side. Triangles without area keep
// their turn, also when they are dropped.
template <class Target, class Source>
Target* vVolTriangulateStrip(const Source* source, size_t count, vVolIndexRule rule, Target* target,
                             bool dropDegenerate = false) {
    return rule.Apply([=](auto convert) {
        Target* end = target;
        for (size_t i = 2; i < count; ++i) {
            const uint32_t a = convert(source[i - 2]);
            const uint32_t b = convert(source[i - 1]);
            const uint32_t c = convert(source[i]);
            if (dropDegenerate && (a == b || b == c || a == c)) {
                continue;
            }
            const bool isTurned = i % 2 != 0;
            *end++ = static_cast<Target>(a);
            *end++ = static_cast<Target>(isTurned ? c : b);
            *end++ = static_cast<Target>(isTurned ? b : c);
        }
        return end;
    });
}

template <class Target, class Source>
Target* vVolTriangulateFan(const Source* source, size_t count, vVolIndexRule rule, Target* target) {
    return rule.Apply([=](auto convert) {
        Target* end = target;
        for (size_t i = 2; i < count; ++i) {
            *end++ = static_cast<Target>(convert(source[0]));
            *end++ = static_cast<Target>(convert(source[i - 1]));
            *end++ = static_cast<Target>(convert(source[i]));
        }
        return end;
    });
}

// Indices that a strip or fan of so many needs at most.
constexpr size_t vVolGetTriangleIndexCount(size_t count) {
    return count < 3 ? 0 : 3 * (count - 2);
}
