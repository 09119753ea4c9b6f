/*
 * Starts, ends and empties the services of the volatile path as a group. Terminate destroys them
 * in the reverse order of their creation and then vVidController, which Initialize doesn't create.
 * StopRenderEngine calls no DestroyInstance, only the services' own cleaning.
 */
#include "frame/vVolModule.h"

#include <Kiln/vVertexDeclaration.h>
#include <OndixBase/vNETextureManager.h>
#include <OndixBase/vVolController.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <algorithm>

#include "batching/vVolBatcher.h"
#include "batching/vVolMaterialPool.h"
#include "render/vVolStateTracker.h"
#include "vid/vVidController.h"

bool vVolModule::Initialize() {
    // One that fails doesn't keep the others from starting.
    const int32_t results[] = {vVolController::CreateInstance(), vVolPacketGenerator::CreateInstance(),
                               vVolBatcher::CreateInstance(), vVolMaterialPool::CreateInstance(),
                               vVolStateTracker::CreateInstance()};
    // By now every service has been tried, in the order of the list. One result other than 0 makes
    // the answer false, but those that started stay up.
    return std::ranges::all_of(results, [](int32_t result) { return result == 0; });
}

bool vVolModule::Terminate() {
    vVolStateTracker::DestroyInstance();
    vVolMaterialPool::DestroyInstance();
    vVolBatcher::DestroyInstance();
    vVolPacketGenerator::DestroyInstance();
    vVolController::DestroyInstance();
    vVidController::DestroyInstance();
    return true;
}

void vVolModule::StopRenderEngine() {
    vVolStateTracker::Clean();
    vVolMaterialPool::Clean();
    // The texture manager isn't created by Initialize and may be missing.
    if (auto* textures = vNETextureManager::GetInstance()) {
        textures->Clean();
    }
    vVolPacketGenerator::Invalidate();
    vVolBatcher::Clean();
    vVolController::Clean();
    vVertexDeclaration::DeleteDefaultDeclarations();
    vVidController::Clean();
}
