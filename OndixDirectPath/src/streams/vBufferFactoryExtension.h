#pragma once
#include <Arbor/KelIBufferFactory.h>

// Makes the buffer factories. Registered as an extension of the host's drawables when the library is loaded.
class vBufferFactoryExtension final : public KelIBufferFactory {
public:
    const KelVizBaseCodeExtensionID* GetExtensionID() const override;
    Factory* CreatePrimitiveGroupRepBufferFactory() override;
    Factory* CreateCurvedPipeRepBufferFactory() override;
    Factory* CreateCylinderRepBufferFactory() override;
    Factory* CreateSurfacicRepBufferFactory() override;
    Factory* CreateVertexRepBufferFactory() override;
    Factory* CreateCanonicalRepBufferFactory() override;
    Factory* CreateGPBufferFactory() override;
    Factory* CreateReferencePlaneRepBufferFactory() override;
    Factory* CreateBufferFactory(KelRep* rep) override;
    Factory* CreateBagRepBufferFactory() override;
};
