/*
 * Fills the shadow maps, filters them and hands them to the passes that use shadows.
 * _GenerateShadowMaps declares the targets and then clears, renders and filters them as its flags
 * ask. Rendering goes through ForEachShadowLayer, whose numbers pick the camera and the slice of
 * each layer. The technique decides the rest: exponential maps have a colour map beside the depth,
 * may be drawn multisampled and resolved, and are blurred by compute passes. Passes that read the
 * maps are set up through _BindShadowMaps or _BindShadowMapParameters, which rely on the target
 * names declared here.
 */
#include "techniques/vNEShadowMaps.h"

#include <cmath>

#include "model/vNEPassSwitches.h"
#include "techniques/vNEGroundShadows.h"
#include "techniques/vNEShadowLayers.h"
#include "techniques/vNEShadowMapResources.h"

namespace {

using EBinding = vNEEffectPass::EBinding;
using EFilter = vNEFilter::EType;
using enum vNEShadowTechnique::EType;

constexpr uint32_t s_ColoredTransparency = 6;  // of m_Algo.TransparencyMode
constexpr KelRurColorf s_Zero(0, 0, 0, 0);
// A texel of the transparent maps that no transparent object covers keeps this value.
constexpr KelRurColorf s_Unshadowed(1, 1, 1, 0);

const char* GetCullingText(uint32_t mode) {
    static constexpr std::array s_Texts = {"None", "Back", "Front"};
    // A mode past the end of the table gives an empty text: 1 gives Back, 3 gives nothing.
    return mode < s_Texts.size() ? s_Texts[mode] : "";
}

}  // namespace

void vNEShadowMaps::_GenerateShadowMaps(KelSupport& support, bool clearTargets, bool renderMaps,
                                        bool filterMaps) {
    const vNEShadows* const shadows = m_Frame.m_Shadows;
    // Ground shadows need the maps even when ShadowMaps is off. The null check also covers the
    // helpers below, which use m_Frame.m_Shadows unchecked.
    if ((!m_Algo.ShadowMaps && m_Algo.GroundShadowMode == 0) || !shadows ||
        (shadows->m_NonPointLayerCount == 0 && shadows->m_PointLightCount == 0)) {
        return;
    }
    // Runs whatever the three flags say, so a call that only filters declares the targets as well.
    vNEShadowMapResources(m_Frame)._DeclareShadowMaps();
    vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eSceneShadows);
    if (clearTargets) {
        _ClearMaps();
    }
    if (renderMaps) {
        // Whether layers get resolved depends on the filtering, because the filters read the
        // resolved maps.
        _RenderMaps(filterMaps);
    }
    if (filterMaps) {
        _FilterMaps();
        // Ended by hand, or the passes of the ground shadows would still be added as
        // eSceneShadows.
        filter.End();
        vNEGroundShadows(m_Frame)._GenerateGroundShadows(support);
    }
}

// --- Clearing ---

void vNEShadowMaps::_ClearMaps() {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    // Only exponential maps have colour targets to clear, and these start at 0. For other
    // techniques the colour names are empty, and just the depth of 1 matters.
    const KelRurColorf value = IsExponential(*m_Frame.m_Shadows) ? s_Zero : KelRurColorf(1, 1, 1, 1);
    _ClearLayers(targets.m_Blurred, targets.m_Map, value, m_Frame.m_Shadows->m_NonPointLayerCount >= 2);
    // Multisampled layers are drawn into shared targets that _RenderLayer clears for itself, and
    // the resolve then writes the faces.
    if (!IsMultisampled(*m_Frame.m_Shadows)) {
        _ClearLayers(targets.m_PointBlurredCube, targets.m_PointDepth, value, true);
    }
}

void vNEShadowMaps::_ClearLayers(const std::string& color, const std::string& depth,
                                 const KelRurColorf& value, bool layered) {
    // Both names are empty when no light needs the targets, for instance the cubes in a scene
    // without point lights.
    if (color.empty() && depth.empty()) {
        return;
    }
    // With a layered frame buffer a single clear reaches all slices, not just the first.
    const vNEScope fbo =
        layered ? m_FrameBuffers._PushLayeredFBO(color, depth, 1) : m_FrameBuffers._PushFBO(color, depth, 1);
    m_Passes._ClearAll(value, 1.0f, 0);
}

