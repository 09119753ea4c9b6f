/*
 * Checks with GoogleTest how passes print themselves as JSON text, which resources they list and
 * whether vPassSystemDesc can read the text back. The Add functions hand filled passes and their
 * expected results to one loop, which clones each pass, gives the clone a frame buffer and
 * compares. PrintGroup wraps passes in a group named "Default" and GetMembers strips that wrapper,
 * so an expected text holds just the members of one pass. Texts are compared as strings, so the
 * order of members matters as much as their values. The remaining tests compare a whole layout
 * with data sources, exchange textures and print an unknown marker.
 */
#include "model/vNEPass.h"

#include <Arbor/RurTexture.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vPassSystemDesc.h>
#include <gtest/gtest.h>

#include <set>

#include "model/vNEPassDevice.h"
#include "model/vNEPassMaterial.h"
#include "model/vNEPassScene.h"
#include "model/vNEPassSystemDataSources.h"
#include "model/vNEPassSystemJSONWriter.h"
#include "model/vNEPassTransfer.h"

namespace {

using EFilter = vNEFilter::EType;
using EBinding = vNEEffectPass::EBinding;

// A "Pass" text with one group, as the factory writes it.
std::string PrintGroup(const std::vector<vNEPass*>& passes, vNEPassSystemDataSources* dataSources = nullptr) {
    // With the default null dataSources the writer has nowhere to register live values, so a pass
    // with non-constant parameters is printed with a real object.
    vNEPassSystemJSONWriter writer(dataSources);
    {
        // The inner block ends the lifetime of root and group before GetText is called. The
        // closing brackets are written when these objects go out of scope, so reading the text
        // inside the block would give it without its end.
        const auto root = writer.BeginObject();
        const auto group = writer.BeginArray("Default");
        for (vNEPass* pass : passes) {
            const auto object = writer.BeginObject();
            // Runs before Serialize and on the pass itself, not on a copy, so callers that need
            // the names as they were set must read them before printing.
            pass->ResolveEyeNames();
            pass->Serialize(writer);
        }
    }
    return std::string(writer.GetText());
}

// The members of one pass, without line breaks and indentation.
std::string GetMembers(const std::string& group) {
    std::string line;
    bool indentation = false;
    for (const char c : group) {
        // A line break starts a skipped run and blanks prolong it until the first other character.
        // Blanks inside a line stay, so "Default": followed by a break, two blanks and [ becomes
        // "Default": [ with the one blank that stood before the break.
        indentation = c == '\n' || (indentation && c == ' ');
        if (!indentation) {
            line += c;
        }
    }
    // The wrapper is cut off by length, 14 characters in front and 3 behind, and is not compared.
    // This fits a text with a single pass in the group "Default"; with two passes the braces
    // between them would remain in the result.
    const std::string_view before = R"({"Default": [{)", after = "}]}";
    return line.substr(before.size(), line.size() - before.size() - after.size());
}

std::string PrintMembers(vNEPass& pass) {
    return GetMembers(PrintGroup({&pass}));
}

// One pass with its expected results. It owns the pass through a unique_ptr, so a case can be
// moved but not copied.
struct vCase {
    std::unique_ptr<vNEPass> m_Pass;
    // The members as GetMembers returns them: without wrapper, line breaks and indentation, in
    // printing order.
    std::string m_Text;
    // An unset name that is still listed shows up as a lone blank, so the number of blanks is
    // significant: two blanks alone mean two empty names.
    std::string m_Resources = {};  // each with a blank behind it
    bool m_AcceptsClear = false;
};

// Builds a pass from the trailing constructor arguments and then lets fill set its fields, so fill
// overrides what the constructor chose. As fill is a plain function pointer, the lambdas handed in
// must not capture anything. TPass has to be named by the caller, which also gives the generic
// lambdas their parameter type.
template <typename TPass, typename... TArguments>
std::unique_ptr<vNEPass> Make(void (*fill)(TPass&), TArguments... arguments) {
    auto pass = std::make_unique<TPass>(arguments...);
    fill(*pass);
    return pass;
}

// What every pass prints.
std::string Base(const std::string& name) {
    // No case sets a GPU mask or a color mode, so the defaults 0 and Linear are fixed here. Other
    // values are covered by the frame test below.
    return R"("Name": ")" + name + R"(","GPUMask": 0,"ColorMode": "Linear")";
}

// What those print that draw into their frame buffer.
std::string Drawing(const std::string& name) {
    // The targets are those the loop adds to the clone, not something a case sets. The color
    // target is added as "BackBufferColor" but printed as "BackBuffer".
    return Base(name) + R"(,"DepthStencilTarget": "Z","DepthStencilTargetSlice": 0,)"
                        R"("RenderTargets": ["BackBuffer"],"RenderTargetSlices": [0])";
}

// Expected even where a case sets no option itself. Options are printed sorted by name, so a pass
// with a further option needs its own list, as RenderGPUSectionProfile does.
const std::string s_DrawOptions =
    R"("ShaderOptions": [{"Name": "UseFragmentStage","Value": 1},{"Name": "UseVertexStage","Value": 1}],)";
const std::string s_ComputeOptions = R"("ShaderOptions": [{"Name": "UseComputeStage","Value": 1}],)";

// Every action, in a frame buffer with the depth target "Z" and the back buffer.
template <typename TAdd>
void AddSceneCases(TAdd add) {
    // The slot 0x80000000 is printed as a signed 32-bit number, -2147483648. The filters appear
    // twice, as a list and as the end of the name, and the bound resource is listed after the two
    // targets.
    add({Make<vNEPassRenderSceneGraph>([](auto& pass) {
             pass.SetRequireOcclusion();
             pass.SetRequireGPUPicking();
             pass.EnableSampleShading();
             pass.EnableVRS(3);
             pass.SetLineStyle(2, 1, 0xFFFF, false);
             pass.AddResourceBinding("B", EBinding::Image, 0x80000000);
             pass.AddFilter(EFilter::Opaque);
             pass.AddFilter(EFilter::Edge);
         }),
         R"("Action": "RenderSceneGraph","RequireOcclusion": true,"RequireGPUPicking": true,"LineWidth": 2,)"
         R"("LineStippleFactor": 1,"LineStipplePattern": 65535,"LineStippleEnable": false,)"
         R"("SampleShadingEnable": true,"VRSEnable": true,"VRSShadingRate": 3,"Sort": "",)"
         R"("ResourcesBinding": [{"Name": "B","Type": "Image","Slot": -2147483648}],)"
         R"("Filters": ["Opaque", "Edge"],)" +
             Drawing("RenderSG : Opaque Edge"),
         "Z BackBufferColor B ", true});
    // The name is put together from shadow index 1, cascade split 3 and the filter, giving "L1C3
    // Opaque".
    add({Make<vNEPassRenderShadowMap>([](auto& pass) {
             pass.m_Resolution = 512;
             pass.m_ShadowIndex = 1;
             pass.m_CascadeSplitIndex = 3;
             pass.m_ShadowMatrices = "M";
             pass.AddFilter(EFilter::Opaque);
         }),
         R"("Action": "RenderShadowMap","Resolution": 512,"BackFaceCulling": "","DepthBias": 0,)"
         R"("DepthSlopeFactor": 0,"ShadowIndex": 1,"NbCascades": 0,"CascadeSplitIndex": 3,"NbLayer": 0,)"
         R"("ShadowMatrices": "M","Sort": "","Filters": ["Opaque"],)" +
             Drawing("RenderShadowMap L1C3 Opaque"),
         "M Z BackBufferColor "});
    // With nothing set, the name shrinks to "L0" and the "Filters" member is left out. The unset
    // shadow matrices are still listed as a resource, hence the leading blank.
    add({Make<vNEPassRenderShadowMap>([](auto&) {}),
         R"("Action": "RenderShadowMap","Resolution": 0,"BackFaceCulling": "","DepthBias": 0,)"
         R"("DepthSlopeFactor": 0,"ShadowIndex": 0,"NbCascades": 0,"CascadeSplitIndex": 0,"NbLayer": 0,)"
         R"("ShadowMatrices": "","Sort": "",)" +
             Drawing("RenderShadowMap L0"),
         " Z BackBufferColor "});
    // The buffer "B" is printed but is not expected among the resources.
    add({Make<vNEPassRenderGPUSectionProfile>([](auto& pass) { pass.m_BufferName = "B"; }, "Profile"),
         R"("Action": "RenderGPUSectionProfile","NbMaxPts": 0,"BufferName": "B","LineWidth": 0,)"
         R"("LineStippleFactor": 0,"LineStipplePattern": 0,"LineStippleEnable": false,"Color": [1, 1, 1, 1],)"
         R"("Sort": "","ShaderOptions": [{"Name": "DoNotUseWorldViewMatrix","Value": 1},)"
         R"({"Name": "UseFragmentStage","Value": 1},{"Name": "UseVertexStage","Value": 1}],)" +
             Drawing("Profile"),
         "Z BackBufferColor ", true});
    // The last two constructor arguments become the camera indices, printed unsigned, so -1 reads
    // 4294967295. Here the color target keeps its name "BackBufferColor" in the text, so Drawing
    // can't be used. The frame buffer is not listed as a resource.
    add({Make<vNEPassOcclusion>(
             [](auto& pass) {
                 pass.m_DepthLeft = "BackBufferZ_Left";
                 pass.m_DepthRight = "BackBufferZ_Right";
                 pass.m_ColorLeft = "C";
             },
             "Occlusion", true, 4, -1),
         R"("Action": "Occlusion","ColorLeft": "C","DepthLeft": "BackBufferLeft","DepthRight": "BackBufferRight",)"
         R"("Mode": 0,"DebugBox": true,"TechniqueSuffix": "","CameraIndices": [4, 4294967295],)" +
             Base("Occlusion") +
             R"(,"DepthStencilTarget": "Z","DepthStencilTargetSlice": 0,)"
             R"("RenderTargets": ["BackBufferColor"],"RenderTargetSlices": [0])",
         "BackBufferZ_Left BackBufferZ_Right C "});
    add({Make<vNEPassCreateBVH>([](auto& pass) { pass.SetRequireRTMaterial(); }, "Scene"),
         R"("Action": "CreateBVH","AS": "Scene","RequireRTMaterial": true,)" + Drawing("CreateBVH")});
    // Accepting a clear does not depend on listing the frame buffer: this pass does the former
    // without the latter.
    add({Make<vNEPassGPGPU>([](auto&) {}), R"("Action": "GPGPU",)" + s_ComputeOptions + Drawing("GPGPU"), "",
         true});
    add({Make<vNEPassProfiling>([](auto& pass) { pass.m_FontAtlas = "F"; }),
         R"("Action": "Profiling","FontAtlas": "F",)" + Drawing("Profiling"), "Z BackBufferColor ", true});
    add({Make<vNEPassRenderClipMapAndData>([](auto&) {}, "Clip"),
         R"("Action": "RenderClipMapAndData",)" + Drawing("Clip"), "", true});
    add({Make<vNEPassRenderCurveClippingData>([](auto& pass) { pass.m_CurveClippingData = "D"; }),
         R"("Action": "RenderCurveClippingData",)" + Drawing("CurveClipping") +
             R"(,"CurveClippingData": "D")",
         "D "});
}

template <typename TAdd>
void AddMaterialCases(TAdd add) {
    // Without coordinates the action is RenderFullscreen, and without a constructor name the
    // material name serves as the name. "BackBufferColor" is listed twice, once as target and once
    // as input, so duplicates are kept in the list.
    add({Make<vNEPassRenderFullscreen>([](auto& pass) {
             pass.m_MaterialName = "M";
             pass.m_InstanceTechnique = "T";
             pass.SetEffect("E", "T", "P");
             pass.AddInput("BackBufferColor");
             pass.SetTexture("s_ZMap", "BackBufferZ");
         }),
         R"("PassStates": {"Effect": "E","Technique": "T","Pass": "P"},"Action": "RenderFullscreen",)"
         R"("MaterialName": "M","InstanceTechnique": "T",)"
         R"("MaterialParameters": [{"Name": "s_ZMap","Type": "Texture","Value": "BackBufferZ"}],)"
         R"("Inputs": ["BackBuffer"],)" +
             s_DrawOptions + Drawing("M"),
         "Z BackBufferColor BackBufferColor BackBufferZ ", true});
    // Coordinates turn the action into Render2DQuad; two rectangles print as eight numbers in one
    // flat array with a count of 2. The effect has no technique here, and the text then has no
    // "PassStates" at all.
    add({Make<vNEPassRenderFullscreen>(
             [](auto& pass) {
                 pass.SetEffect("E", "", "P");
                 pass.m_Coordinates = {{0, 0, 1, 0.5}, {0, 0.5, 1, 1}};
             },
             "Quad"),
         R"("Action": "Render2DQuad","Coordinates": [0, 0, 1, 0.5, 0, 0.5, 1, 1],"CoordinatesCount": 2,)"
         R"("MaterialName": "",)" +
             s_DrawOptions + Drawing("Quad"),
         "Z BackBufferColor ", true});
    // The bokeh mode outweighs the coordinates: the action becomes RenderDOFBokeh and the
    // rectangle is not printed.
    add({Make<vNEPassRenderFullscreen>(
             [](auto& pass) {
                 pass.m_Coordinates = {{0, 0, 1, 1}};
                 pass.m_DOFBokehMode = 2;
             },
             "Bokeh"),
         R"("Action": "RenderDOFBokeh","MaterialName": "",)" + s_DrawOptions + Drawing("Bokeh"),
         "Z BackBufferColor ", true});
    add({Make<vNEPassComputeShader>([](auto& pass) {
             pass.m_MaterialName = "M";
             pass.m_LocalSize = {16, 16, 1};
             pass.AddInput("I");
         }),
         R"("Action": "ComputeShader","GroupSize": [0, 0, 0],"LocalSize": [16, 16, 1],"MaterialName": "M",)"
         R"("Inputs": ["I"],)" +
             s_ComputeOptions + Drawing("M"),
         "I "});
    // The output "O" is printed, yet the expected resource list is empty.
    add({Make<vNEPassTraceRays>(
             [](auto& pass) {
                 pass.m_MaterialName = "M";
                 pass.m_RaytraceOutput = "O";
             },
             "Scene", true),
         R"("Action": "TraceRays","RaytraceOutput": "O","AS": "Scene","PushMaterials": false,)"
         R"("PartialPrepare": true,"Dump": false,"MaterialName": "M",)" +
             Drawing("M")});
}

template <typename TAdd>
void AddTransferCases(TAdd add) {
    // The two flags choose the kind: both false is a blit, the first gives a resolve, the second a
    // copy. An empty name is replaced by one built from source and destination. Zones are printed
    // as their corners, unlike the viewport in the frame test, and the mask 0xFFFFFFFF is printed
    // as -1.
    add({Make<vNEPassBlit>(
             [](auto& pass) {
                 pass.m_Source = "A";
                 pass.m_Destination = "BackBufferColor";
                 pass.m_SourceZone = {0, 0, 64, 32};
                 pass.m_DestinationZone = {8, 8, 72, 40};
                 pass.m_SourceGPU = 1;
                 pass.m_DestinationGPUMask = 0xFFFFFFFF;
                 pass.m_SourceSlice = 1;
                 pass.m_DestinationSlice = 2;
             },
             "", false, false),
         R"("Action": "Blit","Filter": "Linear","SrcGPU": 1,"DstGPUMask": -1,"SrcZone": [0, 0, 64, 32],)"
         R"("DstZone": [8, 8, 72, 40],)" +
             Base("Blit from A to BackBuffer") +
             R"(,"SrcSlice": 1,"DstSlice": 2,"Src": "A","Dst": "BackBuffer")",
         "A BackBufferColor "});
    // Source and destination are unset but still listed, giving two blanks, and the built name has
    // gaps where they would stand. Unset zones are left out of the text.
    add({Make<vNEPassBlit>([](auto& pass) { pass.m_AllSlices = true; }, "", false, true),
         R"("Action": "Blit","Filter": "Linear","IsCopy": true,"AllSlices": true,)" + Base("Copy from  to ") +
             R"(,"Src": "","Dst": "")",
         "  "});
    add({Make<vNEPassBlit>([](auto& pass) { pass.m_Source = "A"; }, "", true, false),
         R"("Action": "Resolve",)" + Base("Resolve from A to ") + R"(,"Src": "A","Dst": "")", "A  "});
    // Shares the action name "Resolve" with the blit above but prints its slices even when they
    // are 0.
    add({Make<vNEPassResolve>(
             [](auto& pass) {
                 pass.m_Source = "A";
                 pass.m_Destination = "B";
             },
             "R"),
         R"("Action": "Resolve",)" + Base("R") + R"(,"Src": "A","Dst": "B","SrcSlice": 0,"DstSlice": 0)",
         "A B "});
    // Depth and stencil cleared together share the member "DepthStencilTargets". The next two
    // cases clear one of them alone and get "DepthTargets" or "StencilTargets" instead.
    add({Make<vNEPassClear>([](auto& pass) { pass.m_Stencil = 5; }),
         R"("Action": "Clear","ClearColor": [1, 1, 1, 1],"ClearZ": 1,"StencilRef": 5,"Slice": 0,)" +
             Base("ClearQuad : Color Depth Stencil") +
             R"(,"DepthStencilTargets": ["Z"],"RenderTargets": ["BackBuffer"])"});
    add({Make<vNEPassClear>([](auto& pass) {
             pass.m_Flags = vNEPassClear::Depth;
             pass.m_Slice = vNEPassClear::s_AllSlices;
         }),
         R"("Action": "Clear","ClearZ": 1,"Slice": -1,)" + Base("ClearQuad : Depth") +
             R"(,"DepthTargets": ["Z"])"});
    // With a multiview slice count of 2, the slice is printed as 0 although it was set to 5.
    add({Make<vNEPassClear>([](auto& pass) {
             pass.m_Flags = vNEPassClear::Stencil;
             pass.m_MultiviewSliceCount = 2;
             pass.m_Slice = 5;
         }),
         R"("Action": "Clear","StencilRef": 0,"MultiviewSliceCount": 2,"Slice": 0,)" +
             Base("ClearQuad : Stencil") + R"(,"StencilTargets": ["Z"])"});
    // The C++ type of the value selects the printed type: -1 is an int and 0xFFFFFFFF in the next
    // case is unsigned. Both print the value -1, so only "Type" tells them apart.
    add({std::make_unique<vNEPassClearBuffer>("B", -1, 4),
         R"("Action": "ClearBuffer",)" + Base("Clear Buffer") +
             R"(,"Buffer": "B","Offset": 4,"Type": "Int","Value": -1)"});
    add({std::make_unique<vNEPassClearBuffer>("B", 0xFFFFFFFF, 0),
         R"("Action": "ClearBuffer",)" + Base("Clear Buffer") +
             R"(,"Buffer": "B","Offset": 0,"Type": "UInt","Value": -1)"});
    // 0x4011 has bits 0, 4 and 14 set, and one name is printed for each set bit.
    add({std::make_unique<vNEPassBarrier>(0x4011, "Wait"),
         R"("Action": "MemoryBarrier",)" + Base("Wait") +
             R"(,"Barrier": ["VertexAttrib", "ShaderImageAccess", "TextureBarrier"])"});
    add({Make<vNEPassGenerateMips>([](auto& pass) { pass.m_Texture = "T"; }, "Mips"),
         R"("Action": "GenerateMips",)" + Base("Mips") + R"(,"Texture": "T")", "T "});
}

template <typename TAdd>
void AddDeviceCases(TAdd add) {
    // The unset exposure map is printed as an empty string but leaves no blank in the resource
    // list, unlike the unset names of a blit.
    add({Make<vNEPassEvalDLSS>([](auto& pass) {
             pass.m_DLSS = "F";
             pass.m_InputColorMap = "C";
             pass.m_InputDepthMap = "D";
             pass.m_InputMotionVectorMap = "V";
             pass.m_OutputUpscaledMap = "O";
         }),
         R"("Action": "EvalDLSS","DLSS": "F","InputColorMap": "C","InputDepthMap": "D",)"
         R"("InputMotionVectorMap": "V","InputExposureMap": "","OutputUpscaledMap": "O",)" +
             Base("EvalDLSS"),
         "C D V O "});
    add({Make<vNEPassGPUPickingReadback>([](auto& pass) { pass.m_GPUPickingMap = "P"; }),
         R"("Action": "GPUPickingReadback","GPUPickingMap": "P","BackbufferScale": 1,)" +
             Base("GPUPickingReadback"),
         "P "});
    add({Make<vNEPassSyncSparseData>([](auto& pass) { pass.m_SparseComputedMipmapData = "S"; }),
         R"("Action": "SyncSparseData",)" + Base("SyncSparseData") + R"(,"SparseComputedMipmapData": "S")"});
    // The constructor takes the shadows first, while the text has the cascades first.
    add({std::make_unique<vNEPassDebugShadows>(std::vector{1, 2}, std::vector{3}),
         R"("Action": "DebugShadows","CascadeIDs": [3],"ShadowIDs": [1, 2],)" + Drawing("DebugShadows"),
         "Z BackBufferColor "});
    // Empty lists are treated differently: the cascades disappear from the text, the shadows
    // remain as [].
    add({std::make_unique<vNEPassDebugShadows>(std::vector<int>(), std::vector<int>()),
         R"("Action": "DebugShadows","ShadowIDs": [],)" + Drawing("DebugShadows"), "Z BackBufferColor "});
    add({std::make_unique<vNEPassDrawText>(),
         R"("Action": "DrawText","FontAtlas": "fontAtlas","Text": "default","Position": [0, 0],"Scale": 1,)"
         R"("Anchor": "BottomLeft","Color": [0, 0, 0, 1],"BackgroundColor": [0, 0, 0, 0],)"
         R"("RenderTargets": ["BackBuffer"],)" +
             Base("Draw Text")});
    add({std::make_unique<vNEPassTechViz>(vNEPassTechViz::EndMainViewpoint),
         R"("Action": "TechViz","Type": "EndMainViewpoint",)" + Base("TechViz")});
    add({std::make_unique<vNEPassOpenVRMirror>("L", "R", "F", false, true),
         R"("Action": "OpenVRMirror","Left": "L","Right": "R","Feedback": "F","SLI": false,"SideBySide": true,)" +
             Base("OpenVR - Mirror Window")});
    add({Make<vNEPassOpenVRStencil>([](auto& pass) { pass.m_Eye = 1; }, "Stencil"),
         R"("Action": "OpenVRStencil","DepthStencilTarget": "Z","Eye": "Right",)" + Base("Stencil"),
         "Z BackBufferColor "});
    // Without SLI the high resolution name is neither printed nor listed. The list holds five
    // names, the left one and four empty ones, hence the five blanks at its end.
    add({Make<vNEPassOpenVRSubmit>(
             [](auto& pass) {
                 pass.m_Left = "BackBufferColor_Left";
                 pass.m_LeftHighRes = "unused";
             },
             "Submit"),
         R"("Action": "OpenVRSubmit","Left": "BackBufferLeft","Right": "","DepthLeft": "","DepthRight": "",)"
         R"("Feedback": "","UseOpenXR": false,"UseVarjo": false,)" +
             Base("Submit"),
         "BackBufferColor_Left     "});
    // SLI changes the action name and adds the four high resolution members. The list then has
    // nine names: four empty, "H", three empty and "F".
    add({Make<vNEPassOpenVRSubmit>(
             [](auto& pass) {
                 pass.m_LeftHighRes = "H";
                 pass.m_Feedback = "F";
                 pass.m_SLI = pass.m_UseVarjo = true;
             },
             "Submit"),
         R"("Action": "OpenVRSubmitSLI","Left": "","Right": "","DepthLeft": "","DepthRight": "",)"
         R"("LeftHighRes": "H","RightHighRes": "","DepthLeftHighRes": "","DepthRightHighRes": "",)"
         R"("Feedback": "F","UseOpenXR": false,"UseVarjo": true,)" +
             Base("Submit"),
         "    H    F "});
    add({Make<vNEPassOpenVRWaitGetPoses>([](auto& pass) { pass.m_SensorMode = 2; }, "Wait"),
         R"("Action": "OpenVRWaitGetPoses","SensorMode": 2,)" + Base("Wait")});
    add({Make<vNEPassSensorRootViewDeclaration>(
             [](auto& pass) {
                 pass.m_CameraIndex = 2;
                 pass.m_SensorCameraIndex = 1;
             },
             "Root"),
         R"("Action": "SensorRootViewDeclaration","CameraIndex": 2,"ViewIndex": 0,"SensorCameraIndex": 1,)"
         R"("CameraIndex": 2,)" +
             Base("Root")});
    add({std::make_unique<vNEPassSensorUpdate>("Update"), R"("Action": "SensorUpdate",)" + Base("Update")});
}

}  // namespace

