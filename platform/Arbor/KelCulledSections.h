#pragma once
#include <Arbor/KelClippingFilters.h>
#include <Arbor/KelDrawnSection.h>

#include <map>
#include <memory>
#include <utility>
#include <vector>

class KelSupport;
struct RurSGSceneFeatures;

// Planes of the host, and which draws of a part they cut.
struct KelCulledSection {
    KelDrawnSection m_Rules;
    KelClippingPlaneBlock m_Planes;
    bool m_CapsAll = false;  // also what other sections cut open
};

// What cuts the parts of a frame while the host may go on with its sections. Places that are cut by the same
// ones share a copy, as a scene can have many of both. Main thread.
class KelCulledSections {
public:
    using List = std::vector<KelCulledSection>;

    // support: may be null
    explicit KelCulledSections(const KelSupport* support);

    // The support's own section, then what the filters name in the scene. Both may be null.
    std::shared_ptr<const List> Get(const RurSGSceneFeatures* scene, const RurSGFilterFeature* filters);

private:
    List m_OfSupport;
    std::map<std::pair<const RurSGSceneFeatures*, const RurSGFilterFeature*>, std::shared_ptr<const List>>
        m_Lists;
};
