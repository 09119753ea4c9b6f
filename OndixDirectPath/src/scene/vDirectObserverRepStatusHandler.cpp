/*
 * Answers for one rep after another whether the direct scene takes it, takes only its children, or
 * leaves it to the host. IsObservable lets the rep itself refuse first, then IsObserved filters by
 * class, and the drawable of a rep that passes is asked for its own answer. IsBagObservable has
 * the last word where no drawable gives a valid one. The draw order flag is read through its
 * pointer at each call, whereas the settings are read once per process, so changing them later has
 * no effect.
 */
#include "scene/vDirectObserverRepStatusHandler.h"

#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelRurScene.h>
#include <Arbor/vIDrawable.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <array>

#include "vNESettings.h"

namespace {

// A value other than "0" counts as on, so "1" and "no" both turn a setting on.
bool IsOn(const char* setting) {
    return vNESettings::IsPresent(setting) && !vNESettings::Equals(setting, "0");
}

constexpr const char* s_CustomRepSetting = "RurSGObserver_3DCustomRep_GP";

// The setting has a second reading: only a number other than 0 lets custom reps be observed although their
// drawable says no.
const bool s_AreCustomRepsForced = vNESettings::GetInt(s_CustomRepSetting, 0) != 0;

// Its host may have decided for the single rep.
bool IsCustomRepObserved(KelRep* rep) {
    const KelCompDrawInformations* const drawInfos =
        KelRepDrawInfoServices::GetCompDrawInformationsBorrow(rep);
    // Bit 2 tells that a decision was made and bit 1 what it is: a word of 3 means observed, 2
    // means not observed, and with 1 the settings decide.
    if (drawInfos != nullptr && (drawInfos->m_ObservationWord & 2) != 0) {
        return (drawInfos->m_ObservationWord & 1) != 0;
    }
    static const bool s_AreObserved = IsOn(s_CustomRepSetting) || IsOn("RurSGObserver_3DCustomRep");
    return s_AreObserved;
}

}  // namespace

uint32_t vDirectObserverRepStatusHandler::IsObservable(KelRep* rep, uint8_t& flag) const {
    flag = 0;
    if (rep->IsObservable() == 0) {
        return eNotObserved;
    }
    // A class that is filtered out gets an empty reference and so skips to the bag test, as does a
    // rep without a drawable.
    if (const auto drawable =
            IsObserved(rep) ? RetrieveDrawableExtension(*rep) : KelReference<vIDrawable>()) {
        uint8_t answer = 0;
        void* dummyData = nullptr;
        const int result = drawable->GetObservation(rep, true, answer, flag, dummyData);
        if (dummyData != nullptr) {
            Check_TRUE_Failed__("dummyData == NULL");
        }
        // With a nonzero answer, a result of 2 or more gives eNotObserved and the bag test isn't
        // reached; only a negative result goes on to it.
        if (result >= 0 && answer != 0) {
            return result == 0 ? eOccurrence : result == 1 ? eOnlyChildren : eNotObserved;
        }
        if (result >= 0) {
            // The drawable has said no. Overriding it takes all four conditions, and the class
            // must be Kel3DCustomRep itself, not one derived from it.
            const bool isForced = flag != 0 && *m_DrawOrder != 0 && s_AreCustomRepsForced &&
                                  rep->GetMetaObject() == Kel3DCustomRep::MetaObject();
            return isForced ? eOccurrence : eNotObserved;
        }
    }
    return IsBagObservable(rep) ? eOnlyChildren : eNotObserved;
}

bool vDirectObserverRepStatusHandler::IsObserved(KelRep* rep) const {
    if (*m_DrawOrder != 0) {
        return true;
    }
    // The classes that the host's own path draws unless told otherwise.
    static const std::array<std::pair<const KelMetaClass*, bool>, 4> s_Classes = {{
        {Kel3DPlanRep::MetaObject(), IsOn("RurSGForce3DPlanRepObservation")},
        {Kel3DAxisSystemRep::MetaObject(), IsOn("RurSGForce3DAxisSystemRepObservation")},
        {Kel3DAxisRep::MetaObject(), IsOn("RurSGForce3DAxisRepObservation")},
        {KelMonoWireRep::MetaObject(), IsOn("RurObserveMonoWireRep")},
    }};
    const KelMetaClass* const repClass = rep->GetMetaObject();
    if (repClass == Kel3DCustomRep::MetaObject()) {
        return IsCustomRepObserved(rep);
    }
    // Compares exact classes: one derived from a listed class isn't found and therefore passes.
    const auto* const found =
        std::ranges::find(s_Classes, repClass, &std::pair<const KelMetaClass*, bool>::first);
    return found == s_Classes.end() || found->second;
}

bool vDirectObserverRepStatusHandler::IsBagObservable(KelRep* rep) const {
    const KelMetaClass* const repClass = rep->GetMetaObject();
    // KelRurActor has to match exactly, while classes derived from Kel3DBagRep are accepted too.
    if (repClass != KelRurActor::MetaObject() && !repClass->IsAKindOf(Kel3DBagRep::MetaObject())) {
        return false;
    }
    static const bool s_AreISOBagsObserved = IsOn("RurObserveISO3DBagRep");
    return *m_DrawOrder != 0 || repClass != KelISO3DBagRep::MetaObject() || s_AreISOBagsObserved;
}