// Runs the same checks on a clone of each case, so a member that Clone failed to carry over would
// show up as a wrong text.
TEST(vNEPass, EveryActionPrintsItsText) {
    std::vector<vCase> cases;
    const auto add = [&](vCase added) { cases.push_back(std::move(added)); };
    AddSceneCases(add);
    AddMaterialCases(add);
    AddTransferCases(add);
    AddDeviceCases(add);
    // A set, because several cases share an action, such as the three clears.
    std::set<std::string> actions;
    for (const vCase& expected : cases) {
        // Adds the expected text to failure messages, which shows which case of the loop failed.
        SCOPED_TRACE(expected.m_Text);
        const std::unique_ptr<vNEPass> pass = expected.m_Pass->Clone();
        // The camera index is handed to the clone explicitly; the SensorRootViewDeclaration case
        // expects its 2 in the text.
        pass->m_CameraIndex = expected.m_Pass->m_CameraIndex;
        pass->m_FBO.AddRenderTarget(4, "BackBufferColor", 0);
        pass->m_FBO.SetDepthStencilTarget("Z", 0);
        EXPECT_EQ(pass->AcceptsClear(), expected.m_AcceptsClear);
        std::vector<std::string> names;
        // Done before PrintGroup resolves the eye names, so the expected lists hold names as they
        // were set, such as "BackBufferZ_Left", while the text has "BackBufferLeft".
        pass->ListResources(names);
        std::string resources;
        for (const std::string& name : names) {
            resources += name + ' ';
        }
        EXPECT_EQ(resources, expected.m_Resources);

        const std::string text = PrintGroup({pass.get()});
        EXPECT_EQ(GetMembers(text), expected.m_Text);

        vPassSystemDesc desc;
        // The asserts leave the test on failure, since the lines below index into the group and
        // its first pass.
        ASSERT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(desc, text.c_str()));
        ASSERT_EQ(desc.GetGroup(0)->GetPasses().size(), 1u);
        const vPassDesc& read = desc.GetGroup(0)->GetPasses()[0];
        EXPECT_EQ(read.GetName(), pass->m_Name);
        actions.emplace(read.GetAction());
    }
    // A new action needs a case above and a higher count here; a further case for a known action
    // leaves the count as it is.
    EXPECT_EQ(actions.size(), 33u);
}

