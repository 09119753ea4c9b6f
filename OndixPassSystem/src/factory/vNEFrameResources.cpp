/*
 * Gives generators names and numbers for shared resources: texture file indices, shader parameter
 * ids, and target suffixes that last as long as the returned scope. A new object can take the
 * tables over from its predecessor, so that ids already handed out stay the same.
 */
#include "factory/vNEFrameResources.h"

#include <algorithm>
#include <utility>

int vNEFrameResources::_FindTextureFileIndex(std::string_view name) const {
    const auto file = std::ranges::find_if(
        m_TextureFiles, [&](const auto& candidate) { return candidate.MatchesName(name); });
    // An empty name gives -1 even if a file matches it.
    return name.empty() || file == m_TextureFiles.end() ? -1
                                                        : static_cast<int>(file - m_TextureFiles.begin());
}

uint32_t vNEFrameResources::_GetShaderParameterId(std::string_view name) {
    if (const auto known = m_ParameterIds.find(name); known != m_ParameterIds.end()) {
        return known->second;
    }
    // Taken before the name is added: with three names known, the fourth gets s_FirstParameterId +
    // 3.
    const uint32_t id = s_FirstParameterId + static_cast<uint32_t>(m_ShaderParameters.size());
    return m_ParameterIds[m_ShaderParameters.emplace_back(name)] = id;
}

vNEScope vNEFrameResources::_PushSuffix(std::string_view suffix) {
    m_Pool.PushSuffix(suffix);
    return vNEScope([this] { m_Pool.PopSuffix(); });
}

vNEScope vNEFrameResources::_ClearSuffixes() {
    m_Pool.SaveSuffix();
    m_Pool.Reset();
    return vNEScope([this] { m_Pool.RestoreLastSuffix(); });
}

void vNEFrameResources::TakeOver(vNEFrameResources& previous) {
    m_TextureFiles = std::move(previous.m_TextureFiles);
    // The ids' keys stay valid: a moved deque keeps its elements.
    m_ShaderParameters = std::move(previous.m_ShaderParameters);
    m_ParameterIds = std::move(previous.m_ParameterIds);
}
