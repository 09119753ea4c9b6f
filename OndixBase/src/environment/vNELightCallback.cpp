/*
 * Keeps a light record current with a scene light: each report from the light is handed to
 * _ConvertRurLight, and the record is then marked dirty so that the next _ConvertLight places the
 * result again.
 */
#include "environment/vNELightCallback.h"

#include "environment/vNELightProfileMap.h"
#include "environment/vNELightRecord.h"
#include "environment/vNESceneLightSystem.h"

vNELightCallback::vNELightCallback(KelRurLight& light, vNELightRecord& record, vNELightProfileMap& profiles)
    : m_Light(&light), m_Record(record), m_Profiles(profiles) {
    light.RegisterCallback(this);
}

vNELightCallback::~vNELightCallback() {
    if (m_Light != nullptr) {
        m_Light->UnregisterCallback(this);
    }
    // Also for a destroyed light: its profile stays in the map until the record goes.
    if (m_Record.m_Light->m_ProfileIndex >= 0) {
        m_Profiles.RemoveGPUProfile(static_cast<uint32_t>(m_Record.m_Light->m_ProfileIndex));
    }
}

void vNELightCallback::OnLightChanged(KelRurLight* light, uint32_t code) {
    if (light == nullptr || light != m_Light) {
        return;
    }
    if (code == eDestroyed) {
        // Dropping the pointer here keeps the destructor from calling into a light that is gone,
        // and later reports fail the check above.
        m_Light->UnregisterCallback(this);
        m_Light = nullptr;
        return;
    }
    vNESceneLightSystem::_ConvertRurLight(code, *light, m_Profiles, m_Record);
    m_Record.MarkDirty();
}
