/*
 * Answers what there is to draw of a rep (instances, bounds, draw informations, GPGPU primitives),
 * largely from the rep's own fields. A caller gets the object for the rep's class from
 * RetrieveDrawableExtension and then puts its questions to it. vIDrawable adds no fields, so what
 * one call leaves for the next lies in the rep.
 */
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelVizStaticCodeExtension.h>
#include <Arbor/vIDrawable.h>

const KelMetaClass* vIDrawable::MetaObject() {
    static const KelMetaClass meta("vIDrawable", KelVizBaseCodeExtension::MetaObject());
    return &meta;
}

HRESULT vIDrawable::GetInstances(KelRep* rep, uint32_t& count, const Kel4x4Matrix*& matrices,
                                 const Kel3DBoundingSphere*& spheres, KelBoxProvider*& provider) {
    // Static because its address is handed out: it has to outlast the call, and reps without
    // matrices share it.
    static const Kel4x4Matrix identity;
    KelRep::Instances& instances = rep->m_Instances;
    provider = rep->m_BoxProvider;
    if (instances.m_Matrices.empty()) {
        count = 1;
        matrices = &identity;
        spheres = &rep->GetOwnBoundingSphere();
        return S_OK;
    }
    count = static_cast<uint32_t>(instances.m_Matrices.size());
    matrices = instances.m_Matrices.data();
    spheres = nullptr;  // all have that of the rep, which may change
    if (!instances.m_Spheres.empty()) {
        // Brings the spheres to one for each matrix: with 5 matrices and 3 spheres the last two
        // get the rep's current sphere, with 7 spheres the last two go. This may move the array,
        // so a pointer from an earlier call can be stale.
        instances.m_Spheres.resize(count, rep->GetOwnBoundingSphere());
        spheres = instances.m_Spheres.data();
    }
    return S_OK;
}

int vIDrawable::GetObservation(KelRep* rep, bool /*observed*/, uint8_t& answer, uint8_t& flag, void*& spare) {
    answer = 1;
    flag = 0;
    spare = nullptr;
    // Bags have nothing to draw but their children, except for those of large data.
    const KelMetaClass* const repClass = rep->GetMetaObject();
    // Gives 1 for an ordinary bag, 0 for a bag of large data and for a rep that is no bag.
    return repClass->IsAKindOf(Kel3DBagRep::MetaObject()) &&
           !repClass->IsAKindOf(Kel3DLDHBagRep::MetaObject());
}

HRESULT vIDrawable::GetBoundingSphere(KelRep* rep, Kel3DBoundingSphere& sphere) {
    sphere = rep->GetBoundingSphere();
    return S_OK;
}

HRESULT vIDrawable::GetAxisAlignedBox(KelRep* rep, KelAABox& box) {
    if (rep->m_BoxProvider) {
        rep->m_BoxProvider->GetBox(box);
        return S_OK;
    }
    const Kel3DBoundingSphere sphere = rep->GetBoundingSphere();
    // `box` is left as it was on failure, so check the result before using it.
    if (!sphere.IsFinite()) {
        return E_FAIL;
    }
    const double radius = sphere.GetRadius();
    box = KelAABox(sphere.GetCenter(), KelMathPoint(radius, radius, radius));
    return S_OK;
}

vDrawInformation* vIDrawable::GetDrawInformation(KelRep* rep, uint32_t instance) {
    return vImplDrawableUtils::GetRepDrawInformation(rep, instance);
}

bool vIDrawable::UsesDrawInformation(uint32_t /*viewMode*/) {
    return true;
}

void vIDrawable::SelectAlternateRep(KelRep* /*rep*/) {}

void vIDrawable::ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) {
    // A virtual call, so an override of GetDrawInformation takes effect here too.
    drawInfo = GetDrawInformation(rep, instance);
}

void vIDrawable::CollectGPGPUPrimitives(KelRep* rep, std::vector<RurGPGPUPrimitive*>& primitives) {
    if (const auto* const group = KelSysDynamicCast<RurPrimitiveGroupRep>(rep)) {
        for (const KelReference<RurGPGPUPrimitive>& primitive : group->m_GPGPUPrimitives) {
            // The vector holds bare pointers, so the reference must be taken by hand. Entries that
            // were already in it stay.
            primitive->AddRef();
            primitives.push_back(primitive.Get());
        }
    }
}

KelReference<vIDrawable> RetrieveDrawableExtension(const KelRep& rep) {
    const KelVizStaticCodeExtension* const extension =
        KelVizStaticCodeExtensionDictionary::GetStaticCodeExtension(rep.GetMetaObject(),
                                                                    vIDrawable::MetaObject());
    return KelReference<vIDrawable>::Adopt(
        extension != nullptr ? static_cast<vIDrawable*>(extension->Retrieve()) : nullptr);
}
