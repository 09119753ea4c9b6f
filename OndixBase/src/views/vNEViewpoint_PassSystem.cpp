/*
 * Keeps the viewpoint's pass system in step with its target, window and scene settings.
 * _RefreshPassSytem compares the current inputs with those remembered from the call before and
 * collects differences in m_PassSystemDirty. When that flag is up, texts for passes, textures and
 * cameras come from the host viewpoint or the factory, are parsed into m_PassSystemDesc and
 * m_Cameras, and then reach the runtime. Texts equal to the last ones are not parsed again, and
 * the runtime is then left alone unless the render buffer is new or no runtime exists.
 */
#include <Arbor/CustomPassManager.h>
#include <Arbor/KelRurSupportRayTracer.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vPassResourceManager.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vHash.h>
#include <OndixKernel/vProfiler.h>
#include <Plinth/KelGraphicWindow.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "cameras/vNESharedViews.h"
#include "frame/vVolCS.h"
#include "model/vNEPassSwitches.h"
#include "viewdata/vNEViewpointRenderData.h"
#include "views/vNEViewpoint.h"
#include "views/vNEVoxelAO.h"

namespace {

// A stereo window draws both eyes into the layers of the attached texture.
bool TakesBothEyes(vTextureResource* target, const vNEAppearance& appearance) {
    // A missing target has to be ruled out before GetDesc is called on it. Stereo modes other than
    // 1 and 2 give false whatever the texture looks like.
    if (target == nullptr || (appearance.m_StereoMode != 1 && appearance.m_StereoMode != 2)) {
        return false;
    }
    const vTexture::ResourceDesc& desc = target->GetDesc();
    return desc.m_Type == vTexture::Type2D && desc.m_Depth == 2;
}

}  // namespace

// The name is written so in profiles.
void vNEViewpoint::_RefreshPassSytem(KelSupport& effectiveSupport, KelSupport& support, uint32_t renderBuffer,
                                     vTextureResource* target) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEViewpoint::_RefreshPassSytem");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    // Goes first because it may raise m_PassSystemDirty, which is tested only after the
    // comparisons.
    _CheckPassSystemRequests(support);
    vTextureResource* const output = TakesBothEyes(target, m_CurrentAppearance) ? target : nullptr;
    // std::exchange stores the new value and yields the old one, so a difference shows up once.
    // With |= the right side runs even if the flag is already up; a short-circuiting || would
    // leave remembered values behind and cause another rebuild next time.
    m_PassSystemDirty |= std::exchange(m_Output, output) != output;
    const int isPictureKept = effectiveSupport.GetLetter()->GetStayReadyForSpriteFlag();
    m_PassSystemDirty |= std::exchange(m_IsPictureKept, isPictureKept) != isPictureKept;
    const int composition = m_IsMain3D ? support.GetLetter()->GetLargeAsmRenderComposition() : 0;
    m_PassSystemDirty |= std::exchange(m_LargeAsmComposition, composition) != composition;
    const vNEPassSystemFactory::EDepths depths =
        m_IsMain3D ? vNEPassSystemFactory::EDepths::eCommon
                   : vNESharedViews::ChooseDepths(support, *m_HostViewpoint);
    m_PassSystemDirty |= std::exchange(m_Depths, depths) != depths;
    vPassResourceManager::SetEyeLayers(renderBuffer, vNEPassSystemFactory::HasEyeLayers(support));
    // Read back from the manager, so that the comparison and _Generate go by what the buffer
    // reports and not by what was asked for.
    const bool hasEyeLayers = vPassResourceManager::HasEyeLayers(renderBuffer);
    m_PassSystemDirty |= std::exchange(m_HasEyeLayers, hasEyeLayers) != hasEyeLayers;
    if (!m_PassSystemDirty) {
        return;
    }
    // Lowered before the work, so that a request raised during it stays up for the next refresh.
    m_PassSystemDirty = false;
    if (m_IsMain3D) {
        m_RenderData->RunPasses(vNEPassSwitches::eFirstFrame, true);
    }

    vNEPassSystemFactory factory;
    m_PassSystemUpdater.SetPlatform(static_cast<uint32_t>(factory.GetPlatform()));
    vTexts texts = {m_HostViewpoint->GetAlgo(KelViewpoint::eAlgoPass),
                    m_HostViewpoint->GetAlgo(KelViewpoint::eAlgoTextures),
                    m_HostViewpoint->GetAlgo(KelViewpoint::eAlgoCameras)};
    // One text from the host is enough to keep the factory from generating. With only the pass
    // text set, the textures and cameras are read as empty texts.
    if (std::ranges::all_of(texts, &std::string_view::empty)) {
        texts = _Generate(factory, effectiveSupport, support);
    } else {
        m_PassSystemUpdater._MarkNotRegenerated();
    }
    m_PassSystemUpdater.SetGenerated();
    m_VolatileCS->ForgetMarks();  // the same passes may have other colours
    m_PassSystemUpdater.SetAmbianceChanged();

    // The filters come from the factory even when the texts are the host's, so the factory has to
    // live until they are read.
    const bool wasRead = _ReadTexts(texts, factory.GetFiltersBuffer());
    if (wasRead || renderBuffer != m_RenderBuffer || !m_PassSystemRuntime) {
        _UpdateRuntime(renderBuffer);
        _FollowNewPassSystem();
    }
}

