/*
 * Keeps a light's settings and tells the registered callbacks when they change or the light ends.
 */
#include <Arbor/KelRurLight.h>

#include <algorithm>

KelRurLight::~KelRurLight() {
    _Notify(CallbackItf::eDestroyed);
}

void KelRurLight::SetSettings(const KelRurLightSettings& settings) {
    if (settings == m_Settings) {
        return;
    }
    // Taking over the state first lets the next comparison show whether anything else differs.
    m_Settings.m_State = settings.m_State;
    const bool onlyState = settings == m_Settings;
    m_Settings = settings;
    _Notify(onlyState ? CallbackItf::eState : CallbackItf::eEverything);
}

void KelRurLight::UnregisterCallback(CallbackItf* callback) {
    std::erase(m_Callbacks, callback);
}

void KelRurLight::_Notify(uint32_t code) {
    // A callback may take out itself or another one.
    const std::vector<CallbackItf*> callbacks = m_Callbacks;
    for (CallbackItf* const callback : callbacks) {
        // Asks the live list, since an earlier callback may have taken this one out; those added
        // meanwhile wait for the next change.
        if (std::find(m_Callbacks.begin(), m_Callbacks.end(), callback) != m_Callbacks.end()) {
            callback->OnLightChanged(this, code);
        }
    }
}
