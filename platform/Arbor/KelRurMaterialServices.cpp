/*
 * Looks texture names up in a process-wide list of folders and loads the file as a texture.
 * SetTexturePath and the folder search share the list under s_Mutex; a full path and CreateTexture
 * need neither.
 */
#include <Arbor/KelReference.h>
#include <Arbor/KelRurMaterialServices.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Bedrock/KelFiles.h>

#include <filesystem>
#include <mutex>
#include <system_error>

namespace {

std::mutex s_Mutex;

// Built on first use. Callers hold s_Mutex.
std::vector<std::string>& GetFolders() {
    static std::vector<std::string> folders;
    return folders;
}

bool IsFile(const std::string& path) {
    // With an error code, an unreadable path counts as no file instead of throwing.
    std::error_code error;
    return !path.empty() && std::filesystem::is_regular_file(path, error);
}

}  // namespace

void KelRurMaterialServices::SetTexturePath(std::vector<std::string> folders) {
    const std::lock_guard lock(s_Mutex);
    GetFolders() = std::move(folders);
}

KelUnicodeString KelRurMaterialServices::FindTextureFullPath(const KelUnicodeString& name) {
    const std::string path = KelNativePath(name.ToUtf8());
    if (std::filesystem::path(path).is_absolute()) {
        return IsFile(path) ? KelUnicodeString(path) : KelUnicodeString();
    }
    // Held through the whole search, so that the list can't be replaced under the loop.
    const std::lock_guard lock(s_Mutex);
    for (const std::string& folder : GetFolders()) {
        const std::string candidate = KelJoinInside(folder, path);
        if (IsFile(candidate)) {
            return candidate;
        }
    }
    return {};
}

KelTexturePixelImage* KelRurMaterialServices::CreateTexture(const KelUnicodeString& path, int readOnly) {
    // Adopt takes over the creator's reference, which is released on every return.
    const auto file = KelReference<KelPixelImage>::Adopt(KelPixelImage::CreateFromFileEx(path, readOnly));
    if (!file) {
        return nullptr;
    }
    auto* const texture = new KelTexturePixelImage;
    // Copies only the image part; the texture object itself is new.
    static_cast<KelPixelImage&>(*texture) = *file.Get();
    texture->SetPath(path.ToUtf8().c_str());
    return texture;
}
