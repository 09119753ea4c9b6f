/*
 * Turns the host's numbers into GPU buffers, images and effects and passes its calls on to the
 * graphics core, materials and textures. A number comes from one of the create methods or
 * RegisterBuffer and is looked up in the table of its kind on each use. A program gets its file,
 * then its values, is prepared in an execution context and can then be dispatched in that context.
 * Recorded work goes through the context's push context, while creating, deleting and updating
 * resources pass the graphics core a null context.
 */
#include "engine/vNEComputeManager.h"

#include <Anvil/vCommandList.h>
#include <Anvil/vGraphicsCore.h>
#include <Kiln/vExecutionContext.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/vZEFXEffect.h>

#include <new>
#include <type_traits>

#include "textures/vNETexture.h"

namespace {

// Number 0 is a real entry, the first one added to a table, so "none" has to be negative. Looking
// it up would cause a report, which is why optional numbers are compared with it first.
constexpr int32_t s_None = -1;

// The cast isn't checked at run time: it requires that a texture passed in by the host is a
// vNETexture. A null pointer stays null.
vNETexture* GetEngineTexture(const IRurTexturePtr& texture) {
    return static_cast<vNETexture*>(texture.Get());
}

// Applies an update at once; there must be a texture.
template <class Update>
HRESULT UpdateNow(const IRurTexturePtr& texture, Update&& update) {
    vNETexture* engineTexture = GetEngineTexture(texture);
    if (engineTexture == nullptr) {
        return E_FAIL;
    }
    // S_OK tells the host that the update was called, not how it went.
    update(*engineTexture);
    return S_OK;
}

// Null, and a report, when there is nothing to record into.
vPushContext* GetPushContext(const vExecutionContext* exeCtx) {
    if (exeCtx == nullptr) {
        Check_Pointer_Failed__("exeCtx");
        return nullptr;
    }
    if (exeCtx->m_PushContext == nullptr) {
        Check_Pointer_Failed__("pushContext");
    }
    return exeCtx->m_PushContext;
}

// Compares the size with what is left behind the offset instead of adding the two, since a sum
// could wrap around. In a buffer of 100 bytes, offset 90 with size 10 fits and with size 11
// doesn't; offset 100 leaves room for size 0 only. The first test has to come first, as it keeps
// the subtraction from going below zero.
bool IsInBuffer(const vBuffer::Region& region) {
    const uint64_t size = vGraphicsCore::GetBufferSize(region.m_Buffer);
    return region.m_Offset <= size && region.m_Size <= size - region.m_Offset;
}

}  // namespace

// --- Values of programs ---

vZEFXEffect* vNEComputeManager::_GetProgram(const vPrepareContext* context, int32_t program) const {
    // A wrong context is only reported: the lookup follows either way and the value is still set,
    // because nothing else is read from the context here.
    if (context == nullptr || context->m_Identifier != vPrepareContext::kIdentifier) {
        Check_TRUE_Failed__("iPrepareContext.id == 12568");
    }
    return m_Programs.Get(program);
}

// The value types are deduced from the setter alone. type_identity_t keeps the arguments out of
// the deduction, so they convert to what the setter takes instead of clashing with it. The name is
// resolved to the effect's own index on each call. What the setter returns is dropped, so the host
// gets S_OK for a missing program too.
template <class... Values>
HRESULT vNEComputeManager::_SetParameter(const vPrepareContext* context, int32_t program, const char* name,
                                         int (vZEFXEffect::*set)(int, Values...),
                                         std::type_identity_t<Values>... values) const {
    if (vZEFXEffect* effect = _GetProgram(context, program)) {
        (effect->*set)(effect->getParameter(name), values...);
    }
    return S_OK;
}

HRESULT vNEComputeManager::SetParameterMatrix(vPrepareContext* context, int32_t program, const char* name,
                                              const float* matrix) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterMatrix, matrix);
}

