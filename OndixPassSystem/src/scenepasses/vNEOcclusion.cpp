/*
 * Records the pass that tests elements against the depth of one or two views, taking the depth
 * names from m_Targets.
 */
#include "scenepasses/vNEOcclusion.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

void vNEOcclusion::_AddOcclusionPass(const KelSupport& support, const std::string& colorMap, EMode mode,
                                     int32_t leftCamera, int32_t rightCamera) {
    // These are references, so the assignment below changes the frame's own pair.
    auto& [left, right] = m_Targets.m_OcclusionDepth;
    if (mode != eStereo) {
        right = left;
    }
    // A right camera of -1 becomes 4294967295 here.
    vNEPassOcclusion pass("Occlusion", support.GetLetter()->GetOcclusionInfo().m_DebugBox,
                          static_cast<uint32_t>(leftCamera), static_cast<uint32_t>(rightCamera));
    pass.m_DepthLeft = left;
    pass.m_DepthRight = right;
    pass.m_ColorLeft = colorMap;
    pass.m_Mode = mode;
    if (m_Stacks._IsConicProjection()) {
        pass.SetShaderOption("PROJECTION_CONIC", 1);
    }
    if (m_Algo.LogDepth) {
        pass.SetShaderOption("LogDepth", 1);
    }
    m_Passes._AddPass(pass);
}
