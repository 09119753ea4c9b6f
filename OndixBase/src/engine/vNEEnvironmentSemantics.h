#pragma once
#include "engine/vNESemanticWriter.h"

// Shader values of the environment: image-based lighting, ground and clipping.
namespace vNESemantics {

// Orientation and the two factors of a material's own light probe.
using LocalProbe = Split<17, 1>;
// Projection of an environment onto a shape: the shape's matrix, its product with the environment's and the
// inverse of that (48 floats), the shape's place in the view; sizes, shape value and the environment's place
// in the shape.
using ProbeCorrection = Split<51, 7>;

std::optional<ProbeCorrection> IBLDefaultCorrection(const Data& data, const vCamera& camera);
std::optional<LocalProbe> IBLLocal(const Data& data, const vMaterial& material);
std::optional<ProbeCorrection> IBLCorrection(const Data& data, const vCamera& camera,
                                             const vMaterial& material);

Float3 GroundPosition2(const Data& data, const vCamera& camera);  // from the camera, in world axes
Float3 GroundViewPosition(const Data& data, const vCamera* camera);
Float3 GroundViewNormal(const Data& data, const vCamera& camera);
// The ground as a plane of the view, with the camera on its negative side; reversed in the second one.
Float4 GroundClippingPlane(const Data& data, const vCamera& camera);
Float4 GroundClippingPlaneInv(const Data& data, const vCamera& camera);
Matrix GroundWorldViewMatrix(const Data& data, const vCamera& camera);
Matrix GroundMatrixViewToPlanet(const Data& data, const vCamera& camera);
Float GroundVoxelPosition(const Data& data);  // height in the voxels, 0 to 1; -1 without ground
Float4 GroundShadowIntensity(const Data& data);
Float4 GroundShadowIntensity2(const Data& data);
Float2 ShadowBlur(const Data& data);

Slots ClippingPlanes(const Data& data, const vCamera& camera, const vMaterial& material);
Slots ClippingSpheres(const Data& data, const vCamera& camera, const vMaterial& material);
Slots GlobalClippingPlanes(const Data& data, const vCamera& camera);
std::optional<Matrix> ClippingVolumeMatrix(const Data& data, const vCamera& camera,
                                           const vMaterial& material);

}  // namespace vNESemantics
