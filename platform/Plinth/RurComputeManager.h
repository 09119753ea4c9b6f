#pragma once
#include <Anvil/vBuffer.h>
#include <Arbor/IRurTexture.h>
#include <OndixKernel/handletd.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <vector>

class vShaderOptions;
struct vExecutionContext;
struct vPrepareContext;
struct vReadBackCallback;

// Runs the host's own compute work on the GPU. The engine implements it; the host owns it. Programs, buffers
// and images are numbers of the manager, -1 for none.
class RurComputeManager {
public:
    virtual HRESULT SetParameterMatrix(vPrepareContext* context, std::int32_t program, const char* name,
                                       const float* matrix) = 0;
    virtual HRESULT SetParameterFloat2(vPrepareContext* context, std::int32_t program, const char* name,
                                       float x, float y) = 0;
    virtual HRESULT SetParameterFloat3(vPrepareContext* context, std::int32_t program, const char* name,
                                       float x, float y, float z) = 0;
    virtual HRESULT SetParameterColor(vPrepareContext* context, std::int32_t program, const char* name,
                                      float red, float green, float blue, float alpha) = 0;
    virtual HRESULT SetParameterFloat(vPrepareContext* context, std::int32_t program, const char* name,
                                      float value) = 0;
    virtual HRESULT SetParameterString(vPrepareContext* context, std::int32_t program, const char* name,
                                       const char* text, int option) = 0;
    virtual HRESULT SetParameterTexture(vPrepareContext* context, std::int32_t program, const char* name,
                                        IRurTexturePtr texture) = 0;
    virtual HRESULT SetParameterImage(vPrepareContext* context, std::int32_t program, const char* name,
                                      std::int32_t image) = 0;
    virtual HRESULT SetParameterUnorderedBuffer(vPrepareContext* context, std::int32_t program,
                                                const char* name, std::int32_t buffer) = 0;

    virtual HRESULT CreateImage(IRurTexturePtr texture, std::int32_t& image) = 0;
    virtual HRESULT CreateBuffer(std::uint32_t usage, std::uint32_t size, const void* data,
                                 std::int32_t& buffer) = 0;
    virtual HRESULT RegisterBuffer(std::uint32_t gpuBuffer, std::int32_t& buffer) = 0;
    virtual HRESULT DestroyBuffer(std::int32_t buffer) = 0;
    virtual HRESULT DestroyImage(std::int32_t image) = 0;

    virtual HRESULT UpdateBuffer(vExecutionContext* context, std::int32_t buffer, const void* data,
                                 std::uint32_t first, std::uint32_t second) = 0;
    virtual HRESULT UpdateTextureFromBuffer(IRurTexturePtr texture, void* pixels,
                                            IRurTextureFormat::Type format, std::uint32_t width,
                                            std::uint32_t height, std::uint32_t depth, std::uint32_t mips,
                                            bool generateMipMaps, bool keep) = 0;
    virtual HRESULT UpdateTextureFromImage(IRurTexturePtr texture, const KelPixelImage* image,
                                           std::uint32_t slice, bool generateMipMaps, bool keep) = 0;
    virtual HRESULT UpdateTexture(IRurTexturePtr texture, const IRurTextureUpdateData& data) = 0;
    virtual HRESULT UpdateTextureInContext(vExecutionContext* context, IRurTexturePtr texture,
                                           const IRurTextureUpdateData& data) = 0;
    virtual HRESULT UpdateTextureSparsely(IRurTexturePtr texture,
                                          const std::vector<IRurSparseRegion>& regions) = 0;

    virtual HRESULT MemoryBarrier(vExecutionContext* context, std::uint32_t flags) = 0;
    // The numbers of work groups must be above 0.
    virtual HRESULT Dispatch(vExecutionContext* context, std::int32_t program, std::uint32_t x,
                             std::uint32_t y, std::uint32_t z) = 0;
    virtual HRESULT MapBuffer(vExecutionContext* context, std::int32_t buffer, std::uint32_t mode,
                              std::uint32_t first, std::uint32_t second, void*& data) = 0;
    virtual HRESULT UnmapBuffer(vExecutionContext* context, std::int32_t buffer) = 0;
    virtual HRESULT ReadBack(vExecutionContext* context, const vBuffer::Region& region,
                             const vReadBackCallback& callback) = 0;
    virtual HRESULT ReadBackSLI(vExecutionContext* context, const vBuffer::Region& region,
                                const vReadBackCallback& first, const vReadBackCallback& second) = 0;
    virtual HRESULT GenerateMips(vExecutionContext* context, IRurTexturePtr texture) = 0;

    virtual HRESULT CreateProgram(const char* fileName, std::int32_t& program) = 0;
    virtual HRESULT DestroyProgram(std::int32_t program) = 0;
    virtual HRESULT PrepareProgram(vPrepareContext* context, std::int32_t program,
                                   const handletd<vShaderOptions>& options) = 0;
    virtual ~RurComputeManager() = default;

    // Null until the host has set the one that the engine made.
    static RurComputeManager* GetInstance();
    static void SetInstance(RurComputeManager* manager);

    // A writable image of the texture; -1 on failure.
    std::int32_t GetImageView(IRurTexturePtr texture);
    void ReleaseImageView(std::int32_t image);
};