// Prints two passes into one group and compares the text with its full layout, including the line
// breaks that GetMembers would remove.
TEST(vNEPass, AFramePrintsStampsParametersAndOptions) {
    vNEPassRenderSceneGraph scene("Scene");
    scene.AddFilter(EFilter::Opaque);
    // The value is dropped from the list as well as from the name, which becomes "Scene Opaque".
    // The required filter gets a list of its own and does not enter the name.
    scene.AddFilter(static_cast<EFilter>(99));  // no filter
    scene.AddRequiredFilter(EFilter::ShadowsCaster);
    scene.SetEffect("NESceneEffectEx", "Opaque", "Default");
    scene.m_Sort = "StateSort";
    // Setting "b" twice keeps one entry with the last value, 65535. The names are case-sensitive
    // and sorted with capitals first: A, a, b.
    scene.SetShaderOption("b", 1);
    scene.SetShaderOption("a", 2);
    scene.SetShaderOption("A", 3);
    scene.SetShaderOption("b", 65535);
    scene.SetShaderOption("removed", 1);
    scene.RemoveShaderOption("removed");
    // With flags 6 the text gets the depth and the stencil value but no clear color.
    scene.SetClear(6, {0, 0, 0, 0}, 0.5f, 7);
    // Given as corners but printed as origin, size and depth range: 110 - 10 = 100 wide and 70 -
    // 20 = 50 high, then 0 and 1.
    scene.SetViewport({10, 20, 110, 70});
    scene.m_PassFilter = 14;
    scene.m_CameraIndex = 3;
    scene.m_ColorMode = 2;
    scene.m_GPUMask = 0xFFFFFFFF;
    // No depth target is set, so its name is missing from the text and its slice is printed as -1.
    scene.m_FBO.AddRenderTarget(4, "BackBufferColor_Left", 0);

    vNEPassRenderFullscreen effect;
    effect.m_MaterialName = "Effect";
    effect.m_Coordinates = {{0, 0, 1, 0.5f}};
    KelRurParameters& parameters = effect.m_Parameters;
    // A constant parameter is printed with its value. As an RGB color it loses its fourth
    // component and becomes a Float3.
    parameters.SetParamColorRGB("u_Color", {0.5f, 0.25f, 1, 0}, KelRurParameters::s_Constant);
    // Without the constant flag the text holds the name of a data source instead of the value,
    // which is looked up further down.
    parameters.SetParamColorRGBA("u_Live", {0.5f, 0.25f, 1, 0}, 0);
    // This parameter is not expected in the printed text.
    parameters.SetParamPosition("position", {1, 2, 3}, KelRurParameters::s_Constant);
    // Switched-on options go to "ShaderOptions", sorted in with the stages, not to the material
    // parameters. Of 0x10002 the low 16 bits are printed, which is 2. The option switched off
    // below is left out.
    parameters.SetParamShaderOption("ON", true, 0x10002, 0);
    parameters.SetParamShaderOption("OFF", false, 1, 0);
    parameters.SetParamVector2D("u_Size", {4, 8}, KelRurParameters::s_Constant);
    parameters.SetParamState("u_Count", 3, KelRurParameters::s_Constant);
    parameters.SetParamBool("u_Flag", true, KelRurParameters::s_Constant);
    // A texture given as an object has no path to print, so it becomes a data source despite the
    // constant flag. A texture given by name prints that name as its value, as in the fullscreen
    // case above.
    parameters.SetParamTexture("s_Map", IRurTexturePtr(new RurTexture), KelRurParameters::s_Constant);

    vNEPassSystemDataSources dataSources;
    const std::string text = PrintGroup({&scene, &effect}, &dataSources);
    EXPECT_EQ(text, R"({
 "Default": 
 [
  {
   "Action": "RenderSceneGraph",
   "PassStates": 
   {
    "Effect": "NESceneEffectEx",
    "Technique": "Opaque",
    "Pass": "Default"
   },
   "Sort": "StateSort",
   "Filters": ["Opaque"],
   "RequiredFilters": ["ShadowsCaster"],
   "ShaderOptions": 
   [
    {"Name": "A","Value": 3},
    {"Name": "a","Value": 2},
    {"Name": "b","Value": 65535}
   ],
   "ClearZ": 0.5,
   "StencilRef": 7,
   "SkipFlag": 14,
   "CameraIndex": 3,
   "Viewport": [10, 20, 100, 50, 0, 1],
   "Name": "Scene Opaque",
   "GPUMask": -1,
   "ColorMode": "SRGB",
   "DepthStencilTargetSlice": -1,
   "RenderTargets": ["BackBufferLeft"],
   "RenderTargetSlices": [0]
  },
  {
   "Action": "Render2DQuad",
   "Coordinates": [0, 0, 1, 0.5],
   "CoordinatesCount": 1,
   "MaterialName": "Effect",
   "MaterialParameters": 
   [
    {"Name": "u_Color","Type": "Float3","Value": [0.5, 0.25, 1]},
    {"Name": "u_Live","Type": "Float4","DataSource": "DataSource0_u_Live"},
    {"Name": "u_Size","Type": "Float2","Value": [4, 8]},
    {"Name": "u_Count","Type": "Int","Value": 3},
    {"Name": "u_Flag","Type": "Bool","Value": true
    },
    {"Name": "s_Map","Type": "Texture","DataSource": "DataSource0_s_Map"}
   ],
   "ShaderOptions": 
   [
    {"Name": "ON","Value": 2},
    {"Name": "UseFragmentStage","Value": 1},
    {"Name": "UseVertexStage","Value": 1}
   ],
   "Name": "Effect",
   "GPUMask": 0,
   "ColorMode": "Linear",
   "DepthStencilTargetSlice": -1
  }
 ]
})");

    uint32_t type = 0;
    const void* value = nullptr;
    vTextureResource* texture = nullptr;
    // The hash takes the two parts separately, while the text joins them with an underscore. This
    // shows that printing registered the live value under the name that the text refers to.
    ASSERT_TRUE(
        dataSources.Find(vNEPassSystemDataSources::Hash("DataSource0", "u_Live"), type, value, texture));
    EXPECT_EQ(type, vNEPassSystemDataSources::eFloat4);
    // The second component of u_Live, read while the pass and the data sources still exist. 0.25
    // is exact as a float, so a plain comparison works.
    EXPECT_EQ(static_cast<const float*>(value)[1], 0.25f);

    vPassSystemDesc desc;
    ASSERT_TRUE(vPassSystemDesc::ReadLayersConfigFromBuffer(desc, text.c_str()));
    EXPECT_EQ(desc.GetGroup(0)->GetPasses().size(), 2u);
}

