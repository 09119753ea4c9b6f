/*
 * Sizes and declares what the hash-grid passes share, and hands it to their shaders.
 * _DeclareHRTAOResources runs first and fills m_Targets.m_HashGrid in a fixed order: settings,
 * then buffers, then textures, since the buffers need the table size and the textures need the
 * slot count settled with the buffers. Lighting from an environment map adds that map and the
 * cutpoint buffers. The setters later copy this state into each pass, and _AddGridPass applies
 * sizes and options before queueing it.
 */
#include "techniques/vNEHashGridResources.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <bit>

#include "model/vNEPassSystemJSONWriter.h"
#include "viewdata/vNEShadows.h"

using ELocation = vNEFrameTargets::ELocation;

namespace {

constexpr uint64_t s_MinTableSize = 0x500000;
// Just under 2^24, at 16,776,960 cells. This bound also keeps the contributions within 32 bits: 32
// bytes for each of 5 slots make 2,684,313,600 bytes.
constexpr uint64_t s_MaxTableSize = 0xFFFF00;
constexpr uint32_t s_MaxShadowSlots = 4;
constexpr uint32_t s_VisibilityMaskSize = 32;
constexpr uint32_t s_Tiling = 8;
constexpr uint32_t s_WordSize = 4;  // bytes

// Rounds up, so 33 by 32 gives 2. The divisor must not be zero, and value + divisor - 1 must fit
// in 32 bits.
constexpr uint32_t DivideUp(uint32_t value, uint32_t divisor) {
    return (value + divisor - 1) / divisor;
}

}  // namespace

void vNEHashGridResources::_DeclareHRTAOResources(KelSupport& support, bool) {
    // Starts from an empty state, so nothing from an earlier call remains when the features are
    // off or a branch below leaves a field unset.
    m_Targets.m_HashGrid = {};
    vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    if (!rtx.m_HashGridAO && !rtx.m_HashGridShadows && !rtx.m_HashGridAOWithIBL) {
        return;
    }
    const l_KelSupport& letter = *support.GetLetter();
    RurRTAOInfo info;
    letter.GetRTAOSettings(info);
    _ComputeSettings(letter, info);
    if (!_DeclareBuffers()) {
        m_Targets.m_HashGrid = {};
        // rtx refers to the frame's own flags, so code that tests them later sees the features as
        // off and does not use the emptied state.
        rtx.m_HashGridAO = rtx.m_HashGridShadows = rtx.m_HashGridAOWithIBL = false;
        return;
    }
    _DeclareTargets(info);
    if (rtx.m_HashGridAOWithIBL) {
        // Without an environment the map stays unset, but the cutpoint resources are declared all
        // the same.
        if (const KelRurInfiniteEnvironment* const environment = letter.GetResultInfEnv()) {
            _FindEnvironmentMap(*environment);
        }
        _DeclareCutpointResources();
    }
}

