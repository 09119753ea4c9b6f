/*
 * Traces rays for ambient occlusion, with optional shadows and sky light, and gathers the results
 * in the cells of a hash table instead of separately for each pixel. _GenerateHRTAO clears and
 * cleans the table, gives the pixels their cells, traces, merges the changes in several rounds,
 * and writes the cells back to the screen. The steps pass data on through the buffers named in
 * m_Grid, which is why barriers stand between them. Both public methods load m_Info first, as the
 * helpers depend on it, and do nothing while the grid has no slots.
 */
#include "techniques/vNEHashGridAO.h"

#include <Arbor/KelRurGlobalLightingData.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemEffectSets.h"
#include "techniques/vNEHashGridFilters.h"
#include "techniques/vNEHashGridResources.h"
#include "techniques/vNELighting.h"

using ELocation = vNEFrameTargets::ELocation;
using vResources = vNEHashGridResources;

namespace {

constexpr uint32_t s_CellLifespan = 5;  // frames
constexpr float s_StaticAccumulation = 0.99f;
// Rounds of merging in _GenerateHRTAO. Propagation runs one time fewer.
constexpr uint32_t s_CommitCount = 4;

std::array<float, 3> GetGroups(uint64_t threadCount) {
    constexpr uint64_t size = vResources::s_BlockSize;
    // Rounds up so that the last, partly filled group runs too: with blocks of 64, 100 threads
    // need (100 + 63) / 64 = 2 groups. No threads give no groups.
    return {static_cast<float>((threadCount + size - 1) / size), 1, 1};
}

}  // namespace

void vNEHashGridAO::_GenerateHRTAO(KelSupport& support, bool dynamic) {
    if (m_Grid.m_SlotCount == 0) {
        return;
    }
    support.GetLetter()->GetRTAOSettings(m_Info);
    const vNEScope fbo = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColorAndDepth);
    // Has to come before the rays, which pick their directions from these tables.
    if (m_Frame.m_RTX.m_HashGridAOWithIBL) {
        _FindCutpoints();
    }
    _ClearGrid();
    m_Passes._AddShaderBarrier("HRTAO: Clean");
    // Old cells go first, which makes room before _AllocateCells looks for places.
    _CleanGrid(false);
    m_Passes._AddShaderBarrier("HRTAO: Allocate");
    _AllocateCells();
    _TraceRays(support, dynamic);
    // Steps 0 to 2 commit, clean and propagate; step 3 only commits, because no round follows that
    // could take up propagated changes. Each barrier lets a pass see what the one before it wrote.
    for (uint32_t step = 0; step < s_CommitCount; ++step) {
        m_Passes._AddShaderBarrier("Barrier");
        _CommitChanges(step);
        if (step + 1 < s_CommitCount) {
            m_Passes._AddShaderBarrier("Barrier: PostEffect_HRTAO_CommitChangeList");
            _CleanGrid(true);
            m_Passes._AddShaderBarrier("Barrier: PostEffect_HRTAO_CleanHash");
            _PropagateChanges(step);
        }
    }
    // The results are read from the contributions that the last commit has just changed.
    m_Passes._AddShaderBarrier("Barrier: PostEffect_HRTAO_PropagateChangeList");
    _WriteResults(dynamic);
    if (m_Info.m_Filter == 1) {
        vNEHashGridFilters(m_Frame)._FilterResults(m_Info);
    }
}

void vNEHashGridAO::_GenerateHRTAODebugViews(KelSupport& support) {
    if (m_Grid.m_SlotCount == 0) {
        return;
    }
    // Loads the settings itself, so it does not rely on _GenerateHRTAO having run on the same
    // object. The view of the hash map does need the flag to be set during that run, which is when
    // its data are gathered.
    support.GetLetter()->GetRTAOSettings(m_Info);
    const vNEScope fbo = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColorAndDepth);
    vNEHashGridFilters views(m_Frame);
    if (m_Info.m_DisplayCells != 0) {
        views._DisplayCells(m_Info);
    }
    if ((m_Info.m_Flags & RurRTAOInfo::eHashMapView) != 0) {
        views._DisplayHashMap();
    }
}

void vNEHashGridAO::_ClearBuffer(const std::string& buffer, uint32_t offset) {
    m_Passes._AddPass(vNEPassClearBuffer(buffer, int32_t{0}, offset));
}

