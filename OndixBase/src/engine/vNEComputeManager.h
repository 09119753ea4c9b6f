/*
 * Lets the host make GPU resources and programs, refer to them by number and record compute work
 * with them. Setting values and preparing a program take a prepare context, while dispatches,
 * barriers, mips and read-backs take an execution context. The usual path of a program is
 * CreateProgram, the value setters, PrepareProgram, Dispatch and at the end DestroyProgram.
 */
#pragma once
#include <Plinth/RurComputeManager.h>

#include <type_traits>

#include "engine/RurComputeResourceManager.h"

class vZEFXEffect;

// The host's way to compute on the GPU: its buffers, images and programs. The host owns it, over engine stops
// too; what lived on the GPU is gone then. Several threads may create and destroy resources; whoever records
// work owns the context for that time.
//
// A number that stands for nothing is nothing to do, not an error.
class vNEComputeManager : public RurComputeManager {
public:
    // The value setters return S_OK even when nothing was set, so the result can't be used to find
    // out whether a program or a name exists.
    HRESULT SetParameterMatrix(vPrepareContext* context, int32_t program, const char* name,
                               const float* matrix) override;
    HRESULT SetParameterFloat2(vPrepareContext* context, int32_t program, const char* name, float x,
                               float y) override;
    HRESULT SetParameterFloat3(vPrepareContext* context, int32_t program, const char* name, float x, float y,
                               float z) override;
    HRESULT SetParameterColor(vPrepareContext* context, int32_t program, const char* name, float red,
                              float green, float blue, float alpha) override;
    HRESULT SetParameterFloat(vPrepareContext* context, int32_t program, const char* name,
                              float value) override;
    HRESULT SetParameterString(vPrepareContext* context, int32_t program, const char* name, const char* text,
                               int option) override;
    HRESULT SetParameterTexture(vPrepareContext* context, int32_t program, const char* name,
                                IRurTexturePtr texture) override;
    // Takes a number from CreateImage, not a GPU handle. -1 is accepted and changes nothing.
    HRESULT SetParameterImage(vPrepareContext* context, int32_t program, const char* name,
                              int32_t image) override;
    HRESULT SetParameterUnorderedBuffer(vPrepareContext* context, int32_t program, const char* name,
                                        int32_t buffer) override;

    HRESULT CreateImage(IRurTexturePtr texture, int32_t& image) override;
    // Data may be null; otherwise it has to hold at least size bytes. The number is -1 after a
    // failure.
    HRESULT CreateBuffer(uint32_t usage, uint32_t size, const void* data, int32_t& buffer) override;
    // Hands the GPU buffer over: DestroyBuffer deletes it just like one made by CreateBuffer.
    HRESULT RegisterBuffer(uint32_t gpuBuffer, int32_t& buffer) override;
    HRESULT DestroyBuffer(int32_t buffer) override;
    HRESULT DestroyImage(int32_t image) override;

    // At an offset, as many bytes.
    HRESULT UpdateBuffer(vExecutionContext* context, int32_t buffer, const void* data, uint32_t offset,
                         uint32_t size) override;
    // The four texture updates without a context fail only for a null texture.
    HRESULT UpdateTextureFromBuffer(IRurTexturePtr texture, void* pixels, IRurTextureFormat::Type format,
                                    uint32_t width, uint32_t height, uint32_t layer, uint32_t level,
                                    bool generateMipMaps, bool keep) override;
    HRESULT UpdateTextureFromImage(IRurTexturePtr texture, const KelPixelImage* image, uint32_t slice,
                                   bool generateMipMaps, bool keep) override;
    HRESULT UpdateTexture(IRurTexturePtr texture, const IRurTextureUpdateData& data) override;
    HRESULT UpdateTextureInContext(vExecutionContext* context, IRurTexturePtr texture,
                                   const IRurTextureUpdateData& data) override;
    HRESULT UpdateTextureSparsely(IRurTexturePtr texture,
                                  const std::vector<IRurSparseRegion>& regions) override;

    HRESULT MemoryBarrier(vExecutionContext* context, uint32_t flags) override;
    // Each count has to be from 1 to 0x7FFFFFFF. The program must have been prepared in the same
    // context.
    HRESULT Dispatch(vExecutionContext* context, int32_t program, uint32_t x, uint32_t y,
                     uint32_t z) override;
    // Neither this nor UnmapBuffer uses the context, so it may be null.
    HRESULT MapBuffer(vExecutionContext* context, int32_t buffer, uint32_t mode, uint32_t offset,
                      uint32_t size, void*& data) override;
    HRESULT UnmapBuffer(vExecutionContext* context, int32_t buffer) override;
    // The region names the buffer by the host's number, and offset plus size must stay within the
    // buffer, or the call fails.
    HRESULT ReadBack(vExecutionContext* context, const vBuffer::Region& region,
                     const vReadBackCallback& callback) override;
    HRESULT ReadBackSLI(vExecutionContext* context, const vBuffer::Region& region,
                        const vReadBackCallback& first, const vReadBackCallback& second) override;
    HRESULT GenerateMips(vExecutionContext* context, IRurTexturePtr texture) override;

    HRESULT CreateProgram(const char* fileName, int32_t& program) override;
    HRESULT DestroyProgram(int32_t program) override;
    // Needed in each execution context before a Dispatch there.
    HRESULT PrepareProgram(vPrepareContext* context, int32_t program,
                           const handletd<vShaderOptions>& options) override;

private:
    // Null for none, after a report for a context of another kind.
    vZEFXEffect* _GetProgram(const vPrepareContext* context, int32_t program) const;
    // Defined in the source file, which is enough because only members defined there call it.
    template <class... Values>
    HRESULT _SetParameter(const vPrepareContext* context, int32_t program, const char* name,
                          int (vZEFXEffect::*set)(int, Values...),
                          std::type_identity_t<Values>... values) const;

    // Each table counts from 0 for itself, so the same number can stand for a buffer, an image and
    // a program at once. Mixing up the kinds isn't noticed.
    RurComputeResourceManager<uint32_t> m_Buffers;
    RurComputeResourceManager<uint32_t> m_Images;
    RurComputeResourceManager<vZEFXEffect*> m_Programs;  // owned until they are destroyed
};
