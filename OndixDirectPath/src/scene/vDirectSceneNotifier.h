#pragma once
#include <Arbor/IRurSGOccurrenceNotifier.h>
#include <Arbor/KelRep.h>

#include <cstdint>

class vDirectScene;

// Hands the reports of the host's observer on to its scene, which owns it. While it lives, the observer
// watches the root rep.
class vDirectSceneNotifier final : public IRurSGOccurrenceNotifier {
public:
    vDirectSceneNotifier(const KelRep& root, vDirectScene& scene, uint32_t index)
        : m_Scene(scene), m_Index(index) {
        m_Root.Set(&root);
    }
    // The scene is told that all occurrences are gone.
    ~vDirectSceneNotifier() override;

    void* OnOccurrenceAdded(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                            const RurSGOccurrenceModifiedFlags& flags) override;
    void OnOccurrenceRemoved(void* ignored, void* userData) override;
    void OnOccurrenceModified(RurSGOccurrenceObserver* observer, RurSGOccurrenceNode* occurrence,
                              const RurSGOccurrenceModifiedFlags& flags, void* userData) override;
    void OnFeatureEvent(void* ignored, uint32_t kind, uint32_t value) override;
    void OnDrawOrderChanged(RurSGOccurrenceNode* occurrence, void* userData) override;

    // Null once the rep is gone.
    KelRep* GetRootRep() const { return m_Root.Get(); }

private:
    vCycleBreakerWeakRefPointer m_Root;
    vDirectScene& m_Scene;
    const uint32_t m_Index;
};
