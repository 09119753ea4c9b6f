#pragma once
#include <Kiln/vCustomStreams.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

// The GPU buffers of one VID buffer that nobody draws from any more. Buffer and streams share it, because the
// renderer releases streams when it likes, also on another thread and after the buffer's end.
struct vVidFreeBuffers {
    struct Buffer {
        uint32_t m_Handle;
        uint32_t m_Size;  // bytes
    };

    std::mutex m_Mutex;
    std::vector<Buffer> m_Buffers;
    uint32_t m_Generation = 0;  // streams of an earlier one delete their buffers
};

// Vertices of one filling: positions, colours and texture coordinates in GPU buffers of their own.
class vVidVertexStream final : public vCustomVertexStream {
public:
    static constexpr uint32_t kStreamCount = 3;

    vVidVertexStream(std::shared_ptr<vVidFreeBuffers> owner, uint32_t generation);
    ~vVidVertexStream() override;

    // The size is needed to give the buffer back.
    void AddFilledBuffer(vVidFreeBuffers::Buffer buffer, uint32_t stride);

private:
    std::shared_ptr<vVidFreeBuffers> m_Owner;
    uint32_t m_Generation;
    std::vector<vVidFreeBuffers::Buffer> m_Filled;
};

// Vertex storage that the host fills again and again. Belongs to the controller. Main thread.
class vVidBuffer {
public:
    vVidBuffer();
    ~vVidBuffer();
    vVidBuffer(const vVidBuffer&) = delete;
    vVidBuffer& operator=(const vVidBuffer&) = delete;

    // Three floats a position and a texture coordinate, four a colour. What was drawn keeps its vertices.
    void Fill(const float* positions, const float* colors, const float* uvs, uint32_t count);
    // Everything on the GPU goes, at the latest with the last stream.
    void Flush();

    // Null while the buffer is empty.
    vVidVertexStream* GetStream() const { return m_Stream.Get(); }

    uint32_t m_StartOffset = 0;  // first vertex of the next draw

private:
    std::shared_ptr<vVidFreeBuffers> m_FreeBuffers;
    ONK::vRefPtr<vVertexDeclaration> m_Declaration;
    ONK::vRefPtr<vVidVertexStream> m_Stream;
};
