/*
 * Checks the reference count, the weak reference and the metaclass lookup of KelBaseUnknown
 * through a small subclass. The subclass writes its count to a caller's variable as it is
 * destroyed, which lets a test see from outside that the deletion took place and at what count.
 */
#include <Bedrock/KelBaseUnknown.h>
#include <Bedrock/KelCallbacks.h>
#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

class Sample : public KelBaseUnknown {
public:
    explicit Sample(int* countAtEnd = nullptr) : m_CountAtEnd(countAtEnd) {}
    ~Sample() override {
        if (m_CountAtEnd != nullptr)
            *m_CountAtEnd = m_cRef;
    }

    static const KelMetaClass* MetaObject() {
        static const KelMetaClass s_Class("Sample", KelBaseUnknown::MetaObject());
        return &s_Class;
    }
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

private:
    int* m_CountAtEnd;
};

// Waits for all four threads, so the caller may read what they wrote.
template <class Function>
void OnFourThreads(Function function) {
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(function, i);
    for (std::thread& thread : threads)
        thread.join();
}

TEST(KelBaseUnknown, ThreadsShareOneObjectAndOneWeakReference) {
    for (int round = 0; round < 200; ++round) {
        int countAtEnd = -1;
        auto* const object = new Sample(&countAtEnd);
        // Three more references beside the first make four, one for each thread to release.
        for (int i = 0; i < 3; ++i)
            object->AddRef();
        KelSysWeakRef* weak[4] = {};
        KelCallbackManager* events[4] = {};
        // Each thread ends with one Release: the last one, whichever it is, deletes.
        OnFourThreads([&](int i) {
            weak[i] = object->GetComponentWeakRef();
            events[i] = &object->GetCallbackManager();
            EXPECT_EQ(weak[i]->GiveObject(), object);
            object->Release();
        });
        EXPECT_EQ(countAtEnd, 0);
        for (int i = 0; i < 4; ++i) {
            EXPECT_EQ(weak[i], weak[0]);
            EXPECT_EQ(events[i], events[0]);
        }
        EXPECT_EQ(weak[0]->GiveObject(), nullptr);
        // The four threads hold one reference each to the shared weak reference, so the answers
        // fall from 3 to 0; a higher number would mean that the dead object still holds one.
        for (int remaining = 3; remaining >= 0; --remaining)
            EXPECT_EQ(weak[0]->Release(), remaining);
    }
}

TEST(KelBaseUnknown, CopyIsAnObjectOfItsOwn) {
    Sample original;
    original.AddRef();
    KelSysWeakRef* const weak = original.GetComponentWeakRef();
    {
        const Sample copy(original);
        // A copied count would give 3 here, as the original stands at 2.
        EXPECT_EQ(copy.AddRef(), 2);
        KelSysWeakRef* const other = copy.GetComponentWeakRef();
        EXPECT_NE(other, weak);
        other->Release();
    }
    EXPECT_EQ(weak->GiveObject(), &original);
    original = Sample();
    // Assignment leaves the count at 2, so this makes 3, and the weak reference still leads to the
    // same object.
    EXPECT_EQ(original.AddRef(), 3);
    EXPECT_EQ(weak->GiveObject(), &original);
    weak->Release();
}

TEST(KelBaseUnknown, SubclassIsKnownByItsMetaClass) {
    Sample sample;
    KelBaseUnknown base;
    EXPECT_STREQ(sample.IsA(), "Sample");
    EXPECT_TRUE(sample.IsAKindOf("KelBaseUnknown"));
    EXPECT_FALSE(base.IsAKindOf("Sample"));
    EXPECT_EQ(KelSysDynamicCast<Sample>(static_cast<KelBaseUnknown*>(&sample)), &sample);
    EXPECT_EQ(KelSysDynamicCast<Sample>(&base), nullptr);
    EXPECT_EQ(KelSysDynamicCast<Sample>(static_cast<KelBaseUnknown*>(nullptr)), nullptr);
}

}  // namespace
