/*
 * Turns the host's descriptions of passes into passes of the frame at a given point.
 * _InjectCustomPasses goes through the host's list in order and hands each entry to the method for
 * its kind: scene, post-process, blit or clear. These methods turn target indices into resource
 * names with _GetCustomPassTargetName, push an FBO where one is needed, and add their work while
 * its scope lives. Some indices mean the current colour or depth, so the moment of the lookup,
 * before or after a push, decides what they name.
 */
#include "scenepasses/vNECustomPasses.h"

#include <Arbor/CustomPassManager.h>

#include <algorithm>

#include "generation/vNEPostEffects.h"
#include "generation/vNESceneDepthOptions.h"
#include "generation/vNETargetCopies.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEScenePassOptions.h"
#include "techniques/vNELighting.h"

namespace {

// Stands for every index that names no target.
constexpr const char* s_NotFound = "RenderTargetNotFound";

constexpr uint32_t s_FilterCount = 16;  // custom ones that the renderer knows

}  // namespace

// Does nothing without a pass manager. Kinds that the switch doesn't list add nothing.
void vNECustomPasses::_InjectCustomPasses(KelSupport& support, EPoint point) {
    if (!m_Frame.m_CustomPasses) {
        return;
    }
    const std::vector<CustomPassDesc*>& passes = m_Frame.m_CustomPasses->GetPassesAtLocation(point);
    for (size_t i = 0; i < passes.size(); ++i) {
        // Skipped entries still count in i, so a post-process keeps the same position, and with it
        // the same data source name, in a mirror and outside it.
        if (!passes[i] || (m_State.m_InMirror && passes[i]->IsMirrorFiltered())) {
            continue;
        }
        const CustomPassDesc& pass = *passes[i];
        // Declared outside the if so that it lasts through the switch below. It stays empty for
        // flag 0 and for flags above s_HostCount, and the pass then has no host switch.
        vNEScope passFilter;
        if (const uint32_t number = pass.GetSkipFlag();
            number >= 1 && number <= vNEPassSwitches::s_HostCount) {
            passFilter = m_Stacks._PushPassFilterType(vNEPassSwitches::GetHostSwitch(number));
        }
        switch (pass.GetKind()) {
            case CustomPassDesc::eRenderSG:
                _GenerateCustomPassRenderSG(static_cast<const CustomPassRenderSGDesc&>(pass), point, support);
                break;
            case CustomPassDesc::ePostProcess:
                _GenerateCustomPassPostProcess(static_cast<const CustomPassPostProcessDesc&>(pass), point, i);
                break;
            case CustomPassDesc::eBlit:
                _GenerateCustomPassBlit(static_cast<const CustomPassBlitDesc&>(pass));
                break;
            case CustomPassDesc::eBasicClear:
                _GenerateCustomPassClear(static_cast<const CustomPassBasicClearDesc&>(pass));
                break;
        }
    }
}

// Camera and FBO scopes live to the end of the method, so both the clear and the pass come under
// them.
void vNECustomPasses::_GenerateCustomPassRenderSG(const CustomPassRenderSGDesc& desc, EPoint point,
                                                  KelSupport& support) {
    static constexpr std::array s_Sorts = {"None", "BackToFront", "FrontToBack", "StateSort"};
    vNEPassRenderSceneGraph pass;
    _SetSceneOptions(pass, desc, point, support);
    vNEScope camera;
    if (desc.GetCustomCameraID() != CustomPassRenderSGDesc::s_NoCamera) {
        camera = m_Stacks._PushCustomPassCamera(desc.GetCustomCameraID());
    }
    const vNEScope fbo = _PushCustomPassFBO(desc, true);
    _BindTargets(pass, desc, point);
    _AddFilters(pass, desc);
    // An index of 2 gives "FrontToBack". From 4 on the pass keeps its default order.
    if (desc.GetCustomPassSorting() < s_Sorts.size()) {
        pass.m_Sort = s_Sorts[desc.GetCustomPassSorting()];
    }
    std::string effect, technique, effectPass;
    desc.GetPassState(effect, technique, effectPass);
    // A partly filled state is ignored as a whole; the pass then keeps the effect that it already
    // has.
    if (!effect.empty() && !technique.empty() && !effectPass.empty()) {
        pass.SetEffect(effect, technique, effectPass);
    }
    // The host's technique stays as it is, so the suffixes are dropped.
    std::string ignored;
    vNESceneDepthOptions(m_Frame)._ApplyZOnlyOptions(pass, ignored);
    // Must stand after the FBO is pushed and before the pass is added: it clears the target that
    // the pass draws into, and later it would wipe the result.
    vNEScenePassOptions(m_Frame)._ApplyCustomPassClear(desc);
    m_Passes._AddPass(pass);
}

