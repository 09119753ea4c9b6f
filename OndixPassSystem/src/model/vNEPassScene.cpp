/*
 * Writes the passes that work on the scene's elements: drawing them, rendering shadow maps,
 * testing occlusion, building acceleration structures and some helpers. Concrete passes write
 * their action and own members first. Those that draw with an effect continue in vNEEffectPass,
 * which adds technique, sorting and resource bindings before it calls vNEFilteredPass; the others
 * call vNEFilteredPass directly. Names are settled before that last call, because the common part
 * completes them. ListResources runs apart from the printing and only gathers names.
 */
#include "model/vNEPassScene.h"

#include "model/vNEPassSystemJSONWriter.h"

// Bindings keep the order in which they were added, and a repeated name or slot is not merged. The
// slot is stored signed, so 4294967295 becomes -1.
void vNEEffectPass::AddResourceBinding(std::string_view name, EBinding type, uint32_t slot) {
    m_Bindings.emplace_back(name, type, static_cast<int32_t>(slot));
}

void vNEEffectPass::Serialize(vNEPassSystemJSONWriter& writer) {
    // Only a fallback: a pass that has a name by now, such as a shadow map, keeps it.
    if (m_Name.empty()) {
        m_Name = "RenderSG :";
    }
    m_PassStates.Serialize(writer);
    writer.AddString("Sort", m_Sort);
    if (!m_Bindings.empty()) {
        // Two nested scopes: the array closes at the end of this block, and each binding's object
        // closes at the end of its turn in the loop. Without that the members of the base would be
        // written into the array.
        const auto bindings = writer.BeginArray("ResourcesBinding");
        for (const vNEPassSystemResourceSlot& slot : m_Bindings) {
            const auto binding = writer.BeginInlineObject();
            slot.Serialize(writer);
        }
    }
    vNEFilteredPass::Serialize(writer);
}

// Targets come first, then whatever names the bindings contribute. Overrides in derived passes add
// their own buffers and call this for the rest.
void vNEEffectPass::ListResources(std::vector<std::string>& names) const {
    m_FBO.CollectTargetNames(names);
    for (const vNEPassSystemResourceSlot& binding : m_Bindings) {
        binding.AppendName(names);
    }
}

// Sets the four values as a unit and replaces an earlier style. A pass on which this was never
// called prints no line keys at all.
void vNEPassRenderSceneGraph::SetLineStyle(float width, uint32_t stippleFactor, uint16_t stipplePattern,
                                           bool stipple) {
    m_LineStyle = {width, stippleFactor, stipplePattern, stipple};
}

void vNEPassRenderSceneGraph::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "RenderSceneGraph");
    // A switch that is off leaves no key behind, so the reader of the text has to treat a missing
    // one as off. The same holds for picking and sample shading below.
    if (m_RequireOcclusion) {
        writer.AddBool("RequireOcclusion", true);
    }
    if (m_RequireGPUPicking) {
        writer.AddBool("RequireGPUPicking", true);
    }
    if (m_LineStyle) {
        writer.AddFloat("LineWidth", m_LineStyle->m_Width);
        writer.AddInt("LineStippleFactor", m_LineStyle->m_StippleFactor);
        writer.AddInt("LineStipplePattern", m_LineStyle->m_StipplePattern);
        writer.AddBool("LineStippleEnable", m_LineStyle->m_Stipple);
    }
    if (m_SampleShading) {
        writer.AddBool("SampleShadingEnable", true);
    }
    // Tests whether a rate was set, not what it is, so a rate of 0 is written too and also turns
    // the enabling key on.
    if (m_ShadingRate) {
        writer.AddBool("VRSEnable", true);
        writer.AddInt("VRSShadingRate", *m_ShadingRate);
    }
    vNEEffectPass::Serialize(writer);
}

void vNEPassRenderShadowMap::Serialize(vNEPassSystemJSONWriter& writer) {
    // Built anew from the indices, whatever name was set before. Shadow 2 with split 0 becomes
    // "RenderShadowMap L2", and with split 3 "RenderShadowMap L2C3". Split 0 gets no suffix, so
    // the first cascade is named like a shadow without cascades.
    m_Name = "RenderShadowMap L" + std::to_string(m_ShadowIndex);
    if (m_CascadeSplitIndex != 0) {
        m_Name += 'C' + std::to_string(m_CascadeSplitIndex);
    }
    writer.AddString("Action", "RenderShadowMap");
    writer.AddInt("Resolution", m_Resolution);
    writer.AddString("BackFaceCulling", m_BackFaceCulling);
    writer.AddFloat("DepthBias", m_DepthBias);
    writer.AddFloat("DepthSlopeFactor", m_DepthSlopeFactor);
    writer.AddInt("ShadowIndex", m_ShadowIndex);
    writer.AddInt("NbCascades", m_CascadeCount);
    writer.AddInt("CascadeSplitIndex", m_CascadeSplitIndex);
    writer.AddInt("NbLayer", m_LayerCount);
    writer.AddString("ShadowMatrices", m_ShadowMatrices);
    vNEEffectPass::Serialize(writer);
}

