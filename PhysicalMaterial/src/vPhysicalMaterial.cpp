/*
 * Carries what the host sets on a physically based material over to a renderer material. Values
 * and coefficients go into m_Material as named parameters, switches into m_Options, and members
 * hold what neither can tell. Setters mostly check the material and the type, write, and then
 * notify the owner. At an engine stop ReleaseMaterial saves the parameters in m_Values;
 * EnsureMaterial later creates a new material and writes them back, followed by the normal map
 * scale and the textures. Setters for roughness call themselves for glossiness first, with
 * coefficients that invert the value.
 */
#include "vPhysicalMaterial.h"

#include <Arbor/KelPhysicalMaterialTools.h>
#include <Kiln/vEffect.h>
#include <Kiln/vResourceManager.h>

#include <new>

#include "engine/vNEDriverRegistry.h"
#include "vMaterialMatrix.h"
#include "vTextureResourceManager.h"

namespace {

namespace Names = vPhysicalMaterialNames;
using Option = vPhysicalMaterialOptions::Type;

// By VPM::FabricsMode.
constexpr Option s_FabricsOptions[] = {Option::UseVelvet, Option::UseSilkVelvet, Option::UseSatin};

// Names a coefficient after its parameter: "m_" for the multiplier, "a_" for the addend. Callers
// use c_str() of the result within one call, as the string ends with the full expression.
template <class Type>
std::string GetName(const char* prefix, Type parameter) {
    // A std::string can't be joined with null, so callers check the type before they come here.
    return std::string(prefix) + Names::GetName(parameter);
}

// Both arguments are evaluated before the check, so the second parameter is written or read even
// if the first one failed.
HRESULT Both(int32_t first, int32_t second) {
    return SUCCEEDED(first) && SUCCEEDED(second) ? S_OK : E_FAIL;
}

}  // namespace

// The object registers before it tries to create its renderer material. One made while the engine
// is stopped is therefore known to the registry too and can get its material through
// EnsureMaterial.
vPhysicalMaterial::vPhysicalMaterial(KelIPhysicalMaterialOwner* owner) : m_Owner(owner) {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddPhysicalMaterial(this);
    }
    if (SUCCEEDED(_CreateMaterial())) {
        // Only a first material starts the sampling records from the effect. EnsureMaterial goes
        // through _RestoreMaterial instead, because the records may hold the host's own settings
        // by then.
        _TakeDeclaredSamplings();
    }
}

vPhysicalMaterial::~vPhysicalMaterial() {
    // Clones pass here as well, though they were never added, so the registry has to accept the
    // removal of an object that it doesn't know.
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->RemovePhysicalMaterial(this);
    }
    if (auto* textures = vTextureResourceManager::GetInstance()) {
        // Generic because the three arrays differ in size. Moving hands the object's own reference
        // to the manager; a parameter without image hands over a null one.
        const auto release = [textures](auto& parameters) {
            for (Texture& parameter : parameters) {
                textures->ReleaseImage(std::move(parameter.m_Image));
            }
        };
        release(m_FloatTextures);
        release(m_Float3Textures);
        release(m_MapTextures);
        // Comes last, when none of the three arrays holds an image any more.
        textures->OnMaterialEnded();
    }
}

// More than a cast: it also renews the samplers, so code that draws shouldn't cast by itself. Type
// 0 is what GetImplementationType of this class answers, and the static_cast relies on no other
// implementation using it.
vPhysicalMaterial* vPhysicalMaterial::FromInterface(KelIPhysicalMaterial* material) {
    if (!material || material->GetImplementationType() != 0) {
        return nullptr;
    }
    auto* const own = static_cast<vPhysicalMaterial*>(material);
    own->_RenewSamplers();
    return own;
}

