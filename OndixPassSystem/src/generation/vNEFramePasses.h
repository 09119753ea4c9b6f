#pragma once
#include <Arbor/KelRurColor.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "model/vNEPass.h"
#include "model/vNEPassSystemClearValues.h"
#include "vNEScope.h"

class vNEFrame;

// The groups of passes that make up the frame. Part of vNEFrame; the factory prints them as the Pass text.
//
// _AddPass stores a copy of a pass, stamped with what is current: frame buffer, camera, filters, colour
// mode, viewport and the shader options that hold for all passes. Clears are merged into the passes that
// follow where that can be.
class vNEFramePasses {
public:
    struct vGroup {
        std::string m_Name;
        std::vector<std::unique_ptr<vNEPass>> m_Passes;
    };

    explicit vNEFramePasses(vNEFrame& frame);

    void _BeginPassGroup(const std::string& name);
    // Frees all temporary targets for the next group.
    void _EndPassGroup();
    void _AddPass(const vNEPass& pass);
    // The same into one colour target, whatever frame buffer is current.
    void _AddPassInto(const vNEPass& pass, const std::string& target);

    // Shader options of all passes that follow

    void _SetGlobalShaderOption(std::string_view name, uint16_t value);
    void _RemoveGlobalShaderOption(std::string_view name);
    // Until the scope ends; then the option is what it was before.
    vNEScope _PushGlobalShaderOption(std::string_view name, uint16_t value);
    bool HasGlobalShaderOption(std::string_view name) const { return m_GlobalOptions.contains(name); }
    // For passes that draw several views at once; 0 ends that.
    void _SetMultiviewSliceCount(uint32_t count);
    void _EndMultiviewSinglePass() { _SetMultiviewSliceCount(0); }

    // Clears of the current frame buffer. Flags are those of vNEPassClear.

    void _Clear(const KelRurColorf& color, float depth, int32_t stencil, uint32_t flags);
    void _ClearAll(const KelRurColorf& color, float depth, int32_t stencil);
    void _ClearColor(const KelRurColorf& color);
    void _ClearDepth(float depth);
    void _ClearDepthStencil(float depth, int32_t stencil);
    void _ClearStencil(int32_t stencil);
    // One colour target, whatever frame buffer is current.
    void _ClearTarget(const std::string& target, const KelRurColorf& color = {0, 0, 0, 0});
    // Turns the clears that no pass has taken over yet into passes.
    void _FlushClears();
    // Whether clears are merged into passes or become passes at once. Flushes them when that changes.
    void _SetClearMerging(bool merge);
    vNEScope _PushClearMerging(bool merge);

    // Let the next passes see what earlier ones wrote.

    void _AddImageBarrier(std::string_view name);
    void _AddTextureBarrier(std::string_view name);
    // For the images and buffers that shaders write. Has exactly that name.
    void _AddShaderBarrier(const char* name);

    std::vector<vGroup> m_Groups;
    uint32_t m_GPUMask;  // the graphics cards that run the passes, where there are several

private:
    void _Append(std::unique_ptr<vNEPass> pass);
    void _AddClearPasses(vNEPassSystemClearValues::vClearPasses passes);
    void _EmitClear(const KelRurColorf& color, float depth, int32_t stencil, uint32_t flags);

    vNEFrame& m_Frame;
    vNEFilteredPass::vShaderOptions m_GlobalOptions;
    vNEPassSystemClearValues m_PendingClears;
};

// Has passes draw one view each, for the length of the scope, where they would draw several at once.
class [[nodiscard]] vNEMultiviewSinglePassGuard {
public:
    explicit vNEMultiviewSinglePassGuard(vNEFrame& frame);
    vNEMultiviewSinglePassGuard(const vNEMultiviewSinglePassGuard&) = delete;
    vNEMultiviewSinglePassGuard& operator=(const vNEMultiviewSinglePassGuard&) = delete;
    ~vNEMultiviewSinglePassGuard();

private:
    vNEFramePasses& m_Passes;
    uint32_t m_SliceCount;
};