// Takes the textures out of a pass, renames one and puts them back, and checks that other
// parameters are unaffected.
TEST(vNEPass, TexturesAreExchangedByParameter) {
    vNEPassRenderFullscreen pass;
    pass.m_Parameters.SetParamValue("u_Ratio", 1, 0);
    pass.SetTexture("s_Map", "wood.png");

    KelRurParameters textures;
    // Only the texture is handed out; u_Ratio stays behind, so the count is 1.
    pass.GetTextureParameters(textures);
    EXPECT_EQ(textures.GetParamNumber(), 1u);

    textures.SetParamTexture("s_Map", "TextureFile0", 0);
    // Matches by parameter name, so "s_Map" is replaced and not added. The pass still has two
    // parameters afterwards, and the old file name is no longer listed.
    pass.SetTextureParameters(textures);
    std::vector<std::string> names;
    pass.ListResources(names);
    EXPECT_EQ(names, std::vector<std::string>{"TextureFile0"});
    EXPECT_EQ(pass.m_Parameters.GetParamNumber(), 2u);
}

TEST(vNEPass, AnUnknownMarkerIsReported) {
    // 6 is a value without a marker name; it is still printed, as "Unknown", instead of being left
    // out.
    vNEPassTechViz pass(6);
    EXPECT_NE(PrintMembers(pass).find(R"("Type": "Unknown")"), std::string::npos);
    // The count is exact, so it requires that printing reports once and that the list holds
    // nothing else.
    EXPECT_EQ(KelReports::GetAll().size(), 1u);
}
