/*
 * Links both path rep classes to their rep bases; KelPathElement has no meta class and stays
 * outside the chain.
 */
#include <Arbor/KelVizBasePathElementRep.h>

const KelMetaClass* KelVizBasePathElementRep::MetaObject() {
    static const KelMetaClass meta("KelVizBasePathElementRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* KelVizBasePathElement2DRep::MetaObject() {
    static const KelMetaClass meta("KelVizBasePathElement2DRep", Kel2DRep::MetaObject());
    return &meta;
}
