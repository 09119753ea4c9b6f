#pragma once
#include <Bedrock/KelCallbacks.h>

#include <map>

class KelGraphicMaterial;
class RurMaterialApplication;

// Tells of changed and dying materials and material applications. Both publish through their own callback
// manager.
class RurMaterialNotifDispatcher {
public:
    // Listens to the materials that it subscribed for, on the threads that change them. What it listens to
    // may die first: it is told before the address can be used again.
    class Subscriber : private KelEventSubscriber {
    public:
        virtual void OnMaterialCreated(KelGraphicMaterial*) {}
        virtual void OnMaterialApplicationCreated(RurMaterialApplication*) {}
        virtual void OnMaterialModified(KelGraphicMaterial* material) = 0;
        virtual void OnMaterialApplicationModified(RurMaterialApplication* application) = 0;
        virtual void OnMaterialDeleted(KelGraphicMaterial* material) = 0;
        virtual void OnMaterialApplicationDeleted(RurMaterialApplication* application) = 0;
        virtual ~Subscriber() = default;

        // Once is enough: a second subscription adds nothing.
        void SubscribeForMaterialUpdates(KelGraphicMaterial* material);
        // Takes the callback manager of the application.
        void SubscribeForMaterialApplicationUpdates(KelCallbackManager& application);

    private:
        friend class KelEventSubscriber;
        friend class KelCallbackManager;
        struct Callbacks {
            int m_Modified;
            int m_Deleted;
        };
        using Method = void (Subscriber::*)(KelCallbackEvent, void*, void*);

        void _Subscribe(KelCallbackManager& publisher, Method modified, Method deleted);
        void _Forget(KelCallbackManager& publisher);
        void _OnMaterialModified(KelCallbackEvent, void* material, void*);
        void _OnMaterialDeleted(KelCallbackEvent, void* material, void* publisher);
        void _OnApplicationModified(KelCallbackEvent, void* application, void*);
        void _OnApplicationDeleted(KelCallbackEvent, void* application, void* publisher);

        std::map<KelCallbackManager*, Callbacks> m_Publishers;
    };

    static void NotifyModified(KelGraphicMaterial& material);
    static void NotifyModified(RurMaterialApplication& application);
    // From the destructors.
    static void NotifyDeleted(KelGraphicMaterial& material);
    static void NotifyDeleted(RurMaterialApplication& application);
};