// --- Rendering ---

void vNEShadowMaps::_RenderMaps(bool resolve) {
    // Holds for the passes added below, so objects that cast no shadow are left out.
    const vNEScope casters = m_Stacks._PushRequiredSceneGraphFilter(EFilter::ShadowsCaster);
    // One pass object serves all layers. It starts with what they share, and _RenderLayer has to
    // set again whatever differs between them.
    vNEPassRenderShadowMap pass = _MakeShadowPass();
    ForEachShadowLayer(*m_Frame.m_Shadows, [&](const vNEShadowLayer& layer) {
        _RenderLayer(pass, layer);
        // Must follow its layer at once: all layers share one multisampled target, and the next
        // _RenderLayer clears it.
        if (resolve && IsMultisampled(*m_Frame.m_Shadows)) {
            _ResolveLayer(layer);
        }
    });
}

vNEPassRenderShadowMap vNEShadowMaps::_MakeShadowPass() const {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    vNEPassRenderShadowMap pass;
    pass.m_Resolution = static_cast<int32_t>(m_Algo.ShadowMapSize);
    pass.m_LayerCount = shadows.m_TotalLayerCount;
    pass.SetShaderOption("GENERATE_SHADOWMAP", 1);
    if (shadows.m_Settings.m_ZOnly) {
        pass.SetShaderOption("ZOnly", 1);
    }
    if (shadows.m_Settings.m_LinearZ) {
        pass.SetShaderOption("ZLinear", 1);
    }
    // An unknown technique sets no option here, and _AddElements adds no pass for it either.
    switch (shadows.m_Settings.m_Technique) {
        case ePCF:
            pass.SetShaderOption("PCF", 1);
            break;
        case eESM:
            pass.SetShaderOption("ESM", 1);
            pass.SetShaderOption("ESM_GENERATE_SHADOWMAP", 1);
            break;
        case ePCSS:
            pass.SetShaderOption("PCSS", 1);
            break;
        default:
            break;
    }
    return pass;
}

void vNEShadowMaps::_RenderLayer(vNEPassRenderShadowMap& pass, const vNEShadowLayer& layer) {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const auto pushMultisampled = [&] {
        return m_FrameBuffers._PushFBO(targets.m_MultisampledColor, targets.m_MultisampledMap, 1);
    };
    // Removes what the layer before has left in the shared target. The block ends the scope, so
    // the target is popped here and pushed again for the drawing.
    if (IsMultisampled(*m_Frame.m_Shadows)) {
        const vNEScope fbo = pushMultisampled();
        m_Passes._ClearAll(s_Zero, 1.0f, 0);
    }
    // Shadow cameras are numbered across all layers, so this takes m_Index for point lights too,
    // although their slice comes from m_PointFace.
    const vNEScope camera = m_Stacks._PushCamera(vNEFrameStacks::ECamera::Shadow, -1, -1, -1, layer.m_Index);
    pass.m_ShadowIndex = layer.m_LightIndex;
    // The pass is reused, so the count of a cascaded light before this one has to be undone.
    pass.m_CascadeCount = 0;
    // The split of a light without cascades stays that of the light before it; nothing reads it.
    if (layer.m_Light.m_CascadeCount >= 2) {
        pass.m_CascadeCount = layer.m_Light.m_CascadeCount;
        pass.m_CascadeSplitIndex = layer.m_Cascade;
    }
    // Has to stay open until _AddElements is done, since its passes draw into the current frame
    // buffer.
    const vNEScope fbo = IsMultisampled(*m_Frame.m_Shadows)
                             ? pushMultisampled()
                             : _PushLayer(layer, targets.m_Blurred, targets.m_PointBlurredCube);
    _AddElements(pass, layer);
}

// With the depth map of the light's kind.
vNEScope vNEShadowMaps::_PushLayer(const vNEShadowLayer& layer, const std::string& color,
                                   const std::string& pointColor) {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    // The two kinds of light count slices differently. If a light with 3 cascades comes before a
    // point light, the point light's layers have the indices 3 to 8 but the faces 0 to 5.
    return layer.IsOfPointLight()
               ? m_FrameBuffers._PushFBO(pointColor, targets.m_PointDepth, 1, layer.m_PointFace,
                                         layer.m_PointFace)
               : m_FrameBuffers._PushFBO(color, targets.m_Map, 1, layer.m_Index, layer.m_Index);
}