HRESULT vPhysicalMaterial::_CreateMaterial() {
    // Asked for each time: an engine stop ends all effects.
    vResourceManager* const resources = vResourceManager::GetInstance();
    // A missing manager, a missing resource and a resource that is no effect all end as a null
    // effect. The check of the created material below covers them together.
    auto* const effect =
        resources ? dynamic_cast<vEffect*>(resources->Get("PZEFX_1", "PhysicalMaterial", true)) : nullptr;
    m_Material = vMaterial::CreateInstance(effect);
    if (!m_Material) {
        return E_FAIL;
    }
    // Starting values, written before anything is restored or cloned, so that stored
    // transformations replace them and not the other way round.
    SetObjectTransformation({});
    m_Material->SetParameterMatrix("uvTransformation", vMaterialMatrix::FromUvTransform({}).data());
    return S_OK;
}

void vPhysicalMaterial::ReleaseMaterial() {
    if (m_Material) {
        // Has to happen before the reset, since afterwards m_Values is the only place that knows
        // the parameters. A second call finds no material and leaves the saved values alone.
        m_Values.Read(*m_Material);
        m_Material.Reset();
    }
}

void vPhysicalMaterial::EnsureMaterial() {
    // If creation fails, m_Material stays null and m_Values keeps its content, so a later call can
    // try again.
    if (!m_Material && SUCCEEDED(_CreateMaterial())) {
        _RestoreMaterial();
    }
}

void vPhysicalMaterial::_RestoreMaterial() {
    // Needs a material; both callers create it first. The saved values come before the scale,
    // which would otherwise be overwritten by the one from before the stop.
    m_Values.Write(*m_Material);
    // The convention may have changed while there was no material.
    _WriteNormalMapScale();
    _RestoreTextures();
}

KelIPhysicalMaterial* vPhysicalMaterial::Clone(KelIPhysicalMaterialOwner* owner) {
    // The copy shares the renderer material and the owner with this object until both are replaced
    // below. _CreateMaterial assigns m_Material even when it fails, so the clone never goes on
    // writing into the original's material.
    auto* const clone = new (std::nothrow) vPhysicalMaterial(*this);
    if (!clone) {
        return nullptr;
    }
    clone->m_Owner = owner;
    if (SUCCEEDED(clone->_CreateMaterial())) {
        if (m_Material) {
            // The live parameters are in the original's material. m_Values is only as recent as
            // the last stop and would give old ones.
            clone->m_Material->CloneFrom(m_Material.Get());
        } else {
            // Between stop and restart the original has no material, but the copied m_Values holds
            // what was saved at the stop.
            clone->_RestoreMaterial();
        }
    }
    return clone;
}

void vPhysicalMaterial::_Notify() const {
    // A material may have no owner. The owner is called in the middle of a setter, and more than
    // once for roughness.
    if (m_Owner) {
        m_Owner->OnPhysicalMaterialChanged(0);
    }
}

const vPhysicalMaterial::Texture* vPhysicalMaterial::_GetTexture(VPM::ParameterFloat::Type type) const {
    // The value of the enum is the index into the array, so the check also keeps the access within
    // its bounds.
    return Names::IsKnown(type) ? &m_FloatTextures[type] : nullptr;
}
const vPhysicalMaterial::Texture* vPhysicalMaterial::_GetTexture(VPM::ParameterFloat3::Type type) const {
    return Names::IsKnown(type) ? &m_Float3Textures[type] : nullptr;
}
const vPhysicalMaterial::Texture* vPhysicalMaterial::_GetTexture(VPM::ParameterMap::Type type) const {
    return Names::IsKnown(type) ? &m_MapTextures[type] : nullptr;
}

// Values

HRESULT vPhysicalMaterial::SetFloat3TextureMode(VPM::ParameterFloat3::Type type, uint32_t mode) {
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    // Only mode 1 turns the texture on; 2 turns it off just as 0 does.
    m_Options.SetTextureOption(type, mode == 1);
    _Notify();
    return S_OK;
}

HRESULT vPhysicalMaterial::SetFloatTextureMode(VPM::ParameterFloat::Type type, uint32_t mode) {
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    if (type == VPM::ParameterFloat::roughness) {
        // Ends after one step, as glossiness isn't roughness. The owner hears of both changes.
        SetFloatTextureMode(VPM::ParameterFloat::glossiness, mode);
    }
    m_Options.SetTextureOption(type, mode == 1);
    _Notify();
    return S_OK;
}

