/*
 * Writes the image-based lighting of an environment into the view's data: scales, orientation, the
 * shape it is projected on and the point it is seen from. RefreshIBL starts from neutral values,
 * so an environment without such lighting leaves those behind. Directional lights that stand in
 * for the image are renewed only when its name differs from the saved environment's, or when
 * approximation of a sky has just been switched on. Shape and viewpoint depend on the scene's box
 * and the ground, which must be in the data before.
 */
#include "environment/vNEAmbianceIBL.h"

#include <Arbor/KelReference.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Bedrock/KelFiles.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/vNEIBLApproximator.h>
#include <OndixKernel/vProfiler.h>
#include <OndixMath/vTConstants.h>
#include <Spindle/KelUnicodeString.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <string_view>

#include "viewdata/vNEViewpointRenderData.h"

namespace {

using Double3 = ONK::vTVec3<double>;
using DoubleMatrix = ONK::vTMatrix44<double>;

// The environments that come with a file of their lights.
constexpr std::string_view kPresets[] = {"PureWhite", "WhiteMirror", "WhiteReview", "NeoPureWhite",
                                         "Studio",    "DarkMirror",  "DarkReview",  "City",
                                         "Road",      "Indoor",      "Outdoor"};

// Null without image-based lighting.
const KelRurIBLBaseData* FindIBL(const KelRurInfiniteEnvironmentExtendedData* environment) {
    if (environment == nullptr) {
        return nullptr;
    }
    const KelRurGlobalLightingEnvExtendedData& lighting = *environment->GetGlobalLighting();
    // Images win over a procedural sky when an environment has both.
    if (const KelRurIBLData* const images = lighting.GetIBLData()) {
        return images;
    }
    return lighting.GetProceduralIBLData();
}

void ImportPreset(const KelString& id, vNEIBLApproxDirLightsInfo& lights) {
    const std::string& name = id;
    // An environment outside the list keeps the lights that are already there, as does one whose
    // file isn't found.
    if (std::ranges::find(kPresets, name) == std::end(kPresets)) {
        return;
    }
    char path[260];
    // The function returns 0 when it has found the file. "City" looks for tables\City.bin.
    if (KelGetFilePathFromOfficialVariable("KelGraphicPath", ("tables\\" + name + ".bin").c_str(), path,
                                           sizeof(path)) == 0) {
        lights.Import(path);
    }
}

void ApproximateImage(const KelString& name, vNEIBLApproxDirLightsInfo& lights) {
    const auto image = KelReference<KelPixelImage>::Adopt(
        KelPixelImage::CreateFromFileEx(KelUnicodeString(name.c_str()), 1, 0));
    // When the image can't be loaded, the earlier lights stay.
    if (image) {
        lights = vNEIBLApproximator::Approximate(image.Get());
    }
}

// Turns the Z axis onto the normal, then moves to the place.
DoubleMatrix StandOn(const Double3& normal, const Double3& place) {
    DoubleMatrix matrix;
    const Double3 axis = Double3(0, 0, 1).Cross(normal);
    constexpr double kEpsilon = ONK::vTConstants<float>::kEpsilon;
    // For a normal along Z the cross product vanishes and couldn't be brought to length 1, so the
    // rotation is left out.
    if (std::abs(axis.x) > kEpsilon || std::abs(axis.y) > kEpsilon) {
        const Double3 a = axis * (1 / axis.Length());
        // Rounding can push the component just past 1, which would put a negative number under the
        // root.
        const double cosine = std::clamp(normal.z, -1.0, 1.0);
        const double sine = std::sqrt(1 - cosine * cosine);
        const double rest = 1 - cosine;
        // The axis lies in the XY plane.
        matrix = DoubleMatrix(cosine + a.x * a.x * rest, a.x * a.y * rest, -a.y * sine, 0,  //
                              a.x * a.y * rest, cosine + a.y * a.y * rest, a.x * sine, 0,   //
                              a.y * sine, -a.x * sine, cosine, 0,                           //
                              0, 0, 0, 1);
    }
    matrix[12] = place.x;
    matrix[13] = place.y;
    matrix[14] = place.z;
    return matrix;
}

// The shape is given for a scene, or ground, of size 1.
void Scale(vNEIBLCorrectionRecord& record, double factor) {
    for (float& size : record.m_Sizes) {
        size = static_cast<float>(size * factor);
    }
    // Only the translation is scaled; the elements that turn the shape stay as they are.
    for (int i = 12; i < 15; ++i) {
        record.m_Matrix[i] *= factor;
    }
}

Double3 GetSceneCenter(const vNEViewpointRenderData& data) {
    return (data.m_SceneBoxMin + data.m_SceneBoxMax) * 0.5;
}

// The shape onto which the environment is projected, as if it surrounded the scene at a finite distance.
vNEIBLCorrectionRecord MakeCorrection(const KelRurIBLBaseData& ibl, const vNEViewpointRenderData& data) {
    enum ShapeMode : uint32_t { eSphereAroundScene = 1, eDomeOnGround = 2 };

    vNEIBLCorrectionRecord record;
    // These are the host's own values, and they stand unscaled for any other mode, or for a dome
    // without an active ground.
    ibl.m_Projection.GetMatrix(record.m_Matrix.Data());
    record.m_Sizes = ibl.m_CorrectionSizes;

    const Double3 center = GetSceneCenter(data);
    if (ibl.m_ShapeMode == eSphereAroundScene) {
        // Half the diagonal of the box: half sizes of 3, 4 and 0 give a radius of 5, so the sphere
        // holds the whole scene.
        const double radius = (data.m_SceneBoxMax - center).Length();
        // Must precede the multiplication. Until then the translation is relative to size 1;
        // afterwards it contains the centre, which is already in scene units.
        Scale(record, radius);
        record.m_ShapeValue = static_cast<float>(-radius);
        DoubleMatrix::MultiplyAB(record.m_Matrix, StandOn({0, 0, 1}, center), record.m_Matrix);
    } else if (ibl.m_ShapeMode == eDomeOnGround && data.m_GroundActive) {
        const double radius = data.m_GroundRadius;
        const Double3 normal(data.m_GroundNormal);
        Scale(record, radius);
        // Down to a little below the ground, so that the two never coincide.
        const double height = (center - data.m_GroundPosition).Dot(normal) + radius * 1e-6;
        // The normal's length is divided out again, because the dot product above carries it.
        record.m_ShapeValue = static_cast<float>(-height / normal.Length());
        DoubleMatrix::MultiplyAB(record.m_Matrix, StandOn(normal, center), record.m_Matrix);
    }
    return record;
}

// Where the environment is seen from, which is given relative to the scene or the ground.
Double3 PlaceOrigin(const KelRurIBLBaseData& ibl, const vNEViewpointRenderData& data, const Double3& origin) {
    enum CenterMode : uint32_t { eInScene = 1, eOnGround = 2 };

    if (ibl.m_CenterMode == eInScene) {
        const Double3 half = (data.m_SceneBoxMax - data.m_SceneBoxMin) * 0.5;
        // The origin counts in half sizes of the box: 0.5 on an axis from 0 to 10 gives 5 + 2.5 =
        // 7.5, and 1 lies on the face.
        return GetSceneCenter(data) + Double3(half.x * origin.x, half.y * origin.y, half.z * origin.z);
    }
    if (ibl.m_CenterMode == eOnGround && data.m_GroundActive) {
        const double radius = data.m_GroundRadius;
        // Origin and height are fractions of the radius: with a radius of 100, an origin of (0.1,
        // 0, 0) moves 10 along x and a height of 0.02 moves 2 along the normal.
        return data.m_GroundPosition + origin * radius +
               Double3(data.m_GroundNormal) * (ibl.m_Height * radius);
    }
    // In other modes, or without an active ground, the origin is taken as it stands.
    return origin;
}

}  // namespace

