#pragma once
#include "factory/vNEGenerator.h"

class KelSupport;

/// The frame of a graphic window: one call per technique group.
class vNEWindowFrame final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateWindowTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    /// Copies an eye's image to where Direct3D can take it. Gives the name of the copy.
    std::string _CopyToD3D11Texture(const std::string& target, KelSupport& support,
                                    const std::string& source);
    std::string _CopyToD3D11TextureSLI(const std::string& target, KelSupport& support,
                                       const std::string& source);
};
