#include <Kiln/vPrimitive.h>
#include <Kiln/vPrimitiveTable.h>
#include <OndixBase/vVolPacketGenerator.h>

#include <new>

namespace {
vVolPacketGenerator* s_Instance = nullptr;
}

vVolPacketGenerator::vVolPacketGenerator() = default;
vVolPacketGenerator::~vVolPacketGenerator() = default;

int32_t vVolPacketGenerator::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new (std::nothrow) vVolPacketGenerator;
    }
    return s_Instance ? 0 : 1;
}

void vVolPacketGenerator::DestroyInstance() {
    delete s_Instance;
    s_Instance = nullptr;
}

vVolPacketGenerator* vVolPacketGenerator::GetInstance() {
    return s_Instance;
}

int32_t vVolPacketGenerator::Clean() {
    return s_Instance ? 0 : 1;
}

void vVolPacketGenerator::Invalidate() {}

void vVolPacketGenerator::SetVertices(const float*, int) {}
void vVolPacketGenerator::SetNormals(const float*, int) {}
void vVolPacketGenerator::SetTextureCoordinates(const float*, int, int) {}
void vVolPacketGenerator::SetVertexBuffer(KelVizVertexBuffer*, const uint32_t*, const float*) {}
void vVolPacketGenerator::SetList(const void*, int) {}
void vVolPacketGenerator::SetLineStrip(const void*, int) {}
void vVolPacketGenerator::SetLineLoop(const void*, int) {}
void vVolPacketGenerator::SetStrips(const void*, int, const uint32_t*) {}
void vVolPacketGenerator::SetFans(const void*, int, const uint32_t*) {}
void vVolPacketGenerator::SetIndiceType(uint32_t) {}

bool vVolPacketGenerator::IsPrimitiveIndexValid(uint32_t) const {
    return false;
}

bool vVolPacketGenerator::IsVertexBufferIndexValid(uint32_t) const {
    return false;
}

bool vVolPacketGenerator::Generate(vPushContext*, uint32_t& id) {
    id = 0xFFFFFFFF;
    return false;
}

void vVolPacketGenerator::Update(vPushContext*, uint32_t, bool) {}
void vVolPacketGenerator::StartUpdate(uint32_t, vPushContext*) {}
void vVolPacketGenerator::Delete(const uint32_t*) {}
void vVolPacketGenerator::Reset() {}
void vVolPacketGenerator::ResetData() {}

void vVolPacketGenerator::EmptyPrimitivePool() {
    vPrimitiveTable::GetInstance()->EmptyVolatilePool();
}

vPrimitive* vVolPacketGenerator::GetPrimitive(vPrimitive*, const KelDrawRange&, vVertexStream*, vIndexStream*,
                                              bool, vGeometryTopology::Type) {
    return nullptr;
}

vPrimitive* vVolPacketGenerator::GetPrimitive(vPrimitive*, const KelDrawRange&, vVertexStream*,
                                              vVertexStream* const*, uint32_t, vIndexStream*, bool,
                                              vGeometryTopology::Type) {
    return nullptr;
}

void vVolPacketGenerator::CreateCommands(vPacket&, vGeometryTopology::Type, vVertexStream*, vIndexStream*,
                                         uint32_t, uint32_t) {}
