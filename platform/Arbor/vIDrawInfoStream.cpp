#include <Arbor/vIDrawInfoStream.h>

#include <limits>

vIDrawInfoStream::~vIDrawInfoStream() = default;

void vIDrawInfoStream::SetDataStrategy(vIDrawInfoDataStrategy* strategy) {
    if (strategy != m_Strategy.get()) {
        m_Strategy.reset(strategy);
    }
}

void vIDrawInfoStream::SetLazyLoadingData(const KelRep& rep, uint32_t primitiveKind, bool flag,
                                          bool strategyFlag, uint32_t flags, uint32_t textureSetup,
                                          uint32_t unitVectorSetup) {
    vLazyLoadingData data(rep);
    data.m_PrimitiveKind = primitiveKind;
    data.m_Flag = flag;
    data.m_StrategyFlag = strategyFlag;
    data.m_Flags = flags;
    data.m_TextureSetup = textureSetup;
    data.m_UnitVectorSetup = unitVectorSetup;
    m_LazyLoadingData = std::move(data);
}

uint32_t vIDrawInfoStream::GetAttributeSize(uint8_t dataType) {
    static constexpr uint8_t kSizes[] = {2, 4, 8, 1, 2, 4, 1, 2, 4};
    return dataType < std::size(kSizes) ? kSizes[dataType] : 0;
}

bool vIDrawInfoStream::FillVertexStream(void* memory, uint32_t slot, uint64_t byteSize,
                                        vIDrawInfoDataStrategy& strategy) {
    // A strategy counts in 32 bits.
    return byteSize <= std::numeric_limits<uint32_t>::max() &&
           strategy.Copy(*this, memory, 0, static_cast<uint32_t>(byteSize), slot, 0);
}
