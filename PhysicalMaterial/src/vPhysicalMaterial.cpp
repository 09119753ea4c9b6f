#include "vPhysicalMaterial.h"

#include "engine/vNEDriverRegistry.h"

vPhysicalMaterial::vPhysicalMaterial(KelIPhysicalMaterialOwner* owner) : m_Owner(owner) {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->AddPhysicalMaterial(this);
    }
}

vPhysicalMaterial::~vPhysicalMaterial() {
    if (auto* registry = vNEDriverRegistry::GetInstance()) {
        registry->RemovePhysicalMaterial(this);
    }
}

void vPhysicalMaterial::ReleaseMaterial() {
    m_Material.Reset();
}

void vPhysicalMaterial::EnsureMaterial() {}
