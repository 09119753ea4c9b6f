#pragma once
#include <OndixBase/Export.h>
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <memory>

class IRurTexture;
class KelDecalProjector;
class KelRurParameters;
class vBufferAlloc_v2;
class vMaterial;
class vMeshCache;
class vNEEngineTextures;
class vPrimitive;
class vTextureResource;

using IRurTexturePtr = ONK::vSmartPtr<IRurTexture>;

// The engine-wide singleton behind every viewpoint. It tells the renderer what it must know before the first
// frame, owns the buffers that the geometry shares, and turns the host's names and parameters into textures
// and materials. Main thread, except for the shared buffers and the mesh cache, which workers ask for.
class ONDIXBASE_API vNERenderEngine {
public:
    // True when there is one afterwards. Doesn't initialise it.
    static bool CreateInstance();
    // False when there was none.
    static bool DestroyInstance();
    static vNERenderEngine* GetInstance();

    // Once. Without the renderer's resource manager it does nothing yet and may be called again.
    void Init();

    // Null when sharing is switched off.
    vBufferAlloc_v2* GetBufferAllocVBO() const { return m_VertexAllocator.get(); }
    vBufferAlloc_v2* GetBufferAllocIBO() const { return m_IndexAllocator.get(); }
    // Never null; lives as long as the process.
    static vMeshCache* GetGlobalMeshCache();

    // How the rasterizer is forced to draw the main viewpoint, or else all others.
    uint32_t GetRasterizerForceMode(int main) const { return _GetForceMode(main).m_Mode; }
    // Whether the environment set it; then the host's own wish doesn't count.
    bool IsRasterizerForceModeSet(int main) const { return _GetForceMode(main).m_IsSet; }
    int GetVIDBufferedDrawFlag() const { return m_VIDBufferedDraw; }

    // Both come without a reference: whoever keeps them takes one at once.
    // The fallback texture for a name that nobody knows.
    vTextureResource* CreateTexture(const char* name);
    // Null when the effect can't be loaded. The parameters may be null.
    vMaterial* CreateMaterial(const char* effectName, const KelRurParameters* parameters);
    // Writes the parameters under their own names.
    void UpdateMaterial(vMaterial* material, const KelRurParameters* parameters);

    vTextureResource* GetFallbackTexture();
    // Arrays of lookup tables, one file a layer. Empty while a file is missing.
    const IRurTexturePtr& GetAreaLightLUTTexture();
    const IRurTexturePtr& GetEnvBRDFTexture();
    // What is drawn where a decal is projected; null for an unknown shape.
    vPrimitive* GetDecalBoundingPrimitive(const KelDecalProjector* projector);

    // Lets go of everything that lives on the GPU when the rasterizer stops. Streams that are prepared later
    // find fresh shared buffers, the rest is built again on its next use.
    void ResetBufferAllocators();
    void ReleaseLookupTextures();

    vNERenderEngine(const vNERenderEngine&) = delete;
    vNERenderEngine& operator=(const vNERenderEngine&) = delete;

private:
    struct ForceMode {
        uint32_t m_Mode = 1;
        bool m_IsSet = false;
    };

    vNERenderEngine();
    virtual ~vNERenderEngine();

    const ForceMode& _GetForceMode(int main) const { return main != 0 ? m_MainMode : m_OtherMode; }
    void _ReleaseGPUObjects();

    bool m_IsInitialised = false;
    ForceMode m_OtherMode;
    ForceMode m_MainMode;
    int m_VIDBufferedDraw = 0;
    std::unique_ptr<vNEEngineTextures> m_PassSystemTextures;
    std::array<std::unique_ptr<vPrimitive>, 3> m_DecalPrimitives;  // by shape
    ONK::vSmartPtr<vTextureResource> m_FallbackTexture;
    IRurTexturePtr m_EnvBRDFTexture;
    IRurTexturePtr m_AreaLightLUTTexture;
    std::unique_ptr<vBufferAlloc_v2> m_VertexAllocator;
    std::unique_ptr<vBufferAlloc_v2> m_IndexAllocator;
};
