#pragma once
#include <Arbor/KelRurGlobalLightingData.h>

#include "generation/vNEGenerator.h"

class KelSupport;

// Ambient occlusion from the depth of the picture: a map of it is computed, smoothed and drawn over the
// picture. Black occlusion at full resolution needs no drawing of its own, the last step does it.
class vNEAmbientOcclusion final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateSSAO(KelSupport& support, bool dynamic);

private:
    enum EMode : uint32_t { eFull, eScaled, eDeInterleaved, eDeInterleavedLayers };
    enum EParameters : uint32_t { eOcclusion, eSmoothing, eDrawing };

    struct vSize {
        float m_Width;  // pixels
        float m_Height;
    };
    // A map that passes read.
    struct vMap {
        std::string m_Name;
        bool m_IsMultisampled = false;
    };

    void _ChooseMode(bool isMultisampled);
    void _ChooseSizes();
    void _ChooseDepthDifferences();
    bool _IsInterleaved() const { return m_Data.m_Mode >= eDeInterleaved; }
    bool _IsSmoothed() const { return m_SmoothingSamples > 0; }

    // The steps

    void _DrawLinearDepth();
    void _DeInterleaveDepth();
    void _ResolveNormals();
    void _DrawOcclusion();
    void _DrawInterleavedOcclusion();
    void _Interleave();
    void _Smooth();
    void _DrawResult();

    std::string _AcquireMap(const std::string& name, vTextureFormat::Type format, const vSize& size,
                            uint32_t layers = 1);
    vNEPassRenderFullscreen _MakeOcclusionPass(const char* name);
    void _SetParameters(vNEMaterialPass& pass, EParameters kind) const;
    void _SetReadingOptions(vNEMaterialPass& pass, const vMap& depth) const;

    KelRurSSAOData m_Data;  // with the mode and the interleave size that are really used
    uint32_t m_Technique = 0;
    bool m_PerSample = false;  // occlusion of each sample, not of each pixel
    uint32_t m_Samples = 1;    // of the maps of occlusion
    float m_Scale = 1.0f;
    bool m_DrawsDirectly = false;
    uint32_t m_SmoothingSamples = 0;
    // Occlusion can carry the differences in depth that the smoothing looks for.
    bool m_WritesDepthDifferences = false;
    bool m_OcclusionWritesDepthDifferences = false;

    vSize m_Size{};     // of the picture
    vSize m_MapSize{};  // of the map that occlusion is computed in
    vMap m_Depth;
    vMap m_SmoothingDepth;  // never de-interleaved
    vMap m_Normals;
    std::string m_Occlusion;
};