void vNEHashGridResources::_ComputeSettings(const l_KelSupport& support, const RurRTAOInfo& info) {
    vNEHashGridState& grid = m_Targets.m_HashGrid;
    const bool withIBL = m_Frame.m_RTX.m_HashGridAOWithIBL;
    const auto [width, height] = m_FrameBuffers._GetCurrentFBOSize();
    grid.m_Width = static_cast<uint32_t>(width);
    grid.m_Height = static_cast<uint32_t>(height);
    const uint64_t cellsPerPixel = m_Frame.m_Quality.m_HashGridLevel == 1 ? 10 : 5;
    // The product is computed in 64 bits before it is clamped. At 1920 by 1080, 5 cells per pixel
    // give 10,368,000; 10 would give 20,736,000 and are cut to the maximum.
    grid.m_HashTableSize = static_cast<uint32_t>(
        std::clamp(cellsPerPixel * grid.m_Width * grid.m_Height, s_MinTableSize, s_MaxTableSize));
    grid.m_Color = withIBL;
    grid.m_ResultAsFloat16 = info.m_ResultPrecision == 0;
    // Falls from 0.301 at an accumulation of 0 to 0.001 at 1; the small term keeps it above zero
    // over that range.
    grid.m_DynamicAccumulationExponent = (1.0f - info.m_DynamicAccumulation) * 0.3f + 0.001f;
    grid.m_CellSizeInPixels = support.ComputeHRTAOCellSizeInPixels(withIBL);
    grid.m_RayBudgetPerPixel = support.ComputeHRTAORayBudgetPerPixel();
    grid.m_MaxSamplesPerCell = support.ComputeHRTAOMaxSamplesPerCell(withIBL);

    // If there is no environment, radius and power are those of a default-constructed
    // KelRurHQAOData.
    KelRurHQAOData occlusion;
    if (const KelRurInfiniteEnvironment* const environment = support.GetResultInfEnv()) {
        environment->GetAmbOcclusionData(occlusion);
    }
    grid.m_Radius = occlusion.m_Radius;
    grid.m_Power = occlusion.m_Power;

    grid.m_PositionMap = m_Targets.m_Outputs[ELocation::eWorldPosition];
    // The same flag sets SO_USE_LEGACY_RAY_ORIGIN_OFFSET in _SetHRTAOOptions; shader option and
    // texture have to agree.
    if ((info.m_Flags & RurRTAOInfo::eLegacyRayOrigin) == 0) {
        grid.m_GBufferData = m_Targets.m_Outputs[ELocation::eAdditionalData];
    }
}

std::string vNEHashGridResources::_DeclareBuffer(const std::string& name, uint64_t size) {
    vNEPassSystemBufferDesc desc;
    desc.m_Kind = 2;
    // Anything above 32 bits would be cut off silently, so callers must keep the size within that
    // range.
    desc.m_Size = static_cast<uint32_t>(size);
    desc.m_Unordered = true;
    return m_Resources._DeclareTextureBuffer(name, desc);
}

bool vNEHashGridResources::_DeclareBuffers() {
    vNEHashGridState& grid = m_Targets.m_HashGrid;
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    const uint64_t pixelCount = uint64_t{grid.m_Width} * grid.m_Height;
    const uint32_t occlusionSlots = rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL ? 1 : 0;
    // Bytes of one result: four channels with colour or one without, doubled when diffuse and
    // glossy are kept apart. That is 4 bytes at least and 32 at most.
    const uint32_t resultSize = s_WordSize * (grid.m_Color ? 4 : 1) * (rtx.m_SpecularShadows ? 2 : 1);
    if (rtx.m_HashGridShadows && m_Frame.m_Shadows) {
        grid.m_ShadowSlotCount =
            std::min(static_cast<uint32_t>(m_Frame.m_Shadows->m_SkippedPointLightCount), s_MaxShadowSlots);
    }
    // A large picture goes without some of its shadows: the renderer counts the bytes of a buffer in 32 bits.
    uint64_t changesSize = 0;
    // Drops one shadow slot per round until a change list fits. At 7680 by 4320 with colour,
    // specular shadows and occlusion, four shadows need 220 bytes per pixel, about 7.3 billion in
    // all. The loop ends at one shadow, with 88 bytes per pixel and 2,919,628,800 bytes.
    while (true) {
        // Passes and results exist without any light too.
        grid.m_SlotCount = std::max(occlusionSlots + grid.m_ShadowSlotCount, 1u);
        // Each record starts with one word more when there are several slots.
        const uint32_t headerSize = s_WordSize * (grid.m_SlotCount > 1 ? 3 : 2);
        changesSize = (headerSize + resultSize) * grid.m_SlotCount * pixelCount;
        // Leaves room for the counter word that follows the records.
        if (changesSize <= UINT32_MAX - s_WordSize) {
            break;
        }
        // No shadow is left to drop and even a single slot is too large, so the caller switches
        // the whole technique off.
        if (grid.m_ShadowSlotCount == 0) {
            return false;
        }
        --grid.m_ShadowSlotCount;
    }
    grid.m_ResultsAsArrays = grid.m_SlotCount > 1;
    // The counter lies right behind the records, which is why both lists are declared one word
    // larger than changesSize.
    grid.m_ChangeCountOffset = static_cast<uint32_t>(changesSize);

    // Size and eye suffix are part of the name, so buffers of different sizes or eyes do not share
    // one.
    const auto declare = [&](const char* prefix, uint64_t size) {
        return _DeclareBuffer(prefix + std::to_string(size) + m_FrameBuffers._GetEyeSuffix(), size);
    };
    const uint64_t cellCount = grid.m_HashTableSize;
    grid.m_Keys = declare("hashMapBufferKey_", 3 * s_WordSize * cellCount);
    grid.m_Contributions = declare("hashMapBufferContrib_", resultSize * cellCount * grid.m_SlotCount);
    grid.m_VisualizationData = declare("hashMapVisualizationDataBuffer_", 64);
    // Needs no check of its own: it takes 8 bytes per pixel, while a change list that passed the
    // loop takes at least 12.
    grid.m_TouchedCells = declare("touchedCellsBuffer_", 2 * s_WordSize * (pixelCount + 1));
    grid.m_ChangeLists[0] = declare("changeListA_", changesSize + s_WordSize);
    grid.m_ChangeLists[1] = declare("changeListB_", changesSize + s_WordSize);
    return true;
}

