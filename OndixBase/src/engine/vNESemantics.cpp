/*
 * Ties the names that shaders use for view, camera, light, environment, ground and clipping values
 * to the code that supplies them. Each row of the table is built at compile time: a template turns
 * a function or a data member into a callback, and RegisterEngineSemantics hands the rows to the
 * semantic manager. Values are worked out only when a callback runs; it takes its inputs from the
 * context it is given, converts the result to the row's type and copies it to the output. The
 * table is constant, so callbacks share no state through it.
 */
#include "engine/vNESemantics.h"

#include "engine/vNEEnvironmentSemantics.h"
#include "engine/vNELightSemantics.h"
#include "engine/vNEPassThroughUpdater.h"
#include "engine/vNEViewSemantics.h"

namespace {

using namespace vNESemantics;

// The type named in a row fixes how many bytes are written, so it has to agree with the shader's
// declaration: Float2 for PixelSize copies 8 bytes, Float4 for ViewpointSize 16. Color converts to
// linear space when the context's configuration has colour space 1, and ColorAlpha does the same
// but leaves alpha alone. When an input required by reference is absent, or a function returns an
// empty optional, the destination keeps its earlier bytes.
struct Semantic {
    const char* m_Name;
    // Holds either a callback or a factory. Value and the light templates set the callback and
    // leave the factory null; PassThroughGenericUpdater does the reverse. Value also derives the
    // kind from the signature: a function with a const vMaterial& parameter becomes ePerMaterial,
    // anything else ePerView. A const vMaterial* parameter doesn't count, so changing a reference
    // into a pointer also changes the kind.
    Filler m_Filler;
};

// These are pointers to members, not lists: WriteLights applies them to the render data of the
// current context, so one callback serves any view. Each light starts at a multiple of 16 bytes. A
// Float takes 4 bytes but has a stride of (4 + 15) / 16 * 16 = 16, which puts the third
// Point.Power at byte 32. With a capacity of 40 it still fits, since it ends at 36, whereas a
// Float3 there would end at 44 and is left out whole. A capacity of 0 in the context means no
// limit.
constexpr auto s_Points = &Data::m_PointLights;
// Rows that read a vLight member, such as Dir.Color, write nothing for a null entry in the list.
// The index still advances, so the lights after it keep their places and line up with the other
// arrays of the same list.
constexpr auto s_Directionals = &Data::m_DirectionalLights;
// Spot.ShadowLayer is a PassLights row and needs the context's m_Gate, while the other spot rows
// need only the render data. Outside a pass the shadow layers therefore keep their old bytes even
// though colours and positions are refreshed.
constexpr auto s_Spots = &Data::m_SpotLights;
// Every row over this list is gated, and none gives its length. Profile.WorldMatrix is the widest
// at 64 bytes, already a multiple of 16, so its matrices lie without gaps.
constexpr auto s_Profiles = &Data::m_ProfileLights;
// Feeds two sets of rows. The plain names are gated and take position and directions from
// ViewPosition, ViewDirection and ViewUp; those ending in RT are written without a gate and read
// the light's members directly. A new area value used by both kinds of shader needs a row in each
// set.
constexpr auto s_Areas = &Data::m_AreaLights;

// clang-format off
// Name in the shaders; type and what gives the value. The order is that of registration.
constexpr Semantic s_Semantics[] = {
    {"PixelSize",                   Value<Float2, PixelSize>},
    {"RenderPixelSize",             Value<Float2, RenderPixelSize>},
    {"ViewportSize",                Value<Float2, &Data::m_ViewportSize>},
    {"ViewportToViewpointCoord",    Value<Float4, ViewportToViewpointCoord>},
    {"ViewpointToViewportCoord",    Value<Float4, ViewpointToViewportCoord>},
    {"ViewpointToViewportRatio",    Value<Float2, ViewpointToViewportRatio>},
    {"ViewpointFixRatio",           Value<Float2, ViewpointFixRatio>},
    {"ViewpointSize",               Value<Float4, ViewpointSize>},
    {"ProjectionMode",              Value<UInt, ProjectionMode>},
    {"MainProjectionMode",          Value<UInt, MainProjectionMode>},
    {"NearFarExtended",             Value<Float4, NearFarExtended>},
    {"NearFarLogZ",                 Value<Float4, NearFarLogZ>},
    {"NearPlane",                   Value<Float, NearPlane>},
    {"FarPlane",                    Value<Float, FarPlane>},
    {"LeftPlane",                   Value<Float, LeftPlane>},
    {"RightPlane",                  Value<Float, RightPlane>},
    {"TopPlane",                    Value<Float, TopPlane>},
    {"BottomPlane",                 Value<Float, BottomPlane>},
    {"BufferToViewNearPlane",       Value<Float4, BufferToViewNearPlane>},
    {"BufferToViewUnitPlane",       Value<Float4, BufferToViewUnitPlane>},
    {"FocusDistance",               Value<Float, &Data::m_FocusDistance>},
    {"ApertureFocalLength",         Value<Float2, ApertureFocalLength>},
    {"CameraAperture",              Value<Float, &Data::m_CameraAperture>},
    {"CameraFocalLength",           Value<Float, &Data::m_CameraFocalLength>},
    {"CameraSensorSize",            Value<Float2, &Data::m_CameraSensorSize>},

    {"PointLightCount",             Value<UInt, LightCount<s_Points>>},
    {"DirectionalLightCount",       Value<UInt, LightCount<s_Directionals>>},
    {"SpotLightCount",              Value<UInt, LightCount<s_Spots>>},
    {"PointLights",                 Lights<PointLight, s_Points, ToPointLight>},
    {"DirectionalLights",           Lights<DirectionalLight, s_Directionals, ToDirectionalLight>},
    {"SpotLights",                  Lights<SpotLight, s_Spots, ToSpotLight>},
    {"Point.Position",              Lights<Float3, s_Points, ViewPosition>},
    {"Point.Power",                 Lights<Float, s_Points, PointIntensity>},
    {"Point.Color",                 Lights<Color, s_Points, &vLight::m_Color>},
    {"Point.Attenuation",           Lights<Float3, s_Points, Attenuation>},
    {"Point.ShadowLayer",           PassLights<int32_t, s_Points, ShadowLayer>},
    {"Dir.Direction",               Lights<Float3, s_Directionals, ViewDirection>},
    {"Dir.PowerPerAreaUnit",        Lights<Float, s_Directionals, &vLight::m_Power>},
    {"Dir.Color",                   Lights<Color, s_Directionals, &vLight::m_Color>},
    {"Dir.ShadowLayer",             PassLights<int32_t, s_Directionals, ShadowLayer>},
    {"Spot.Color",                  Lights<Color, s_Spots, &vLight::m_Color>},
    {"Spot.Power",                  Lights<Float, s_Spots, SpotIntensity>},
    {"Spot.Attenuation",            Lights<Float3, s_Spots, Attenuation>},
    {"Spot.Position",               Lights<Float3, s_Spots, ViewPosition>},
    {"Spot.Phi",                    Lights<Float, s_Spots, CosPhi>},
    {"Spot.Direction",              Lights<Float3, s_Spots, ViewDirection>},
    {"Spot.Theta",                  Lights<Float, s_Spots, CosTheta>},
    {"Spot.ShadowLayer",            PassLights<int32_t, s_Spots, ShadowLayer>},
    {"Profile.WorldMatrix",         PassLights<Matrix, s_Profiles, ProfileMatrix>},
    {"Profile.Position",            PassLights<Float3, s_Profiles, ViewPosition>},
    {"Profile.MapIndex",            PassLights<UInt, s_Profiles, ProfileMapIndex>},
    {"Profile.Color",               PassLights<Color, s_Profiles, &vLight::m_Color>},
    {"Profile.PowerFactor",         PassLights<Float, s_Profiles, ProfilePowerFactor>},
    {"Profile.Direction",           PassLights<Float3, s_Profiles, ViewDirection>},
    {"Profile.NullAngleDir",        PassLights<Float3, s_Profiles, &vLight::m_Up>},
    {"Area.Position",               PassLights<Float3, s_Areas, ViewPosition>},
    {"Area.Type",                   PassLights<UInt, s_Areas, AreaType>},
    {"Area.Color",                  PassLights<Color, s_Areas, &vLight::m_Color>},
    {"Area.PowerPerAreaUnit",       PassLights<Float, s_Areas, AreaPowerPerAreaUnit>},
    {"Area.MainDirection",          PassLights<Float3, s_Areas, ViewDirection>},
    {"Area.OtherDirection",         PassLights<Float3, s_Areas, ViewUp>},
    {"Area.Size",                   PassLights<Float2, s_Areas, &vLight::m_AreaSize>},
    // Ray tracing works in world space.
    {"Area.NumberOfAreaLightsRT",   Value<UInt, LightCount<s_Areas>>},
    {"Area.PositionRT",             Lights<Float3, s_Areas, &vLight::m_Position>},
    {"Area.TypeRT",                 Lights<UInt, s_Areas, AreaType>},
    {"Area.ColorRT",                Lights<Color, s_Areas, &vLight::m_Color>},
    {"Area.PowerPerAreaUnitRT",     Lights<Float, s_Areas, AreaPowerPerAreaUnit>},
    {"Area.MainDirectionRT",        Lights<Float3, s_Areas, &vLight::m_Direction>},
    {"Area.OtherDirectionRT",       Lights<Float3, s_Areas, &vLight::m_Up>},
    {"Area.SizeRT",                 Lights<Float2, s_Areas, &vLight::m_AreaSize>},
    {"AmbientLighting",             Value<Color, &Data::m_AmbientLighting>},
    {"Lowlighting",                 Value<Color, &Data::m_Lowlighting>},
    {"MainLightIntensity",          Value<Float3, MainLightIntensity>},
    {"MainLightDirection",          Value<Float3, &Data::m_MainLightDirection>},

    {"IBLDiffuseScaleFactor",       Value<Float, &Data::m_IBLDiffuseScale>},
    {"IBLSpecularScaleFactor",      Value<Float, &Data::m_IBLSpecularScale>},
    {"IBLTransfoMatrix",            Value<Matrix, &Data::m_IBLTransform>},
    {"IBLDefaultCorrection",        Value<ProbeCorrection, IBLDefaultCorrection>},
    {"IBLLocal",                    Value<LocalProbe, IBLLocal>},
    {"IBLCorrection",               Value<ProbeCorrection, IBLCorrection>},
    {"IBLDirLightsApprox",          Value<vNEIBLApproxDirLightsInfo, &Data::m_IBLDirLights>},
    {"ForegroundColor",             Value<ColorAlpha, &Data::m_ForegroundColor>},
    {"BackgroundColor",             Value<ColorAlpha, &Data::m_BackgroundColor>},
    {"SceneCenter",                 Value<Float3, &Data::m_SceneCenter>},
    {"SceneRadius",                 Value<Float, &Data::m_SceneRadius>},
    {"UnitRatio",                   Value<Float, &Data::m_UnitRatio>},
    {"GroundPosition",              Value<Float3, &Data::m_GroundPosition>},
    {"GroundPosition2",             Value<Float3, GroundPosition2>},
    {"GroundViewPosition",          Value<Float3, GroundViewPosition>},
    {"GroundNormal",                Value<Float3, &Data::m_GroundNormal>},
    {"GroundViewNormal",            Value<Float3, GroundViewNormal>},
    {"GroundRadius",                Value<Float, &Data::m_GroundRadius>},
    {"GroundColor",                 Value<ColorAlpha, &Data::m_GroundColor>},
    {"GroundHeight",                Value<Float, &Data::m_GroundHeight>},
    {"GroundBackgroundColor",       Value<ColorAlpha, &Data::m_GroundBackgroundColor>},
    {"GroundClippingPlane",         Value<Float4, GroundClippingPlane>},
    {"GroundClippingPlaneInv",      Value<Float4, GroundClippingPlaneInv>},
    {"ShadowBlur",                  Value<Float2, ShadowBlur>},
    {"GroundWorldViewMatrix",       Value<Matrix, GroundWorldViewMatrix>},
    {"GroundMatrixViewToPlanet",    Value<Matrix, GroundMatrixViewToPlanet>},
    {"GroundVoxelPosition",         Value<Float, GroundVoxelPosition>},
    {"GroundShadowIntensity",       Value<Float4, GroundShadowIntensity>},
    {"GroundShadowIntensity2",      Value<Float4, GroundShadowIntensity2>},
    {"ClippingPlanes",              Value<Slots, ClippingPlanes>},
    {"GlobalClippingPlanes",        Value<Slots, GlobalClippingPlanes>},
    {"ClippingSpheres",             Value<Slots, ClippingSpheres>},
    {"ClippingVolume.Matrix",       Value<Matrix, ClippingVolumeMatrix>},

    {"GammaCorrection",             Value<Float, GammaCorrection>},
    {"HRTAO.FrameIndex",            Value<UInt, &Data::m_HRTAOFrameIndex>},
    {"HRTAO.PixelAngle",            Value<Float, HRTAOPixelAngle>},
    {"HRTAO.MotionFactor",          Value<Float, &Data::m_HRTAOMotionFactor>},
    {"FrameIndex",                  Value<UInt, &Data::m_FrameIndex>},
    {"DeferredFrameIndex",          Value<UInt, &Data::m_DeferredFrameIndex>},
    {"InitPass",                    Value<UInt, InitPass>},
    {"PassThroughGenericUpdater",   Filler{.m_Factory = vNEPassThroughUpdater::Create}},
    {"FixedSizeScaleFactor",        Value<Float, FixedSizeScaleFactor>},
    {"FixedSizeOrthographicProjectionScaleFactor",
                                    Value<Float, FixedSizeOrthographicProjectionScaleFactor>},
    {"FixedSizeWorldScaleInverse",  Value<Float3, FixedSizeWorldScaleInverse>},
};
// clang-format on

}  // namespace

// Evaluates nothing, so no view, light or material has to exist yet. Names and callbacks passed on
// are literals and plain functions, which stay valid for the life of the program.
void RegisterEngineSemantics() {
    vSemanticManager::RegisterSystemSemantics();
    for (const Semantic& semantic : s_Semantics) {
        const Filler& filler = semantic.m_Filler;
        // The factory decides the route. A row with one is registered without its kind, so setting
        // m_Kind beside m_Factory would have no effect here.
        if (filler.m_Factory) {
            vSemanticManager::RegisterRasterizerSemantic(semantic.m_Name, filler.m_Factory);
        } else {
            vSemanticManager::RegisterSemantic(semantic.m_Name, filler.m_Callback, filler.m_Kind);
        }
    }
}
