#pragma once
#include <Kiln/vLight.h>
#include <OndixKernel/vPointers.h>

// One light of the host and the renderer's light that follows it. Main thread.
class vNELightRecord {
public:
    virtual ~vNELightRecord() = default;

    ONK::vSmartPtr<vLight> m_Light;
};