void vNEHashGridResources::_DeclareTargets(const RurRTAOInfo& info) {
    vNEHashGridState& grid = m_Targets.m_HashGrid;
    const auto acquire = [&](const char* name, vTextureFormat::Type format, uint32_t layers, bool writable) {
        vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(format);
        // One sample even if the current framebuffer is multisampled, as the description is taken
        // from it.
        desc.m_SampleCount = 1;
        desc.m_Depth = layers;
        desc.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
        if (writable) {
            desc.m_Access = vNEPassSystemTextureDesc::ReadWrite;
        }
        return m_Resources._AcquireRenderTarget(std::string(name) + m_FrameBuffers._GetEyeSuffix(), desc);
    };
    const vTextureFormat::Type resultFormat =
        grid.m_Color ? (grid.m_ResultAsFloat16 ? vTextureFormat::RGBA16F : vTextureFormat::RGBA32F)
                     : (grid.m_ResultAsFloat16 ? vTextureFormat::R16F : vTextureFormat::R32F);
    const auto acquireResult = [&](const char* name) {
        return acquire(name, resultFormat, grid.m_SlotCount, true);
    };
    grid.m_CellIndices = acquire("cellIndices_", vTextureFormat::RGBA32UI, 1, true);
    // The filters read one texture of the pair while they write the other.
    grid.m_Output = {acquireResult("HRTAOOutput"), acquireResult("HRTAOOutput1")};
    if (m_Frame.m_RTX.m_SpecularShadows) {
        grid.m_ResultDiffuse = acquireResult("HRTAOResultDiffuse");
        grid.m_ResultGlossy = acquireResult("HRTAOResultGlossy");
        grid.m_GlossyOutput = {acquireResult("HRTAOGlossyOutput"), acquireResult("HRTAOGlossyOutput1")};
        // From here on the first of each pair is the raw result itself, so whoever reads
        // m_Output[0] or m_GlossyOutput[0] needs no case for missing filtering.
        if (info.m_Filter != 1) {
            // The scene reads the results as they are.
            grid.m_Output[0] = grid.m_ResultDiffuse;
            grid.m_GlossyOutput[0] = grid.m_ResultGlossy;
        }
    }
    // Not writable from shaders, since _DisplayHashMap renders into it as a framebuffer.
    grid.m_Visualization = acquire("HRTAOHashMapVisualization", vTextureFormat::RGBA8, 1, false);
}

