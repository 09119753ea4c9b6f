/*
 * Holds the buffers to which volatile geometry is appended piece by piece. Lock hands out the room
 * behind the m_Used elements already written, Unlock moves m_Used past it, and _Recycle starts
 * again at zero. A vertex batch's layout picks both its declaration and its kind of stream. When a
 * stream can't be created, m_Stream is null; Lock and Unlock use it untested, so such a batch must
 * not be filled.
 */
#include <Kiln/vStaticStreams.h>

#include "batching/vVolBatcher.h"

namespace {

using Format = vAttribFormat;

// By vVolVertexLayout.
const vVertexDeclaration::Desc& GetLayoutDesc(uint32_t layout) {
    // Entries stand in the order of the layout numbers. An element's third value is its stream,
    // the fourth its byte offset: the colour starts at 12, behind three floats of four bytes.
    static const vVertexDeclaration::Desc s_Layouts[] = {
        {1, {{"_SBPosition", Format::Float2}}},
        {1, {{"_SBPosition", Format::Float3}}},
        {2, {{"_SBPosition", Format::Float3}, {"_SBColor", Format::UByte4N, 0, 12}}},
        {2, {{"_SBPosition", Format::Float2}, {"_SBAttribUInt2", Format::UInt2, 0, 8}}},
        {3,
         {{"_SBPosition", Format::Float3},
          {"_SBNormal", Format::Float3, 1},
          {"_SBTexCoord0", Format::Float3, 2}}},
        {5,
         {{"_SBPosition", Format::Float3},
          {"_SBNormal", Format::Float3, 1},
          {"_SBTexCoord0", Format::Float3, 2},
          {"_SBTangent", Format::Float3, 3},
          {"_SBBinormal", Format::Float3, 4}}},
        // Of texts: the normal holds the rest of the anchor, which its floats leave out.
        {4,
         {{"_SBPosition", Format::Float3},
          {"_SBNormal", Format::Float3, 1},
          {"_SBTexCoord0", Format::Float3, 2},
          {"_SBAnchorPosition", Format::Float3, 3}}},
        {3, {{"_SBPosition", Format::Float3}, {"", Format::Float3, 1}, {"_SBTexCoord0", Format::Float3, 2}}},
    };
    static_assert(std::size(s_Layouts) == vVolVertexLayout::Count);
    return s_Layouts[layout];
}

// Those with several streams are written anew in every frame.
bool IsVolatile(uint32_t layout) {
    return vVolVertexLayout::GetStreamCount(layout) > 1;
}

}  // namespace

uint32_t vVolVertexLayout::GetStreamCount(uint32_t layout) {
    // Each count is the highest stream number in s_Layouts plus one: layout 6 uses streams 0 to 3,
    // so 4. Layouts 4 to 7 thereby count as volatile.
    constexpr std::array<uint32_t, Count> kCounts = {1, 1, 1, 1, 3, 5, 4, 3};
    return layout < Count ? kCounts[layout] : 0;
}

vVolVertexBatch::vVolVertexBatch(uint32_t layout, uint32_t capacity) : vVolBatch(capacity), m_Layout(layout) {
    const ONK::vRefPtr<vVertexDeclaration> declaration =
        vVertexDeclaration::CreateInstance(GetLayoutDesc(layout));
    m_Stream = IsVolatile(layout) ? new vVolatileVertexStream : new vStaticVertexStream;
    if (!m_Stream->Create(capacity, declaration.Get())) {
        m_Stream = nullptr;
    }
}

vVolVertexBatch::~vVolVertexBatch() = default;

void* vVolVertexBatch::Lock(uint32_t count, uint32_t stream) {
    m_Locked = count;
    return m_Stream->Lock(m_Used, count, stream);
}

void vVolVertexBatch::Unlock(uint32_t stream) {
    m_Stream->Unlock(stream);
    // Every stream is locked at the same m_Used, so stream 0 may be unlocked only after the others
    // have been locked: this moves the start, from 100 to 124 for 24 vertices.
    if (stream == 0) {
        m_Used += m_Locked;
    }
}

void vVolVertexBatch::_Recycle() {
    m_Used = 0;
    if (IsVolatile(m_Layout)) {
        // The cast holds because the constructor chose the stream by the same test.
        static_cast<vVolatileVertexStream*>(m_Stream.Get())->Flush();
    }
}

vVolIndexBatch::vVolIndexBatch(vIndexFormat::Type format, uint32_t capacity)
    : vVolBatch(capacity), m_Format(format), m_Stream(new vStaticIndexStream) {
    if (!m_Stream->Create(capacity, format)) {
        m_Stream = nullptr;
    }
}

vVolIndexBatch::~vVolIndexBatch() = default;

void* vVolIndexBatch::Lock(uint32_t count) {
    m_Locked = count;
    return m_Stream->Lock(m_Used, count);
}

void vVolIndexBatch::Unlock() {
    m_Stream->Unlock();
    m_Used += m_Locked;
    m_Locked = 0;
}

void vVolIndexBatch::_Recycle() {
    m_Used = 0;
    m_IndexOffset = 0;
}