HRESULT vNEComputeManager::SetParameterFloat2(vPrepareContext* context, int32_t program, const char* name,
                                              float x, float y) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterFloat2, x, y);
}

HRESULT vNEComputeManager::SetParameterFloat3(vPrepareContext* context, int32_t program, const char* name,
                                              float x, float y, float z) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterFloat3, x, y, z);
}

HRESULT vNEComputeManager::SetParameterColor(vPrepareContext* context, int32_t program, const char* name,
                                             float red, float green, float blue, float alpha) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterColor, red, green, blue, alpha);
}

HRESULT vNEComputeManager::SetParameterFloat(vPrepareContext* context, int32_t program, const char* name,
                                             float value) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterFloat, value);
}

HRESULT vNEComputeManager::SetParameterString(vPrepareContext* context, int32_t program, const char* name,
                                              const char* text, int option) {
    return _SetParameter(context, program, name, &vZEFXEffect::setParameterString, text, option);
}

HRESULT vNEComputeManager::SetParameterTexture(vPrepareContext* context, int32_t program, const char* name,
                                               IRurTexturePtr texture) {
    return _SetParameter(context, program, name, &vZEFXEffect::SetParameterTexture, texture);
}

// Images go to the material by name, not through a setter of the effect as the plain values do,
// because the table holds GPU images that the material takes directly.
HRESULT vNEComputeManager::SetParameterImage(vPrepareContext* context, int32_t program, const char* name,
                                             int32_t image) {
    const vZEFXEffect* effect = _GetProgram(context, program);
    const uint32_t gpuImage = image != s_None ? m_Images.Get(image) : 0;
    // A program without its effect file has no material.
    const ONK::vSmartPtr<vMaterial> material = effect != nullptr ? effect->GetvMaterial() : nullptr;
    // A destroyed image is 0 in its table and is treated like none. Nothing is set in either case,
    // so passing none doesn't clear an image that was set earlier.
    if (material && gpuImage != 0) {
        material->SetParameterImage(name, gpuImage);
    }
    return S_OK;
}

HRESULT vNEComputeManager::SetParameterUnorderedBuffer(vPrepareContext* context, int32_t program,
                                                       const char* name, int32_t buffer) {
    const vZEFXEffect* effect = _GetProgram(context, program);
    // Same rule as for images: none never reaches the table, and a destroyed buffer yields 0 and
    // leaves the parameter as it was.
    const uint32_t gpuBuffer = buffer != s_None ? m_Buffers.Get(buffer) : 0;
    const ONK::vSmartPtr<vMaterial> material = effect != nullptr ? effect->GetvMaterial() : nullptr;
    if (material && gpuBuffer != 0) {
        material->SetParameterUnorderedBuffer(name, gpuBuffer);
    }
    return S_OK;
}

// --- Buffers and images ---

HRESULT vNEComputeManager::CreateImage(IRurTexturePtr texture, int32_t& image) {
    if (!texture) {
        return E_FAIL;
    }
    // From here on a failure leaves the host with "none" instead of an old number.
    image = s_None;
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(texture);
    if (!resource) {
        return E_FAIL;
    }
    // The order counts: read-write access is allowed first, then the texture is prepared, and only
    // after that is its handle read for the image.
    resource->AllowReadWrite();
    texture->Prepare();
    constexpr uint32_t computeKind = 2;
    uint32_t gpuImage = 0;
    if (!vGraphicsCore::CreateImage(nullptr, {.m_Texture = resource->GetHandle(), .m_Kind = computeKind},
                                    gpuImage)) {
        return E_FAIL;
    }
    image = m_Images.Add(gpuImage);
    return S_OK;
}

