/*
 * Keeps the process-wide pointer to the compute manager, without owning it, and wraps the creation
 * and release of images so that -1 stands for none.
 */
#include <Plinth/RurComputeManager.h>

namespace {

RurComputeManager* s_Manager = nullptr;

}  // namespace

RurComputeManager* RurComputeManager::GetInstance() {
    return s_Manager;
}

void RurComputeManager::SetInstance(RurComputeManager* manager) {
    s_Manager = manager;
}

int32_t RurComputeManager::GetImageView(IRurTexturePtr texture) {
    int32_t image = -1;
    return SUCCEEDED(CreateImage(texture, image)) ? image : -1;
}

void RurComputeManager::ReleaseImageView(int32_t image) {
    if (image != -1) {
        DestroyImage(image);
    }
}
