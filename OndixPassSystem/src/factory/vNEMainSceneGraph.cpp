/*
 * Adds the passes that draw a support's scene into the current frame buffer, once, or once for
 * each eye in stereo. Control runs from the pass group to the view, which draws either directly or
 * through multisampled temporary targets; both ways end in the same scene drawing, driven by two
 * tables of elements. The algorithm decisions come first, because later steps read m_Algo. Frame
 * buffers, cameras, filters and shader options are pushed as scopes, so each holds just for the
 * passes added while it lives.
 */
#include "factory/vNEMainSceneGraph.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Trowel/KelChecks.h>

#include <span>

#include "factory/vNEAlgorithmDecisions.h"
#include "factory/vNEStereoViews.h"
#include "generation/vNEMapDrawing.h"
#include "model/vNEPassDevice.h"
#include "model/vNEPassSwitches.h"
#include "scenepasses/vNEAuxiliaryMaps.h"
#include "scenepasses/vNEScenePasses.h"

using EFilter = vNEFilter::EType;

namespace {

// One row of a drawing table. Option slots that a row leaves out stay null and are skipped when
// the pass is made.
struct vElements {
    EFilter m_Filter;
    std::array<const char*, 2> m_Options = {};
    const char* m_Sort = "None";
};

// The elements of a scene in drawing order.
constexpr vElements s_LitElements[] = {
    {EFilter::Opaque, {"StdLighting"}},
    {EFilter::Skin, {"StdLighting"}},
    {EFilter::AlphaTest, {"StdLighting", "AlphaTest"}},
    {EFilter::Edge, {"ClippingPlaneShift"}},
    {EFilter::Outline, {"ClippingPlaneShift"}},
    {EFilter::Transparent, {"StdLighting"}, "BackToFront"},
    {EFilter::TransparentEdge, {"ClippingPlaneShift"}, "BackToFront"},
    {EFilter::Other, {"ClippingPlaneShift"}},
};
// Here the rows carry no lighting option and no sorting, and Other is drawn first instead of last.
constexpr vElements s_FlatElements[] = {
    {EFilter::Other},
    {EFilter::Transparent},
    {EFilter::TransparentEdge},
};

// Turns a row into a pass. The AlphaTest row, for example, gives one filter with StdLighting and
// AlphaTest both set to 1.
vNEPassRenderSceneGraph MakePass(const vElements& elements, const char* name = "") {
    vNEPassRenderSceneGraph pass(name);
    pass.AddFilter(elements.m_Filter);
    pass.m_Sort = elements.m_Sort;
    for (const char* const option : elements.m_Options) {
        if (option) {
            pass.SetShaderOption(option, 1);
        }
    }
    return pass;
}

}  // namespace

void vNEMainSceneGraph::_GenerateMainSceneGraphSystem(KelSupport& support, EType type) {
    if (type != EType::eDefault3D && type != EType::eCID3D && type != EType::eMainCID &&
        type != EType::eDefault2D && type != EType::e2DWithDepth) {
        Check_TRUE_Failed__(
            "iType == vNEPassSystemFactory::eDefault3D || iType == vNEPassSystemFactory::eCID3D || iType == "
            "vNEPassSystemFactory::eMainCID || iType == vNEPassSystemFactory::eDefault2D || iType == "
            "vNEPassSystemFactory::e2DWithDepth");
    }
    vNEAlgorithmDecisions(m_Frame)._ComputeAlgoProperties(support, false);
    const uint32_t sampleCount = vNEPassSystemFactory::GetSampleCount(support, m_Settings.m_AAMode);
    // A picture for each eye is required but not enough: one of the four reasons in the brackets
    // must hold too. Four samples alone suffice, while one sample without any other reason gives a
    // single view.
    const bool isStereo = vNEStereoViews::HasPictureForEachEye(support) &&
                          (support.GetLetter()->GetCIDSupportType() != 0 || type == EType::eCID3D ||
                           m_Targets.m_HasEyeLayers || sampleCount > 1);

    m_Passes._BeginPassGroup("Default");
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::BeginViewpoint));
    }
    if (!isStereo) {
        _GenerateView(support, type, sampleCount);
    }
    // The stereo test is part of the loop condition, so the body is skipped when the single view
    // was generated above.
    for (uint32_t eye = vNEFrameState::eLeft; isStereo && eye <= vNEFrameState::eRight; ++eye) {
        const bool isLeft = eye == vNEFrameState::eLeft;
        const vNEScope fbo = m_FrameBuffers._PushFBO(m_Targets.m_EyeFBOs[isLeft ? 0 : 1]);
        // Puts the eye back at the end of each round, so that the change for eCID3D does not reach
        // later generators.
        const vNESavedValue currentEye(m_State.m_Eye);
        // Both scopes are declared outside the branches, because a scope created inside would end
        // before the view is generated. Types that enter neither branch differ between the eyes by
        // their frame buffer alone.
        vNEScope camera;
        vNEScope option;
        if (type == EType::eCID3D) {
            m_State.m_Eye = eye;
            camera = m_Stacks._PushCamera(isLeft ? vNEPassSystemCamera::EType::StereoLeft
                                                 : vNEPassSystemCamera::EType::StereoRight);
        } else if (type == EType::e2DWithDepth) {
            option = m_Passes._PushGlobalShaderOption("STEREO_MODE", isLeft ? 0 : 1);
        }
        _GenerateView(support, type, sampleCount);
    }
    if (m_Algo.TechViz) {
        m_Passes._AddPass(vNEPassTechViz(vNEPassTechViz::EndViewpoint));
    }
    m_Passes._EndPassGroup();
}

