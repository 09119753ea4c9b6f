#pragma once
#include <Plinth/RurComputeManager.h>

// The host's way to compute on the GPU: its buffers, images and programs. Refuses every request so far.
class vNEComputeManager : public RurComputeManager {
public:
    HRESULT SetParameterMatrix(vPrepareContext*, std::int32_t, const char*, const float*) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterFloat2(vPrepareContext*, std::int32_t, const char*, float, float) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterFloat3(vPrepareContext*, std::int32_t, const char*, float, float, float) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterColor(vPrepareContext*, std::int32_t, const char*, float, float, float,
                              float) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterFloat(vPrepareContext*, std::int32_t, const char*, float) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterString(vPrepareContext*, std::int32_t, const char*, const char*, int) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterTexture(vPrepareContext*, std::int32_t, const char*, IRurTexturePtr) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterImage(vPrepareContext*, std::int32_t, const char*, std::int32_t) override {
        return E_NOTIMPL;
    }
    HRESULT SetParameterUnorderedBuffer(vPrepareContext*, std::int32_t, const char*, std::int32_t) override {
        return E_NOTIMPL;
    }
    HRESULT CreateImage(IRurTexturePtr, std::int32_t&) override { return E_NOTIMPL; }
    HRESULT CreateBuffer(std::uint32_t, std::uint32_t, const void*, std::int32_t&) override {
        return E_NOTIMPL;
    }
    HRESULT RegisterBuffer(std::uint32_t, std::int32_t&) override { return E_NOTIMPL; }
    HRESULT DestroyBuffer(std::int32_t) override { return E_NOTIMPL; }
    HRESULT DestroyImage(std::int32_t) override { return E_NOTIMPL; }
    HRESULT UpdateBuffer(vExecutionContext*, std::int32_t, const void*, std::uint32_t,
                         std::uint32_t) override {
        return E_NOTIMPL;
    }
    HRESULT UpdateTextureFromBuffer(IRurTexturePtr, void*, IRurTextureFormat::Type, std::uint32_t,
                                    std::uint32_t, std::uint32_t, std::uint32_t, bool, bool) override {
        return E_NOTIMPL;
    }
    HRESULT UpdateTextureFromImage(IRurTexturePtr, const KelPixelImage*, std::uint32_t, bool, bool) override {
        return E_NOTIMPL;
    }
    HRESULT UpdateTexture(IRurTexturePtr, const IRurTextureUpdateData&) override { return E_NOTIMPL; }
    HRESULT UpdateTextureInContext(vExecutionContext*, IRurTexturePtr,
                                   const IRurTextureUpdateData&) override {
        return E_NOTIMPL;
    }
    HRESULT UpdateTextureSparsely(IRurTexturePtr, const std::vector<IRurSparseRegion>&) override {
        return E_NOTIMPL;
    }
    HRESULT MemoryBarrier(vExecutionContext*, std::uint32_t) override { return E_NOTIMPL; }
    HRESULT Dispatch(vExecutionContext*, std::int32_t, std::uint32_t, std::uint32_t, std::uint32_t) override {
        return E_NOTIMPL;
    }
    HRESULT MapBuffer(vExecutionContext*, std::int32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                      void*&) override {
        return E_NOTIMPL;
    }
    HRESULT UnmapBuffer(vExecutionContext*, std::int32_t) override { return E_NOTIMPL; }
    HRESULT ReadBack(vExecutionContext*, const vBuffer::Region&, const vReadBackCallback&) override {
        return E_NOTIMPL;
    }
    HRESULT ReadBackSLI(vExecutionContext*, const vBuffer::Region&, const vReadBackCallback&,
                        const vReadBackCallback&) override {
        return E_NOTIMPL;
    }
    HRESULT GenerateMips(vExecutionContext*, IRurTexturePtr) override { return E_NOTIMPL; }
    HRESULT CreateProgram(const char*, std::int32_t&) override { return E_NOTIMPL; }
    HRESULT DestroyProgram(std::int32_t) override { return E_NOTIMPL; }
    HRESULT PrepareProgram(vPrepareContext*, std::int32_t, const handletd<vShaderOptions>&) override {
        return E_NOTIMPL;
    }
};
