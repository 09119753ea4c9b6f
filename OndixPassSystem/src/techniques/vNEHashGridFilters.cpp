/*
 * Adds passes that smooth the hash grid's occlusion results and draw its debug views. Filtering
 * works one slot at a time and swaps between the two textures of an output pair, each step reading
 * what the step before wrote. With specular shadows a compute shader filters diffuse and glossy
 * together; otherwise fullscreen draws filter a single result. All textures and sizes come from
 * m_Targets.m_HashGrid, so vNEHashGridResources must have declared them first.
 */
#include "techniques/vNEHashGridFilters.h"

#include <Arbor/RurRayTracingInfo.h>

#include "generation/vNEMapDrawing.h"
#include "techniques/vNEHashGridResources.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

// Must stay even: step 0 reads m_Output[0] and writes m_Output[1], so step 3 writes m_Output[0],
// which _DisplayCells reads.
constexpr uint32_t s_OcclusionStepCount = 4;
constexpr uint32_t s_GlossyStepCount = 3;
constexpr uint32_t s_TileSize = 16;  // pixels that a group of the glossy filter covers in each direction

}  // namespace

// The branch follows the same flag as _DeclareTargets, which acquires the diffuse and glossy
// textures only for specular shadows.
void vNEHashGridFilters::_FilterResults(const RurRTAOInfo& info) {
    if (m_Frame.m_RTX.m_SpecularShadows) {
        _FilterGlossy(info);
    } else {
        _FilterOcclusion(info);
    }
}

void vNEHashGridFilters::_SetFilterParameters(vNEMaterialPass& pass, const char* material,
                                              const RurRTAOInfo& info, uint32_t displayCells) const {
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = "Default";
    pass.SetTexture("positionNormals", m_Grid.m_PositionMap);
    pass.SetTexture("cellIndices", m_Grid.m_CellIndices);
    pass.SetLiveState("minSampleCountPerCell", info.m_MinSamplesPerCell);
    pass.SetLiveState("displayCells", displayCells);
}

void vNEHashGridFilters::_FilterOcclusion(const RurRTAOInfo& info) {
    vNEPassRenderFullscreen pass;
    _SetFilterParameters(pass, "PostEffect_HRTAO_Filter", info, 1);
    for (uint32_t slot = 0; slot < m_Grid.m_SlotCount; ++slot) {
        // With a single slot the textures are no arrays, and the shader gets no slot index.
        if (m_Grid.m_ResultsAsArrays) {
            pass.SetShaderOption("HASH_SLOT_ID", static_cast<uint16_t>(slot));
        }
        for (uint32_t step = 0; step < s_OcclusionStepCount; ++step) {
            pass.SetTexture("resultAO", m_Grid.m_Output[step % 2]);
            pass.SetLiveState("filterStep", step);
            // The scope lasts for one step, so the pass is added while the target it does not read
            // is bound, at this slot's layer.
            const vNEScope fbo = m_FrameBuffers._PushFBO(m_Grid.m_Output[(step + 1) % 2], {}, 1, slot);
            vNEHashGridResources(m_Frame)._AddGridPass(info, pass);
        }
    }
}

// The last of its steps writes the second target of each pair, though the scene reads the first: that one
// has the step before.
void vNEHashGridFilters::_FilterGlossy(const RurRTAOInfo& info) {
    vNEPassComputeShader pass;
    _SetFilterParameters(pass, "PostEffect_HRTAO_FilterGlossy", info, 1);
    // Rounds up so that the pixels at the right and bottom edges get a group too: a height of 1080
    // gives 68 groups, which cover 1088 pixels.
    const auto countTiles = [](uint32_t size) {
        return static_cast<float>((size + s_TileSize - 1) / s_TileSize);
    };
    pass.m_GroupSize = {countTiles(m_Grid.m_Width), countTiles(m_Grid.m_Height), 1};
    pass.SetTexture("resultDiffuse", m_Grid.m_ResultDiffuse);
    pass.SetTexture("resultGlossy", m_Grid.m_ResultGlossy);
    for (uint32_t slot = 0; slot < m_Grid.m_SlotCount; ++slot) {
        if (m_Grid.m_ResultsAsArrays) {
            pass.SetShaderOption("HASH_SLOT_ID", static_cast<uint16_t>(slot));
        }
        for (uint32_t step = 0; step < s_GlossyStepCount; ++step) {
            const uint32_t source = step % 2;
            pass.SetTexture("outputImageDiffuse", m_Grid.m_Output[1 - source]);
            pass.SetTexture("outputImageGlossy", m_Grid.m_GlossyOutput[1 - source]);
            pass.SetTexture("outputImageDiffusePrev", m_Grid.m_Output[source]);
            pass.SetTexture("outputImageGlossyPrev", m_Grid.m_GlossyOutput[source]);
            pass.SetLiveState("filterStep", step);
            vNEHashGridResources(m_Frame)._AddGridPass(info, pass);
            // The next step reads the images this one has written, so the writes must be visible
            // before it starts.
            m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::ShaderImageAccess, "HRTAO: FilterGlossy"));
        }
    }
}

