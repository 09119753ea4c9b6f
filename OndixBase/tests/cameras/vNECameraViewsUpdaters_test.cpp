/*
 * Checks how derived cameras follow when the root views move after the cameras were computed, and
 * how the contexts deliver those root views. A view is kept as a base, the latest state and the
 * transition between them; an updater reads the moved root views and writes the latest state of
 * its own camera's views. Updaters are found by camera type and made from a context and the
 * entry's build data. When there is nothing to do for a camera, or the context doesn't suit it, no
 * updater is made.
 */
#include "cameras/vNECameraViewsUpdaters.h"

#include <Arbor/CustomPassManager.h>
#include <Kiln/vPassThroughFactory.h>
#include <gtest/gtest.h>

#include "cameras/vNECameraEntry.h"
#include "cameras/vNEIdentityContext.h"
#include "cameras/vNESensorEmulationContext.h"
#include "cameras/vNEVPAlgoContext.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using EType = vNECameraEntry::EType;
using vMatrix = vCamera::Matrix;
using vViews = std::vector<vPassThroughContext::BaseToLatest>;

// The same row-vector layout as the cameras use: an eye at x = 2 has -2 in element 12.
vMatrix Translation(double x, double y, double z) {
    return {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
}

void ExpectNear(const vMatrix& matrix, const vMatrix& expected) {
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(matrix[i], expected[i], 1e-9) << "element " << i;
    }
}

// A camera and its father behind a context that draws two views at once.
class vNECameraViewsUpdatersTest : public testing::Test {
protected:
    using vUpdater =
        std::unique_ptr<vPassThroughContext::CameraViewsUpdater,
                        decltype([](vPassThroughContext::CameraViewsUpdater* u) { u->DeleteThis(); })>;

    // The updaters must be registered before Create looks one up. The build data points at the
    // fixture's own members, so a test can still change the father or the entry before it creates
    // an updater.
    vNECameraViewsUpdatersTest() {
        RegisterCameraViewsUpdaters();
        m_Father.m_Camera = vCamera::CreateInstance();
        m_Entry.m_Camera = vCamera::CreateInstance();
        m_Entry.m_BuildData = {0, nullptr, &m_Data, &m_Entry, &m_Father};
        for (int i = 0; i < 2; ++i) {
            // The root views stood at the origin; now the eyes are at 1 and 2 on the x axis.
            const ONK::vRefPtr<vCamera> camera = vCamera::CreateInstance();
            // The base is taken before the camera moves and the latest state after it;
            // UpdateTransition then needs both. As the base is at the origin, the transition
            // equals the latest view.
            vPassThroughFactory::ConfigureMatrixSet(m_Input[i].m_Base, *camera);
            camera->SetViewMatrix(Translation(-1 - i, 0, 0));
            vPassThroughFactory::ConfigureMatrixSet(m_Input[i].m_Latest, *camera);
            m_Input[i].UpdateTransition();
        }
    }

    // The camera type serves as the key of the factory. The returned updater belongs to the caller
    // and is given back through DeleteThis; a null result is passed on.
    vUpdater Create(EType type, vPassThroughContext& context) {
        const auto factory = vPassThroughFactory::FindCameraViewsSemantic(static_cast<uint32_t>(type));
        return vUpdater(factory(context, m_Entry.m_BuildData));
    }
    vUpdater Create(EType type) { return Create(type, *m_Context); }

    std::shared_ptr<vPassThroughContext> m_Context = CreateIdentityContext(1, 2, true, 0);
    vNEViewpointRenderData m_Data;
    vNECameraEntry m_Father;
    vNECameraEntry m_Entry;
    vViews m_Input{2};
    vViews m_Output{2};
};

}  // namespace

TEST_F(vNECameraViewsUpdatersTest, LeadEyesToTheirOwnViews) {
    // The camera has no eye number yet, so no root view belongs to it.
    EXPECT_EQ(Create(EType::StereoRight), nullptr);
    m_Entry.m_Camera->m_Eye = 2;
    const vUpdater updater = Create(EType::StereoRight);
    ASSERT_NE(updater, nullptr);
    updater->Update(m_Output, m_Input);
    for (const auto& view : m_Output) {
        // Both outputs get the second root view, since the whole camera shows the right eye.
        ExpectNear(view.m_Latest.m_View, Translation(-2, 0, 0));
    }
    // Picking one eye's view takes a context that draws exactly two views at once; one view at a
    // time or four give no updater.
    const auto oneView = CreateIdentityContext(1, 2, false, 0);
    EXPECT_EQ(Create(EType::StereoRight, *oneView), nullptr);
    const auto fourViews = std::make_shared<vNEVPMatrixAlgoContext>(
        vNECameraViewInfo(), Kel3DBoundingSphere(), vNEVPMatrixAlgoContext::vAlgos(4), true, uint8_t{0});
    EXPECT_EQ(Create(EType::StereoRight, *fourViews), nullptr);
}

