#pragma once
#include <Arbor/vIDrawInfoStream.h>
#include <Kiln/vStaticStreams.h>
#include <OndixBase/vOncePreparation.h>
#include <OndixBase/vOptimizedIndexStream.h>
#include <OndixBase/vOptimizedVertexStream.h>
#include <OndixBase/vStreamLayout.h>
#include <Trowel/KelChecks.h>

#include <atomic>
#include <cstdint>
#include <cstring>
#include <limits>
#include <type_traits>

#include "geometry/vSharedBuffers.h"

// What the drawable streams are built of. Each is a stream of the renderer and the host's view of it in one
// object: `Engine` is the renderer's class, `Face` the host's interface. A buffer factory creates it long
// before it is drawn.

template <class Engine, class Face>
class vDrawableStream : public Engine, public Face {
public:
    void AddRef() const override { Engine::AddRef(); }
    void Release() const override { Engine::Release(); }

protected:
    using EngineStream = Engine;
};

template <class Engine, class Face = vIDrawInfoStream>
class vDrawableIndexStream : public vDrawableStream<Engine, Face> {
public:
    void VisitLayout(vIDrawInfoStream::LayoutVisitor& visitor) override {
        VisitIndexDecl(this->GetElementSize(), visitor);
    }
    std::uint32_t GetCount() override { return this->GetIndexCount(); }
    vVertexStream* GetEngineVertexStream() override { return nullptr; }
    vIndexStream* GetEngineIndexStream() override { return this; }
};

template <class Engine, class Face = vIDrawInfoStream>
class vDrawableVertexStream : public vDrawableStream<Engine, Face> {
public:
    void VisitLayout(vIDrawInfoStream::LayoutVisitor& visitor) override {
        VisitVertexDecl(_GetWrittenDeclaration(), visitor);
    }
    std::uint32_t GetCount() override { return this->GetVertexCount(); }
    vVertexStream* GetEngineVertexStream() override { return this; }
    vIndexStream* GetEngineIndexStream() override { return nullptr; }

protected:
    // The layout in which the data are written. Shared buffers may interleave them when they are uploaded.
    vVertexDeclaration* _GetWrittenDeclaration() const {
        if constexpr (std::is_base_of_v<vOptimizedVertexStream, Engine>) {
            return this->GetOriginalVertexDeclaration();
        } else {
            return this->GetVertexDeclaration();
        }
    }
};

// Gets its data only when it is first prepared, once for all threads that ask. `Drawable` is one of the two
// above.
template <class Drawable>
class vLazyStream : public Drawable {
public:
    static constexpr bool kHasSharedIndices = std::is_base_of_v<vOptimizedIndexStream, Drawable>;
    static constexpr bool kIsShared =
        kHasSharedIndices || std::is_base_of_v<vOptimizedVertexStream, Drawable>;

    bool FillData() override {
        return m_Preparation.Fill([this] { return this->_Fill(); });
    }
    bool FillBuffer(void* memory, std::uint32_t begin, std::uint32_t end, std::uint32_t slot,
                    std::uint64_t extra) override {
        vIDrawInfoDataStrategy* const source = this->_GetSource();
        return source && source->Copy(*this, memory, begin, end, slot, extra);
    }
    std::uint64_t GetObjectSizeInBytes() override {
        return Drawable::EngineStream::GetObjectSizeInBytes() + sizeof(vLazyStream) -
               sizeof(typename Drawable::EngineStream);
    }

protected:
    // Writes the whole data into the engine stream.
    virtual bool _Fill() = 0;
    // Where the data come from: the host's strategy, if the class has none of its own.
    virtual vIDrawInfoDataStrategy* _GetSource() { return this->m_Strategy.get(); }

    bool _Prepare() override {
        _FollowEngine();
        if (m_Preparation.GetState() == vOncePreparation::Uploaded) {
            return true;
        }
        // A stream whose data could not be had is drawn with what it holds from the next time on.
        if (!this->FillData()) {
            return false;
        }
        m_Preparation.Upload([this] { Drawable::EngineStream::_Prepare(); });
        return true;
    }

    vOncePreparation m_Preparation;

private:
    // The class below the streams that stay when the host unloads them.
    using OwnStream = std::conditional_t<std::is_base_of_v<vStaticIndexStream, Drawable>, vStaticIndexStream,
                                         vStaticVertexStream>;

