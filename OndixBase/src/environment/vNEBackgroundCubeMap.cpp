/*
 * Turns six picture files into one cube texture, declares it to the resource manager and returns
 * the name to find it by. The name is made from the file names, which different skies may share,
 * so the files behind each declared name are remembered in a table that lasts between calls. A
 * known name is used again when its files are the same; otherwise a number is added until a name
 * fits or is free. Only then are the pictures loaded and copied into one block of texels.
 */
#include "environment/vNEBackgroundCubeMap.h"

#include <Arbor/KelReference.h>
#include <Arbor/KelRurMaterialServices.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Bedrock/KelFiles.h>
#include <Kiln/vResourceManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <cstring>
#include <map>

namespace {

using Faces = std::array<KelString, 6>;

// Directories are dropped and each file name is cut at its first dot: "a/px.png" and "a/nx.v2.png"
// add "px" and "nx". Equal names from different directories therefore collide, which the caller
// sorts out.
std::string MakeName(const Faces& faces) {
    std::string name = "CubeMap_";
    for (const KelString& face : faces) {
        KelString directory;
        KelString file;
        KelSplitPath(face, directory, file);
        const std::string& text = file;
        name += text.substr(0, text.find('.'));
    }
    return name;
}

struct File {
    KelString m_Name;  // that the host gives
    KelUnicodeString m_Path;
};
using Files = std::array<File, 6>;

Files FindFiles(const Faces& faces) {
    Files files;
    std::ranges::transform(faces, files.begin(), [](const KelString& face) {
        return File{face, KelRurMaterialServices::FindTextureFullPath(face.c_str())};
    });
    return files;
}

// What the known cube maps were made of, by their resource names: the files of another sky are often called
// the same.
std::map<std::string, Files>& GetSources() {
    static std::map<std::string, Files> s_Sources;
    return s_Sources;
}

// A name that is loaded but has no entry in the table counts as a match. Otherwise all six files
// must agree in order: by full path if the file is found now, by the host's name if it isn't.
bool IsMadeOf(const std::string& name, const Files& files) {
    const auto source = GetSources().find(name);
    // One that the host has declared is what it wants to see.
    return source == GetSources().end() ||
           std::ranges::equal(source->second, files, [](const File& known, const File& file) {
               // Files aren't needed any more once they have been read.
               return file.m_Path.IsEmpty() ? known.m_Name == file.m_Name : known.m_Path == file.m_Path;
           });
}

// Four bytes a pixel; empty when there is no such picture.
KelReference<KelTexturePixelImage> LoadFace(const KelString& face) {
    const KelUnicodeString path = KelRurMaterialServices::FindTextureFullPath(face.c_str());
    auto image = KelReference<KelTexturePixelImage>::Adopt(
        KelRurMaterialServices::CreateTexture(path, /*readOnly*/ 1));
    if (!image || image->ConvertTo(RGBA_8BIT) < 0 || !image->GetPixels()) {
        ONK::LogDefault(4, "Ambiance->Background->TexturedBackground->texture (%s): not found", face.c_str());
        return {};
    }
    return image;
}

// The first face sets the size for all. A face that is missing, not square or of another size ends
// the whole build with null, so no partly filled cube map comes out.
ONK::vSmartPtr<vTextureResource> BuildTexture(const Faces& faces) {
    vDataBlob texels;
    int size = 0;
    size_t faceBytes = 0;
    for (size_t i = 0; i < faces.size(); ++i) {
        const KelReference<KelTexturePixelImage> image = LoadFace(faces[i]);
        if (!image) {
            return {};
        }
        int width = 0;
        int height = 0;
        image->GetSize(width, height);
        if (width != height) {
            ONK::LogDefault(
                4,
                "Ambiance->Background->TexturedBackground->texture (%s): width and height have to be equal",
                faces[i].c_str());
            return {};
        }
        if (i == 0) {
            size = width;
            // Four bytes a pixel: an edge of 256 gives 262144 bytes a face and 1572864 for the
            // six. The casts keep the product from being computed in int.
            faceBytes = size_t{4} * static_cast<size_t>(size) * static_cast<size_t>(size);
            texels = vDataBlob(faces.size() * faceBytes);
            if (!texels.GetData()) {
                return {};
            }
        }
        if (width != size) {
            ONK::LogDefault(4,
                            "Ambiance->Background->TexturedBackground->texture (%s): width and height of all "
                            "textures have to be equal",
                            faces[i].c_str());
            return {};
        }
        // An image begins with its lowest row, a face with its upper one.
        const size_t rowBytes = faceBytes / static_cast<size_t>(size);
        for (size_t row = 0; row < static_cast<size_t>(size); ++row) {
            // Rows are filled in from the end of the face backwards. With an edge of 2 a row has 8
            // bytes and a face 16: row 0 of the first face goes to offset 8 and row 1 to offset 0.
            std::memcpy(texels.GetData() + (i + 1) * faceBytes - (row + 1) * rowBytes,
                        image->GetPixels() + row * rowBytes, rowBytes);
        }
    }
    const auto edge = static_cast<uint32_t>(size);
    const vTexture::ResourceDesc desc(vTexture::TypeCube, vTextureFormat::RGBA8, vTexture::UsageDefault, edge,
                                      edge, 1, 1, false);
    vTexture::TransferDesc transfer;
    transfer.m_Data = texels;
    return vTextureResource::CreateInstance(desc, transfer);
}

}  // namespace

std::string vNEDeclareBackgroundCubeMap(const Faces& faces) {
    constexpr const char* type = "Texture";
    const std::string baseName = MakeName(faces);
    vResourceManager* const resources = vResourceManager::GetInstance();
    if (!resources) {
        return baseName;
    }
    const Files files = FindFiles(faces);
    std::string name = baseName;
    // Tries "X", "X.1", "X.2" and so on. It stops at a name made of the same files, or leaves the
    // loop with the first one that isn't loaded.
    for (int number = 1; resources->IsLoaded(type, name.c_str()); ++number) {
        if (IsMadeOf(name, files)) {
            return name;
        }
        name = baseName + "." + std::to_string(number);
    }
    if (const ONK::vSmartPtr<vTextureResource> texture = BuildTexture(faces)) {
        texture->SetResourceType(type);
        texture->SetResourceName(name.c_str());
        texture->SetResourcePath("NoPath");
        resources->Declare(type, name.c_str(), texture.Get());
        // Noted only after a successful build, so a failed one leaves the name free and the next
        // call tries again. Assigning also replaces an outdated entry whose resource is no longer
        // loaded.
        GetSources()[name] = files;
    }
    return name;
}
