/*
 * Translates host materials for the renderer's PhysicalMaterial effect. Build hands its checked
 * arguments to a short-lived Export, which walks through the model's parameters, writes values,
 * textures and samplers to the target at once, but gathers the shader options in a member and sets
 * them together after the walk. The geometry's colour comes last, over what the parameters have
 * written. BuildMappings separately adds the projection and the matrices of one texture mapping,
 * and changes the target's options by reading, editing and writing them back.
 */
#include <Arbor/RurMaterial.h>
#include <Arbor/RurMaterialApplication.h>
#include <Arbor/RurMaterialModel.h>
#include <Arbor/RurMaterialStrings.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <Trowel/KelChecks.h>

#include <iterator>
#include <string>

#include "materials/vMaterialBuilderHelpers.h"
#include "materials/vNEMaterialBuilders.h"
#include "materials/vNEMaterialParameters.h"
#include "textures/vNETexture.h"
#include "vMaterialMatrix.h"

namespace {

using Options = vShaderOptions::Options;

// Models from this release on can leave the transformation of texture coordinates to the geometry.
constexpr uint32_t kGeometryTransformRelease = 4230;

// Works on a local set of options. The target sees nothing of it until the caller passes the set
// to SetOptions.
void Switch(Options& options, const std::string& name, bool on) {
    options = on ? vShaderOptions::EnableOption(options, name.c_str(), 1)
                 : vShaderOptions::DisableOption(options, name.c_str());
}

// The material's mapping operator for a host's projection; projection 0 has none.
uint16_t GetMappingOperator(int32_t projection) {
    // The projection is the index. Several projections share an operator: 2 and 3 both give 2, 6
    // and 7 both give 5, while 4 gives 3.
    constexpr uint16_t operators[] = {0, 1, 2, 2, 3, 4, 5, 5};
    // Valid projections are 0 to 7. std::ssize is signed, so a negative projection is compared as
    // such. Anything outside is reported and falls back to operator 0.
    if (projection < 0 || projection >= std::ssize(operators)) {
        CheckFailure__("Unknown mapping");
        return 0;
    }
    return operators[projection];
}

// The type is read from the model of the non-performance material, but a performance material has
// to exist as well. Only types 5 and 7 qualify.
bool UsesGeometryTransform(const RurMaterialApplication& application) {
    const RurMaterial* const material = application.GetNonPerformanceMaterial();
    const RurMaterialModel* const model = material != nullptr ? material->GetMaterialModel() : nullptr;
    if (model == nullptr || application.GetPerformanceMaterial() == nullptr) {
        return false;
    }
    const uint32_t type = model->GetTypeDesc().m_Type;
    return type == 5 || type == 7;
}

// Translates the parameters of one material. The options that they switch collect in m_Options.
class Export {
public:
    // Keeps references only, so the three arguments must outlive the object. Starting from the
    // target's options lets the walk switch some of them and carry the others along.
    Export(const RurMaterial& material, vMaterial& target, const vMaterialBuilderParams& parameters)
        : m_Material(material), m_Target(target), m_Parameters(parameters), m_Options(target.GetOptions()) {}

