#pragma once
#include <Spindle/KelUnicodeString.h>

#include <string>
#include <vector>

class KelTexturePixelImage;

// Finds and opens the texture files that materials and ambiances name.
class KelRurMaterialServices {
public:
    // The folders in which textures are looked for, in this order.
    static void SetTexturePath(std::vector<std::string> folders);
    // A name may be a full path or one below a folder of the texture path. Empty when there is no such file.
    static KelUnicodeString FindTextureFullPath(const KelUnicodeString& name);
    // With a reference for the caller; null when the file is no picture.
    static KelTexturePixelImage* CreateTexture(const KelUnicodeString& path, int readOnly);
};