uint32_t vPhysicalMaterial::GetFloat3TextureMode(VPM::ParameterFloat3::Type type) {
    // The options outlive the renderer material, yet without it the answer is UINT32_MAX, which is
    // no mode.
    return m_Material ? m_Options.GetTextureOption(type) : UINT32_MAX;
}

uint32_t vPhysicalMaterial::GetFloatTextureMode(VPM::ParameterFloat::Type type) {
    return m_Material ? m_Options.GetTextureOption(type) : UINT32_MAX;
}

HRESULT vPhysicalMaterial::SetFloat3Parameter(VPM::ParameterFloat3::Type type, float x, float y, float z) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    const HRESULT result = m_Material->SetParameterFloat3(Names::GetName(type), x, y, z);
    _Notify();
    return result;
}

HRESULT vPhysicalMaterial::SetFloatParameter(VPM::ParameterFloat::Type type, float value) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    switch (type) {
        case VPM::ParameterFloat::roughness:
            // Glossiness gets the same number as roughness, and its coefficients do the inverting.
            // With roughness 0.3 and coefficients 1 and 0, glossiness gets value 0.3, multiplier
            // -1 and addend 1, which gives -0.3 + 1 = 0.7.
            SetFloatParameter(VPM::ParameterFloat::glossiness, value);
            _MirrorRoughnessCoefficients();
            break;
        case VPM::ParameterFloat::anisotropy:
            // The comparison is exact: any value but zero, negative ones included, selects the
            // anisotropic shader path. The edge colour below follows the same rule.
            m_Options.SetOption(Option::AnisotropicDistribution, value != 0.0f);
            break;
        case VPM::ParameterFloat::edgeColorBias:
            m_Options.SetOption(Option::UseEdgeColor, value != 0.0f);
            break;
        default:
            break;
    }
    const HRESULT result = m_Material->SetParameterFloat(Names::GetName(type), value);
    _Notify();
    return result;
}

HRESULT vPhysicalMaterial::GetFloat3Parameter(VPM::ParameterFloat3::Type type, float& x, float& y, float& z) {
    return m_Material && Names::IsKnown(type) &&
                   SUCCEEDED(m_Material->GetParameterFloat3(Names::GetName(type), x, y, z))
               ? S_OK
               : E_FAIL;
}

HRESULT vPhysicalMaterial::GetFloatParameter(VPM::ParameterFloat::Type type, float& value) {
    return m_Material && Names::IsKnown(type) ? m_Material->GetParameterFloat(Names::GetName(type), value)
                                              : E_FAIL;
}

HRESULT vPhysicalMaterial::SetMapEnabled(VPM::ParameterMap::Type type, bool enabled) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    // Switches only the option. The texture and its name stay as they are, so a map can be turned
    // off and on again without setting it anew.
    m_Options.SetTextureOption(type, enabled);
    _Notify();
    return S_OK;
}

HRESULT vPhysicalMaterial::GetMapEnabled(VPM::ParameterMap::Type type, bool& enabled) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    enabled = m_Options.GetTextureOption(type);
    return S_OK;
}

// Multipliers and addends

HRESULT vPhysicalMaterial::SetFloat3MADCoefficients(VPM::ParameterFloat3::Type type, float mx, float my,
                                                    float mz, float ax, float ay, float az) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    const HRESULT result = Both(m_Material->SetParameterFloat3(GetName("m_", type).c_str(), mx, my, mz),
                                m_Material->SetParameterFloat3(GetName("a_", type).c_str(), ax, ay, az));
    // A multiplier of 1 and an addend of 0 in all three components change nothing, so the option
    // for them can stay off. The comparison is exact; 0.999 counts as a change.
    const bool neutral = mx == 1 && my == 1 && mz == 1 && ax == 0 && ay == 0 && az == 0;
    m_Options.SetMadOption(type, !neutral);
    _Notify();
    return result;
}

