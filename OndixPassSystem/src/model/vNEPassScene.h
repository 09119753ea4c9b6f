#pragma once
#include "model/vNEPass.h"
#include "model/vNEPassSystemResourceSlot.h"

// A pass that draws with one technique of an effect.
class vNEEffectPass : public vNEFilteredPass {
public:
    using EBinding = vNEPassSystemResourceSlot::EType;

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;
    bool AcceptsClear() const override { return true; }

    void SetEffect(std::string effect, std::string technique, std::string effectPass) {
        m_PassStates = {std::move(effect), std::move(technique), std::move(effectPass)};
    }
    // The slot is the factory's id of the shader parameter.
    void AddResourceBinding(std::string_view name, EBinding type, uint32_t slot);

    std::string m_Sort;  // "StateSort", "BackToFront", "FrontToBack" or "None"

protected:
    using vNEFilteredPass::vNEFilteredPass;

private:
    vNEPassStates m_PassStates;
    std::vector<vNEPassSystemResourceSlot> m_Bindings;
};

// Draws the scene.
class vNEPassRenderSceneGraph final : public vNEPassAction<vNEPassRenderSceneGraph, vNEEffectPass> {
public:
    explicit vNEPassRenderSceneGraph(std::string name = {}) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    void SetRequireOcclusion() { m_RequireOcclusion = true; }
    void SetRequireGPUPicking() { m_RequireGPUPicking = true; }
    void EnableSampleShading() { m_SampleShading = true; }
    // Variable-rate shading, with a rate code of the renderer.
    void EnableVRS(uint32_t rate) { m_ShadingRate = rate; }
    void SetLineStyle(float width, uint32_t stippleFactor, uint16_t stipplePattern, bool stipple);

private:
    struct vLineStyle {
        float m_Width;
        uint32_t m_StippleFactor;
        uint16_t m_StipplePattern;
        bool m_Stipple;
    };

    bool m_RequireOcclusion = false;
    bool m_RequireGPUPicking = false;
    bool m_SampleShading = false;
    std::optional<uint32_t> m_ShadingRate;
    std::optional<vLineStyle> m_LineStyle;
};

// Draws one light's, or one cascade's, shadow map.
class vNEPassRenderShadowMap final : public vNEPassAction<vNEPassRenderShadowMap, vNEEffectPass> {
public:
    vNEPassRenderShadowMap() : vNEPassAction(std::string()) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;
    bool AcceptsClear() const override { return false; }

    float m_DepthBias = 0.0f;
    float m_DepthSlopeFactor = 0.0f;
    int32_t m_Resolution = 0;
    uint32_t m_ShadowIndex = 0;
    std::string m_BackFaceCulling;
    uint32_t m_CascadeCount = 0;
    uint32_t m_CascadeSplitIndex = 0;
    std::string m_ShadowMatrices;  // name of a buffer
    uint32_t m_LayerCount = 0;
};

// Computes the lines in which section planes cut the scene, on the GPU.
class vNEPassRenderGPUSectionProfile final
    : public vNEPassAction<vNEPassRenderGPUSectionProfile, vNEEffectPass> {
public:
    explicit vNEPassRenderGPUSectionProfile(std::string name = {});

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    int32_t m_MaxPointCount = 0;
    std::string m_BufferName;
    float m_LineWidth = 0.0f;
    int32_t m_LineStippleFactor = 0;
    uint16_t m_LineStipplePattern = 0;
    bool m_LineStipple = false;
    KelRurColorf m_Color{1.0f, 1.0f, 1.0f, 1.0f};
};

// Tests the scene's elements against depth maps, for the next frame's culling.
class vNEPassOcclusion final : public vNEPassAction<vNEPassOcclusion, vNEFilteredPass> {
public:
    vNEPassOcclusion(std::string name, bool debugBox, uint32_t leftCamera, uint32_t rightCamera);

    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_DepthLeft;
    std::string m_DepthRight;
    std::string m_ColorLeft;
    std::string m_TechniqueSuffix;
    uint32_t m_Mode = 0;

private:
    std::array<uint32_t, 2> m_CameraIndices;
    bool m_DebugBox;
};

// Builds the acceleration structure that rays are traced in.
class vNEPassCreateBVH final : public vNEPassAction<vNEPassCreateBVH, vNEFilteredPass> {
public:
    explicit vNEPassCreateBVH(std::string accelerationStructure);

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    void SetRequireRTMaterial() { m_RequireRTMaterial = true; }

private:
    std::string m_AccelerationStructure;
    bool m_RequireRTMaterial = false;
};

// Runs the compute work of the scene's elements.
class vNEPassGPGPU final : public vNEPassAction<vNEPassGPGPU, vNEFilteredPass> {
public:
    vNEPassGPGPU();

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    bool AcceptsClear() const override { return true; }
};

// Draws the profiler's figures over the frame.
class vNEPassProfiling final : public vNEPassAction<vNEPassProfiling, vNEFilteredPass> {
public:
    vNEPassProfiling() : vNEPassAction("Profiling") {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;
    bool AcceptsClear() const override { return true; }

    std::string m_FontAtlas;
};

class vNEPassRenderClipMapAndData final : public vNEPassAction<vNEPassRenderClipMapAndData, vNEFilteredPass> {
public:
    explicit vNEPassRenderClipMapAndData(std::string name = {}) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    bool AcceptsClear() const override { return true; }
};

// Writes the data by which scene passes clip along curves.
class vNEPassRenderCurveClippingData final
    : public vNEPassAction<vNEPassRenderCurveClippingData, vNEFilteredPass> {
public:
    vNEPassRenderCurveClippingData() : vNEPassAction("CurveClipping") {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_CurveClippingData;  // name of a buffer
};
