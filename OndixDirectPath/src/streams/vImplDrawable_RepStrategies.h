/*
 * Fills vertex and index buffers from the mesh of a rep. Copy finds the rep through the stream's
 * lazy-loading data, casts it to the expected class, fetches its draw information and hands all
 * this to the host's strategy for the kind of primitive. The lazy-loading data must therefore be
 * set before the first copy. A missing rep, draw information or target memory gives false with
 * nothing written, while a kind of primitive without a case gives zeros and true.
 */
#pragma once
#include <Arbor/KelReps.h>
#include <Arbor/vStrategyManager.h>
#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cstddef>
#include <type_traits>

// Copy the geometry of a rep into its streams. The stream's lazy-loading data tell which rep and which of its
// primitives. `Rep` is the class that the rep must have. Without state: one object serves all streams.

template <class Rep>
class vImplDrawable_RepIndexStrategy : public vIDrawInfoDataStrategy {
public:
    bool Copy(vIDrawInfoStream& stream, void* base, std::uint32_t begin, std::uint32_t end,
              std::uint32_t slot, std::uint64_t /*extra*/) override {
        const vIDrawInfoStream::vLazyLoadingData& data = stream.GetLazyLoadingData();
        if (!data.m_pRep) {
            Check_Pointer_Failed__("lazyLoadingData.m_pRep",
                                   "No rep set in Lazy Loading Data for vImplDrawable_RepIndexStrategy");
            return false;
        }
        const Rep* const rep = KelSysDynamicCast<Rep>(data.m_pRep->GiveRep());
        vDrawInformation* const info = rep ? rep->GetDrawInfo() : nullptr;
        if (!info || !base) {
            return false;
        }
        // begin and end are byte offsets from the start of the buffer, and end is exclusive: 64
        // and 256 stand for the 192 bytes from 64 to 255.
        auto* const first = static_cast<std::byte*>(base) + begin;
        auto* const last = static_cast<std::byte*>(base) + end;
        // Generic, so the strategies need no common base class, only a CopyIndex that takes these
        // arguments.
        const auto copy = [&](auto& strategy) {
            strategy.CopyIndex(*rep, *info, first, last, slot, data.m_Flags, stream);
        };
        const bool flag = data.m_StrategyFlag;
        switch (data.m_PrimitiveKind) {
            case vIDrawInfoStream::eFaces:
                copy(vStrategyManager::GetFaceStrategy(flag));
                break;
            case vIDrawInfoStream::eLines:
                copy(vStrategyManager::GetLineStrategy(flag));
                break;
            case vIDrawInfoStream::eEdges:
                copy(vStrategyManager::GetEdgeStrategy(flag));
                break;
            // Markers have no case of their own and land here too. With zeros each index names the
            // same vertex, so triangles and lines shrink to a point, and no leftover bytes remain
            // in the range.
            default:
                ONK::LogOnce(4,
                             "An index buffer of a mesh draws nothing without SetLazyLoadingData, which "
                             "says whether it holds faces, edges or lines");
                std::fill(first, last, std::byte{0});
                break;
        }
        return true;
    }
};

template <class Rep>
class vImplDrawable_RepVertexStrategy : public vIDrawInfoDataStrategy {
public:
    bool Copy(vIDrawInfoStream& stream, void* base, std::uint32_t begin, std::uint32_t end,
              std::uint32_t slot, std::uint64_t /*extra*/) override {
        const vIDrawInfoStream::vLazyLoadingData& data = stream.GetLazyLoadingData();
        const Rep* const rep = data.m_pRep ? KelSysDynamicCast<Rep>(data.m_pRep->GiveRep()) : nullptr;
        vDrawInformation* const info = rep ? rep->GetDrawInfo() : nullptr;
        if (!info || !base) {
            return false;
        }
        auto* const first = static_cast<std::byte*>(base) + begin;
        auto* const last = static_cast<std::byte*>(base) + end;
        const auto copy = [&](auto& strategy) {
            strategy.CopyVertex(*rep, *info, first, last, slot, data.m_Flags, stream);
        };
        const bool flag = data.m_StrategyFlag;
        switch (data.m_PrimitiveKind) {
            case vIDrawInfoStream::eFaces:
            // Edges use the vertices of the faces; only their indices differ, for which the index
            // strategy has a separate case.
            case vIDrawInfoStream::eEdges:
                copy(vStrategyManager::GetFaceStrategy(flag));
                break;
            case vIDrawInfoStream::eLines:
                copy(vStrategyManager::GetLineStrategy(flag));
                break;
            case vIDrawInfoStream::eMarkers:
                // Must stay "if constexpr": the branch not taken isn't instantiated, so the call
                // of _CopyVertex has to compile only for KelSurfacicRep.
                if constexpr (std::is_same_v<Rep, KelSurfacicRep>) {
                    vStrategyManager::GetMarkerStrategy()._CopyVertex(*rep, *info, first, last, slot,
                                                                      data.m_Flags, stream);
                } else {
                    copy(vStrategyManager::GetMarkerStrategy());
                }
                break;
            default:
                std::fill(first, last, std::byte{0});
                break;
        }
        return true;
    }
};
