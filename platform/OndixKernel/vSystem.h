#pragma once

#include <cstdint>

namespace ONK {

// What the engine chooses its kernels and block sizes by.
struct vCPUInfos {
    // In m_Features: the processor and the system run 256-bit floating-point vectors.
    static constexpr uint8_t s_256BitVectors = 1 << 5;

    uint8_t m_Features = 0;
    uint32_t m_ProcessorCount = 1;
};

void GetCPUInfos(vCPUInfos& out);
// Replaces the answer, for instance to run the scalar kernels; null restores it.
void SetCPUInfos(const vCPUInfos* infos);

// Whether scenes draw in the order that the host gives. Set before any scene exists.
bool IsDrawOrderActivated();
void SetDrawOrderActivated(bool activated);

// Debugging aids of the host's system. Here the calls are only reported.
void AttachAllDebuggers();
void SetCustomExceptionFilter(uint32_t code, int action);

// A hint that texture loading hands through.
enum class EUsageFormat : uint32_t { eDefault = 0 };

}  // namespace ONK
