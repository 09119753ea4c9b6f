/*
 * Backs index and vertex streams with raw buffers instead of memory of their own. Preparation
 * looks up the storage of the raw buffers through m_Preparation, which lets the work run once
 * however often it is asked for.
 */
#include <OndixBase/vRawIndexStream.h>
#include <OndixBase/vRawVertexStream.h>

#include "views/vNERawBufferUploads.h"

namespace {

class RawBufferReader : public vIndexStreamDataReader {
public:
    explicit RawBufferReader(KelReference<RurRawBuffer> buffer) : m_Buffer(std::move(buffer)) {}

    // Null both without a buffer and when its data can't be had.
    const void* Read() override {
        void* address = nullptr;
        return m_Buffer && SUCCEEDED(m_Buffer->GetData(0, address)) ? address : nullptr;
    }

private:
    KelReference<RurRawBuffer> m_Buffer;
};

}  // namespace

std::unique_ptr<vIndexStreamDataReader> vRawIndexStream::GetDataReader() {
    return std::make_unique<RawBufferReader>(m_RawBuffer);
}

bool vRawIndexStream::_Prepare() {
    if (m_RawBuffer) {
        m_Preparation.Fill([this] {
            m_Buffer = GetRawBufferStorage(*m_RawBuffer);
            return true;
        });
    }
    return true;
}

void vRawVertexStream::AddBufferToPrepare(unsigned int slot, RurRawBuffer* buffer) {
    // The first buffer given for a slot stays; later ones and slots out of range are ignored.
    if (slot < m_RawBuffers.size() && !m_RawBuffers[slot]) {
        m_RawBuffers[slot] = KelReference<RurRawBuffer>(buffer);
    }
}

bool vRawVertexStream::_Prepare() {
    m_Preparation.Fill([this] {
        for (size_t slot = 0; slot < m_RawBuffers.size(); ++slot) {
            if (m_RawBuffers[slot]) {
                m_Buffers[slot] = GetRawBufferStorage(*m_RawBuffers[slot]);
            }
        }
        return true;
    });
    return true;
}