HRESULT vNEComputeManager::CreateBuffer(uint32_t usage, uint32_t size, const void* data, int32_t& buffer) {
    buffer = s_None;
    constexpr uint32_t unorderedKind = 5;
    uint32_t gpuBuffer = 0;
    // Without data the buffer still gets its full size, but there is nothing to copy: size 256
    // with null data gives m_Size 256 and m_DataSize 0.
    if (!vGraphicsCore::CreateBuffer(nullptr,
                                     {.m_Size = size,
                                      .m_Kind = unorderedKind,
                                      .m_Usage = usage,
                                      .m_Dynamic = 1,
                                      .m_Data = data,
                                      .m_DataSize = data != nullptr ? size : 0},
                                     gpuBuffer)) {
        return E_FAIL;
    }
    buffer = m_Buffers.Add(gpuBuffer);
    return S_OK;
}

// Gives a number to a GPU buffer made elsewhere. 0 is refused, since it marks an emptied entry in
// the table and would make a number that finds nothing.
HRESULT vNEComputeManager::RegisterBuffer(uint32_t gpuBuffer, int32_t& buffer) {
    buffer = gpuBuffer != 0 ? m_Buffers.Add(gpuBuffer) : s_None;
    return gpuBuffer != 0 ? S_OK : E_FAIL;
}

HRESULT vNEComputeManager::DestroyBuffer(int32_t buffer) {
    // Remove swaps 0 into the entry under the table's lock, so of two calls with the same number
    // only one gets the real buffer; the other passes on 0.
    vGraphicsCore::DeleteBuffer(nullptr, m_Buffers.Remove(buffer));
    return S_OK;
}

HRESULT vNEComputeManager::DestroyImage(int32_t image) {
    // Deletes the image alone. The texture that it was made from isn't touched and stays with the
    // host.
    vGraphicsCore::DeleteImage(nullptr, m_Images.Remove(image));
    return S_OK;
}

HRESULT vNEComputeManager::UpdateBuffer(vExecutionContext* context, int32_t buffer, const void* data,
                                        uint32_t offset, uint32_t size) {
    // The context has to be there, but it isn't used further: the update goes to the graphics core
    // with a null context and isn't recorded in the batch.
    if (context == nullptr) {
        Check_Pointer_Failed__("iComputeContext");
        return E_FAIL;
    }
    const uint32_t gpuBuffer = m_Buffers.Get(buffer);
    // An emptied entry counts as done, so the host gets S_OK although nothing was written. Only a
    // refusal by the graphics core gives E_FAIL.
    const bool isDone = gpuBuffer == 0 || vGraphicsCore::UpdateBuffer(nullptr, gpuBuffer, data, offset, size,
                                                                      0, 0, 0, 0xFFFFFFFF);
    return isDone ? S_OK : E_FAIL;
}

HRESULT vNEComputeManager::MapBuffer(vExecutionContext* /*context*/, int32_t buffer, uint32_t mode,
                                     uint32_t offset, uint32_t size, void*& data) {
    data = nullptr;
    const uint32_t gpuBuffer = m_Buffers.Get(buffer);
    // Here S_OK comes with null data, so the host has to look at the pointer as well as the result
    // before it writes.
    if (gpuBuffer == 0) {
        return S_OK;
    }
    constexpr uint32_t lastMode = 2;
    // Modes 0 to 2 are passed on and a higher one falls back to 0, so mode 3 maps like mode 0.
    data = vGraphicsCore::MapBufferSync_DEPRECATED(
        gpuBuffer, static_cast<int32_t>(mode <= lastMode ? mode : 0), offset, size);
    return data != nullptr ? S_OK : E_FAIL;
}

HRESULT vNEComputeManager::UnmapBuffer(vExecutionContext* /*context*/, int32_t buffer) {
    // The number is looked up anew, so the buffer must not be destroyed between mapping and
    // unmapping: its entry would then be 0 and the mapped buffer wouldn't be reached.
    vGraphicsCore::UnmapBufferSync_DEPRECATED(m_Buffers.Get(buffer));
    return S_OK;
}

// --- Textures ---