// The transition of the root view is applied behind the mirrored base, so the mirror stays in the
// matrix and the eye's shift is added to its last row.
TEST_F(vNECameraViewsUpdatersTest, MoveMirrorsWithTheirFathers) {
    const vMatrix mirror(1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1);
    // An inner eye has no root view of its own here.
    const double expected[][2] = {{-1, -2}, {-1, -1}, {-2, -2}, {-1, -2}, {-1, -2}};
    for (uint8_t eye = 0; eye < 5; ++eye) {
        m_Father.m_Camera->m_Eye = eye;
        for (auto& view : m_Output) {
            // The outputs are reset for each eye. The mirror is its own inverse, so one matrix
            // serves for both.
            view.m_Base.m_View = view.m_Base.m_InverseView = mirror;
        }
        Create(EType::GroundMirror)->Update(m_Output, m_Input);
        for (int i = 0; i < 2; ++i) {
            const double x = expected[eye][i];
            const auto& latest = m_Output[i].m_Latest;
            ExpectNear(latest.m_View, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, x, 0, 0, 1});
            ExpectNear(latest.m_InverseView, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, 0, -x, 0, 0, 1});
        }
    }
}

TEST_F(vNECameraViewsUpdatersTest, ApplyTheMatrixToMovedViews) {
    // A difference within rounding counts as no change, and no updater is made.
    m_Entry.m_Matrix[5] += 1e-13;
    EXPECT_EQ(Create(EType::MatrixModificator), nullptr);
    m_Entry.m_Matrix = Translation(0, 4, 0);
    Create(EType::MatrixModificator)->Update(m_Output, m_Input);
    // The second root view and the entry's matrix add up to (-2, 4, 0). The inverse has to be
    // renewed with it.
    ExpectNear(m_Output[1].m_Latest.m_View, Translation(-2, 4, 0));
    ExpectNear(m_Output[1].m_Latest.m_InverseView, Translation(2, -4, 0));
}

TEST_F(vNECameraViewsUpdatersTest, GiveMovedOrthographicViewsABackground) {
    // The focus distance 2 over the half width 1 gives the scale 2. The depth terms belong to a
    // near plane at 2 and a far plane at 5: -7 / 3 and -20 / 3.
    m_Data.m_FocusDistance = 2;
    Create(EType::Background)->Update(m_Output, m_Input);
    // The view is two units wide and high: a right angle would need the distance 1.
    ExpectNear(m_Output[0].m_Latest.m_Projection,
               {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, -7.0 / 3, -1, 0, 0, -20.0 / 3, 0});
    ExpectNear(m_Output[0].m_Latest.m_View, Translation(-1, 0, 0));
    m_Father.m_Camera->m_ProjectionMode = 0;
    EXPECT_EQ(Create(EType::Background), nullptr);
}

TEST_F(vNECameraViewsUpdatersTest, LetTheHostMoveItsCameras) {
    auto manager = std::make_shared<CustomPassManager>();
    const auto late = std::make_shared<CustomPassManager>();
    int calls = 0;
    // Both managers share one callback and one counter, so a call through either of them shows. It
    // changes one element of the view and returns 1 to have it used.
    manager->m_OnCameraPassThrough = late->m_OnCameraPassThrough =
        [&calls](uint32_t id, const double*, const double*, double* view, double*) {
            EXPECT_EQ(id, 5u);
            ++calls;
            view[13] = 3;
            return 1;
        };
    // An empty manager must be bearable, and one registered twice must be asked once, or the count
    // below would be 4.
    RegisterCustomPassManager(nullptr);
    RegisterCustomPassManager(manager);
    RegisterCustomPassManager(manager);
    m_Entry.m_CustomCameraId = 5;
    const vUpdater updater = Create(EType::CustomPassCamera);
    // Registered after the updater was made, and so not asked by it, even while this manager is
    // still alive at the end.
    RegisterCustomPassManager(late);
    updater->Update(m_Output, m_Input);
    EXPECT_EQ(calls, 2);  // once a view
    // The inverse and the transition are derived again from what the callback wrote into the view.
    ExpectNear(m_Output[0].m_Latest.m_InverseView, Translation(1, -3, 0));
    ExpectNear(m_Output[0].m_Transition.m_View, Translation(-1, 3, 0));
    // It ends with the document whose passes it has.
    const std::weak_ptr<CustomPassManager> closed = std::exchange(manager, nullptr);
    EXPECT_TRUE(closed.expired());
    updater->Update(m_Output, m_Input);
    EXPECT_EQ(calls, 2);
}