    void Run() {
        // Has to be read before the walk, because _ExportMultiplyAdd multiplies the opacity's
        // modifier by it. A failure is reported and the export goes on.
        if (FAILED(m_Material.GetParameterValue1f(m_Material.GetParameterIndex("AlphaCoefficient"),
                                                  m_AlphaCoefficient))) {
            Check_TRUE_Failed__("SUCCEEDED(ipMat->GetParameterValue1f(i_AlphaCoeff, alphaCoeff))");
        }
        // Dereferenced without a check, since Build doesn't get here without a model.
        const RurMaterialModel& model = *m_Material.GetMaterialModel();
        for (int i = 0; i < static_cast<int>(model.GetParameterCount()); ++i) {
            RurMaterialParameter parameter;
            if (SUCCEEDED(model.GetParameter(i, parameter)) &&
                !vMaterialBuilderHelpers::IsIdentifier(parameter)) {
                _ExportParameter(i, parameter);
            }
        }
        // Options that the target had already stay on, whatever the material says.
        m_Target.SetOptions(vShaderOptions::CombineOptions(m_Target.GetOptions(), m_Options));
        // Must follow the walk, which could otherwise overwrite the diffuse colour and the opacity
        // set here.
        _ExportGeometryColor();
    }

private:
    void _ExportParameter(int index, const RurMaterialParameter& parameter) {
        const std::string name = parameter.m_Name.ToUtf8();
        const uint32_t kind = parameter.m_Kind & RurMaterialParameter::eKindMask;
        // A texture takes the place of the value: with one, the parameter's own number or colour
        // isn't written at all.
        if (const IRurTexturePtr texture = vMaterialBuilderHelpers::FindTexture(m_Material, index)) {
            _ExportTexture(index, name, kind, texture);
        } else {
            _ExportValue(index, parameter, name, kind);
        }
        // The modifiers are exported in either case, since they apply to textured and plain
        // parameters alike.
        if ((parameter.m_Kind & RurMaterialParameter::eMultiplyAdd) != 0) {
            _ExportMultiplyAdd(index, name, parameter.m_ComponentCount);
        }
    }

    void _ExportTexture(int index, const std::string& name, uint32_t kind, const IRurTexturePtr& texture) {
        // The kind decides the option's name. For a parameter called "x", a colour switches on
        // "xAsTexture" and a texture "xEnabled".
        switch (kind) {
            case RurMaterialParameter::eColor:
                Switch(m_Options, name + "AsTexture", true);
                break;
            case RurMaterialParameter::eTexture:
                Switch(m_Options, name + "Enabled", true);
                break;
            default:
                // Reported, but not given up: the option is the bare parameter name here, and the
                // texture is still bound below.
                CheckFailure__("Texture is not supported for this param type");
                Switch(m_Options, name, true);
                break;
        }
        if (const auto resource = vNETexture_GetResource(texture)) {
            m_Target.SetParameterTexture(name.c_str(), resource.Get());
        }

        RurMaterialTextureSampler sampler;
        // Without the host's sampler there is neither filtering nor a transformation to translate,
        // so the rest is skipped. The texture and its option are set already.
        if (FAILED(m_Material.GetParameterSampler(index, sampler))) {
            CheckFailure__("Strange.. txture is there but sampler is missing");
            return;
        }
        handletd<vSampler> handle;
        // Fails when there is no texture manager. The transformation below is written even then,
        // because it comes from the host's sampler and not from the converted handle.
        if (SUCCEEDED(
                vMaterialBuilderHelpers::_ConvertSampler(sampler, m_Parameters.m_TextureLodBias, handle))) {
            m_Target.SetParameterSampler((name + "Sampler").c_str(), handle);
        }
        // An identity is not written, so the matrix is set only for textures that are really
        // moved, scaled or turned.
        if (!sampler.GetTransform().IsIdentity()) {
            m_Target.SetParameterMatrix((name + "UvTransform").c_str(),
                                        vMaterialMatrix::FromUvTransform(sampler.GetTransform()).data());
        }
    }

    void _ExportValue(int index, const RurMaterialParameter& parameter, const std::string& name,
                      uint32_t kind) {
        const uint32_t count = parameter.m_ComponentCount;
        switch (kind) {
            case RurMaterialParameter::eFloat:
            case RurMaterialParameter::eColor:
                if (count == 1) {
                    _ExportFloat(index, name);
                } else if (count == 3) {
                    _ExportFloat3(index, name);
                } else if (count != 6 || parameter.m_Name.SearchSubString("UvTransform") == 0) {
                    // Transformations of texture coordinates come with the samplers.
                    CheckFailure__("Not implemented yet");
                }
                break;
            // Reached only when no texture was found, so there is nothing to write and the
            // "Enabled" option isn't switched on.
            case RurMaterialParameter::eTexture:
                break;
            case RurMaterialParameter::eInteger:
                // Integers of several components are passed over without a report.
                if (count == 1) {
                    _ExportInt(index, name);
                }
                break;
            default:
                CheckFailure__("Not implemented yet");
                break;
        }
    }

