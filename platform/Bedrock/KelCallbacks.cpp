#include <Bedrock/KelCallbacks.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <string>
#include <utility>

// The callbacks, in order of their ids and so in order of registration. A dispatch finds its way by ids
// alone, which lets callbacks change the list, or end it, while the dispatch is on its way.
class KelCallbackManager::Registry {
public:
    int Add(KelCallbackEvent event, Function function) {
        static constinit std::atomic<int> s_LastId{0};
        auto shared = std::make_shared<const Function>(std::move(function));
        const std::lock_guard lock(m_Mutex);
        const int id = ++s_LastId;
        m_Entries.push_back({id, event, std::move(shared)});
        return id;
    }

    void Remove(int id) {
        const std::lock_guard lock(m_Mutex);
        const auto found = _After(id - 1);
        if (found != m_Entries.end() && found->id == id)
            m_Entries.erase(found);
    }

    void Clear() {
        const std::lock_guard lock(m_Mutex);
        m_Entries.clear();
    }

    int GetLastId() {
        const std::lock_guard lock(m_Mutex);
        return m_Entries.empty() ? 0 : m_Entries.back().id;
    }

    // The event's next callback after `id`, up to `lastId`; moves `id` on to it. Null at the end.
    std::shared_ptr<const Function> Next(const std::string& event, int& id, int lastId) {
        const std::lock_guard lock(m_Mutex);
        const auto next = std::find_if(_After(id), m_Entries.end(),
                                       [&](const Entry& entry) { return entry.event == event; });
        if (next == m_Entries.end() || next->id > lastId)
            return nullptr;
        id = next->id;
        return next->function;
    }

private:
    struct Entry {
        int id;
        std::string event;
        std::shared_ptr<const Function> function;
    };

    std::vector<Entry>::iterator _After(int id) {
        return std::upper_bound(m_Entries.begin(), m_Entries.end(), id,
                                [](int value, const Entry& entry) { return value < entry.id; });
    }

    std::mutex m_Mutex;
    std::vector<Entry> m_Entries;
};

KelCallbackManager::KelCallbackManager() : m_Registry(std::make_shared<Registry>()) {}

KelCallbackManager::~KelCallbackManager() {
    // A dispatch may be running right now, and ends here.
    m_Registry->Clear();
}

void KelCallbackManager::RemoveCallback(int id) {
    m_Registry->Remove(id);
}

void KelCallbackManager::Dispatch(KelCallbackEvent event, void* notification) {
    // The manager may be gone after any of the calls.
    const std::shared_ptr<Registry> registry = m_Registry;
    const std::string name = event;
    const int lastId = registry->GetLastId();
    int id = 0;
    while (const auto function = registry->Next(name, id, lastId))
        (*function)(name.c_str(), notification);
}

int KelCallbackManager::_Add(KelCallbackEvent event, Function function) {
    return m_Registry->Add(event, std::move(function));
}

KelEventSubscriber::~KelEventSubscriber() {
    for (const Subscription& subscription : m_Subscriptions)
        if (const auto publisher = subscription.publisher.lock())
            publisher->Remove(subscription.id);
}

void KelEventSubscriber::RemoveCallback(KelCallbackManager& publisher, int id) {
    publisher.RemoveCallback(id);
    // Its place is left to _Keep: closing the gap each time would be slow with tens of thousands.
    const auto found = std::ranges::lower_bound(m_Subscriptions, id, {}, &Subscription::id);
    if (found != m_Subscriptions.end() && found->id == id)
        found->publisher.reset();
}

int KelEventSubscriber::_Keep(KelCallbackManager& publisher, int id) {
    // Subscriptions that have ended would pile up in a long-lived subscriber. It looks for them
    // only when its room is used up, so that thousands of publishers don't each look at all others.
    if (m_Subscriptions.size() == m_Subscriptions.capacity()) {
        std::erase_if(m_Subscriptions,
                      [](const Subscription& subscription) { return subscription.publisher.expired(); });
        m_Subscriptions.reserve(m_Subscriptions.size() * 2);
    }
    m_Subscriptions.push_back({publisher.m_Registry, id});
    return id;
}
