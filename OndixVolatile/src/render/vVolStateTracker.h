#pragma once
#include <Anvil/vRenderStates.h>
#include <Anvil/vStateGroup.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <deque>

#include "render/vVolRenderTypes.h"

// Holds the render states of all volatile drawing: who draws changes them in small steps and asks for the
// group that fits one kind of primitives. Nothing is built unless something changed. One instance; main
// thread.
class vVolStateTracker {
public:
    static constexpr int32_t kAllTargets = -1;

    // What PushState and PopState save and restore; each goes by its own mask.
    enum StateMask : int32_t {
        eDepthStencil = 1,
        eRasterizer = 2,
        eLines = 4,  // line attributes, with the rasterizer's
        eBlend = 8,
        eAllStates = -1,
        eAllButLines = -5,
    };
    enum BlendPreset : uint32_t { eOpaque = 0, eAdditive = 1, eAlphaBlend = 2, eAlphaBlendAddAlpha = 3 };
    // Depth is tested and written; only one of them; none.
    enum DepthPreset : uint32_t { eDepthTestWrite = 0, eDepthTest = 1, eDepthWrite = 2, eNoDepth = 3 };

    // 0 when the tracker exists afterwards, else 1.
    static int32_t CreateInstance();
    static void DestroyInstance();
    static vVolStateTracker* GetInstance();
    // At an engine stop: lets go of everything that was built. 1 without an instance, else 0.
    static int32_t Clean();
    // The defaults of a frame.
    void NotifyNewFrame();

    // The group lives until the next frame or Clean; keys may hold it longer.
    vStateGroup* GetStateResource(vVolStateKind kind);
    // type: a vGeometryTopology::Type
    vStateGroup* GetStateResourceByType(uint32_t type) { return GetStateResource(GetStateKind(type)); }
    static vVolStateKind GetStateKind(uint32_t type);

    // What the pass claims for itself.
    void SetPassOverrides(const vRasterizerState::Desc& rasterizer,
                          const vDepthStencilState::Desc& depthStencil, const vBlendState::Desc& blend);

    // Blending. Codes are those of vBlendState; a target of kAllTargets means all eight.
    void ApplyBlendPreset(uint32_t preset);
    // Leaves the write masks as they are: another colour doesn't show what is hidden.
    void ApplyBlendFactors(uint32_t preset);
    void SetBlendEnable(bool on, int32_t target = kAllTargets);
    void SetLogicOpEnable(bool on, int32_t target = kAllTargets);
    void SetWriteMask(uint32_t mask, int32_t target = kAllTargets);
    void SetSrcColorBlend(uint32_t factor, int32_t target = kAllTargets);
    void SetDstColorBlend(uint32_t factor, int32_t target = kAllTargets);
    void SetColorBlendOp(uint32_t operation, int32_t target = kAllTargets);
    void SetSrcAlphaBlend(uint32_t factor, int32_t target = kAllTargets);
    void SetDstAlphaBlend(uint32_t factor, int32_t target = kAllTargets);
    void SetAlphaBlendOp(uint32_t operation, int32_t target = kAllTargets);
    void SetLogicOp(uint32_t operation, int32_t target = kAllTargets);
    // Around textures that are multiplied by their alpha.
    void SaveBlendFactors();
    void RestoreBlendFactors();

    // Depth and stencil
    void ApplyDepthStencilPreset(uint32_t preset);
    void SetDepthTest(bool on);
    // That of one material, until ApplyPendingPolygonOffsets.
    void SetMaterialDepthTest(bool on);
    void SetDepthWrite(bool on);
    void SetStencilEnable(bool on);
    void SetStencilMask(uint8_t mask);
    void SetStencilReference(uint8_t reference);
    void SetFrontStencilOps(const vDepthStencilState::Face& face);
    void SetBackStencilOps(const vDepthStencilState::Face& face);
    // What is drawn marks the stencil.
    void SetStencilReplace(uint8_t reference);
    // A decal is drawn where the stencil has the mark.
    void SetStencilTest(uint8_t reference);

    // Rasterizer
    void ApplyRasterizerPreset();
    void SetSolidFill(bool on);
    void SetCullMode(uint32_t mode);  // 0 none, 2 back faces
    void SetWinding(uint8_t winding);
    void SetFlag26(bool on);
    void SetLineWidth(float width);
    void SetLineAntialiasing(bool on);
    void SetLineStipple(bool on, uint32_t factor, uint16_t pattern);
    void SetLineStipple(bool on);
    void SetScissorEnable(bool on);
    // In parts of the viewport. Turns the scissor on as well.
    void SetScissor(float left, float top, float right, float bottom);

