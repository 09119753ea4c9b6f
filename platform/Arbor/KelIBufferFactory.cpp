#include <Arbor/KelIBufferFactory.h>

const KelMetaClass* KelIBufferFactory::MetaObject() {
    static const KelMetaClass meta("KelIBufferFactory", KelVizBaseCodeExtension::MetaObject());
    return &meta;
}
