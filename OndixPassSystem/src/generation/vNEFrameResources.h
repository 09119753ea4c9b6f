#pragma once
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>

#include "model/vNEPassScene.h"
#include "model/vNEPassSystemRenderTargetPool.h"
#include "model/vNEPassSystemResource.h"
#include "vNEScope.h"

class KelString;
class vNEFramePasses;
class vNEPassSystemUpdater;

// A render target without a name of its own, reserved until this ends.
class vNETemporaryTarget {
public:
    vNETemporaryTarget(vNEPassSystemRenderTargetPool& pool, const vNEPassSystemTextureDesc& desc)
        : m_Name(pool.Acquire({}, desc)), m_Use([&pool, name = m_Name] { pool.Release(name); }) {}

    const std::string& GetName() const { return m_Name; }

private:
    std::string m_Name;
    vNEScope m_Use;
};

// Everything that passes name: render targets, texture files, buffers, acceleration structures, upscaling
// features, and the numbers of shader parameters. Part of vNEFrame; the factory prints them as the Textures
// text.
//
// Each declaration gives the unique name to be used in passes. It is empty when the request was refused;
// generation then goes on without the resource. Names stay valid until the next generation.
class vNEFrameResources {
public:
    // The updater may be null.
    explicit vNEFrameResources(vNEPassSystemUpdater* updater) : m_Updater(updater) {}
    // At the end of a generation: the updater may end before the frame.
    void ForgetUpdater() { m_Updater = nullptr; }

    const std::string& _AcquireRenderTarget(const std::string& name, const vNEPassSystemTextureDesc& desc,
                                            bool external = false) {
        return m_Pool.Acquire(name, desc, external);
    }
    // The updater holds it as long as the texts that name it.
    const std::string& _ImportTexture(const std::string& name, const IRurTexturePtr& texture);
    // An empty file stands for the engine's "TextureNotFound".
    const std::string& _DeclareTextureFile(const std::string& name, const KelString& file, bool generateMips);
    const std::string& _DeclareTextureBuffer(const std::string& name, const vNEPassSystemBufferDesc& desc);
    const std::string& _DeclareUnorderedBuffer(const std::string& name,
                                               const vNEPassSystemUnorderedBufferDesc& desc);
    const std::string& _DeclareTemporaryAS(const std::string& name);
    const std::string& _DeclareDLSSFeature(const std::string& name, const vNEPassSystemDLSSDesc& desc);
    // Declares the textures that the finished passes name and nobody declared. Nothing with an updater,
    // which hands textures over itself.
    void _DeclareTextureFiles(vNEFramePasses& passes);
    static bool _IsDDSFormat16(const char* path);

    // -1 when there is none.
    int _FindTextureFileIndex(std::string_view name) const;
    // Whether a texture parameter of that value names a resource of the frame, not a file.
    bool _IsDeclared(const std::string& name) const;

    // The number by which the renderer knows a shader parameter.
    uint32_t _GetShaderParameterId(std::string_view name);
    // Lets a pass read or write a resource through a parameter of its shaders.
    void _Bind(vNEEffectPass& pass, std::string_view resource, vNEEffectPass::EBinding type,
               std::string_view parameter) {
        pass.AddResourceBinding(resource, type, _GetShaderParameterId(parameter));
    }

    // Makes the pool append a text to the names of all targets until the scope ends.
    vNEScope _PushSuffix(std::string_view suffix);
    // Has the pool name targets without suffixes until the scope ends.
    vNEScope _ClearSuffixes();

    // What a factory lists and numbers once it does so in all its generations.
    void TakeOver(vNEFrameResources& previous);

    vNEPassSystemRenderTargetPool m_Pool;
    std::deque<vNEPassSystemTextureFile> m_TextureFiles;
    std::deque<vNEPassSystemBuffer> m_Buffers;
    std::deque<vNEPassSystemUnorderedBuffer> m_UnorderedBuffers;
    std::deque<vNEPassSystemAccelerationStructure> m_AccelerationStructures;
    std::deque<vNEPassSystemDLSS> m_DLSSFeatures;
    std::deque<std::string> m_ShaderParameters;  // in the order of their numbers

    static constexpr uint32_t s_FirstParameterId = 0x80000000u;

private:
    vNEPassSystemUpdater* m_Updater;
    std::unordered_map<std::string_view, uint32_t> m_ParameterIds;  // views into m_ShaderParameters
};
