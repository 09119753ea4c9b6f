/*
 * Declares the textures of image-based lighting for a frame and gives passes the shader options
 * and textures they need to use them. _DeclareIBLTextures has to run first: it leaves names and
 * format flags in m_Targets.m_Lighting, and the setters only read them. An empty name there means
 * that there is nothing to bind. Effect passes and material passes take textures in different
 * ways, so each has an entry of its own that hands a binding function to the common _SetLighting.
 */
#include "techniques/vNELighting.h"

#include <Arbor/KelRurBaseEnv.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNERenderEngine.h>

#include "scenepasses/vNEScenePassOptions.h"
#include "techniques/vNEProceduralIBL.h"

namespace {

// Serves both as the name of the declared texture and as the shader parameter it is bound to.
constexpr const char* s_LookUpName = "LookUpTexture2D";

// Null when the scene has no environment, or one without data; callers must check.
const KelRurGlobalLightingEnvExtendedData* GetGlobalLighting(const KelSupport& support) {
    const KelRurInfiniteEnvironment* const environment = support.GetLetter()->GetResultInfEnv();
    return environment && environment->GetData() ? environment->GetData()->GetGlobalLighting() : nullptr;
}

}  // namespace

void vNELighting::_DeclareIBLTextures(KelSupport& support) {
    vNELightingTargets& targets = m_Targets.m_Lighting;
    // Cleared first because the method may return early, and names of an earlier call would then
    // still be bound.
    targets.m_LookUp.clear();
    targets.m_Diffuse.clear();
    targets.m_Specular.clear();
    targets.m_DiffuseIsBC6H = targets.m_SpecularIsBC6H = false;

    const KelRurGlobalLightingEnvExtendedData* const lighting = GetGlobalLighting(support);
    const KelRurProceduralIBLData* const procedural = lighting ? lighting->GetProceduralIBLData() : nullptr;
    // Procedural lighting takes its look-up table from the render engine, other lighting from a
    // file. This comes before the test for lighting because _SetLighting binds the table even when
    // lighting is off.
    if (!procedural) {
        targets.m_LookUp = m_Resources._DeclareTextureFile(
            s_LookUpName, m_Settings.IsMobile() ? "envBrdfLut" : "envBrdfLut2", false);
    } else if (vNERenderEngine* const engine = vNERenderEngine::GetInstance()) {
        targets.m_LookUp = m_Resources.m_Pool.ImportTexture(s_LookUpName, engine->GetEnvBRDFTexture());
    }
    if (!m_Algo.Lighting || !lighting) {
        return;
    }
    // Procedural data wins over texture files here, as it does in _SetImageBasedLighting; the two
    // must agree, or passes would get options that don't fit the textures.
    if (procedural) {
        vNEProceduralIBL(m_Frame)._DeclareProceduralIBLTargets(*procedural);
    } else if (const KelRurIBLData* const data = lighting->GetIBLData()) {
        targets.m_DiffuseIsBC6H = _DeclareIBLTexture(targets.m_Diffuse, "DiffuseIBL", data->m_DiffuseTexture,
                                                     data->m_DiffuseFileName, false);
        targets.m_SpecularIsBC6H = _DeclareIBLTexture(
            targets.m_Specular, "SpecularIBL", data->m_SpecularTexture, data->m_SpecularFileName, true);
    }
}

// A texture object wins over the file, and its format isn't examined: the result is then false.
// For a file the result comes from the file itself, and one that can't be found counts as false
// too.
bool vNELighting::_DeclareIBLTexture(std::string& name, const char* baseName, const IRurTexturePtr& texture,
                                     const KelString& file, bool generateMips) {
    if (texture) {
        name = m_Resources.m_Pool.ImportTexture(baseName, texture);
        return false;
    }
    name = m_Resources._DeclareTextureFile(baseName, file, generateMips);
    const vResourceManager* const manager = vResourceManager::GetInstance();
    std::string path;
    return manager && manager->FindResourceW("Texture", file.c_str(), path) >= 0 &&
           vNEFrameResources::_IsDDSFormat16(path.c_str());
}

void vNELighting::_SetLightingOptions(vNEEffectPass& pass, KelSupport& support, bool force) {
    _SetLighting(pass, support, force,
                 [&](const char* parameter, const std::string& resource, EBinding kind) {
                     m_Resources._Bind(pass, resource, kind, parameter);
                 });
}

