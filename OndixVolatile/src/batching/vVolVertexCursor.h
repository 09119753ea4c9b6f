#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

#include "batching/vVolBatcher.h"

// Copies elements of a packed array to base + offset, each at the next multiple of the stride.
void vVolCopyStrided(void* base, size_t offset, size_t stride, const void* source, size_t elementSize,
                     size_t count);

// Writes the vertices of one draw into a batch. Opened by one of two ways, unlocked when it ends at the
// latest. The setters write at the pointers as they stand; Next moves them to the next vertex, the copies
// leave them alone. After a failed opening nothing may be written.
class vVolVertexCursor {
public:
    vVolVertexCursor() = default;
    ~vVolVertexCursor() { Unlock(); }
    vVolVertexCursor(const vVolVertexCursor&) = delete;
    vVolVertexCursor& operator=(const vVolVertexCursor&) = delete;

    // Room for the key's vertices, which indices draw. False when there is none.
    bool Open(uint32_t layout, const vVolBatchKey& key);
    // The same for vertices that are drawn in their own order.
    bool OpenDraw(uint32_t layout, const vVolBatchKey& key);
    // Makes the vertices count; place and key stay known to the indices.
    void Unlock();

    void SetPosition(float x, float y, float z);
    void SetPosition2D(float x, float y);
    void SetNormal(float x, float y, float z);
    void SetTexCoord(float u, float v);
    void SetAttribUInt2(uint32_t a, uint32_t b);
    void SetColor(float red, float green, float blue, float alpha, bool gammaToLinear);
    void Next(uint32_t count = 1);

    // Packed elements of three floats.
    void CopyPositions(const float* source, uint32_t count);
    void CopyNormals(const float* source, uint32_t count);
    void CopyTexCoords(const float* source, uint32_t count);
    void CopyTangents(const float* source, uint32_t count);
    void CopyBinormals(const float* source, uint32_t count);
    void CopyPositionsInterleaved(const float* source, uint32_t count);
    void FillNormals(const float normal[3], uint32_t count);
    void FillExtra(const float value[3], uint32_t count);

    const vVolVertexBatch* GetBatch() const { return m_Batch; }
    uint32_t GetBatchIndex() const { return m_BatchIndex; }
    uint32_t GetFirstVertex() const { return m_FirstVertex; }
    // Of the draws to come; whoever emits indices sets count and topology.
    vVolBatchKey m_Key;

private:
    // Streams of the layouts with several of them.
    enum Stream : uint32_t { ePosition, eNormal, eTexCoord, eTangentOrExtra, eBinormal, eStreamCount };

    bool _Lock(vVolVertexBatch* batch);
    static void _Copy(uint8_t* target, const float* source, uint32_t count);

    vVolVertexBatch* m_Batch = nullptr;
    uint32_t m_BatchIndex = 0;
    uint32_t m_FirstVertex = 0;
    std::array<uint8_t*, eStreamCount> m_Streams = {};
    uint8_t* m_Attribute = nullptr;  // colour or integers beside the position
    uint32_t m_Stride = 0;           // of stream 0; all others have 12 bytes
    bool m_IsLocked = false;
};
