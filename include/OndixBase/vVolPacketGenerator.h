#pragma once
#include <OndixBase/Export.h>

#include <cstdint>

// Turns the host's immediate geometry into draw packets and keeps what may be drawn again.
class ONDIXBASE_API vVolPacketGenerator {
public:
    static constexpr uint32_t s_InvalidStorageID = 0x7FFFFFFF;

    static void CreateInstance();
    static void DestroyInstance();
    static vVolPacketGenerator* GetInstance();

    // Two words: a storage id and its kind.
    void Delete(const uint32_t* storage);
};
