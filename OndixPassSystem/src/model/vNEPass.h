#pragma once
#include <Arbor/KelRurColor.h>
#include <OndixBase/vNEFilter.h>

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "model/vNEPassSystemFBO.h"

class KelRurParameters;
class vNEPassSystemJSONWriter;

// One step of a frame: the description of one thing that the renderer does. A technique fills a pass on its
// stack and hands it to the factory, which clones it, stamps the clone with its current state and keeps it
// in the group of the frame until the texts are written:
//
//     vNEPassRenderSceneGraph pass;
//     pass.AddFilter(vNEFilter::EType::Opaque);
//     pass.SetEffect("NESceneEffectEx", "Opaque", "Default");
//     pass.m_Sort = "StateSort";
//     _AddPass(pass);
//
// The concrete passes stand in vNEPassScene.h (drawing the scene), vNEPassMaterial.h (running shaders),
// vNEPassTransfer.h (copies, clears, barriers) and vNEPassDevice.h (read-backs, overlays, headsets,
// markers).
class vNEPass {
public:
    virtual ~vNEPass() = default;
    virtual std::unique_ptr<vNEPass> Clone() const = 0;

    // Turns the factory's names of the back buffers into those that the renderer knows. To be called just
    // before printing.
    virtual void ResolveEyeNames();
    // Writes the members into the object that the caller opened. Only once: it completes the name.
    virtual void Serialize(vNEPassSystemJSONWriter& writer);
    // Appends the names of the resources that must have been cleared before the pass; they may repeat.
    virtual void ListResources(std::vector<std::string>& names) const;

    // Whether the pass can clear its targets itself before it draws.
    virtual bool AcceptsClear() const { return false; }

    // The factory calls these on any pass; those without shaders and filters ignore them.

    // Flags: 1 colour, 2 depth, 4 stencil.
    virtual void SetClear(uint32_t flags, const KelRurColorf& color, float depth, int32_t stencil);
    virtual void SetShaderOption(std::string_view name, uint16_t value);
    virtual void AddRequiredFilter(vNEFilter::EType type);
    // Copies the texture parameters into the set, so that the factory can declare the textures ...
    virtual void GetTextureParameters(KelRurParameters& parameters) const;
    // ... and takes back the names under which they were declared.
    virtual void SetTextureParameters(const KelRurParameters& parameters);

    // In pixels: x0, y0, x1, y1. The depth range becomes 0 to 1.
    void SetViewport(const std::array<float, 4>& rectangle);

    // The rule of ResolveEyeNames for one name.
    static void ResolveEyeName(std::string& name) { vNEPassSystemFBO::ResolveEyeName(name); }

    std::string m_Name;

    // Stamped on the clone by the factory.
    vNEPassSystemFBO m_FBO;
    uint32_t m_CameraIndex = 0;
    uint32_t m_PassFilter = 0;  // the switch that skips the pass, 1 to 64; 0 for none
    uint32_t m_ColorMode = 0;   // 0 linear, else sRGB
    uint32_t m_GPUMask;

protected:
    explicit vNEPass(std::string name);
    vNEPass(const vNEPass&) = default;
    vNEPass& operator=(const vNEPass&) = default;

    // For passes that write no more of the frame buffer than the names of its colour targets.
    void _SerializeRenderTargets(vNEPassSystemJSONWriter& writer) const;

private:
    std::optional<std::array<float, 6>> m_Viewport;  // x, y, width, height, minimum and maximum depth
};

// The technique of an effect that a pass draws with.
struct vNEPassStates {
    // Writes nothing unless all three are set.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

    std::string m_Effect;
    std::string m_Technique;
    std::string m_Pass;
};

// A pass that draws categories of the scene, or runs shaders with options.
class vNEFilteredPass : public vNEPass {
public:
    // In the order in which they are printed.
    using vShaderOptions = std::map<std::string, uint16_t, std::less<>>;

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    // What the pass draws. Filters without a name add nothing.
    void AddFilter(vNEFilter::EType type);
    void ClearFilters() { m_Filters.clear(); }
    // What each element that it draws must be as well.
    void AddRequiredFilter(vNEFilter::EType type) override;

    // Replaces the value of an option that is set already.
    void SetShaderOption(std::string_view name, uint16_t value) override;
    void RemoveShaderOption(std::string_view name);
    const vShaderOptions& GetShaderOptions() const { return m_ShaderOptions; }

    void SetClear(uint32_t flags, const KelRurColorf& color, float depth, int32_t stencil) override;

protected:
    using vNEPass::vNEPass;

private:
    static void _AddFilterName(std::vector<std::string>& names, vNEFilter::EType type);

    KelRurColorf m_ClearColor{1.0f, 1.0f, 1.0f, 1.0f};
    float m_ClearDepth = 1.0f;
    int32_t m_ClearStencil = 0;
    uint32_t m_ClearFlags = 0;
    vShaderOptions m_ShaderOptions;
    std::vector<std::string> m_Filters;
    std::vector<std::string> m_RequiredFilters;
};

// Gives a concrete pass its Clone: class vNEPassX final : public vNEPassAction<vNEPassX, vNEFilteredPass>.
template <typename TPass, typename TBase>
class vNEPassAction : public TBase {
public:
    std::unique_ptr<vNEPass> Clone() const override {
        return std::make_unique<TPass>(static_cast<const TPass&>(*this));
    }

protected:
    using TBase::TBase;
};
