/*
 * Rebuilds the nodes that draw behind the scene, but only when the ambiance has marked them dirty.
 * The old nodes leave the culling system first. Then each background of the environment, the
 * ground's plane and, if the support shows it, the watermark are turned into an effect name with
 * parameters. From these one shared step makes a material and a node. A rising order number goes
 * with every node and settles which one is drawn over which. Where a kind can't be drawn or a
 * material can't be made, the builders give a null node.
 */
#include <Arbor/KelSupport.h>
#include <Arbor/RurTextureFactory.h>
#include <Arbor/l_KelSupport.h>
#include <Bedrock/KelFiles.h>
#include <Kiln/vNodeBase.h>
#include <Kiln/vNullCS.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vLog.h>
#include <OndixKernel/vProfiler.h>
#include <Spindle/KelUnicodeString.h>

#include <filesystem>
#include <utility>

#include "environment/vNEAmbiance.h"
#include "environment/vNEBackground.h"
#include "environment/vNEBackgroundCubeMap.h"

// The part of the ambiance that draws what lies behind the scene.

namespace {

using Node = ONK::vRefPtr<vNode3D>;

constexpr uint32_t s_Attribute = 0;  // the values are written once, into a new material

// Scales a float copy, so the environment's own colour stays as it is.
KelRurColorf Brighten(const KelRurColor& color, float brightness) {
    KelRurColorf bright = color;
    bright.MultiplyRGB(brightness);
    return bright;
}

// Both colours are brightened here, so the effect gets no brightness of its own.
KelRurParameters MakeGradient(const KelMathDirectionf& direction, const KelRurSkyEnvData& sky) {
    KelRurParameters parameters;
    parameters.SetParamDirection("u_Normal", direction, s_Attribute);
    // The ratio is a percentage and the effect takes its reciprocal: 100 gives 1, 50 gives 2, 25
    // gives 4.
    parameters.SetParamValue("u_SkyRatio", 1.0f / (sky.m_SkyRatio * 0.01f), s_Attribute);
    parameters.SetParamColorRGBA("u_ColorTop", Brighten(sky.m_TopColor, sky.m_Brightness), s_Attribute);
    parameters.SetParamColorRGBA("u_Color", Brighten(sky.m_BottomColor, sky.m_Brightness), s_Attribute);
    // Any other mode sets no option, which leaves the effect as it is by default.
    if (sky.m_GradientMode == 2) {
        parameters.SetParamShaderOption("GRADIENT_CUBIC", true, 1, s_Attribute);
    } else if (sky.m_GradientMode == 3) {
        parameters.SetParamShaderOption("GRADIENT_BICUBIC", true, 1, s_Attribute);
    }
    return parameters;
}

// The effect gets the cube map by its resource name, so the map is declared here, before the
// material that looks for it is created.
KelRurParameters MakeCubeMap(const KelRurTexturedEnvData& data) {
    KelRurParameters parameters;
    parameters.SetParamTexture("s_SkyMap", KelString(vNEDeclareBackgroundCubeMap(data.m_Faces)), s_Attribute);
    parameters.SetParamValue("u_Intensity", data.m_Intensity, s_Attribute);
    parameters.SetParamShaderOption("FORCE_NOALPHA", true, 1, s_Attribute);
    return parameters;
}

KelRurParameters MakePicture(const KelString& file) {
    const std::string& name = file;
    const size_t dot = name.rfind('.');
    // From the last dot on and in lower case, so that "sky.v2.KTX2" gives ".ktx2" and matches
    // below. A name without a dot gives an empty extension and is judged by its path alone.
    const std::string extension =
        dot == std::string::npos ? "" : KelUnicodeString(name.substr(dot)).ToLower().ToUtf8();
    KelRurParameters parameters;
    if (extension == ".basis" || extension == ".ktx2" ||
        std::filesystem::path(KelNativePath(name)).is_absolute()) {
        // Only the factory reads these; everything else the renderer loads by name, from its folders.
        constexpr ONK::EUsageFormat usage{2};
        parameters.SetParamTexture("s_BackgroundTexture",
                                   RurTextureFactory::CreateTextureFromFile(name.c_str(), true, false, usage),
                                   s_Attribute);
    } else {
        parameters.SetParamTexture("s_BackgroundTexture", file, s_Attribute);
    }
    return parameters;
}

// The file name is put together from the mode and the colour space: mode 1 with sRGB active gives
// "path_HLX_hybrid_gamma.dds". A mode beyond the table adds nothing, so mode 2 without sRGB gives
// "path_HLX_.dds".
KelRurParameters MakeWatermark(const l_KelSupport& support, uint32_t directMode) {
    constexpr const char* modes[] = {"volatil", "hybrid"};
    std::string file = "path_HLX_";
    file += directMode < std::size(modes) ? modes[directMode] : "";
    file += support.IsAlgoActivated(KelRurAlgo::eSRGB) ? "_gamma.dds" : ".dds";
    KelRurParameters parameters;
    parameters.SetParamState("Number", 10, s_Attribute);
    parameters.SetParamValue("U_Scale", 8.0f, s_Attribute);
    parameters.SetParamValue("V_Scale", 25.0f, s_Attribute);
    parameters.SetParamValue("V_Delta", -0.36f, s_Attribute);
    parameters.SetParamTexture("Texture", KelString(file), s_Attribute);
    return parameters;
}

}  // namespace

