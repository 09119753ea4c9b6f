#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Kiln/vRenderable.h>

#include <array>
#include <cstdint>
#include <memory>

class RurSGMaterialUpdateSubscriber;
class RurSGOccurrenceObserver;
class vMaterial;
class vPrimitive;

// Draws the volume into which a projector throws its picture. Its node owns it.
class vDirectDecalRenderable final : public vRenderable {
public:
    using TextureMatrix = std::array<float, 16>;

    struct vDesc {
        uint8_t m_StencilValue = 0;
        uint32_t m_PrimitiveNumber = 0;
        uint32_t m_DecalIndex = 0;
        vPrimitive* m_BoundingPrimitive = nullptr;  // the render engine's
        ONK::vSmartPtr<vMaterial> m_Material;
        std::unique_ptr<TextureMatrix> m_TextureMatrix;  // the material's key names it by its address
        uint32_t m_MaterialId = 0;                       // of the subscriber, given back at the end
        RurSGOccurrenceObserver* m_Observer = nullptr;
        RurSGMaterialUpdateSubscriber* m_Subscriber = nullptr;
    };

    static vDirectDecalRenderable* Create(vDesc desc);
    ~vDirectDecalRenderable() override;

    void Push(vPushContext& context, vNode3D* node) override;

private:
    explicit vDirectDecalRenderable(vDesc desc);

    const vDesc m_Desc;
    vRstAction m_BarrierAction = 0;
    uint32_t m_StatesOverride = 0;
};
