/*
 * Turns the engine's world-space records for light probes, ground and clipping into the float
 * values that shaders read. The functions keep no state: each takes what it needs from Data and,
 * where required, from the camera and the material. Positions and planes are moved in double
 * precision and narrowed by ToFloats at the end. Values that hang on an index stored in the
 * material start with FindIndex, and a missing index yields an empty optional or ends the list of
 * slots.
 */
#include "engine/vNEEnvironmentSemantics.h"

#include <Kiln/vMaterial.h>
#include <OndixMath/vTConstants.h>

#include <algorithm>
#include <cmath>

#include "materials/vNEMaterialParameters.h"
#include "vNEMath.h"

namespace vNESemantics {

namespace {

using Double3 = ONK::vTVec3<double>;
using Double4 = ONK::vTVec4<double>;
using DoubleMatrix = ONK::vTMatrix44<double>;
using FloatMatrix = ONK::vTMatrix44<float>;

// A failed lookup and a negative stored index both count as missing, so the cast to unsigned below
// cannot wrap round.
std::optional<uint32_t> FindIndex(const vMaterial& material, const char* name) {
    int32_t index = -1;
    if (material.GetParameterInt(name, index) < 0 || index < 0) {
        return std::nullopt;
    }
    return static_cast<uint32_t>(index);
}

// Planes and normals go from world to view space by the transpose of the view's inverse.
Double4 PlaneToView(const Double4& plane, const vCamera& camera) {
    // The matrices keep their translation in elements 12 to 14, so each group of four consecutive
    // elements gives one component here. The last component becomes the plane's value at the
    // view's origin: with an inverse view that only moves by (0, 0, 5), the plane (0, 0, 1, 0)
    // becomes (0, 0, 1, 5).
    const double* const m = camera.m_InverseView.Data();
    const auto component = [&](int column) {
        const double* const c = m + column * 4;
        return plane.x * c[0] + plane.y * c[1] + plane.z * c[2] + plane.w * c[3];
    };
    return {component(0), component(1), component(2), component(3)};
}

// Shared by the default and the material's correction. A negative m_LocalIndex takes the
// environment's transform and place from the global data, any other value takes them from that
// local probe; only then is probes read.
ProbeCorrection ToOutput(const vNEIBLCorrectionRecord& record, const vNEIBLRecords& probes, const Data& data,
                         const vCamera& camera) {
    const FloatMatrix* environment = &data.m_IBLTransform;
    Double3 place = data.m_IBLPlacement;
    if (record.m_LocalIndex >= 0) {
        const auto index = static_cast<uint32_t>(record.m_LocalIndex);
        const vNEIBLLocalRecord& local = probes.GetLocal(index);
        environment = &local.m_Orientation;
        place = local.m_Origin;
    }

    const DoubleMatrix& matrix = record.m_Matrix;
    // The translation is split off and sent as a point in view space, worked out in double
    // precision, so the float matrices below carry no large world coordinates.
    const Double3 origin(matrix[12], matrix[13], matrix[14]);
    FloatMatrix shape(matrix.WithoutTranslation());
    shape[15] = 1;
    FloatMatrix toShape;
    // toShape ends up as the shape's matrix times the inverse of the environment's: it first
    // undoes the environment's transform and then applies the shape's. fromShape is the inverse of
    // that product.
    InvertAffineMatrix4f(environment->Data(), toShape.Data());
    FloatMatrix::MultiplyAB(toShape, shape, toShape);
    FloatMatrix fromShape;
    InvertAffineMatrix4f(toShape.Data(), fromShape.Data());
    const Double3 viewOrigin = camera.m_View.TransformPoint(origin);
    // Transformed as a direction because the origin is already subtracted; applying the
    // translation as well would count it twice.
    const Double3 placeInShape = matrix.TransformDirection(place - origin);

    ProbeCorrection output;
    // The order is the layout that the shader reads: 3 * 16 matrix floats and 3 for the origin
    // fill the 51 of m_First. In m_Second the shape value and the place take 4 of 7, which leaves
    // room for three sizes.
    float* out = std::copy_n(shape.Data(), 16, output.m_First.data());
    out = std::copy_n(toShape.Data(), 16, out);
    out = std::copy_n(fromShape.Data(), 16, out);
    std::ranges::copy(ToFloats<Float3>(viewOrigin), out);
    out = std::ranges::copy(record.m_Sizes, output.m_Second.data()).out;
    *out++ = record.m_ShapeValue;
    std::ranges::copy(ToFloats<Float3>(placeInShape), out);
    return output;
}

// Whether the camera sees the ground from above. In a parallel view the eye may lie below it all the same.
bool IsAboveGround(const Data& data, const vCamera& camera) {
    const double* const eye = camera.GetPosition();
    const double* const sight = camera.GetDirection();
    const Double3 toGround = camera.m_ProjectionMode == 1
                                 ? Double3(sight[0], sight[1], sight[2])
                                 : data.m_GroundPosition - Double3(eye[0], eye[1], eye[2]);
    // With the ground at z = 0, its normal (0, 0, 1) and the eye at z = 5, the vector to the
    // ground has z = -5 and the product is -5: above. An eye exactly in the plane gives 0 and
    // counts as below.
    return toGround.Dot(Double3(data.m_GroundNormal)) < 0;
}

// Flips the normal when needed to put the camera on the wanted side. For an eye at z = 5 over a
// ground at z = 0 with an upward normal, the plain call turns the normal to (0, 0, -1), and the
// eye's value is -5; with reversed set the normal stays and the value is 5.
Float4 GroundPlane(const Data& data, const vCamera& camera, bool reversed) {
    const Double3& ground = data.m_GroundPosition;
    Double3 normal(data.m_GroundNormal);
    if (IsAboveGround(data, camera) != reversed) {
        normal = normal * -1;
    }
    Double4 plane = PlaneToView({normal.x, normal.y, normal.z, -normal.Dot(ground)}, camera);
    // Over all four components, as the shaders expect it.
    const double squaredLength = plane.SquaredLength();
    // A plane of nearly zero length is passed on undivided. The division is by a positive number,
    // so the sides of the plane do not change.
    if (squaredLength > ONK::vTConstants<double>::kZeroTolerance) {
        const double length = std::sqrt(squaredLength);
        plane = {plane.x / length, plane.y / length, plane.z / length, plane.w / length};
    }
    return ToFloats<Float4>(plane);
}

// The masks lie in one row for both intensities: firstMask 0 uses masks 0 to 3 and firstMask 4
// uses 4 to 7, so mask 5 clears component 1 of the second. Without shadow quality for the current
// step the intensities pass unmasked.
Float4 MaskShadows(const Data& data, const std::array<float, 4>& intensity, size_t firstMask) {
    Float4 result = intensity;
    if (data.m_GroundShadowQuality[data.GetStep()]) {
        for (size_t i = 0; i < result.size(); ++i) {
            if (data.m_GroundShadowMasks[firstMask + i]) {
                result[i] = 0;
            }
        }
    }
    return result;
}

// The material's shapes are those before the first index that is missing.
template <typename ToSlot>
Slots GetClipShapes(const vMaterial& material, const char* (*getName)(uint32_t), ToSlot toSlot) {
    // With indices 0, 1 and 3 set, the count is 2 and index 3 is never asked for. Materials
    // therefore have to number their shapes without gaps.
    Slots slots;
    for (uint32_t i = 0; i < vNEMaterialParameters::kMaxClipShapes; ++i) {
        const std::optional<uint32_t> id = FindIndex(material, getName(i));
        if (!id) {
            break;
        }
        slots.m_Values[slots.m_Count++] = toSlot(*id);
    }
    return slots;
}

}  // namespace

std::optional<ProbeCorrection> IBLDefaultCorrection(const Data& data, const vCamera& camera) {
    const vNEIBLCorrectionRecord& record = data.m_ClipAndProbes.m_DefaultIBLCorrection;
    // Only a correction that uses the global environment passes, which is why the call below can
    // hand over an empty set of probes: ToOutput does not look into it.
    if (record.m_LocalIndex >= 0) {
        return std::nullopt;
    }
    return ToOutput(record, {}, data, camera);
}

std::optional<LocalProbe> IBLLocal(const Data& data, const vMaterial& material) {
    const std::optional<uint32_t> index = FindIndex(material, vNEMaterialParameters::GetIBLLocalIndexName());
    if (!index) {
        return std::nullopt;
    }
    const vNEIBLLocalRecord& local = data.GetLocalProbe(*index);
    LocalProbe output;
    std::copy_n(local.m_Orientation.Data(), 16, output.m_First.data());
    // Follows the 16 floats of the orientation as the 17th and last of m_First; the specular
    // factor is alone in m_Second.
    output.m_First[16] = local.m_DiffuseFactor;
    output.m_Second[0] = local.m_SpecularFactor;
    return output;
}

std::optional<ProbeCorrection> IBLCorrection(const Data& data, const vCamera& camera,
                                             const vMaterial& material) {
    const std::optional<uint32_t> index =
        FindIndex(material, vNEMaterialParameters::GetIBLCorrectionIndexName());
    if (!index) {
        return std::nullopt;
    }
    const vNEIBLRecords& probes = data.GetProbes(*index);
    // The whole index chooses the set of records and half of it the record within: 6 and 7 both
    // ask for record 3 of the set that GetProbes returned. A local index in that record refers to
    // the same set.
    return ToOutput(probes.GetCorrection(*index / 2), probes, data, camera);
}

Float3 GroundPosition2(const Data& data, const vCamera& camera) {
    const double* const eye = camera.GetPosition();
    // Subtracted before the narrowing. A ground at 16777217 and an eye at 16777216 differ by 1
    // here, while as floats both would be 16777216 and the difference would be lost.
    return ToFloats<Float3>(data.m_GroundPosition - Double3(eye[0], eye[1], eye[2]));
}

// Without a camera the position stays in world space.
Float3 GroundViewPosition(const Data& data, const vCamera* camera) {
    return ToFloats<Float3>(camera ? camera->m_View.TransformPoint(data.m_GroundPosition)
                                   : data.m_GroundPosition);
}

Float3 GroundViewNormal(const Data& data, const vCamera& camera) {
    const Double3 normal(data.m_GroundNormal);
    // The zero keeps the plane's offset out of it, and the narrowing to three components drops the
    // fourth, which would depend on the camera's place.
    return ToFloats<Float3>(PlaneToView({normal.x, normal.y, normal.z, 0}, camera));
}

Float4 GroundClippingPlane(const Data& data, const vCamera& camera) {
    return GroundPlane(data, camera, false);
}

Float4 GroundClippingPlaneInv(const Data& data, const vCamera& camera) {
    return GroundPlane(data, camera, true);
}

Matrix GroundWorldViewMatrix(const Data& data, const vCamera& camera) {
    const double radius = data.m_GroundRadius;
    // The products apply from right to left: scale by the radius, then place in the world, then go
    // to the view. Another order would scale the translation too.
    DoubleMatrix result(radius, 0, 0, 0, 0, radius, 0, 0, 0, 0, radius, 0, 0, 0, 0, 1);
    DoubleMatrix::MultiplyAB(result, data.m_GroundWorldMatrix, result);
    DoubleMatrix::MultiplyAB(result, camera.m_View, result);
    return ToFloats<Matrix>(result);
}

Matrix GroundMatrixViewToPlanet(const Data& data, const vCamera& camera) {
    DoubleMatrix result;
    // From view to world first, then from world to planet.
    DoubleMatrix::MultiplyAB(result, data.m_GroundPlanetMatrix, camera.m_InverseView);
    return ToFloats<Matrix>(result);
}

Float GroundVoxelPosition(const Data& data) {
    if (!data.m_GroundActive) {
        return -1;
    }
    // Elements 2 and 5 are the lower and upper z of the box: with 2 and 10, a ground at z = 4
    // gives (4 - 2) / (10 - 2) = 0.25.
    const double bottom = data.m_VoxelAOBox[2];
    return static_cast<float>((data.m_GroundPosition.z - bottom) / (data.m_VoxelAOBox[5] - bottom));
}

Float4 GroundShadowIntensity(const Data& data) {
    return MaskShadows(data, data.m_GroundShadowIntensity, 0);
}

Float4 GroundShadowIntensity2(const Data& data) {
    return MaskShadows(data, data.m_GroundShadowIntensity2, 4);
}

Float2 ShadowBlur(const Data& data) {
    return data.m_Shadow.m_ShadowBlur;
}

Slots ClippingPlanes(const Data& data, const vCamera& camera, const vMaterial& material) {
    return GetClipShapes(material, vNEMaterialParameters::GetClipPlaneIndexName, [&](uint32_t id) {
        return ToFloats<Float4>(PlaneToView(data.m_ClipAndProbes.GetPlane(id), camera));
    });
}

Slots ClippingSpheres(const Data& data, const vCamera& camera, const vMaterial& material) {
    return GetClipShapes(material, vNEMaterialParameters::GetClipSphereIndexName, [&](uint32_t id) {
        const Double4& sphere = data.m_ClipAndProbes.GetSphere(id);
        // Only the centre is moved. The radius in w goes through unchanged, which holds as long as
        // the view does not scale.
        const Double3 center = camera.m_View.TransformPoint({sphere.x, sphere.y, sphere.z});
        return ToFloats<Float4>(Double4(center.x, center.y, center.z, sphere.w));
    });
}

Slots GlobalClippingPlanes(const Data& data, const vCamera& camera) {
    Slots slots;
    slots.m_Count = slots.m_Values.size();  // those without a plane are cleared
    // Keeps the loop inside the slots when more planes are set than the shader has room for.
    const size_t count = std::min<size_t>(data.m_ClippingPlaneInfo, slots.m_Count);
    for (size_t i = 0; i < count; ++i) {
        const Double4& plane = data.m_ClipAndProbes.GetPlane(data.m_ClippingPlaneIds[i]);
        slots.m_Values[i] = ToFloats<Float4>(PlaneToView(plane, camera));
    }
    return slots;
}

std::optional<Matrix> ClippingVolumeMatrix(const Data& data, const vCamera& camera,
                                           const vMaterial& material) {
    const std::optional<uint32_t> index =
        FindIndex(material, vNEMaterialParameters::GetClipVolumeMatrixIndexName());
    if (!index) {
        return std::nullopt;
    }
    // Goes from view to world and then, by the inverted volume matrix, into the volume's own
    // space.
    DoubleMatrix result;
    InvertAffineMatrix4d(data.m_ClipAndProbes.m_ClipVolumeMatrices.Get(*index).Data(), result.Data());
    DoubleMatrix::MultiplyAB(result, result, camera.m_InverseView);
    return ToFloats<Matrix>(result);
}

}  // namespace vNESemantics
