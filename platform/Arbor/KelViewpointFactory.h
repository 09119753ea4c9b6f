#pragma once

class Kel3DViewpoint;
class KelSupport;
class KelViewpoint;

// Derives the viewpoints of a stereo picture from the viewpoint that the host works with.
class KelViewpointFactory {
public:
    // The viewpoint of one eye: the father's, shifted sideways by half the eye distance. Eyes: 1 left, 2
    // right, 3 and 4 the same for the inner picture of a headset. The parameter is the eye distance.
    static void CreateStereoViewpoint(Kel3DViewpoint& out, const Kel3DViewpoint& father, int eye,
                                      int stereoMode, float stereoParameter);
};

// Tells for which viewpoints the culling has to look beyond the edges of the picture.
class KelViewportServices {
public:
    // Above 0: by how much the culling must be wider than the picture. -1: not at all.
    static float ComputeWidenRate(const KelSupport* support, const KelViewpoint* viewpoint);
    static void SetWidenRate(float rate);
};