HRESULT vNEComputeManager::UpdateTextureFromBuffer(IRurTexturePtr texture, void* pixels,
                                                   IRurTextureFormat::Type format, uint32_t width,
                                                   uint32_t height, uint32_t layer, uint32_t level,
                                                   bool generateMipMaps, bool keep) {
    // Capturing by reference works because UpdateNow runs the lambda before it returns; an update
    // put off until later would need copies.
    return UpdateNow(texture, [&](vNETexture& target) {
        target._UpdateFromBuffer(pixels, format, width, height, layer, level, generateMipMaps, keep, true);
    });
}

HRESULT vNEComputeManager::UpdateTextureFromImage(IRurTexturePtr texture, const KelPixelImage* image,
                                                  uint32_t slice, bool generateMipMaps, bool keep) {
    return UpdateNow(texture, [&](vNETexture& target) {
        target._UpdateFromImage(image, slice, generateMipMaps, keep, true);
    });
}

HRESULT vNEComputeManager::UpdateTexture(IRurTexturePtr texture, const IRurTextureUpdateData& data) {
    return UpdateNow(texture, [&](vNETexture& target) { target._Update(data, true); });
}

// Does the same as UpdateTexture but demands more and reports what is lacking: first the context,
// then the data, then the texture. The context serves only for that test, so the update isn't
// ordered among the work recorded in it.
HRESULT vNEComputeManager::UpdateTextureInContext(vExecutionContext* context, IRurTexturePtr texture,
                                                  const IRurTextureUpdateData& data) {
    if (context == nullptr) {
        Check_Pointer_Failed__("iComputeContext");
        return E_FAIL;
    }
    if (data.m_data == nullptr) {
        Check_Pointer_Failed__("iParams.m_data.get()");
        return E_FAIL;
    }
    if (!texture) {
        Check_Pointer_Failed__("reTexture");
        return E_FAIL;
    }
    return UpdateTexture(texture, data);
}

HRESULT vNEComputeManager::UpdateTextureSparsely(IRurTexturePtr texture,
                                                 const std::vector<IRurSparseRegion>& regions) {
    return UpdateNow(texture, [&](vNETexture& target) { target._UpdateSparsely(regions, true); });
}

// --- Recorded work ---

HRESULT vNEComputeManager::MemoryBarrier(vExecutionContext* context, uint32_t flags) {
    vPushContext* pushContext = GetPushContext(context);
    if (pushContext == nullptr) {
        return E_FAIL;
    }
    // The number is raised before the call, so the barrier gets one of its own: with the counter
    // at 7 it is recorded as 8, and mips generated right after it as 9.
    vGraphicsCore::__faststorefence(pushContext->m_RenderBatch, ++pushContext->m_CommandNumber, flags);
    return S_OK;
}

HRESULT vNEComputeManager::GenerateMips(vExecutionContext* context, IRurTexturePtr texture) {
    vPushContext* pushContext = GetPushContext(context);
    const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(texture);
    // A lacking push context has been reported by now; a texture without a resource fails without
    // a report.
    if (pushContext == nullptr || !resource) {
        return E_FAIL;
    }
    vGraphicsCore::GenerateMips(pushContext->m_RenderBatch, ++pushContext->m_CommandNumber,
                                resource->GetHandle());
    return S_OK;
}

HRESULT vNEComputeManager::Dispatch(vExecutionContext* context, int32_t program, uint32_t x, uint32_t y,
                                    uint32_t z) {
    // The host counts in signed numbers.
    const int32_t groups[] = {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(z)};
    // Because of the signed reading, a count of 0xFFFFFFFF becomes -1 and is refused like 0,
    // instead of starting a huge amount of work.
    if (groups[0] <= 0 || groups[1] <= 0 || groups[2] <= 0) {
        return E_FAIL;
    }
    const vZEFXEffect* effect = m_Programs.Get(program);
    // Unlike barriers and mips, a dispatch without a push context isn't a failure; it records
    // nothing and returns S_OK, as for a destroyed program.
    if (effect == nullptr || context == nullptr || context->m_PushContext == nullptr) {
        return S_OK;
    }
    vPushContext& pushContext = *context->m_PushContext;
    // Looks for the runtime material that PrepareProgram added to this very context, so preparing
    // the program in another context isn't enough.
    pushContext.BindMaterial(context->m_Materials.Find(effect->GetvMaterial().Get()));
    pushContext.m_StateContext.Dispatch(groups[0], groups[1], groups[2]);
    pushContext.UnbindMaterial();
    return S_OK;
}

