#pragma once
#include <Arbor/KelVizBaseCodeExtension.h>
#include <Arbor/vExtIDrawable.h>

#include <memory>

// Gives the buffer factory that fits a rep. The engine implements it as an extension of vIDrawable; hosts
// call CreateFor. The caller deletes the factories; each may be null.
class KelIBufferFactory : public KelVizBaseCodeExtension {
public:
    using Factory = vExtIDrawable::VisuBufferFactory;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // The engine's factory for the rep. Null for a class without one, which is reported, and before the
    // engine's library is loaded.
    static std::unique_ptr<Factory> CreateFor(KelRep& rep);

    virtual const KelVizBaseCodeExtensionID* GetExtensionID() const = 0;
    virtual Factory* CreatePrimitiveGroupRepBufferFactory() = 0;
    virtual Factory* CreateCurvedPipeRepBufferFactory() = 0;
    virtual Factory* CreateCylinderRepBufferFactory() = 0;
    virtual Factory* CreateSurfacicRepBufferFactory() = 0;
    virtual Factory* CreateVertexRepBufferFactory() = 0;
    virtual Factory* CreateCanonicalRepBufferFactory() = 0;
    virtual Factory* CreateGPBufferFactory() = 0;
    virtual Factory* CreateReferencePlaneRepBufferFactory() = 0;
    // The factory for the rep's class, initialised with the rep; null for a class without one.
    virtual Factory* CreateBufferFactory(KelRep* rep) = 0;
    virtual Factory* CreateBagRepBufferFactory() = 0;
};