HRESULT vPhysicalMaterial::SetFloatMADCoefficients(VPM::ParameterFloat::Type type, float multiplier,
                                                   float addend) {
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    if (type == VPM::ParameterFloat::roughness) {
        // Makes glossiness multiplier * (1 - value) + addend, written as a multiplier and an
        // addend of its own. For 0.5 and 0.25 these are -0.5 and 0.75; a value of 0.2 then gives
        // -0.1 + 0.75 = 0.65, the same as 0.5 * 0.8 + 0.25.
        SetFloatMADCoefficients(VPM::ParameterFloat::glossiness, -multiplier, multiplier + addend);
    }
    const HRESULT result = Both(m_Material->SetParameterFloat(GetName("m_", type).c_str(), multiplier),
                                m_Material->SetParameterFloat(GetName("a_", type).c_str(), addend));
    // Neutral coefficients for roughness still turn the option on for glossiness, which gets -1
    // and 1 from them.
    m_Options.SetMadOption(type, !(multiplier == 1 && addend == 0));
    _Notify();
    return result;
}

HRESULT vPhysicalMaterial::GetFloat3MADCoefficients(VPM::ParameterFloat3::Type type, float& mx, float& my,
                                                    float& mz, float& ax, float& ay, float& az) {
    if (!m_Material || !Names::IsKnown(type)) {
        return E_FAIL;
    }
    return Both(m_Material->GetParameterFloat3(GetName("m_", type).c_str(), mx, my, mz),
                m_Material->GetParameterFloat3(GetName("a_", type).c_str(), ax, ay, az));
}

HRESULT vPhysicalMaterial::GetFloatMADCoefficients(VPM::ParameterFloat::Type type, float& multiplier,
                                                   float& addend) {
    if (!m_Material || !Names::IsTextured(type)) {
        return E_FAIL;
    }
    return Both(m_Material->GetParameterFloat(GetName("m_", type).c_str(), multiplier),
                m_Material->GetParameterFloat(GetName("a_", type).c_str(), addend));
}

void vPhysicalMaterial::_MirrorRoughnessCoefficients() {
    // Neutral coefficients, for the case that those of roughness can't be read. They become -1 and
    // 1, a plain inversion.
    float multiplier = 1, addend = 0;
    GetFloatMADCoefficients(VPM::ParameterFloat::roughness, multiplier, addend);
    SetFloatMADCoefficients(VPM::ParameterFloat::glossiness, -multiplier, multiplier + addend);
}

// The whole material

HRESULT vPhysicalMaterial::SetAlphaMode(VPM::AlphaMode::Type mode) {
    // Works without renderer material, as the mode lives in the options and in a member. Setting
    // the same mode again doesn't disturb the owner.
    if (mode != m_AlphaMode) {
        m_Options.SetOption(Option::UseAlphaDiffuseChannel, mode == VPM::AlphaMode::eDiffuseChannel);
        m_AlphaMode = mode;
        _Notify();
    }
    return S_OK;
}

HRESULT vPhysicalMaterial::SetAlphaTest(bool enable) {
    if (enable != m_AlphaTest) {
        // Goes neither into the renderer material nor into the options; whoever draws has to ask
        // for it through GetAlphaTest.
        m_AlphaTest = enable;
        _Notify();
    }
    return S_OK;
}

float vPhysicalMaterial::GetDiffuseAlphaMultiplier() {
    // The answer while there is no renderer material.
    float multiplier = 1;
    if (m_Material) {
        m_Material->GetParameterFloat("DiffuseAlphaMultiplier", multiplier);
    }
    return multiplier;
}

void vPhysicalMaterial::SetDiffuseAlphaMultiplier(float multiplier) {
    if (m_Material) {
        m_Material->SetParameterFloat("DiffuseAlphaMultiplier", multiplier);
        _Notify();
    }
}

HRESULT vPhysicalMaterial::SetNormalMapConvention(VPM::NormalMapConvention::Type convention) {
    // Kept even without renderer material; _RestoreMaterial then writes the scale that belongs to
    // it.
    m_NormalMapConvention = convention;
    if (m_Material) {
        _WriteNormalMapScale();
    }
    _Notify();
    return S_OK;
}

