#include <Arbor/RurRawBufferManager.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <Trowel/KelChecks.h>

#include "views/vNERawBufferUploads.h"

namespace {
vVolController* s_Instance = nullptr;
}

void vVolController::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new vVolController;
    }
}

void vVolController::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolController* vVolController::GetInstance() {
    return s_Instance;
}

void vVolController::NotifyNewFrame(const list<KelGraphicWindow>& /*windows*/) {
    if (auto* textures = vNETextureManager::GetInstance()) {
        textures->NotifyNewFrame();
    }
}

void vVolController::PrepareNewFrame(const list<KelGraphicWindow>& /*windows*/) {}

void vVolController::UpdateBuffers() {
    if (RurRawBufferManager* const rawBufferManager = RurRawBufferManager::GetInstance()) {
        _UpdatePendingRawBuffers(*rawBufferManager);
    } else {
        Check_Pointer_Failed__("RawBufferManager");
    }
}

KelCharacterFont* vVolController::GetCharacterFont() {
    return nullptr;
}
