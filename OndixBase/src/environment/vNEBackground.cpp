/*
 * Draws a material over the whole picture with a rectangle that is built once in the constructor
 * and pushed as one packet for each call.
 */
#include "environment/vNEBackground.h"

#include <Kiln/vPushContext.h>

#include "geometry/vNEShapePrimitive.h"

namespace {

// The shaders take the positions as they are, so this is the whole picture.
constexpr vNEShapePosition s_Vertices[] = {{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}, {1, -1, 0}};
// The strip gives the triangles 1, 2, 0 and 2, 0, 3, which share the diagonal from upper right to
// lower left and together fill the square.
constexpr uint16_t s_Strip[] = {1, 2, 0, 3};

}  // namespace

vNEBackground::vNEBackground(vMaterial& material, uint64_t order)
    : m_Material(&material),
      m_Primitive(vNECreateShapePrimitive(vNECreateShapeVertices(s_Vertices), s_Strip,
                                          vGeometryTopology::TriangleStrip)),
      m_Order(order) {
    if (m_Primitive) {
        m_Primitive->Prepare(true);
    }
}

void vNEBackground::Push(vPushContext& context, vNode3D*) {
    // Without geometry the background is left out and the rest of the pass goes on.
    if (!m_Primitive) {
        return;
    }
    vPacket packet;
    packet.m_Material = m_Material.Get();
    packet.m_Mesh = m_Primitive->m_Mesh;
    packet.m_DrawCommand = m_Primitive->m_DrawCommand;
    packet.m_MeshKey = m_Primitive->m_MeshKey;
    const ONK::vRefPtr<vSemanticContext> semantics = vSemanticContext::CreateFromPushContext(&context);
    vPushContext::PushPacket(context, {0, m_Order}, packet, *semantics);
}
