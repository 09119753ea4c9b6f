/*
 * Finds the engine's extension by its name, lets it make the buffer factory for a rep and passes
 * that on to the caller, who owns it.
 */
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelRep.h>
#include <OndixKernel/vLog.h>

const KelMetaClass* KelIBufferFactory::MetaObject() {
    static const KelMetaClass meta("KelIBufferFactory", KelVizBaseCodeExtension::MetaObject());
    return &meta;
}

std::unique_ptr<KelIBufferFactory::Factory> KelIBufferFactory::CreateFor(KelRep& rep) {
    const KelVizBaseCodeExtensionID* const id = KelVizBaseCodeExtensionID::Find("KelIBufferFactory");
    const auto factories =
        KelReference<KelIBufferFactory>::Adopt(id ? static_cast<KelIBufferFactory*>(id->Create()) : nullptr);
    // Without the extension this ends silently; only a class that the extension has no factory for
    // is logged.
    if (!factories) {
        return nullptr;
    }
    std::unique_ptr<Factory> factory(factories->CreateBufferFactory(&rep));
    if (!factory) {
        ONK::LogOnce(4, "There is no buffer factory for the class %s: its geometry isn't drawn", rep.IsA());
    }
    return factory;
}
