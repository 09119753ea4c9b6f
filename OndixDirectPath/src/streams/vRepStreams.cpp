/*
 * Makes the streams that copy their vertices or indices out of a rep's mesh. RepStream supplies
 * the strategy that reads the rep, the aliases bind it to a class of reps and a renderer stream,
 * and the MeshRep classes add a cache of indices and the early preparation of indices, both for
 * shared buffers only. The rep reaches a stream either at its creation through SetRep or later
 * with the lazy-loading data, and must be there before the stream is filled.
 */
#include "streams/vRepStreams.h"

#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/RurTootleContext.h>
#include <Arbor/vDrawInformation.h>
#include <Kiln/vGPUMemoryParameters.h>
#include <Kiln/vStaticStreams.h>
#include <OndixKernel/vDataCache.h>

#include <cstring>

#include "streams/vDrawableStreams.h"
#include "streams/vImplDrawable_RepStrategies.h"

namespace {

// Gives `Stream` the rep's own mesh as its data.
template <class Stream, class Strategy>
class RepStream : public vReleasableStream<Stream> {
public:
    // The host sees no strategy here; the filling gets its own from _GetSource.
    vIDrawInfoDataStrategy* GetDataStrategy() override { return nullptr; }
    void SetRep(const KelRep& rep) { this->m_LazyLoadingData = vIDrawInfoStream::vLazyLoadingData(rep); }

protected:
    vIDrawInfoDataStrategy* _GetSource() override {
        // One object for each combination of stream and strategy class. That works because the
        // strategies have no state and take the rep from the stream passed to Copy.
        static Strategy s_Strategy;
        return &s_Strategy;
    }
};

// The streams have names of their own, by the class of the rep; `Engine` is the renderer's class below them.

template <class Rep, class Engine>
using vObserverRepIndexStream = RepStream<vLazyIndexStream<Engine>, vImplDrawable_RepIndexStrategy<Rep>>;
template <class Rep, class Engine>
using vObserverRepVertexStream = RepStream<vLazyVertexStream<Engine>, vImplDrawable_RepVertexStrategy<Rep>>;

// The general case adds nothing, so indices in buffers of their own have no cache.
template <class Rep, class Engine>
class MeshRepIndexStream : public vObserverRepIndexStream<Rep, Engine> {};

// Keeps a copy of large data, because making them anew costs more than memory.
template <class Rep>
class MeshRepIndexStream<Rep, vOptimizedIndexStream>
    : public vObserverRepIndexStream<Rep, vOptimizedIndexStream> {
    using Base = vObserverRepIndexStream<Rep, vOptimizedIndexStream>;

protected:
    bool _CopyIndices(void* memory, uint32_t size) override {
        // The cached copy is used only when it has the size asked for; after a change of size it
        // is dropped and the rep is read again.
        if (m_Cache && m_Cache->GetSize() == size) {
            std::memcpy(memory, m_Cache->Map(0, 0, 0), size);
            m_Cache->Unmap();
            return true;
        }
        m_Cache.Reset();
        const bool isFilled = Base::_CopyIndices(memory, size);
        const bool isCaching =
            (vGPUMemoryParameters::s_instance.m_Flags & vGPUMemoryParameters::eCacheLargeIndexData) != 0;
        // The limit is 30720 bytes: 15360 two-byte indices stay uncached, while 15361 take 30722
        // bytes and are cached. Data from a failed copy never get into the cache.
        if (isFilled && isCaching && size > kLargestUncached) {
            m_Cache = ONK::vDataCacheManager::GetInstance().Open(size);
            // Without a cache the result is still good, as the indices are in memory by now; only
            // the next copy has to read the rep again.
            if (m_Cache) {
                std::memcpy(m_Cache->Map(0, 0, 0), memory, size);
                m_Cache->Unmap();
            }
        }
        return isFilled;
    }

    bool _IsRefilledAfterRelease() override {
        // Noted before the reset, which empties m_Cache. As the copy is dropped here, a refill
        // reads the rep and not the old data.
        const bool hadCache = static_cast<bool>(m_Cache);
        m_Cache.Reset();
        return hadCache;
    }

private:
    static constexpr uint32_t kLargestUncached = 30 * 1024;

    ONK::vSmartPtr<ONK::vCacheData> m_Cache;
};

template <class Rep, class Engine>
class MeshRepVertexStream : public vObserverRepVertexStream<Rep, Engine> {};

// The host's mesh optimisation puts vertices in the order of their use. Then the indices that go with them
// are wanted at the same time.
template <class Rep>
class MeshRepVertexStream<Rep, vOptimizedVertexStream>
    : public vObserverRepVertexStream<Rep, vOptimizedVertexStream> {
    using Base = vObserverRepVertexStream<Rep, vOptimizedVertexStream>;

protected:
    bool _Fill() override {
        const bool isFilled = Base::_Fill();
        const RurTootleContext& context = RurTootleContext::GetInstance();
        // Tested after the base has filled, so it sees the context as the filling left it.
        if (context.GetTootleEnabled() && context.m_Remap != 0) {
            _PrepareIndices();
        }
        return isFilled;
    }

private:
    // Only those of the first assembly that draws these vertices.
    void _PrepareIndices() {
        const vDrawInformation* const info = GetRepDrawInfo(this->m_LazyLoadingData.m_pRep.Get(), 0);
        for (uint32_t i = 0; info && i < info->GetNumVertexAssembly(); ++i) {
            vIVertexAssembly* const assembly = info->GetVertexAssembly(i);
            vIDrawInfoStream* const vertices = assembly ? assembly->GetVertexStream() : nullptr;
            vIDrawInfoStream* const indices = assembly ? assembly->GetIndexStream() : nullptr;
            // An assembly counts only when its vertices lead to this very stream; others draw from
            // different vertices.
            if (!vertices || !indices || vertices->GetEngineVertexStream() != this) {
                continue;
            }
            // The reference keeps the indices alive during Prepare. An assembly without engine
            // indices is passed over and the search goes on.
            if (const ONK::vRefPtr<vIndexStream> engineIndices = indices->GetEngineIndexStream()) {
                engineIndices->Prepare();
                return;
            }
        }
    }
};

template <class Engine>
using vSurfacicRepIndexStream = MeshRepIndexStream<KelSurfacicRep, Engine>;
template <class Engine>
using vSurfacicRepVertexStream = MeshRepVertexStream<KelSurfacicRep, Engine>;
template <class Engine>
using vVertexBufferRepIndexStream = MeshRepIndexStream<KelVizVertexBufferRep, Engine>;
template <class Engine>
using vVertexBufferRepVertexStream = MeshRepVertexStream<KelVizVertexBufferRep, Engine>;

// Null without a rep.
template <class Stream>
vIDrawInfoStream* CreateWithRep(const KelRep* rep) {
    if (!rep) {
        return nullptr;
    }
    auto* const stream = new Stream;
    stream->SetRep(*rep);
    return stream;
}

}  // namespace

