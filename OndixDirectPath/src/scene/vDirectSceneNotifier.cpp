/*
 * Passes each report of the observer on to the scene, adding the index of the root where the
 * scene's method takes one. The word the scene returns for an added occurrence goes back to the
 * observer. Destruction drives the last reports through the same methods, so the scene must still
 * be alive then.
 */
#include "scene/vDirectSceneNotifier.h"

#include <Arbor/RurSGOccurrenceObserver.h>

#include "scene/vDirectScene.h"

vDirectSceneNotifier::~vDirectSceneNotifier() {
    if (m_Observer == nullptr) {
        return;
    }
    // The observer may be watching nothing, as during a suspension, and is then left alone.
    if (m_Observer->GetObservedRep() == GetRootRep()) {
        m_Observer->UnregisterRep();
    }
    // Pending work runs first, so that the dispatch covers it. The class is final, so its
    // overrides still answer during its own destructor.
    RurSGOccurrenceGraphBuilder::ExecuteDelayedOperations(m_Observer);
    m_Observer->DispatchNotification(this);
    m_Observer->EndNotificationCycle();
}

void* vDirectSceneNotifier::OnOccurrenceAdded(RurSGOccurrenceObserver* observer,
                                              RurSGOccurrenceNode* occurrence,
                                              const RurSGOccurrenceModifiedFlags& flags) {
    return m_Scene._OnOccurrenceAdded(m_Index, observer, occurrence, flags);
}

void vDirectSceneNotifier::OnOccurrenceRemoved(void* /*ignored*/, void* userData) {
    m_Scene._OnOccurrenceRemoved(m_Index, userData);
}

void vDirectSceneNotifier::OnOccurrenceModified(RurSGOccurrenceObserver* observer,
                                                RurSGOccurrenceNode* occurrence,
                                                const RurSGOccurrenceModifiedFlags& flags, void* userData) {
    m_Scene._OnOccurrenceModified(m_Index, observer, occurrence, flags, userData);
}

void vDirectSceneNotifier::OnFeatureEvent(void* /*ignored*/, uint32_t kind, uint32_t value) {
    m_Scene._OnFeatureEvent(m_Index, kind, value);
}

void vDirectSceneNotifier::OnDrawOrderChanged(RurSGOccurrenceNode* occurrence, void* userData) {
    m_Scene._OnDrawOrderChanged(occurrence, userData);
}
