/*
 * Writes the vertices of one draw straight into the locked memory of a batch. Open and OpenDraw
 * differ in how they get the batch; both pass it to _Lock, which fetches a pointer for each stream
 * of the layout. Setters and copies write through these pointers, Next moves them on, and Unlock
 * gives the memory back. In the two interleaved layouts m_Attribute points at the data beside the
 * position in stream 0.
 */
#include "batching/vVolVertexCursor.h"

#include <Kiln/vColorServices.h>

#include <algorithm>
#include <cstring>

namespace {
constexpr uint32_t kElementSize = 3 * sizeof(float);
}

void vVolCopyStrided(void* base, size_t offset, size_t stride, const void* source, size_t elementSize,
                     size_t count) {
    auto* target = static_cast<uint8_t*>(base) + offset;
    const auto* from = static_cast<const uint8_t*>(source);
    for (size_t i = 0; i < count; ++i, target += stride, from += elementSize) {
        std::memcpy(target, from, elementSize);
    }
}

bool vVolVertexCursor::Open(uint32_t layout, const vVolBatchKey& key) {
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    m_Key = key;
    // Without a batcher _Lock gets null, which still releases an earlier batch and then reports
    // failure.
    return _Lock(batcher ? batcher->AllocateVertexBatch(layout, key.m_Count, m_BatchIndex) : nullptr);
}

// Doesn't set the batch index, so GetBatchIndex says nothing about vertices opened this way.
bool vVolVertexCursor::OpenDraw(uint32_t layout, const vVolBatchKey& key) {
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    m_Key = key;
    return _Lock(batcher ? batcher->GetVertexBatch(layout, key) : nullptr);
}

bool vVolVertexCursor::_Lock(vVolVertexBatch* batch) {
    // Has to come before m_Batch changes, because Unlock releases the streams of the batch stored
    // there.
    Unlock();
    m_Batch = batch;
    if (!batch) {
        return false;
    }
    m_FirstVertex = batch->GetUsed();
    const uint32_t layout = batch->GetLayout();
    const uint32_t streamCount = vVolVertexLayout::GetStreamCount(layout);
    // Set before the first stream is locked, so that Unlock works after a failure halfway: if
    // stream 2 fails, it releases 0 and 1 and skips the null pointers.
    m_IsLocked = true;
    m_Streams = {};
    for (uint32_t i = 0; i < streamCount; ++i) {
        m_Streams[i] = static_cast<uint8_t*>(batch->Lock(m_Key.m_Count, i));
        if (!m_Streams[i]) {
            Unlock();
            return false;
        }
        // Positions aren't cleared, so the caller must write one for every vertex of the key.
        if (i != ePosition) {
            // What the source doesn't have isn't what the batch held before.
            std::memset(m_Streams[i], 0, size_t{m_Key.m_Count} * kElementSize);
        }
    }
    const bool isPair = layout == vVolVertexLayout::PositionUInt2;
    const bool isInterleaved = isPair || layout == vVolVertexLayout::PositionColor;
    // Two floats take 8 bytes and two integers follow; three floats take 12 and four colour bytes
    // follow. Both make 16 bytes a vertex.
    m_Attribute = isInterleaved ? m_Streams[0] + (isPair ? 8 : 12) : nullptr;
    m_Stride = isInterleaved ? 16 : layout == vVolVertexLayout::Position2D ? 8 : kElementSize;
    return true;
}

// May be called repeatedly; only the first call after an opening does anything. The setters need a
// new opening afterwards.
void vVolVertexCursor::Unlock() {
    if (!m_IsLocked) {
        return;
    }
    m_IsLocked = false;
    for (uint32_t i = 0; i < eStreamCount; ++i) {
        if (m_Streams[i]) {
            m_Batch->Unlock(i);
        }
    }
    m_Streams = {};
}

void vVolVertexCursor::SetPosition(float x, float y, float z) {
    const float values[] = {x, y, z};
    std::memcpy(m_Streams[ePosition], values, sizeof(values));
}