void vNEHashGridResources::_FindEnvironmentMap(const KelRurInfiniteEnvironment& environment) {
    vNEHashGridState& grid = m_Targets.m_HashGrid;
    const auto use = [&](const KelRurIBLBaseData& data, const IRurTexturePtr& texture, const KelString& file,
                         bool isCube) {
        // A texture in memory wins over a file name. With neither, the map stays unset while the
        // two flags below are still written.
        if (texture) {
            std::string name = "hdrMapOrig_";
            // The pointer in the name keeps different textures apart.
            vNEPassSystemJSONWriter::AppendPointer(name, texture.Get());
            grid.m_EnvironmentMap = m_Resources._ImportTexture(name, texture);
        } else if (!file.empty()) {
            grid.m_EnvironmentMap = m_Resources._DeclareTextureFile("hdrMapOrig", file, true);
        }
        grid.m_EnvironmentIsCube = isCube;
        grid.m_EnvironmentIsTransformed = !data.m_Orientation.IsIdentity();
    };
    KelRurIBLData data;
    KelRurProceduralIBLData procedural;
    // The plain sky lighting is asked for first and is always taken as a cube. Only if that fails
    // is the procedural kind tried, which is a cube when its source kind is 1. If both fail, the
    // state is left alone.
    if (SUCCEEDED(environment.GetSkyLightingData(data))) {
        use(data, data.m_SpecularTexture, data.m_SpecularFileName, true);
    } else if (SUCCEEDED(environment.GetSkyLightingData(procedural))) {
        use(procedural, procedural.m_SourceTexture, procedural.m_ImageName, procedural.m_SourceKind == 1);
    }
}

void vNEHashGridResources::_DeclareCutpointResources() {
    vNEHashGridState& grid = m_Targets.m_HashGrid;
    vNEPassSystemTextureDesc map;
    map.m_Access = vNEPassSystemTextureDesc::ReadWrite;
    map.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    map.m_Width = static_cast<float>(s_EnvironmentWidth);
    map.m_Height = static_cast<float>(s_EnvironmentHeight);
    // A full mip chain: the bit width of 2048 is 12, for the levels from 2048 down to 1.
    map.m_MipLevels = std::bit_width(s_EnvironmentWidth);
    map.m_Format = vTextureFormat::RGBA32F;
    map.m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    grid.m_ConvertedEnvironmentMap = m_Resources._AcquireRenderTarget("HQAOConvertedHDRMap", map);

    const auto declare = [&](const char* prefix, uint32_t size) {
        return _DeclareBuffer(
            std::string(prefix) + m_FrameBuffers._GetEyeSuffix() + "_" + std::to_string(size), size);
    };
    // 256 by 128 tiles of 8 by 8 texels, 32,768 in all. The visibility mask holds one bit for
    // each, which makes 1024 words or 4096 bytes.
    constexpr uint32_t tileCount =
        DivideUp(s_EnvironmentWidth, s_Tiling) * DivideUp(s_EnvironmentHeight, s_Tiling);
    grid.m_PrefixSum = declare("prefixSum_", s_WordSize * s_EnvironmentSize);
    // Four words for every 32 texels, 1,048,576 bytes; the cutpoint map below has one word for
    // every 32 texels, 262,144 bytes.
    grid.m_PrefixSumPartitions =
        declare("prefixSumPartitions_", DivideUp(4 * s_WordSize * s_EnvironmentSize, s_SubgroupSize));
    grid.m_CutpointMap = declare("cutpointMap_", DivideUp(s_WordSize * s_EnvironmentSize, s_SubgroupSize));
    grid.m_CutpointMetadata = declare("cutpointMetadata_", 2 * s_WordSize);
    grid.m_VisibilityMask =
        declare("visibilityMask_", s_WordSize * DivideUp(tileCount, s_VisibilityMaskSize));
}

