/*
 * Keeps the resources that passes refer to by name: textures in the pool; files, buffers,
 * acceleration structures and DLSS features in deques of their own. Declaring one of the latter
 * looks for a match first and adds an entry if there is none. The name comes back as a reference
 * into the stored element, which stays valid while the deque grows at its end. Without an updater,
 * _DeclareTextureFiles goes over the finished passes and swaps paths and texture objects in their
 * parameters for such names. Shader parameters get numbers, which TakeOver carries from one
 * instance to the next.
 */
#include "generation/vNEFrameResources.h"

#include <Arbor/KelRurParameters.h>
#include <OndixKernelTools/vDDSImage.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "generation/vNEFramePasses.h"
#include "model/vNEEngineTextures.h"
#include "model/vNEPassSystemNameRegistry.h"
#include "model/vNEPassSystemUpdater.h"

namespace {

const std::string s_NoName;

template <typename TResource>
const TResource* Find(const std::deque<TResource>& resources, std::string_view name) {
    const auto found = std::ranges::find_if(
        resources, [&](const TResource& candidate) { return candidate.MatchesName(name); });
    return found == resources.end() ? nullptr : &*found;
}

template <typename TResource>
const std::string& Add(std::deque<TResource>& resources, TResource resource) {
    // MakeUnique runs before the move into the deque, and the name is read back from the stored
    // element. Callers should go on with that name, not the one they passed.
    vNEPassSystemNameRegistry::MakeUnique(resource);
    return resources.emplace_back(std::move(resource)).GetName();
}

// What all declarations have in common; the texts are the reports of a refusal.
template <typename TResource, typename TDesc>
const std::string& Declare(std::deque<TResource>& resources, const std::string& name, const TDesc& desc,
                           const char* withoutName, const char* withOtherDesc) {
    if (name.empty()) {
        CheckFailure__(withoutName);
        return s_NoName;
    }
    if (const TResource* const known = Find(resources, name)) {
        // Declaring the same thing twice is allowed and adds nothing. The same name with another
        // description is reported and yields s_NoName, while the first declaration stays as it is.
        if (known->GetDesc() == desc) {
            return known->GetName();
        }
        CheckFailure__(withOtherDesc);
        return s_NoName;
    }
    return Add(resources, TResource(name, desc));
}

}  // namespace

const std::string& vNEFrameResources::_ImportTexture(const std::string& name, const IRurTexturePtr& texture) {
    vNEEngineTextures* const textures = vNEEngineTextures::GetInstance();
    // Holding the texture takes an updater and a resource that the engine textures know; the
    // import below happens either way, also for a null texture.
    if (m_Updater && textures && texture) {
        if (const auto resource = textures->GetResource(texture)) {
            m_Updater->HoldTexture(resource);
        }
    }
    return m_Pool.ImportTexture(name, texture);
}

const std::string& vNEFrameResources::_DeclareTextureFile(const std::string& name, const KelString& file,
                                                          bool generateMips) {
    // An empty path becomes "TextureNotFound" with mips, whatever generateMips says.
    const vNEPassSystemTextureFileDesc desc = file.empty()
                                                  ? vNEPassSystemTextureFileDesc{"TextureNotFound", true}
                                                  : vNEPassSystemTextureFileDesc{file, generateMips};
    // Unlike in Declare, one name may be asked for with several files. "TextureFile" with a.dds
    // and then with b.dds adds two entries; a.dds again, with the same mip setting, finds the
    // first.
    const auto known = std::ranges::find_if(m_TextureFiles, [&](const auto& candidate) {
        return candidate.MatchesName(name) && candidate.GetDesc() == desc;
    });
    return known == m_TextureFiles.end() ? Add(m_TextureFiles, vNEPassSystemTextureFile(name, desc))
                                         : known->GetName();
}

const std::string& vNEFrameResources::_DeclareTextureBuffer(const std::string& name,
                                                            const vNEPassSystemBufferDesc& desc) {
    return Declare(m_Buffers, name, desc, "No Tmp TBO for NOW",
                   "You try to build the same TBO with different parameters");
}

const std::string& vNEFrameResources::_DeclareUnorderedBuffer(const std::string& name,
                                                              const vNEPassSystemUnorderedBufferDesc& desc) {
    return Declare(m_UnorderedBuffers, name, desc, "No Tmp TBO for NOW",
                   "You try to build the same SSBO with different parameters");
}

const std::string& vNEFrameResources::_DeclareTemporaryAS(const std::string& name) {
    if (name.empty()) {
        CheckFailure__("No Tmp AS for NOW");
        return s_NoName;
    }
    const vNEPassSystemAccelerationStructure* const known = Find(m_AccelerationStructures, name);
    return known ? known->GetName() : Add(m_AccelerationStructures, vNEPassSystemAccelerationStructure(name));
}

const std::string& vNEFrameResources::_DeclareDLSSFeature(const std::string& name,
                                                          const vNEPassSystemDLSSDesc& desc) {
    return Declare(m_DLSSFeatures, name, desc, "No Tmp DLSS for NOW",
                   "You try to build the same DLSS with different parameters");
}