    void _ExportFloat(int index, const std::string& name) {
        // The zero is what gets written if the host's call fails and leaves the variable alone;
        // the failure is reported, but doesn't stop the export.
        float value = 0;
        if (FAILED(m_Material.GetParameterValue1f(index, value))) {
            Check_TRUE_Failed__("SUCCEEDED(ipMat->GetParameterValue1f(i, val))");
        }
        m_Target.SetParameterFloat(name.c_str(), value);
        // Two numbers also drive options. An anisotropy of 0.3 enables AnisotropicDistribution,
        // while 0 or less disables it.
        if (name == "edgeColorBias") {
            Switch(m_Options, "UseEdgeColor", value > 0);
        } else if (name == "anisotropy") {
            Switch(m_Options, "AnisotropicDistribution", value > 0);
        }
    }

    void _ExportFloat3(int index, const std::string& name) {
        float value[3] = {};
        if (FAILED(m_Material.GetParameterValue3f(index, value[0], value[1], value[2]))) {
            Check_TRUE_Failed__("SUCCEEDED(ipMat->GetParameterValue3f(i, val.x, val.y, val.z))");
        }
        m_Target.SetParameterFloat3(name.c_str(), value);
    }

    // Whole numbers are switches.
    void _ExportInt(int index, const std::string& name) {
        int32_t value = 0;
        if (FAILED(m_Material.GetParameterValue1i(index, value))) {
            Check_TRUE_Failed__("SUCCEEDED(ipMat->GetParameterValue1i(i, val))");
        }
        const bool on = value != 0;
        if (name == "NormalMapConventionPositiveY") {
            // This switch becomes a factor instead of an option: 1 keeps the direction of the
            // binormal and -1 reverses it.
            m_Target.SetParameterFloat("normalMapBinormalScale", on ? 1.0f : -1.0f);
        } else if (name == g_UseAlphaDiffuseChannel || name == "Flakes" || name == "Coating" ||
                   name == "ProceduralCoating") {
            // Integers with names not listed here have no effect on the target.
            Switch(m_Options, name, on);
        }
        // The flakes' pattern is a named resource of the engine and not a texture of the material,
        // so it is bound here and only if they are on.
        if (name == "Flakes" && on) {
            m_Target.SetParameterTextureFromResourceName("flakesMap", "CarPaintFlakes2");
        }
    }

    // Writes value * m + a as two parameters, prefixed "m_" and "a_", and an option that tells
    // whether they change anything. Counts other than 1 and 3 write no numbers and switch the
    // option off.
    void _ExportMultiplyAdd(int index, const std::string& name, uint32_t count) {
        const std::string multiplierName = "m_" + name;
        const std::string addendName = "a_" + name;
        bool isModified = false;
        if (count == 1) {
            // Start values that change nothing. The result of the host's call isn't looked at.
            float m = 1;
            float a = 0;
            m_Material.GetParameterMADModifier1f(index, m, a);
            if (name == g_opacity) {
                // Applied before the comparison below. With m = 1, a = 0 and a coefficient of 0.5,
                // the shader gets 0.5 and the option goes on, although the host's modifier alone
                // would change nothing.
                m *= m_AlphaCoefficient;
            }
            m_Target.SetParameterFloat(multiplierName.c_str(), m);
            m_Target.SetParameterFloat(addendName.c_str(), a);
            isModified = m != 1 || a != 0;
        } else if (count == 3) {
            float m[3] = {1, 1, 1};
            float a[3] = {};
            m_Material.GetParameterMADModifier3f(index, m[0], m[1], m[2], a[0], a[1], a[2]);
            m_Target.SetParameterFloat3(multiplierName.c_str(), m);
            m_Target.SetParameterFloat3(addendName.c_str(), a);
            for (int i = 0; i < 3; ++i) {
                // One component that differs is enough: multipliers of 1, 1, 0.9 count as
                // modified.
                isModified |= m[i] != 1 || a[i] != 0;
            }
        }
        Switch(m_Options, name + "MadModified", isModified);
    }

