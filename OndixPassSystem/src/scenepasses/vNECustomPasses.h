#pragma once
#include "generation/vNEGenerator.h"

class CustomPassBasicClearDesc;
class CustomPassBlitDesc;
class CustomPassDrawDesc;
class CustomPassPostProcessDesc;
class CustomPassRenderSGDesc;
class KelSupport;
struct CustomRenderTargetDesc;

// Passes that the host puts into the frame at given points.
class vNECustomPasses final : public vNEGenerator {
public:
    // Where the frame takes them up, by the host's numbers.
    enum EPoint : uint32_t {
        eBeforeViews,
        eBeforeOpaque,
        eBeforeAlphaTest,
        eBeforeEdges,
        eBeforeTransparency,
        eAfterTransparency,
        eAfterScene,
        eAfterColorProcessing,
    };

    using vNEGenerator::vNEGenerator;

    void _InjectCustomPasses(KelSupport& support, EPoint point);

private:
    void _GenerateCustomPassRenderSG(const CustomPassRenderSGDesc& desc, EPoint point, KelSupport& support);
    void _GenerateCustomPassPostProcess(const CustomPassPostProcessDesc& desc, EPoint point, size_t position);
    void _GenerateCustomPassBlit(const CustomPassBlitDesc& desc);
    void _GenerateCustomPassClear(const CustomPassBasicClearDesc& desc);

    void _SetSceneOptions(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc, EPoint point,
                          KelSupport& support);
    void _BindTargets(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc, EPoint point);
    void _AddFilters(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc) const;

    // Makes the target when the host describes one. Its index may be a reserved one.
    std::string _GetCustomPassTargetName(uint32_t index);
    std::string _AcquireTarget(const CustomRenderTargetDesc& desc);
    // The pass's own, if it asks for one. With parent colours it can also have the frame's other outputs.
    vNEScope _PushCustomPassFBO(const CustomPassDrawDesc& desc, bool attachParentColors);
    // Of one target, colour or depth.
    vNEScope _PushTarget(const std::string& target, uint32_t slice, uint32_t samples);
};