// Sorts the directions of the sky by how much light comes from them, so that rays go where it matters.
void vNEHashGridAO::_FindCutpoints() {
    // Lasts for the whole method, as the clears and the passes that refill the buffers have to run
    // in the same frames. A clear on its own would leave the tables empty.
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eFirstFrame);
    for (const std::string* const buffer : {&m_Grid.m_PrefixSum, &m_Grid.m_CutpointMap,
                                            &m_Grid.m_PrefixSumPartitions, &m_Grid.m_CutpointMetadata}) {
        _ClearBuffer(*buffer);
    }
    // Starts with all bits set instead of zero, so it cannot share the loop above.
    m_Passes._AddPass(vNEPassClearBuffer(m_Grid.m_VisibilityMask, UINT32_MAX, UINT32_MAX));
    {
        vNEPassRenderFullscreen pass;
        pass.m_MaterialName = "PostEffect_LatLongPreProcess";
        pass.m_InstanceTechnique = "Default";
        pass.SetTexture("s_EnvMap", m_Grid.m_EnvironmentMap);
        // Cube or not, the source is converted into one latitude-longitude map, so that the
        // sorting steps deal with a single layout.
        if (m_Grid.m_EnvironmentIsCube) {
            pass.SetShaderOption("SO_CUBE_MAP", 1);
            if (m_Targets.m_Lighting.m_SpecularIsBC6H) {
                pass.SetShaderOption("SO_CUBE_MAP_FLIP_Y", 1);
            }
        }
        if (m_Grid.m_EnvironmentIsTransformed) {
            pass.SetShaderOption("SO_APPLY_IBL_TRANSFORM", 1);
        }
        // Ends with the block, so that the converted map is no longer a target when the compute
        // passes read it.
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Grid.m_ConvertedEnvironmentMap, {}, 1);
        m_Passes._AddPass(pass);
    }
    m_Passes._AddShaderBarrier("PostEffect_ConvertCubeToLatLong");

    struct vStep {
        const char* m_Material;
        uint32_t m_ThreadCount;
    };
    // The last two steps work on blocks of entries: 16384 entries in subgroups of 32 would make
    // 512 partitions.
    static constexpr uint32_t s_PartitionCount = vResources::s_EnvironmentSize / vResources::s_SubgroupSize;
    static constexpr std::array<vStep, 3> s_Steps = {{
        {"PostEffect_HRTAO_SkydomeCutpointImportance", vResources::s_EnvironmentSize},
        {"PostEffect_HRTAO_SkydomeCutpointCDF", s_PartitionCount},
        {"PostEffect_HRTAO_SkydomeCutpointFinalize", s_PartitionCount},
    }};
    // The order is fixed: weigh the directions, sum the weights, finish the table. Each step
    // builds on the one before, and the barrier after the last serves the rays.
    for (const vStep& step : s_Steps) {
        vNEPassComputeShader pass;
        pass.m_MaterialName = step.m_Material;
        pass.m_InstanceTechnique = "Default";
        pass.m_GroupSize = GetGroups(step.m_ThreadCount);
        vResources(m_Frame)._SetCutpointParameters(m_Info, pass);
        m_Passes._AddPass(pass);
        m_Passes._AddShaderBarrier(step.m_Material);
    }
}

void vNEHashGridAO::_ClearGrid() {
    {
        // Keys and contributions are only wiped when accumulation starts; in other frames the
        // cells keep what earlier rays found. The inner block ends the filter, so the clear of the
        // visualization data below is not bound to it.
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eAccumulationStart);
        _ClearBuffer(m_Grid.m_Keys);
        _ClearBuffer(m_Grid.m_Contributions);
    }
    if ((m_Info.m_Flags & RurRTAOInfo::eHashMapView) != 0) {
        _ClearBuffer(m_Grid.m_VisualizationData);
    }
}

// Frees the cells that no pixel has touched for long.
void vNEHashGridAO::_CleanGrid(bool isCleanup) {
    vNEPassComputeShader pass;
    pass.m_MaterialName = "PostEffect_HRTAO_CleanHash";
    pass.m_InstanceTechnique = "Default";
    pass.m_GroupSize = GetGroups(m_Grid.m_HashTableSize - 1);
    pass.SetTexture("hashMapKeysBuffer", m_Grid.m_Keys);
    pass.SetTexture("touchedListBuffer", m_Grid.m_TouchedCells);
    pass.SetLiveState("filterStep", 0);
    pass.SetLiveState("cellLifespan", s_CellLifespan);
    // 0 for the run before the cells are allocated, 1 for those between the commits.
    pass.SetLiveState("cleanupPass", isCleanup ? 1 : 0);
    vResources(m_Frame)._AddGridPass(m_Info, pass);
}

