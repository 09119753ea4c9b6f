/*
 * Builds the dual-paraboloid source picture and filters it into a diffuse cube and a layered
 * specular cube for image-based lighting. The targets have to be declared first, since the passes
 * find them by the names kept in m_Targets.m_Lighting. Generation then goes from the source,
 * through its mip levels and the flushed clears, to the diffuse and specular filters, which read
 * that source. With m_DeferredDraw the maps are cleared by separate passes and the filters carry
 * no clear of their own, so that their results can add up over frames.
 */
#include "techniques/vNEProceduralIBL.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "cameras/vNECameraSet.h"
#include "model/vNEPassSwitches.h"
#include "model/vNEPassSystemUpdater.h"
#include "scenepasses/vNEBackgroundPasses.h"
#include "techniques/vNESkyEffects.h"

namespace {

// The order matters: _GenerateProceduralIBLSource converts the kinds up to eBackground, so a
// larger value skips the conversion while the later steps still run.
enum ESource : uint32_t { eLatitudeLongitude, eCubeMap, eBackground };
enum EParameterSet : uint32_t { eDualParaboloid, eDiffuse, eSpecular };  // of the effect sets

constexpr uint32_t s_SourceSize = 1024;
// The full chain of s_SourceSize: 1024, 512 and so on down to 1 makes 11 levels. Change both
// constants together.
constexpr uint32_t s_SourceMipLevels = 11;
constexpr uint32_t s_StepCount = 512;  // over which the filters spread their samples
constexpr KelRurColorf s_Zero(0, 0, 0, 0);

using vOptions = std::vector<const char*>;

// By layer of the specular map.
const std::array<vOptions, 5> s_ReflectionModels = {
    vOptions{"GGX"},
    vOptions{"Fur"},
    vOptions{"noFur"},
    vOptions{"Fur", "TaviPBR", "SO_TAVIPBR_ver19x"},
    vOptions{"Fur", "TaviPBR", "SO_TAVIPBR_ver21x"},
};

// The up vector must not be parallel to the direction, or the look-at matrix has no defined roll.
struct vCubeFace {
    ONK::vTVec3<double> m_Direction;
    ONK::vTVec3<double> m_Up;
};
// The index is also the face of the cube that gets attached, so the order can't be changed alone.
// Entries 2 and 3 look along z and therefore take their up vector from x, where the others use z.
const std::array<vCubeFace, 6> s_CubeFaces = {{
    {{0, 1, 0}, {0, 0, 1}},
    {{0, -1, 0}, {0, 0, 1}},
    {{0, 0, -1}, {-1, 0, 0}},
    {{0, 0, 1}, {1, 0, 0}},
    {{-1, 0, 0}, {0, 0, 1}},
    {{1, 0, 0}, {0, 0, 1}},
}};

// Square and of fixed size, independent of the window. The layers go into m_Depth: 2 for the two
// paraboloids, 5 for the specular cube with its reflection models.
vNEPassSystemTextureDesc DescribeMap(vNEPassSystemTextureDesc::ETarget target, uint32_t size, uint32_t layers,
                                     uint32_t mipLevels, vNEPassSystemContext context) {
    vNEPassSystemTextureDesc desc;
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Target = target;
    desc.m_Width = desc.m_Height = static_cast<float>(size);
    desc.m_Depth = layers;
    desc.m_MipLevels = mipLevels;
    desc.m_Format = vTextureFormat::RGBA32F;
    desc.m_Context = context;
    return desc;
}

// Copies as many values as the array holds and keeps their order, without transposing.
vNEFrameStacks::vMatrixd ToArray(const vNECameraSet::vMatrix& matrix) {
    vNEFrameStacks::vMatrixd values;
    std::copy_n(matrix.Data(), values.size(), values.begin());
    return values;
}

}  // namespace

