#pragma once
#include "engine/vNESemanticWriter.h"

// Shader values of the view: its sizes, its projection and the frame.
namespace vNESemantics {

Float2 PixelSize(const Data& data);
Float2 RenderPixelSize(const Data& data);
Float4 ViewportToViewpointCoord(const Data& data);
Float4 ViewpointToViewportCoord(const Data& data);
Float2 ViewpointToViewportRatio(const Data& data);
Float2 ViewpointFixRatio(const Data& data);
Float4 ViewpointSize(const Data& data);

UInt ProjectionMode(const vCamera& camera);  // 1: perspective
std::optional<UInt> MainProjectionMode(const Context& context);

// Distances of the near and the far plane, then two factors that give the view depth of a buffer depth.
Float4 NearFarExtended(const vCamera& camera);
// The same for a logarithmic depth buffer.
Float4 NearFarLogZ(const vCamera& camera);
// Where the frustum's planes cross the axes on the near plane; 0 without a camera.
Float NearPlane(const vCamera* camera);
Float FarPlane(const vCamera* camera);
Float LeftPlane(const vCamera* camera);
Float RightPlane(const vCamera* camera);
Float TopPlane(const vCamera* camera);
Float BottomPlane(const vCamera* camera);
// Lower left corner and size of the frustum's section on the near plane, and at distance 1.
Float4 BufferToViewNearPlane(const vCamera& camera);
Float4 BufferToViewUnitPlane(const vCamera& camera);

Float2 ApertureFocalLength(const Data& data);
Float GammaCorrection(const Data& data, const Context& context);
Float HRTAOPixelAngle(const Data& data);  // radians
UInt InitPass(const Data& data);
Float FixedSizeScaleFactor(const Data& data);
Float FixedSizeOrthographicProjectionScaleFactor(const Data& data, const vCamera& camera);
Float3 FixedSizeWorldScaleInverse(const Data& data);

}  // namespace vNESemantics
