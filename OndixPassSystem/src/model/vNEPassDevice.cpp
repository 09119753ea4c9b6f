/*
 * Writes as JSON the passes that deal with the device and the finished frame rather than with the
 * scene: upscaling, read-backs, overlays, headset and sensor steps. Each Serialize here starts
 * with the Action key, adds the pass's own members and calls vNEPass::Serialize once for the
 * common ones. ResolveEyeNames has to run first, because Serialize prints the names as they stand
 * at that moment. ListResources reads the same members independently of the text, so a new texture
 * member must be added to each method that concerns it.
 */
#include "model/vNEPassDevice.h"

#include <Trowel/KelChecks.h>

#include "model/vNEPassSystemJSONWriter.h"

void vNEPassEvalDLSS::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "EvalDLSS");
    writer.AddString("DLSS", m_DLSS);
    writer.AddString("InputColorMap", m_InputColorMap);
    writer.AddString("InputDepthMap", m_InputDepthMap);
    writer.AddString("InputMotionVectorMap", m_InputMotionVectorMap);
    writer.AddString("InputExposureMap", m_InputExposureMap);
    writer.AddString("OutputUpscaledMap", m_OutputUpscaledMap);
    vNEPass::Serialize(writer);
}

void vNEPassEvalDLSS::ListResources(std::vector<std::string>& names) const {
    names.insert(names.end(), {m_InputColorMap, m_InputDepthMap, m_InputMotionVectorMap});
    // Exposure is the one input that may be missing. Serialize passes its key to the writer even
    // then, but here an empty name would enter the list as if it were a resource.
    if (!m_InputExposureMap.empty()) {
        names.push_back(m_InputExposureMap);
    }
    names.push_back(m_OutputUpscaledMap);
}

// Replaces the base version without calling it, so the picking map is the only name that changes.
void vNEPassGPUPickingReadback::ResolveEyeNames() {
    ResolveEyeName(m_GPUPickingMap);
}

void vNEPassGPUPickingReadback::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "GPUPickingReadback");
    writer.AddString("GPUPickingMap", m_GPUPickingMap);
    writer.AddFloat("BackbufferScale", m_BackBufferScale);
    vNEPass::Serialize(writer);
}

void vNEPassGPUPickingReadback::ListResources(std::vector<std::string>& names) const {
    names.push_back(m_GPUPickingMap);
}

void vNEPassSyncSparseData::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "SyncSparseData");
    vNEPass::Serialize(writer);
    // Comes after the common members, unlike the own members of the passes above, so its place in
    // the text is behind theirs.
    writer.AddString("SparseComputedMipmapData", m_SparseComputedMipmapData);
}

// Both lists have the same type, so swapped arguments would still compile. Callers give the
// shadows first, while the members are initialised in their declared order, cascades first.
vNEPassDebugShadows::vNEPassDebugShadows(std::vector<int32_t> shadowIDs, std::vector<int32_t> cascadeIDs)
    : vNEPassAction("DebugShadows"), m_CascadeIDs(std::move(cascadeIDs)), m_ShadowIDs(std::move(shadowIDs)) {}

void vNEPassDebugShadows::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "DebugShadows");
    // Without cascades the key is left out altogether; ShadowIDs goes to the writer even when it
    // is empty.
    if (!m_CascadeIDs.empty()) {
        writer.AddIntArray("CascadeIDs", m_CascadeIDs);
    }
    writer.AddIntArray("ShadowIDs", m_ShadowIDs);
    vNEPass::Serialize(writer);
    // Here the frame buffer itself writes its description, behind the common members, where
    // DrawText settles for the names of the colour targets.
    m_FBO.Serialize(writer);
}

void vNEPassDebugShadows::ListResources(std::vector<std::string>& names) const {
    m_FBO.CollectTargetNames(names);
}

void vNEPassDrawText::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "DrawText");
    writer.AddString("FontAtlas", m_FontAtlas);
    writer.AddString("Text", m_Text);
    writer.AddFloatArray("Position", m_Position);
    writer.AddFloat("Scale", m_Scale);
    writer.AddString("Anchor", m_Anchor);
    writer.AddFloatArray("Color", m_Color);
    writer.AddFloatArray("BackgroundColor", m_BackgroundColor);
    _SerializeRenderTargets(writer);
    vNEPass::Serialize(writer);
}

// Builds a new pass from the marker alone instead of copying this one, which is why the class does
// not use vNEPassAction. A name or viewport set on the original is lost; the constructor gives the
// clone the name "TechViz" again.
std::unique_ptr<vNEPass> vNEPassTechViz::Clone() const {
    return std::make_unique<vNEPassTechViz>(m_Marker);
}

