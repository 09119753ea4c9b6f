#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurPlaneEnvData;

// The scene mirrored in the ground.
class vNEMirrorMap final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // Draws the whole scene a second time. Of the frame only the map's name is changed; in a large assembly,
    // which draws over several groups, also the targets that the last group needs.
    void _GenerateMirrorMap(KelSupport& support, vNEPassSystemFactory::vTechnique::EType technique);

private:
    using EType = vNEPassSystemFactory::vTechnique::EType;

    vNEScope _PushMirrorCamera();
    void _DeclareTargets(const KelRurPlaneEnvData& plane);
    // Takes away what must not appear in the mirror, the mirror itself included.
    void _ReduceAlgorithms(bool isBackgroundTransparent);
    void _DrawMirroredScene(KelSupport& support, EType technique, const KelRurPlaneEnvData& plane);
    void _DrawLargeAssembly(KelSupport& support);
    void _Filter(const KelRurPlaneEnvData& plane);
    // One view of the map. True when the result is in the temporary target.
    bool _FilterView(const KelRurPlaneEnvData& plane, const std::string& temporary, uint32_t view);

    std::string m_Map;
    std::string m_Depth;
};