void vNEMainSceneGraph::_GenerateView(KelSupport& support, EType type, uint32_t sampleCount) {
    if (sampleCount > 1) {
        _GenerateMultisampled(support, type, sampleCount);
        return;
    }
    // Stays empty unless a depth buffer is pushed below. It has to live until the end of the
    // method, so that clearing, drawing and blitting use the same depth buffer.
    vNEScope depths;
    if (m_Settings.m_Depths != EDepths::eCommon && type == EType::eDefault3D &&
        !m_Targets.m_OutputToTexture) {
        // An inset hides what is below it, so that the host picks in the inset there.
        if (!m_Settings.m_SubViewport) {
            // Keeps the colour buffer and slice of the output and swaps just the depth, which
            // leaves the depths of the output as they were.
            depths = m_FrameBuffers._PushFBO(m_FrameBuffers._GetColorBufferName(0), "BackBufferZ_Apart", 1,
                                             m_FrameBuffers._GetColorBufferSlice(0));
        }
        // For an inset this clears the depth of the output itself, since nothing was pushed for
        // it.
        if (m_Settings.m_Depths == EDepths::eClear) {
            _ClearDepthOfViewport();
        }
    }
    vNEAuxiliaryMaps(m_Frame)._BeginViewportRendering(vNEFrameState::eViewportRectangle);
    if (m_Targets.m_OutputToTexture) {
        // The depth behind the texture is the viewpoint's own, which nobody else clears.
        m_Passes._ClearDepth(1.0f);
    }
    _DrawScene(support, type);
    vNEMapDrawing(m_Frame)._BlitColorAndDepth();
}

// Beside it, later views may still need them.
void vNEMainSceneGraph::_ClearDepthOfViewport() {
    const auto [width, height] = m_Settings.m_ViewportSize;
    // An empty viewport has nothing to clear and could not size the target below.
    if (width < 1 || height < 1) {
        return;
    }
    vNEPassSystemTextureDesc desc;
    desc.m_Format = m_Settings.m_DepthFormat;
    desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
    desc.m_Width = width;
    desc.m_Height = height;
    const vNETemporaryTarget depth(m_Resources.m_Pool, desc);
    {
        // The clear covers a whole frame buffer, so it is done in a depth target of the viewport's
        // size. The scope must end before the blit, which brings that depth to the output. With a
        // viewport of 200 by 100 in an output of 800 by 600, the depths around it stay.
        const vNEScope fbo = m_FrameBuffers._PushFBO({}, depth.GetName(), 1);
        m_Passes._ClearDepthStencil(1.0f, 0);
    }
    vNEMapDrawing(m_Frame)._BlitColorAndDepthTo({}, depth.GetName(), {}, {}, m_Settings.m_Viewport);
}

