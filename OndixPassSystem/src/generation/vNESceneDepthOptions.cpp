/*
 * Translates the depth settings of the frame into shader options and technique suffixes for a
 * scene pass. The depth prepass, z-fight removal and a plain prepass exclude each other in that
 * order, and the polygon offset suffix comes last in the name.
 */
#include "generation/vNESceneDepthOptions.h"

void vNESceneDepthOptions::_ApplyZOnlyOptions(vNEEffectPass& pass, std::string& technique) {
    if (m_State.m_ZOnly) {
        pass.SetShaderOption("ZOnlyPass", 1);
        if (m_Algo.LogDepth) {
            pass.SetShaderOption("LogDepth", 1);
            pass.SetShaderOption("FragmentDepthOffsetForSurface", 6);
            pass.SetShaderOption("FragmentDepthOffsetForLogZ", 1);
        }
    } else if (m_Algo.ZFightRemoval) {
        technique += ".DepthCompareNoWrite";
        if (m_Algo.LogDepth) {
            pass.SetShaderOption("LogDepth", 1);
        }
        // Custom passes outside of the scene have no copy.
        if (m_Algo.LogDepth && !m_Targets.m_ZMapCopy.empty()) {
            pass.SetShaderOption("AntiZFightOption", 1);
            m_Resources._Bind(pass, m_Targets.m_ZMapCopy, vNEEffectPass::EBinding::RenderTarget, "pzefxZMap");
            pass.SetShaderOption("ZMapAccess", 1);
        }
    } else if (m_Algo.ZPrepass) {
        technique += ".DepthCompareNoWrite";
    }
    _AppendPolygonOffsetSuffix(technique);
    // Logarithmic depth without z-fight removal: the name gets ".NoPolyOff" and this option is
    // set.
    if (!m_Algo.FragmentDepthOffset && m_Algo.LogDepth && !m_Algo.ZFightRemoval) {
        pass.SetShaderOption("FragmentDepthOffsetForLogZ", 1);
    }
}

// Logarithmic depth overrules the rest. With z-fight removal alone, the depth pass gets
// ".BwdPolyOff" and the later one ends in ".DepthCompareNoWrite.NoPolyOff".
void vNESceneDepthOptions::_AppendPolygonOffsetSuffix(std::string& technique) const {
    if (m_Algo.LogDepth) {
        technique += ".NoPolyOff";
    } else if (m_Algo.ZFightRemoval && !m_Algo.ZPrepass) {
        technique += m_State.m_ZOnly ? ".BwdPolyOff" : ".NoPolyOff";
    } else if (m_Algo.FragmentDepthOffset) {
        technique += ".NoPolyOff";
    }
}
