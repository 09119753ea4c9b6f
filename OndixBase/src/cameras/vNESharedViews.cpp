/*
 * Finds the 3D views of a support that show the same points at the same pixels and derives from
 * that which depths a view uses. GetDepthsOfOthers encloses the near and far planes of the other
 * views that share the camera, and ChooseDepths picks how the view treats the depth buffer. Both
 * walk the support's list in its order, as views before the given one count differently from those
 * after it.
 */
#include "cameras/vNESharedViews.h"

#include <Arbor/KelSupport.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "cameras/vNECameraSet.h"

namespace {

using vRect = vNECameraViewInfo::vRect;

KelViewportRectangle GetPlace(const KelSupport& support, const KelViewpoint& viewpoint) {
    const vRect rect = vNECameraViewInfo::ReadViewport(support, viewpoint);
    return {static_cast<float>(rect.m_X), static_cast<float>(rect.m_Y), static_cast<float>(rect.m_Width),
            static_cast<float>(rect.m_Height)};
}

// Whether both views show all points at the same pixels.
bool ShareCamera(const KelSupport& support, const Kel3DViewpoint& one, const Kel3DViewpoint& other) {
    const KelViewportRectangle place = GetPlace(support, one);
    const KelViewportRectangle otherPlace = GetPlace(support, other);
    const auto& [x, y, width, height] = place;
    // Takes corners at depth 0 and at depth 1, one of them at both, so cameras that agree in a
    // single plane don't pass.
    const KelMathPoint corners[] = {{x, y, 0}, {x + width, y, 0}, {x, y + height, 1}, {x + width, y, 1}};
    return std::ranges::all_of(corners, [&](const KelMathPoint& corner) {
        const KelMathPoint pixel = other.ProjectToPixels(one.UnprojectFromPixels(corner, place), otherPlace);
        // The corners include the viewport's offset, so equal cameras in shifted viewports don't
        // match. Half a pixel leaves room for rounding.
        return std::hypot(pixel.x - corner.x, pixel.y - corner.y) < 0.5;
    });
}

// Views that merely touch don't overlap: with x from 0 to 100 and from 100 to 200, 100 < 100
// fails.
bool Overlap(const KelViewportRectangle& one, const KelViewportRectangle& other) {
    return one.m_X < other.m_X + other.m_Width && other.m_X < one.m_X + one.m_Width &&
           one.m_Y < other.m_Y + other.m_Height && other.m_Y < one.m_Y + one.m_Height;
}

// Held, because the host may let go of one when it is asked for its projection.
std::vector<KelReference<Kel3DViewpoint>> GetViews(const KelSupport& support) {
    std::vector<KelReference<Kel3DViewpoint>> views;
    for (KelViewpoint* const each : support.GetListOfViewpoint()) {
        if (auto* const view = KelSysDynamicCast<Kel3DViewpoint>(each)) {
            views.emplace_back(view);
        }
    }
    return views;
}

// Instead of those that all views draw to.
bool HasOwnDepths(const KelSupport& support, const Kel3DViewpoint& viewpoint) {
    return !viewpoint.IsMain3DViewpoint() &&
           vNEPassSystemFactory::GetSampleCount(support, viewpoint.GetAAMode()) > 1;
}

}  // namespace

Kel3DViewpoint::Depths vNESharedViews::GetDepthsOfOthers(const KelSupport& support,
                                                         const Kel3DViewpoint& viewpoint, float width,
                                                         float height) {
    Kel3DViewpoint::Depths depths;
    bool isEarlier = true;
    for (const auto& other : GetViews(support)) {
        if (other.Get() == &viewpoint) {
            isEarlier = false;
        } else if (ShareCamera(support, *other, viewpoint)) {
            // The planes of an earlier one are those of this frame, and may enclose a ground.
            depths.Enclose(isEarlier ? Kel3DViewpoint::Depths{other->GetNearPlane(), other->GetFarPlane()}
                                     : other->GetDepths(width, height, support.GetMMInSupportUnit(),
                                                        vNECameraSet::_ComputeSceneBounds(*other)));
        }
    }
    // Still as constructed if no other view shares the camera.
    return depths;
}

vNEPassSystemFactory::EDepths vNESharedViews::ChooseDepths(const KelSupport& support,
                                                           const KelViewpoint& viewpoint) {
    using enum vNEPassSystemFactory::EDepths;
    const auto* const shown = KelSysDynamicCast<Kel3DViewpoint>(&viewpoint);
    if (shown == nullptr) {
        return eCommon;
    }
    const bool hasOwnDepths = HasOwnDepths(support, *shown);
    bool isAboveOthers = false;
    for (const auto& earlier : GetViews(support)) {
        if (earlier.Get() == shown) {
            break;
        }
        // A view without depths of its own passes over earlier ones that have their own, since
        // those didn't draw to the common depths.
        if ((hasOwnDepths || !HasOwnDepths(support, *earlier)) && ShareCamera(support, *earlier, *shown)) {
            // The first match decides. If C overlaps A and then matches B here, it gets eApart,
            // unless B is the main view and C has no depths of its own.
            return hasOwnDepths || (isAboveOthers && !earlier->IsMain3DViewpoint()) ? eApart : eCommon;
        }
        isAboveOthers |= Overlap(GetPlace(support, *earlier), GetPlace(support, *shown));
    }
    // No earlier view matched, so depths below this view belong to other cameras and can't be
    // compared with its own.
    return isAboveOthers ? eClear : eCommon;
}
