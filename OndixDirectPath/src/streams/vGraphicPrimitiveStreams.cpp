/*
 * Builds the vertex and index streams whose contents a data strategy of the host writes. FillData
 * reaches the lazy filling of the base only when the stream has elements, a usable layout and a
 * strategy; otherwise it returns false, and a later call can try again. The shared streams sit on
 * the renderer's optimized classes, the others on its disposable ones, which accept a creation
 * only while their preparation state is still empty. Creation and strategy must therefore both
 * come before the fill.
 */
#include "streams/vGraphicPrimitiveStreams.h"

#include <Anvil/vMemoryBlock.h>
#include <Kiln/vStaticStreams.h>

#include "streams/vDrawableStreams.h"

namespace {

// Indices as the host's strategy writes them.
class IndexReader : public vIndexStreamDataReader {
public:
    explicit IndexReader(uint64_t size) : m_Data(vMemory::AllocateZeroed(size)) {}
    const void* Read() override { return m_Data.get(); }

    const vMemoryBlock m_Data;
};

template <class Engine>
class vGraphicPrimitiveIndexStream : public vReleasableStream<vLazyIndexStream<Engine>> {
    using Base = vReleasableStream<vLazyIndexStream<Engine>>;

public:
    bool FillData() override {
        // Indices wider than four bytes are refused. The tests run before the base is called, so a
        // refusal leaves the preparation state alone.
        return this->GetIndexCount() != 0 && this->GetElementSize() <= 4 && this->m_Strategy &&
               Base::FillData();
    }
};

class SharedIndices : public vGraphicPrimitiveIndexStream<vOptimizedIndexStream> {
public:
    // The stream's own data may be compressed, or gone to the GPU.
    std::unique_ptr<vIndexStreamDataReader> GetDataReader() override {
        const uint64_t size = ComputeBufferSize();
        auto reader = std::make_unique<IndexReader>(size);
        // FillBuffer takes its end offset in 32 bits, so the cast would cut a size of 4 GiB + 16
        // down to 16. A reader of such a size keeps its zeros.
        if (reader->m_Data && size <= std::numeric_limits<uint32_t>::max()) {
            FillBuffer(reader->m_Data.get(), 0, static_cast<uint32_t>(size), 0, 0);
        }
        return reader;
    }

protected:
    bool _IsRefilledAfterRelease() override { return false; }
};

// The two classes with buffers of their own get their memory only when they are filled. A creation before
// that just notes what is wanted, a later one is ignored.

class OwnIndices : public vGraphicPrimitiveIndexStream<vDisposableIndexStream> {
    using Base = vGraphicPrimitiveIndexStream<vDisposableIndexStream>;

public:
    bool ReleaseData() override {
        // The base's result is dropped: releasing these indices counts as done in any case.
        Base::ReleaseData();
        return true;
    }

protected:
    bool _Create(uint32_t count, vIndexFormat::Type format) override {
        if (m_Preparation.GetState() != vOncePreparation::Empty) {
            return false;
        }
        // Clears what an earlier creation noted, so that the last one before the fill holds.
        ClearStreamData();
        return vIndexStream::_Create(count, format);
    }
};

template <class Engine>
class vGraphicPrimitiveVertexStream : public vReleasableStream<vLazyVertexStream<Engine>> {
    using Base = vReleasableStream<vLazyVertexStream<Engine>>;

public:
    bool FillData() override {
        return this->GetVertexCount() != 0 && this->GetVertexDeclaration() && this->m_Strategy &&
               Base::FillData();
    }
};

class OwnVertices : public vGraphicPrimitiveVertexStream<vDisposableVertexStream> {
protected:
    bool _Create(uint32_t count, vVertexDeclaration* declaration) override {
        if (m_Preparation.GetState() != vOncePreparation::Empty) {
            return false;
        }
        ClearStreamData();
        return vVertexStream::_Create(count, declaration);
    }
};

}  // namespace

vIDrawInfoStream* CreateGraphicPrimitiveIndexStream(bool isShared) {
    if (isShared) {
        return new SharedIndices;
    }
    return new OwnIndices;
}

vIDrawInfoStream* CreateGraphicPrimitiveVertexStream(bool isShared) {
    if (isShared) {
        return new vGraphicPrimitiveVertexStream<vOptimizedVertexStream>;
    }
    return new OwnVertices;
}