void vNEViewpoint::_CheckPassSystemRequests(const KelSupport& support) {
    // The custom passes are checked only for the main 3D view, as && stops before the call
    // otherwise.
    if (m_IsMain3D &&
        m_PassSystemUpdater.CheckCustomPasses(support.GetLetter()->GetCustomPassManager().get())) {
        _MarkSpritesOutOfDate();
    }
    if (m_PassSystemUpdater.NeedGenerate()) {
        _DirtifyMaterialLighting();
        m_PassSystemDirty = true;
    }
}

// Reads m_Depths, m_HasEyeLayers, m_LargeAsmComposition and m_Output, so _RefreshPassSytem has to
// bring them up to date before calling this.
vNEViewpoint::vTexts vNEViewpoint::_Generate(vNEPassSystemFactory& factory, KelSupport& effectiveSupport,
                                             const KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    const auto* const window = KelSysDynamicCast<KelGraphicWindow>(&support);
    const auto [x0, y0, x1, y1] = m_ClippedViewport;
    factory.SetViewport(x0, y0, x1, y1, m_Place.m_SubSupport.m_Width, m_Place.m_SubSupport.m_Height);
    factory.SetRenderResolution(m_RenderResolution.m_Width, m_RenderResolution.m_Height);
    // The cast gives null for a support that is no KelGraphicWindow, which then counts as a
    // default window.
    factory.SetWindowType(window != nullptr && window->IsSlaveWindow()
                              ? vNEPassSystemFactory::vWindow::eSlaveGraphicWindow
                              : vNEPassSystemFactory::vWindow::eDefault);
    factory.SetProjectionType(static_cast<KelProjectionType>(m_CurrentAppearance.m_ProjectionType));
    factory.SetAAMode(m_HostViewpoint->GetAAMode());
    factory.ActivateDeferredDraw(m_Desc.m_DeferredDraw);
    factory.SetDecalEnabled(m_CurrentAppearance.m_DecalsPresent);
    factory.SetDepths(m_Depths);
    factory.SetEyeLayers(m_HasEyeLayers);
    factory.SetRTXAlgoProperties(m_StaticRTX, m_DynamicRTX);
    const KelRurSupportRayTracer* const rayTracer = letter.GiveSupportRayTracer();
    if (m_IsMain3D && rayTracer != nullptr) {
        factory.SetRaytracingOutput(rayTracer->GenerateOutputTexturePtr(
            m_HostViewpoint, static_cast<uint32_t>(m_RenderResolution.m_Width),
            static_cast<uint32_t>(m_RenderResolution.m_Height)));
    }

    // Comes before Generate because that is given the same updater; the sources go on to
    // m_RenderData afterwards.
    m_PassSystemUpdater.SaveDataSources();
    // A composition other than 0 overrides the kind in m_Desc. Outside the main 3D view it is 0,
    // so those viewpoints keep their own kind.
    factory.Generate(effectiveSupport,
                     m_LargeAsmComposition != 0 ? vNEPassSystemFactory::EType::eLargeAssembly : m_Desc.m_Kind,
                     m_Shadows.get(), &m_PassSystemUpdater, m_Output);
    // Pictures of the ray tracer fit only the place that they were made for, and end with it or the engine.
    const bool isSamePlace = std::exchange(m_GeneratedPlace, m_Place) == m_Place;
    const bool isRayTraced = rayTracer != nullptr && letter.IsRayTracingActivated();
    // The last argument is false on the first generation, when there is no runtime yet, and
    // whenever m_Place has changed since the last one.
    m_PassSystemUpdater.CopyDataSourcesTo(m_RenderData->m_DataSources,
                                          isRayTraced && isSamePlace && m_PassSystemRuntime);
    return {factory.GetPassBuffer(), factory.GetTexturesBuffer(), factory.GetCamerasBuffer()};
}