TEST(vNEVPAlgoContext, AsksOneAlgorithmPerRootView) {
    struct vAlgo : IVVPMatrixAlgo {
        // Gives the eye's position at x = 5, not a view matrix, so the context has to invert it.
        // The sides -1 and 1 at the near distance 2 make the scale 2.
        void Compute(Result& out, const Sphere& bounds) override {
            ++m_Calls;
            m_Radius = bounds.m_Radius;
            // Near and far are the same: far becomes 2.2.
            out = {true, -1, 1, -1, 1, 2, 2, {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 5, 0, 0, 1}, 1};
        }
        int m_Calls = 0;
        double m_Radius = 0;
    };
    const auto algo = std::make_shared<vAlgo>();
    const Kel3DBoundingSphere bounds({0, 0, 0}, 3);
    // The first root view has no algorithm and keeps its default matrix. Three places share the
    // other one, yet a single call is expected.
    vNEVPMatrixAlgoContext context({}, bounds, {nullptr, algo, algo, algo}, true, 1);
    EXPECT_EQ(context.Update(), 1);
    EXPECT_EQ(algo->m_Calls, 1);
    EXPECT_EQ(algo->m_Radius, 3);
    ExpectNear(context.GetRootView(0).m_Latest.m_View, {});
    const auto& latest = context.GetRootView(1).m_Latest;
    ExpectNear(latest.m_View, Translation(-5, 0, 0));
    // A near plane at 2 and a far plane at 2.2 give -4.2 / 0.2 = -21 and -8.8 / 0.2 = -44. Equal
    // planes would divide by zero.
    ExpectNear(latest.m_Projection, {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, -21, -1, 0, 0, -44, 0});
}

TEST(vNESensorEmulationContext, FollowsTheSensor) {
    // Stands in for a sensor: view i has its base at i and its latest state at i plus 10 for each
    // update. It writes a single element, so the rest of the matrix has to be filled by the
    // caller.
    struct vSensor final : KelRurSensorEmul {
        void Initialize(uint32_t views, uint32_t singlePass) override {
            m_Initialized.push_back(views * 10 + singlePass);
        }
        void GetBase(uint32_t index, double view[16], double*) override { view[12] = index; }
        void Update() override { ++m_Updates; }
        void GetLatest(uint32_t index, double view[16], double*) override {
            view[12] = index + 10.0 * m_Updates;
        }
        int AddRef() override { return ++m_References; }
        int Release() override { return --m_References; }
        std::vector<uint32_t> m_Initialized;
        int m_Updates = 0;
        // The object lives on the stack and counts itself as the first reference; Release just
        // counts and deletes nothing.
        int m_References = 1;
    } sensor;
    // Without a sensor or without views there is no context.
    EXPECT_EQ(CreateSensorEmulationContext(nullptr, 1, 2, true, 0), nullptr);
    EXPECT_EQ(CreateSensorEmulationContext(&sensor, 1, 0, true, 0), nullptr);
    {
        const auto context = CreateSensorEmulationContext(&sensor, 1, 2, true, 1);
        context->Update();
        // The two updates initialise the sensor once, recorded as 2 * 10 + 2 = 22.
        EXPECT_EQ(context->Update(), 1);
        EXPECT_EQ(sensor.m_Initialized, std::vector<uint32_t>{22});
        const auto& view = context->GetRootView(1);
        // The latest state of view 1 is 1 + 10 * 1 = 11, read after one update of the sensor. From
        // the base at 1 this leaves a transition of 10.
        ExpectNear(view.m_Latest.m_InverseView, Translation(-11, 0, 0));
        ExpectNear(view.m_Transition.m_View, Translation(10, 0, 0));
    }
    // The context is gone at the end of the block above and must have returned each reference it
    // took.
    EXPECT_EQ(sensor.m_References, 1);
}