void vNEProceduralIBL::_DeclareProceduralIBLTargets(const KelRurProceduralIBLData& data) {
    using vDesc = vNEPassSystemTextureDesc;
    constexpr auto persistent = vNEPassSystemContext::BackBufferPersistent;
    vNELightingTargets& targets = m_Targets.m_Lighting;
    // With deferred drawing the filters still read this source in later frames, so it has to
    // persist. Otherwise it is used up within the frame and may share its memory.
    targets.m_DualParaboloid = m_Resources._AcquireRenderTarget(
        "DualParaboloid",
        DescribeMap(vDesc::Texture2D, s_SourceSize, 2, s_SourceMipLevels,
                    m_Settings.m_DeferredDraw ? persistent : vNEPassSystemContext::SharedTemporary));
    targets.m_Diffuse = m_Resources._AcquireRenderTarget(
        "ProceduralDiffuseIBL", DescribeMap(vDesc::TextureCube, data.m_DiffuseMapSize, 1, 1, persistent));
    targets.m_Specular = m_Resources._AcquireRenderTarget(
        "ProceduralSpecularIBL", DescribeMap(vDesc::TextureCube, data.m_SpecularMapSize,
                                             static_cast<uint32_t>(s_ReflectionModels.size()),
                                             data.ComputeSpecularMipLevel(), persistent));
    // These maps are RGBA32F, so the flags for the compressed BC6H format must be off.
    targets.m_DiffuseIsBC6H = targets.m_SpecularIsBC6H = false;
    if (m_Frame.m_Updater) {
        m_Frame.m_Updater->DeclareProceduralIBL();
    }
}

// Does nothing without lighting, without an infinite environment, or when GetSkyLightingData
// reports a negative result; data is used only after that check. The source comes first because
// both filters read it.
void vNEProceduralIBL::_GenerateProceduralIBL(KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    KelRurProceduralIBLData data;
    if (!m_Algo.Lighting || !environment || environment->GetSkyLightingData(data) < 0) {
        return;
    }
    const vNEScope colorMode = m_Stacks._PushColorMode(1);
    {
        // The braces end each filter type before the next one is pushed; the specular one lasts to
        // the end of the method.
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eSkySource);
        _GenerateProceduralIBLSource(data, support);
    }
    {
        const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eSkyDiffuse);
        _PrefilterProceduralDiffuseIBL(data);
    }
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eSkySpecular);
    // Layer 0 must come first: without deferred drawing its passes carry the clear for the whole
    // level, which would wipe out layers already filtered.
    for (uint32_t layer = 0; layer < s_ReflectionModels.size(); ++layer) {
        _PrefilterProceduralSpecularIBL(data, layer);
    }
}

void vNEProceduralIBL::_GenerateProceduralIBLSource(const KelRurProceduralIBLData& data,
                                                    KelSupport& support) {
    // The name stays empty for the other kinds, whose picture comes from the data instead.
    const std::string capture =
        data.m_SourceKind == eBackground ? _CaptureBackground(data, support) : std::string();
    if (data.m_SourceKind <= eBackground) {
        _ConvertToDualParaboloid(data, capture);
    }
    // The conversion draws level 0 only. The same flag turns on SO_CONVOLUTION_FILTERED in the
    // filter passes, so the lower levels are filled just when those passes ask for filtered
    // lookups.
    if (data.m_Filtered) {
        vNEPassGenerateMips pass("Procedural IBL Generate Source Mip Maps");
        pass.m_Texture = m_Targets.m_Lighting.m_DualParaboloid;
        m_Passes._AddPass(pass);
    }
    // The passes that follow clear their maps themselves; one that takes over others' clears can't.
    m_Passes._FlushClears();
    // Then the filters run over several frames and add to what is there.
    if (m_Settings.m_DeferredDraw) {
        _ClearMaps(data);
    }
}

