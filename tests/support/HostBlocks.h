/*
 * Lays out faces and scissor polygons as contiguous memory in the form that the host passes them.
 * A face starts with a word of flags, which tells what follows: optional pointer and normal,
 * counts, run lengths and finally the indices. A scissor has its polygon count, the size of each
 * polygon and then all points. Both put every length before the data it describes, so a reader can
 * go through them front to back.
 */
#pragma once
#include <Arbor/KelClippingFilters.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <vector>

class KelVizVertexBuffer;

// The packed blocks that the host hands to a draw render.

struct HostFace {
    using Runs = std::vector<std::vector<uint32_t>>;

    // Three indices a triangle, as the block stores the size divided by 3.
    std::vector<uint32_t> m_Triangles = {};
    Runs m_Strips = {};
    Runs m_Fans = {};
    uint32_t m_IndexSize = 4;  // 1, 2, 4, or 0: the block doesn't tell, which means 4
    bool m_AreVertexNumbers = true;
    std::optional<std::array<float, 3>> m_Normal = {};
    // A null pointer that is set still gets its flag and its bytes; only an empty optional leaves
    // both out.
    std::optional<KelVizVertexBuffer*> m_VertexBuffer = {};

    std::vector<uint8_t> MakeBlock() const {
        std::vector<uint8_t> block;
        // Appends the first bytes of a value without any padding, so the order of the calls is the
        // layout.
        const auto write = [&](const auto& value, size_t size) {
            const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
            block.insert(block.end(), bytes, bytes + size);
        };
        const auto writeWord = [&](size_t value) { write(static_cast<uint32_t>(value), 4); };
        const auto writeIndices = [&](const std::vector<uint32_t>& indices) {
            for (const uint32_t index : indices) {
                write(index, m_IndexSize ? m_IndexSize : 4);  // little-endian
            }
        };
        const bool hasTriangles = !m_Triangles.empty();
        const bool hasStrips = !m_Strips.empty();
        const bool hasFans = !m_Fans.empty();
        const uint32_t sizeBit = m_IndexSize == 1 ? 16 : m_IndexSize == 2 ? 32 : m_IndexSize == 4 ? 128 : 0;
        // Triangles and strips of 2-byte vertex numbers, for example, give 1 + 2 + 32 + 64 = 99.
        writeWord(hasTriangles * 1u | hasStrips * 2u | hasFans * 4u | m_Normal.has_value() * 8u | sizeBit |
                  m_AreVertexNumbers * 64u | m_VertexBuffer.has_value() * 512u);
        if (m_VertexBuffer) {
            write(*m_VertexBuffer, sizeof(*m_VertexBuffer));
        }
        if (m_Normal) {
            write(*m_Normal, sizeof(*m_Normal));
        }
        if (hasTriangles) {
            writeWord(m_Triangles.size() / 3);
        }
        if (hasStrips) {
            writeWord(m_Strips.size());
        }
        if (hasFans) {
            writeWord(m_Fans.size());
        }
        // Kept as an index because the block may reallocate as it grows.
        const size_t fanOffsetPlace = block.size();
        if (hasStrips && hasFans) {
            writeWord(0);
        }
        // Lengths of all strips come first, then those of all fans.
        for (const Runs* runs : {&m_Strips, &m_Fans}) {
            for (const auto& run : *runs) {
                writeWord(run.size());
            }
        }
        writeIndices(m_Triangles);
        for (const auto& strip : m_Strips) {
            writeIndices(strip);
        }
        if (hasStrips && hasFans) {
            write(uint8_t{0xFF}, 1);  // only the offset tells where the fans lie
            // Counted in bytes from the start of the block. One strip of 4 and one fan of 3 with
            // 4-byte indices and no extras: the strip ends at 40, the extra byte follows, and the
            // offset is 41.
            const auto offset = static_cast<uint32_t>(block.size());
            std::memcpy(&block[fanOffsetPlace], &offset, sizeof(offset));
        }
        for (const auto& fan : m_Fans) {
            writeIndices(fan);
        }
        return block;
    }
};

// Polygons of a scissor.
class HostScissor {
public:
    using Polygon = std::vector<std::array<float, 2>>;

    explicit HostScissor(const std::vector<Polygon>& polygons, bool isOutlined = true) {
        const auto count = static_cast<int32_t>(polygons.size());
        // The sign carries the outline flag: two polygons without outline are stored as -2.
        m_Words.push_back(isOutlined ? count : -count);
        for (const Polygon& polygon : polygons) {
            m_Words.push_back(static_cast<int32_t>(polygon.size()));
        }
        for (const Polygon& polygon : polygons) {
            const size_t place = m_Words.size();
            // Each point takes two words, which hold the bits of its floats unconverted. One
            // outlined triangle makes 1, 3 and six words of coordinates.
            m_Words.resize(place + 2 * polygon.size());
            std::memcpy(m_Words.data() + place, polygon.data(), polygon.size() * sizeof(polygon[0]));
        }
    }
    // Points into this object's own storage, so the scissor must outlive its use.
    const KelScissorBlock* GetBlock() const {
        return reinterpret_cast<const KelScissorBlock*>(m_Words.data());
    }

private:
    std::vector<int32_t> m_Words;
};
