#pragma once
#include <Kiln/vMaterial.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vRenderable.h>

#include <cstdint>
#include <memory>

// Draws one background: its material over the whole picture. Held by the background's node.
class vNEBackground : public vRenderable {
public:
    // The backgrounds of a pass are drawn by rising order.
    vNEBackground(vMaterial& material, uint64_t order);

    void Push(vPushContext& context, vNode3D* node) override;

private:
    ONK::vSmartPtr<vMaterial> m_Material;
    std::unique_ptr<vPrimitive> m_Primitive;  // null when memory ran out
    const uint64_t m_Order;
};