void vNEShadowMaps::_AddElements(vNEPassRenderShadowMap& pass, const vNEShadowLayer& layer) {
    const RurShadowSettings& settings = m_Frame.m_Shadows->m_Settings;
    const auto add = [&](const std::vector<EFilter>& filters, const vRasterization& rasterization) {
        // The pass still has the filters of the call before; without this they would pile up, and
        // objects would be drawn again with the wrong bias.
        pass.ClearFilters();
        for (const EFilter filter : filters) {
            pass.AddFilter(filter);
        }
        // Cascades past the end of the table use its last entry: with 4 entries, cascade 5 reads
        // entry 3. m_SlopeFactor is read with the same index, so it must have as many entries as
        // m_DepthBias.
        const size_t last = std::size(rasterization.m_DepthBias) - 1;
        const size_t cascade = std::min<size_t>(layer.m_Cascade, last);
        pass.m_BackFaceCulling = GetCullingText(rasterization.m_CullingMode);
        pass.m_DepthBias = rasterization.m_DepthBias[cascade];
        pass.m_DepthSlopeFactor = rasterization.m_SlopeFactor[cascade];
        m_Passes._AddPass(pass);
    };
    const auto addAlphaTested = [&](const vRasterization& rasterization) {
        pass.SetShaderOption("AlphaTest", 1);
        add({EFilter::AlphaTest}, rasterization);
        // The same pass goes on to the next layer, whose opaque objects must not be drawn with the
        // alpha test.
        pass.RemoveShaderOption("AlphaTest");
    };
    switch (settings.m_Technique) {
        case eESM: {
            // One rasterization serves all solid objects here, so they fit into one pass with
            // several filters.
            std::vector<EFilter> filters = {EFilter::Opaque, EFilter::Skin};
            if (m_Algo.SparseTextures) {
                filters.push_back(EFilter::SparseTexture);
            }
            add(filters, settings.m_ESMRasterization);
            addAlphaTested(settings.m_ESMRasterization);
            break;
        }
        case ePCF:
        case ePCSS: {
            // These techniques have two sets of bias and culling. Opaque and sparse objects take
            // the first, skin and alpha-tested ones the second, and as a pass holds one set, each
            // filter gets its own pass.
            const auto& [solid, thin] =
                settings.m_Technique == ePCF ? settings.m_PCFRasterization : settings.m_PCSSRasterization;
            add({EFilter::Opaque}, solid);
            add({EFilter::Skin}, thin);
            if (m_Algo.SparseTextures) {
                add({EFilter::SparseTexture}, solid);
            }
            addAlphaTested(thin);
            break;
        }
        default:
            break;
    }
}

void vNEShadowMaps::_ResolveLayer(const vNEShadowLayer& layer) {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const bool isPoint = layer.IsOfPointLight();
    const auto add = [&](const char* name, const std::string& source, const std::string& target) {
        vNEPassResolve pass(name);
        pass.m_Source = source;
        pass.m_Destination = target;
        // Point lights are resolved into the array maps, where a face is a slice, and not into the
        // cube views made from them.
        pass.m_DestinationSlice = isPoint ? layer.m_PointFace : layer.m_Index;
        m_Passes._AddPass(pass);
    };
    add("Resolve ESM Color", targets.m_MultisampledColor,
        isPoint ? targets.m_PointBlurred : targets.m_Blurred);
    // The depth is needed besides the colour: _FindMaxDepth reads it, and _GetReadMaps hands it to
    // the shaders.
    add("Resolve ESM Depth", targets.m_MultisampledMap, isPoint ? targets.m_PointMap : targets.m_Map);
}

// --- Filtering ---

