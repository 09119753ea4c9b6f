#include <Kiln/vBufferAlloc_v2.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixMath/vStreamedActivation.h>

#include <new>

#include "vNESettings.h"

namespace {

vNERenderEngine* s_Instance = nullptr;

std::unique_ptr<vBufferAlloc_v2> MakeAllocator(std::uint32_t type) {
    constexpr std::uint32_t chunkSize = 0x800000;
    constexpr std::uint32_t limit = 0x80000000u;
    return std::make_unique<vBufferAlloc_v2>(type, chunkSize, limit);
}

}  // namespace

vNERenderEngine::vNERenderEngine() = default;
vNERenderEngine::~vNERenderEngine() = default;

bool vNERenderEngine::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new (std::nothrow) vNERenderEngine;
    }
    return s_Instance != nullptr;
}

void vNERenderEngine::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vNERenderEngine* vNERenderEngine::GetInstance() {
    return s_Instance;
}

void vNERenderEngine::Init() {
    ResetBufferAllocators();
    ONK::vStreamedActivation::EnableStreamedVersion();
}

void vNERenderEngine::ResetBufferAllocators() {
    if (vNESettings::GetInt("RurDisableSharing", 0) == 1) {
        return;
    }
    m_VertexAllocator = MakeAllocator(0);
    m_IndexAllocator = MakeAllocator(1);
}
