#pragma once
#include <Anvil/vTextureFormat.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelRurColor.h>
#include <Arbor/KelRurParameters.h>

#include <compare>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

// Passes that the host adds to the frame. It describes them here and gives them to the support's
// CustomPassManager.

struct CustomShaderOption {
    std::string m_Name;
    uint16_t m_Value = 0;
};

// A category of the host's own by which a pass selects what it draws. The ordinary passes leave out retained
// parts that have one.
struct CustomPassFilter {
    uint32_t m_Value = 0;

    uint32_t Value() const { return m_Value; }
    auto operator<=>(const CustomPassFilter&) const = default;
};

// A render target of the host's passes.
struct CustomRenderTargetDesc {
    std::string m_Name;
    uint32_t m_Format = 0;    // vTextureFormat::Type
    uint32_t m_SizeKind = 0;  // 0 like the current frame buffer, 1 relative to it, 2 pixels
    float m_Width = 0.0f;
    float m_Height = 0.0f;
    uint32_t m_Depth = 0;
    uint32_t m_SampleKind = 0;  // 0 like the current frame buffer, 1 the count
    uint32_t m_SampleCount = 0;
    IRurTexturePtr m_Texture;  // may be null
    std::string m_File;        // may be empty
};

// Base of all passes of the host. The kind tells which of the final classes below a pass is.
class CustomPassDesc {
public:
    // Where in the frame, from before the scene (0) to after the colour processing (7).
    using EPassLocation = uint32_t;
    static constexpr EPassLocation s_LocationCount = 8;

    enum EKind : uint32_t { eRenderSG, ePostProcess, eBlit, eBasicClear };

    // Indices that don't count the manager's render targets.
    enum EReservedTarget : uint32_t {
        eCurrentDepthStencil = 0xFFFFFFFC,
        eNormalMap = 0xFFFFFFFD,
        eCurrentColor = 0xFFFFFFFE,
        eNoTarget = 0xFFFFFFFF,
    };

    struct RenderTargetSlice {
        uint32_t m_Target = eNoTarget;
        uint32_t m_Slice = 0;
    };

    virtual ~CustomPassDesc() = default;
    virtual EKind GetKind() const = 0;

    uint32_t m_SkipFlag = 0;  // 1 to 32: the bit of CustomPassManager::GetSkipFlags that switches it off
    bool m_MirrorFiltered = false;  // left out of the mirrored scene

    uint32_t GetSkipFlag() const { return m_SkipFlag; }
    bool IsMirrorFiltered() const { return m_MirrorFiltered; }
};

// What the passes that draw have in common.
class CustomPassDrawDesc {
public:
    bool m_CustomFBO = false;
    std::vector<CustomPassDesc::RenderTargetSlice> m_ColorTargets;
    CustomPassDesc::RenderTargetSlice m_DepthTarget;
    std::vector<CustomShaderOption> m_ShaderOptions;
    // All empty when the pass has no effect of its own.
    std::string m_Effect;
    std::string m_EffectTechnique;
    std::string m_EffectPass;

    bool IsUsingCustomFBO() const { return m_CustomFBO; }
    const std::vector<CustomPassDesc::RenderTargetSlice>& GetColorTargets() const { return m_ColorTargets; }
    const CustomPassDesc::RenderTargetSlice& GetDepthTarget() const { return m_DepthTarget; }
    const std::vector<CustomShaderOption>& GetShaderOptions() const { return m_ShaderOptions; }
    void GetPassState(std::string& effect, std::string& technique, std::string& pass) const {
        effect = m_Effect;
        technique = m_EffectTechnique;
        pass = m_EffectPass;
    }

protected:
    ~CustomPassDrawDesc() = default;
};

// What the passes that clear have in common.
class CustomPassClearDesc {
public:
    enum EClearFlags : uint32_t { eColor = 1, eDepth = 2, eStencil = 4 };

    uint32_t m_ClearFlags = 0;
    KelRurColorf m_ClearColor;
    float m_ClearDepth = 0.0f;
    uint32_t m_ClearStencil = 0;

