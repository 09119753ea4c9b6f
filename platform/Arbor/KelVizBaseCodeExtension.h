#pragma once
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelMutex.h>
#include <Windows/HResult.h>

// Object model of extensions and visu textures: a counted host object that can be asked for an interface by
// name.
class KelVizBaseIUnknown : public KelBaseUnknown {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
    // On success `object` is this object with one more reference; on failure it is null.
    virtual HRESULT QueryInterface(const char* interfaceName, void** object);
};

// Base of code extensions: behaviour that a library adds to an interface of the host.
class KelVizBaseCodeExtension : public KelVizBaseIUnknown {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
    virtual bool IsNull() const { return false; }

    // Whether several processors load data at once; only then are the host's creation mutexes locked.
    static bool GetCodeExtensionUseMultiPro();
    static void SetCodeExtensionUseMultiPro(bool on);
};

// Registers an extension for as long as it lives, which is usually from load time to process exit.
class KelVizBaseCodeExtensionID {
public:
    using Creator = KelVizBaseCodeExtension* (*)();

    // The texts must outlive the registration.
    KelVizBaseCodeExtensionID(const char* extension, const char* extendedInterface,
                              const char* implementedInterface, Creator creator);
    ~KelVizBaseCodeExtensionID();
    KelVizBaseCodeExtensionID(const KelVizBaseCodeExtensionID&) = delete;
    KelVizBaseCodeExtensionID& operator=(const KelVizBaseCodeExtensionID&) = delete;

    const char* GetExtension() const { return m_Extension; }
    const char* GetExtendedInterface() const { return m_ExtendedInterface; }
    const char* GetImplementedInterface() const { return m_ImplementedInterface; }
    // One reference for the caller, or null.
    KelVizBaseCodeExtension* Create() const { return m_Creator ? m_Creator() : nullptr; }

    // The latest registration of that implemented interface, or null.
    static const KelVizBaseCodeExtensionID* Find(const char* implementedInterface);

private:
    const char* m_Extension;
    const char* m_ExtendedInterface;
    const char* m_ImplementedInterface;
    Creator m_Creator;
};

// Held during the engine's start and, in multi-processor mode, during effect generation.
extern constinit KelMutex s_MutexForCreateZEFX0Effect;
