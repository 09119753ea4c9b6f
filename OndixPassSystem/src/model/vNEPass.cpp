/*
 * Holds the common part of the passes and writes it as JSON. vNEPass keeps name, viewport, camera
 * and GPU mask; vNEFilteredPass adds filters, shader options and clear values, which are collected
 * by its setters and written by Serialize together with the fields of the base and the frame
 * buffer. Values at their default are mostly left out.
 */
#include "model/vNEPass.h"

#include <Anvil/vRasterizerManager.h>

#include "model/vNEPassSystemJSONWriter.h"

vNEPass::vNEPass(std::string name) : m_Name(std::move(name)), m_GPUMask(vRasterizerManager::s_SLIVR) {}

void vNEPass::ResolveEyeNames() {
    m_FBO.ResolveEyeNames();
}

void vNEPass::Serialize(vNEPassSystemJSONWriter& writer) {
    if (m_PassFilter != 0) {
        writer.AddInt("SkipFlag", m_PassFilter);
    }
    if (m_CameraIndex != 0) {
        writer.AddInt("CameraIndex", m_CameraIndex);
    }
    if (m_Viewport) {
        writer.AddFloatArray("Viewport", *m_Viewport);
    }
    writer.AddString("Name", m_Name);
    writer.AddInt("GPUMask", m_GPUMask);
    writer.AddString("ColorMode", m_ColorMode != 0 ? "SRGB" : "Linear");
}

// This and the empty methods below let callers treat passes alike: one without such a setting
// ignores the call. vNEFilteredPass has its own SetClear, SetShaderOption and AddRequiredFilter.
void vNEPass::ListResources(std::vector<std::string>&) const {}

void vNEPass::SetClear(uint32_t, const KelRurColorf&, float, int32_t) {}

void vNEPass::SetShaderOption(std::string_view, uint16_t) {}

void vNEPass::AddRequiredFilter(vNEFilter::EType) {}

void vNEPass::GetTextureParameters(KelRurParameters&) const {}

void vNEPass::SetTextureParameters(const KelRurParameters&) {}

void vNEPass::SetViewport(const std::array<float, 4>& rectangle) {
    const auto [x0, y0, x1, y1] = rectangle;
    // From corners to origin and size, followed by the depth range: {0.5, 0, 1, 1} becomes {0.5,
    // 0, 0.5, 1, 0, 1}.
    m_Viewport = {x0, y0, x1 - x0, y1 - y0, 0.0f, 1.0f};
}

void vNEPass::_SerializeRenderTargets(vNEPassSystemJSONWriter& writer) const {
    std::vector<std::string> names;
    for (const vNEPassSystemFBO::vRenderTarget& target : m_FBO.GetRenderTargets()) {
        names.push_back(target.m_Name);
    }
    writer.AddStringArrayOrEmpty("RenderTargets", names);
}

void vNEPassStates::Serialize(vNEPassSystemJSONWriter& writer) const {
    // The three names identify the states together, so an incomplete set writes nothing, not even
    // the key.
    if (m_Effect.empty() || m_Technique.empty() || m_Pass.empty()) {
        return;
    }
    const auto states = writer.BeginObject("PassStates");
    writer.AddString("Effect", m_Effect);
    writer.AddString("Technique", m_Technique);
    writer.AddString("Pass", m_Pass);
}

void vNEFilteredPass::Serialize(vNEPassSystemJSONWriter& writer) {
    // Has to precede the base's Serialize, which writes the name: "Scene" with the filters Opaque
    // and Skin becomes "Scene Opaque Skin". This changes m_Name itself, so a pass is meant to be
    // serialized once.
    for (const std::string& filter : m_Filters) {
        m_Name += ' ' + filter;
    }
    writer.AddStringArray("Filters", m_Filters);
    writer.AddStringArray("RequiredFilters", m_RequiredFilters);
    if (!m_ShaderOptions.empty()) {
        const auto options = writer.BeginArray("ShaderOptions");
        for (const auto& [name, value] : m_ShaderOptions) {
            const auto option = writer.BeginInlineObject();
            writer.AddString("Name", name);
            writer.AddInt("Value", value);
        }
    }
    // Bit 1 stands for colour, 2 for depth and 4 for stencil; flags of 3 write colour and depth.
    if (m_ClearFlags & 1) {
        writer.AddColor("ClearColor", m_ClearColor);
    }
    if (m_ClearFlags & 2) {
        writer.AddFloat("ClearZ", m_ClearDepth);
    }
    if (m_ClearFlags & 4) {
        writer.AddInt("StencilRef", m_ClearStencil);
    }
    vNEPass::Serialize(writer);
    m_FBO.Serialize(writer);
}

void vNEFilteredPass::_AddFilterName(std::vector<std::string>& names, vNEFilter::EType type) {
    // Types without a name, such as those beyond the table, are dropped.
    if (const std::string_view name = vNEFilter::GetFilterStr(type); !name.empty()) {
        names.emplace_back(name);
    }
}

void vNEFilteredPass::AddFilter(vNEFilter::EType type) {
    _AddFilterName(m_Filters, type);
}

void vNEFilteredPass::AddRequiredFilter(vNEFilter::EType type) {
    _AddFilterName(m_RequiredFilters, type);
}

void vNEFilteredPass::SetShaderOption(std::string_view name, uint16_t value) {
    // An option set twice keeps the later value; emplace alone would keep the first.
    if (const auto option = m_ShaderOptions.find(name); option != m_ShaderOptions.end()) {
        option->second = value;
    } else {
        m_ShaderOptions.emplace(name, value);
    }
}

void vNEFilteredPass::RemoveShaderOption(std::string_view name) {
    // Removing an option that isn't set does nothing.
    if (const auto option = m_ShaderOptions.find(name); option != m_ShaderOptions.end()) {
        m_ShaderOptions.erase(option);
    }
}

void vNEFilteredPass::SetClear(uint32_t flags, const KelRurColorf& color, float depth, int32_t stencil) {
    // Replaces an earlier clear as a whole; the flags aren't combined. Values whose bit is missing
    // are kept but not written.
    m_ClearFlags = flags;
    m_ClearColor = color;
    m_ClearDepth = depth;
    m_ClearStencil = stencil;
}
