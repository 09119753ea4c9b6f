/*
 * Keeps indices in main memory until they move into a chunk of the shared index buffer. A lock
 * hands out memory at the full element size; _Prepare() then narrows dirty 32-bit indices to 16
 * bits if their range allows it, fits the chunk to the resulting size and passes the memory to the
 * graphics core. Draws combine _Record() with GetStartIndex(). m_CompressedElementSize and
 * m_StartOffset describe the data in m_Data and have to change together with it.
 */
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelFatalError.h>
#include <OndixBase/vOptimizedIndexStream.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "geometry/vSharedBuffers.h"

namespace {

// Ends a strip.
constexpr std::uint32_t kRestart = 0xFFFFFFFF;
constexpr std::uint16_t kShortRestart = 0xFFFF;

// Buffers are uploaded in whole words.
std::uint64_t RoundUp(std::uint64_t size) {
    // Three 16-bit indices take 6 bytes and become 8; a multiple of 4 stays as it is.
    return (size + 3) & ~std::uint64_t{3};
}

}  // namespace

vOptimizedIndexStream::~vOptimizedIndexStream() {
    ClearStreamData();
}

vOptimizedIndexStream::vOptimizedIndexStream(const vOptimizedIndexStream& other)
    : vIndexStream(other),
      m_StartOffset(other.m_StartOffset),
      m_CompressedElementSize(other.m_CompressedElementSize),
      m_Hint(other.m_Hint),
      m_IsDirty(other.m_IsDirty) {
    // The chunk stays with the source, so the copy has to be prepared for itself. The allocation
    // below relies on the count and the element sizes having been set by the initializers above.
    if (other.m_Data) {
        _AllocateData();
        std::memcpy(m_Data.get(), other.m_Data.get(), _GetNeededSize());
    }
}

vOptimizedIndexStream& vOptimizedIndexStream::operator=(const vOptimizedIndexStream& other) {
    if (this != &other) {
        // The data is copied before this stream's own is cleared, and then moved over. The old
        // chunk is given back, as it holds the previous indices.
        vOptimizedIndexStream copy(other);
        vIndexStream::operator=(other);
        ClearStreamData();
        m_Data = std::move(copy.m_Data);
        m_StartOffset = copy.m_StartOffset;
        m_CompressedElementSize = copy.m_CompressedElementSize;
        m_Hint = copy.m_Hint;
        m_IsDirty = copy.m_IsDirty;
    }
    return *this;
}

std::uint64_t vOptimizedIndexStream::GetObjectSizeInBytes() {
    return sizeof(vOptimizedIndexStream) + vOptimizedIndexStream::_GetSizeInBytes();
}

void vOptimizedIndexStream::UnloadFromGPU() {
    vSharedBuffers::Free(vSharedBuffers::GetIndexAllocator(), m_Chunk);
}

void vOptimizedIndexStream::ClearStreamData() {
    m_Data.reset();
    vSharedBuffers::Free(vSharedBuffers::GetIndexAllocator(), m_Chunk);
}

std::uint32_t vOptimizedIndexStream::GetStartIndex() const {
    // Counted in indices of the stored width: a chunk at byte 4096 starts at index 2048 with
    // 2-byte indices, but at 1024 with 4-byte ones.
    return static_cast<std::uint32_t>(m_Chunk.GetOffset() / _GetStoredSize());
}

bool vOptimizedIndexStream::_Create(std::uint32_t count, vIndexFormat::Type format) {
    // The chunk is left alone here. The next _Prepare() keeps or replaces it, depending on the new
    // size.
    m_Data.reset();
    m_IsDirty = false;
    m_CompressedElementSize = 0;
    m_StartOffset = 0;
    return vIndexStream::_Create(count, format);
}

std::uint64_t vOptimizedIndexStream::_GetNeededSize() const {
    return RoundUp(std::uint64_t{m_IndexCount} * _GetStoredSize());
}

void vOptimizedIndexStream::_AllocateData() {
    m_Data = vMemory::AllocateUnset(_GetNeededSize());
    if (!m_Data) {
        KelFatalError(
            "AssertionFailed:m_Data && \"This assert indicates we have run out of memory, and this will "
            "result in a crash. Please restart the session.\"");
    }
}

