/*
 * Takes the strong and weak pointers through copies, moves, self-references and a race between
 * threads, and checks reference counts and destructions. Test objects report their end through an
 * int or a flag outside them, so that an early end, a leak or a double deletion shows as a wrong
 * value. One template runs the same steps for both pairs of strong pointer and counted base; the
 * weak pointer is tested together with vSmartPtr.
 */
#include <OndixKernel/vPointers.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <type_traits>
#include <vector>

namespace {

using ONK::vRefPtr;
using ONK::vSmartPtr;
using ONK::vWeakPtr;

// What a header may do with a class that it only names.
class OnlyNamed;
struct Holder {
    vRefPtr<OnlyNamed> m_Ref;
    vSmartPtr<OnlyNamed> m_Smart;
    vWeakPtr<OnlyNamed> m_Weak;
};
// OnlyNamed has no definition here, so this compiles only as long as copying, assigning, locking
// and ending a pointer don't need the complete class.
void CopyUnseen(const Holder& holder) {
    Holder copy = holder;
    copy = holder;
    copy.m_Smart = nullptr;
    EXPECT_FALSE(copy.m_Smart);
    EXPECT_FALSE(copy.m_Weak.Lock());
}

struct Other {
    virtual ~Other() = default;
    int m_Value = 7;
};

// Counted bases that don't stand at the object's start, as several classes of the engine have them.
template <class Base>
struct Node : Other, Base {
    explicit Node(int* deaths, bool deleteAtZero = true) : Base(deleteAtZero), m_Deaths(deaths) {}
    ~Node() override { ++*m_Deaths; }
    int* m_Deaths;
};
template <class Base>
struct SubNode : Node<Base> {
    using Node<Base>::Node;
};

template <template <class> class Ptr, class Base>
void TestStrongPointer() {
    int deaths = 0;
    auto* raw = new SubNode<Base>(&deaths);
    EXPECT_EQ(raw->GetReferenceCount(), 0);

    Ptr<SubNode<Base>> sub = raw;
    Ptr<Node<Base>> node = sub;
    Ptr<Other> none;
    // One reference each for sub and node; the bare pointer raw counts for nothing.
    EXPECT_EQ(raw->GetReferenceCount(), 2);
    EXPECT_TRUE(node == sub && raw == node && node != nullptr && none == nullptr && !(none < none));
    EXPECT_EQ(raw->GetReferenceCount(), 2);
    EXPECT_EQ(node->m_Value, 7);

    Ptr<Node<Base>> moved = std::move(sub);
    EXPECT_FALSE(sub);
    EXPECT_EQ(raw->GetReferenceCount(), 2);
    // A second name for moved, which makes the next line a self-assignment. That and assigning the
    // object node already holds must both leave the count at 2.
    const Ptr<Node<Base>>& self = moved;
    moved = self;
    node = raw;
    EXPECT_EQ(raw->GetReferenceCount(), 2);

    node.Reset();
    EXPECT_EQ(deaths, 0);
    // moved held the last reference to the first object, so replacing it brings deaths to 1.
    // Emptying moved then ends the second object and brings it to 2.
    moved = new SubNode<Base>(&deaths);
    EXPECT_EQ(deaths, 1);
    moved = {};
    EXPECT_EQ(deaths, 2);

    // With deleteAtZero false the count may return to 0 without a deletion, as an object on the
    // stack needs. Its destructor runs only at the end of the scope, after the checks.
    Node<Base> owned(&deaths, false);
    Ptr<Node<Base>>(&owned).Reset();
    EXPECT_EQ(deaths, 2);
    EXPECT_EQ(owned.GetReferenceCount(), 0);
}

TEST(vPointers, StrongReferences) {
    TestStrongPointer<vRefPtr, ONK::vRefPtrObject>();
    TestStrongPointer<vSmartPtr, ONK::vSmartPtrObject>();
    CopyUnseen({});
    // Standard containers move elements when they grow only if the move can't throw; otherwise
    // they copy them.
    static_assert(std::is_nothrow_move_constructible_v<vSmartPtr<OnlyNamed>>);
    static_assert(
        !std::is_convertible_v<vRefPtr<Node<ONK::vRefPtrObject>>, vRefPtr<SubNode<ONK::vRefPtrObject>>>);
}

TEST(vPointers, ACopiedObjectHasItsOwnCount) {
    int deaths = 0;
    vSmartPtr<Node<ONK::vSmartPtrObject>> first = new Node<ONK::vSmartPtrObject>(&deaths);
    // A copied count would start at 1 instead of 0, and second could then never bring it back to
    // 0. The same holds for the assignment below.
    vSmartPtr<Node<ONK::vSmartPtrObject>> second = new Node<ONK::vSmartPtrObject>(*first);
    *second = *first;
    EXPECT_EQ(first->GetReferenceCount(), 1);
    first.Reset();
    EXPECT_EQ(deaths, 1);
    EXPECT_EQ(second->GetReferenceCount(), 1);
}

template <template <class> class Ptr, class Base>
struct Farewell : Base {
    explicit Farewell(int* deaths) : m_Deaths(deaths) {}
    ~Farewell() override {
        ++*m_Deaths;
        // The count has already fallen to 0 here. The temporary raises it and lets it fall to 0
        // once more, which must not start a second deletion.
        Ptr<Farewell> temporary = this;
    }
    void _Destroy() override { Ptr<Farewell> temporary = this; }
    int* m_Deaths;
};

TEST(vPointers, ADyingObjectMayReferToItself) {
    int deaths = 0;
    vRefPtr<ONK::vRefPtrObject>(new Farewell<vRefPtr, ONK::vRefPtrObject>(&deaths)).Reset();
    vSmartPtr<ONK::vSmartPtrObject>(new Farewell<vSmartPtr, ONK::vSmartPtrObject>(&deaths)).Reset();
    EXPECT_EQ(deaths, 2);
}

struct SelfAware : ONK::vSmartPtrObject {
    vWeakPtr<SelfAware> m_Self = this;
    bool* m_Revived = nullptr;
    ~SelfAware() override {
        if (m_Revived) {
            // Lifts the count above 0 while the object is dying. Lock must still return nothing,
            // so it can't go by a nonzero count alone.
            vSmartPtr<SelfAware> temporary = this;
            *m_Revived = static_cast<bool>(m_Self.Lock());
        }
    }
};

TEST(vPointers, WeakReferences) {
    auto* fresh = new SelfAware;
    // Nobody owns the object yet. A strong pointer handed out here would end it when released.
    EXPECT_FALSE(fresh->m_Self.Lock());
    vSmartPtr<SelfAware> strong = fresh;
    vWeakPtr<ONK::vSmartPtrObject> weak = strong;
    // The two weak references are m_Self and weak.
    EXPECT_EQ(fresh->GetWeakReferenceCount(), 2);
    EXPECT_EQ(fresh->GetReferenceCount(), 1);
    EXPECT_EQ(weak.Lock(), strong);

    bool revived = true;
    fresh->m_Revived = &revived;
    strong.Reset();
    EXPECT_FALSE(revived);
    EXPECT_FALSE(weak.Lock());
    // Copying an expired pointer and dropping the original must leave the copy able to answer.
    vWeakPtr<ONK::vSmartPtrObject> copy = weak;
    weak.Reset();
    EXPECT_FALSE(copy.Lock());
}

TEST(vPointers, LockAgainstTheLastRelease) {
    struct Payload : ONK::vSmartPtrObject {
        ~Payload() override { m_Value = 0; }
        int m_Value = 42;
    };
    for (int round = 0; round < 500; ++round) {
        vSmartPtr<Payload> strong = new Payload;
        const vWeakPtr<Payload> weak = strong;
        // Holds both threads back until just before the release, so that their locks overlap with
        // it.
        std::atomic<bool> go = false;
        std::vector<std::thread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&go, weak] {
                while (!go) {
                }
                // Bounded: two threads could keep the object alive for each other.
                for (int i = 0; i < 50; ++i) {
                    // Either Lock fails or the object stays whole while locked exists; a 0 would
                    // mean that the destructor had already run.
                    if (const vSmartPtr<Payload> locked = weak.Lock()) {
                        ASSERT_EQ(locked->m_Value, 42);
                    }
                }
            });
        }
        go = true;
        strong.Reset();
        for (std::thread& thread : threads) {
            thread.join();
        }
        EXPECT_FALSE(weak.Lock());
    }
}

}  // namespace
