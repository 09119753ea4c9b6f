/*
 * Checks what a dispatch does when callbacks change the subscriptions, end the publisher or a
 * subscriber, or dispatch again. Each listener adds its letter to one log, so the log's text tells
 * who was called and in which order; the optional action then runs inside the callback.
 */
#include <Bedrock/KelCallbacks.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

namespace {

constexpr char kEvent[] = "EVENT";

// Writes its name into a shared log, then does what the test wants to happen inside a callback.
class Listener : public KelEventSubscriber {
public:
    Listener(std::string name, std::string& log) : m_Name(std::move(name)), m_Log(log) {}

    int Listen(KelCallbackManager& publisher) { return AddCallback(publisher, kEvent, &Listener::OnEvent); }
    void OnEvent(KelCallbackEvent, void*, void*) {
        m_Log += m_Name;
        if (action)
            action();
    }

    std::function<void()> action;

private:
    std::string m_Name;
    std::string& m_Log;
};

struct KelCallbacks : testing::Test {
    std::string log;
    std::unique_ptr<KelCallbackManager> publisher = std::make_unique<KelCallbackManager>();
    Listener a{"a", log}, b{"b", log}, c{"c", log};

    std::string Dispatch() {
        log.clear();
        // The copy has another address than kEvent, so the event must be found by its characters.
        publisher->Dispatch(std::string(kEvent).c_str());
        return log;
    }
};

TEST_F(KelCallbacks, RemovedOnesAreNotCalledAnyMoreAndNewOnesWait) {
    const int idA = a.Listen(*publisher);
    const int idB = b.Listen(*publisher);
    c.Listen(*publisher);
    // The first round calls a, which removes itself and b and enters b anew behind c: "ac". The
    // new entry has its turn from the second round on: "cb".
    a.action = [&] {
        a.RemoveCallback(*publisher, idA);
        b.RemoveCallback(*publisher, idB);
        b.Listen(*publisher);
    };
    EXPECT_EQ(Dispatch(), "ac");
    EXPECT_EQ(Dispatch(), "cb");
    // An id already removed, the id 0 and an event without subscribers change nothing.
    publisher->RemoveCallback(idA);
    publisher->RemoveCallback(0);
    publisher->Dispatch("ANOTHER");
    EXPECT_EQ(log, "cb");
}

TEST_F(KelCallbacks, PublisherMayEndInsideItsDispatch) {
    a.Listen(*publisher);
    b.Listen(*publisher);
    a.action = [&] { publisher.reset(); };
    EXPECT_EQ(Dispatch(), "a");
}

TEST_F(KelCallbacks, SubscriberMayEndInsideTheDispatchAndAfterThePublisher) {
    auto late = std::make_unique<Listener>("l", log);
    a.Listen(*publisher);
    late->Listen(*publisher);
    c.Listen(*publisher);
    // The listener goes before its turn comes, so "l" is missing from the log.
    a.action = [&] { late.reset(); };
    EXPECT_EQ(Dispatch(), "ac");
    publisher.reset();
}

TEST_F(KelCallbacks, DispatchInsideADispatch) {
    a.Listen(*publisher);
    b.Listen(*publisher);
    a.action = [&] {
        a.action = nullptr;
        publisher->Dispatch(kEvent);
    };
    // The inner round runs in full inside a's call: a, then a and b, then b of the outer round.
    EXPECT_EQ(Dispatch(), "aabb");
}

TEST_F(KelCallbacks, HandsOverNotificationAndData) {
    struct Receiver {
        void On(KelCallbackEvent event, void* notification, void* data) {
            seen = event;
            *static_cast<int*>(notification) += *static_cast<int*>(data);
        }
        std::string seen;
    } receiver;
    int notification = 1;
    int data = 2;
    EXPECT_NE(publisher->AddCallback(kEvent, &receiver, &Receiver::On, &data), 0);
    publisher->Dispatch(kEvent, &notification);
    EXPECT_EQ(receiver.seen, kEvent);
    EXPECT_EQ(notification, 3);
}

}  // namespace