// The support and the direct mode are looked at only while the dirty flag is set. A change in
// either, such as the watermark being switched on, shows up once the flag has been set again.
void vNEAmbiance::RefreshBackgrounds(const KelSupport& support, const Environment* environment,
                                     uint32_t directMode, vNullCS& nodes) {
    if (!m_AreBackgroundsDirty) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEAmbiance::RefreshBackgrounds");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    m_AreBackgroundsDirty = false;
    // Lives until the end, so that the culling system never refers to nodes that are gone.
    const std::vector<Node> previous = std::exchange(m_Backgrounds, {});
    for (const Node& node : previous) {
        nodes.RemoveNode3D(node.Get());
    }
    // Serves as the index of the background and as its drawing order. With two backgrounds they
    // get 0 and 1, the ground 2 and the watermark 3; without an environment the watermark gets 0.
    uint64_t order = 0;
    if (environment) {
        // The list of backgrounds ends at the first index that yields null, which leaves the order
        // at their count.
        for (; const auto* const background = environment->Background(static_cast<uint32_t>(order));
             ++order) {
            m_Backgrounds.push_back(_BuildBackground(*background, order));
        }
        // Needs an environment that has a plane 0. The ground uses up its number even when it is
        // inactive and gives a null node.
        m_Backgrounds.push_back(_BuildGroundBackground(*environment->GetPlane(0), order));
        ++order;
    }
    // Comes last, so its order is above that of all the backgrounds and the ground.
    if (support.GetLetter()->IsEngineWatermarkVisible(1)) {
        m_Backgrounds.push_back(_CreateBackgroundPrimitive(
            "Ambiance_Background_Tag", MakeWatermark(*support.GetLetter(), directMode), order, nullptr));
    }
    for (const Node& node : m_Backgrounds) {
        nodes.AddNode3D(node.Get());
    }
}

// Asks for one kind of data after the other and takes the first that is there.
Node vNEAmbiance::_BuildBackground(const KelRurBackgroundEnvExtendedData& background, uint64_t order) {
    // Without a technique the material keeps the one it was created with.
    const auto create = [order](const char* effect, const KelRurParameters& parameters) {
        return _CreateBackgroundPrimitive(effect, parameters, order, nullptr);
    };
    if (const KelRurUniformEnvData* const uniform = background.GetUniformData()) {
        KelRurParameters parameters;
        parameters.SetParamColorRGBA("Color", Brighten(background.m_Color, uniform->m_Brightness),
                                     s_Attribute);
        return create("Ambiance_Background_Uniform", parameters);
    }
    if (const KelRurSkyEnvData* const sky = background.GetSkyData()) {
        return create("Ambiance_Background_Gradient", MakeGradient(background.m_Direction, *sky));
    }
    if (const KelRurTexturedEnvData* const textured = background.GetTexturedData()) {
        return create("Ambiance_Background_CubeMap", MakeCubeMap(*textured));
    }
    // Here the environment names the effect itself and its parameters are passed on unchanged.
    if (const KelRurShaderEnvData* const shader = background.GetShaderData()) {
        return create(shader->m_EffectName.c_str(), shader->m_Parameters);
    }
    if (const KelRurTextured2DBackgroundEnvData* const picture = background.GetTextured2DData()) {
        return create("Ambiance_Background_2DTexture", MakePicture(picture->m_File));
    }
    // These types are reported in the log; for other types without data the result is null with no
    // message.
    const uint32_t type = background.GetType();
    if (type == 1 || type == 6 || type == 7) {
        ONK::LogDefault(4, "Ambiance->Background: this background is not implemented yet");
    }
    return {};
}