void* vOptimizedIndexStream::_Lock(std::uint32_t first, std::uint32_t count) {
    // Also catches an empty stream, where even index 0 lies past the end.
    if (first >= m_IndexCount) {
        return nullptr;
    }
    if (!m_Data) {
        m_CompressedElementSize = 0;
        m_StartOffset = 0;
        _AllocateData();
        // The new memory is unset. With 6 indices, a lock of (0, 6) covers all of it and skips the
        // clearing, while (2, 4) would leave the first two undefined.
        if (first != 0 || count < m_IndexCount) {
            std::memset(m_Data.get(), 0, _GetNeededSize());
        }
    } else if (m_CompressedElementSize != 0) {
        // The caller writes indices of m_ElementSize, so narrowed data must be widened before its
        // address is given out.
        _WidenData();
    }
    return m_Data.get() + std::uint64_t{first} * m_ElementSize;
}

void vOptimizedIndexStream::CompressIndexes() {
    if (m_ElementSize != 4 || m_CompressedElementSize != 0 || !m_Data || m_IndexCount == 0) {
        return;
    }
    const auto* const indices = reinterpret_cast<const std::uint32_t*>(m_Data.get());
    // The restart value is the largest there is, so it can't lower the minimum. For the maximum it
    // counts as 0, which keeps it out of the range.
    std::uint32_t minimum = kRestart;
    std::uint32_t maximum = 0;
    for (std::uint32_t i = 0; i < m_IndexCount; ++i) {
        // Selected without a branch, so that the loop runs on vectors.
        minimum = std::min(minimum, indices[i]);
        maximum = std::max(maximum, indices[i] == kRestart ? 0 : indices[i]);
    }
    // 0xFFFF stays free for the restart value.
    if (minimum >= maximum || maximum - minimum >= kShortRestart) {
        // Data with nothing but restarts, or with one index repeated, ends here too and stays at
        // 32 bits. A spread of 65534 still fits, one of 65535 would collide with the short
        // restart.
        return;
    }
    // Set before the allocation, which takes its size from _GetStoredSize().
    m_CompressedElementSize = 2;
    m_StartOffset = minimum;
    const vMemoryBlock wide = std::move(m_Data);
    _AllocateData();
    auto* const shorts = reinterpret_cast<std::uint16_t*>(m_Data.get());
    for (std::uint32_t i = 0; i < m_IndexCount; ++i) {
        // With a minimum of 70000, the indices 70000, 70002 and a restart become 0, 2 and 0xFFFF.
        shorts[i] = indices[i] == kRestart ? kShortRestart : static_cast<std::uint16_t>(indices[i] - minimum);
    }
}

// Undoes the compression of data that could not be uploaded.
void vOptimizedIndexStream::_WidenData() {
    const vMemoryBlock narrow = std::move(m_Data);
    const auto* const shorts = reinterpret_cast<const std::uint16_t*>(narrow.get());
    const std::uint32_t minimum = std::exchange(m_StartOffset, 0);
    m_CompressedElementSize = 0;
    _AllocateData();
    auto* const indices = reinterpret_cast<std::uint32_t*>(m_Data.get());
    for (std::uint32_t i = 0; i < m_IndexCount; ++i) {
        // The reverse step: 2 becomes 70002 again, and 0xFFFF the long restart.
        indices[i] = shorts[i] == kShortRestart ? kRestart : shorts[i] + minimum;
    }
}

bool vOptimizedIndexStream::_Prepare() {
    if (!m_Data) {
        return false;
    }
    vBufferAlloc_v2* const iboAlloc = vSharedBuffers::GetIndexAllocator();
    if (!iboAlloc) {
        Check_Pointer_Failed__("iboAlloc");
        return false;
    }
    // Must come before the size is taken, since the chunk is cut for the narrowed indices.
    if (m_IsDirty) {
        CompressIndexes();
    }
    const std::uint64_t size = _GetNeededSize();
    if (!vSharedBuffers::Fit(*iboAlloc, m_Chunk, m_Hint + 1, size)) {
        return false;
    }
    if (!m_IsDirty) {
        return true;
    }
    m_IsDirty = false;
    // The graphics core takes the memory over.
    return vGraphicsCore::UpdateBuffer(nullptr, m_Chunk.GetBuffer(), m_Data.release(), m_Chunk.GetOffset(),
                                       size, 1, 0, 0, 0xFFFFFFFF);
}

void vOptimizedIndexStream::_Record(vCommandData_IndexBuffer& command) {
    // m_StartOffset goes along because narrowed indices are relative to it. Where the chunk begins
    // is told separately by GetStartIndex().
    command = {m_Chunk.GetBuffer(), 0, _GetStoredSize(), m_StartOffset};
}

std::uint64_t vOptimizedIndexStream::_GetSizeInBytes() {
    return m_Data ? std::uint64_t{m_IndexCount} * _GetStoredSize() : 0;
}
