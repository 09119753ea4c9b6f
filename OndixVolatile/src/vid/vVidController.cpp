#include "vid/vVidController.h"

#include "vid/vVidTextureCache.h"

namespace {
vVidController* s_Instance = nullptr;
}

std::atomic<bool> vVidController::s_ExclusivityFlag{false};

vVidController::vVidController() {
    vVidTextureCache::Create();
}

vVidController::~vVidController() {
    vVidTextureCache::Destroy();
}

void vVidController::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new vVidController;
    }
}

bool vVidController::DestroyInstance() {
    if (!s_Instance) {
        return false;
    }
    delete s_Instance;
    s_Instance = nullptr;
    return true;
}

vVidController* vVidController::GetInstance() {
    return s_Instance;
}

bool vVidController::Clean() {
    return s_Instance != nullptr;
}

void vVidController::NotifyNewFrame() {}

uint32_t vVidController::CreateBuffer() {
    return 0;
}

void vVidController::SetCurrentBuffer(uint32_t) {}
void vVidController::SetStartOffset(uint32_t) {}
void vVidController::FillBuffer(uint32_t, const float*, const float*, const float*, uint32_t) {}
void vVidController::SetMatrix(const double*) {}
void vVidController::SetActiveTextureSlot(int32_t) {}
void vVidController::BindTexture(uint32_t) {}
void vVidController::SetSampler(const vSampler::Desc&) {}
void vVidController::SetLcdFiltering(bool) {}
void vVidController::SetTexturing(bool, bool) {}

bool vVidController::AddImageTexture(KelTexturePixelImage*, bool, uint32_t&) {
    return false;
}

bool vVidController::AddVisuTexture(KelVisuTexture*, uint32_t&) {
    return false;
}

void vVidController::Draw(vPushContext*, vGeometryTopology::Type, uint16_t, uint32_t, const uint32_t*,
                          uint32_t) {}
