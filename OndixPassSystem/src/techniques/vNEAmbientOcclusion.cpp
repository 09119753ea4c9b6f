/*
 * Computes ambient occlusion as a chain of fullscreen passes in which each step reads the map that
 * the step before it left in a member. Mode, sizes and the carrying of depth differences are
 * settled first, then depth and normals are prepared, occlusion is drawn, smoothed in two passes
 * and put over the picture. Interleaved modes split depth into small layers, compute occlusion for
 * each layer and join the results again. m_Depth, m_Normals and m_Occlusion hold the names of the
 * current maps, so the order of the steps matters. When direct drawing is possible, the last of
 * these passes goes straight into the current target and the separate drawing step is left out.
 */
#include "techniques/vNEAmbientOcclusion.h"

#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <cmath>

#include "generation/vNETargetCopies.h"
#include "model/vNEPassSystemUpdater.h"
#include "techniques/vNEAONoise.h"
#include "techniques/vNEPassOptions.h"
#include "techniques/vNEViewMaps.h"

namespace {

constexpr const char* s_MapName = "SSAOMap";
// As many targets as a pass can draw into at once.
constexpr uint32_t s_MaxTargets = 8;
// Up to this size the shaders know the noise by heart.
constexpr uint32_t s_LastBuiltInNoise = 5;

vNEPassRenderFullscreen MakePass(const char* material, const char* technique, const char* name = "") {
    vNEPassRenderFullscreen pass(name);
    pass.m_MaterialName = material;
    pass.m_InstanceTechnique = technique;
    return pass;
}

}  // namespace

void vNEAmbientOcclusion::_GenerateSSAO(KelSupport& support, bool dynamic) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    // Nothing is pushed or drawn when the algorithm is off, there is no environment or it reports
    // a failure. On success m_Data is filled here, and the later steps rely on it.
    if (!m_Algo.SSAO || !environment || environment->GetAmbOcclusionData(m_Data) < 0) {
        return;
    }
    // The scope lives until the method ends, so steps that add a pass without naming a target draw
    // under it.
    const vNEScope output = m_FrameBuffers._PushFBOFromCurrent(vNEFrameBuffers::eColor);
    // Quality may change the data, so it is applied before the choices below read it.
    RurCustomizeAO::ApplyQualityOnData(m_Data, m_Frame.m_Quality);
    m_Technique = dynamic ? vNEPassSystemEffectSets::eDynamic : vNEPassSystemEffectSets::eStatic;
    const bool isMultisampled = m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount > 1;
    // The order of these three is fixed: sizes need the scale and the final mode, and the choice
    // about depth differences needs both as well.
    _ChooseMode(isMultisampled);
    _ChooseSizes();
    _ChooseDepthDifferences();

    const vNEViewMaps maps(m_Frame);
    m_Depth = {maps.GetDepth(), isMultisampled};
    m_Normals = {maps.GetNormals(), isMultisampled};
    if (m_Data.m_LinearDepth) {
        _DrawLinearDepth();
    }
    // Kept before de-interleaving replaces m_Depth with a layered map. Smoothing works on the
    // joined picture and needs depth in one piece, linear if that was drawn.
    m_SmoothingDepth = m_Depth;
    if (_IsInterleaved()) {
        _DeInterleaveDepth();
    }
    // A single-sample copy of the normals is made only if smoothing will look for edges in them.
    // With occlusion per sample the multisampled normals are still wanted.
    if (isMultisampled && !m_PerSample && _IsSmoothed() && m_Data.m_EdgeDetectionNormalRatio > 0) {
        _ResolveNormals();
    }
    if (_IsInterleaved()) {
        _DrawInterleavedOcclusion();
        _Interleave();
    } else {
        _DrawOcclusion();
    }
    if (_IsSmoothed()) {
        _Smooth();
    }
    // With direct drawing the last occlusion, interleave or smoothing pass has already reached the
    // picture, and another draw would apply occlusion twice.
    if (!m_DrawsDirectly) {
        _DrawResult();
    }
}

