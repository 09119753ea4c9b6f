#pragma once
#include <Arbor/RurSGOccurrenceNode.h>

#include <cstdint>

class RurSGOccurrenceObserver;

// Who wants to know of the occurrences that an observer sees. Called from
// RurSGOccurrenceObserver::DispatchNotification alone.
class IRurSGOccurrenceNotifier {
public:
    static void SetObserver(IRurSGOccurrenceNotifier* notifier, RurSGOccurrenceObserver* observer,
                            bool /*delayed*/) {
        notifier->m_Observer = observer;
    }

    // The result comes back unchanged with every later report of the occurrence.
    virtual void* OnOccurrenceAdded(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                                    const RurSGOccurrenceModifiedFlags& flags) = 0;
    virtual void OnOccurrenceRemoved(void* ignored, void* userData) = 0;
    virtual void OnOccurrenceModified(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                                      const RurSGOccurrenceModifiedFlags& flags, void* userData) = 0;
    // Kind 1: the material of that id has changed.
    virtual void OnFeatureEvent(void* ignored, uint32_t kind, uint32_t value) = 0;
    virtual void OnDrawOrderChanged(RurSGOccurrenceNode* occurrence, void* userData) = 0;
    virtual void _Reserved1() {}
    virtual void _Reserved2() {}
    virtual ~IRurSGOccurrenceNotifier() = default;

protected:
    IRurSGOccurrenceNotifier() = default;

    RurSGOccurrenceObserver* m_Observer = nullptr;
};
