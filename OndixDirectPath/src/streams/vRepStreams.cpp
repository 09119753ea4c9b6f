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
    vIDrawInfoDataStrategy* GetDataStrategy() override { return nullptr; }
    void SetRep(const KelRep& rep) { this->m_LazyLoadingData = vIDrawInfoStream::vLazyLoadingData(rep); }

protected:
    vIDrawInfoDataStrategy* _GetSource() override {
        static Strategy s_Strategy;
        return &s_Strategy;
    }
};

template <class Rep, class Engine>
using RepIndexStream = RepStream<vLazyIndexStream<Engine>, vImplDrawable_RepIndexStrategy<Rep>>;
template <class Rep, class Engine>
using RepVertexStream = RepStream<vLazyVertexStream<Engine>, vImplDrawable_RepVertexStrategy<Rep>>;

// Keeps a copy of large data, because making them anew costs more than memory.
template <class Rep>
class CachedRepIndexStream : public RepIndexStream<Rep, vOptimizedIndexStream> {
    using Base = RepIndexStream<Rep, vOptimizedIndexStream>;

protected:
    bool _CopyIndices(void* memory, uint32_t size) override {
        if (m_Cache && m_Cache->GetSize() == size) {
            std::memcpy(memory, m_Cache->Map(0, 0, 0), size);
            m_Cache->Unmap();
            return true;
        }
        m_Cache.Reset();
        const bool isFilled = Base::_CopyIndices(memory, size);
        const bool isCaching =
            (vGPUMemoryParameters::s_instance.m_Flags & vGPUMemoryParameters::eCacheLargeIndexData) != 0;
        if (isFilled && isCaching && size > kLargestUncached) {
            m_Cache = ONK::vDataCacheManager::GetInstance().Open(size);
            if (m_Cache) {
                std::memcpy(m_Cache->Map(0, 0, 0), memory, size);
                m_Cache->Unmap();
            }
        }
        return isFilled;
    }

    bool _IsRefilledAfterRelease() override {
        const bool hadCache = static_cast<bool>(m_Cache);
        m_Cache.Reset();
        return hadCache;
    }

private:
    static constexpr uint32_t kLargestUncached = 30 * 1024;

    ONK::vSmartPtr<ONK::vCacheData> m_Cache;
};

// The host's mesh optimisation puts vertices in the order of their use. Then the indices that go with them
// are wanted at the same time.
template <class Rep>
class OptimizableRepVertexStream : public RepVertexStream<Rep, vOptimizedVertexStream> {
    using Base = RepVertexStream<Rep, vOptimizedVertexStream>;

protected:
    bool _Fill() override {
        const bool isFilled = Base::_Fill();
        const RurTootleContext& context = RurTootleContext::GetInstance();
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
            if (!vertices || !indices || vertices->GetEngineVertexStream() != this) {
                continue;
            }
            if (const ONK::vRefPtr<vIndexStream> engineIndices = indices->GetEngineIndexStream()) {
                engineIndices->Prepare();
                return;
            }
        }
    }
};

}  // namespace

template <class Rep>
vIDrawInfoStream* CreateObserverRepIndexStream(bool isShared) {
    if (isShared) {
        return new RepIndexStream<Rep, vOptimizedIndexStream>;
    }
    return new RepIndexStream<Rep, vDisposableIndexStream>;
}

template <class Rep>
vIDrawInfoStream* CreateObserverRepVertexStream(bool isShared) {
    if (isShared) {
        return new RepVertexStream<Rep, vOptimizedVertexStream>;
    }
    return new RepVertexStream<Rep, vDisposableVertexStream>;
}

template <class Rep>
vIDrawInfoStream* CreateMeshRepIndexStream(const Rep* rep, bool isShared) {
    if (!rep) {
        return nullptr;
    }
    const auto bind = [rep](auto* stream) {
        stream->SetRep(*rep);
        return stream;
    };
    if (isShared) {
        return bind(new CachedRepIndexStream<Rep>);
    }
    return bind(new RepIndexStream<Rep, vDisposableIndexStream>);
}

template <class Rep>
vIDrawInfoStream* CreateMeshRepVertexStream(const Rep* rep, bool isShared) {
    if (!rep) {
        return nullptr;
    }
    if (!isShared) {
        auto* const stream = new RepVertexStream<Rep, vDisposableVertexStream>;
        stream->SetRep(*rep);
        return stream;
    }
    auto* const stream = new OptimizableRepVertexStream<Rep>;
    // Vertex buffer reps tell it with the rest of the lazy-loading data.
    if constexpr (std::is_same_v<Rep, KelSurfacicRep>) {
        stream->SetRep(*rep);
    }
    return stream;
}

template vIDrawInfoStream* CreateObserverRepIndexStream<Kel3DCurvedPipeRep>(bool);
template vIDrawInfoStream* CreateObserverRepIndexStream<Kel3DCylinderRep>(bool);
template vIDrawInfoStream* CreateObserverRepVertexStream<Kel3DCurvedPipeRep>(bool);
template vIDrawInfoStream* CreateObserverRepVertexStream<Kel3DCylinderRep>(bool);
template vIDrawInfoStream* CreateMeshRepIndexStream(const KelSurfacicRep*, bool);
template vIDrawInfoStream* CreateMeshRepIndexStream(const KelVizVertexBufferRep*, bool);
template vIDrawInfoStream* CreateMeshRepVertexStream(const KelSurfacicRep*, bool);
template vIDrawInfoStream* CreateMeshRepVertexStream(const KelVizVertexBufferRep*, bool);
