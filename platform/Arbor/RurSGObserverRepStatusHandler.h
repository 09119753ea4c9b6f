#pragma once
#include <cstdint>

class KelRep;

// Decides, rep by rep, what an observer observes.
class RurSGObserverRepStatusHandler {
public:
    enum Status : uint32_t { eNotObserved = 0, eOnlyChildren = 1, eOccurrence = 2 };

    virtual ~RurSGObserverRepStatusHandler() = default;
    // One of its own for the observer, who deletes it.
    virtual RurSGObserverRepStatusHandler* Clone() const = 0;
    virtual uint32_t IsObservable(KelRep* rep, uint8_t& flag) const = 0;
    virtual bool IsRaytracing() const { return false; }
    virtual bool IsObserved(KelRep* rep) const = 0;
    virtual bool IsBagObservable(KelRep* rep) const = 0;
};

// Observes every observable rep, bags as what holds others.
class RurSGObserverDefaultRepStatusHandler : public RurSGObserverRepStatusHandler {
public:
    RurSGObserverRepStatusHandler* Clone() const override {
        return new RurSGObserverDefaultRepStatusHandler(*this);
    }
    uint32_t IsObservable(KelRep* rep, uint8_t& flag) const override;
    bool IsObserved(KelRep*) const override { return true; }
    bool IsBagObservable(KelRep* rep) const override;
};
