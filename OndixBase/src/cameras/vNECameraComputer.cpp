/*
 * Fills the renderer's cameras with views, projections and culling planes, one record at a time.
 * Compute picks a helper by the record's type: some prepare a 3D viewpoint and pass it to
 * _Compute3DCamera, others build the matrices themselves or start from those of the father.
 * Mirrors and stereo eyes read the viewpoint that the father stored, widened and derived records
 * read the father's camera, so a father has to be computed before its children. The eye number
 * isn't passed as an argument but travels through the shared m_Info, by which _Compute3DCamera
 * chooses the size of the picture.
 */
#include "cameras/vNECameraComputer.h"

#include <Arbor/CustomPassManager.h>
#include <Arbor/Kel2DViewpoint.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewpointFactory.h>
#include <Arbor/l_KelSupport.h>

#include <algorithm>
#include <vector>

#include "cameras/vNECameraEntry.h"
#include "cameras/vNECameraFrustum.h"
#include "cameras/vNECameraSet.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using EType = vNECameraEntry::EType;
using vMatrix = vNECameraSet::vMatrix;

// 1 to 4, 0 for the other types.
int GetEye(EType type) {
    // Relies on the four stereo types following one another in the enumeration: StereoLeft gives 0
    // + 1 = 1 and the last of them 4. Reordering the types would silently change the eye numbers.
    const int eye = static_cast<int>(type) - static_cast<int>(EType::StereoLeft) + 1;
    return eye >= 1 && eye <= 4 ? eye : 0;
}

vMatrix ToMatrix(const Kel4x4Matrix& matrix) {
    vMatrix result;
    matrix.GetMatrix(result.Data());
    return result;
}

// The camera alone: a record must not keep the scene's reps alive until the next change.
void CopyWithoutReps(Kel3DViewpoint& out, const Kel3DViewpoint& viewpoint) {
    out = viewpoint;
    // The assignment brings the reps along, so those of an empty viewpoint are put over them
    // afterwards. _Compute3DCamera borrows the reps again for as long as it needs them.
    out._CopyRep(Kel3DViewpoint());
}

}  // namespace

void vNECameraComputer::Compute(vNECameraEntry& entry) {
    // The view info is shared by all records, so the number that an earlier stereo eye left must
    // go first. Otherwise a mirror computed after an inner eye would take the inner picture's size
    // in _Compute3DCamera.
    m_Info.m_Eye = 0;
    const vNECameraEntry* const father = entry.m_BuildData.m_FatherEntry;
    switch (entry.m_Type) {
        case EType::None:
        // The matrices of a manual camera were set when the text was read; computing anything here
        // would overwrite them.
        case EType::Manual:
        case EType::Shadow:  // placed when the lights are known
            return;
        case EType::Viewpoint:
            return _ComputeViewpoint(entry);
        case EType::Voxel:
            return _ComputeVoxel(*entry.m_Camera);
        case EType::CustomPassCamera:
            return _ComputeCustom(entry);
        case EType::ViewpointInnerEye:
            m_Info.m_Eye = 3;
            _ComputeViewpoint(entry);
            entry.m_Camera->ComputeScreenSpaceOffsetMatrix(father ? father->m_Camera.Get() : nullptr);
            break;
        default:
            break;
    }
    // The helpers called from the second switch take the father by reference, so this test has to
    // stay before it.
    if (father == nullptr) {
        return;
    }
    switch (entry.m_Type) {
        case EType::GroundMirror:
            return _ComputeMirror(entry, *father);
        case EType::StereoLeft:
        case EType::StereoRight:
        case EType::StereoInnerLeft:
        case EType::StereoInnerRight:
            return _ComputeStereoEye(entry, *father);
        case EType::WidenCulling:
            return _ComputeWidened(entry, *father);
        default:
            return _ComputeDerived(entry, *father);
    }
}

void vNECameraComputer::_ComputeViewpoint(vNECameraEntry& entry) {
    // Only a 3D viewpoint is stored in the record. With a 2D one m_Viewpoint keeps its former
    // value and just the camera is set.
    if (const auto* const spatial = KelSysDynamicCast<Kel3DViewpoint>(&m_Viewpoint)) {
        CopyWithoutReps(entry.m_Viewpoint, *spatial);
        _Compute3DCamera(*entry.m_Camera, entry.m_Viewpoint);
    } else {
        _Compute2DCamera(*entry.m_Camera);
    }
}