// Draws the background and the sky scattering six times, once for each face, and gives the name of
// the cube. The forced switches and the suffix are set outside the loop, so they hold for all the
// faces.
std::string vNEProceduralIBL::_CaptureBackground(const KelRurProceduralIBLData& data, KelSupport& support) {
    vNEPassSystemTextureDesc desc = DescribeMap(vNEPassSystemTextureDesc::TextureCube, s_SourceSize, 1, 1,
                                                vNEPassSystemContext::SharedTemporary);
    desc.m_SizeReference = m_FrameBuffers._GetColorBufferName(0);
    const std::string capture = m_Resources._AcquireRenderTarget("IBLInputMap", desc);

    // The scene copies the picture that it begins with under the same name, but in its own colours.
    const vNEScope suffix = m_Resources._PushSuffix("_IBL");
    const vNESavedValue forceZ(m_Algo.ForceZ, true);
    // Also when the frame itself shows none, because the host's ray tracer draws it.
    const vNESavedValue background(m_Algo.Background, true);
    const auto [x, y, z] = data.m_CapturePosition;
    const vNECameraSet::vVector position(x, y, z);
    vNECameraSet::vMatrix view;
    vNECameraSet::vMatrix projection;
    // The window from -1 to 1 at distance 1 opens 45 degrees to each side, so 90 degrees in all.
    // Six such views meet at their edges and cover every direction; another angle would leave gaps
    // or overlaps.
    vNECameraSet::ComputePerspectiveProjection(projection, -1, 1, -1, 1, 1, 10);
    for (uint32_t face = 0; face < s_CubeFaces.size(); ++face) {
        // The target is the position plus a unit vector, so the direction stays the same wherever
        // the capture point lies.
        vNECameraSet::ComputeLookAtMatrix(view, position, position + s_CubeFaces[face].m_Direction,
                                          s_CubeFaces[face].m_Up);
        // The camera, the buffer and the option end with each turn of the loop, so the next face
        // starts from the outer state.
        const vNEScope camera = m_Stacks._PushManualCamera(ToArray(view), ToArray(projection));
        const vNEScope fbo = m_FrameBuffers._PushFBO(capture, {}, 1, face);
        const vNEScope option = m_Passes._PushGlobalShaderOption("GENERATE_IBL", 1);
        // The background goes first, as the scattering is drawn into the same face after it.
        vNEBackgroundPasses(m_Frame)._GenerateBackground(support);
        vNESkyEffects(m_Frame)._GenerateSkyScattering(support);
    }
    return capture;
}

// A latitude-longitude picture needs its own material; a cube map and the captured background
// share the other one. Only the background is bound by name here, the rest get their source
// through the parameter set.
void vNEProceduralIBL::_ConvertToDualParaboloid(const KelRurProceduralIBLData& data,
                                                const std::string& capture) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = data.m_SourceKind == eLatitudeLongitude
                              ? "PostEffect_ConvertLatLongToDualParaboloid"
                              : "PostEffect_ConvertCubeMapToDualParaboloid";
    pass.m_InstanceTechnique = "Default";
    if (data.m_SourceKind == eBackground) {
        pass.SetTexture("s_EnvMap", capture);
    } else {
        vNEPassSystemEffectSets::FillIBLProceduralParameters(pass.m_Parameters, pass.m_DataSourceName,
                                                             eDualParaboloid, data, 0, 0, s_StepCount);
    }
    // The layered buffer lets this one fullscreen pass reach both paraboloids.
    const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(m_Targets.m_Lighting.m_DualParaboloid, {}, 1);
    m_Passes._AddPass(pass);
}

// Adds one pass for the diffuse map and one for each specular level, so 6 levels make 7 passes. It
// stands in for the clears that the filter passes leave out under deferred drawing.
void vNEProceduralIBL::_ClearMaps(const KelRurProceduralIBLData& data) {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawColor";
    pass.m_InstanceTechnique = "PostProcess";
    pass.m_Parameters.SetParamColorRGBA("u_Color", s_Zero, KelRurParameters::s_Constant);
    pass.SetClear(vNEPassClear::Color, s_Zero, 0, 0);
    // The same pass is added again and again; only the buffer around it changes, and it is popped
    // before the next call.
    const auto clear = [&](const std::string& map, uint32_t mip) {
        const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(map, {}, 1, mip);
        m_Passes._AddPass(pass);
    };
    clear(m_Targets.m_Lighting.m_Diffuse, 0);
    for (uint32_t mip = 0; mip < data.ComputeSpecularMipLevel(); ++mip) {
        clear(m_Targets.m_Lighting.m_Specular, mip);
    }
}