void vVolVertexCursor::SetPosition2D(float x, float y) {
    const float values[] = {x, y};
    std::memcpy(m_Streams[ePosition], values, sizeof(values));
}

// The setters don't test their pointer as the copies do, so the layout must have the stream they
// write to.
void vVolVertexCursor::SetNormal(float x, float y, float z) {
    const float values[] = {x, y, z};
    std::memcpy(m_Streams[eNormal], values, sizeof(values));
}

void vVolVertexCursor::SetTexCoord(float u, float v) {
    const float values[] = {u, v, 0};
    // The stream has three floats for each vertex, so the third is written as 0.
    std::memcpy(m_Streams[eTexCoord], values, sizeof(values));
}

// Only for PositionUInt2: the 8 bytes fit behind a position of 8, but not behind the 12 of
// PositionColor.
void vVolVertexCursor::SetAttribUInt2(uint32_t a, uint32_t b) {
    const uint32_t values[] = {a, b};
    std::memcpy(m_Attribute, values, sizeof(values));
}

void vVolVertexCursor::SetColor(float red, float green, float blue, float alpha, bool gammaToLinear) {
    float values[] = {red, green, blue, alpha};
    if (gammaToLinear) {
        // Alpha isn't a colour value and stays as it is.
        vColorServices::ConvertGammaToLinearSpace(values[0], values[1], values[2]);
    }
    for (int i = 0; i < 4; ++i) {
        // Clamping keeps the product within a byte; the fraction is cut off, so 0.5 gives 127 and
        // 1 gives 255.
        m_Attribute[i] = static_cast<uint8_t>(std::clamp(values[i], 0.0f, 1.0f) * 255);
    }
}

void vVolVertexCursor::Next(uint32_t count) {
    m_Streams[ePosition] += size_t{count} * m_Stride;
    if (m_Attribute) {
        m_Attribute += size_t{count} * m_Stride;
    }
    // Stops at the first null pointer, which works because _Lock fills the streams from 0 on
    // without gaps.
    for (uint32_t i = eNormal; i < eStreamCount && m_Streams[i]; ++i) {
        m_Streams[i] += size_t{count} * kElementSize;
    }
}

// Skips a stream that the layout lacks and an array that the source lacks; in the latter case the
// zeros from _Lock remain, except for positions.
void vVolVertexCursor::_Copy(uint8_t* target, const float* source, uint32_t count) {
    if (target && source) {
        std::memcpy(target, source, size_t{count} * kElementSize);
    }
}

// Writes 12 bytes after 12 bytes, so it suits only layouts whose stream 0 holds nothing but three
// floats.
void vVolVertexCursor::CopyPositions(const float* source, uint32_t count) {
    _Copy(m_Streams[ePosition], source, count);
}

void vVolVertexCursor::CopyNormals(const float* source, uint32_t count) {
    _Copy(m_Streams[eNormal], source, count);
}

void vVolVertexCursor::CopyTexCoords(const float* source, uint32_t count) {
    _Copy(m_Streams[eTexCoord], source, count);
}

void vVolVertexCursor::CopyTangents(const float* source, uint32_t count) {
    _Copy(m_Streams[eTangentOrExtra], source, count);
}

void vVolVertexCursor::CopyBinormals(const float* source, uint32_t count) {
    _Copy(m_Streams[eBinormal], source, count);
}

// Steps by the layout's stride, so with PositionColor the colour bytes 12 to 15 of each vertex
// stay untouched.
void vVolVertexCursor::CopyPositionsInterleaved(const float* source, uint32_t count) {
    vVolCopyStrided(m_Streams[ePosition], 0, m_Stride, source, kElementSize, count);
}

void vVolVertexCursor::FillNormals(const float normal[3], uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        _Copy(m_Streams[eNormal] + size_t{i} * kElementSize, normal, 1);
    }
}

// Shares its stream with CopyTangents, so a draw can use only one of them.
void vVolVertexCursor::FillExtra(const float value[3], uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
        _Copy(m_Streams[eTangentOrExtra] + size_t{i} * kElementSize, value, 1);
    }
}