// Material passes take a texture by parameter alone, so the kind of binding is dropped.
void vNELighting::_SetLightingParameters(vNEMaterialPass& pass, KelSupport& support, bool force) {
    _SetLighting(pass, support, force, [&](const char* parameter, const std::string& resource, EBinding) {
        pass.SetTexture(parameter, resource);
    });
}

// Look-up table, area light table and clipping option are set for each pass; the standard and
// image-based options need lighting to be on, or force.
void vNELighting::_SetLighting(vNEFilteredPass& pass, const KelSupport& support, bool force,
                               const vBind& bind) {
    // Skips resources that were not declared. It is also what _SetImageBasedLighting gets, so
    // missing diffuse or specular textures are left unbound there as well.
    const auto bindDeclared = [&](const char* parameter, const std::string& resource, EBinding kind) {
        if (!resource.empty()) {
            bind(parameter, resource, kind);
        }
    };
    bindDeclared(s_LookUpName, m_Targets.m_Lighting.m_LookUp, EBinding::Texture);
    if (KelRurBaseEnv::IsRurAreaLightClipQuad()) {
        pass.SetShaderOption("AreaLight_ClipQuad", 1);
    }
    if (vNERenderEngine* const engine = vNERenderEngine::GetInstance()) {
        bindDeclared("AreaLightGGX",
                     m_Resources.m_Pool.ImportTexture("AreaLightGGX", engine->GetAreaLightLUTTexture()),
                     EBinding::Texture);
    }
    if (!m_Algo.Lighting && !force) {
        return;
    }
    pass.SetShaderOption("StdLighting", 1);
    const KelRurGlobalLightingEnvExtendedData* const lighting = GetGlobalLighting(support);
    // Force overrides the switch for sky lighting, but not a missing environment or a sky lighting
    // type of 0.
    if (lighting && lighting->GetSkyLightingType() != 0 && (m_Algo.SkyLighting || force)) {
        _SetImageBasedLighting(pass, *lighting, bindDeclared);
    }
}

void vNELighting::_SetImageBasedLighting(vNEFilteredPass& pass,
                                         const KelRurGlobalLightingEnvExtendedData& data, const vBind& bind) {
    const vNELightingTargets& targets = m_Targets.m_Lighting;
    pass.SetShaderOption("ImageBasedLighting", 1);
    // These flags were found while declaring; the shaders have to be told, since the textures
    // alone don't show it.
    if (targets.m_DiffuseIsBC6H) {
        pass.SetShaderOption("V_BC6H_IBLDiffuseTexture", 1);
    }
    if (targets.m_SpecularIsBC6H) {
        pass.SetShaderOption("V_BC6H_IBLSpecularTexture", 1);
    }
    const KelRurIBLBaseData* common = data.GetIBLData();
    EBinding kind = EBinding::Texture;
    // Procedural textures are rendered, not loaded, so they are bound as render targets, and the
    // orientation and correction below are read from the procedural data.
    if (const KelRurProceduralIBLData* const procedural = data.GetProceduralIBLData()) {
        pass.SetShaderOption("MultiBRDFIBL", 1);
        common = procedural;
        kind = EBinding::RenderTarget;
    }
    bind("IBLDiffuseTexture", targets.m_Diffuse, kind);
    bind("IBLSpecularTexture", targets.m_Specular, kind);
    // The option is set only for an environment that is turned, which spares the others the
    // transformation.
    if (!common->m_Orientation.IsIdentity()) {
        pass.SetShaderOption("ImageBasedLighting_Transfo", 1);
    }
    if (common->m_DefaultCorrection != 0) {
        pass.SetShaderOption("IBLDefaultCorrection", static_cast<uint16_t>(common->m_DefaultCorrection));
    }
}

// Lets the scene pass code choose the options for a pass that is never added, then copies them
// over. So rays meet the same shading as the scene passes, without a second list of options to
// maintain.
void vNELighting::_SetMaterialPassSceneOptions(KelSupport& support, vNEMaterialPass& pass) {
    vNEPassRenderSceneGraph scenePass;
    {
        // Decals are off only while the options are collected; the end of the block brings the old
        // switches back before the lighting is set.
        const vNESavedValue algo(m_Algo);
        m_Algo.Decals = false;
        vNEScenePassOptions(m_Frame)._SetSceneEffectOptions(scenePass, support, vNEFilter::EType::Opaque,
                                                            true);
    }
    for (const auto& [name, value] : scenePass.GetShaderOptions()) {
        pass.SetShaderOption(name, value);
    }
    // The loop copies shader options but no textures, so the lighting textures have to be set on
    // the material pass itself.
    _SetLightingParameters(pass, support, false);
}