void vNEAmbientOcclusion::_ChooseMode(bool isMultisampled) {
    m_PerSample = m_Algo.PerSampleAO && isMultisampled;
    m_Samples = m_PerSample ? m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount : 1;
    // Occlusion per sample keeps the scale, though not the mode.
    m_Scale = m_Data.m_Mode == eScaled && m_Data.m_ResolutionScale > 0 ? m_Data.m_ResolutionScale : 1.0f;
    const KelRurColor& color = m_Data.m_Color;
    const bool isBlack = color.m_Red == 0 && color.m_Green == 0 && color.m_Blue == 0;
    // Needs all three: a picture without multisampling, black occlusion and full scale. Any other
    // color or a smaller map goes through _DrawResult.
    m_DrawsDirectly = !isMultisampled && isBlack && m_Scale == 1.0f;

    // A size of zero becomes one, which the next check turns into the full mode, so later
    // divisions and remainders by this size are defined.
    m_Data.m_InterleaveSize =
        std::clamp(m_Data.m_InterleaveSize, 1u, vNEPassSystemEffectSets::s_MaxInterleaveSize);
    // Occlusion per sample, blocks of a single pixel and unknown modes all fall back to one plain
    // pass. Only the mode is reset: a scale of 0.5 chosen above stays 0.5.
    if (m_PerSample || m_Data.m_InterleaveSize == 1 || m_Data.m_Mode > eDeInterleavedLayers) {
        m_Data.m_Mode = eFull;
    }
    // The updater is optional. It is told the mode after the fallback, not the one that was asked
    // for.
    if (m_Frame.m_Updater) {
        m_Frame.m_Updater->SetSSAOMode(m_Technique, m_Data.m_Mode);
    }
}

void vNEAmbientOcclusion::_ChooseSizes() {
    // Cuts to whole pixels but never below one, so 1919.5 becomes 1919 and 0.25 becomes 1. The
    // passes divide by these sizes to get the size of a pixel.
    const auto toPixels = [](float length) { return std::max(std::trunc(length), 1.0f); };
    const auto [width, height] = m_FrameBuffers._GetCurrentFBOSize();
    m_Size = {toPixels(width), toPixels(height)};
    m_MapSize = {toPixels(width * m_Scale), toPixels(height * m_Scale)};
    if (_IsInterleaved()) {
        const auto size = static_cast<float>(m_Data.m_InterleaveSize);
        // Rounded up so that the layers cover a picture that does not divide evenly: 1921 pixels
        // at an interleave size of 4 need layers 481 wide, since 480 would lose the last column.
        m_MapSize = {std::ceil(m_MapSize.m_Width / size), std::ceil(m_MapSize.m_Height / size)};
    }
}

void vNEAmbientOcclusion::_ChooseDepthDifferences() {
    // _IsSmoothed reads this count, so it has to be set before the next line. Zero turns smoothing
    // off for all later steps.
    m_SmoothingSamples = m_Data.m_Smoothing ? m_Data.m_SmoothingSampleCount : 0;
    m_WritesDepthDifferences = m_Data.m_WriteDeltaZ && _IsSmoothed() && m_Data.m_EdgeDetectionZRatio != 0.0f;
    // The occlusion pass can write the differences itself only if it draws one whole map. In the
    // other cases the first smoothing pass writes them for the second.
    m_OcclusionWritesDepthDifferences =
        m_WritesDepthDifferences && (m_Data.m_Mode == eFull || (m_Data.m_Mode == eScaled && m_Scale == 1.0f));
}

std::string vNEAmbientOcclusion::_AcquireMap(const std::string& name, vTextureFormat::Type format,
                                             const vSize& size, uint32_t layers) {
    // Every map takes m_Samples, so _ChooseMode must have run. The interleaved modes always get
    // one sample here, because occlusion per sample forces the full mode.
    return m_Resources._AcquireRenderTarget(name, {.m_SizeMode = vNEPassSystemTextureDesc::FixedSize,
                                                   .m_Width = size.m_Width,
                                                   .m_Height = size.m_Height,
                                                   .m_Depth = layers,
                                                   .m_SampleCount = m_Samples,
                                                   .m_Format = format});
}

void vNEAmbientOcclusion::_DrawLinearDepth() {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_DrawLinearZ", "PostProcess");
    pass.SetTexture("s_ZMap", m_Depth.m_Name);
    // These describe the source depth, so they are set while m_Depth still names it. The
    // assignment below replaces both the name and the multisampling flag.
    SetPassOptions(pass, {{"Z_MSAA", m_Depth.m_IsMultisampled},
                          {"LOG_DEPTH", m_Algo.LogDepth},
                          {"LogDepth", m_Algo.LogDepth},
                          {"PROJECTION_CONIC", m_Stacks._IsConicProjection()}});
    m_Depth = {_AcquireMap(m_PerSample ? "ZMapLinear" + m_Targets.m_MSAASuffix : "ZMapLinear",
                           vTextureFormat::R32F, m_Size),
               m_PerSample};
    m_Passes._AddPassInto(pass, m_Depth.m_Name);
}

