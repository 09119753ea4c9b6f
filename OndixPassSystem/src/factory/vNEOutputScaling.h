#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Brings a scene that was drawn at a resolution of its own to the size of the output.
class vNEOutputScaling final : public vNEGenerator {
public:
    // m_Algo.DownsamplingMode
    enum EMode : uint32_t { eNone, eLanczos, eDraw, eBlit, eDLSS };

    using vNEGenerator::vNEGenerator;

    // Pops the scene's frame buffer and draws its content into the one below.
    void _ScaleToOutput(const KelSupport& support, const std::string& motionVectors);

private:
    void _Enlarge(const KelSupport& support, const std::string& color, const std::string& depth,
                  const std::string& motionVectors);
    void _ApplyDLSS(const KelSupport& support, const std::string& color, const std::string& depth,
                    const std::string& motionVectors);
};