// Sets the host's options first, then those that suit the point. Points before opaque,
// alpha-tested and edge drawing are treated like opaque elements, and the two around transparency
// have their own set. At the remaining points the pass gets lighting only on request.
void vNECustomPasses::_SetSceneOptions(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc,
                                       EPoint point, KelSupport& support) {
    for (const CustomShaderOption& option : desc.GetShaderOptions()) {
        pass.SetShaderOption(option.m_Name, option.m_Value);
    }
    switch (point) {
        case eBeforeOpaque:
        case eBeforeAlphaTest:
        case eBeforeEdges:
            vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(pass, support, vNEFilter::EType::Opaque,
                                                                false);
            break;
        case eBeforeTransparency:
        case eAfterTransparency:
            vNEScenePassOptions(m_Frame)._SetCustomPassSceneOptions(pass, support);
            break;
        default:
            // The option's name alone is the request; its value isn't looked at.
            if (std::ranges::count(desc.GetShaderOptions(), "StdLighting", &CustomShaderOption::m_Name)) {
                vNELighting(m_Frame)._SetLightingOptions(pass, support, false);
            }
            break;
    }
}

void vNECustomPasses::_BindTargets(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc,
                                   EPoint point) {
    using EBinding = vNEEffectPass::EBinding;
    for (const CustomPassRenderSGBinding& binding : desc.GetBindings()) {
        m_Resources._Bind(pass, _GetCustomPassTargetName(binding.GetRenderTargetToBind()),
                          EBinding::RenderTarget, binding.GetSlotName());
    }
    // The mirror map goes to the pass unasked, except at eBeforeViews.
    if (m_Algo.GroundMirror && point != eBeforeViews) {
        m_Resources._Bind(pass, m_Targets.m_MirrorMap, EBinding::RenderTarget, "mirrorMapTex");
        pass.SetShaderOption("MirrorMapAccess", 1);
    }
}

// Handles two separate numberings. Built-in filters are positions in the table, so 3 means Ground
// and 5 or more is ignored. Custom ones are the host's values, which the manager's map first turns
// into small numbers.
void vNECustomPasses::_AddFilters(vNEPassRenderSceneGraph& pass, const CustomPassRenderSGDesc& desc) const {
    using EType = vNEFilter::EType;
    static constexpr std::array s_Filters = {EType::Opaque, EType::Skin, EType::AlphaTest, EType::Ground,
                                             EType::Transparent};
    for (const auto filter : desc.GetFilters()) {
        if (filter < s_Filters.size()) {
            pass.AddFilter(s_Filters[filter]);
        }
    }
    const std::map<uint32_t, uint32_t>& numbers = m_Frame.m_CustomPasses->GetCustomFiltersMap();
    for (const CustomPassFilter& filter : desc.GetCustomFilters()) {
        const auto number = numbers.find(filter.Value());
        // Values that the map doesn't know, or that it numbers 16 or higher, are dropped, as they
        // would lead past the renderer's custom filters.
        if (number != numbers.end() && number->second < s_FilterCount) {
            // Relies on the custom filters following CustomPass0 without gaps: number 5 is
            // CustomPass0 + 5.
            pass.AddFilter(EType(static_cast<uint32_t>(EType::CustomPass0) + number->second));
        }
    }
}

