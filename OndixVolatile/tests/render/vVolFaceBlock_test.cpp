/*
 * Parses faces from host memory blocks and turns their triangles, strips and fans into one list of
 * triangle indices. The parser only points into the block, so each test block has to outlive its
 * face. The index rule is applied while the triangles are written.
 */
#include "render/vVolFaceBlock.h"

#include <gtest/gtest.h>

#include <vector>

#include "HostBlocks.h"
#include "render/vVolTriangulate.h"

namespace {

template <class Index>
std::vector<uint32_t> Triangulate(const vVolFaceBlock& face, vVolIndexRule rule) {
    // The indices are bytes inside the block and may not be aligned for Index, so they are copied
    // before they are read as such. An empty part is not copied, as its pointer may be null.
    const auto copy = [](const uint8_t* indices, uint64_t count) {
        std::vector<Index> aligned(count);
        if (count) {
            std::memcpy(aligned.data(), indices, count * sizeof(Index));
        }
        return aligned;
    };
    std::vector<uint32_t> result(100);
    uint32_t* end = result.data();
    end = vVolCopyIndices(copy(face.m_Triangles, face.m_TriangleCount * 3).data(), face.m_TriangleCount * 3,
                          rule, end);
    const auto strips = copy(face.m_Strips, face.m_StripLengths.GetSum());
    const Index* next = strips.data();
    // The step adds the length of the strip just done and only then moves on to the next.
    for (uint32_t i = 0; i < face.m_StripLengths.m_Count; next += face.m_StripLengths[i++]) {
        end = vVolTriangulateStrip(next, face.m_StripLengths[i], rule, end);
    }
    const auto fans = copy(face.m_Fans, face.m_FanLengths.GetSum());
    next = fans.data();
    for (uint32_t i = 0; i < face.m_FanLengths.m_Count; next += face.m_FanLengths[i++]) {
        end = vVolTriangulateFan(next, face.m_FanLengths[i], rule, end);
    }
    result.resize(static_cast<size_t>(end - result.data()));
    return result;
}

TEST(vVolFaceBlock, FindsEveryPartInEveryIndexSize) {
    HostFace host{.m_Triangles = {0, 3, 6},
                  .m_Strips = {{0, 3}, {3, 6, 9, 12}},
                  .m_Fans = {{0, 3}, {6, 9, 12, 15}},
                  .m_AreVertexNumbers = false,
                  .m_Normal = {{0, 0, 1}},
                  .m_VertexBuffer = nullptr};
    // Host indices are divided by 3 and raised by 10. The strip 3, 6, 9, 12 becomes 11 to 14,
    // hence 11 12 13 and, with its winding turned, 12 14 13. Parts of two indices give no
    // triangle.
    const vVolIndexRule rule{true, 10};
    const std::vector<uint32_t> expected = {10, 11, 12, 11, 12, 13, 12, 14, 13, 12, 13, 14, 12, 14, 15};
    for (const uint32_t size : {0u, 1u, 2u, 4u}) {
        host.m_IndexSize = size;
        const std::vector<uint8_t> block = host.MakeBlock();
        const vVolFaceBlock face(block.data());
        EXPECT_EQ(face.m_IndexSize, size ? size : 4);
        EXPECT_EQ(face.m_Normal, host.m_Normal);
        EXPECT_FALSE(face.m_AreVertexNumbers);
        EXPECT_EQ(size == 1   ? Triangulate<uint8_t>(face, rule)
                  : size == 2 ? Triangulate<uint16_t>(face, rule)
                              : Triangulate<uint32_t>(face, rule),
                  expected)
            << size;
    }
}

TEST(vVolTriangulate, DroppedTrianglesKeepTheirTurn) {
    // The first two triangles, 0 1 1 and 1 1 2, are dropped. The third has the even position 2, so
    // it keeps the order 1 2 3.
    const uint32_t strip[] = {0, 1, 1, 2, 3};
    uint32_t indices[9];
    EXPECT_EQ(vVolTriangulateStrip(strip, 5, {}, indices, true) - indices, 3);
    EXPECT_EQ(std::vector(indices, indices + 3), (std::vector<uint32_t>{1, 2, 3}));
}

}  // namespace