// Gives each pixel its cell.
void vNEHashGridAO::_AllocateCells() {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_HRTAO_AllocateHashCell";
    pass.m_InstanceTechnique = _GetTechnique();
    pass.SetTexture("positionNormals", m_Grid.m_PositionMap);
    pass.SetTexture("hashMapBufferKey", m_Grid.m_Keys);
    pass.SetTexture("hashMapBufferContrib", m_Grid.m_Contributions);
    pass.SetTexture("hashMapVisualizationDataBuffer", m_Grid.m_VisualizationData);
    pass.SetLiveState("maxSamplesPerCell", m_Grid.m_MaxSamplesPerCell);
    pass.SetLiveValue("rayBudgetPerPixel", m_Grid.m_RayBudgetPerPixel);
    // 0 is a valid mode, so UINT32_MAX stands for no view.
    pass.SetLiveState("hashVisualizeMode",
                      (m_Info.m_Flags & RurRTAOInfo::eHashMapView) != 0 ? 0 : UINT32_MAX);
    // The pass writes the cell of each pixel as its color, and the later passes find the cells
    // through this map.
    const vNEScope fbo = m_FrameBuffers._PushFBO(m_Grid.m_CellIndices, {}, 1);
    vResources(m_Frame)._AddGridPass(m_Info, pass);
}

void vNEHashGridAO::_SetOcclusionParameters(vNEMaterialPass& pass, bool dynamic) const {
    using vSets = vNEPassSystemEffectSets;
    // Used for tracing and for the final pass alike, so that both work with the same radius and
    // power.
    vSets::FillHQAOParameters(pass.m_Parameters, pass.m_DataSourceName, {m_Grid.m_Radius, m_Grid.m_Power},
                              dynamic ? vSets::eDynamic : vSets::eStatic);
}

void vNEHashGridAO::_TraceRays(KelSupport& support, bool dynamic) {
    // Aimed at the counter of the list: a count of zero empties it, whatever the old entries are.
    _ClearBuffer(m_Grid.m_ChangeLists[0], m_Grid.m_ChangeCountOffset);
    // The offset grows with the resolution: 4 * 1920 * 1080 = 8,294,400.
    _ClearBuffer(m_Grid.m_TouchedCells, 4 * m_Grid.m_Width * m_Grid.m_Height);
    m_Passes._AddShaderBarrier("HRTAO: Trace rays");

    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    // The flag alone is not enough; without ray-tracing shaders the reflections stay off.
    const bool debugReflections =
        (m_Info.m_Flags & RurRTAOInfo::eDebugReflections) != 0 && m_Algo.RayTracingShaders;
    vNEPassTraceRays pass(m_Targets.m_AccelerationStructure, debugReflections);
    pass.m_Dump = m_Targets.m_DebugBVHFlag;
    pass.m_RaytraceOutput = m_Grid.m_CellIndices;
    pass.m_MaterialName = "PostEffect_HRTAO_Raygen";
    pass.m_InstanceTechnique = _GetTechnique();
    pass.SetTexture("changeListBuffer", m_Grid.m_ChangeLists[0]);
    pass.SetTexture("hashMapBuffer", m_Grid.m_Contributions);
    pass.SetTexture("hashMapBufferKey", m_Grid.m_Keys);
    pass.SetTexture("touchedCellsBuffer", m_Grid.m_TouchedCells);
    pass.SetTexture("positionNormals", m_Grid.m_PositionMap);
    // The additional data are left out for the legacy ray origin.
    if ((m_Info.m_Flags & RurRTAOInfo::eLegacyRayOrigin) == 0) {
        pass.SetTexture("gBufferAdditionalData", m_Grid.m_GBufferData);
    }
    pass.SetTexture("cellIndices", m_Grid.m_CellIndices);
    // The same switch as for _FindCutpoints, so the tables are there when they are bound.
    if (rtx.m_HashGridAOWithIBL) {
        vResources(m_Frame)._SetCutpointParameters(m_Info, pass);
        pass.SetLiveValue("ambientFactor", m_Info.m_AmbientFactor);
    }
    // Specular shadows depend on the material of the surface, not just on its position and normal.
    if (rtx.m_SpecularShadows) {
        pass.SetTexture("materialInfo1", m_Targets.m_Outputs[ELocation::eMaterialInfo1]);
        pass.SetTexture("materialInfo2", m_Targets.m_Outputs[ELocation::eMaterialInfo2]);
    }
    pass.SetLiveState("maxSamplesPerCell", m_Grid.m_MaxSamplesPerCell);
    pass.SetLiveValue("rayBudgetPerPixel", m_Grid.m_RayBudgetPerPixel);
    if (debugReflections) {
        pass.SetShaderOption("SO_HRTAO_ENABLE_DEBUG_REFLECTIONS", 1);
        // Rays for reflections have to shade what they hit, so the pass needs the lighting and
        // material options of the scene.
        vNELighting(m_Frame)._SetMaterialPassSceneOptions(support, pass);
    }
    _SetOcclusionParameters(pass, dynamic);
    // Comes last, when textures, state and options are complete, because this call adds the pass.
    vResources(m_Frame)._AddGridPass(m_Info, pass);
}

