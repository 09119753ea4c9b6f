#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Arbor/KelRurLightSourceManager.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/RurMaterialApplication.h>

#include <memory>
#include <vector>

class KelSupport;
struct l_KelSupportSettings;

// What the small host shows: a shaft in its bearing on a base plate. The housing is cut open, its cover is
// transparent, the plate has a texture, and one of the bolts, which all share their meshes, is selected.
class Scene {
public:
    Scene();
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;
    ~Scene();

    // Gives a window or an off-screen support the scene, with the settings that it is seen by.
    void ShowIn(KelSupport& support) const;
    // The same for a picture: its support draws into it.
    KelReference<KelSupport> ShowIn(KelPixelImage& picture) const;
    Kel3DViewpoint& GetViewpoint() const { return *m_Viewpoint; }
    const std::vector<KelRep*>& GetParts() const { return m_Parts; }  // what can be selected
    // Looks at the scene from there.
    void LookFrom(const KelMathPoint& eye);
    // Along its axis, out of the flange.
    void PullBolt(double distance);

private:
    using Bag = KelReference<Kel3DBagRep>;

    Bag _MakeBearing();
    Bag _MakeBolt();
    void _AddPlate();
    void _CutOpen(KelRep& part);
    void _AddLight(const std::array<float, 3>& direction, uint32_t mode);
    void _ShowEffects(l_KelSupportSettings& settings) const;

    const Bag m_Root = Bag::Adopt(new Kel3DBagRep);
    std::vector<KelRep*> m_Parts;
    Bag m_PulledBolt;
    const KelReference<KelTexturePixelImage> m_Picture;
    const KelReference<KelGraphicMaterial> m_Material =
        KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    const KelReference<RurMaterialApplication> m_Application =
        KelReference<RurMaterialApplication>::Adopt(new RurMaterialApplication);
    const KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    KelRurLightSourceManager m_Lights;
    const std::unique_ptr<KelRurInfiniteEnvironment> m_Environment =
        std::make_unique<KelRurInfiniteEnvironment>();
};