// The point and the position in the host's list form the data source name: position 2 at
// eAfterScene gives "CustomPassSystem_6_2". Changing either numbering changes the name by which
// parameters are refreshed.
void vNECustomPasses::_GenerateCustomPassPostProcess(const CustomPassPostProcessDesc& desc, EPoint point,
                                                     size_t position) {
    vNEPostEffectDesc effect;
    effect.m_MaterialName = desc.GetShaderName();
    effect.m_InstanceTechnique = desc.GetTechnique();
    effect.m_Parameters = desc.GetPostFXParameters();
    if (desc.IsShadowMapEnabled()) {
        effect.SetTexture("s_ShadowMap", "ShadowMap");
    }
    // Looked up before the FBO is pushed, so an index for the current colour or depth means the
    // frame's target and not the pass's own.
    for (const auto& [parameter, target] : desc.GetParamsTexture()) {
        effect.SetTexture(parameter.c_str(), _GetCustomPassTargetName(target));
    }
    // The shader needs to know how depth is stored and projected only if it reads the current
    // depth. Under ForceZ both options are left out.
    if (desc.IsMapBound(CustomPassDesc::eCurrentDepthStencil) && !m_Algo.ForceZ) {
        if (m_Algo.LogDepth) {
            effect.m_Options.emplace_back("LOG_DEPTH");
        }
        if (m_Stacks._IsConicProjection()) {
            effect.m_Options.emplace_back("PROJECTION_CONIC");
        }
    }
    for (const CustomShaderOption& option : desc.GetShaderOptions()) {
        effect.m_Options.push_back(option.m_Name);
    }
    // By this name the updater refreshes the parameters.
    effect.m_DataSourceName = "CustomPassSystem_" + std::to_string(point) + "_" + std::to_string(position);
    desc.GetPassState(effect.m_Effect, effect.m_Technique, effect.m_EffectPass);

    const vNEScope fbo = _PushCustomPassFBO(desc, false);
    vNEScenePassOptions(m_Frame)._ApplyCustomPassClear(desc);
    // The last argument is true only if the pass draws into the frame's current FBO.
    vNEPostEffects(m_Frame)._ApplyPostEffect(effect, !desc.IsUsingCustomFBO());
}

// Drops the blit without a message if an end is missing, both ends are the same, or either can't
// be found.
void vNECustomPasses::_GenerateCustomPassBlit(const CustomPassBlitDesc& desc) {
    if (desc.GetSource() == CustomPassDesc::eNoTarget || desc.GetDestination() == CustomPassDesc::eNoTarget ||
        desc.GetSource() == desc.GetDestination()) {
        return;
    }
    const std::string source = _GetCustomPassTargetName(desc.GetSource());
    // Tested before the destination is looked up, because that lookup may create a target which
    // would then serve no one.
    if (source == s_NotFound) {
        return;
    }
    const std::string destination = _GetCustomPassTargetName(desc.GetDestination());
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    const int from = pool.FindIndex(source);
    const int to = pool.FindIndex(destination);
    // A destination that wasn't found has no index in the pool and ends here too. Colour can't be
    // copied to depth or the other way round.
    if (from < 0 || to < 0 || pool.GetTarget(from).IsDepth() != pool.GetTarget(to).IsDepth()) {
        return;
    }
    const vNEScope fbo = _PushTarget(destination, desc.GetDestinationSlice(),
                                     m_FrameBuffers.GetCurrentFBO().GetSize().m_SampleCount);
    vNETargetCopies(m_Frame)._BlitToCurrentFBO(source, desc.GetSourceSlice());
}

// Clears the targets one by one, each in an FBO of its own, so colour and depth targets can be
// mixed in the list. Names that the pool doesn't know are passed over.
void vNECustomPasses::_GenerateCustomPassClear(const CustomPassBasicClearDesc& desc) {
    for (const CustomPassDesc::RenderTargetSlice& target : desc.GetRenderTargets()) {
        const std::string name = _GetCustomPassTargetName(target.m_Target);
        if (m_Resources.m_Pool.FindIndex(name) >= 0) {
            const vNEScope fbo = _PushTarget(name, target.m_Slice, 1);
            vNEScenePassOptions(m_Frame)._ApplyCustomPassClear(desc);
        }
    }
}

// The target must already be in the pool, as the index isn't checked here; both callers test it
// first. The pool's entry decides whether the name is attached as colour or as depth, and the
// other side stays empty.
vNEScope vNECustomPasses::_PushTarget(const std::string& target, uint32_t slice, uint32_t samples) {
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    return pool.GetTarget(pool.FindIndex(target)).IsDepth()
               ? m_FrameBuffers._PushFBO({}, target, samples, 0, slice)
               : m_FrameBuffers._PushFBO(target, {}, samples, slice);
}

