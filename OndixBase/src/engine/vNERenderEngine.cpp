/*
 * Holds the engine's shared GPU objects and turns the host's textures and parameters into
 * materials. Init registers semantics, camera updaters and passes and sets up the shared vertex
 * and index allocators; it needs the resource manager to exist. Lookup textures, the fallback
 * texture and decal shapes are made at their first use and kept in members. Releasing the GPU
 * objects empties these members, so the next request builds them again. Material parameters travel
 * through a visitor, which comes back to CreateTexture for textures given by name.
 */
#include <Arbor/IRurTexture.h>
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelResourceManager.h>
#include <Arbor/KelRurParameters.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/RurTextureFactory.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPasses.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vResourceLoaders.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vMeshCache.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vProfiler.h>
#include <OndixMath/vStreamedActivation.h>

#include <new>
#include <span>
#include <string>
#include <vector>

#include "cameras/vNECameraViewsUpdaters.h"
#include "engine/vNEDecalPrimitive.h"
#include "engine/vNESemantics.h"
#include "geometry/vSharedBuffers.h"
#include "textures/vNEPassSystemTextures.h"
#include "textures/vNEProceduralTexture.h"
#include "textures/vNETexture.h"
#include "vNESettings.h"

namespace {

vNERenderEngine* s_Instance = nullptr;

template <class... Passes>
void RegisterPasses() {
    (Passes::Register(), ...);
}

void RegisterAllPasses() {
    RegisterPasses<vPass_RenderSceneGraph, vPass_RenderDOFBokeh, vPass_RenderFullscreen, vPass_Clear,
                   vPass_GenerateMips, vPass_Resolve, vPass_Blit, vPass_RenderShadowMap, vPass_DebugShadows,
                   vPass_Render2DQuad, vPass_RenderGPUSectionProfile, vPass_Profiling, vPass_MemoryBarrier,
                   vPass_ComputeShader, vPass_DrawText, vPass_RenderClipMapAndData,
                   vPass_RenderCurveClippingData, vPass_GPGPU, vPass_OpenVRSubmit, vPass_OpenVRSubmitSLI,
                   vPass_OpenVRStencil, vPass_OpenVRWaitGetPoses, vPass_OpenVRMirror, vPass_SensorUpdate,
                   vPass_SensorRootViewDecl, vPass_TechViz, vPass_SparseSyncData, vPass_Occlusion,
                   vPass_CreateBVH, vPass_TraceRays, vPass_ClearBuffer, vPass_GPUPickingReadback,
                   vPass_EvalDLSS>();
}

// Type 0 is used for vertices and 1 for indices. The limit is 256 times the chunk size. Null when
// the allocator object can't be allocated.
std::unique_ptr<vBufferAlloc_v2> MakeAllocator(uint32_t type) {
    constexpr uint32_t chunkSize = 0x800000;
    constexpr uint32_t limit = 0x80000000u;
    return std::unique_ptr<vBufferAlloc_v2>(new (std::nothrow) vBufferAlloc_v2(type, chunkSize, limit));
}

vTextureResource* FindTexture(const char* name) {
    auto* resources = vResourceManager::GetInstance();
    // The cast also gives null when the name belongs to a resource of another kind, which callers
    // treat like a missing texture.
    return resources != nullptr ? dynamic_cast<vTextureResource*>(resources->Get("Texture", name)) : nullptr;
}

KelReference<KelPixelImage> FindProceduralImage(const char* name) {
    if (KelTexturePixelImage* image = KelTexturePixelImage::GetImageFromList(name)) {
        // Adopt takes over the reference that comes with the listed image, whereas the manager's
        // image below goes through the ordinary constructor.
        return KelReference<KelPixelImage>::Adopt(image);
    }
    return KelReference(KelPixelImageManager::GetInstance()->GetImage(name));
}

// An image that is there even without any file.
vTextureResource* BuildFallbackTexture() {
    // Four texels of 32 bits each, which is what the 2 by 2 RGBA8 description below calls for.
    constexpr uint32_t texels[] = {0x01000001, 0x01000001, 0x01000001, 0x01000001};
    vTexture::TransferDesc transfer;
    transfer.m_Data = vDataBlob(texels, sizeof(texels));
    return vTextureResource::CreateInstance(
        {vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault, 2, 2, 1, 1, false}, transfer);
}

// Empty unless every file is there.
IRurTexturePtr LoadLayers(std::span<const char* const> names) {
    const auto* resources = vResourceManager::GetInstance();
    if (resources == nullptr) {
        return {};
    }
    // Sized in advance, because the pointers collected in the loop lead into these strings. If the
    // vector grew meanwhile, short strings would move with their characters and the pointers would
    // dangle.
    std::vector<std::string> paths(names.size());
    std::vector<const char*> files;
    for (size_t i = 0; i < names.size(); ++i) {
        if (FAILED(resources->FindResourceW("Texture", names[i], paths[i]))) {
            return {};
        }
        files.push_back(paths[i].c_str());
    }
    return RurTextureFactory::CreateTextureLayerFromFiles(files.data(), static_cast<uint32_t>(files.size()),
                                                          false, true);
}

// Writes one host parameter into a material, under its own name.
struct ParameterWriter {
    vNERenderEngine& m_Engine;
    vMaterial& m_Material;

