#pragma once
#include <Arbor/KelVizBaseCodeExtension.h>

// One extension object that serves all objects of a class.
class KelVizStaticCodeExtension {
public:
    // Takes over the reference that comes with the extension.
    explicit KelVizStaticCodeExtension(KelVizBaseCodeExtension* extension) : m_Extension(extension) {}
    ~KelVizStaticCodeExtension() { m_Extension->Release(); }
    KelVizStaticCodeExtension(const KelVizStaticCodeExtension&) = delete;
    KelVizStaticCodeExtension& operator=(const KelVizStaticCodeExtension&) = delete;

    // One reference for the caller.
    KelVizBaseCodeExtension* Retrieve() const {
        m_Extension->AddRef();
        return m_Extension;
    }

private:
    KelVizBaseCodeExtension* m_Extension;
};

// The static extensions of the host's classes. Safe from any thread.
class KelVizStaticCodeExtensionDictionary {
public:
    // The extension that implements the interface for the class or its nearest base; null without any. The
    // answer stays good until it is replaced.
    static KelVizStaticCodeExtension* GetStaticCodeExtension(const KelMetaClass* objectClass,
                                                             const KelMetaClass* interfaceClass);
    // Takes over the reference that comes with the extension; null takes the registration away.
    static void Register(const KelMetaClass* objectClass, const KelMetaClass* interfaceClass,
                         KelVizBaseCodeExtension* extension);
};
