/*
 * Uploads vertices into GPU buffers and uses these again instead of making new ones for each
 * filling. Fill builds a stream with three buffers; when the last reference to the stream goes,
 * its destructor puts them on a shared free list, where a later Fill finds them. Flush empties
 * that list and raises the generation, so streams still out then delete their buffers instead. The
 * mutex guards the list, since streams may end on another thread.
 */
#include "vid/vVidBuffer.h"

#include <Anvil/vGraphicsCore.h>

#include <optional>
#include <utility>

namespace {

std::optional<vVidFreeBuffers::Buffer> TakeFreeBuffer(vVidFreeBuffers& owner) {
    const std::lock_guard lock(owner.m_Mutex);
    if (owner.m_Buffers.empty()) {
        return std::nullopt;
    }
    // Taking from the back suits fillings of equal size: 100 vertices at strides of 12, 16 and 12
    // bytes give back 1200, 1600 and 1200, which reads the same in reverse, so each buffer fits
    // its next use.
    const vVidFreeBuffers::Buffer buffer = owner.m_Buffers.back();
    owner.m_Buffers.pop_back();
    return buffer;
}

// Handle 0 when there is no memory.
vVidFreeBuffers::Buffer MakeFilledBuffer(vVidFreeBuffers& owner, const void* data, uint32_t size) {
    if (const auto free = TakeFreeBuffer(owner)) {
        // A buffer that is too small or can't be updated is deleted, not put back, so one call
        // uses up at most one free buffer.
        if (free->m_Size >= size &&
            vGraphicsCore::UpdateBuffer(nullptr, free->m_Handle, data, 0, size, 0, 0, 0, 0xFFFFFFFF)) {
            return *free;
        }
        vGraphicsCore::DeleteBuffer(nullptr, free->m_Handle);
    }
    vBuffer::Desc desc;
    desc.m_Size = size;
    desc.m_Usage = 1;
    desc.m_Data = data;
    desc.m_DataSize = size;
    vVidFreeBuffers::Buffer buffer{0, size};
    vGraphicsCore::CreateBuffer(nullptr, desc, buffer.m_Handle);
    return buffer;
}

}  // namespace

vVidVertexStream::vVidVertexStream(std::shared_ptr<vVidFreeBuffers> owner, uint32_t generation)
    : m_Owner(std::move(owner)), m_Generation(generation) {}

vVidVertexStream::~vVidVertexStream() {
    const std::lock_guard lock(m_Owner->m_Mutex);
    for (const vVidFreeBuffers::Buffer& buffer : m_Filled) {
        // Compared under the lock: a Flush in between would leave the buffer on a list that was
        // just emptied.
        if (m_Owner->m_Generation == m_Generation) {
            m_Owner->m_Buffers.push_back(buffer);
        } else {
            vGraphicsCore::DeleteBuffer(nullptr, buffer.m_Handle);
        }
    }
}

void vVidVertexStream::AddFilledBuffer(vVidFreeBuffers::Buffer buffer, uint32_t stride) {
    AddBuffer(buffer.m_Handle, stride);
    m_Filled.push_back(buffer);
}

vVidBuffer::vVidBuffer() : m_FreeBuffers(std::make_shared<vVidFreeBuffers>()) {}

vVidBuffer::~vVidBuffer() {
    Flush();
}

void vVidBuffer::Fill(const float* positions, const float* colors, const float* uvs, uint32_t count) {
    if (!m_Declaration) {
        m_Declaration = vVertexDeclaration::CreateInstance({3,
                                                            {{"_SBPosition", vAttribFormat::Float3, 0},
                                                             {"_SBColor", vAttribFormat::Float4, 1},
                                                             {"_SBTexCoord0", vAttribFormat::Float3, 2}}});
    }
    // Nobody else changes the generation.
    const ONK::vRefPtr<vVidVertexStream> stream(
        new vVidVertexStream(m_FreeBuffers, m_FreeBuffers->m_Generation));
    stream->Create(count, m_Declaration.Get());
    // The buffers of the previous filling are free at once when nothing was drawn from it.
    m_Stream.Reset();
    const float* const data[vVidVertexStream::kStreamCount] = {positions, colors, uvs};
    for (uint32_t i = 0; i < vVidVertexStream::kStreamCount; ++i) {
        const uint32_t stride = m_Declaration->GetVertexSize(i);
        const vVidFreeBuffers::Buffer buffer = MakeFilledBuffer(*m_FreeBuffers, data[i], count * stride);
        if (buffer.m_Handle == 0) {
            // GetStream stays null then. The local stream ends here and gives back the buffers it
            // already got.
            return;
        }
        stream->AddFilledBuffer(buffer, stride);
    }
    m_Stream = stream;
}

void vVidBuffer::Flush() {
    // Must come before the lock: if this is the last reference, the stream's destructor takes the
    // same mutex, which one thread can't lock twice.
    m_Stream.Reset();
    m_Declaration.Reset();
    const std::lock_guard lock(m_FreeBuffers->m_Mutex);
    ++m_FreeBuffers->m_Generation;
    for (const vVidFreeBuffers::Buffer& buffer : m_FreeBuffers->m_Buffers) {
        vGraphicsCore::DeleteBuffer(nullptr, buffer.m_Handle);
    }
    m_FreeBuffers->m_Buffers.clear();
}