void vNECameraComputer::_ComputeMirror(vNECameraEntry& entry, const vNECameraEntry& father) {
    vCamera& camera = *entry.m_Camera;
    _Mirror(entry.m_Viewpoint, father.m_Viewpoint);
    _Compute3DCamera(camera, entry.m_Viewpoint);
    // Must follow _Compute3DCamera, which sets the m_View used here. Read from right to left, the
    // product takes a world point into the mirrored viewer's space and from there to the world by
    // the father's matrix.
    vMatrix::MultiplyAB(camera.m_ReferenceMatrix, ToMatrix(father.m_Viewpoint.GetMatrix()), camera.m_View);
    camera.ComputeScreenSpaceOffsetMatrix(father.m_Camera.Get());
}

void vNECameraComputer::_ComputeStereoEye(vNECameraEntry& entry, const vNECameraEntry& father) {
    const int eye = GetEye(entry.m_Type);
    // The number must be in the view info before _Compute3DCamera runs, because that asks the info
    // whether this is an inner eye.
    m_Info.m_Eye = static_cast<uint32_t>(eye);
    KelViewpointFactory::CreateStereoViewpoint(entry.m_Viewpoint, father.m_Viewpoint, eye,
                                               m_Info.m_StereoMode, m_Info.m_StereoParameter);
    _Compute3DCamera(*entry.m_Camera, entry.m_Viewpoint);
    entry.m_Camera->m_Eye = static_cast<uint8_t>(eye);
    entry.m_Camera->ComputeScreenSpaceOffsetMatrix(father.m_Camera.Get());
}

void vNECameraComputer::_ComputeWidened(vNECameraEntry& entry, const vNECameraEntry& father) {
    const float rate =
        m_Viewpoint.Is3D() ? KelViewportServices::ComputeWidenRate(&m_Support, &m_Viewpoint) : -1;
    vMatrix projection = father.m_Camera->m_UnjitteredProjection;
    // A 2D viewpoint has the rate -1 and keeps the father's projection. Elements 0 and 5 scale x
    // and y: with a rate of 1.25 a scale of 2 becomes 1.6, and 1.25 times as much fits across the
    // picture.
    if (rate > 0) {
        projection[0] /= rate;
        projection[5] /= rate;
    }
    SetCameraFromViewProj(*entry.m_Camera, father.m_Camera->m_View, projection);
}

void vNECameraComputer::_ComputeVoxel(vCamera& camera) const {
    const auto& box = m_Data.m_VoxelAOBox;
    const vNECameraSet::vVector minimum(box[0], box[1], box[2]);
    vNECameraSet::vVector maximum(box[3], box[4], box[5]);
    // An axis without an extent would end in a zero projection matrix, so a box from 3 to 3 is
    // taken as 3 to 4.
    for (int axis = 0; axis < 3; ++axis) {
        if (maximum[axis] == minimum[axis]) {
            maximum[axis] += 1;
        }
    }
    // Looks at the box along x, from one unit before it.
    const vNECameraSet::vVector center = (minimum + maximum) * 0.5;
    const vNECameraSet::vVector half = (maximum - minimum) * 0.5;
    vMatrix view;
    vMatrix projection;
    vNECameraSet::ComputeLookAtMatrix(view, {minimum.x - 1, center.y, center.z}, center, {0, 0, 1});
    // Near and far plane touch the box. With x from 2 to 6 the eye is at x = 1, the near plane at
    // distance 1 meets x = 2, and the far plane at 6 - 2 + 1 = 5 meets x = 6. Looking along x with
    // z up, the picture's width runs along y and its height along z.
    vNECameraSet::ComputeOrthographicProjection(projection, -half.y, half.y, -half.z, half.z, 1,
                                                maximum.x - minimum.x + 1);
    SetCameraFromViewProj(camera, view, projection);
}

