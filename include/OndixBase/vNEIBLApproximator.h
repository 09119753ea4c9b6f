#pragma once
#include <Arbor/IRurTexture.h>
#include <OndixBase/Export.h>
#include <OndixBase/vNEIBLApproxDirLightsInfo.h>

class KelPixelImage;
class KelRurAmbiance;

// Approximates the light of an environment by 16 directional lights, one for each of 16 parts of the sphere
// that are about equally bright. Environments are latitude-longitude images of floats; for everything else
// all lights are zero.
//
// Those of the preset environment <id> are read from tables/<id>.bin in one of the folders that
// KelGraphicPath names. vNEIBLApproxDirLightsInfo::Export writes that file.
class ONDIXBASE_API vNEIBLApproximator {
public:
    static vNEIBLApproxDirLightsInfo Approximate(const KelPixelImage* image);
    static vNEIBLApproxDirLightsInfo Approximate(const IRurTexturePtr& texture);
    static vNEIBLApproxDirLightsInfo Approximate(const KelRurAmbiance& ambiance);
};
