#include "frame/vVolModule.h"

#include <Kiln/vVertexDeclaration.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <OndixBase/vVolPacketGenerator.h>

bool vVolModule::Initialize() {
    vVolController::CreateInstance();
    vVolPacketGenerator::CreateInstance();
    return true;
}

bool vVolModule::Terminate() {
    vVolPacketGenerator::DestroyInstance();
    vVolController::DestroyInstance();
    return true;
}

void vVolModule::StopRenderEngine() {
    if (auto* textures = vNETextureManager::GetInstance()) {
        textures->Clean();
    }
    vVolController::Clean();
    vVertexDeclaration::DeleteDefaultDeclarations();
}
