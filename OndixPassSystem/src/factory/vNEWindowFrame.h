#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// The frame of a graphic window: one call per technique group.
class vNEWindowFrame final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateWindowTechnique(vNEPassSystemFactory::vTechnique::EType technique, KelSupport& support);
    // Whether the headset takes the eyes' pictures from Direct3D.
    static bool _NeedsD3D11Textures();
    // Copies an eye's picture to where Direct3D can take it. Gives the name of the copy.
    std::string _CopyToD3D11Texture(const std::string& source);
    // The same where each graphics card draws one eye: a copy with a slice for each.
    std::string _CopyToD3D11TextureSLI(const std::string& source);

private:
    void _RunComputeWork();
    void _SynchronizeSensors(const KelSupport& support);
    void _DrawSavedPicture(KelSupport& support);
    void _DrawScene(KelSupport& support, bool dynamic);
    void _DrawViews(KelSupport& support, bool dynamic);
    void _DrawHeadsetViews(KelSupport& support, bool dynamic, bool passThrough);
    void _DrawSLIViews(KelSupport& support, bool dynamic, bool passThrough);
    void _SubmitSLIViews(const KelSupport& support);
    void _ComposePhoto(const KelSupport& support);
    void _DrawDebugViews(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);
    std::string _AcquireD3D11Texture(const std::string& source, uint32_t sliceCount);
};