void vNEAmbientOcclusion::_DeInterleaveDepth() {
    const uint32_t size = m_Data.m_InterleaveSize;
    // One layer for each position inside a block of size by size pixels, which makes 16 layers for
    // a size of 4.
    const uint32_t layerCount = size * size;
    const std::string target = _AcquireMap("ZMap_DeInterleaved", vTextureFormat::R32F, m_MapSize, layerCount);
    // Each pass fills as many layers as it may have targets. Size 4 takes two passes of 8, size 3
    // has 9 layers and takes one pass of 8 and one of a single layer.
    for (uint32_t first = 0; first < layerCount; first += s_MaxTargets) {
        vNEPassRenderFullscreen pass = MakePass("PostEffect_DeInterleave", "PostProcess");
        pass.SetTexture("s_SourceTexture", m_Depth.m_Name);
        pass.m_Parameters.SetParamVector2D("u_SrcPixelSize", {1 / m_Size.m_Width, 1 / m_Size.m_Height}, 0);
        // The position in the block of the first layer of this pass. With size 4 the second pass
        // starts at layer 8, which is column 0 of row 2.
        pass.m_Parameters.SetParamVector2D(
            "u_Offset", {static_cast<float>(first % size), static_cast<float>(first / size)}, 0);
        const uint32_t count = std::min(layerCount - first, s_MaxTargets);
        SetPassOptions(pass, {{"SRC_MSAA", m_Depth.m_IsMultisampled}});
        SetPassOption(pass, "INTERLEAVE_SIZE", size);
        SetPassOption(pass, "NUM_MRT", count);
        // Pushed without a color target, then given one layer of the same texture per slot. The
        // scope ends with each turn of the loop, so the next pass starts with no attachments.
        const vNEScope fbo = m_FrameBuffers._PushFBO({}, {}, m_Samples);
        for (uint32_t layer = first; layer < first + count; ++layer) {
            m_FrameBuffers._AttachColorBuffer(target, layer);
        }
        m_Passes._AddPass(pass);
    }
    // From here on occlusion reads the layers, which are never multisampled. The smoothing depth
    // was saved by the caller.
    m_Depth = {target, false};
}

void vNEAmbientOcclusion::_ResolveNormals() {
    vNEPassSystemTextureDesc desc = m_FrameBuffers._DescribeLikeCurrentFBO(vTextureFormat::RGBA8);
    // The description follows the multisampled picture, so samples and depth are set back to one
    // to get a plain map.
    desc.m_SampleCount = 1;
    desc.m_Depth = 1;
    const std::string target = m_Resources._AcquireRenderTarget("NormalMap_SSAO", desc);
    vNETargetCopies(m_Frame)._CopyTarget(m_Normals.m_Name, target);
    // Both occlusion and smoothing read the normals through this member, and the cleared flag
    // turns off their NORMAL_MSAA option.
    m_Normals = {target, false};
}

void vNEAmbientOcclusion::_SetParameters(vNEMaterialPass& pass, EParameters kind) const {
    vNEPassSystemEffectSets::FillSSAOParameters(pass.m_Parameters, pass.m_DataSourceName, kind, m_Data,
                                                m_Technique);
}

// Depth is a parameter because occlusion reads m_Depth and smoothing reads m_SmoothingDepth, and
// the two can differ in multisampling. Logarithmic depth is announced only while depth has not
// been made linear, otherwise the shader would be told of both forms.
void vNEAmbientOcclusion::_SetReadingOptions(vNEMaterialPass& pass, const vMap& depth) const {
    SetPassOptions(pass, {{"DYNAMIC_RADIUS", m_Data.m_RadiusRelative},
                          {"ADAPTATIVE_RADIUS", m_Data.m_AdaptiveRadius},
                          {"NORMAL_MSAA", m_Normals.m_IsMultisampled},
                          {"Z_MSAA", depth.m_IsMultisampled},
                          {"AO_MSAA", m_PerSample},
                          {"LINEAR_DEPTH", m_Data.m_LinearDepth},
                          {"LOG_DEPTH", !m_Data.m_LinearDepth && m_Algo.LogDepth},
                          {"PROJECTION_CONIC", m_Stacks._IsConicProjection()}});
}