void vPhysicalMaterial::_WriteNormalMapScale() {
    // Needs a renderer material, which both callers make sure of. A map made for the opposite y
    // direction is read correctly by flipping the binormal.
    const bool isNegative = m_NormalMapConvention == VPM::NormalMapConvention::NegativeY;
    m_Material->SetParameterFloat("normalMapBinormalScale", isNegative ? -1.0f : 1.0f);
}

HRESULT vPhysicalMaterial::SetUseNormalMap(bool use) {
    SetMapEnabled(VPM::ParameterMap::normalMap, use);
    return S_OK;
}
bool vPhysicalMaterial::GetUseNormalMap() {
    return m_Options.GetTextureOption(VPM::ParameterMap::normalMap);
}
HRESULT vPhysicalMaterial::SetUseHeightMap(bool use) {
    SetMapEnabled(VPM::ParameterMap::heightMap, use);
    return S_OK;
}
bool vPhysicalMaterial::GetUseHeightMap() {
    return m_Options.GetTextureOption(VPM::ParameterMap::heightMap);
}

HRESULT vPhysicalMaterial::SetNormalMap(const char* name) {
    return SetMapTextureName(VPM::ParameterMap::normalMap, name);
}
const char* vPhysicalMaterial::GetNormalMap() {
    const Texture& texture = m_MapTextures[VPM::ParameterMap::normalMap];
    // Null means that an image is set instead of a name; an empty text means neither. The pointer
    // belongs to this object and holds only until the name changes.
    return texture.m_Image ? nullptr : texture.m_Name.c_str();
}
HRESULT vPhysicalMaterial::SetHeightMap(const char* name) {
    return SetMapTextureName(VPM::ParameterMap::heightMap, name);
}
const char* vPhysicalMaterial::GetHeightMap() {
    const Texture& texture = m_MapTextures[VPM::ParameterMap::heightMap];
    return texture.m_Image ? nullptr : texture.m_Name.c_str();
}

HRESULT vPhysicalMaterial::SetCoating(bool enable) {
    // Like the switches for procedural coating and fabrics, this touches only the options. It
    // works without renderer material and doesn't tell the owner.
    m_Options.SetOption(Option::Coating, enable);
    return S_OK;
}
bool vPhysicalMaterial::GetCoating() {
    return m_Options.GetOption(Option::Coating);
}
HRESULT vPhysicalMaterial::SetProceduralCoating(bool enable) {
    m_Options.SetOption(Option::ProceduralCoating, enable);
    return S_OK;
}
bool vPhysicalMaterial::GetProceduralCoating() {
    return m_Options.GetOption(Option::ProceduralCoating);
}
HRESULT vPhysicalMaterial::SetFabrics(bool enable) {
    m_Options.SetOption(Option::Fabrics, enable);
    return S_OK;
}
bool vPhysicalMaterial::GetFabrics() {
    return m_Options.GetOption(Option::Fabrics);
}

HRESULT vPhysicalMaterial::SetFabricsMode(VPM::FabricsMode::Type mode) {
    // Also guards the index into s_FabricsOptions below.
    if (!Names::IsKnown(mode)) {
        return E_FAIL;
    }
    // A new material has a mode but not yet its option.
    if (mode == m_FabricsMode && m_Options.GetOption(s_FabricsOptions[mode])) {
        return S_OK;
    }
    // Leaves exactly one of the three options on. Mode 1, for example, turns UseSilkVelvet on and
    // the other two off.
    for (const Option option : s_FabricsOptions) {
        m_Options.SetOption(option, option == s_FabricsOptions[mode]);
    }
    m_FabricsMode = mode;
    _Notify();
    return S_OK;
}

HRESULT vPhysicalMaterial::SetFlakes(bool enable) {
    if (enable) {
        // Happens each time flakes are turned on and replaces a name set before. A host that wants
        // another texture has to call SetFlakesTexture afterwards. Turning flakes off keeps the
        // name.
        SetFlakesTexture("CarPaintFlakes2");
    }
    m_Options.SetOption(Option::Flakes, enable);
    return S_OK;
}
bool vPhysicalMaterial::GetFlakes() {
    return m_Options.GetOption(Option::Flakes);
}

// Mapping

