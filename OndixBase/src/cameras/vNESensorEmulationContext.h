/*
 * Declares a pass-through context whose base and latest views come from an emulated sensor.
 * CreateSensorEmulationContext makes it and returns null for a missing sensor or no views, which
 * the constructor doesn't check. The constructor doesn't call the sensor either, so Update has to
 * run once before the views hold its values.
 */
#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelRurSensorEmul.h>
#include <Kiln/vPassThroughContext.h>

// Follows a sensor that the host emulates. Held by the viewpoint while its support has one.
class vNESensorEmulationContext final : public vPassThroughUnsafeContext {
public:
    vNESensorEmulationContext(KelRurSensorEmul& sensor, uint32_t passes, uint32_t viewsPerPass,
                              bool isMultiView, uint8_t modeFlag)
        : vPassThroughUnsafeContext(passes * viewsPerPass, viewsPerPass),
          m_Sensor(&sensor),
          m_IsMultiView(isMultiView),
          m_ModeFlag(modeFlag) {}

    uint8_t Update() override;
    uint32_t GetStereoLayout() override { return m_IsMultiView ? 1 : 0; }

private:
    void _Initialize();

    // Keeps the sensor alive as long as the context, whose Update calls it.
    KelReference<KelRurSensorEmul> m_Sensor;
    bool m_IsMultiView;
    bool m_IsFirstUpdate = true;
    uint8_t m_ModeFlag;
};

// Empty without sensor or views.
std::shared_ptr<vPassThroughContext> CreateSensorEmulationContext(KelRurSensorEmul* sensor, uint32_t passes,
                                                                  uint32_t views, bool isSinglePass,
                                                                  uint8_t modeFlag);