void vNEShadowMaps::_FilterMaps() {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const RurShadowSettings& settings = m_Frame.m_Shadows->m_Settings;
    if (IsExponential(*m_Frame.m_Shadows)) {
        // The blur comes first because the smaller mip levels are made from its result.
        _BlurLayers(targets.m_Blurred, targets.m_Color, false);
        if (settings.m_ESMMipmaps) {
            vNEPassGenerateMips pass("Generate ESM mipmap");
            pass.m_Texture = targets.m_Blurred;
            m_Passes._AddPass(pass);
        }
        if (settings.m_ESMMaxDepth) {
            _FindMaxDepth();
        }
    }
    if (m_Algo.TransparentShadows) {
        // Transparent objects are drawn here and not in _RenderMaps, so a call without filterMaps
        // leaves their maps unfilled.
        _RenderTransparentMaps();
        if (IsExponential(*m_Frame.m_Shadows)) {
            _BlurLayers(targets.m_Transparent, targets.m_TransparentBlur, true);
        }
    }
}

void vNEShadowMaps::_BlurLayers(const std::string& map, const std::string& temporary, bool transparent) {
    const uint32_t layerCount = m_Frame.m_Shadows->m_NonPointLayerCount;
    for (uint32_t layer = 0; layer < layerCount; ++layer) {
        const auto blur = [&](const char* direction, const std::string& source, const std::string& target) {
            vNEFilteredPass::vShaderOptions options = {{direction, uint16_t{1}}};
            // Names the slice to blur. A map with a single layer goes without the option.
            if (layerCount > 1) {
                options["TEXTURE_ARRAY_ID"] = static_cast<uint16_t>(layer);
            }
            if (transparent) {
                options["TSM_BLUR"] = 1;
            }
            _AddFilterPass("GaussianBlurDirectional_ESM", source, target, options);
            if (!transparent) {
                m_Passes._AddImageBarrier("Image Barrier");
            }
        };
        // The rows go from the map to the temporary target and the columns back again, so the
        // result ends up in the map and the temporary one is free for the next layer.
        blur("BLUR_HORI", map, temporary);
        blur("BLUR_VERTI", temporary, map);
    }
}

void vNEShadowMaps::_FindMaxDepth() {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const auto kernelSize = static_cast<uint16_t>(m_Frame.m_Shadows->m_Settings.m_ESMKernelSize);
    // The search is split by direction: the first pass writes m_Z, the second reads it and writes
    // m_MaxZ, so they can't change places.
    _AddFilterPass("ShadowMaxZMapFromTexture", targets.m_Map, targets.m_Z,
                   {{"ESM_KERNEL_SIZE", kernelSize}, {"ZMAX_HORI", uint16_t{1}}});
    _AddFilterPass("ShadowMaxZMap", targets.m_Z, targets.m_MaxZ,
                   {{"ESM_KERNEL_SIZE", kernelSize}, {"ZMAX_VERT", uint16_t{1}}});
}

void vNEShadowMaps::_AddFilterPass(const char* material, const std::string& source, const std::string& target,
                                   const vNEFilteredPass::vShaderOptions& options) {
    // One group is counted for every 16 texels along a side, rounded up so that the edge is
    // covered: 1024 gives 64 groups, and 1000 gives 63 instead of 62.5.
    const float groups = std::ceil(static_cast<float>(m_Algo.ShadowMapSize) / 16.0f);
    vNEPassComputeShader pass;
    pass.m_MaterialName = material;
    pass.m_GroupSize = {groups, groups, 1};
    for (const auto& [name, value] : options) {
        pass.SetShaderOption(name, value);
    }
    pass.AddInput(source);
    // A compute shader has no frame buffer to write to, so its target is bound as well, after the
    // source.
    pass.AddInput(target);
    m_Passes._AddPass(pass);
}