void vNECameraComputer::_ComputeCustom(vNECameraEntry& entry) {
    const auto manager = m_Support.GetLetter()->GetCustomPassManager();
    const CustomPassCamera* const custom = manager ? manager->GetCamera(entry.m_CustomCameraId) : nullptr;
    if (custom == nullptr || custom->GetViewpoint() == nullptr) {
        return;
    }
    // The host places its camera anew for each step between the main picture and this one.
    std::vector<const vNECameraEntry*> ancestors;
    // Collects from the nearest father up to the root; the loop below walks the list backwards, so
    // that the host hears of the main picture first and of the closest step last.
    for (const vNECameraEntry* father = entry.m_BuildData.m_FatherEntry; father;
         father = father->m_BuildData.m_FatherEntry) {
        ancestors.push_back(father);
    }
    Kel3DViewpoint previous;
    Kel3DViewpoint current = *custom->GetViewpoint();
    bool isPlaced = false;
    const auto notify = [&](CustomPassManager::EReason reason) {
        // The |= evaluates the call in any case, so the host is told of later steps even after it
        // has returned true once. What current holds after the call becomes the start of the next
        // step.
        isPlaced |= manager->NotifyCamera(entry.m_CustomCameraId, &previous, &current, reason);
        previous = current;
    };
    for (auto ancestor = ancestors.rbegin(); ancestor != ancestors.rend(); ++ancestor) {
        const EType type = (*ancestor)->m_Type;
        if (type == EType::Viewpoint || type == EType::ViewpointInnerEye) {
            // Only previous is replaced here. At the first step current still holds the host's
            // custom viewpoint, while the mirror and stereo steps below derive current from
            // previous.
            previous = (*ancestor)->m_Viewpoint;
            notify(CustomPassManager::eViewpoint);
        } else if (type == EType::GroundMirror) {
            _Mirror(current, previous);
            notify(CustomPassManager::eMirror);
        } else if (type == EType::StereoLeft || type == EType::StereoRight) {
            const bool isLeft = type == EType::StereoLeft;
            KelViewpointFactory::CreateStereoViewpoint(current, previous, isLeft ? 1 : 2, m_Info.m_StereoMode,
                                                       m_Info.m_StereoParameter);
            notify(isLeft ? CustomPassManager::eLeft : CustomPassManager::eRight);
        }
    }
    // When no call has returned true, the mirrored and stereo viewpoints made on the way are
    // dropped and the host's viewpoint is used unchanged.
    entry.m_Viewpoint = isPlaced ? current : *custom->GetViewpoint();
    _Compute3DCamera(*entry.m_Camera, entry.m_Viewpoint);
}

void vNECameraComputer::_ComputeDerived(vNECameraEntry& entry, const vNECameraEntry& father) {
    vCamera& camera = *entry.m_Camera;
    const vCamera& source = *father.m_Camera;
    vMatrix view = source.m_View;
    // ApplyJitter shifts derived cameras by itself, so a shift still contained in the father's
    // projection would count twice.
    vMatrix projection = source.m_UnjitteredProjection;
    // A background keeps the father's view and ignores the record's own matrix.
    if (entry.m_Type != EType::Background) {
        vMatrix::MultiplyAB(view, view, entry.m_Matrix);
    } else if (source.m_ProjectionMode == 1) {
        projection =
            ComputeBackgroundProjection(view, projection, source.GetPosition(), m_Data.m_FocusDistance);
    }
    camera.m_Eye = source.m_Eye;
    // When both values of the father are 0 there is nothing to inherit, and the camera keeps its
    // own.
    if (source.m_SagPrecision != 0 || source.m_ScaledSagPrecision != 0) {
        camera.m_SagPrecision = source.m_SagPrecision;
        camera.m_ScaledSagPrecision = source.m_ScaledSagPrecision;
    }
    SetCameraFromViewProj(camera, view, projection);
}

void vNECameraComputer::_Compute3DCamera(vCamera& camera, const Kel3DViewpoint& viewpoint) const {
    const bool isInner = m_Info.IsInnerEye();
    // The inner size counts only if both sides are positive; 800 by 0 falls back to the whole
    // support. An inner eye's ratio comes from the chosen size, so 1600 by 800 gives 2, while
    // other cameras use the ratio of the view info.
    const bool hasInnerSize = m_Info.m_InnerSupportSize.m_Width > 0 && m_Info.m_InnerSupportSize.m_Height > 0;
    const vNECameraViewInfo::vSize& inner = hasInnerSize ? m_Info.m_InnerSupportSize : m_Info.m_SupportSize;
    const auto width = static_cast<float>(isInner ? inner.m_Width : m_Info.m_ViewportRect.m_Width);
    const auto height = static_cast<float>(isInner ? inner.m_Height : m_Info.m_ViewportRect.m_Height);
    const float mmPerUnit = isInner ? m_Info.m_InnerMMPerUnit : m_Info.m_MMPerUnit;
    const float ratio = isInner && height > 0 ? width / height : m_Info.m_RatioWH;

    // Works on a copy, since the viewpoint may belong to a record that holds no reps. The copy
    // gets those of the host's viewpoint and drops them when the function ends.
    Kel3DViewpoint bounded(viewpoint);
    bounded._CopyRep(m_Viewpoint);
    // Near and far plane have to be set before GetFrustum reads them together with the sides.
    bounded.SetNearFar(width, height, mmPerUnit, m_Data.m_GroundBounds, m_Bounds);
    bounded.ComputePerspectiveTranslation();
    float left, right, bottom, top, nearPlane, farPlane;
    bounded.GetFrustum(width, height, mmPerUnit, ratio, left, right, bottom, top, nearPlane, farPlane);
    SetCameraFromFrustum(camera, m_Info,
                         {left, right, bottom, top, nearPlane, farPlane, bounded.GetProjectionType(),
                          ToMatrix(bounded.GetMatrix()), ToMatrix(bounded.GetObliqueMatrix())});
    camera.m_SagPrecision = m_Info.m_SagPrecision;
    camera.m_ScaledSagPrecision =
        m_Info.m_SagPrecision * bounded.GetScaleFactor(width, height, mmPerUnit, ratio);
}

