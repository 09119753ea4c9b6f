/*
 * Finds the draw information of one instance, in the composite ring of its rep if there is one,
 * otherwise in the rep itself.
 */
#include <Arbor/KelRepDrawInfoServices.h>

KelCompDrawInformations* KelRepDrawInfoServices::GetCompDrawInformationsBorrow(KelRep* rep) {
    KelCompositeRing* const ring = rep ? rep->GetCompositeRing() : nullptr;
    return ring ? ring->GetHolder(-1)->Borrow(10) : nullptr;
}

vDrawInformation* vImplDrawableUtils::GetRepDrawInformation(KelRep* rep, uint32_t instance) {
    if (const auto* const all = KelRepDrawInfoServices::GetCompDrawInformationsBorrow(rep)) {
        // Null for an index beyond the list, without falling back to the rep's own.
        return all->GetDrawInformation(instance);
    }
    return rep ? rep->GetDrawInfo() : nullptr;
}

vDrawInformation* GetRepDrawInfo(KelRepWeakRef* rep, uint32_t instance) {
    return vImplDrawableUtils::GetRepDrawInformation(rep ? rep->GiveRep() : nullptr, instance);
}