    // What was uploaded before the engine was stopped is gone. A stream in the shared buffers is filled anew
    // then; others have kept their data.
    void _FollowEngine() {
        const std::uint32_t resetCount = vSharedBuffers::s_ResetCount.load(std::memory_order_acquire);
        if (m_ResetCount.load(std::memory_order_acquire) == resetCount) {
            return;
        }
        m_Preparation.Release(
            [&] {
                const bool isLost =
                    m_ResetCount != resetCount && m_Preparation.GetState() == vOncePreparation::Uploaded;
                if constexpr (!kIsShared) {
                    if (isLost) {
                        this->OwnStream::UnloadFromGPU();
                    }
                }
                return isLost;
            },
            kIsShared ? vOncePreparation::Empty : vOncePreparation::Filled);
        // Only now: until then nobody may take the old upload for a current one.
        m_ResetCount.store(resetCount, std::memory_order_release);
    }

    std::atomic<std::uint32_t> m_ResetCount{vSharedBuffers::s_ResetCount.load()};
};

template <class Engine, class Face = vIDrawInfoStream>
class vLazyIndexStream : public vLazyStream<vDrawableIndexStream<Engine, Face>> {
protected:
    bool _Fill() override {
        void* const memory = this->Lock(0, this->GetIndexCount());
        // Strategies count in 32 bits.
        const std::uint64_t size = this->ComputeBufferSize();
        if (!memory || size > std::numeric_limits<std::uint32_t>::max()) {
            return false;
        }
        const bool isFilled = this->_CopyIndices(memory, static_cast<std::uint32_t>(size));
        if (!isFilled) {
            // It is drawn all the same: as nothing, instead of as anything.
            std::memset(memory, 0, size);
        }
        this->Unlock();
        return isFilled;
    }
    virtual bool _CopyIndices(void* memory, std::uint32_t size) {
        return this->FillBuffer(memory, 0, size, 0, 0);
    }
};

template <class Engine, class Face = vIDrawInfoStream>
class vLazyVertexStream : public vLazyStream<vDrawableVertexStream<Engine, Face>> {
protected:
    // The factories create the vertices again for each assembly that shares them.
    bool _Create(std::uint32_t count, vVertexDeclaration* declaration) override {
        const ONK::vRefPtr<vVertexDeclaration> held(declaration);
        const vVertexDeclaration* const current = this->_GetWrittenDeclaration();
        if (count == this->GetVertexCount() && declaration && current &&
            declaration->GetDesc() == current->GetDesc()) {
            return true;
        }
        bool isCreated = false;
        this->m_Preparation.Release([&] {
            isCreated = Engine::_Create(count, declaration);
            return true;
        });
        return isCreated;
    }

    // The result is that of the last slot.
    bool _Fill() override {
        vIDrawInfoDataStrategy* const source = this->_GetSource();
        const vVertexDeclaration* const declaration = this->_GetWrittenDeclaration();
        bool isFilled = false;
        for (std::uint32_t slot = 0; declaration && slot < declaration->GetStreamCount(); ++slot) {
            void* const memory = this->Lock(0, this->GetVertexCount(), slot);
            if (!memory) {
                continue;
            }
            const std::uint64_t size =
                std::uint64_t{declaration->GetVertexSize(slot)} * this->GetVertexCount();
            isFilled = source && this->FillVertexStream(memory, slot, size, *source);
            if (!isFilled) {
                std::memset(memory, 0, size);
            }
            this->Unlock(slot);
        }
        return isFilled;
    }
};

// Can be emptied by the host and filled anew. `Lazy` is one of the two above.
template <class Lazy>
class vReleasableStream : public Lazy {
    using Engine = typename Lazy::EngineStream;

public:
    // True for vertices.
    bool ReleaseData() override {
        if (Lazy::kHasSharedIndices && !vSharedBuffers::GetIndexAllocator()) {
            Check_Pointer_Failed__("iboAlloc");
            return false;
        }
        this->m_Preparation.Release([this] {
            const bool wasUploaded = this->m_Preparation.GetState() == vOncePreparation::Uploaded;
            Engine::ClearStreamData();
            vSharedBuffers::s_UnloadCount += wasUploaded;
            return this->_IsRefilledAfterRelease();
        });
        return std::is_base_of_v<vVertexStream, Engine>;
    }

    void UnloadFromGPU() override {
        if constexpr (Lazy::kIsShared) {
            this->m_Preparation.Unload([this] {
                Engine::UnloadFromGPU();
                ++vSharedBuffers::s_UnloadCount;
            });
        } else {
            Engine::UnloadFromGPU();
        }
    }

protected:
    // Otherwise the stream draws nothing until the host unloads it, too.
    virtual bool _IsRefilledAfterRelease() { return true; }
};
