/*
 * Sets KelInstallPath to a folder relative to the library that contains this function, found
 * through dladdr. A variable that is already set wins, and without a resources folder there
 * nothing changes.
 */
#include "engine/vNEInstallation.h"

#include <Bedrock/KelSystem.h>
#include <dlfcn.h>

#include <filesystem>
#include <string>

void vNEInstallation_SetDefault() {
    Dl_info library;
    if (KelGetEnv("KelInstallPath") != nullptr ||
        dladdr(reinterpret_cast<void*>(&vNEInstallation_SetDefault), &library) == 0) {
        return;
    }
    // With an error code, these file system calls report a failure here instead of throwing into
    // the start.
    std::error_code error;
    const auto folder =
        std::filesystem::canonical(library.dli_fname, error).parent_path() / ONDIX_DATA_FROM_LIBRARY;
    if (std::filesystem::is_directory(folder / "resources", error)) {
        KelPutEnv(("KelInstallPath=" + folder.lexically_normal().string()).c_str());
    }
}
