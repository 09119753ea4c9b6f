#pragma once

class KelRurInfiniteEnvironmentExtendedData;
class vNEViewpointRenderData;

// Hands the image-based lighting of a support's environment to a viewpoint's render data. Part of the
// viewpoint's ambiance. Main thread.
class vNEAmbianceIBL {
public:
    // To be called in every frame, when the ground is up to date. `environment` and `saved`, the one that the
    // last frame was drawn with, may be null. The lights that approximate a procedural sky are only kept up
    // to date for who wants them.
    void RefreshIBL(const KelRurInfiniteEnvironmentExtendedData* environment,
                    const KelRurInfiniteEnvironmentExtendedData* saved, vNEViewpointRenderData& data,
                    bool approximatesSky);

private:
    void _RefreshIBLApproxDirLights(const KelRurInfiniteEnvironmentExtendedData& environment,
                                    const KelRurInfiniteEnvironmentExtendedData* saved,
                                    vNEViewpointRenderData& data, bool approximatesSky);

    bool m_ApproximatedSky = false;  // in the last frame with a procedural sky
};
