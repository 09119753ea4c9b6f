#pragma once
#include <Arbor/RurSGObserverRepStatusHandler.h>

#include <cstdint>

// Decides which reps of the host a direct scene retains; the others are drawn by the host's own path. The
// observer keeps a copy as long as the scene lives.
class vDirectObserverRepStatusHandler final : public RurSGObserverDefaultRepStatusHandler {
public:
    // The scene's flag, which may change: while it is set every class of reps passes.
    explicit vDirectObserverRepStatusHandler(const uint8_t* drawOrder) : m_DrawOrder(drawOrder) {}

    RurSGObserverRepStatusHandler* Clone() const override {
        return new vDirectObserverRepStatusHandler(m_DrawOrder);
    }
    uint32_t IsObservable(KelRep* rep, uint8_t& flag) const override;
    bool IsObserved(KelRep* rep) const override;
    bool IsBagObservable(KelRep* rep) const override;

private:
    const uint8_t* m_DrawOrder;
};
