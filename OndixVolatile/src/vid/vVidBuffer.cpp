#include "vid/vVidBuffer.h"

#include <utility>

vVidVertexStream::vVidVertexStream(std::shared_ptr<vVidFreeBuffers> owner, uint32_t generation)
    : m_Owner(std::move(owner)), m_Generation(generation) {}

vVidVertexStream::~vVidVertexStream() = default;

void vVidVertexStream::AddFilledBuffer(vVidFreeBuffers::Buffer, uint32_t) {}

vVidBuffer::vVidBuffer() : m_FreeBuffers(std::make_shared<vVidFreeBuffers>()) {}

vVidBuffer::~vVidBuffer() = default;

void vVidBuffer::Fill(const float*, const float*, const float*, uint32_t) {}

void vVidBuffer::Flush() {}
