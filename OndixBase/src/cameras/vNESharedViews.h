#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <OndixBase/vNEPassSystemFactory.h>

class KelSupport;

// Views of a support that share a camera show the same space, so that their parts hide each other. What lies
// below views with other cameras doesn't count for them.
namespace vNESharedViews {

// What the other views with the viewpoint's camera need of near and far plane, in a picture of that size.
Kel3DViewpoint::Depths GetDepthsOfOthers(const KelSupport& support, const Kel3DViewpoint& viewpoint,
                                         float width, float height);
// For a view that isn't the main one.
vNEPassSystemFactory::EDepths ChooseDepths(const KelSupport& support, const KelViewpoint& viewpoint);

}  // namespace vNESharedViews
