#include "scene/vDirectObserverRepStatusHandler.h"

#include <Arbor/KelRep.h>

uint32_t vDirectObserverRepStatusHandler::IsObservable(KelRep* rep, uint8_t& flag) const {
    return RurSGObserverDefaultRepStatusHandler::IsObservable(rep, flag);
}

bool vDirectObserverRepStatusHandler::IsObserved(KelRep* /*rep*/) const {
    return true;
}

bool vDirectObserverRepStatusHandler::IsBagObservable(KelRep* rep) const {
    return RurSGObserverDefaultRepStatusHandler::IsBagObservable(rep);
}
