#pragma once
#include <Arbor/RurSGCullingResultsService.h>

#include <cstdint>
#include <vector>

class vDirectCS;
class vPushContext;

// Tells the host which reps of a retained scene are seen, and how large. The support owns it and may keep it
// longer than the scene, which then takes its culling system away. Filled while the scene is drawn, read
// between frames.
class vDirectImplCullingServicesHandler final : public RurSGCullingResultsService {
public:
    explicit vDirectImplCullingServicesHandler(const vDirectCS* system) : m_System(system) {}

    HRESULT GetResults(CullingResult*& results) override;
    uint8_t GetState() override { return m_State; }
    HRESULT SetState(uint8_t state) override;

    // A new scene of the support gives its own, a dying one null.
    void SetCullingSystem(const vDirectCS* system) { m_System = system; }
    const vDirectCS* GetCullingSystem() const { return m_System; }
    // occlusion: by node id, null without occlusion culling. Nothing for another system than the own one.
    void Fill(const vDirectCS& system, const vPushContext& context, const uint8_t* occlusion);

private:
    HRESULT fillResultArray(const uint8_t* occlusion);

    const vDirectCS* m_System;
    const vPushContext* m_Context = nullptr;  // while it is filled
    std::vector<CullingResult> m_Results;     // by slot of the culling system
    uint8_t m_State = 0;
    uint32_t m_Slice = 0;  // large scenes are told of over several frames
};
