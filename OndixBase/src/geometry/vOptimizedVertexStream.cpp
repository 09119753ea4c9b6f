/*
 * Keeps vertices in main memory and moves them into chunks of the shared vertex buffers. _Create()
 * asks the allocator which layout the shared buffers use for the caller's declaration, _Lock()
 * hands out memory in the caller's own layout, and _Prepare() fits the chunks and uploads,
 * interleaving on the way when the two layouts differ. GetPlace(), GetBaseVertex() and _Record()
 * then tell draws where the vertices lie. Whether the streams share one chunk or have one each
 * depends on vSharedBuffers::s_Placement, which preparation and lookup both have to follow.
 */
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelFatalError.h>
#include <OndixBase/vOptimizedVertexStream.h>
#include <Trowel/KelChecks.h>

#include <cstring>
#include <utility>

#include "geometry/vSharedBuffers.h"

namespace {

// Running out of memory is a fatal error here, so the callers use the result without a check.
vMemoryBlock AllocateData(std::uint64_t size) {
    vMemoryBlock data = vMemory::AllocateUnset(size);
    if (!data) {
        KelFatalError(
            "AssertionFailed:m_Data[iStream] && \"This assert indicates we have run out of memory, and this "
            "will result in a crash. Please restart the session.\"");
    }
    return data;
}

// size: that of the vertex, or 0 for one that is only known at run time. A fixed one is copied in registers.
template <std::size_t size>
void CopyVertices(const std::uint8_t* from, std::uint8_t* to, std::uint32_t count, std::size_t vertexSize,
                  std::size_t stride) {
    for (std::uint32_t i = 0; i < count; ++i) {
        // The source is packed, while the target moves on by the whole interleaved vertex and
        // leaves the bytes between for the other source streams.
        std::memcpy(to, from, size != 0 ? size : vertexSize);
        from += vertexSize;
        to += stride;
    }
}

// A case must name the same size in its label and its template argument, because a fixed copy
// ignores the vertexSize it is given. Any other size, such as 20, takes the variant that reads it
// at run time.
auto GetCopy(std::uint32_t vertexSize) {
    switch (vertexSize) {
        case 8:
            return CopyVertices<8>;
        case 12:
            return CopyVertices<12>;
        case 24:
            return CopyVertices<24>;
        default:
            return CopyVertices<0>;
    }
}

}  // namespace

vOptimizedVertexStream::~vOptimizedVertexStream() {
    ClearStreamData();
}

vOptimizedVertexStream::vOptimizedVertexStream(const vOptimizedVertexStream& other)
    : vVertexStream(other),
      m_SourceDeclaration(other.m_SourceDeclaration),
      m_WantsBaseVertex(other.m_WantsBaseVertex),
      m_IsDirty(other.m_IsDirty) {
    // Sizes and hints are taken over, chunks are not: they stay with the source, and the copy gets
    // its own when it is prepared.
    for (std::size_t i = 0; i < m_Streams.size(); ++i) {
        const Stream& source = other.m_Streams[i];
        m_Streams[i].m_Size = source.m_Size;
        m_Streams[i].m_Hint = source.m_Hint;
        if (source.m_Data) {
            m_Streams[i].m_Data = AllocateData(source.m_Size);
            std::memcpy(m_Streams[i].m_Data.get(), source.m_Data.get(), source.m_Size);
        }
    }
}

vOptimizedVertexStream& vOptimizedVertexStream::operator=(const vOptimizedVertexStream& other) {
    if (this != &other) {
        // Copying first keeps the source's data independent of what is cleared here. The copy owns
        // no chunks, so its destructor has none to give back after the move.
        vOptimizedVertexStream copy(other);
        vVertexStream::operator=(other);
        ClearStreamData();
        m_SourceDeclaration = copy.m_SourceDeclaration;
        m_Streams = std::move(copy.m_Streams);
        m_WantsBaseVertex = copy.m_WantsBaseVertex;
        m_IsDirty = copy.m_IsDirty;
    }
    return *this;
}

std::uint64_t vOptimizedVertexStream::GetObjectSizeInBytes() {
    return sizeof(vOptimizedVertexStream) + _GetSizeInBytes();
}

// Sizes, hints and declarations stay, so a later lock can allocate the same memory again.
void vOptimizedVertexStream::ClearStreamData() {
    for (Stream& stream : m_Streams) {
        stream.m_Data.reset();
        vSharedBuffers::Free(vSharedBuffers::GetVertexAllocator(), stream.m_Chunk);
    }
}

// Otherwise the source has more streams than the shared buffers, where all its attributes are interleaved.
bool vOptimizedVertexStream::_HasSourceLayout() const {
    return m_SourceDeclaration->GetStreamCount() == m_Declaration->GetStreamCount();
}

// A base vertex can't serve two buffers.
bool vOptimizedVertexStream::_UsesBaseVertex() const {
    return m_WantsBaseVertex && m_Declaration && m_Declaration->GetStreamCount() <= 1;
}