// Sets up what committing and propagating have in common. Both change lists are bound the same way
// in each round; only filterStep tells the rounds apart.
vNEPassComputeShader vNEHashGridAO::_MakeChangesPass(const char* material, uint64_t threadCount,
                                                     uint32_t step) const {
    vNEPassComputeShader pass;
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = _GetTechnique();
    pass.m_GroupSize = GetGroups(threadCount);
    pass.SetTexture("cellIndices", m_Grid.m_CellIndices);
    pass.SetTexture("changeListABuffer", m_Grid.m_ChangeLists[0]);
    pass.SetTexture("hashMapKeysBuffer", m_Grid.m_Keys);
    pass.SetTexture("hashMapContribsBuffer", m_Grid.m_Contributions);
    pass.SetTexture("changeListBBuffer", m_Grid.m_ChangeLists[1]);
    pass.SetTexture("headsListBuffer", m_Grid.m_TouchedCells);
    pass.SetLiveState("filterStep", step);
    return pass;
}

// Adds what the rays found to the cells.
void vNEHashGridAO::_CommitChanges(uint32_t step) {
    // One thread for each pixel: 2,073,600 at 1920 by 1080. The product is widened to 64 bits
    // before it is multiplied.
    vNEPassComputeShader pass = _MakeChangesPass("PostEffect_HRTAO_CommitChangeList",
                                                 uint64_t{m_Grid.m_Width} * m_Grid.m_Height, step);
    pass.SetLiveValue("dynamicAccumExponent", m_Grid.m_DynamicAccumulationExponent);
    pass.SetLiveValue("staticAccumFactor", s_StaticAccumulation);
    vResources(m_Frame)._AddGridPass(m_Info, pass);
}

// Hands it on to larger cells.
void vNEHashGridAO::_PropagateChanges(uint32_t step) {
    // Here each slot of a pixel counts, so 4 slots at 1920 by 1080 make 8,294,400 threads.
    vNEPassComputeShader pass =
        _MakeChangesPass("PostEffect_HRTAO_PropagateChangeList",
                         uint64_t{m_Grid.m_Width} * m_Grid.m_Height * m_Grid.m_SlotCount, step);
    vResources(m_Frame)._AddGridPass(m_Info, pass);
}

// From the cells back to the pixels.
void vNEHashGridAO::_WriteResults(bool dynamic) {
    {
        // Specular shadows split the result into a diffuse and a glossy texture. Without them it
        // goes straight into m_Output[0], the texture that the ground pass binds.
        const bool isGlossy = m_Frame.m_RTX.m_SpecularShadows;
        const std::string& result = isGlossy ? m_Grid.m_ResultDiffuse : m_Grid.m_Output[0];
        const vNEScope fbo = m_FrameBuffers._PushFBO(result, {}, 1);
        if (isGlossy) {
            m_FrameBuffers._AttachColorBuffer(m_Grid.m_ResultGlossy);
        }
        // The order of attachment decides which output of the shader goes where. With three slots
        // and a glossy result it is diffuse slot 0, glossy, diffuse slot 1, diffuse slot 2.
        for (uint32_t slot = 1; slot < m_Grid.m_SlotCount; ++slot) {
            m_FrameBuffers._AttachColorBuffer(result, slot);
        }
        vNEPassRenderFullscreen pass;
        pass.m_MaterialName = "PostEffect_HRTAO_Finalize";
        pass.m_InstanceTechnique = _GetTechnique();
        pass.SetTexture("hashMapKeysBuffer", m_Grid.m_Keys);
        pass.SetTexture("hashMapBuffer", m_Grid.m_Contributions);
        pass.SetTexture("cellIndices", m_Grid.m_CellIndices);
        pass.SetLiveState("minSampleCountPerCell", m_Info.m_MinSamplesPerCell);
        _SetOcclusionParameters(pass, dynamic);
        vResources(m_Frame)._AddGridPass(m_Info, pass);
    }
    // Stands after the block, when the frame buffer is popped, so that the filters can read the
    // results.
    m_Passes._AddShaderBarrier("Barrier: PostEffect_HRTAO_Finalize");
}
