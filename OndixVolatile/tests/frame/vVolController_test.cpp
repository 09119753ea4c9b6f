/*
 * Checks what outlives a frame: scene elements parked in a cache until older frames are gone,
 * objects held for a number of frame starts, and a changed index buffer that waits while a window
 * still draws its former value. Frames are started through the driver, and the tests count these
 * starts. The controller, the scheduler and the maps are singletons, so what one step leaves in
 * them is there for the next.
 */
#include <Anvil/vGraphicsCore.h>
#include <Arbor/KelVisualizationScheduler.h>
#include <Arbor/RurRawBuffer.h>
#include <Arbor/RurRawBufferManager.h>
#include <Bedrock/KelBaseUnknown.h>
#include <OndixBase/Driver.h>
#include <OndixBase/vVolController.h>
#include <Plinth/KelGraphicWindow.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "DrawnView.h"
#include "frame/vVolDeferredReleaseMap.h"
#include "views/vNERawBufferUploads.h"

namespace {

using Cache = ONK::vSmartPtr<vVolCacheOfDestroyedElements>;

class vVolControllerTest : public testing::Test {
protected:
    vVolControllerTest() { Driver_InitializeRenderEngine(); }

    void StartFrame() { Driver_NotifyNewFrame(&m_Windows); }
    Cache GetCache() { return vVolController::GetInstance()->SetCacheOfDestroyedElements(false); }

    // The list stays empty, so StartFrame announces a frame in which no window draws.
    const list<KelGraphicWindow> m_Windows;
};

// A scene element that tells its end.
class Element : public KelBaseUnknown {
public:
    Element(std::string& ended, char name) : m_Ended(ended), m_Name(name) {}
    ~Element() override { m_Ended += m_Name; }

private:
    std::string& m_Ended;
    const char m_Name;
};

TEST_F(vVolControllerTest, RenewsAFilledCacheOnceAFrame) {
    std::string ended;
    StartFrame();
    const Cache first = GetCache();
    KelVisualizationScheduler::ReleaseElement(new Element(ended, 'a'));
    // The cache holds an element by now, yet within the frame it is still the one handed out.
    EXPECT_EQ(GetCache(), first);
    StartFrame();
    const Cache second = GetCache();
    EXPECT_NE(second, first);
    EXPECT_EQ(first->GetKeepAliveCache(), second);
    StartFrame();
    EXPECT_EQ(GetCache(), second) << "it is empty";
}

TEST_F(vVolControllerTest, FreesElementsWhenNoOlderFrameLives) {
    std::string ended;
    std::vector<Cache> frames;
    for (const char name : {'a', 'b', 'c'}) {
        StartFrame();
        frames.push_back(GetCache());
        KelVisualizationScheduler::ReleaseElement(new Element(ended, name));
    }
    EXPECT_EQ(vVolCacheOfDestroyedElements::GetPendingCaches(), 3);
    // Each cache keeps the next newer one alive, so dropping the caches of b and c frees nothing
    // while that of a lives. Once it goes, the chain unwinds from the oldest on, which gives
    // "abc".
    frames[1].Reset();
    frames[2].Reset();
    EXPECT_EQ(ended, "");
    frames[0].Reset();
    EXPECT_EQ(ended, "abc");
    EXPECT_EQ(vVolCacheOfDestroyedElements::GetPendingCaches(), 0);

    KelVisualizationScheduler::ReleaseElement(new Element(ended, 'd'));
    EXPECT_EQ(ended, "abcd") << "nothing is parked without a cache";
}

TEST_F(vVolControllerTest, ReleasesHeldObjectsAfterTheirFrames) {
    using Object = ONK::vSmartPtr<ONK::vSmartPtrObject>;
    const Object object = new ONK::vSmartPtrObject;
    const Object other = new ONK::vSmartPtrObject;
    // The second argument counts frame starts: 1 lets go at the next start, 3 at the third, so
    // after two starts the other object still has two references, the test's and the map's.
    vVolDeferredReleaseMap::GetInstance()->Hold(1, 1, object);
    vVolDeferredReleaseMap::GetInstance()->Hold(2, 3, other);
    StartFrame();
    EXPECT_EQ(object->GetReferenceCount(), 1);
    StartFrame();
    EXPECT_EQ(other->GetReferenceCount(), 2);
    StartFrame();
    EXPECT_EQ(other->GetReferenceCount(), 1);
}

TEST_F(vVolControllerTest, KeepsFormerDataForWindowsThatStillDrawThem) {
    auto& scheduler = *KelVisualizationScheduler::CreateInstance();
    KelVisualizationScheduler::SetNewFrameFunction([](list<KelGraphicWindow>& windows) {
        Driver_NotifyNewFrame(&windows);
        Driver_PrepareNewFrame(&windows);
    });
    const DrawnView view("view");
    KelGraphicWindow* const window = Driver_CreateGraphicWindow(20, 10, 0);
    window->Create(KelSysWidgetEx(CreateHostWindow({0, 0, 20, 10})));
    window->AddViewpoint(view);
    window->Expose();
    scheduler.RunFrame();
    window->Draw();
    scheduler.RunFrame();  // culls what the next frame draws
    list<KelGraphicWindow> windows;
    windows.Append(window);

    const auto buffer = KelReference<l_RurRawBuffer>::Adopt(
        new l_RurRawBuffer(RurRawBuffer::eIndexData, std::vector<uint32_t>{0}));
    CreateRawBufferStorage(*buffer);
    const auto getUploaded = [&] {
        return *reinterpret_cast<const uint32_t*>(vGraphicsCore::GetBufferData(buffer->GetStorageID()));
    };
    const auto update = [&](uint32_t value) {
        *static_cast<uint32_t*>(buffer->GetDataBlob().get()) = value;
        RurRawBufferManager::GetInstance()->Push(RurRawBufferManager::eUpdates, buffer.Get());
        StartFrame();  // from now on it waits for the engine
    };
    update(1);
    // With a window in the list, the start of the frame uploads nothing. The preparation does it,
    // but only while the manager is available, so the first one leaves the 0.
    Driver_NotifyNewFrame(&windows);
    RurRawBufferManager::SetAvailable(false);
    Driver_PrepareNewFrame(&windows);
    RurRawBufferManager::SetAvailable(true);
    EXPECT_EQ(getUploaded(), 0u);
    Driver_PrepareNewFrame(&windows);
    EXPECT_EQ(getUploaded(), 1u);
    update(2);
    // No window is listed here, so the 2 arrives without Driver_PrepareNewFrame.
    StartFrame();
    EXPECT_EQ(getUploaded(), 2u);
    window->Release();
}

}  // namespace