template <class Rep>
vIDrawInfoStream* CreateObserverRepIndexStream(bool isShared) {
    if (isShared) {
        return new vObserverRepIndexStream<Rep, vOptimizedIndexStream>;
    }
    return new vObserverRepIndexStream<Rep, vDisposableIndexStream>;
}

template <class Rep>
vIDrawInfoStream* CreateObserverRepVertexStream(bool isShared) {
    if (isShared) {
        return new vObserverRepVertexStream<Rep, vOptimizedVertexStream>;
    }
    return new vObserverRepVertexStream<Rep, vDisposableVertexStream>;
}

// The templates are defined only here, so each class of reps that uses them needs its lines.
template vIDrawInfoStream* CreateObserverRepIndexStream<Kel3DCurvedPipeRep>(bool);
template vIDrawInfoStream* CreateObserverRepIndexStream<Kel3DCylinderRep>(bool);
template vIDrawInfoStream* CreateObserverRepVertexStream<Kel3DCurvedPipeRep>(bool);
template vIDrawInfoStream* CreateObserverRepVertexStream<Kel3DCylinderRep>(bool);

vIDrawInfoStream* CreateMeshRepIndexStream(const KelSurfacicRep* rep, bool isShared) {
    return isShared ? CreateWithRep<vSurfacicRepIndexStream<vOptimizedIndexStream>>(rep)
                    : CreateWithRep<vSurfacicRepIndexStream<vDisposableIndexStream>>(rep);
}

vIDrawInfoStream* CreateMeshRepIndexStream(const KelVizVertexBufferRep* rep, bool isShared) {
    return isShared ? CreateWithRep<vVertexBufferRepIndexStream<vOptimizedIndexStream>>(rep)
                    : CreateWithRep<vVertexBufferRepIndexStream<vDisposableIndexStream>>(rep);
}

vIDrawInfoStream* CreateMeshRepVertexStream(const KelSurfacicRep* rep, bool isShared) {
    return isShared ? CreateWithRep<vSurfacicRepVertexStream<vOptimizedVertexStream>>(rep)
                    : CreateWithRep<vSurfacicRepVertexStream<vDisposableVertexStream>>(rep);
}

vIDrawInfoStream* CreateMeshRepVertexStream(const KelVizVertexBufferRep* rep, bool isShared) {
    // A null rep falls through to CreateWithRep, which answers null, even when shared buffers are
    // wanted.
    if (rep && isShared) {
        // The host tells the rep with the rest of the lazy-loading data.
        return new vVertexBufferRepVertexStream<vOptimizedVertexStream>;
    }
    return CreateWithRep<vVertexBufferRepVertexStream<vDisposableVertexStream>>(rep);
}