void vNEShadowMaps::_RenderTransparentMaps() {
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const vNEScope casters = m_Stacks._PushRequiredSceneGraphFilter(EFilter::ShadowsCaster);
    const vNEScope colorMode = m_Stacks._PushColorMode(1);
    // No depth name is given, so the depth that _RenderMaps has drawn survives. The layers below
    // are drawn with it attached.
    _ClearLayers(targets.m_Transparent, {}, s_Unshadowed, m_Frame.m_Shadows->m_NonPointLayerCount > 1);
    _ClearLayers(targets.m_TransparentPoint, {}, s_Unshadowed, true);

    vNEPassRenderSceneGraph pass;
    pass.SetEffect("NESceneEffectEx", "Transparent", "Default");
    pass.AddFilter(EFilter::Transparent);
    pass.SetShaderOption("GENERATE_SHADOWMAP", 1);
    pass.SetShaderOption("GENERATE_TRANSPARENTSHADOW", 1);
    if (m_Algo.TransparencyMode == s_ColoredTransparency) {
        pass.SetShaderOption("TRANSPARENTSHADOW_OITCOLOR", 1);
    }
    // The pass is the same for each layer; only the camera and the frame buffer change around it.
    // Both use the numbers that _RenderLayer uses, so transparent and solid shadows line up.
    ForEachShadowLayer(*m_Frame.m_Shadows, [&](const vNEShadowLayer& layer) {
        const vNEScope camera =
            m_Stacks._PushCamera(vNEFrameStacks::ECamera::Shadow, -1, -1, -1, layer.m_Index);
        const vNEScope fbo = _PushLayer(layer, targets.m_Transparent, targets.m_TransparentPoint);
        m_Passes._AddPass(pass);
    });
}

// --- Use ---

void vNEShadowMaps::_SetShadowOptions(vNEFilteredPass& pass) {
    // Without shadow data the pass stays as it is, so callers needn't check.
    if (!m_Frame.m_Shadows) {
        return;
    }
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const RurShadowSettings& settings = shadows.m_Settings;
    const auto set = [&pass](const std::string& name, uint32_t value = 1) {
        pass.SetShaderOption(name, static_cast<uint16_t>(value));
    };
    const auto setIf = [&set](bool condition, const char* name) {
        if (condition) {
            set(name);
        }
    };
    if (shadows.m_TotalLayerCount > 1) {
        set("MultiShadow", shadows.m_TotalLayerCount);
    }
    if (shadows.m_NonPointLayerCount >= 2) {
        set("MultiNonPointShadows", shadows.m_NonPointLayerCount);
    }
    // The single and the multiple form exclude each other. A light with 3 cascades and one point
    // light set MultiNonPointShadows to 3 and PointLightShadows to 1, but not NonPointShadow.
    setIf(shadows.m_NonPointLayerCount == 1, "NonPointShadow");
    setIf(shadows.m_PointLightCount == 1, "PointLightShadows");
    setIf(shadows.m_PointLightCount >= 2, "MultiPointLightShadows");
    // A single cascade is treated as a plain shadow, even with cascades switched on.
    if (m_Algo.CascadedShadows && settings.m_CascadeCount >= 2) {
        set("CascadedShadow");
        set("NB_CASCADES", settings.m_CascadeCount);
        set("CascadedShadowLightID", static_cast<uint32_t>(shadows.m_CascadedLightIndex));
        set("LastCascadeFadingFactor", settings.m_LastCascadeFading);
        setIf(settings.m_CascadeDebug, "DebugCascadedShadow");
    }
    switch (settings.m_Technique) {
        case ePCF:
            setIf(settings.m_PCFGPUBias, "SHADOWS_USE_GPU_BIAS");
            set("PCF");
            set("NBShadowPCFSample", settings.m_PCFSampleCount);
            break;
        case eESM:
            set("ESM");
            setIf(settings.m_ESMMaxDepth, "ESM_THRESHOLD");
            setIf(settings.m_ESMPrecomputedMap, "ESM_PRECOMPUTEDMAP");
            set("NBShadowPCFSample", 4);
            set("SHADOWS_USE_FIXED_BIAS");
            break;
        // The numbers of the Poisson sets become part of the option's name and not its value: set
        // 16 for the blockers gives PCSS_Blocker_Poisson16 with the value 1.
        case ePCSS:
            setIf(settings.m_PCSSGPUBias, "SHADOWS_USE_GPU_BIAS");
            set("PCSS");
            setIf(settings.m_PCSSOccluderDebug, "PCSS_DEBUG_OCCLUDER");
            set("PCSS_Blocker_Poisson" + std::to_string(settings.m_PCSSBlockerPoissonSet));
            set("PCSS_Filter_Poisson" + std::to_string(settings.m_PCSSFilterPoissonSet));
            break;
        default:
            break;
    }
    set("ShadowMap");
    setIf(m_Algo.TransparentShadows, "TransparentShadow");
    set("ShadowMapResolution", m_Algo.ShadowMapSize);
    // Patterns other than 1 and 2 set neither option.
    setIf(settings.m_SamplingPattern == 1, "PoissonSampling");
    setIf(settings.m_SamplingPattern == 2, "OptimizedSampling");
}