// The matrices are a resource of their own next to the targets and bindings, so they have to be
// reported here; the base does not know of them.
void vNEPassRenderShadowMap::ListResources(std::vector<std::string>& names) const {
    names.push_back(m_ShadowMatrices);
    vNEEffectPass::ListResources(names);
}

vNEPassRenderGPUSectionProfile::vNEPassRenderGPUSectionProfile(std::string name)
    : vNEPassAction(std::move(name)) {
    // The shader stages and the option for the matrix are on from the start. They are ordinary
    // options, so a later SetShaderOption with the same name replaces the value.
    for (const char* option : {"UseVertexStage", "DoNotUseWorldViewMatrix", "UseFragmentStage"}) {
        SetShaderOption(option, 1);
    }
}

void vNEPassRenderGPUSectionProfile::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "RenderGPUSectionProfile");
    writer.AddInt("NbMaxPts", m_MaxPointCount);
    writer.AddString("BufferName", m_BufferName);
    writer.AddFloat("LineWidth", m_LineWidth);
    // The line keys are the same as those of the scene graph pass, but here they are written in
    // any case, with the stipple flag telling whether the pattern applies.
    writer.AddInt("LineStippleFactor", m_LineStippleFactor);
    writer.AddInt("LineStipplePattern", m_LineStipplePattern);
    writer.AddBool("LineStippleEnable", m_LineStipple);
    writer.AddColor("Color", m_Color);
    vNEEffectPass::Serialize(writer);
}

// The left camera goes to index 0 and the right one to index 1; CameraIndices is printed in that
// order.
vNEPassOcclusion::vNEPassOcclusion(std::string name, bool debugBox, uint32_t leftCamera, uint32_t rightCamera)
    : vNEPassAction(std::move(name)), m_CameraIndices{leftCamera, rightCamera}, m_DebugBox(debugBox) {}

// These three are the names that the pass prints and lists. The base version is not called, so
// nothing else is resolved.
void vNEPassOcclusion::ResolveEyeNames() {
    ResolveEyeName(m_DepthLeft);
    ResolveEyeName(m_DepthRight);
    ResolveEyeName(m_ColorLeft);
}

void vNEPassOcclusion::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "Occlusion");
    writer.AddString("ColorLeft", m_ColorLeft);
    writer.AddString("DepthLeft", m_DepthLeft);
    writer.AddString("DepthRight", m_DepthRight);
    writer.AddInt("Mode", m_Mode);
    writer.AddBool("DebugBox", m_DebugBox);
    writer.AddString("TechniqueSuffix", m_TechniqueSuffix);
    writer.AddUIntArray("CameraIndices", m_CameraIndices);
    vNEFilteredPass::Serialize(writer);
}

// Reports the pass's own textures only; targets of the frame buffer are not added, unlike in the
// passes that draw with an effect.
void vNEPassOcclusion::ListResources(std::vector<std::string>& names) const {
    names.insert(names.end(), {m_DepthLeft, m_DepthRight, m_ColorLeft});
}

vNEPassCreateBVH::vNEPassCreateBVH(std::string accelerationStructure)
    : vNEPassAction("CreateBVH"), m_AccelerationStructure(std::move(accelerationStructure)) {}

void vNEPassCreateBVH::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "CreateBVH");
    writer.AddString("AS", m_AccelerationStructure);
    // Written only when required; otherwise the key is absent rather than false.
    if (m_RequireRTMaterial) {
        writer.AddBool("RequireRTMaterial", true);
    }
    vNEFilteredPass::Serialize(writer);
}

vNEPassGPGPU::vNEPassGPGPU() : vNEPassAction("GPGPU") {
    // Set in the constructor, so each such pass starts out with the compute stage and clones carry
    // it along with the other options.
    SetShaderOption("UseComputeStage", 1);
}

void vNEPassGPGPU::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "GPGPU");
    vNEFilteredPass::Serialize(writer);
}

void vNEPassProfiling::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "Profiling");
    writer.AddString("FontAtlas", m_FontAtlas);
    vNEFilteredPass::Serialize(writer);
}

// The frame buffer's targets are all that is reported; the font atlas appears in the text alone.
void vNEPassProfiling::ListResources(std::vector<std::string>& names) const {
    m_FBO.CollectTargetNames(names);
}

void vNEPassRenderClipMapAndData::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "RenderClipMapAndData");
    vNEFilteredPass::Serialize(writer);
}

void vNEPassRenderCurveClippingData::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "RenderCurveClippingData");
    vNEFilteredPass::Serialize(writer);
    // Stands behind the filters and common members, so the order of the calls fixes its place at
    // the end of the pass's text.
    writer.AddString("CurveClippingData", m_CurveClippingData);
}

void vNEPassRenderCurveClippingData::ListResources(std::vector<std::string>& names) const {
    names.push_back(m_CurveClippingData);
}