    uint32_t GetClearFlags() const { return m_ClearFlags; }
    const KelRurColorf& GetClearColor() const { return m_ClearColor; }
    float GetClearDepth() const { return m_ClearDepth; }
    uint32_t GetClearStencil() const { return m_ClearStencil; }

protected:
    ~CustomPassClearDesc() = default;
};

// Gives a render target to a texture slot of the shaders.
class CustomPassRenderSGBinding {
public:
    uint32_t m_Target = CustomPassDesc::eNoTarget;
    std::string m_SlotName;

    uint32_t GetRenderTargetToBind() const { return m_Target; }
    const std::string& GetSlotName() const { return m_SlotName; }
};

// Draws a part of the scene.
class CustomPassRenderSGDesc final : public CustomPassDesc,
                                     public CustomPassDrawDesc,
                                     public CustomPassClearDesc {
public:
    enum EFilterType : uint32_t { eOpaque, eSkin, eAlphaTest, eGround, eTransparent };
    enum ESortType : uint32_t { eNone, eBackToFront, eFrontToBack, eStateSort };

    static constexpr uint32_t s_NoCamera = 0xFFFFFFFF;

    uint32_t m_CustomCameraID = s_NoCamera;
    std::vector<CustomPassRenderSGBinding> m_Bindings;
    std::vector<EFilterType> m_Filters;
    std::vector<CustomPassFilter> m_CustomFilters;
    ESortType m_Sorting = eNone;

    EKind GetKind() const override { return CustomPassDesc::eRenderSG; }
    uint32_t GetCustomCameraID() const { return m_CustomCameraID; }
    const std::vector<CustomPassRenderSGBinding>& GetBindings() const { return m_Bindings; }
    const std::vector<EFilterType>& GetFilters() const { return m_Filters; }
    const std::vector<CustomPassFilter>& GetCustomFilters() const { return m_CustomFilters; }
    ESortType GetCustomPassSorting() const { return m_Sorting; }
};

// Draws a full-screen effect.
class CustomPassPostProcessDesc final : public CustomPassDesc,
                                        public CustomPassDrawDesc,
                                        public CustomPassClearDesc {
public:
    std::string m_ShaderName;
    std::string m_Technique;
    KelRurParameters m_PostFXParameters;
    bool m_ShadowMap = false;
    std::map<std::string, uint32_t> m_ParamsTexture;  // render target by the name of the parameter

    EKind GetKind() const override { return CustomPassDesc::ePostProcess; }
    const std::string& GetShaderName() const { return m_ShaderName; }
    const std::string& GetTechnique() const { return m_Technique; }
    const KelRurParameters& GetPostFXParameters() const { return m_PostFXParameters; }
    bool IsShadowMapEnabled() const { return m_ShadowMap; }
    const std::map<std::string, uint32_t>& GetParamsTexture() const { return m_ParamsTexture; }
    // Whether a texture parameter reads that render target.
    bool IsMapBound(uint32_t target) const {
        for (const auto& [name, bound] : m_ParamsTexture) {
            if (bound == target) {
                return true;
            }
        }
        return false;
    }
};

// Copies one render target to another one.
class CustomPassBlitDesc final : public CustomPassDesc {
public:
    RenderTargetSlice m_Source;
    RenderTargetSlice m_Destination;

    EKind GetKind() const override { return eBlit; }
    uint32_t GetSource() const { return m_Source.m_Target; }
    uint32_t GetSourceSlice() const { return m_Source.m_Slice; }
    uint32_t GetDestination() const { return m_Destination.m_Target; }
    uint32_t GetDestinationSlice() const { return m_Destination.m_Slice; }
};

// Clears render targets.
class CustomPassBasicClearDesc final : public CustomPassDesc, public CustomPassClearDesc {
public:
    std::vector<RenderTargetSlice> m_RenderTargets;

    EKind GetKind() const override { return eBasicClear; }
    const std::vector<RenderTargetSlice>& GetRenderTargets() const { return m_RenderTargets; }
};