std::uint32_t vOptimizedVertexStream::GetBaseVertex() const {
    const std::uint32_t vertexSize = _UsesBaseVertex() ? m_Declaration->GetVertexSize(0) : 0;
    // A chunk at byte 4800 with vertices of 24 bytes gives base vertex 200. The result is 0 when
    // no base vertex is used; GetPlace() then carries the offset in bytes.
    return vertexSize != 0 ? static_cast<std::uint32_t>(m_Streams[0].m_Chunk.GetOffset() / vertexSize) : 0;
}

vOptimizedVertexStream::Place vOptimizedVertexStream::GetPlace(std::uint32_t stream) const {
    if (GetStreamSize(stream) == 0) {
        return {};
    }
    const bool isTogether = vSharedBuffers::s_Placement == vSharedBuffers::Placement::Together;
    const vBufferChunk::handle& chunk = m_Streams[isTogether ? 0 : stream].m_Chunk;
    // The chunk's offset is already in the base vertex and would count twice if it were added here
    // as well.
    if (_UsesBaseVertex()) {
        return {chunk.GetBuffer(), 0};
    }
    // With both streams in one chunk, the second begins right behind the first: for a chunk at
    // 4096 and 100 positions of 12 bytes, at 4096 + 1200 = 5296.
    return {chunk.GetBuffer(), chunk.GetOffset() + (isTogether && stream == 1 ? m_Streams[0].m_Size : 0)};
}

// The allocator names the first of a row of hints. If that is 6, the streams get 6 and 7; a common
// chunk then asks for 6, while separate chunks add one and ask for 7 and 8.
vVertexDeclaration* vOptimizedVertexStream::_TakeLayout(vBufferAlloc_v2& allocator) {
    std::uint16_t hint = 0;
    vVertexDeclaration* const layout = allocator.GetInterleavedDeclaration(m_SourceDeclaration.Get(), hint);
    for (Stream& stream : m_Streams) {
        stream.m_Hint = hint++;
    }
    return layout;
}

bool vOptimizedVertexStream::_Create(std::uint32_t count, vVertexDeclaration* declaration) {
    vBufferAlloc_v2* const vboAlloc = vSharedBuffers::GetVertexAllocator();
    // Leaves before anything is changed, so an existing stream keeps its contents.
    if (!vboAlloc) {
        Check_Pointer_Failed__("vboAlloc");
        return false;
    }
    m_SourceDeclaration = declaration;
    vVertexDeclaration* const shared = _TakeLayout(*vboAlloc);
    // The allocator has no shared layout for this declaration. The stream is then set up empty,
    // with a count of 0 and no declarations, and the creation reports failure.
    if (!shared) {
        ClearStreamData();
        m_SourceDeclaration.Reset();
        count = 0;
    }
    vVertexStream::_Create(count, shared);
    for (std::uint32_t i = 0; i < m_Streams.size(); ++i) {
        Stream& stream = m_Streams[i];
        const std::uint64_t size = shared ? std::uint64_t{count} * shared->GetVertexSize(i) : 0;
        // Memory of the right size is kept along with its contents. Going from 100 vertices of 24
        // bytes to 200 of 12 leaves 2400 bytes, so nothing is dropped.
        if (size != stream.m_Size) {
            stream.m_Data.reset();
        }
        // A chunk is given back here only if its stream is now empty. Otherwise _Prepare() decides
        // whether it still fits.
        if (size == 0) {
            vSharedBuffers::Free(vboAlloc, stream.m_Chunk);
        }
        stream.m_Size = size;
    }
    return shared != nullptr;
}

void* vOptimizedVertexStream::_Lock(std::uint32_t first, std::uint32_t count, std::uint32_t stream) {
    // The count is tested first: a refused creation leaves it at 0 and the source declaration
    // null, which must not be reached then.
    if (first >= m_VertexCount || stream >= m_SourceDeclaration->GetStreamCount()) {
        return nullptr;
    }
    // The streams of a source that will be interleaved lie one after the other until then.
    const bool hasSourceLayout = _HasSourceLayout();
    Stream& memory = m_Streams[hasSourceLayout ? stream : 0];
    if (memory.m_Size == 0) {
        return nullptr;
    }
    if (!memory.m_Data) {
        memory.m_Data = AllocateData(memory.m_Size);
        // When the source is going to be interleaved, a lock covers just one of several streams in
        // this memory, so even a full one leaves bytes unwritten and the block is cleared.
        const bool isWhole = hasSourceLayout && first == 0 && count >= m_VertexCount;
        if (!isWhole) {
            std::memset(memory.m_Data.get(), 0, memory.m_Size);
        }
    }
    std::uint64_t start = 0;
    for (std::uint32_t i = 0; !hasSourceLayout && i < stream; ++i) {
        // For 100 vertices with 12 bytes in stream 0 and 8 in stream 1, a lock of stream 1 from
        // vertex 10 starts at 1200 + 80 = 1280.
        start += std::uint64_t{m_SourceDeclaration->GetVertexSize(i)} * m_VertexCount;
    }
    return memory.m_Data.get() + start + std::uint64_t{m_SourceDeclaration->GetVertexSize(stream)} * first;
}