    void operator()(const KelRurParameters::Key& key, float value) {
        m_Material.SetParameterFloat(key.m_Name.c_str(), value);
    }
    void operator()(const KelRurParameters::Key& key, const std::array<float, 2>& values) {
        m_Material.SetParameterFloat2(key.m_Name.c_str(), values.data());
    }
    void operator()(const KelRurParameters::Key& key, const std::array<float, 3>& values) {
        m_Material.SetParameterFloat3(key.m_Name.c_str(), values.data());
    }
    void operator()(const KelRurParameters::Key& key, const std::array<float, 4>& values) {
        m_Material.SetParameterFloat4(key.m_Name.c_str(), values.data());
    }
    void operator()(const KelRurParameters::Key& key, int32_t value) {
        m_Material.SetParameterInt(key.m_Name.c_str(), value);
    }
    void operator()(const KelRurParameters::Key& key, bool value) {
        m_Material.SetParameterBool(key.m_Name.c_str(), value);
    }
    void operator()(const KelRurParameters::Key& key, const KelString& textureName) {
        // Held here, because the material may refuse it.
        const ONK::vSmartPtr<vTextureResource> texture = m_Engine.CreateTexture(textureName.c_str());
        m_Material.SetParameterTexture(key.m_Name.c_str(), texture.Get());
    }
    void operator()(const KelRurParameters::Key& key, const IRurTexturePtr& texture) {
        // Without a resource the parameter keeps its former value. The overload for names differs:
        // there the fallback texture takes the place of a missing one.
        if (const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(texture)) {
            m_Material.SetParameterTexture(key.m_Name.c_str(), resource.Get());
        }
    }
    void operator()(const KelRurParameters::Key& key, const KelRurParameters::ShaderOption& option) {
        if (option.m_Enabled) {
            // The value is narrowed to 16 bits. When the option is off, its value is ignored.
            m_Material.EnableOption(key.m_Name.c_str(), static_cast<uint16_t>(option.m_Value));
        } else {
            m_Material.DisableOption(key.m_Name.c_str());
        }
    }
    void operator()(const KelRurParameters::Key& key, const Kel4x4Matrix& matrix) {
        float values[16];
        matrix.GetMatrixInFloat(values);
        m_Material.SetParameterMatrix(key.m_Name.c_str(), values);
    }
};

}  // namespace

// The engine is still under construction when it is passed on here, so the pass textures can keep
// the reference but can't count on anything that Init sets up.
vNERenderEngine::vNERenderEngine() : m_PassSystemTextures(std::make_unique<vNEPassSystemTextures>(*this)) {}

vNERenderEngine::~vNERenderEngine() {
    if (auto* hostResources = KelResourceManager::GetInstance()) {
        // The host's resources and images go first, while the shared allocators still exist; the
        // release afterwards ends those.
        hostResources->Clean();
        hostResources->CleanPixelImageManager();
    }
    _ReleaseGPUObjects();
}

