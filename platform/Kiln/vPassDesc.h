#pragma once
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vJSON.h>

#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

// Keys of the passes in a "Pass" text. vPassKeys.cpp says what kind of value each one takes.
enum class vPassKey : uint8_t {
    Action,
    AllSlices,
    Anchor,
    AS,
    BackbufferScale,
    BackFaceCulling,
    BackgroundColor,
    Barrier,
    Buffer,
    BufferName,
    CameraIndex,
    CameraIndices,
    CascadeIDs,
    CascadeSplitIndex,
    ClearColor,
    ClearZ,
    Color,
    ColorLeft,
    ColorMode,
    Coordinates,
    CoordinatesCount,
    CurveClippingData,
    DebugBox,
    DepthBias,
    DepthLeft,
    DepthLeftHighRes,
    DepthRight,
    DepthRightHighRes,
    DepthSlopeFactor,
    DepthStencilTarget,
    DepthStencilTargets,
    DepthStencilTargetSlice,
    DepthTargets,
    DLSS,
    Dst,
    DstGPUMask,
    DstSlice,
    DstZone,
    Dump,
    Eye,
    Feedback,
    Filter,
    Filters,
    FontAtlas,
    GPUMask,
    GPUPickingMap,
    GroupSize,
    InputColorMap,
    InputDepthMap,
    InputExposureMap,
    InputMotionVectorMap,
    Inputs,
    InstanceTechnique,
    IsCopy,
    IsLayered,
    Left,
    LeftHighRes,
    LineStippleEnable,
    LineStippleFactor,
    LineStipplePattern,
    LineWidth,
    LocalSize,
    MaterialName,
    MaterialParameters,
    Mode,
    MultiviewSliceCount,
    Name,
    NbCascades,
    NbLayer,
    NbMaxPts,
    Offset,
    OutputUpscaledMap,
    PartialPrepare,
    PassStates,
    Position,
    PushMaterials,
    RaytraceOutput,
    RenderTargetMipSlice,
    RenderTargets,
    RenderTargetSlices,
    RequiredFilters,
    RequireGPUPicking,
    RequireOcclusion,
    RequireRTMaterial,
    Resolution,
    ResourcesBinding,
    Right,
    RightHighRes,
    SampleShadingEnable,
    Scale,
    SensorCameraIndex,
    SensorMode,
    ShaderOptions,
    ShadowIDs,
    ShadowIndex,
    ShadowMatrices,
    SideBySide,
    SkipFlag,
    SLI,
    Slice,
    Sort,
    SparseComputedMipmapData,
    Src,
    SrcGPU,
    SrcSlice,
    SrcZone,
    StencilRef,
    StencilTargets,
    TechniqueSuffix,
    Text,
    Texture,
    Type,
    UseOpenXR,
    UseVarjo,
    Value,
    ViewIndex,
    Viewport,
    VRSEnable,
    VRSShadingRate,
    Count
};

// A value that a pass gives its material: given in the text, or by name in the viewpoint's render data.
struct vPassParameter {
    enum class Type : uint8_t { Float, Float2, Float3, Float4, Int, Bool, Texture };

    std::string_view m_Name;
    Type m_Type = Type::Float;
    std::string_view m_DataSource;         // empty: the value below
    bool m_HasValue = false;               // without any, the material's default stays
    std::array<uint32_t, 4> m_Words = {};  // bits of the numbers
    std::string_view m_Texture;            // empty: none
};

// What a pass takes its fixed-function states from.
struct vPassStates {
    std::string_view m_Effect;  // empty: nothing
    std::string_view m_Technique;
    std::string_view m_Pass;  // of the technique
};

// One pass as its text gives it. Everything was checked when the text was read, so a getter gives the value
// or, without the key, the default; texts are zero-terminated and live as long as the pass's group.
class vPassDesc {
public:
    std::string_view GetAction() const { return GetText(vPassKey::Action); }
    std::string_view GetName() const { return GetText(vPassKey::Name); }

    bool Has(vPassKey key) const { return _Find(key) != kNone; }
    std::string_view GetText(vPassKey key) const;
    bool GetBool(vPassKey key) const;
    // Whole numbers are taken modulo 2^32, because writers print them signed.
    uint32_t GetWord(vPassKey key, uint32_t missing = 0) const;
    float GetFloat(vPassKey key, float missing = 0) const;
    // False without the key; `out` then stays as it was.
    bool GetFloats(vPassKey key, std::span<float> out) const;

    // Lists of texts or whole numbers.
    uint32_t GetCount(vPassKey key) const { return m_Text->GetCount(_Find(key)); }
    std::string_view GetText(vPassKey key, uint32_t i) const;
    uint32_t GetWord(vPassKey key, uint32_t i, uint32_t missing) const;

    // Of the list MaterialParameters.
    vPassParameter GetParameter(uint32_t i) const;
    // The resource that the list ResourcesBinding gives to a shader slot; empty without one.
    std::string_view GetBoundResource(uint32_t slot) const;
    vPassStates GetStates() const;
    vShaderOptions::Options GetShaderOptions() const;

private:
    friend class vPassTextReader;
    friend class vPassTexts;

    struct Value {
        vPassKey m_Key;
        uint32_t m_Entry;  // in the text
    };
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    uint32_t _Find(vPassKey key) const;

    const ONK::vJSONParser* m_Text = nullptr;
    const std::vector<Value>* m_Values = nullptr;  // of all passes
    uint32_t m_FirstValue = 0;
    uint32_t m_ValueCount = 0;
};

// The passes of one kind of frame, in the order in which they run.
class vPassGroup {
public:
    std::string_view GetName() const { return m_Name; }
    std::span<const vPassDesc> GetPasses() const { return m_Passes; }

private:
    friend class vPassTextReader;

    std::string_view m_Name;
    std::span<const vPassDesc> m_Passes;
};
