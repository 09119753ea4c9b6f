#pragma once
#include <Kiln/vPass.h>

#include <algorithm>
#include <cstddef>

// One class for each action of the "Pass" texts. Register() makes the action known to the runtime.

// Name of an action as a template argument.
template <size_t N>
struct vActionName {
    consteval vActionName(const char (&text)[N]) { std::copy_n(text, N, m_Text); }

    char m_Text[N];
};

// Registers a pass class under its action.
template <class Pass, vActionName Action>
class vRegisteredPass : public vPass {
public:
    static void Register() { vPassRegistry::Register(Action.m_Text, new Pass); }
};

// Draws the elements that the culling systems pushed for it.
class vPass_RenderSceneGraph final : public vRegisteredPass<vPass_RenderSceneGraph, "RenderSceneGraph"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
    bool TakesElements() const override { return true; }
    // Without filters the pass is there for its clears.
    bool TakesAllByDefault() const override { return false; }
};

// Draws what a lamp sees, for the passes that light the scene.
class vPass_RenderShadowMap final : public vRegisteredPass<vPass_RenderShadowMap, "RenderShadowMap"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
    bool TakesElements() const override { return true; }
};

// Draws the outlines of sections, but for those that the scene's passes have drawn with their faces.
class vPass_RenderGPUSectionProfile final
    : public vRegisteredPass<vPass_RenderGPUSectionProfile, "RenderGPUSectionProfile"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
    bool TakesElements() const override { return true; }
    bool TakesAllByDefault() const override { return false; }
};

// Draws a material over the targets, or over rectangles of them.
template <vActionName Action>
class vMaterialPass final : public vRegisteredPass<vMaterialPass<Action>, Action> {
public:
    vPass::Outcome Execute(vPushContext& context, const vPassDesc& desc) override {
        return vPass::_DrawMaterial(context, desc);
    }
    bool DrawsMaterial() const override { return true; }
};

// Elements for closed shaders: they are kept in the frame record.
template <vActionName Action, bool AllByDefault = true>
class vElementPass final : public vRegisteredPass<vElementPass<Action, AllByDefault>, Action> {
public:
    vPass::Outcome Execute(vPushContext& context, const vPassDesc& desc) override {
        return vPass::_PrepareTargets(context, desc);
    }
    bool TakesElements() const override { return true; }
    bool TakesAllByDefault() const override { return AllByDefault; }
};

// Shaders, devices and markers: the pass is checked and kept in the frame record, its targets are cleared.
template <vActionName Action>
class vRecordedPass final : public vRegisteredPass<vRecordedPass<Action>, Action> {
public:
    vPass::Outcome Execute(vPushContext& context, const vPassDesc& desc) override {
        return vPass::_PrepareTargets(context, desc);
    }
};

using vPass_RenderClipMapAndData = vElementPass<"RenderClipMapAndData">;
using vPass_RenderCurveClippingData = vElementPass<"RenderCurveClippingData">;
using vPass_CreateBVH = vElementPass<"CreateBVH">;
// These work from what others hold: the boxes of the occlusion context and the structure that CreateBVH
// fills.
using vPass_Occlusion = vElementPass<"Occlusion", false>;
using vPass_TraceRays = vElementPass<"TraceRays", false>;

using vPass_RenderFullscreen = vMaterialPass<"RenderFullscreen">;
using vPass_Render2DQuad = vMaterialPass<"Render2DQuad">;

using vPass_RenderDOFBokeh = vRecordedPass<"RenderDOFBokeh">;
using vPass_ComputeShader = vRecordedPass<"ComputeShader">;
using vPass_DebugShadows = vRecordedPass<"DebugShadows">;
using vPass_DrawText = vRecordedPass<"DrawText">;
using vPass_GPUPickingReadback = vRecordedPass<"GPUPickingReadback">;
using vPass_MemoryBarrier = vRecordedPass<"MemoryBarrier">;
using vPass_OpenVRMirror = vRecordedPass<"OpenVRMirror">;
using vPass_OpenVRStencil = vRecordedPass<"OpenVRStencil">;
using vPass_OpenVRSubmit = vRecordedPass<"OpenVRSubmit">;
using vPass_OpenVRSubmitSLI = vRecordedPass<"OpenVRSubmitSLI">;
using vPass_OpenVRWaitGetPoses = vRecordedPass<"OpenVRWaitGetPoses">;
using vPass_Profiling = vRecordedPass<"Profiling">;
using vPass_SensorRootViewDecl = vRecordedPass<"SensorRootViewDeclaration">;
using vPass_SensorUpdate = vRecordedPass<"SensorUpdate">;
using vPass_SparseSyncData = vRecordedPass<"SyncSparseData">;
using vPass_TechViz = vRecordedPass<"TechViz">;

// Fills textures or buffers of the graphics core with one value.
class vPass_Clear final : public vRegisteredPass<vPass_Clear, "Clear"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

class vPass_ClearBuffer final : public vRegisteredPass<vPass_ClearBuffer, "ClearBuffer"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

// Copies from texture to texture, scaled and converted when they differ.
class vPass_Blit final : public vRegisteredPass<vPass_Blit, "Blit"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

// Makes single samples of several.
class vPass_Resolve final : public vRegisteredPass<vPass_Resolve, "Resolve"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

// Hands the picture on as it is, at the size that is asked for.
class vPass_EvalDLSS final : public vRegisteredPass<vPass_EvalDLSS, "EvalDLSS"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

class vPass_GenerateMips final : public vRegisteredPass<vPass_GenerateMips, "GenerateMips"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
};

// Runs the compute tasks of the request and of the context.
class vPass_GPGPU final : public vRegisteredPass<vPass_GPGPU, "GPGPU"> {
public:
    Outcome Execute(vPushContext& context, const vPassDesc& desc) override;
    bool TakesElements() const override { return true; }
};
