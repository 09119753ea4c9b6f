#pragma once
#include <cstdint>
#include <string>

class KelRurInfiniteEnvironmentExtendedData;
class KelRurParameters;
struct KelRurBloomBasicData;
struct KelRurColorGradingSMHData;
struct KelRurDOFBokehData;
struct KelRurDOFShaderData;
struct KelRurExposureAutomaticBasicData;
struct KelRurExposureAutomaticHistogramData;
struct KelRurHQAOData;
struct KelRurMediaSkyScatteringData;
struct KelRurProceduralIBLData;
struct KelRurSSAOData;
struct KelRurSSRData;
struct KelRurVoxelAOData;
struct RurAppearance;

// The parameter sets of the post effects that follow the host's settings. The technique that builds a pass
// declares a set by it and the updater refreshes the same set each frame, so that a changed value needs no
// new pass text.
//
// Every function replaces the name by that of the set and adds the set's parameters, all of them live. A
// kind that isn't listed gives no name and no parameter.
class vNEPassSystemEffectSets {
public:
    // The static and the dynamic passes of a frame have sets of their own.
    enum ETechnique : uint32_t { eStatic = 1, eDynamic = 2, eVR = 3 };

    // De-interleaved occlusion takes a layer for each pixel of a square of this many pixels a side, at most.
    static constexpr uint32_t s_MaxInterleaveSize = 45;

    // "_Static", "_Dynamic" or "_VR"; nothing for other techniques.
    static void _AppendTechniqueSuffix(std::string& name, uint32_t technique);
    // eye: 1 left, 2 right, others neither
    static void FillRayTracerName(std::string& name, uint32_t eye);

    static void FillBloomPreProcessParameters(KelRurParameters& parameters, std::string& name,
                                              const KelRurBloomBasicData& data);
    static void FillColorGradingParameters(KelRurParameters& parameters, std::string& name,
                                           const KelRurColorGradingSMHData& data);
    static void FillDOFBokehParameters(KelRurParameters& parameters, std::string& name,
                                       const KelRurDOFBokehData& data);
    static void FillDOFCustomParameters(KelRurParameters& parameters, std::string& name,
                                        const KelRurDOFShaderData& data);
    static void FillHQAOParameters(KelRurParameters& parameters, std::string& name,
                                   const KelRurHQAOData& data, uint32_t technique);
    // kind: 0 source, 1 diffuse, 2 specular. The samples of a picture are spread over the steps.
    static void FillIBLProceduralParameters(KelRurParameters& parameters, std::string& name, uint32_t kind,
                                            const KelRurProceduralIBLData& data, uint32_t mip, uint32_t step,
                                            uint32_t stepCount);
    static void FillLuminanceParameters(KelRurParameters& parameters, std::string& name,
                                        const KelRurExposureAutomaticBasicData& data);
    // kind: 0 histogram, 1 exposure from it
    static void FillLuminanceHistogramParameters(KelRurParameters& parameters, std::string& name,
                                                 uint32_t kind,
                                                 const KelRurExposureAutomaticHistogramData& data);
    static void FillMediaSkyScatteringParameters(KelRurParameters& parameters, std::string& name,
                                                 const KelRurMediaSkyScatteringData& data);
    // kind: 0 texture, 1 ratio (0.0, unless there already is one). Named by the eye in every case.
    static void FillDrawMapParameters(KelRurParameters& parameters, std::string& name, uint32_t kind,
                                      bool hasRatio, uint32_t eye);
    // kind: 0 occlusion, 1 smoothing, 2 drawing; others set the radii and give only the suffix
    static void FillSSAOParameters(KelRurParameters& parameters, std::string& name, uint32_t kind,
                                   const KelRurSSAOData& data, uint32_t technique);
    static void FillSSRParameters(KelRurParameters& parameters, std::string& name, const KelRurSSRData& data,
                                  uint32_t technique);
    static void FillToneMapperParameters(KelRurParameters& parameters, std::string& name,
                                         const KelRurInfiniteEnvironmentExtendedData& environment);
    static void FillViewModesParameters(KelRurParameters& parameters, std::string& name,
                                        const RurAppearance& appearance);
    // kind: 0 cone tracing, 1 debug view, 2 drawing; others give only the suffix
    static void FillVoxelAOParameters(KelRurParameters& parameters, std::string& name, uint32_t kind,
                                      const KelRurVoxelAOData& data, uint32_t technique);
};
