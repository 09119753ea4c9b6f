/*
 * The interface through which compute work reaches the GPU, with one process-wide instance that
 * the host sets. A program is created, gets its parameters by name, is prepared and then
 * dispatched. Parameters and preparation need a prepare context, dispatching needs an execution
 * context, and creating or destroying needs neither. Success is told by the HRESULT, while new
 * numbers come back through reference parameters.
 */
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
    // Parameters go to a program by its number and are found by name. RurComputeBaseProgram sets
    // them before it calls PrepareProgram with the same context, and it doesn't look at the
    // results, so one failed input doesn't hold up the others.
    virtual HRESULT SetParameterMatrix(vPrepareContext* context, int32_t program, const char* name,
                                       const float* matrix) = 0;
    virtual HRESULT SetParameterFloat2(vPrepareContext* context, int32_t program, const char* name, float x,
                                       float y) = 0;
    virtual HRESULT SetParameterFloat3(vPrepareContext* context, int32_t program, const char* name, float x,
                                       float y, float z) = 0;
    virtual HRESULT SetParameterColor(vPrepareContext* context, int32_t program, const char* name, float red,
                                      float green, float blue, float alpha) = 0;
    virtual HRESULT SetParameterFloat(vPrepareContext* context, int32_t program, const char* name,
                                      float value) = 0;
    virtual HRESULT SetParameterString(vPrepareContext* context, int32_t program, const char* name,
                                       const char* text, int option) = 0;
    virtual HRESULT SetParameterTexture(vPrepareContext* context, int32_t program, const char* name,
                                        IRurTexturePtr texture) = 0;
    // Takes a number from CreateImage or GetImageView, not a texture. RurComputeBaseProgram comes
    // here for its int32_t inputs.
    virtual HRESULT SetParameterImage(vPrepareContext* context, int32_t program, const char* name,
                                      int32_t image) = 0;
    virtual HRESULT SetParameterUnorderedBuffer(vPrepareContext* context, int32_t program, const char* name,
                                                int32_t buffer) = 0;

    // GetImageView judges by the HRESULT alone and drops the number after a failure.
    virtual HRESULT CreateImage(IRurTexturePtr texture, int32_t& image) = 0;
    virtual HRESULT CreateBuffer(uint32_t usage, uint32_t size, const void* data, int32_t& buffer) = 0;
    virtual HRESULT RegisterBuffer(uint32_t gpuBuffer, int32_t& buffer) = 0;
    virtual HRESULT DestroyBuffer(int32_t buffer) = 0;
    // ReleaseImageView filters out -1 before it calls this; a direct call has no such check on its
    // way.
    virtual HRESULT DestroyImage(int32_t image) = 0;

    virtual HRESULT UpdateBuffer(vExecutionContext* context, int32_t buffer, const void* data, uint32_t first,
                                 uint32_t second) = 0;
    virtual HRESULT UpdateTextureFromBuffer(IRurTexturePtr texture, void* pixels,
                                            IRurTextureFormat::Type format, uint32_t width, uint32_t height,
                                            uint32_t depth, uint32_t mips, bool generateMipMaps,
                                            bool keep) = 0;
    virtual HRESULT UpdateTextureFromImage(IRurTexturePtr texture, const KelPixelImage* image, uint32_t slice,
                                           bool generateMipMaps, bool keep) = 0;
    virtual HRESULT UpdateTexture(IRurTexturePtr texture, const IRurTextureUpdateData& data) = 0;
    // Takes the same data as UpdateTexture, but works in the given execution context.
    virtual HRESULT UpdateTextureInContext(vExecutionContext* context, IRurTexturePtr texture,
                                           const IRurTextureUpdateData& data) = 0;
    virtual HRESULT UpdateTextureSparsely(IRurTexturePtr texture,
                                          const std::vector<IRurSparseRegion>& regions) = 0;

    virtual HRESULT MemoryBarrier(vExecutionContext* context, uint32_t flags) = 0;
    // The numbers of work groups must be above 0.
    virtual HRESULT Dispatch(vExecutionContext* context, int32_t program, uint32_t x, uint32_t y,
                             uint32_t z) = 0;
    virtual HRESULT MapBuffer(vExecutionContext* context, int32_t buffer, uint32_t mode, uint32_t first,
                              uint32_t second, void*& data) = 0;
    virtual HRESULT UnmapBuffer(vExecutionContext* context, int32_t buffer) = 0;
    virtual HRESULT ReadBack(vExecutionContext* context, const vBuffer::Region& region,
                             const vReadBackCallback& callback) = 0;
    virtual HRESULT ReadBackSLI(vExecutionContext* context, const vBuffer::Region& region,
                                const vReadBackCallback& first, const vReadBackCallback& second) = 0;
    virtual HRESULT GenerateMips(vExecutionContext* context, IRurTexturePtr texture) = 0;

    // RurComputeBaseProgram passes its own m_Program here, which is -1 at that moment, and takes
    // any other value for a program that exists. An implementation that fails must therefore leave
    // -1 in `program`.
    virtual HRESULT CreateProgram(const char* fileName, int32_t& program) = 0;
    virtual HRESULT DestroyProgram(int32_t program) = 0;
    // RurComputeBaseProgram calls this from Prepare and again from BeginCompute, so an
    // implementation must bear repeated calls for the same program. It passes empty options.
    virtual HRESULT PrepareProgram(vPrepareContext* context, int32_t program,
                                   const handletd<vShaderOptions>& options) = 0;
    // Virtual, so that the owner can delete the engine's object through this type. This destructor
    // doesn't reset the pointer that GetInstance returns; SetInstance(nullptr) does.
    virtual ~RurComputeManager() = default;

    // Null until the host has set the one that the engine made.
    static RurComputeManager* GetInstance();
    // Only stores the pointer: the manager set before isn't deleted. After null,
    // RurComputeBaseProgram::Create fails and its other steps do nothing.
    static void SetInstance(RurComputeManager* manager);

    // A writable image of the texture; -1 on failure.
    int32_t GetImageView(IRurTexturePtr texture);
    // Accepts -1, so the result of a failed GetImageView can be passed on unchecked.
    void ReleaseImageView(int32_t image);
};
