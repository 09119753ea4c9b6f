#include <Arbor/KelReps.h>

const KelMetaClass* Kel3DBagRep::MetaObject() {
    static const KelMetaClass meta("Kel3DBagRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel2DRep::MetaObject() {
    static const KelMetaClass meta("Kel2DRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DFinalRep::MetaObject() {
    static const KelMetaClass meta("Kel3DFinalRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel2DFinalRep::MetaObject() {
    static const KelMetaClass meta("Kel2DFinalRep", Kel2DRep::MetaObject());
    return &meta;
}