vNEPassRenderFullscreen vNEAmbientOcclusion::_MakeOcclusionPass(const char* name) {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_SSAO", "PostProcess", name);
    _SetParameters(pass, eOcclusion);
    _SetReadingOptions(pass, m_Depth);
    SetPassOptions(pass, {{"HBAO_MODE", m_Data.m_HBAO == 1},
                          {"COMPUTEAO_LINEAR", m_Data.m_LinearAO == 1},
                          {"AO_POWER", m_Data.m_Power != 1.0f},
                          {"AO_WRITE_DELTAZ", m_OcclusionWritesDepthDifferences},
                          {"AO_OPTIM_NORMAL_PONDERATION", true},
                          {"AO_OPTIM_MINIMUM_PIXELSIZE", true}});
    SetPassOption(pass, "AO_QUALITY", m_Data.m_Quality);
    SetPassOption(pass, "AO_RANDOM_KERNEL_SIZE", m_Data.m_InterleaveSize);
    pass.SetTexture("s_ZMap", m_Depth.m_Name);
    pass.SetTexture("s_NormalMap", m_Normals.m_Name);
    constexpr uint32_t constant = KelRurParameters::s_Constant;
    const auto [width, height] = m_MapSize;
    pass.m_Parameters.SetParamVector2D("u_AOMapSize", {width, height}, constant);
    // The inverse of the scale: a map at 0.5 passes 2.
    pass.m_Parameters.SetParamValue("u_AOScale", 1 / m_Scale, constant);
    pass.m_Parameters.SetParamVector2D("u_PixelSize", {1 / width, 1 / height}, constant);
    // The full and scaled modes bind the noise texture at any size. Interleaved modes do so only
    // above size 5 and otherwise use the array in the shader.
    if (!_IsInterleaved() || m_Data.m_InterleaveSize > s_LastBuiltInNoise) {
        pass.SetTexture("s_RandomTexture", vNEAONoise(m_Frame)._GenerateAORandomTexture(m_Data, m_Samples));
    } else {
        pass.SetShaderOption("AO_STATIC_ARRAY", 1);
    }
    return pass;
}

void vNEAmbientOcclusion::_DrawOcclusion() {
    vNEPassRenderFullscreen pass = _MakeOcclusionPass("PostEffect_SSAO");
    // With smoothing still to come the result has to go into a map, even if the last step will
    // draw directly.
    if (m_DrawsDirectly && !_IsSmoothed()) {
        pass.m_InstanceTechnique = "PostProcessWithDraw";
        m_Passes._AddPass(pass);
        return;
    }
    // Scale, the second channel and samples each add to the name, because the maps differ in size,
    // format or sample count. A smaller map that carries depth differences is
    // "SSAOMap_LowRes_MergeWithZ".
    std::string name = s_MapName;
    name += m_Scale != 1.0f ? "_LowRes" : "";
    name += m_OcclusionWritesDepthDifferences ? "_MergeWithZ" : "";
    name += m_PerSample ? m_Targets.m_MSAASuffix : "";
    m_Occlusion = _AcquireMap(
        name, m_OcclusionWritesDepthDifferences ? vTextureFormat::RG16F : vTextureFormat::R8, m_MapSize);
    m_Passes._AddPassInto(pass, m_Occlusion);
}

void vNEAmbientOcclusion::_DrawInterleavedOcclusion() {
    const uint32_t layerCount = m_Data.m_InterleaveSize * m_Data.m_InterleaveSize;
    m_Occlusion =
        _AcquireMap(std::string(s_MapName) + "_DeInterleaved", vTextureFormat::R8, m_MapSize, layerCount);
    // This mode draws all layers in one pass into a layered target. The other interleaved mode
    // adds one pass for each layer.
    if (m_Data.m_Mode == eDeInterleavedLayers) {
        vNEPassRenderFullscreen pass = _MakeOcclusionPass("PostEffect_SSAO+ (with Geometry Shader)");
        pass.m_InstanceTechnique = "PostProcess_WithGeometryShader";
        pass.SetShaderOption("AO_INTERLEAVE", 2);
        pass.SetShaderOption("ZMAP_ARRAY", 0);
        // One full rectangle for each layer, so 16 entries at an interleave size of 4.
        pass.m_Coordinates.assign(layerCount, {0, 0, 1, 1});
        const vNEScope fbo = m_FrameBuffers._PushLayeredFBO(m_Occlusion, {}, m_Samples);
        m_Passes._AddPass(pass);
        return;
    }
    vNEPassRenderFullscreen pass = _MakeOcclusionPass("PostEffect_SSAO+");
    pass.SetShaderOption("AO_INTERLEAVE", 1);
    // The same pass is added again and again. Only the layer it reads and the slice it draws into
    // change, and these two must stay the same number or _Interleave would join the wrong pixels.
    for (uint32_t layer = 0; layer < layerCount; ++layer) {
        SetPassOption(pass, "ZMAP_ARRAY_ID", layer);
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Occlusion, {}, m_Samples, layer);
        m_Passes._AddPass(pass);
    }
}