// Draws the ground's own background in one of two ways: a plane without an effect of its own uses
// the sky's gradient effect, everything else a ground effect whose technique follows the shape.
Node vNEAmbiance::_BuildGroundBackground(const KelRurPlaneEnvExtendedData& plane, uint64_t order) {
    if (!plane.m_Active || !plane.m_Background) {
        return {};
    }
    enum Shape : uint32_t { ePlane = 0, eSphere = 1 };
    const KelRurColorf color = plane.m_ColorMode == 2 ? plane.m_SecondColor : plane.m_Color;
    // A percentage again, scaled down by a further 0.05 before the reciprocal is taken: 100 gives
    // 1 / 0.05 = 20, and 50 gives 40.
    const float ratio = 1.0f / (static_cast<float>(plane.m_BackgroundRatio) * 0.01f * 5.0f * 0.01f);
    const bool hasOwnEffect = !plane.m_BackgroundEffectName.empty();
    if (!hasOwnEffect && plane.m_BackgroundShape == ePlane) {
        KelRurParameters parameters;
        // The gradient runs against the plane's normal, whereas a sky passes its direction
        // unturned.
        parameters.SetParamDirection("u_Normal", plane.m_PlaneNormal * -1.0f, s_Attribute);
        parameters.SetParamValue("u_Intensity", plane.m_Brightness, s_Attribute);
        parameters.SetParamColorRGBA("u_Color", color, s_Attribute);
        // Differs from u_Color in nothing but its alpha of 0, so going from one to the other
        // changes the opacity and not the hue.
        parameters.SetParamColorRGBA("u_ColorTop", {color.m_Red, color.m_Green, color.m_Blue, 0},
                                     s_Attribute);
        parameters.SetParamValue("u_SkyRatio", ratio, s_Attribute);
        return _CreateBackgroundPrimitive("Ambiance_Background_Gradient", parameters, order, nullptr);
    }
    // The plane's own parameters come first, then the ground's ratio, colour and intensity are set
    // on top of them.
    KelRurParameters parameters = plane.m_BackgroundParameters;
    parameters.SetParamValue("u_GroundBackgroundRatio", ratio, s_Attribute);
    parameters.SetParamColorRGBA("u_GroundBackgroundColor", color, s_Attribute);
    parameters.SetParamValue("u_GroundBackgroundIntensity", plane.m_Brightness, s_Attribute);
    const char* const effect =
        hasOwnEffect ? plane.m_BackgroundEffectName.c_str() : "Ambiance_Ground_BackgroundUniform";
    // A plane gets here only with an effect of its own. Shapes other than 0 and 1 take "Default".
    const char* const technique = plane.m_BackgroundShape == ePlane    ? "Plane"
                                  : plane.m_BackgroundShape == eSphere ? "Sphere"
                                                                       : "Default";
    return _CreateBackgroundPrimitive(effect, parameters, order, technique);
}

// The last step of every builder. The parameters go in when the material is created, so they have
// to be complete by then.
Node vNEAmbiance::_CreateBackgroundPrimitive(const char* effect, const KelRurParameters& parameters,
                                             uint64_t order, const char* technique) {
    const ONK::vSmartPtr<vMaterial> material =
        vNERenderEngine::GetInstance()->CreateMaterial(effect, &parameters);
    if (!material) {
        return {};
    }
    if (technique) {
        material->SetTechnique(technique);
    }
    Node node = vNode3D::CreateInstance();
    node->SetRenderable(new vNEBackground(*material, order));
    // Both bits are needed for the background to count as a caster of reflections as well as a
    // background.
    node->m_FilterMask = (vNEFilter::GetFilter(vNEFilter::EType::ReflectionsCaster) |
                          vNEFilter::GetFilter(vNEFilter::EType::Background))
                             .to_ullong();
    return node;
}
