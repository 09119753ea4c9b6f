#include <OndixBase/vVolPacketGenerator.h>

namespace {
vVolPacketGenerator* s_Instance = nullptr;
}

void vVolPacketGenerator::CreateInstance() {
    if (s_Instance == nullptr) {
        s_Instance = new vVolPacketGenerator;
    }
}

void vVolPacketGenerator::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolPacketGenerator* vVolPacketGenerator::GetInstance() {
    return s_Instance;
}

void vVolPacketGenerator::Delete(const uint32_t* /*storage*/) {}
