#pragma once
#include <Arbor/KelClippingFilters.h>
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelDrawnLook.h>
#include <Arbor/KelGraphicAttributeSet.h>
#include <Arbor/KelPooledDisplayList.h>

#include <optional>

// How reps are drawn anew in each frame, wherever no engine retains them: highlighted, on top, listed in a
// viewpoint, or in one whose scene the host draws itself. KelRep::FillDisplayList asks for it.
namespace KelRepDisplay {

// --- The look ---

// The view mode for where there are no wireframes.
uint32_t FillWireframe(uint32_t viewMode);
bool IsShown(const KelCulledPlace::State& place, const KelPartView& view);
// look: that of the place, or another one
KelPartFeatures GetFeatures(const KelCulledPlace::State& place, const RurSGAttributesFeature& look);
KelGraphicAttributeSet GetColor(const KelDrawnPart& part, const KelDrawnLook& look);
// The display list that a draw of the kind belongs to. None for what the passes of such a view leave out.
std::optional<KelDLElementType> ChooseElementType(const KelDrawnPart& part, const KelPartView& view,
                                                  const KelDrawnLook& look, KelDrawnKind kind,
                                                  const KelShownMaterial& material);

// --- Clipping ---

KelClippingPlaneBlock GetClippingPlanes(const KelCulledSections::List& sections, const KelDrawnPart& part,
                                        const KelDrawnLook& look);

}  // namespace KelRepDisplay
