#pragma once
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/KelRepRender.h>

#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

class KelCulledPlace;
class KelRep;

// Fills the display lists of viewpoints with what their reps draw anew each frame. A rep that stands
// somewhere in the viewpoint's scene is drawn there, not where another scene or a group that was taken out
// holds it, too. Runs on the culling thread.
class KelCullingRender : public KelRepRender {
public:
    using KelRepRender::KelRepRender;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Adds one display list to each viewpoint.
    void Draw(const ::list<KelViewpoint>& viewpoints, int option = 0, float precision = 0.5f) override;

    // The observer's address. What it leaves to the host now will be drawn.
    void RegisterObserverForCompiledRep(uint64_t key) override;

    void SetEnableVDrawInfo(int on) { m_EnableVDrawInfo = on; }
    int GetEnableVDrawInfo() const { return m_EnableVDrawInfo; }

    // 1 while the render culls pre-highlighted elements.
    uint32_t m_PreHighlightFlag = 0;

protected:
    struct MarkColors {
        std::unordered_map<const KelRep*, KelRurColor> m_Own;  // of single reps
        std::optional<KelRurColor> m_Usual;                    // none: that of all marks
    };
    // Of highlighted reps in the viewpoint's lists.
    virtual MarkColors _GetMarkColors(KelViewpoint& /*viewpoint*/) const { return {}; }

private:
    using Place = std::shared_ptr<const KelCulledPlace>;  // null: nothing holds the rep

    bool _ShowsHidden() const { return m_HighlightOnHidden != 0 || m_PrehighlightOnHidden != 0; }
    void _CullListed(const KelRep& rep, const KelViewpoint& viewpoint, KelMark mark,
                     KelPooledDisplayList& displayList) const;
    void _Cull(const KelRep& rep, const Place& above, KelPooledDisplayList& displayList,
               const KelMark& mark = {}) const;
    // Without what lies below.
    static void _CullAlone(const Place& place, KelPooledDisplayList& displayList, const KelMark& mark = {});
    // Also tells whether the place is in the viewpoint's scene.
    using PlaceFunction = std::function<void(const Place& above, bool isShown)>;
    void _ForEachPlaceAbove(const KelRep& rep, const KelViewpoint& viewpoint,
                            const PlaceFunction& function) const;

    int m_EnableVDrawInfo = 0;
    std::vector<Place> m_LeftPlaces;
};
