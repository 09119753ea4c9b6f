#pragma once
#include <Arbor/KelRurParameters.h>

#include "model/vNEPass.h"

// A pass that runs a material's shaders over textures:
//
//     vNEPassRenderFullscreen pass;
//     pass.m_MaterialName = "PostEffect_DrawColor";
//     pass.m_InstanceTechnique = "PostProcess";
//     pass.m_Parameters.SetParamColorRGBA("u_Color", color, KelRurParameters::s_Constant);
//     _AddPass(pass);
class vNEMaterialPass : public vNEFilteredPass {
public:
    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    void GetTextureParameters(KelRurParameters& parameters) const override;
    void SetTextureParameters(const KelRurParameters& parameters) override;

    // A texture that the shader knows by its position among the inputs.
    void AddInput(std::string name) { m_Inputs.push_back(std::move(name)); }
    // A texture that the shader knows by name, the same one until the next generation.
    void SetTexture(const char* parameter, const std::string& name) {
        m_Parameters.SetParamTexture(parameter, name, KelRurParameters::s_Constant);
    }
    // Numbers that can change without a new text.
    void SetLiveState(const char* parameter, uint32_t state) {
        m_Parameters.SetParamState(parameter, static_cast<int32_t>(state), 0);
    }
    void SetLiveValue(const char* parameter, float value) { m_Parameters.SetParamValue(parameter, value, 0); }

    std::string m_MaterialName;
    std::string m_InstanceTechnique;
    // Constant ones are printed. The others become data sources, which can change from frame to frame.
    KelRurParameters m_Parameters;
    // Of the set of data sources; needed only when somebody refreshes them.
    std::string m_DataSourceName;

protected:
    using vNEFilteredPass::vNEFilteredPass;

private:
    std::vector<std::string> m_Inputs;
};

// Draws over the whole frame buffer, or over rectangles of it.
class vNEPassRenderFullscreen final : public vNEPassAction<vNEPassRenderFullscreen, vNEMaterialPass> {
public:
    explicit vNEPassRenderFullscreen(std::string name = {});

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;
    bool AcceptsClear() const override { return true; }

    // In place of the material's own effect.
    void SetEffect(std::string effect, std::string technique, std::string effectPass) {
        m_PassStates = {std::move(effect), std::move(technique), std::move(effectPass)};
    }

    // Each x0, y0, x1, y1 in fractions of the frame buffer. Without any the pass covers it all.
    std::vector<std::array<float, 4>> m_Coordinates;
    // Other than 0 for the blurred spots of a depth of field.
    uint32_t m_DOFBokehMode = 0;

private:
    vNEPassStates m_PassStates;
};

class vNEPassComputeShader final : public vNEPassAction<vNEPassComputeShader, vNEMaterialPass> {
public:
    vNEPassComputeShader();

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    std::array<float, 3> m_GroupSize{};
    std::array<float, 3> m_LocalSize{};
};

class vNEPassTraceRays final : public vNEPassAction<vNEPassTraceRays, vNEMaterialPass> {
public:
    vNEPassTraceRays(std::string accelerationStructure, bool partialPrepare);

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    std::string m_RaytraceOutput;  // name of a target
    std::string m_AccelerationStructure;
    bool m_PushMaterials = false;
    bool m_PartialPrepare;
    bool m_Dump = false;
};
