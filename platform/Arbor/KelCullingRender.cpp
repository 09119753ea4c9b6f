/*
 * Walks the reps of each viewpoint and lets them fill a display list, which the viewpoint then
 * takes over. Draw handles the listed reps first, then the places left by observers, then the
 * scene's roots. _CullListed finds where a listed rep stands, _Cull goes down through its
 * children, and _CullAlone collects the entries of a single rep and ties them to their place and
 * mark. Observers have to be registered before Draw for their places to be included.
 */
#include <Arbor/KelCulledPlace.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelViewpoint.h>
#include <Arbor/KelVizBasePathElementRep.h>

#include <algorithm>
#include <array>
#include <iterator>

const KelMetaClass* KelRepRender::MetaObject() {
    static const KelMetaClass meta("KelRepRender", KelRender::MetaObject());
    return &meta;
}

const KelMetaClass* KelCullingRender::MetaObject() {
    static const KelMetaClass meta("KelCullingRender", KelRepRender::MetaObject());
    return &meta;
}

void KelCullingRender::RegisterObserverForCompiledRep(uint64_t key) {
    KelRepRender::RegisterObserverForCompiledRep(key);
    // Places add up over several observers and are not cleared by Draw, so each viewpoint gets
    // them.
    std::ranges::move(reinterpret_cast<const RurSGOccurrenceObserver*>(key)->GetPlacesLeftToHost(),
                      std::back_inserter(m_LeftPlaces));
}

void KelCullingRender::Draw(const list<KelViewpoint>& viewpoints, int, float) {
    for (KelViewpoint* viewpoint : viewpoints) {
        KelDisplayListPool* pool = viewpoint->GetDisplayListPool();
        auto displayList = pool ? pool->Take() : std::make_unique<KelPooledDisplayList>();
        const MarkColors colors = _ShowsHidden() ? _GetMarkColors(*viewpoint) : MarkColors();
        // The last one of highlighted reps only has their bounds.
        constexpr uint32_t kMost = KelMark::kMostOutlines + 1;
        static_assert(kMost <= UINT8_MAX, "the map of highlighted elements has a byte for the number");
        const bool haveOutlines = _ShowsHidden() && viewpoint->GetRepList().GetCount() <= kMost;
        KelMark mark;
        const auto cullList = [&](const list<KelRep>& reps) {
            for (const KelRep* rep : reps) {
                const auto own = colors.m_Own.find(rep);
                mark.m_Color = own != colors.m_Own.end() ? own->second : colors.m_Usual;
                // Adds 1 or 0: with outlines each listed rep gets the next number, without them
                // the number stays as it began.
                mark.m_Outline += haveOutlines;
                _CullListed(*rep, *viewpoint, mark, *displayList);
            }
        };
        cullList(viewpoint->GetRepList());
        cullList(viewpoint->GetDialogRepList());
        if (!m_FurtiveDisabled) {
            cullList(viewpoint->GetFurtiveRepList());
        }
        // Where the engine retains the scene, that is the first one. It leaves some reps out.
        for (const Place& place : m_LeftPlaces) {
            _CullAlone(place, *displayList);
        }
        // Root 0 is skipped when a compiled rep is to be ignored, as the retained scene stands for
        // it. The first null root ends the loop.
        for (uint32_t i = GetIgnoreCompiledRep() != 0 ? 1 : 0;
             const KelRep* const root = viewpoint->GetRootRep(i); ++i) {
            _Cull(*root, nullptr, *displayList);
        }
        viewpoint->AddFilledDisplayList(displayList.release());
    }
}

void KelCullingRender::_CullListed(const KelRep& rep, const KelViewpoint& viewpoint, KelMark mark,
                                   KelPooledDisplayList& displayList) const {
    if (const auto* const element = KelSysDynamicCast<KelVizBasePathElementRep>(&rep)) {
        if (element->IsInvalidDraw()) {
            return;  // its reps may be gone
        }
        const KelRep* last = nullptr;
        Place above;
        // The path already tells the place, so no parents are searched. For a path A, B, C the
        // chain becomes B within A, and C is culled below it with its children.
        for (const KelRep* const next : element->GetPath().m_Reps) {
            if (last != nullptr) {
                above = std::make_shared<KelCulledPlace>(*last, above, _ShowsHidden());
            }
            last = next;
        }
        if (last != nullptr) {
            _Cull(*last, above, displayList, mark);
        }
        return;
    }
    std::vector<Place> shown;
    std::vector<Place> others;
    _ForEachPlaceAbove(rep, viewpoint, [&](const Place& above, bool isShown) {
        (isShown ? shown : others).push_back(above);
    });
    // A highlighted rep that stands nowhere in the viewpoint's scene is marked as over the scene.
    // The other places are used just in that case.
    mark.m_IsOverScene = _ShowsHidden() && shown.empty();
    for (const Place& above : shown.empty() ? others : shown) {
        _Cull(rep, above, displayList, mark);
    }
}

// Goes up to the tops and builds the places on the way back, calling the function once for each
// route. Whether a route is shown is settled at its upper end and handed down. A top of the
// viewpoint ends the search even if something holds it, and has a null place above.
void KelCullingRender::_ForEachPlaceAbove(const KelRep& rep, const KelViewpoint& viewpoint,
                                          const PlaceFunction& function) const {
    const bool isShown = viewpoint.IsTop(rep);
    bool isTop = true;
    if (!isShown) {
        rep.ForEachParent([&](const KelRep& parent) {
            isTop = false;
            _ForEachPlaceAbove(parent, viewpoint, [&](const Place& above, bool isAboveShown) {
                function(std::make_shared<KelCulledPlace>(parent, above, _ShowsHidden()), isAboveShown);
            });
        });
    }
    if (isTop) {
        function(nullptr, isShown);
    }
}

// The children share this one place as their holder, so a chain is not copied for each of them.
void KelCullingRender::_Cull(const KelRep& rep, const Place& above, KelPooledDisplayList& displayList,
                             const KelMark& mark) const {
    const Place place = std::make_shared<KelCulledPlace>(rep, above, _ShowsHidden());
    _CullAlone(place, displayList, mark);
    rep.ForEachChild([&](const KelRep& child) { _Cull(child, place, displayList, mark); });
}

void KelCullingRender::_CullAlone(const Place& place, KelPooledDisplayList& displayList,
                                  const KelMark& mark) {
    // The sizes before the rep fills the list tell its own entries from earlier ones: if a type
    // had 4 and now has 6, entries 4 and 5 are new and 4 begins the rep.
    std::array<size_t, eDLElementTypeCount> counts;
    std::ranges::transform(displayList.m_Entries, counts.begin(),
                           [](const auto& list) { return list.size(); });
    // Set just while the rep fills the list, so that code called from there can see the place.
    displayList.m_Place = place;
    place->GetRep().FillDisplayList(displayList);
    displayList.m_Place = nullptr;
    displayList.m_Places.push_back(place);
    for (size_t type = 0; type < counts.size(); ++type) {
        auto& entries = displayList.m_Entries[type];
        for (size_t i = counts[type]; i < entries.size(); ++i) {
            entries[i].m_BeginsRep = i == counts[type];
            entries[i].m_Mark = mark;
            // Entries that were given a place of their own while filling keep it.
            if (!entries[i].m_IsPlaced) {
                entries[i].m_Place = place;
            }
        }
    }
}