// Holds what both filters have in common. The caller adds the map, the parameters and, where
// needed, the viewport and the clear.
vNEPassRenderFullscreen vNEProceduralIBL::_MakeFilterPass(const KelRurProceduralIBLData& data,
                                                          const char* material, const char* technique) const {
    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = technique;
    pass.SetShaderOption("SO_CONVOLUTION_MULTI_PASS_PROGRESSIVE", 1);
    pass.SetShaderOption("SO_CONVOLUTION_DUAL_PARABOLOID_INPUT", 1);
    if (data.m_Filtered) {
        pass.SetShaderOption("SO_CONVOLUTION_FILTERED", 1);
    }
    pass.SetTexture("s_EnvMapArray", m_Targets.m_Lighting.m_DualParaboloid);
    return pass;
}

void vNEProceduralIBL::_PrefilterProceduralDiffuseIBL(const KelRurProceduralIBLData& data) {
    const std::string& map = m_Targets.m_Lighting.m_Diffuse;
    // The map is bound as a texture and is also the render target, so earlier writes must be
    // finished before this pass reads it.
    m_Passes._AddTextureBarrier("IBL Diffuse Barrier");
    vNEPassRenderFullscreen pass = _MakeFilterPass(data, "PrefilterEnvMapDiffuseLayered", "DiffuseLayered");
    pass.SetTexture("s_CurrentEnvMapCube", map);
    vNEPassSystemEffectSets::FillIBLProceduralParameters(pass.m_Parameters, pass.m_DataSourceName, eDiffuse,
                                                         data, 0, 0, s_StepCount);
    // A clear here would throw away what earlier frames have added under deferred drawing;
    // _ClearMaps has done it then.
    if (!m_Settings.m_DeferredDraw) {
        pass.SetClear(vNEPassClear::Color, s_Zero, 0, 0);
    }
    const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(map, {}, 1);
    m_Passes._AddPass(pass);
}

// Filters one layer through all its levels, halving the size each time: a map of 256 gets
// viewports of 256, 128, 64 and so on, never below 1.
void vNEProceduralIBL::_PrefilterProceduralSpecularIBL(const KelRurProceduralIBLData& data, uint32_t layer) {
    const std::string& map = m_Targets.m_Lighting.m_Specular;
    uint32_t size = data.m_SpecularMapSize;
    for (uint32_t mip = 0; mip < data.ComputeSpecularMipLevel(); ++mip) {
        // Needed for each level, since the whole map is read while one of its levels is drawn.
        m_Passes._AddTextureBarrier("IBL Specular Barrier");
        vNEPassRenderFullscreen pass =
            _MakeFilterPass(data, "PrefilterEnvMapSpecularLayered", "SpecularLayered");
        pass.SetShaderOption("SO_CUBE_MAP_LAYER", static_cast<uint16_t>(layer));
        // Layer 3, for example, turns on Fur, TaviPBR and SO_TAVIPBR_ver19x. The shader is told
        // the layer number separately, so the order of the table is part of the map's layout.
        for (const char* const option : s_ReflectionModels[layer]) {
            pass.SetShaderOption(option, 1);
        }
        pass.SetTexture("s_CurrentEnvMapCubeArray", map);
        vNEPassSystemEffectSets::FillIBLProceduralParameters(pass.m_Parameters, pass.m_DataSourceName,
                                                             eSpecular, data, mip, 0, s_StepCount);
        pass.SetViewport({0, 0, static_cast<float>(size), static_cast<float>(size)});
        if (layer == 0 && !m_Settings.m_DeferredDraw) {
            pass.SetClear(vNEPassClear::Color, s_Zero, 0, 0);
        }
        // Only after the viewport has taken the size of this level.
        size = std::max(size / 2, 1u);
        const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(map, {}, 1, mip);
        m_Passes._AddPass(pass);
    }
}
