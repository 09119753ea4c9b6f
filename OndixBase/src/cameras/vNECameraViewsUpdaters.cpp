/*
 * Moves cameras along with the root views of a pass-through context. RegisterCameraViewsUpdaters
 * gives the renderer a factory for each listed camera type; a factory looks at the entries of the
 * camera and its father and returns an updater, or null where it has none to offer. Update then
 * rewrites the latest matrices and the transition, matching root views through ForEachView, while
 * the updaters themselves leave the base alone. Updaters without data of a camera are static and
 * shared, the others are made anew and carry copies of what they need.
 */
#include "cameras/vNECameraViewsUpdaters.h"

#include <Arbor/CustomPassManager.h>
#include <Kiln/vCamera.h>
#include <Kiln/vPassThroughFactory.h>

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "cameras/vNECameraEntry.h"
#include "cameras/vNECameraFrustum.h"
#include "cameras/vNEMatrixSet.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using EType = vNECameraEntry::EType;
using vMatrix = vPassThroughContext::MatrixSet::Matrix;
using vView = vPassThroughContext::BaseToLatest;
using vViews = std::vector<vView>;
using vUpdater = vPassThroughContext::CameraViewsUpdater;
using vStaticUpdater = vPassThroughContext::StaticCameraViewsUpdater;
using vManagers = std::vector<std::weak_ptr<CustomPassManager>>;

// No index reaches this, so ForEachView falls back to the view's own index.
constexpr size_t s_SameIndex = SIZE_MAX;

// Calls `update(view, source)` for each view of a camera. The source is the root view of that index, or, if
// there is none, the one that has the index of the camera's view.
template <typename F>
void ForEachView(vViews& output, const vViews& input, size_t sourceIndex, F update) {
    // Views without a counterpart stay untouched, and an empty input is never indexed.
    for (size_t i = 0; i < std::min(output.size(), input.size()); ++i) {
        // With two root views, source 1 gives every view the second root view, while source 2 is
        // out of range and pairs 0 with 0 and 1 with 1.
        update(output[i], input[sourceIndex < input.size() ? sourceIndex : i]);
    }
}

void CopyProjection(vPassThroughContext::MatrixSet& out, const vPassThroughContext::MatrixSet& source) {
    out.m_Projection = source.m_Projection;
    out.m_InverseProjection = source.m_InverseProjection;
    out.m_TransposedInverseProjection = source.m_TransposedInverseProjection;
}

// The camera doesn't follow: its views stay as computed.
class vNEIdentityViewsUpdater final : public vStaticUpdater {
public:
    void Update(vViews&, const vViews&) override {}
};

// Takes over the latest matrices of its eye's root view in full. The base remains the camera's
// own, so the transition has to be computed anew instead of copied.
class vNEStereoEyeViewsUpdater final : public vStaticUpdater {
public:
    explicit vNEStereoEyeViewsUpdater(size_t source) : m_Source(source) {}
    void Update(vViews& output, const vViews& input) override {
        ForEachView(output, input, m_Source, [](vView& view, const vView& source) {
            view.m_Latest = source.m_Latest;
            view.UpdateTransition();
        });
    }

private:
    size_t m_Source;
};

// Works the other way round than the eye updater: the transition comes from the root view, and the
// latest view follows from it. Copying the latest view would lose what sets this camera apart,
// which is only in its own base.
class vNEGroundMirrorViewsUpdater final : public vStaticUpdater {
public:
    explicit vNEGroundMirrorViewsUpdater(size_t source) : m_Source(source) {}
    void Update(vViews& output, const vViews& input) override {
        ForEachView(output, input, m_Source, [](vView& view, const vView& source) {
            view.m_Transition = source.m_Transition;
            vPassThroughContext::MatrixSet& latest = view.m_Latest;
            vMatrix::MultiplyAB(latest.m_View, view.m_Transition.m_View, view.m_Base.m_View);
            // The inverse of a product is the product of the inverses in reverse order, which
            // saves an inversion for each view.
            vMatrix::MultiplyAB(latest.m_InverseView, view.m_Base.m_InverseView,
                                view.m_Transition.m_InverseView);
            vMatrix::Transpose(latest.m_TransposedInverseView, latest.m_InverseView);
            CopyProjection(latest, source.m_Latest);
        });
    }

private:
    size_t m_Source;
};