    // Materials can take their colour from the geometry that they are on.
    void _ExportGeometryColor() {
        int32_t usesGeometryColor = 0;
        // A material without this parameter, or with 0 in it, keeps the colours from its own
        // parameters.
        if (FAILED(m_Material.GetParameterValue1i(m_Material.GetParameterIndex("UseGASColor"),
                                                  usesGeometryColor)) ||
            usesGeometryColor == 0) {
            return;
        }
        const KelRurColorf& color = m_Parameters.m_Color;
        const float factor = m_Parameters.m_ColorFactor;
        // The factor scales the colour but not the alpha below. A red of 0.5 with a factor of 2
        // arrives as 1, while an alpha of 0.5 stays 0.5.
        m_Target.SetParameterFloat3(g_diffuse, color.m_Red * factor, color.m_Green * factor,
                                    color.m_Blue * factor);
        m_Target.SetParameterFloat(g_opacity, color.m_Alpha);
    }

    const RurMaterial& m_Material;
    vMaterial& m_Target;
    const vMaterialBuilderParams& m_Parameters;
    // Changed during the walk by Switch and merged into the target once at its end.
    Options m_Options;
    float m_AlphaCoefficient = 1;
};

}  // namespace

// Reports the first missing argument and leaves the target unchanged. The parameters are not
// checked and must be valid.
void vMaterialSpecularGlossinessBuilder::Build(const RurMaterial* material, vMaterial* target,
                                               const vMaterialBuilderParams* parameters) {
    if (material == nullptr) {
        Check_Pointer_Failed__("ipMat");
    } else if (target == nullptr) {
        Check_Pointer_Failed__("opMat");
    } else if (material->GetMaterialModel() == nullptr) {
        Check_Pointer_Failed__("pModel");
    } else {
        Export(*material, *target, *parameters).Run();
    }
}

// Needs a mapping on slot 1; without one, the matrices and options stay as they were.
void vMaterialSpecularGlossinessBuilder::BuildMappings(const RurMaterialApplication* application,
                                                       vMaterial* target) {
    if (application == nullptr) {
        Check_Pointer_Failed__("ipMatApp");
        return;
    }
    if (target == nullptr) {
        Check_Pointer_Failed__("opVMat");
        return;
    }
    // The effect has one set of texture coordinates, that of slot 1.
    const RurMappingOperatorInfo* const mapping = application->GetMapping(application->GetMappingOnUVSlot(1));
    if (mapping == nullptr) {
        Check_TRUE_Failed__("InvalidMappingID != mappingID");
        return;
    }
    // Cleared first, because a target can be filled again: with projection 0 no operator may
    // remain from an earlier mapping.
    Options options = vShaderOptions::DisableOption(target->GetOptions(), "MappingOperator");
    // The geometry's transformation is considered only without a projection, and only from release
    // 4230 on.
    if (mapping->m_Projection != 0) {
        options = vShaderOptions::EnableOption(options, "MappingOperator",
                                               GetMappingOperator(mapping->m_Projection));
    } else if (m_Release >= kGeometryTransformRelease && UsesGeometryTransform(*application)) {
        Switch(options, "UsePMGeometryUVTransform", true);
    }
    target->SetParameterMatrix("world2Object",
                               vMaterialMatrix::FromObjectTransform(mapping->m_ObjectMatrix).data());
    target->SetParameterMatrix("uvTransformation",
                               vMaterialMatrix::FromUvTransform(mapping->m_UVMatrix).data());
    // Writes the edited copy back. Options that are not named above keep their state.
    target->SetOptions(options);
}

vEffect* vMaterialSpecularGlossinessBuilder::GetEffect(const RurMaterial* /*material*/) {
    // Asking before the engine has its resources is no error here.
    return vResourceManager::GetInstance() != nullptr
               ? vMaterialBuilderHelpers::FindEffect("PhysicalMaterial")
               : nullptr;
}
