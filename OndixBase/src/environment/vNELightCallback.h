#pragma once
#include <Arbor/KelRurLight.h>

class vNELightProfileMap;
class vNELightRecord;

// Keeps a light record, which owns it, in step with a light of the visualization scene. Either may die first.
class vNELightCallback final : public KelRurLight::CallbackItf {
public:
    vNELightCallback(KelRurLight& light, vNELightRecord& record, vNELightProfileMap& profiles);
    ~vNELightCallback() override;

    void OnLightChanged(KelRurLight* light, uint32_t code) override;

private:
    KelRurLight* m_Light;  // null once it is destroyed
    vNELightRecord& m_Record;
    vNELightProfileMap& m_Profiles;
};