// Shares view and transition with the root view and replaces just the projection. That one is
// recomputed on each update, since it depends on the moved view.
class vNEBackgroundViewsUpdater final : public vUpdater {
public:
    explicit vNEBackgroundViewsUpdater(float nearDistance) : m_Near(nearDistance) {}
    void Update(vViews& output, const vViews& input) override {
        ForEachView(output, input, s_SameIndex, [this](vView& view, const vView& source) {
            const vPassThroughContext::MatrixSet& latest = source.m_Latest;
            view.m_Transition = source.m_Transition;
            view.m_Latest = latest;
            // Elements 12 to 14 of the inverse view are the camera's position.
            view.m_Latest.m_Projection = ComputeBackgroundProjection(
                latest.m_View, latest.m_Projection, latest.m_InverseView.Data() + 12, m_Near);
            UpdateInverseProjection(view.m_Latest);
        });
    }

private:
    float m_Near;
};

// Puts a fixed matrix in front of the moved view: points pass through m_Matrix first, then through
// the root view. As the matrix doesn't change, its inverse is computed once, in the constructor.
class vNEMatrixModificatorViewsUpdater final : public vUpdater {
public:
    explicit vNEMatrixModificatorViewsUpdater(const vMatrix& matrix) : m_Matrix(matrix) {
        vMatrix::Invert(m_Inverse, matrix);
    }
    void Update(vViews& output, const vViews& input) override {
        ForEachView(output, input, s_SameIndex, [this](vView& view, const vView& source) {
            view.m_Transition = source.m_Transition;
            vPassThroughContext::MatrixSet& latest = view.m_Latest;
            vMatrix::MultiplyAB(latest.m_View, source.m_Latest.m_View, m_Matrix);
            vMatrix::MultiplyAB(latest.m_InverseView, m_Inverse, source.m_Latest.m_InverseView);
            vMatrix::Transpose(latest.m_TransposedInverseView, latest.m_InverseView);
            CopyProjection(latest, source.m_Latest);
        });
    }

private:
    vMatrix m_Matrix;
    vMatrix m_Inverse;
};

// Lets the host move its own camera with the view.
class vNECustomPassViewsUpdater final : public vUpdater {
public:
    vNECustomPassViewsUpdater(vManagers managers, uint32_t cameraId)
        : m_Managers(std::move(managers)), m_CameraId(cameraId) {}
    void Update(vViews& output, const vViews& input) override {
        ForEachView(output, input, s_SameIndex, [this](vView& view, const vView& source) {
            vPassThroughContext::MatrixSet& latest = view.m_Latest;
            latest = source.m_Latest;
            // Needed in case no manager reports a change; after a change it is repeated below.
            view.UpdateTransition();
            for (const auto& known : m_Managers) {
                // The lock keeps the manager alive during the call. One that the host has let go
                // is skipped.
                const auto manager = known.lock();
                // A manager may write to the latest view and projection in place and returns true
                // if the matrices derived from them must follow. Each one sees what those before
                // it left.
                if (manager && manager->NotifyCameraPassThrough(
                                   m_CameraId, view.m_Base.m_View.Data(), view.m_Base.m_Projection.Data(),
                                   latest.m_View.Data(), latest.m_Projection.Data())) {
                    UpdateInverseView(latest);
                    UpdateInverseProjection(latest);
                    view.UpdateTransition();
                }
            }
        });
    }

private:
    vManagers m_Managers;
    uint32_t m_CameraId;
};

// Holds weak references, so registering doesn't keep a manager alive. Each custom pass updater
// copies the list when it is made.
vManagers& GetCustomPassManagers() {
    static vManagers s_Managers;
    return s_Managers;
}

const vCamera* GetCamera(const vNECameraEntry* entry) {
    return entry ? entry->m_Camera.Get() : nullptr;
}

// The root views are the eyes of one picture, so a camera of an eye follows its own.
bool HasStereoPair(vPassThroughContext& context) {
    return context.GetViewsPerPass() >= 2 && context.GetStereoLayout() == 1;
}

vUpdater* GetIdentityViewsUpdater(vPassThroughContext&, const vCameraBuildData&) {
    static vNEIdentityViewsUpdater s_Updater;
    return &s_Updater;
}

