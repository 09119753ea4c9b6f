/*
 * Holds the light source's meta class, child of KelRep's and built once.
 */
#include <Arbor/Kel3DLightSourceRep.h>

const KelMetaClass* Kel3DLightSourceRep::MetaObject() {
    static const KelMetaClass meta("Kel3DLightSourceRep", KelRep::MetaObject());
    return &meta;
}
