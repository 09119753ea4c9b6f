/*
 * Shifts a copy of a camera sideways for one eye, and keeps one widen rate for all supports and
 * viewpoints, -1 until set.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelViewpointFactory.h>

namespace {

float s_WidenRate = -1.0f;

}  // namespace

void KelViewpointFactory::CreateStereoViewpoint(Kel3DViewpoint& out, const Kel3DViewpoint& father, int eye,
                                                int, float stereoParameter) {
    // Read first: `out` may be the father.
    const KelMathPoint shift =
        KelMathPoint(father.GetRight()) * (stereoParameter / 2 * (eye == 1 || eye == 3 ? -1.0 : 1.0));
    out = father;
    // Origin and target move alike, so the line of sight stays parallel: a parameter of 6 moves
    // eye 1 by -3.
    out.SetOrigin(out.GetOrigin() + shift);
    out.SetTarget(out.GetTarget() + shift);
}

float KelViewportServices::ComputeWidenRate(const KelSupport*, const KelViewpoint*) {
    return s_WidenRate;
}

void KelViewportServices::SetWidenRate(float rate) {
    s_WidenRate = rate;
}
