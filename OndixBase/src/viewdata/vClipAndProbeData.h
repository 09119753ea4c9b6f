#pragma once
#include <OndixKernel/vPointers.h>

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "environment/vNEClipShapeTable.h"
#include "environment/vNEIBLRecords.h"

class vTextureResource;

// What a frame's materials refer to by index: clipping shapes, clipping curves and light probes. Part of the
// rendering options.
struct vClipAndProbeData : vNEClipShapeTable {
    std::vector<std::array<float, 4>> m_ClipCurves;
    std::map<uint32_t, ONK::vTMatrix44<double>> m_ClipCurveData;  // by curve id

    vNEIBLCorrectionRecord m_DefaultIBLCorrection;  // of the environment itself
    vNEIBLRecords m_Probes;
    ONK::vSmartPtr<vTextureResource> m_LightProfileMap;
};