// Needs a stereo pair of root views, a camera of an eye and a father of none. Otherwise it returns
// null, as there is no root view of an eye to take over.
vUpdater* CreateStereoEyeViewsUpdater(vPassThroughContext& context, const vCameraBuildData& data) {
    static vNEStereoEyeViewsUpdater s_Left(0);
    static vNEStereoEyeViewsUpdater s_Right(1);
    const vCamera* const camera = GetCamera(data.m_Entry);
    const vCamera* const father = GetCamera(data.m_FatherEntry);
    if (!HasStereoPair(context) || !father || father->m_Eye != 0 || !camera || camera->m_Eye == 0) {
        return nullptr;
    }
    return camera->m_Eye == 1 ? &s_Left : &s_Right;
}

// Follows the eye of the father. Eye 3 maps to source 2, which falls back to the view's own index
// if the context has just two root views.
vUpdater* CreateGroundMirrorViewsUpdater(vPassThroughContext& context, const vCameraBuildData& data) {
    static vNEGroundMirrorViewsUpdater s_Same(s_SameIndex);
    static vNEGroundMirrorViewsUpdater s_Eyes[] = {
        vNEGroundMirrorViewsUpdater(0), vNEGroundMirrorViewsUpdater(1), vNEGroundMirrorViewsUpdater(2),
        vNEGroundMirrorViewsUpdater(3)};
    const vCamera* const father = GetCamera(data.m_FatherEntry);
    const bool isOfEye = father && father->m_Eye >= 1 && father->m_Eye <= 4;
    return isOfEye && HasStereoPair(context) ? &s_Eyes[father->m_Eye - 1] : &s_Same;
}

vUpdater* CreateBackgroundViewsUpdater(vPassThroughContext&, const vCameraBuildData& data) {
    const vCamera* const father = GetCamera(data.m_FatherEntry);
    // Just the projection of a father in mode 1 is rewritten.
    if (!father || father->m_ProjectionMode != 1 || !data.m_RenderData) {
        return nullptr;
    }
    return new vNEBackgroundViewsUpdater(data.m_RenderData->m_FocusDistance);
}

vUpdater* CreateMatrixModificatorViewsUpdater(vPassThroughContext&, const vCameraBuildData& data) {
    const auto isClose = [](double a, double b) {
        return std::abs(a - b) <= ONK::vTConstants<double>::kEpsilon;
    };
    const vMatrix matrix = data.m_Entry ? data.m_Entry->m_Matrix : vMatrix();
    const double* const values = matrix.Data();
    // A matrix this close to identity in each element moves nothing worth an updater.
    if (std::equal(values, values + 16, vMatrix::kIdentity.Data(), isClose)) {
        return nullptr;
    }
    return new vNEMatrixModificatorViewsUpdater(matrix);
}

vUpdater* CreateCustomPassViewsUpdater(vPassThroughContext&, const vCameraBuildData& data) {
    return data.m_Entry
               ? new vNECustomPassViewsUpdater(GetCustomPassManagers(), data.m_Entry->m_CustomCameraId)
               : nullptr;
}

}  // namespace

void RegisterCameraViewsUpdaters() {
    static constexpr struct {
        EType m_Type;
        vPassThroughFactory::UpdaterFactory m_Factory;
    } s_Factories[] = {
        {EType::Manual, GetIdentityViewsUpdater},
        {EType::GroundMirror, CreateGroundMirrorViewsUpdater},
        {EType::Background, CreateBackgroundViewsUpdater},
        {EType::StereoLeft, CreateStereoEyeViewsUpdater},
        {EType::StereoRight, CreateStereoEyeViewsUpdater},
        {EType::StereoInnerLeft, CreateStereoEyeViewsUpdater},
        {EType::StereoInnerRight, CreateStereoEyeViewsUpdater},
        {EType::WidenCulling, GetIdentityViewsUpdater},
        {EType::MatrixModificator, CreateMatrixModificatorViewsUpdater},
        {EType::Voxel, GetIdentityViewsUpdater},
        {EType::Shadow, GetIdentityViewsUpdater},
        {EType::CustomPassCamera, CreateCustomPassViewsUpdater},
    };
    for (const auto& [type, factory] : s_Factories) {
        vPassThroughFactory::RegisterCameraViewsSemantic(static_cast<uint32_t>(type), factory);
    }
}

void RegisterCustomPassManager(const std::shared_ptr<CustomPassManager>& manager) {
    vManagers& managers = GetCustomPassManagers();
    // Done on each call, so the list doesn't fill up with managers that are gone.
    std::erase_if(managers, [](const auto& known) { return known.expired(); });
    const auto isSame = [&](const auto& known) { return known.lock() == manager; };
    if (manager && std::ranges::none_of(managers, isSame)) {
        managers.push_back(manager);
    }
}
