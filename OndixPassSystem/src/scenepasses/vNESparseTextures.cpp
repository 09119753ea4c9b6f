/*
 * Draws sparse-textured elements in two steps linked by a slot. The prepass renders them into a
 * small set of targets of its own and leaves the colour target's name in m_Targets.m_SparseColor;
 * the render pass with the same slot then reads that target as its map of levels. Both use the
 * technique of opaque solids, so they cover the same surfaces.
 */
#include "scenepasses/vNESparseTextures.h"

#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEScenePassOptions.h"
#include "scenepasses/vNEScenePasses.h"

void vNESparseTextures::_GenerateSparseTexturePrepassAlgo(KelSupport&, uint32_t passFilterType,
                                                          uint32_t slot) {
    // The three filter values are treated as one contiguous range, so their order in the
    // enumeration matters.
    if (passFilterType < static_cast<uint32_t>(vNEPassSwitches::eSparsePrepass0) ||
        passFilterType > static_cast<uint32_t>(vNEPassSwitches::eSparsePrepass2)) {
        static constexpr const char* s_Text =
            "Pass System error(_GenerateSparseTexturePrepassAlgo): filter for sparse prepass must be "
            "eSparsePrepass0, eSparsePrepass1, or eSparsePrepass2";
        ONK::LogDefault(4, "%s\n", s_Text);
        CheckFailure__(s_Text);
    }
    // The slot ends the name, which keeps the targets of different prepasses apart: slot 1 gives
    // "SparseColorRenderTarget_1". Depth and sample count are forced to 1, whatever the current
    // frame buffer has.
    const auto acquire = [&](const char* name, vTextureFormat::Type format) {
        auto desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        desc.m_Depth = 1;
        desc.m_SampleCount = 1;
        return m_Resources._AcquireRenderTarget(name + std::to_string(slot), desc);
    };
    m_Targets.m_SparseColor[slot] = acquire("SparseColorRenderTarget_", vTextureFormat::RGBA32F);
    const std::string depth = acquire("SparseDepthRenderTarget_", m_Settings.m_DepthFormat);

    // Both eyes need about the same levels.
    const vNEMultiviewSinglePassGuard singleViews(m_Frame);
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_SparseColor[slot], depth, 1);
    // Pushed before the clears so that they run under the same filter as the draw; both scopes
    // last to the end of the method.
    const vNEScope filter = m_Stacks._PushPassFilterType(passFilterType);
    m_Passes._ClearColor({0, 0.5f, 0, 0.5f});
    m_Passes._ClearDepth(1.0f);
    vNEPassRenderSceneGraph pass;
    pass.AddFilter(vNEFilter::EType::SparseTexture);
    pass.m_Sort = "StateSort";
    pass.SetShaderOption("SparseTexturePrepass", 1);
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    pass.SetEffect("NESceneEffectEx", vNEScenePasses(m_Frame)._GetOpaqueTechnique(), "Default");
    m_Passes._AddPass(pass);
}

void vNESparseTextures::_GenerateSparseTextureRenderPass(KelSupport& support, uint32_t passFilterType,
                                                         uint32_t slot) {
    vNEPassRenderSceneGraph pass;
    vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(pass, support, vNEFilter::EType::SparseTexture, true);
    // With sparse textures off, the elements are still drawn, only without the map, and the slot
    // isn't used. With them on, the prepass for this slot must have run first, as it sets the name
    // bound here.
    if (m_Algo.SparseTextures) {
        pass.SetShaderOption("SparseTextureRenderPass", 1);
        m_Resources._Bind(pass, m_Targets.m_SparseColor[slot], vNEEffectPass::EBinding::Texture,
                          "sparseLODMap");
        pass.SetShaderOption("UseTexture", 1);
    }
    pass.SetEffect("NESceneEffectEx", vNEScenePasses(m_Frame)._GetOpaqueTechnique(), "Default");
    const vNEScope filter = m_Stacks._PushPassFilterType(passFilterType);
    m_Passes._AddPass(pass);
}
