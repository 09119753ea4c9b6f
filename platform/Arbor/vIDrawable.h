#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelVizBaseCodeExtension.h>

#include <cstdint>
#include <vector>

class Kel3DBoundingSphere;
class Kel4x4Matrix;
class KelAABox;
class KelBoxProvider;
class KelRep;
class RurGPGPUPrimitive;
class vDrawInformation;

// The one road from a rep to what there is to draw of it. Registered for rep classes in
// KelVizStaticCodeExtensionDictionary. This class answers from what the host stored in the rep, which suits
// every class of reps; a host may override single answers.
class vIDrawable : public KelVizBaseCodeExtension {
public:
    class BufferFactory;  // vExtIDrawable.h

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Makes the rep forget what the drawable computed for it. What the host stored in it stays.
    virtual void DropDrawableData(KelRep*) {}
    // The arrays belong to the rep. An ordinary rep has one instance with the identity. Without spheres
    // their pointer is null, and so is the provider when there is none.
    virtual HRESULT GetInstances(KelRep* rep, uint32_t& count, const Kel4x4Matrix*& matrices,
                                 const Kel3DBoundingSphere*& spheres, KelBoxProvider*& provider);
    // How the scene observer is to see the rep. Negative: no opinion; 0: as an occurrence; 1: only its
    // children.
    virtual int GetObservation(KelRep* rep, bool observed, uint8_t& answer, uint8_t& flag, void*& spare);
    virtual HRESULT GetBoundingSphere(KelRep* rep, Kel3DBoundingSphere& sphere);
    // Fails for a rep without finite bounds.
    virtual HRESULT GetAxisAlignedBox(KelRep* rep, KelAABox& box);
    virtual vDrawInformation* GetDrawInformation(KelRep* rep, uint32_t instance);
    // False: the view mode needs draw informations of its own, from ComputeDrawInformation.
    virtual bool UsesDrawInformation(uint32_t viewMode);
    virtual void SelectAlternateRep(KelRep* rep);
    virtual void ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo);
    // Each with a reference for the caller.
    virtual void CollectGPGPUPrimitives(KelRep* rep, std::vector<RurGPGPUPrimitive*>& primitives);
};

// The drawable of the rep's class; null without any.
KelReference<vIDrawable> RetrieveDrawableExtension(const KelRep& rep);
