#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurLightSourceManager.h>

// What the small host shows: an orange pyramid, which the engine retains, under a light, and a green line
// with a text that are drawn anew in each frame.
class Scene {
public:
    Scene();

    Kel3DViewpoint* GetViewpoint() const { return m_Viewpoint.Get(); }
    void MovePyramid(double x, double y, double z);

private:
    void _AddPyramid();
    void _AddLight();

    const KelReference<Kel3DBagRep> m_Root = KelReference<Kel3DBagRep>::Adopt(new Kel3DBagRep);
    const KelReference<KelSurfacicRep> m_Pyramid = KelReference<KelSurfacicRep>::Adopt(new KelSurfacicRep);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelRurLightSourceManager m_Lights;
};
