#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Declares the maps that scene passes write beside the colour, and attaches them to the current frame
// buffer.
class vNEAuxiliaryMaps final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateNormalMap(KelSupport& support);
    void _GenerateUVMap(KelSupport& support);
    void _GenerateGPUPickingMap(KelSupport& support);
    void _GenerateF0RoughnessMap(KelSupport& support);
    void _GenerateMotionVectorMap(KelSupport& support);
    // The map's name. Made once; its content is up to the caller.
    const std::string& _DeclareZMapCopy();
    void _GenerateCappingMaps();
    // Every pass over solids writes into the data, also those before the clear: all of them must compute the
    // same depth.
    void _DeclareGPUSectionProfileData();
    void _ClearGPUSectionProfileData();
    // For a viewport that is a part of its target.
    void _BeginViewportRendering(vNEFrameState::EViewportMode mode);

private:
    // The frame's map of an output, cleared.
    void _GenerateMap(uint32_t location, const std::string& name, const vNEPassSystemTextureDesc& desc,
                      bool attach = true);
};
