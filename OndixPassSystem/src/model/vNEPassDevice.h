#pragma once
#include "model/vNEPass.h"

// Upscales the frame with the graphics card's trained network.
class vNEPassEvalDLSS final : public vNEPassAction<vNEPassEvalDLSS, vNEPass> {
public:
    vNEPassEvalDLSS() : vNEPassAction("EvalDLSS") {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_InputColorMap;
    std::string m_InputDepthMap;
    std::string m_InputMotionVectorMap;
    std::string m_InputExposureMap;  // may be empty
    std::string m_OutputUpscaledMap;
    std::string m_DLSS;  // name of the feature's resource
};

// Reads back which elements were drawn under the pointer.
class vNEPassGPUPickingReadback final : public vNEPassAction<vNEPassGPUPickingReadback, vNEPass> {
public:
    vNEPassGPUPickingReadback() : vNEPassAction("GPUPickingReadback") {}

    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_GPUPickingMap;
    float m_BackBufferScale = 1.0f;
};

// Has the sparse textures load the mip levels that the frame asked for.
class vNEPassSyncSparseData final : public vNEPassAction<vNEPassSyncSparseData, vNEPass> {
public:
    vNEPassSyncSparseData() : vNEPassAction("SyncSparseData") {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    std::string m_SparseComputedMipmapData;  // name of a buffer
};

// Shows shadow maps over the frame.
class vNEPassDebugShadows final : public vNEPassAction<vNEPassDebugShadows, vNEPass> {
public:
    vNEPassDebugShadows(std::vector<int32_t> shadowIDs, std::vector<int32_t> cascadeIDs);

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

private:
    std::vector<int32_t> m_CascadeIDs;
    std::vector<int32_t> m_ShadowIDs;
};

// Writes a text over the frame.
class vNEPassDrawText final : public vNEPassAction<vNEPassDrawText, vNEPass> {
public:
    vNEPassDrawText() : vNEPassAction("Draw Text") {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    std::string m_FontAtlas = "fontAtlas";
    std::string m_Text = "default";
    std::array<float, 2> m_Position{};
    float m_Scale = 1.0f;
    std::array<float, 4> m_Color{0.0f, 0.0f, 0.0f, 1.0f};
    std::array<float, 4> m_BackgroundColor{};
    std::string m_Anchor = "BottomLeft";
};

// Marks where a viewpoint's passes begin and end, for tools that take over the frame.
class vNEPassTechViz final : public vNEPass {
public:
    enum EMarker : uint32_t {
        BeginViewpoint,
        EndViewpoint,
        BeginWatermarkViewpoint,
        EndWatermarkViewpoint,
        BeginMainViewpoint,
        EndMainViewpoint,
    };

    explicit vNEPassTechViz(uint32_t marker) : vNEPass("TechViz"), m_Marker(marker) {}

    // Without a viewport and the factory's stamps: a marker has no use for them.
    std::unique_ptr<vNEPass> Clone() const override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;

private:
    uint32_t m_Marker;
};

// Shows in the window what the headset shows.
class vNEPassOpenVRMirror final : public vNEPassAction<vNEPassOpenVRMirror, vNEPass> {
public:
    vNEPassOpenVRMirror(std::string left, std::string right, std::string feedback, bool sli, bool sideBySide);

    void Serialize(vNEPassSystemJSONWriter& writer) override;

private:
    std::string m_Left;
    std::string m_Right;
    std::string m_Feedback;
    bool m_SLI;
    bool m_SideBySide;
};

// Masks the pixels that the headset's lenses hide.
class vNEPassOpenVRStencil final : public vNEPassAction<vNEPassOpenVRStencil, vNEPass> {
public:
    explicit vNEPassOpenVRStencil(std::string name) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    uint32_t m_Eye = 0;  // 0 left, else right
};

// Hands the eyes' images to the headset.
class vNEPassOpenVRSubmit final : public vNEPassAction<vNEPassOpenVRSubmit, vNEPass> {
public:
    explicit vNEPassOpenVRSubmit(std::string name) : vNEPassAction(std::move(name)) {}

    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_Left;
    std::string m_Right;
    std::string m_DepthLeft;
    std::string m_DepthRight;
    // The inner displays of headsets that have four; only used with m_UseVarjo.
    std::string m_LeftHighRes;
    std::string m_RightHighRes;
    std::string m_DepthLeftHighRes;
    std::string m_DepthRightHighRes;
    std::string m_Feedback;
    bool m_SLI = false;
    bool m_UseOpenXR = false;
    bool m_UseVarjo = false;

private:
    // Calls visit(key, name) for each target that is in use, in the order of the text.
    template <typename TPass, typename TVisitor>
    static void _VisitTargets(TPass& pass, TVisitor visit);
};

// Waits for the headset's position at the next frame.
class vNEPassOpenVRWaitGetPoses final : public vNEPassAction<vNEPassOpenVRWaitGetPoses, vNEPass> {
public:
    explicit vNEPassOpenVRWaitGetPoses(std::string name) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    uint8_t m_SensorMode = 0;
};

// Tells the sensors which camera a view's own one derives from.
class vNEPassSensorRootViewDeclaration final
    : public vNEPassAction<vNEPassSensorRootViewDeclaration, vNEPass> {
public:
    explicit vNEPassSensorRootViewDeclaration(std::string name) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    uint32_t m_SensorCameraIndex = 0;
    uint8_t m_ViewIndex = 0;
};

class vNEPassSensorUpdate final : public vNEPassAction<vNEPassSensorUpdate, vNEPass> {
public:
    explicit vNEPassSensorUpdate(std::string name) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
};
