#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;
struct KelRurExposureAutomaticBasicData;
struct KelRurExposureAutomaticHistogramData;

// Exposure that follows the brightness of the picture. All views of a frame share the one that the first of
// them measures.
class vNEExposure final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    void _GenerateExposure(KelSupport& support);

private:
    // Others than the left one see with its exposure.
    bool _IsMeasuredByView() const;
    // From the average luminance.
    void _Measure(const KelRurExposureAutomaticBasicData& data);
    // From the luminance of most pixels.
    void _Measure(const KelRurExposureAutomaticHistogramData& data);

    std::string _Acquire(const char* name, vNEPassSystemTextureDesc::ETarget target,
                         vTextureFormat::Type format, float width, float height = 1, uint32_t mipCount = 1);
    void _DrawLuminance(const std::string& target);
    // The last step. The format is that of the value kept for the next frame.
    void _ComputeExposure(vNEPassComputeShader& pass, bool isAdapting, vTextureFormat::Type format);
};