// Pairs the name of each shader parameter with a pointer to the target's name in
// m_Targets.m_Shadows. The names aren't copied, so use the list before the targets are declared
// anew.
std::vector<std::pair<const char*, const std::string*>> vNEShadowMaps::_GetReadMaps() const {
    const vNEShadows& shadows = *m_Frame.m_Shadows;
    const vNEShadowTargets& targets = m_Targets.m_Shadows;
    const uint32_t technique = shadows.m_Settings.m_Technique;
    // An unknown technique leaves out the solid maps, while the transparent ones below don't
    // depend on it.
    const bool isKnown = technique == ePCF || technique == eESM || technique == ePCSS;
    std::vector<std::pair<const char*, const std::string*>> maps;
    if (isKnown && shadows.m_NonPointLayerCount > 0) {
        if (technique == eESM && shadows.m_Settings.m_ESMMaxDepth) {
            maps.emplace_back("shadowMapMaxZTex", &targets.m_MaxZ);
        }
        maps.emplace_back("shadowMapTex", &targets.m_Map);
        if (technique == eESM) {
            maps.emplace_back("shadowMapESMTex", &targets.m_Blurred);
        }
        // The same depth map as shadowMapTex, under a second parameter name.
        maps.emplace_back("shadowMapTex2", &targets.m_Map);
    }
    if (isKnown && shadows.m_PointLightCount > 0) {
        maps.emplace_back("ShadowCubeMapTex", &targets.m_PointDepth);
        if (technique == eESM) {
            maps.emplace_back("ShadowCubeMapESMTex", &targets.m_PointBlurredCube);
        }
    }
    if (m_Algo.TransparentShadows) {
        maps.emplace_back("transparentShadowMapTex", &targets.m_Transparent);
        maps.emplace_back("transparentShadowCubeMapTex", &targets.m_TransparentPoint);
    }
    // Drops maps that were not declared, such as the transparent cube map when there are no point
    // lights, so that callers never bind an empty name.
    std::erase_if(maps, [](const auto& map) { return map.second->empty(); });
    return maps;
}

void vNEShadowMaps::_BindShadowMaps(vNEEffectPass& pass) {
    if (!m_Frame.m_Shadows) {
        return;
    }
    _SetShadowOptions(pass);
    // Empty when there is just one layer and no point light, as _DeclareShadowMaps then makes no
    // buffer.
    if (!m_Targets.m_Shadows.m_Buffer.empty()) {
        m_Resources._Bind(pass, m_Targets.m_Shadows.m_Buffer, EBinding::UnorderedBuffer, "ShadowBuffer");
    }
    for (const auto& [parameter, map] : _GetReadMaps()) {
        m_Resources._Bind(pass, *map, EBinding::RenderTarget, parameter);
    }
}

void vNEShadowMaps::_BindShadowMapParameters(vNEMaterialPass& pass) {
    if (!m_Frame.m_Shadows) {
        return;
    }
    // The same options and maps as in _BindShadowMaps, but set as textures of the material and
    // without the buffer. A new map belongs in _GetReadMaps, which serves both.
    _SetShadowOptions(pass);
    for (const auto& [parameter, map] : _GetReadMaps()) {
        pass.SetTexture(parameter, *map);
    }
}

void vNEShadowMaps::_SetCloudShadowOptions(vNEEffectPass& pass) {
    // Doesn't look at m_Frame.m_Shadows, so cloud shadows also work in a frame without shadow
    // maps.
    if (m_Algo.CloudShadows) {
        pass.SetShaderOption("CloudShadows", 1);
        m_Resources._Bind(pass, m_Targets.m_Lighting.m_CloudShadowMap, EBinding::Texture, "CloudCoverCM");
    }
}
