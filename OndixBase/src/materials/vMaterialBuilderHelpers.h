#pragma once
#include <Abacus/KelMatrices.h>
#include <Anvil/vSampler.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/RurMaterialTextureSampler.h>
#include <OndixKernel/handletd.h>
#include <Windows/HResult.h>

#include <cstdint>
#include <optional>

#include "vMaterialMatrix.h"

class RurMaterial;
class RurMaterialApplication;
class RurMaterialModel;
class vEffect;
class vMaterial;
struct RurMaterialParameter;

// What the material builders share. Main thread, like the builders.
namespace vMaterialBuilderHelpers {

// Each writes a host value under a renderer name. Without a host value nothing happens.
void CopyParameterInt(int index, const char* name, const RurMaterial& material, vMaterial& target);
void CopyParameterInts(int index, const char* name, const RurMaterial& material, vMaterial& target);  // 64
void CopyParameterFloat(int index, const char* name, const RurMaterial& material, vMaterial& target);
void CopyParameterFloat2(int index, const char* name, const RurMaterial& material, vMaterial& target);
void CopyParameterFloat3(int index, const char* name, const RurMaterial& material, vMaterial& target);
void CopyParameterFloat4(int index, const char* name, const RurMaterial& material, vMaterial& target);
void CopyParameterMatrix(int index, const char* name, const RurMaterial& material, vMaterial& target);

// Describes one parameter of the model. A failure is reported.
bool ReadParameter(const RurMaterialModel& model, int index, RurMaterialParameter& parameter);

// Copies what a parameter of one to four components holds under its own name, as its kind and count ask for.
// Textures and other counts are the caller's matter. False for an unknown kind. That and integers of several
// components are reported.
bool CopyParameter(int index, const RurMaterialParameter& parameter, const RurMaterial& material,
                   vMaterial& target);

// Whether a parameter names the material for the host and so means nothing to the renderer.
bool IsIdentifier(const RurMaterialParameter& parameter);

// The performance texture, else the regular one; empty when there is neither.
IRurTexturePtr FindTexture(const RurMaterial& material, int index);

// Unknown filters and wrappings are reported and become linear and clamping. E_FAIL without texture manager;
// the handle then stays as it was.
HRESULT _ConvertSampler(const RurMaterialTextureSampler& sampler, float bias, handletd<vSampler>& handle);
// Sets the renderer's sampler for a parameter's texture, if it can be converted. Gives the host's one back,
// for its transformation; nothing when the parameter has none.
std::optional<RurMaterialTextureSampler> ExportSampler(int index, const char* name,
                                                       const RurMaterial& material, vMaterial& target,
                                                       float bias);

// For effects that expect a last row of zeros.
vMaterialMatrix::Values ConvertUVMatrix(const Kel3x3Matrix& matrix);
vMaterialMatrix::Values ConvertObjectMatrix(const Kel4x4Matrix& matrix);

// Writes the distinct mappings of the texture coordinates that the application's material uses, which slot
// has which mapping, and which parameters read another slot than usual. Returns the number of mappings (up to
// 8), which also becomes the value of the option.
uint32_t ExportMappings(const RurMaterialApplication& application, vMaterial& target,
                        const char* countOption);

// An effect of the engine's own resources, held by the resource manager. Asked for each time, because a
// restart of the engine loads its effects anew. Null when it is missing; a missing resource manager is
// reported.
vEffect* FindEffect(const char* name);

}  // namespace vMaterialBuilderHelpers
