#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Depth prepass and the maps of surfaces that ray-traced effects start from.
class vNEGBufferPasses final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateZPrepass(KelSupport& support);
    void _GenerateRTGBuffer(KelSupport& support);
    void _GenerateRTGBufferTransparent(KelSupport& support);

private:
    std::string _DeclareMap(const char* name, vTextureFormat::Type format, bool writable = false,
                            vNEPassSystemContext context = vNEPassSystemContext::SharedTemporary);
    // The frame's map of an output.
    void _DeclareOutput(uint32_t location, const char* name, vTextureFormat::Type format,
                        vNEPassSystemContext context = vNEPassSystemContext::SharedTemporary);
    void _ClearOutput(uint32_t location, const std::string& depth);
    void _DrawSolids(KelSupport& support);
    void _DrawTransparentElements();
};