bool vNERenderEngine::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNERenderEngine;
    }
    // True also when the engine was there before; false means that the allocation failed.
    return s_Instance != nullptr;
}

bool vNERenderEngine::DestroyInstance() {
    const bool existed = s_Instance != nullptr;
    // The pointer is cleared after the deletion, so code called from the destructor still gets the
    // engine from GetInstance.
    delete s_Instance;
    s_Instance = nullptr;
    return existed;
}

vNERenderEngine* vNERenderEngine::GetInstance() {
    return s_Instance;
}

vMeshCache* vNERenderEngine::GetGlobalMeshCache() {
    // Never destroyed: the engine may end while the process exits.
    static vMeshCache* const s_MeshCache = new vMeshCache;
    return s_MeshCache;
}

// Can be called repeatedly. Without a resource manager it stops after reading the modes and leaves
// the engine uninitialised, so that a later call does the rest.
void vNERenderEngine::Init() {
    if (m_IsInitialised) {
        return;
    }
    constexpr const char* mainMode = "RurRasterizerForceMode";
    constexpr const char* otherMode = "RurRasterizerForceModeOtherVp";
    // Keeps the value together with whether it was set at all, since a default of 2 can't be told
    // from a chosen 2 otherwise.
    m_MainMode = {static_cast<uint32_t>(vNESettings::GetInt(mainMode, 2)), vNESettings::IsPresent(mainMode)};
    m_OtherMode = {static_cast<uint32_t>(vNESettings::GetInt(otherMode, 1)),
                   vNESettings::IsPresent(otherMode)};
    if (vResourceManager::GetInstance() == nullptr) {
        return;
    }
    RegisterEngineSemantics();
    RegisterCameraViewsUpdaters();
    m_VIDBufferedDraw = ::GetVIDBufferedDrawFlag();  // the host's, not the member
    RegisterAllPasses();
    // Only the value 1 turns sharing off. The allocators then stay null, and whoever uses them has
    // to allow for that.
    if (vNESettings::GetInt("RurDisableSharing", 0) != 1) {
        m_VertexAllocator = MakeAllocator(0);
        m_IndexAllocator = MakeAllocator(1);
    }
    ONK::vStreamedActivation::EnableStreamedVersion();
    // Set at the very end, so that it stands for a complete initialisation and the registrations
    // above happen once.
    m_IsInitialised = true;
}

void vNERenderEngine::_ReleaseGPUObjects() {
    // The cached meshes are let go before the allocators, so that the cache doesn't hold on to
    // shared geometry whose buffers have ended.
    GetGlobalMeshCache()->Reset();
    m_VertexAllocator.reset();
    m_IndexAllocator.reset();
    // Goes up with each release, so a count noted earlier no longer matches once the allocators
    // have been replaced.
    ++vSharedBuffers::s_ResetCount;
    m_DecalPrimitives = {};
    ReleaseLookupTextures();
}

// Brings back just those allocators that existed, so sharing that was turned off stays off.
// Pointers to the old allocators and decal primitives are invalid after this call.
void vNERenderEngine::ResetBufferAllocators() {
    const bool hasVertices = m_VertexAllocator != nullptr;
    const bool hasIndices = m_IndexAllocator != nullptr;
    _ReleaseGPUObjects();
    if (hasVertices) {
        m_VertexAllocator = MakeAllocator(0);
    }
    if (hasIndices) {
        m_IndexAllocator = MakeAllocator(1);
    }
}

// Only the engine's own references are dropped; the getters load the textures again when asked.
void vNERenderEngine::ReleaseLookupTextures() {
    m_FallbackTexture.Reset();
    m_EnvBRDFTexture.Reset();
    m_AreaLightLUTTexture.Reset();
}