void vNEAmbientOcclusion::_Interleave() {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_Interleave", "PostProcess");
    pass.SetTexture("s_SourceMapArray", m_Occlusion);
    SetPassOption(pass, "INTERLEAVE_SIZE", m_Data.m_InterleaveSize);
    // Without smoothing this is the last pass, so it blends straight into the current target.
    if (m_DrawsDirectly && !_IsSmoothed()) {
        pass.m_InstanceTechnique = "PostProcessColorBlending";
        m_Passes._AddPass(pass);
        return;
    }
    // The layered map is already bound as the source above, so its name can now give way to the
    // joined map, which has the full size of the picture.
    m_Occlusion = _AcquireMap(s_MapName, vTextureFormat::R8, m_Size);
    m_Passes._AddPassInto(pass, m_Occlusion);
}

void vNEAmbientOcclusion::_Smooth() {
    // Holds the result of the first axis, so that no pass reads the map it draws into. It has the
    // full size of the picture, so the first pass also enlarges a scaled map. Its second channel
    // is there only if depth differences are passed on.
    const vNETemporaryTarget temporary(
        m_Resources.m_Pool,
        {.m_SizeMode = vNEPassSystemTextureDesc::FixedSize,
         .m_Width = m_Size.m_Width,
         .m_Height = m_Size.m_Height,
         .m_SampleCount = m_Samples,
         .m_Format = m_WritesDepthDifferences ? vTextureFormat::RG16F : vTextureFormat::R8});
    vNEPassRenderFullscreen pass = MakePass("PostEffect_SSAO_Smooth", "PostProcess");
    _SetParameters(pass, eSmoothing);
    _SetReadingOptions(pass, m_SmoothingDepth);
    SetPassOptions(pass, {{"BLUR_MODE_EXP2", m_Data.m_BlurMode == 1},
                          {"BLUR_DETECTION_FROM_Z", m_Data.m_EdgeDetectionZRatio > 0},
                          {"BLUR_DETECTION_FROM_NORMAL", m_Data.m_EdgeDetectionNormalRatio > 0},
                          {"AO_WRITE_DELTAZ", m_WritesDepthDifferences},
                          {"AO_OPTIM_MIX_AO_AND_ZMAP", m_OcclusionWritesDepthDifferences}});
    SetPassOption(pass, "NUM_SSAO_SMOOTH_SAMPLE", m_SmoothingSamples);
    pass.SetTexture("s_AoMap", m_Occlusion);
    pass.SetTexture("s_ZMap", m_SmoothingDepth.m_Name);
    pass.SetTexture("s_NormalMap", m_Normals.m_Name);
    pass.m_Parameters.SetParamVector2D("u_PixelSize", {1 / m_Size.m_Width, 1 / m_Size.m_Height},
                                       KelRurParameters::s_Constant);
    m_Passes._AddPassInto(pass, temporary.GetName());

    // The same along the other axis.
    pass.SetTexture("s_AoMap", temporary.GetName());
    // The second pass writes plain occlusion. It reads the differences from the temporary map if
    // the first pass put them there, so the mixing option now follows m_WritesDepthDifferences, no
    // longer what the occlusion pass wrote.
    pass.RemoveShaderOption("AO_WRITE_DELTAZ");
    SetPassOptions(pass, {{"SMOOTH_AO_Y", true}, {"AO_OPTIM_MIX_AO_AND_ZMAP", m_WritesDepthDifferences}});
    if (m_DrawsDirectly) {
        pass.m_InstanceTechnique = "PostProcessWithDraw";
        m_Passes._AddPass(pass);
        return;
    }
    // A scaled map is too small for the result and a full one is acquired. At scale 1 the map from
    // before is drawn over, which works because its content has already gone into the temporary
    // map.
    if (m_Scale != 1.0f) {
        m_Occlusion = _AcquireMap(m_PerSample ? s_MapName + m_Targets.m_MSAASuffix : s_MapName,
                                  vTextureFormat::R8, m_Size);
    }
    m_Passes._AddPassInto(pass, m_Occlusion);
}

void vNEAmbientOcclusion::_DrawResult() {
    vNEPassRenderFullscreen pass = MakePass("PostEffect_AO_Draw", "PostProcess");
    _SetParameters(pass, eDrawing);
    pass.SetTexture("s_AoMap", m_Occlusion);
    SetPassOptions(pass, {{"AO_MSAA", m_PerSample}});
    m_Passes._AddPass(pass);
}