bool vNEFrameResources::_IsDeclared(const std::string& name) const {
    // Acceleration structures and DLSS features aren't looked up here, so their names alone don't
    // count as declared.
    return m_Pool.FindIndex(name) >= 0 || _FindTextureFileIndex(name) >= 0 || Find(m_Buffers, name) ||
           Find(m_UnorderedBuffers, name);
}

void vNEFrameResources::_DeclareTextureFiles(vNEFramePasses& passes) {
    if (m_Updater) {
        return;
    }
    std::vector<IRurTexturePtr> hostTextures;
    const auto import = [&](const IRurTexturePtr& texture) -> const std::string& {
        const auto known = std::ranges::find(hostTextures, texture);
        // The position in the list serves as the number: the first texture gets 0 and
        // "IRurTexture", the second 1 and "IRurTexture1", and the first one again gets 0 and its
        // old name. It is taken before push_back, which may invalidate the iterator.
        const auto number = known - hostTextures.begin();
        if (known == hostTextures.end()) {
            hostTextures.push_back(texture);
        }
        return m_Pool.ImportTexture(number == 0 ? "IRurTexture" : "IRurTexture" + std::to_string(number),
                                    texture);
    };
    for (const vNEFramePasses::vGroup& group : passes.m_Groups) {
        for (const std::unique_ptr<vNEPass>& pass : group.m_Passes) {
            KelRurParameters parameters;
            pass->GetTextureParameters(parameters);
            // Collected apart, so that the parameters don't change while Visit walks them and a
            // pass without replacements is left alone.
            KelRurParameters replaced;
            const auto replace = [&](const KelRurParameters::Key& key, const std::string& name) {
                replaced.SetParamTexture(key.m_Name, KelString(name), KelRurParameters::s_Constant);
            };
            parameters.Visit([&]<typename T>(const KelRurParameters::Key& key, const T& value) {
                if constexpr (std::is_same_v<T, KelString>) {
                    // A string that names no declared texture or buffer is taken for a file path.
                    if (!_IsDeclared(value)) {
                        replace(key, _DeclareTextureFile("TextureFile", value, true));
                    }
                } else if constexpr (std::is_same_v<T, IRurTexturePtr>) {
                    if (value) {
                        replace(key, import(value));
                    }
                }
            });
            if (replaced.GetParamNumber() != 0) {
                pass->SetTextureParameters(replaced);
            }
        }
    }
}

bool vNEFrameResources::_IsDDSFormat16(const char* path) {
    vDDSImage image;
    // Checked from left to right: a null path isn't loaded, and the format is read after a
    // successful load. BC6H, which holds compressed half floats, is the one format that counts.
    return path && image.load(path, false, true) && image.get_format() == ONK::SUPPORTED_FORMAT::BC6H;
}

int vNEFrameResources::_FindTextureFileIndex(std::string_view name) const {
    const auto file = std::ranges::find_if(
        m_TextureFiles, [&](const auto& candidate) { return candidate.MatchesName(name); });
    return name.empty() || file == m_TextureFiles.end() ? -1
                                                        : static_cast<int>(file - m_TextureFiles.begin());
}

uint32_t vNEFrameResources::_GetShaderParameterId(std::string_view name) {
    if (const auto known = m_ParameterIds.find(name); known != m_ParameterIds.end()) {
        return known->second;
    }
    // Taken from the count before the name is added: the first name gets s_FirstParameterId, the
    // fourth gets 3 more.
    const uint32_t id = s_FirstParameterId + static_cast<uint32_t>(m_ShaderParameters.size());
    // The key refers to the string stored in the deque, since the caller's characters may not
    // last.
    return m_ParameterIds[m_ShaderParameters.emplace_back(name)] = id;
}

vNEScope vNEFrameResources::_PushSuffix(std::string_view suffix) {
    m_Pool.PushSuffix(suffix);
    return vNEScope([this] { m_Pool.PopSuffix(); });
}

vNEScope vNEFrameResources::_ClearSuffixes() {
    // Saved before the reset, or the scope would have no suffix to return to. The scope uses this
    // object when it ends, so it mustn't outlive it.
    m_Pool.SaveSuffix();
    m_Pool.Reset();
    return vNEScope([this] { m_Pool.RestoreLastSuffix(); });
}

void vNEFrameResources::TakeOver(vNEFrameResources& previous) {
    // The moves replace what this object holds, so call this before declaring files or parameters
    // here. The pool, buffers, acceleration structures and DLSS features aren't taken over.
    m_TextureFiles = std::move(previous.m_TextureFiles);
    // The ids' keys stay valid: a moved deque keeps its elements.
    m_ShaderParameters = std::move(previous.m_ShaderParameters);
    // Has to move together with the names. Ids without names would let a number be given out
    // twice, as the next one follows from the count of names; names without ids would get new
    // numbers.
    m_ParameterIds = std::move(previous.m_ParameterIds);
}