// Procedural names are looked up among the host's images, all others among the texture resources.
// A null name, a missing image or a missing file ends at the fallback, which is one shared texture
// and not a new one for each call.
vTextureResource* vNERenderEngine::CreateTexture(const char* name) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNERenderEngine::CreateTexture");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    vTextureResource* texture = nullptr;
    if (name != nullptr && vNEIsProceduralName(name)) {
        if (const KelReference<KelPixelImage> image = FindProceduralImage(name)) {
            // If this gives null there is no second attempt by file name; the fallback is used.
            texture = vNECreateProceduralTexture(image.Get(), name);
        }
    } else if (name != nullptr) {
        texture = FindTexture(name);
    }
    return texture != nullptr ? texture : GetFallbackTexture();
}

// Prefers the resource called TextureNotFound if it is already there and otherwise builds a small
// texture in memory. Whichever is found first is kept until ReleaseLookupTextures.
vTextureResource* vNERenderEngine::GetFallbackTexture() {
    if (!m_FallbackTexture) {
        auto* const resources = vResourceManager::GetInstance();
        m_FallbackTexture = dynamic_cast<vTextureResource*>(
            resources != nullptr ? resources->GetIfThere("Texture", "TextureNotFound") : nullptr);
    }
    if (!m_FallbackTexture) {
        m_FallbackTexture = BuildFallbackTexture();
    }
    return m_FallbackTexture.Get();
}

vMaterial* vNERenderEngine::CreateMaterial(const char* effectName, const KelRurParameters* parameters) {
    const std::string name = effectName != nullptr ? effectName : "";
    constexpr uint32_t anyFormat = vZEFXLoader::eEffect | vZEFXLoader::ePZEFX0 | vZEFXLoader::ePZEFX1;
    vMaterial* material = vMaterial::CreateInstance(
        vZEFXLoader::LoadEffect(anyFormat, name.substr(0, name.rfind('.')).c_str(), true));
    UpdateMaterial(material, parameters);
    return material;
}

void vNERenderEngine::UpdateMaterial(vMaterial* material, const KelRurParameters* parameters) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNERenderEngine::UpdateMaterial");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    if (material != nullptr && parameters != nullptr) {
        // Each value goes through the overload for its type. Without a material or parameters
        // nothing happens, so CreateMaterial can call this unchecked.
        parameters->Visit(ParameterWriter{*this, *material});
    }
}

const IRurTexturePtr& vNERenderEngine::GetAreaLightLUTTexture() {
    constexpr const char* names[] = {"AreaLightGGX1", "AreaLightGGX2", "AreaLightSheenAshikmin",
                                     "AreaLightSheenEstevez"};
    if (!m_AreaLightLUTTexture) {
        // The order of the names is the order of the layers. If one file is missing the member
        // stays empty, and each further call searches again.
        m_AreaLightLUTTexture = LoadLayers(names);
    }
    return m_AreaLightLUTTexture;
}

const IRurTexturePtr& vNERenderEngine::GetEnvBRDFTexture() {
    constexpr const char* names[] = {"env_brdf_0", "env_brdf_1", "env_brdf_2",
                                     "env_brdf_3", "env_brdf_4", "env_brdf_5"};
    if (!m_EnvBRDFTexture) {
        // Same scheme with six layers: all or none, and another attempt at the next call after a
        // failure.
        m_EnvBRDFTexture = LoadLayers(names);
    }
    return m_EnvBRDFTexture;
}

vPrimitive* vNERenderEngine::GetDecalBoundingPrimitive(const KelDecalProjector* projector) {
    // The geometry number serves as an index into the fixed set of primitives, so one beyond it
    // gives null instead of reading past the end.
    if (projector == nullptr || projector->GetBoundingGeom() >= m_DecalPrimitives.size()) {
        return nullptr;
    }
    std::unique_ptr<vPrimitive>& primitive = m_DecalPrimitives[projector->GetBoundingGeom()];
    if (primitive == nullptr) {
        // Built once for each shape and shared by all projectors that use it. The engine owns it,
        // and the returned pointer ends when the GPU objects are released.
        primitive = vNECreateDecalPrimitive(projector->GetBoundingGeom());
    }
    return primitive.get();
}