// Memory of the graphics core; null when there is none.
void* vOptimizedVertexStream::_InterleaveData() const {
    void* const block = vGraphicsCore::AllocateResourceMemory(nullptr, m_Streams[0].m_Size, 8);
    if (!block) {
        return nullptr;
    }
    const std::uint32_t stride = m_Declaration->GetVertexSize(0);
    const std::uint8_t* from = m_Streams[0].m_Data.get();
    auto* to = static_cast<std::uint8_t*>(block);
    // Each round spreads one source stream over all vertices. With source sizes 12 and 8 and a
    // stride of 20, the first goes to 0, 20, 40 and the second to 12, 32, 52. This relies on the
    // shared layout keeping the source streams in their order.
    for (std::uint32_t i = 0; i < m_SourceDeclaration->GetStreamCount(); ++i) {
        const std::uint32_t vertexSize = m_SourceDeclaration->GetVertexSize(i);
        GetCopy(vertexSize)(from, to, m_VertexCount, vertexSize, stride);
        from += std::uint64_t{vertexSize} * m_VertexCount;
        to += vertexSize;
    }
    return block;
}

bool vOptimizedVertexStream::_Prepare() {
    vBufferAlloc_v2* const vboAlloc = vSharedBuffers::GetVertexAllocator();
    if (!vboAlloc) {
        Check_Pointer_Failed__("vboAlloc");
        return false;
    }
    // The allocator may have come with a restart of the engine, and then it has other hints.
    if (!IsValid() && m_SourceDeclaration && !_TakeLayout(*vboAlloc)) {
        return false;
    }
    const bool isTogether = vSharedBuffers::s_Placement == vSharedBuffers::Placement::Together;
    if (!(isTogether ? _PrepareInSameGPUBuffer(*vboAlloc) : _PrepareInSeperateGPUBuffer(*vboAlloc))) {
        return false;
    }
    // Cleared only after both streams went through. If the second fails, the mark stays, and the
    // next attempt passes over the first because its memory is already gone.
    m_IsDirty = false;
    return true;
}

bool vOptimizedVertexStream::_PrepareInSameGPUBuffer(vBufferAlloc_v2& allocator) {
    vBufferChunk::handle& chunk = m_Streams[0].m_Chunk;
    // An empty stream needs no chunk and counts as prepared.
    if (ComputeBufferSize() == 0) {
        return true;
    }
    return vSharedBuffers::Fit(allocator, chunk, m_Streams[0].m_Hint, ComputeBufferSize()) &&
           _Upload(m_Streams[0], chunk, 0) && _Upload(m_Streams[1], chunk, m_Streams[0].m_Size);
}

// Gives each stream that has data a chunk of its own. The first failure ends the loop, and streams
// done before it keep their chunks.
bool vOptimizedVertexStream::_PrepareInSeperateGPUBuffer(vBufferAlloc_v2& allocator) {
    for (Stream& stream : m_Streams) {
        if (stream.m_Size != 0 &&
            !(vSharedBuffers::Fit(allocator, stream.m_Chunk, stream.m_Hint + 1, stream.m_Size) &&
              _Upload(stream, stream.m_Chunk, 0))) {
            return false;
        }
    }
    return true;
}

// One mark serves both streams: the one that has no new data keeps what it uploaded before.
bool vOptimizedVertexStream::_Upload(Stream& stream, const vBufferChunk::handle& chunk,
                                     std::uint64_t offset) {
    if (!m_IsDirty || !stream.m_Data) {
        return true;
    }
    // The graphics core takes the memory over, which is its own (2) or the stream's (1).
    const bool isOwn = _HasSourceLayout();
    void* const data = isOwn ? stream.m_Data.release() : _InterleaveData();
    // Without memory for interleaving, the stream still holds its data, so the upload can be tried
    // again.
    if (!data) {
        return false;
    }
    // Frees the source of an interleaved copy; in the other case the release above has already
    // emptied it.
    stream.m_Data.reset();
    return vGraphicsCore::UpdateBuffer(nullptr, chunk.GetBuffer(), data, chunk.GetOffset() + offset,
                                       stream.m_Size, isOwn ? 1 : 2, 0, 0, 0xFFFFFFFF);
}

void vOptimizedVertexStream::_Record(vCommandData_Layout& layout, vCommandData_VertexBuffer* buffers,
                                     std::uint32_t& count) {
    count = 0;
    if (!IsValid()) {
        layout.Clear();
        return;
    }
    // The caller provides room for one entry per stream. Streams without a buffer are skipped and
    // the entries stay dense, so each one carries its stream number.
    for (std::uint32_t i = 0; i < m_Streams.size(); ++i) {
        if (const Place place = GetPlace(i); place.m_Buffer != 0) {
            buffers[count++] = {place.m_Buffer, place.m_Offset, m_Declaration->GetVertexSize(i), i};
        }
    }
    m_Declaration->Record(layout);
}
