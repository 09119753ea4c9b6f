#pragma once
#include <Arbor/KelIPhysicalMaterial.h>
#include <Kiln/vMaterial.h>
#include <OndixKernel/vPointers.h>

// The engine's implementation of the host's physically based materials. The host owns it; the driver registry
// knows it, so that an engine stop can release its renderer material.
class vPhysicalMaterial : public KelIPhysicalMaterial {
public:
    explicit vPhysicalMaterial(KelIPhysicalMaterialOwner* owner);
    ~vPhysicalMaterial() override;

    int GetImplementationType() override { return 0; }

    void ReleaseMaterial();
    void EnsureMaterial();

private:
    KelIPhysicalMaterialOwner* m_Owner;
    ONK::vSmartPtr<vMaterial> m_Material;
};
