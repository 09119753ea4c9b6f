/*
 * Sets the screen-space reflection flags from the environment's own switch and the caller's
 * limits, and leaves ambient occlusion as it is.
 */
#include <Arbor/KelRurGlobalLightingData.h>
#include <Arbor/RurCustomizeQuality.h>
#include <Arbor/RurQualityData.h>

// No quality changes the settings themselves.
void RurCustomizeAO::ApplyQualityOnData(KelRurSSAOData&, const RurQualityData&) {}

void RurCustomizeReflections::DegradeScreenSpaceReflections(KelRurSSRData& data, Quality::Mode, bool ground,
                                                            bool objects) {
    // m_Enable itself stays untouched.
    data.m_Ground = data.m_Enable && ground;
    data.m_Objects = data.m_Enable && objects;
}
