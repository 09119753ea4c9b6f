#pragma once
#include <functional>
#include <memory>
#include <type_traits>
#include <vector>

// Names an event; compared as text. The names stand with their publishers.
using KelCallbackEvent = const char*;

// The events of one publisher. Callbacks may be added and removed from any thread; one that is running on
// another thread isn't waited for.
class KelCallbackManager {
public:
    KelCallbackManager();
    ~KelCallbackManager();
    KelCallbackManager(const KelCallbackManager&) = delete;
    KelCallbackManager& operator=(const KelCallbackManager&) = delete;

    // Answers the callback's id: never 0, and unique in the process.
    template <class T>
    int AddCallback(KelCallbackEvent event, std::type_identity_t<T>* object,
                    void (T::*method)(KelCallbackEvent, void* notification, void* data),
                    void* data = nullptr) {
        return _Add(event, [object, method, data](KelCallbackEvent name, void* notification) {
            (object->*method)(name, notification, data);
        });
    }
    // Unknown ids are ignored.
    void RemoveCallback(int id);

    // Calls the event's callbacks at once, in the order in which they were added. They may add and remove
    // callbacks and destroy the publisher: what was removed isn't called any more, what was added waits for
    // the next dispatch.
    void Dispatch(KelCallbackEvent event, void* notification = nullptr);

private:
    friend class KelEventSubscriber;
    class Registry;
    using Function = std::function<void(KelCallbackEvent, void* notification)>;

    int _Add(KelCallbackEvent event, Function function);

    // Shared with running dispatches and with subscribers, which may all outlive the publisher.
    std::shared_ptr<Registry> m_Registry;
};

// Base of classes that listen to publishers: what they leave subscribed ends with them, whether or not the
// publisher still lives. Used by one thread at a time.
class KelEventSubscriber {
public:
    KelEventSubscriber() = default;
    KelEventSubscriber(const KelEventSubscriber&) = delete;
    KelEventSubscriber& operator=(const KelEventSubscriber&) = delete;

    template <class T>
    int AddCallback(KelCallbackManager& publisher, KelCallbackEvent event,
                    void (T::*method)(KelCallbackEvent, void* notification, void* data),
                    void* data = nullptr) {
        return _Keep(publisher, publisher.AddCallback(event, static_cast<T*>(this), method, data));
    }
    void RemoveCallback(KelCallbackManager& publisher, int id);

protected:
    ~KelEventSubscriber();

private:
    struct Subscription {
        std::weak_ptr<KelCallbackManager::Registry> publisher;
        int id;
    };

    int _Keep(KelCallbackManager& publisher, int id);

    std::vector<Subscription> m_Subscriptions;  // in order of their ids
};