    enum PolygonOffset : uint32_t {
        eNoOffset = 0,
        eFaceOffset = 1,        // behind the edges and lines on them
        eFarOffset = 2,         // behind other faces, too
        eRememberedOffset = 3,  // the last one that was set without a lock
        eGlassOffset = 4,       // before faces, behind its own edges
        // Of boxes of texts: before the face that they stand on, where that of faces would cost their lower
        // rows, but behind markers at their place
        eTextBoxOffset = 5,
    };
    void SetPolygonOffsetMode(uint32_t mode);
    // That of one material, until ApplyPendingPolygonOffsets.
    void SetPolygonOffset(int32_t units, float slope);
    // Puts back what materials have changed for themselves.
    void ApplyPendingPolygonOffsets();
    bool HasPendingPolygonOffsets() const {
        return m_Remembered.m_IsOffsetPending || m_Remembered.m_IsDepthTestPending;
    }
    // Locks count; the counter never falls below 0.
    void LockPolygonOffset() { ++m_OffsetLocks; }
    void UnlockPolygonOffset() { m_OffsetLocks -= m_OffsetLocks > 0; }
    bool IsPolygonOffsetLocked() const { return m_OffsetLocks > 0; }

    void PushState(int32_t mask);
    void PopState(int32_t mask);

    const vBlendState::Desc& GetBlendDesc() const { return m_BlendDesc; }
    const vDepthStencilState::Desc& GetDepthStencilDesc() const { return m_DepthStencilDesc; }
    const vRasterizerState::Desc& GetRasterizerDesc() const { return m_RasterizerDesc; }
    bool IsSolidFill() const { return m_Raster.m_SolidFill != 0; }
    uint32_t GetCullMode() const { return m_Raster.m_CullMode; }
    uint8_t GetWinding() const { return m_Raster.m_Winding; }
    float GetLineWidth() const { return m_Raster.m_LineWidth; }
    bool IsScissorEnabled() const { return m_ScissorEnabled != 0; }
    const std::array<float, 4>& GetScissor() const { return m_Scissor; }

private:
    // The part of the rasterizer's state that is set on its own and put into the description of each kind.
    struct RasterFields {
        float m_LineWidth = 1.0f;
        uint32_t m_StippleFactor = 0;
        uint16_t m_StipplePattern = 0;
        uint8_t m_LineAntialiasing = 0;
        uint8_t m_LineStipple = 0;
        uint32_t m_SolidFill = 1;
        uint32_t m_CullMode = 0;
        uint8_t m_Winding = 1;
        uint8_t m_Flag26 = 0;
    };
    // What holds again after a material with an offset or a depth test of its own.
    struct Remembered {
        uint32_t m_OffsetMode = 0;
        bool m_DepthTest = true;
        bool m_IsOffsetPending = false;
        bool m_IsDepthTestPending = false;
    };
    struct SavedState {
        vDepthStencilState::Desc m_DepthStencil;
        vRasterizerState::Desc m_Rasterizer;
        RasterFields m_Raster;
        vBlendState::Desc m_Blend;
        Remembered m_Remembered;
    };
    static constexpr uint8_t kAllKinds = (1u << kVolStateKindCount) - 1;

    vVolStateTracker();
    ~vVolStateTracker();

    vStateGroup* _BuildStateResource(vVolStateKind kind);
    void _BuildBlendResource();
    void _BuildDepthStencilResource();
    void _BuildRasterizerResource(vVolStateKind kind);

    void _MarkBlend();
    void _MarkDepthStencil();
    uint8_t _GetLineKinds() const;
    void _SetBlendDesc(const vBlendState::Desc& desc);
    void _SetDepthStencilDesc(const vDepthStencilState::Desc& desc);
    void _SetRasterizerDesc(const vRasterizerState::Desc& desc);
    void _SetDepthBias(float bias, float slope);
    template <class Value>
    void _SetTargets(Value vBlendState::Target::*field, Value value, int32_t target);
    template <class Value>
    void _SetDepthStencil(Value vDepthStencilState::Desc::*field, const Value& value);
    template <class Value>
    void _SetRaster(Value RasterFields::*field, Value value, uint8_t kinds);

    std::array<ONK::vRefPtr<vStateGroup>, kVolStateKindCount> m_Groups;
    std::array<vRasterizerStateResource*, kVolStateKindCount> m_RasterizerResources = {};
    vBlendStateResource* m_BlendResource = nullptr;
    vDepthStencilStateResource* m_DepthStencilResource = nullptr;

    std::array<float, 4> m_Scissor = {};  // left, top, right, bottom in pixels
    uint8_t m_ScissorEnabled = 0;
    RasterFields m_Raster;
    vRasterizerState::Desc m_RasterizerDesc;
    vRasterizerState::Desc m_RasterizerPreset;  // with the scissor's switch
    vBlendState::Desc m_BlendDesc;
    vBlendState::Desc m_SavedBlendFactors;
    vDepthStencilState::Desc m_DepthStencilDesc;

    vRasterizerState::Desc m_RasterizerOverride;
    vBlendState::Desc m_BlendOverride;
    vDepthStencilState::Desc m_DepthStencilOverride;

    // Bit n: the kind n must be built anew.
    uint8_t m_RasterizerMarks = kAllKinds;
    uint8_t m_BlendMarks = kAllKinds;
    uint8_t m_DepthStencilMarks = kAllKinds;
    // All kinds share these two resources.
    bool m_BlendChanged = true;
    bool m_DepthStencilChanged = true;

    std::deque<SavedState> m_Stack;
    Remembered m_Remembered;
    uint32_t m_OffsetLocks = 0;
};
