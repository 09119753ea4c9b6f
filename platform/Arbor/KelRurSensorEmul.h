#pragma once
#include <cstdint>

// Emulates the tracking of a headset: views that move while a frame is drawn. Supports have none by default;
// a host that emulates one implements it. Owned by count.
class KelRurSensorEmul {
public:
    virtual void Initialize(uint32_t views, uint32_t singlePass) = 0;
    // View and projection that the frame was prepared with.
    virtual void GetBase(uint32_t index, double view[16], double projection[16]) = 0;
    virtual void Update() = 0;
    // Those of this moment.
    virtual void GetLatest(uint32_t index, double view[16], double projection[16]) = 0;
    virtual int AddRef() = 0;
    virtual int Release() = 0;

protected:
    virtual ~KelRurSensorEmul() = default;
};
