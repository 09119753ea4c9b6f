/*
 * Building is a no-op here: the node keeps the geometry it has.
 */
#include "drawing/vDirectBuild.h"
#include "scene/vDirectNode.h"

void vDirectNode::BuildGeometry(vDirectBuildContext& /*context*/, const vNEAppearance& /*appearance*/,
                                vNEViewpointRenderData& /*renderData*/) {}
