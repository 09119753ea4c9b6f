/*
 * Records the build of the acceleration structure for rays, and draws a finished ray-traced map
 * into the picture. The structure's name is left in m_Targets for the passes that trace. The
 * second method works apart from the first: it reads the host's ray tracing properties and adds a
 * full-screen pass for each view.
 */
#include "scenepasses/vNERayTracedScene.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "model/vNEPassSystemEffectSets.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "scenepasses/vNEScenePassOptions.h"

void vNERayTracedScene::_GenerateRayTracingScenePass(KelSupport& support,
                                                     const std::string& accelerationStructure) {
    const vNEScope colorMode = m_Frame._PushColorModeOf(support);
    m_Targets.m_AccelerationStructure = m_Resources._DeclareTemporaryAS(accelerationStructure);

    vNEPassCreateBVH pass(m_Targets.m_AccelerationStructure);
    for (const auto filter : {vNEFilter::EType::Opaque, vNEFilter::EType::Skin, vNEFilter::EType::Ground}) {
        pass.AddFilter(filter);
    }
    if (m_Algo.RayTracingShaders) {
        // The rays' shaders colour surfaces as the scene's passes do.
        const vNESavedValue capping(m_Algo.MultiColorCapping, false);
        // This pass is a mere container and is not added to the frame. The scene's options are
        // collected in it and copied to the build, so that both follow the same settings.
        vNEPassRenderSceneGraph scene;
        vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(scene, support, vNEFilter::EType::Opaque, true);
        for (const auto& [name, value] : scene.GetShaderOptions()) {
            pass.SetShaderOption(name, value);
        }
        pass.SetRequireRTMaterial();
    }
    m_Passes._AddPass(pass);
}

void vNERayTracedScene::_DrawRayTracingResultInScene(KelSupport& support, bool dynamic) {
    if (!m_Algo.RayTracing || m_Algo.RasterMode == 2) {
        return;
    }
    const KelRurRayTracingProperties& properties = support.GetLetter()->GetRayTracingProperties();
    // Static and dynamic results have their own filter mode. Mode 0 draws with a Nearest
    // technique, mode 1 with the plain one, and higher modes draw nothing here.
    const uint32_t filterMode = (dynamic ? properties.m_Dynamic : properties.m_Static).m_FilterMode;
    if (filterMode > 1) {
        return;
    }
    const vNEFBOLocationGuard withoutNormals(m_Frame, vNEFrameTargets::ELocation::eNormal);
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawMap";
    // Compositing 0 ignores the alpha setting. With compositing 1, premultiplied alpha and filter
    // mode 0, the name becomes AlphaPreMultipliedNearest.
    pass.m_InstanceTechnique = properties.m_Compositing == 0          ? "Replace"
                               : properties.m_PremultipliedAlpha != 0 ? "AlphaPreMultiplied"
                                                                      : "Alpha";
    if (filterMode == 0) {
        pass.m_InstanceTechnique += "Nearest";
    }
    if (properties.m_InvertY != 0) {
        pass.SetShaderOption("POSTEFFECT_INVERTY", 1);
    }
    m_Frame._ForEachView([&] {
        if (m_Algo.RasterMode == 0) {  // nothing else has begun the picture
            vNEBackgroundPasses(m_Frame)._BeginPicture(support);
        }
        // A negative view means that no single view is selected, so the current eye is taken.
        // Otherwise views count from the left eye: view 1 gives eLeft + 1.
        const uint32_t eye =
            m_State.m_View < 0 ? m_State.m_Eye : vNEFrameState::eLeft + static_cast<uint32_t>(m_State.m_View);
        vNEPassSystemEffectSets::FillDrawMapParameters(pass.m_Parameters, pass.m_DataSourceName, 0, dynamic,
                                                       eye);
        m_Passes._AddPass(pass);
    });
}
