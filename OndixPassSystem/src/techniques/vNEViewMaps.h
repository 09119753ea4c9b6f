#pragma once
#include "generation/vNEFrame.h"

// The depth and the normals of the scene, as effects of a single view read them: while this lives, the
// frame's names stand for that view's slices.
class [[nodiscard]] vNEViewMaps {
public:
    explicit vNEViewMaps(vNEFrame& frame)
        : m_Depth(frame.m_Algo.MSAASamples < 2 ? frame.m_Targets.m_SceneDepth
                                               : frame.m_Targets.m_SceneDepthMSAA),
          m_Normals(frame.m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal]),
          m_DepthOfView(frame, m_Depth),
          m_NormalsOfView(frame, m_Normals) {}

    const std::string& GetDepth() const { return m_Depth; }
    const std::string& GetNormals() const { return m_Normals; }

private:
    std::string& m_Depth;
    std::string& m_Normals;
    vNESliceViewNameScope m_DepthOfView;
    vNESliceViewNameScope m_NormalsOfView;
};