// Returns an empty scope if the pass has no FBO of its own, and drawing then goes on in the
// current one.
vNEScope vNECustomPasses::_PushCustomPassFBO(const CustomPassDrawDesc& desc, bool attachParentColors) {
    if (!desc.IsUsingCustomFBO()) {
        return {};
    }
    using vTarget = CustomPassDesc::RenderTargetSlice;
    const auto getName = [&](const vTarget& target) {
        return target.m_Target == CustomPassDesc::eNoTarget ? std::string()
                                                            : _GetCustomPassTargetName(target.m_Target);
    };
    const std::vector<vTarget>& colors = desc.GetColorTargets();
    const vTarget color = colors.empty() ? vTarget() : colors.front();
    const vTarget& depth = desc.GetDepthTarget();
    // Taken before the push, so eCurrentDepthStencil still names the depth buffer of the FBO in
    // use until then.
    const std::string depthName = getName(depth);
    // Pushed also without any target: what follows must not change the frame's own.
    vNEScope fbo = m_FrameBuffers._PushFBO(getName(color), depthName, 1, color.m_Slice, depth.m_Slice);
    // Starts at 1 because the first colour went in with the push.
    for (size_t i = 1; i < colors.size(); ++i) {
        m_FrameBuffers._AttachColorBuffer(getName(colors[i]), colors[i].m_Slice);
    }
    // The frame's other outputs are only added next to its own colour buffer; beside a target of
    // the host they stay out.
    if (attachParentColors && color.m_Target == CustomPassDesc::eCurrentColor) {
        m_FrameBuffers.m_Stack.AttachColorBuffers();
    }
    return fbo;
}

// More than a lookup: for the host's own targets it may import a texture, declare a file or
// acquire a render target. Reserved indices are answered first and never reach the manager.
// Callers must expect s_NotFound.
std::string vNECustomPasses::_GetCustomPassTargetName(uint32_t index) {
    switch (index) {
        case CustomPassDesc::eNoTarget:
            return s_NotFound;
        case CustomPassDesc::eCurrentColor:
            return m_FrameBuffers._GetColorBufferName(0);
        case CustomPassDesc::eNormalMap:
            return m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal];
        case CustomPassDesc::eCurrentDepthStencil:
            return m_FrameBuffers.GetCurrentFBO().GetDepthStencilTarget();
        default:
            break;
    }
    const CustomRenderTargetDesc* const desc = m_Frame.m_CustomPasses->GetRenderTarget(index);
    // A description with both a texture and a file is ambiguous and counts as not found.
    if (!desc || (desc->m_Texture && !desc->m_File.empty())) {
        return s_NotFound;
    }
    if (desc->m_Texture) {
        return m_Resources.m_Pool.ImportTexture(desc->m_Name, desc->m_Texture);
    }
    return desc->m_File.empty() ? _AcquireTarget(*desc)
                                : m_Resources._DeclareTextureFile(desc->m_Name, desc->m_File, false);
}

// Turns the host's description into one for the pool. With eRelative neither size branch applies:
// the host's width and height stay, under the descriptor's default size mode.
std::string vNECustomPasses::_AcquireTarget(const CustomRenderTargetDesc& desc) {
    enum ESizeKind : uint32_t { eLikeCurrentFBO, eRelative, ePixels };
    enum ESampleKind : uint32_t { eSamplesOfCurrentFBO, eSampleCount };
    const vNEPassSystemFBO::vSize& current = m_FrameBuffers.GetCurrentFBO().GetSize();
    vNEPassSystemTextureDesc target;
    target.m_Format = vTextureFormat::Type(desc.m_Format);
    target.m_Width = desc.m_Width;
    target.m_Height = desc.m_Height;
    target.m_Depth = desc.m_Depth;
    // Mode, reference, width and height are taken over together, since the numbers mean something
    // only with their mode. The depth remains the host's.
    if (desc.m_SizeKind == eLikeCurrentFBO) {
        target.m_SizeMode = current.m_SizeMode;
        target.m_SizeReference = current.m_SizeReference;
        target.m_Width = current.m_Width;
        target.m_Height = current.m_Height;
    } else if (desc.m_SizeKind == ePixels) {
        target.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    }
    std::string name = desc.m_Name;
    // The count goes into the name to keep variants apart when FBOs differ: "Glow" under 4 samples
    // becomes "Glow_MSAA4". A count fixed by the host leaves the name alone.
    if (desc.m_SampleKind == eSamplesOfCurrentFBO) {
        target.m_SampleCount = current.m_SampleCount;
        name += "_MSAA" + std::to_string(current.m_SampleCount);
    } else if (desc.m_SampleKind == eSampleCount) {
        target.m_SampleCount = desc.m_SampleCount;
    }
    return m_Resources._AcquireRenderTarget(name, target);
}