void vNEHashGridResources::_SetHRTAOOptions(const RurRTAOInfo& info, vNEMaterialPass& pass) {
    const vNEHashGridState& grid = m_Targets.m_HashGrid;
    const vNEPassSystemFactory::RTXAlgoProperties& rtx = m_Frame.m_RTX;
    // A condition that is false leaves the option untouched rather than clearing it, so a pass
    // that is used again keeps what was set before. Values are narrowed to 16 bits.
    const auto setOption = [&pass](bool condition, const char* name, uint32_t value = 1) {
        if (condition) {
            pass.SetShaderOption(name, static_cast<uint16_t>(value));
        }
    };
    setOption(m_Algo.MSAASamples > 1, "IS_MSAA", m_Algo.MSAASamples);
    setOption(rtx.m_HashGridAO || rtx.m_HashGridAOWithIBL, "SO_HRTAO_ENABLE_AO");
    setOption(rtx.m_SpecularShadows, "SO_HRTAO_ENABLE_SPECULAR_SHADOWS");
    setOption(true, "HASH_SLOT_COUNT", grid.m_SlotCount);
    // The count can be 0 here, when shadows are on but no light has a slot.
    setOption(rtx.m_HashGridShadows, "SO_HRTAO_SHADOWS_COUNT", grid.m_ShadowSlotCount);
    setOption(grid.m_ResultsAsArrays, "SO_HRTAO_AS_ARRAY");
    setOption(grid.m_Color, "SO_HRTAO_COLOR");
    setOption(grid.m_ResultAsFloat16, "SO_HRTAO_RESULT_AS_FLOAT16");
    setOption((info.m_Flags & RurRTAOInfo::eLegacyRayOrigin) != 0, "SO_USE_LEGACY_RAY_ORIGIN_OFFSET");
}

void vNEHashGridResources::_SetCutpointParameters(const RurRTAOInfo& info, vNEMaterialPass& pass) {
    const vNEHashGridState& grid = m_Targets.m_HashGrid;
    pass.SetShaderOption("ENABLE_CUTPOINT_PARAMS", 1);
    // These sizes come from the same constants that _DeclareCutpointResources uses for its
    // buffers; shader and buffers would disagree if only one side changed.
    pass.SetShaderOption("blockSizeX", s_BlockSize);
    pass.SetShaderOption("blockSizeY", 1);
    pass.SetShaderOption("CUTPOINT_SUBGROUP_SIZE", s_SubgroupSize);
    pass.SetShaderOption("CUTPOINT_VISIBILITY_MASK_SIZE", s_VisibilityMaskSize);
    pass.SetShaderOption("CUTPOINT_TILING", s_Tiling);
    pass.SetLiveState("hdrEnvSizeX", s_EnvironmentWidth);
    pass.SetLiveState("hdrEnvSizeY", s_EnvironmentHeight);
    pass.SetLiveState("hdrEnvSizeTotal", s_EnvironmentSize);
    pass.SetLiveState("useMask", (info.m_Flags & RurRTAOInfo::eUseMask) != 0 ? 1 : 0);
    pass.SetTexture("prefixSumOutputBuffer", grid.m_PrefixSum);
    pass.SetTexture("prefixSumPartitionsBuffer", grid.m_PrefixSumPartitions);
    pass.SetTexture("cutPointBuffer", grid.m_CutpointMap);
    pass.SetTexture("metadataBuffer", grid.m_CutpointMetadata);
    pass.SetTexture("visibilityBuffer", grid.m_VisibilityMask);
    pass.SetTexture("hdrEnv", grid.m_ConvertedEnvironmentMap);
}

// The shader's hashTableSize is the index of the last cell, one less than the number of cells. The
// table stays below 2^24 cells, so the cast to a signed value does not overflow.
void vNEHashGridResources::_SetGridParameters(vNEMaterialPass& pass) {
    const vNEHashGridState& grid = m_Targets.m_HashGrid;
    const auto set = [&](const char* parameter, uint32_t value) {
        pass.m_Parameters.SetParamState(parameter, static_cast<int32_t>(value), m_State.GetSizeAttribute());
    };
    set("hashTableSize", grid.m_HashTableSize - 1);
    pass.SetLiveValue("cellSizeInPixels", grid.m_CellSizeInPixels);
    set("resX", grid.m_Width);
    set("resY", grid.m_Height);
}

// Changes the caller's pass, which may be added again: the filters set up one pass, then alter
// only its slot, step and textures between calls.
void vNEHashGridResources::_AddGridPass(const RurRTAOInfo& info, vNEMaterialPass& pass) {
    _SetGridParameters(pass);
    _SetHRTAOOptions(info, pass);
    m_Passes._AddPass(pass);
}