HRESULT vNEComputeManager::ReadBack(vExecutionContext* context, const vBuffer::Region& region,
                                    const vReadBackCallback& callback) {
    // The empty second callback makes this the plain case of ReadBackSLI, which does all the
    // checks.
    return ReadBackSLI(context, region, callback, {});
}

HRESULT vNEComputeManager::ReadBackSLI(vExecutionContext* context, const vBuffer::Region& region,
                                       const vReadBackCallback& first, const vReadBackCallback& second) {
    if (context == nullptr || context->m_PushContext == nullptr) {
        return E_FAIL;
    }
    // The host puts its own number into m_Buffer. It is replaced in a copy, because the range test
    // and the graphics core need the GPU buffer in that field.
    vBuffer::Region gpuRegion = region;
    gpuRegion.m_Buffer = m_Buffers.Get(static_cast<int32_t>(region.m_Buffer));
    // For an emptied entry the host gets S_OK, yet neither callback is handed on, so it shouldn't
    // count on being called.
    if (gpuRegion.m_Buffer == 0) {
        return S_OK;
    }
    if (!IsInBuffer(gpuRegion)) {
        return E_FAIL;
    }
    vPushContext& pushContext = *context->m_PushContext;
    vGraphicsCore::ReadBackSLI(pushContext.m_RenderBatch, pushContext.m_CommandNumber, gpuRegion, first,
                               second);
    return S_OK;
}

// --- Programs ---

HRESULT vNEComputeManager::CreateProgram(const char* fileName, int32_t& program) {
    program = s_None;
    auto* effect = new (std::nothrow) vZEFXEffect;
    if (effect == nullptr) {
        return 1;
    }
    // The file name is set before the effect enters the table, so no other thread can look up a
    // program without one. A missing file isn't noticed here: the program gets its number all the
    // same, and SetParameterImage and PrepareProgram later skip it for want of a material.
    effect->setFileName(fileName);
    program = m_Programs.Add(effect);
    return S_OK;
}

HRESULT vNEComputeManager::DestroyProgram(int32_t program) {
    // The effect leaves the table before it is destroyed, so later lookups find null. The table's
    // lock covers only the lookup itself, so no other thread may still be working with the
    // program.
    if (vZEFXEffect* effect = m_Programs.Remove(program)) {
        effect->Destroy();
    }
    return S_OK;
}

HRESULT vNEComputeManager::PrepareProgram(vPrepareContext* context, int32_t program,
                                          const handletd<vShaderOptions>& options) {
    const vZEFXEffect* effect = m_Programs.Get(program);
    vExecutionContext* execution = context != nullptr ? context->m_ExecutionContext : nullptr;
    const ONK::vSmartPtr<vMaterial> material = effect != nullptr ? effect->GetvMaterial() : nullptr;
    // Nothing to prepare counts as success, so S_OK doesn't prove that the program can be
    // dispatched.
    if (!material || execution == nullptr || execution->m_PushContext == nullptr) {
        return S_OK;
    }
    // Options are added to those that the material already has, and the result is stored in the
    // material. They therefore carry over to later contexts and aren't reset by a call with fewer
    // options.
    material->SetOptions(vShaderOptions::CombineOptions(material->GetOptions(), options));
    // Once for each context, also when the options change later.
    if (vRuntimeMaterial* runtime = execution->m_Materials.Add(material.Get())) {
        constexpr uint32_t colorMode = 1;
        material->Prepare(0, execution->m_Resources, 0, *runtime, colorMode,
                          execution->m_PushContext->m_RenderBatch.m_API);
    }
    return S_OK;
}