void vNEHashGridFilters::_DisplayCells(const RurRTAOInfo& info) {
    vNEPassRenderFullscreen pass;
    _SetFilterParameters(pass, "PostEffect_HRTAO_Filter", info, info.m_DisplayCells);
    pass.SetTexture("resultAO", m_Grid.m_Output[0]);
    // The shader is told that it runs the last step, 3, although this is a single pass. No target
    // is pushed here: it draws into whichever framebuffer the caller has bound.
    pass.SetLiveState("filterStep", s_OcclusionStepCount - 1);
    if (m_Frame.m_RTX.m_SpecularShadows) {
        pass.SetTexture("materialInfo1", m_Targets.m_Outputs[ELocation::eMaterialInfo1]);
        pass.SetTexture("materialInfo2", m_Targets.m_Outputs[ELocation::eMaterialInfo2]);
        pass.SetTexture("resultDiffuse", m_Grid.m_ResultDiffuse);
        pass.SetTexture("resultGlossy", m_Grid.m_ResultGlossy);
        pass.SetTexture("outputImageDiffuse", m_Grid.m_Output[0]);
        pass.SetTexture("outputImageGlossy", m_Grid.m_GlossyOutput[0]);
    }
    if (m_Grid.m_ResultsAsArrays) {
        pass.SetShaderOption("HASH_SLOT_ID", static_cast<uint16_t>(info.m_DebugHashSlot));
    }
    vNEHashGridResources(m_Frame)._AddGridPass(info, pass);
}

void vNEHashGridFilters::_DisplayHashMap() {
    static constexpr const char* s_Barrier = "HRTAO: Debug Hash Map";
    // Makes earlier shader writes to the keys and the visualization data visible before they are
    // read below.
    m_Passes._AddPass(vNEPassBarrier(vNEPassBarrier::TextureBarrier, s_Barrier));
    m_Passes._AddShaderBarrier(s_Barrier);

    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_HRTAO_HashmapVisualize";
    pass.m_InstanceTechnique = "Default";
    pass.SetTexture("hashMapBufferKey", m_Grid.m_Keys);
    pass.SetTexture("visualizeBuffer", m_Grid.m_VisualizationData);
    vNEHashGridResources(m_Frame)._SetGridParameters(pass);
    // This pass skips _AddGridPass, as there are no settings to hand it, and so has to set the
    // sample count itself.
    if (m_Algo.MSAASamples > 1) {
        pass.SetShaderOption("IS_MSAA", static_cast<uint16_t>(m_Algo.MSAASamples));
    }
    // A band along the top, and two fields below its right end: x, y, width, height.
    const uint32_t width = m_Grid.m_Width;
    const uint32_t height = m_Grid.m_Height;
    // At 1920 by 1080 the band is 1920 by 270, and the fields are 240 by 270 with their left edge
    // at 1680 and their tops at 270 and 540.
    const std::array<std::array<uint32_t, 4>, 3> views = {{
        {0, 0, width, height / 4},
        {7 * width / 8, height / 4, width / 8, height / 4},
        {7 * width / 8, 2 * height / 4, width / 8, height / 4},
    }};
    vNEScope fbo = m_FrameBuffers._PushFBO(m_Grid.m_Visualization, {}, 1);
    m_Passes._ClearAll({0, 0, 0, 0}, 1.0f, 0);
    for (uint32_t mode = 0; mode < views.size(); ++mode) {
        if (mode != 0) {
            m_Passes._AddShaderBarrier("HRTAO: Commit");
        }
        const auto [x, y, w, h] = views[mode];
        pass.SetLiveState("hashVisualizeMode", mode);
        // The viewport takes two corners, not a corner and a size: mode 1 becomes 1680, 270, 1920,
        // 540.
        pass.SetViewport({static_cast<float>(x), static_cast<float>(y), static_cast<float>(x + w),
                          static_cast<float>(y + h)});
        m_Passes._AddPass(pass);
    }
    // Ended by hand, because the map drawn next reads this target and belongs in the framebuffer
    // that was bound before.
    fbo.End();
    vNEMapDrawing(m_Frame)._DrawMap(m_Grid.m_Visualization, vNEMapDrawing::eAlpha, vNEMapDrawing::s_Whole, 0,
                                    true);
}
