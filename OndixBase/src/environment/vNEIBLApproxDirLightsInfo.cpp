#include <Bedrock/KelFiles.h>
#include <OndixBase/vNEIBLApproxDirLightsInfo.h>

#include <bit>
#include <cstdio>
#include <iomanip>
#include <iostream>

// The files hold the records as they lie in memory.
static_assert(std::endian::native == std::endian::little);

int vNEIBLApproxDirLightsInfo::Export(const char* fileName) const {
    std::FILE* const file = KelFOpen(fileName, "wb");
    if (file == nullptr) {
        return 1;
    }
    const bool isWritten = std::fwrite(m_Lights, sizeof(m_Lights), 1, file) == 1;
    // What is still buffered may fail here, on a full disk.
    const bool isClosed = std::fclose(file) == 0;
    return isWritten && isClosed ? 0 : 1;
}

int vNEIBLApproxDirLightsInfo::Import(const char* fileName) {
    std::FILE* const file = KelFOpen(fileName, "rb");
    if (file == nullptr) {
        return 1;
    }
    // By bytes, so that a short file fills what it holds.
    [[maybe_unused]] const size_t size = std::fread(m_Lights, 1, sizeof(m_Lights), file);
    KelFClose(file);
    return 0;
}

void vNEIBLApproxDirLightsInfo::Print() const {
    int index = 0;
    for (const vLightRecord& light : m_Lights) {
        const float* const direction = light.m_Direction;
        const float* const color = light.m_Color;
        std::cout << "Tile " << std::setw(2) << index++ << ":\t"
                  << "direction=(" << direction[0] << ", " << direction[1] << ", " << direction[2] << ");\t"
                  << "solid_angle=" << light.m_SolidAngle << ";\t"
                  << "color=(" << color[0] << ", " << color[1] << ", " << color[2] << ");\t" << std::endl;
    }
}