bool vNEViewpoint::_ReadTexts(const vTexts& texts, const char* filters) {
    // Only the three texts are compared; the filters are read along with them. The result tells
    // the caller whether the description has changed.
    if (std::ranges::equal(texts, m_LastTexts)) {
        return false;
    }
    std::ranges::copy(texts, m_LastTexts.begin());
    // These names refer to the stored copies, so the pointers passed below don't depend on the
    // caller's local texts.
    const auto& [pass, textures, cameras] = m_LastTexts;
    vPassSystemDesc::ReadLayersConfigFromBuffer(m_PassSystemDesc, pass.c_str());
    vPassSystemDesc::ReadResourceSetFromBuffer(m_PassSystemDesc, textures.c_str());
    vPassSystemDesc::ReadFiltersFromBuffer(m_PassSystemDesc, filters);
    m_Cameras.ReadCameras(cameras);
    return true;
}

void vNEViewpoint::_UpdateRuntime(uint32_t renderBuffer) {
    m_RenderBuffer = renderBuffer;
    if (m_PassSystemRuntime) {
        m_PassSystemRuntime->Update(m_PassSystemDesc, renderBuffer);
    } else {
        m_PassSystemRuntime = vPassSystemRuntime::CreateInstance(m_PassSystemDesc, renderBuffer);
    }
    // A draw size is given only when rendering and viewport sizes differ: with a render resolution
    // of 960 by 540 for a 1920 by 1080 viewport it is 960 by 540. Otherwise the default vPassSize
    // replaces any size set earlier.
    const bool isScaled = m_RenderData->m_RenderSize != m_RenderData->m_ViewportSize;
    m_PassSystemRuntime->SetDrawSize(isScaled ? vPassSize{static_cast<uint32_t>(m_RenderResolution.m_Width),
                                                          static_cast<uint32_t>(m_RenderResolution.m_Height)}
                                              : vPassSize());
    // Passed on each time, since the branch above may have just created the runtime.
    m_VolatileCS->SetPassSystemRuntime(m_PassSystemRuntime.Get());

    // The ids are looked up in the current description, so they have to be found again after it or
    // the runtime changes.
    for (size_t step = 0; step < m_RenderStepPassIds.size(); ++step) {
        const char* const name = vNEPassSystemFactory::GetTechniqueName(static_cast<int>(step));
        m_RenderStepPassIds[step] =
            m_PassSystemDesc.FindPass(ONK::MurmurHash3_x86_32(name, std::strlen(name), 0), name);
    }
}

void vNEViewpoint::_FollowNewPassSystem() {
    _MarkSpritesOutOfDate();
    m_LightSystem.DirtifyLightsAndSprites();
    if (m_VoxelAO) {
        m_VoxelAO->Invalidate();
    }
    m_SectionProfiles.ReleaseGPUData();
    m_ClippingVolumes.ReleaseGPUData();
    // Needs both the busy flag and queued frames. A true value lasts until _StartFrame clears it
    // at the next refresh.
    m_VolatileBusyAfterGeneration |= m_VolatileBusy && HasQueuedVolatileFrames();
}
