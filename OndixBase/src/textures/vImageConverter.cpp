#include <OndixBase/vImageConverter.h>

#include "textures/vNETextureTables.h"

vTextureFormat::Type vImageConverter::ConvertFormat(KelPixelImageFormat format) {
    return vNETextureTables::FromPixelImage(format);
}