void vNEAmbianceIBL::RefreshIBL(const KelRurInfiniteEnvironmentExtendedData* environment,
                                const KelRurInfiniteEnvironmentExtendedData* saved,
                                vNEViewpointRenderData& data, bool approximatesSky) {
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEAmbiance::RefreshIBL");
    const ONK::Profiler::vProfiler2 scope(s_Scope);

    data.m_IBLDiffuseScale = 1;
    data.m_IBLSpecularScale = 1;
    data.m_IBLTransform = {};
    const KelRurIBLBaseData* const ibl = FindIBL(environment);
    if (ibl == nullptr) {
        return;
    }
    vNEIBLRecords::_LocalTransform(ibl->m_Orientation, data.m_IBLTransform, data.m_IBLPlacement);
    data.m_IBLDiffuseScale = ibl->m_DiffuseScaleFactor;
    data.m_IBLSpecularScale = ibl->m_SpecularScaleFactor;
    _RefreshIBLApproxDirLights(*environment, saved, data, approximatesSky);
    if (ibl->m_DefaultCorrection != 0) {
        data.m_ClipAndProbes.m_DefaultIBLCorrection = MakeCorrection(*ibl, data);
        // Reads and replaces the same field, so it counts on _LocalTransform having set it afresh;
        // otherwise the offset would add up from frame to frame.
        data.m_IBLPlacement = PlaceOrigin(*ibl, data, data.m_IBLPlacement);
    }
}

void vNEAmbianceIBL::_RefreshIBLApproxDirLights(const KelRurInfiniteEnvironmentExtendedData& environment,
                                                const KelRurInfiniteEnvironmentExtendedData* saved,
                                                vNEViewpointRenderData& data, bool approximatesSky) {
    const KelRurIBLBaseData* const savedIBL = FindIBL(saved);
    const KelString savedName = savedIBL != nullptr ? savedIBL->m_ImageName : KelString();

    const KelRurGlobalLightingEnvExtendedData& lighting = *environment.GetGlobalLighting();
    if (const KelRurIBLData* const images = lighting.GetIBLData()) {
        // The caller renews the saved environment after this step, so the file is read once for a
        // change and not again in the frames that follow.
        if (images->m_ImageName != savedName) {
            ImportPreset(environment.GetID(1), data.m_IBLDirLights);
        }
    } else if (const KelRurProceduralIBLData* const sky = lighting.GetProceduralIBLData()) {
        // Has to be worked out before the flag is overwritten. When approximation goes from off to
        // on, the same image counts as new once; in the next frame the flag is set and the name
        // matches, so the work isn't repeated.
        const bool isNew = !m_ApproximatedSky || sky->m_ImageName != savedName;
        m_ApproximatedSky = approximatesSky;
        if (approximatesSky && isNew) {
            ApproximateImage(sky->m_ImageName, data.m_IBLDirLights);
        }
    }
}