void vNEPassTechViz::Serialize(vNEPassSystemJSONWriter& writer) {
    // Indexed by EMarker, so the order must match the enum: 0 gives "BeginViewpoint", 5 gives
    // "EndMainViewpoint". A new marker needs its entry at the same position.
    static constexpr const char* markers[] = {"BeginViewpoint",          "EndViewpoint",
                                              "BeginWatermarkViewpoint", "EndWatermarkViewpoint",
                                              "BeginMainViewpoint",      "EndMainViewpoint"};
    // The constructor takes a plain number, so it may lie outside the enum. With 6 or more the
    // check is reported and the type is written as "Unknown", which keeps the index from running
    // past the table.
    const bool known = m_Marker < std::size(markers);
    if (!known) {
        Check_TRUE_Failed__("0");
    }
    writer.AddString("Action", "TechViz");
    writer.AddString("Type", known ? markers[m_Marker] : "Unknown");
    vNEPass::Serialize(writer);
}

// The members are private and have no setters, so what is given here is final. The two flags stand
// side by side as plain bools; mind their order in calls.
vNEPassOpenVRMirror::vNEPassOpenVRMirror(std::string left, std::string right, std::string feedback, bool sli,
                                         bool sideBySide)
    : vNEPassAction("OpenVR - Mirror Window"),
      m_Left(std::move(left)),
      m_Right(std::move(right)),
      m_Feedback(std::move(feedback)),
      m_SLI(sli),
      m_SideBySide(sideBySide) {}

void vNEPassOpenVRMirror::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "OpenVRMirror");
    writer.AddString("Left", m_Left);
    writer.AddString("Right", m_Right);
    writer.AddString("Feedback", m_Feedback);
    writer.AddBool("SLI", m_SLI);
    writer.AddBool("SideBySide", m_SideBySide);
    vNEPass::Serialize(writer);
}

void vNEPassOpenVRStencil::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "OpenVRStencil");
    // The only target that goes into the text under a key of this pass, although ListResources
    // collects all the names that the frame buffer offers.
    writer.AddString("DepthStencilTarget", m_FBO.GetDepthStencilTarget());
    writer.AddString("Eye", m_Eye == 0 ? "Left" : "Right");
    vNEPass::Serialize(writer);
}

void vNEPassOpenVRStencil::ListResources(std::vector<std::string>& names) const {
    m_FBO.CollectTargetNames(names);
}

// The single list of the pass's targets, shared by resolving, printing and listing, so that a
// target added here reaches all three. TPass is deduced as const or not, which lets one body hand
// out names to change as well as names to read. Five targets are visited without m_UseVarjo and
// nine with it. Being a template defined in this source file, it can only be used from here.
template <typename TPass, typename TVisitor>
void vNEPassOpenVRSubmit::_VisitTargets(TPass& pass, TVisitor visit) {
    visit("Left", pass.m_Left);
    visit("Right", pass.m_Right);
    visit("DepthLeft", pass.m_DepthLeft);
    visit("DepthRight", pass.m_DepthRight);
    // Without the flag the high resolution names are neither resolved, printed nor listed, even if
    // they are set.
    if (pass.m_UseVarjo) {
        visit("LeftHighRes", pass.m_LeftHighRes);
        visit("RightHighRes", pass.m_RightHighRes);
        visit("DepthLeftHighRes", pass.m_DepthLeftHighRes);
        visit("DepthRightHighRes", pass.m_DepthRightHighRes);
    }
    visit("Feedback", pass.m_Feedback);
}

void vNEPassOpenVRSubmit::ResolveEyeNames() {
    _VisitTargets(*this, [](const char*, std::string& name) { ResolveEyeName(name); });
}

void vNEPassOpenVRSubmit::Serialize(vNEPassSystemJSONWriter& writer) {
    // The flag has no key of its own; it shows only in the choice of the action.
    writer.AddString("Action", m_SLI ? "OpenVRSubmitSLI" : "OpenVRSubmit");
    _VisitTargets(*this, [&](const char* key, const std::string& name) { writer.AddString(key, name); });
    writer.AddBool("UseOpenXR", m_UseOpenXR);
    writer.AddBool("UseVarjo", m_UseVarjo);
    vNEPass::Serialize(writer);
}

void vNEPassOpenVRSubmit::ListResources(std::vector<std::string>& names) const {
    _VisitTargets(*this, [&](const char*, const std::string& name) { names.push_back(name); });
}

void vNEPassOpenVRWaitGetPoses::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "OpenVRWaitGetPoses");
    writer.AddInt("SensorMode", m_SensorMode);
    vNEPass::Serialize(writer);
}

// m_CameraIndex is the factory's stamp, so it is meaningful on the stored clone; a pass that was
// never stamped would print 0.
void vNEPassSensorRootViewDeclaration::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "SensorRootViewDeclaration");
    // Needed for camera 0 as well, which the common members leave out; they repeat any other.
    writer.AddInt("CameraIndex", m_CameraIndex);
    writer.AddInt("ViewIndex", m_ViewIndex);
    writer.AddInt("SensorCameraIndex", m_SensorCameraIndex);
    vNEPass::Serialize(writer);
}

// Has no members of its own: the action and the common members say it all.
void vNEPassSensorUpdate::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "SensorUpdate");
    vNEPass::Serialize(writer);
}