void vNECameraComputer::_Compute2DCamera(vCamera& camera) const {
    auto* const viewpoint = KelSysDynamicCast<Kel2DViewpoint>(&m_Viewpoint);
    double left = 0, right = 0, bottom = 0, top = 0;  // without a viewport
    const auto width = static_cast<float>(m_Info.m_ViewportRect.m_Width);
    const auto height = static_cast<float>(m_Info.m_ViewportRect.m_Height);
    if (viewpoint && width > 0 && height > 0) {
        viewpoint->UpdateMatrices(&m_Info, m_Info.m_RatioWH, width, height, m_Info.m_MMPerUnit);
        // Not from Get2DViewport, whose floats are too coarse in national coordinates.
        const KelMathPoint2D first = viewpoint->UnprojectFromPixels({0, 0}, {0, 0, width, height});
        const KelMathPoint2D last = viewpoint->UnprojectFromPixels({width, height}, {0, 0, width, height});
        left = first.x, right = last.x, bottom = first.y, top = last.y;
    }
    vMatrix projection;
    // Equal sides at this point mean that there is no viewport, and the projection stays as
    // constructed. Sides that become equal only by the narrowing still reach
    // ComputeOrthographicProjection, which then gives the zero matrix.
    if (left != right && bottom != top) {
        // A view beside the support shows nothing.
        m_Info.NarrowToSubViewport(left, right, bottom, top);
        vNECameraSet::ComputeOrthographicProjection(projection, left, right, bottom, top, -20, 20);
    }
    SetCameraFromViewProj(camera, {}, projection);
}

void vNECameraComputer::_Mirror(Kel3DViewpoint& out, const Kel3DViewpoint& viewpoint) const {
    const vMatrix& ground = m_Data.m_GroundWorldMatrix;
    vMatrix toGround;
    vMatrix::Invert(toGround, ground);
    vMatrix mirror;
    mirror[10] = -1;
    // Together the two products take a point into the ground's space, flip its z there and bring
    // it back. For a level ground at height 2, a point at height 5 is 3 above it, becomes -3 and
    // ends at height -1.
    vMatrix::MultiplyAB(mirror, ground, mirror);
    vMatrix::MultiplyAB(mirror, mirror, toGround);

    const auto mirrorPoint = [&mirror](const KelMathPoint& point) {
        const auto p = mirror.TransformPoint({point.x, point.y, point.z});
        return KelMathPoint(p.x, p.y, p.z);
    };
    const auto mirrorDirection = [&mirror](const KelMathDirection& direction) {
        const auto d = mirror.TransformDirection({direction.x, direction.y, direction.z});
        return KelMathDirection(d.x, d.y, d.z);
    };
    // Read first: `out` may be the viewpoint.
    const KelMathPoint origin = mirrorPoint(viewpoint.GetOrigin());
    const KelMathPoint target = mirrorPoint(viewpoint.GetTarget());
    const KelMathDirection up = mirrorDirection(viewpoint.GetUpVector());
    const KelMathDirection projection = mirrorDirection(viewpoint.GetProjectionDirection());
    out = viewpoint;
    out.SetOrigin(origin);
    out.SetTarget(target);
    out.SetUpVector(up);
    if (viewpoint.HasProjectionDirection()) {
        out.SetProjectionDirection(projection);
    }
    // A reflection swaps left-handed and right-handed axes, so the mode is turned over; mirroring
    // twice restores it.
    out.SetIndirectAxisMode(!viewpoint.IsIndirectAxisMode());
}
