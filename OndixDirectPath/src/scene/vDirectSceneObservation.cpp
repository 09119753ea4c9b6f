/*
 * Registers the host's root rep with the observer and suspends or resumes that registration, while
 * the reports themselves have no effect. _CreateNotifier ties a notifier to the observer, and
 * SuspendObservation works on a mask of reasons next to the eSuspended state bit. Both must agree
 * before the rep is registered again.
 */
#include <Arbor/KelViewpoint.h>
#include <Arbor/RurSGOccurrenceObserver.h>

#include "scene/vDirectScene.h"
#include "scene/vDirectSceneNotifier.h"
#include "vNESettings.h"

vDirectSceneNotifier* vDirectScene::_CreateNotifier(RurSGOccurrenceObserver* observer, vDirectScene& scene,
                                                    KelViewpoint& hostViewpoint, uint32_t index) {
    // Index 0 is asked for in any viewpoint, higher ones only in a 3D viewpoint. The caller owns
    // the result, null without a root.
    KelRep* const root = index == 0 || hostViewpoint.Is3D() ? hostViewpoint.GetRootRep(index) : nullptr;
    if (root == nullptr) {
        return nullptr;
    }
    auto* const notifier = new vDirectSceneNotifier(*root, scene, index);
    if (observer != nullptr) {
        static const bool s_IsSynchronous = vNESettings::Equals("RurSGObsSyncNotif", "1");
        // The notifier is attached before the rep is registered, so that reports of the
        // registration find it.
        IRurSGOccurrenceNotifier::SetObserver(notifier, observer, !s_IsSynchronous);
        RurSGObserver::RegisterRep(observer, root);
    }
    return notifier;
}

void* vDirectScene::_OnOccurrenceAdded(uint32_t /*index*/, RurSGOccurrenceObserver* /*observer*/,
                                       RurSGOccurrenceNode* /*occurrence*/,
                                       const RurSGOccurrenceModifiedFlags& /*flags*/) {
    return nullptr;
}

void vDirectScene::_OnOccurrenceRemoved(uint32_t /*index*/, void* /*userData*/) {}

void vDirectScene::_OnOccurrenceModified(uint32_t /*index*/, RurSGOccurrenceObserver* /*observer*/,
                                         RurSGOccurrenceNode* /*occurrence*/,
                                         const RurSGOccurrenceModifiedFlags& /*flags*/, void* /*userData*/) {}

void vDirectScene::_OnDrawOrderChanged(RurSGOccurrenceNode* /*occurrence*/, void* /*userData*/) {}

void vDirectScene::_OnFeatureEvent(uint32_t /*index*/, uint32_t /*kind*/, uint32_t /*value*/) {}

void vDirectScene::PushUniqueOccurrenceIDs() {}

void vDirectScene::SuspendObservation(EReason reason, bool on) {
    // Reasons add up: with 0 and 2 set the mask is 5, clearing 0 leaves 4, and only clearing 2 as
    // well resumes.
    const uint32_t bit = 1u << reason;
    if (!on) {
        m_SuspensionReasons &= ~bit;
        if (m_SuspensionReasons == 0) {
            _ResumeObservation();
        }
        return;
    }
    if (m_SuspensionReasons == 0 && !IsObservationSuspended()) {
        if (m_SGObs->GetObservedRep() != nullptr) {
            m_SGObs->UnregisterRep();
        }
        m_State |= eSuspended;
    }
    m_SuspensionReasons |= bit;
}

void vDirectScene::_ResumeObservation() {
    KelRep* const root = m_Notifier ? m_Notifier->GetRootRep() : nullptr;
    // Without a root the bit stays set, so a later call can still resume.
    if (IsObservationSuspended() && root != nullptr) {
        RurSGObserver::RegisterRep(m_SGObs, root);
        m_State &= static_cast<uint16_t>(~eSuspended);
    }
}

void vDirectScene::SetDrawOrder(bool /*on*/) {}

void vDirectScene::SetGlobalClipping(bool /*on*/) {}