// Draws over what the output already shows, in targets of the viewport's size.
void vNEMainSceneGraph::_GenerateMultisampled(KelSupport& support, EType type, uint32_t sampleCount) {
    vNEPassSystemTextureDesc desc;
    desc.m_Format = m_FrameBuffers._GetColorFormat(0);
    desc.m_SampleCount = sampleCount;
    const auto [width, height] = m_Settings.m_ViewportSize;
    if (m_Settings.m_SubViewport) {
        desc.m_SizeMode = vNEPassSystemTextureDesc::FixedSize;
        desc.m_Width = width;
        desc.m_Height = height;
    }
    const vNETemporaryTarget color(m_Resources.m_Pool, desc);
    // The same description serves again with another format, so that colour and depth agree in
    // size and sample count, as one frame buffer needs.
    desc.m_Format = m_Settings.m_DepthFormat;
    const vNETemporaryTarget depth(m_Resources.m_Pool, desc);

    vNEPassBlit load("Blit Color", false, false);
    // Source name and slice are read before the push below; after it, colour buffer 0 would be the
    // new target.
    load.m_Source = m_FrameBuffers._GetColorBufferName(0);
    load.m_SourceSlice = m_FrameBuffers._GetColorBufferSlice(0);
    load.m_SourceZone = m_Settings.m_Viewport;
    load.m_Destination = color.GetName();
    // The target starts at its own origin. A viewport from (100, 50) to (400, 250) is read from
    // there and written to (0, 0, 300, 200).
    load.m_DestinationZone = {0, 0, width, height};
    {
        const vNEScope fbo = m_FrameBuffers._PushFBO(color.GetName(), depth.GetName(), sampleCount);
        m_Passes._AddPass(load);
        // Depth alone is cleared, as the colour was just loaded and has to show behind the scene.
        m_Passes._ClearDepth(1.0f);
        _DrawScene(support, type);
    }
    // So that the host picks in it. What lies around the parts of a view above others would hide those.
    const bool storesDepths = type == EType::eDefault3D && !m_Targets.m_OutputToTexture &&
                              (m_Settings.m_Depths == EDepths::eCommon ||
                               (m_Settings.m_Depths == EDepths::eClear && m_Settings.m_SubViewport));
    // Runs after the scope has ended, when the output is current again. An empty depth name leaves
    // the depths of the output alone.
    vNEMapDrawing(m_Frame)._BlitColorAndDepthTo(
        color.GetName(), storesDepths ? depth.GetName() : std::string(), {}, {}, m_Settings.m_Viewport);
}

void vNEMainSceneGraph::_DrawScene(KelSupport& support, EType type) {
    if (type == EType::e2DWithDepth) {
        _DrawDocument();
        return;
    }
    // These two types start from an empty depth buffer of their own; for the others the clearing,
    // if any, was done by the caller.
    if (type == EType::eCID3D || type == EType::eMainCID) {
        m_Passes._ClearDepth(1.0f);
    }
    // The remaining types that get here, eMainCID and eDefault2D, take the flat table.
    const bool isLit = type == EType::eDefault3D || type == EType::eCID3D;
    for (const vElements& elements :
         isLit ? std::span<const vElements>(s_LitElements) : std::span<const vElements>(s_FlatElements)) {
        // Lives for one round, so the outline switch covers the outline pass and not the elements
        // after it.
        vNEScope filter;
        if (elements.m_Filter == EFilter::Outline) {
            filter = m_Stacks._PushPassFilterType(vNEPassSwitches::eOutlines);
        }
        vNEPassRenderSceneGraph pass = MakePass(elements);
        if (m_Settings.m_DecalEnabled) {
            pass.AddFilter(EFilter::Decal);
        }
        m_Passes._AddPass(pass);
    }
    _DrawPreHighlight();
    vNEScenePasses(m_Frame)._GenerateOnTopPasses(support);
}

void vNEMainSceneGraph::_DrawDocument() {
    // Only the stencil is cleared; this way also skips the on-top passes of the other types.
    m_Passes._ClearStencil(0);
    m_Passes._AddPass(MakePass({EFilter::Transparent}, "RenderSG (Main CID)"));
    m_Passes._AddPass(MakePass({EFilter::Other, {"ClippingPlaneShift"}}));
    _DrawPreHighlight();
}

void vNEMainSceneGraph::_DrawPreHighlight() {
    const vNEScope filter = m_Stacks._PushPassFilterType(vNEPassSwitches::ePreHighlight);
    vNEPassRenderSceneGraph pass = MakePass({EFilter::PreHighlight});
    pass.SetEffect("NESceneEffectEx", "PreHighlightNotMain", "XOR");
    m_Passes._AddPass(pass);
}