HRESULT vPhysicalMaterial::SetMappingOperator(VPM::MappingOperator::Type mapping) {
    // Nothing below writes to the renderer material, but without it the call is refused and both
    // the option and the member keep their old mapping.
    if (!m_Material) {
        return E_FAIL;
    }
    m_Options.SetMappingOption(mapping);
    m_MappingOperator = mapping;
    return S_OK;
}

HRESULT vPhysicalMaterial::SetObjectTransformation(const Kel4x4Matrix& matrix) {
    return m_Material ? m_Material->SetParameterMatrix("world2Object",
                                                       vMaterialMatrix::FromObjectTransform(matrix).data())
                      : E_FAIL;
}

HRESULT vPhysicalMaterial::SetUvTransformation(const Kel3x3Matrix& matrix) {
    return m_Material ? m_Material->SetParameterMatrix("uvTransformation",
                                                       vMaterialMatrix::FromUvTransform(matrix).data())
                      : E_FAIL;
}

HRESULT vPhysicalMaterial::GetObjectTransformation(Kel4x4Matrix& matrix) {
    vMaterialMatrix::Values values;
    if (!m_Material || FAILED(m_Material->GetParameterMatrix("world2Object", values.data()))) {
        return E_FAIL;
    }
    // Reached only after a successful read, so on failure the caller's matrix stays as it was.
    matrix.SetMatrix(values.data());
    return S_OK;
}

HRESULT vPhysicalMaterial::GetUvTransformation(Kel3x3Matrix& matrix) {
    vMaterialMatrix::Values values;
    if (!m_Material || FAILED(m_Material->GetParameterMatrix("uvTransformation", values.data()))) {
        return E_FAIL;
    }
    // Takes back only the first two values of the first three rows. An origin of (0.5, 0.25), for
    // instance, comes from values 8 and 9; the fourth row is ignored.
    matrix = vMaterialMatrix::ToUvTransform(values);
    return S_OK;
}

HRESULT vPhysicalMaterial::SetRepeatU(bool repeat) {
    const auto mode = repeat ? VPM::Wrapping::eRepeat : VPM::Wrapping::eClampToEdge;
    // The shared helper gets this object and does the work through its interface. Only two of the
    // wrap modes can be set this way.
    return KelPhysicalMaterialTools::SetTexCoordUWrapMode(this, mode) ? S_OK : E_FAIL;
}
bool vPhysicalMaterial::GetRepeatU() {
    // False for every mode other than repeat, not just for clamping.
    return KelPhysicalMaterialTools::GetTexCoordUWrapMode(this) == VPM::Wrapping::eRepeat;
}
HRESULT vPhysicalMaterial::SetRepeatV(bool repeat) {
    const auto mode = repeat ? VPM::Wrapping::eRepeat : VPM::Wrapping::eClampToEdge;
    return KelPhysicalMaterialTools::SetTexCoordVWrapMode(this, mode) ? S_OK : E_FAIL;
}
bool vPhysicalMaterial::GetRepeatV() {
    return KelPhysicalMaterialTools::GetTexCoordVWrapMode(this) == VPM::Wrapping::eRepeat;
}

// Names

const char* vPhysicalMaterial::GetMapName(VPM::ParameterMap::Type type) {
    return Names::GetName(type);
}
const char* vPhysicalMaterial::GetFloat3Name(VPM::ParameterFloat3::Type type) {
    return Names::GetName(type);
}
const char* vPhysicalMaterial::GetFloatName(VPM::ParameterFloat::Type type) {
    return Names::GetName(type);
}
VPM::ParameterFloat::Type vPhysicalMaterial::GetFloatType(const char* name) {
    // The three lookups take the same kind of text and differ only in the result, so the template
    // argument has to say which names are searched.
    return Names::Parse<VPM::ParameterFloat::Type>(name);
}
VPM::ParameterFloat3::Type vPhysicalMaterial::GetFloat3Type(const char* name) {
    return Names::Parse<VPM::ParameterFloat3::Type>(name);
}
VPM::ParameterMap::Type vPhysicalMaterial::GetMapType(const char* name) {
    return Names::Parse<VPM::ParameterMap::Type>(name);
}
