#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Kiln/vRenderable.h>

#include <cstdint>

class vMaterial;

// Clears the stencil behind the last decal. Its node owns it.
class vDirectClearRenderable final : public vRenderable {
public:
    // The material only has to be a valid one; that of the last decal serves.
    static vDirectClearRenderable* Create(uint32_t order, vMaterial* material);
    ~vDirectClearRenderable() override;

    void Push(vPushContext& context, vNode3D* node) override;

private:
    vDirectClearRenderable(uint32_t order, vMaterial* material);

    const uint32_t m_Order;  // among the decals
    vRstAction m_ClearAction = 0;
    const ONK::vSmartPtr<vMaterial> m_Material;
};
