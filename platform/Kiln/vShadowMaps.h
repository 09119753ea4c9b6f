#pragma once
#include <Kiln/vLampSight.h>
#include <Kiln/vShadowMap.h>

#include <cstdint>
#include <memory>
#include <vector>

class vPushContext;

// The shadow maps of a picture, from the passes that draw them to those that light its parts, which may come
// frames later. Owned by the runtime of its passes. Thread that draws only; the maps may be read by all.
class vShadowMaps {
public:
    using Map = std::shared_ptr<const vShadowMap>;

    // Before the passes of the context run: they draw only what has changed in the maps.
    void FindChanges(vPushContext& context);
    // After the current pass of the context has drawn a part of a map.
    void Add(const vPushContext& context);
    // All of the lamp whose first one has this number: one or several cascades, or the sides of a cube around
    // it. Empty for a lamp without.
    std::vector<Map> Find(int32_t first) const;

private:
    struct Entry {
        std::shared_ptr<vShadowMap> m_Map;  // null before it is drawn
        vLampSight m_Sight;
        bool m_ShowsSight = false;  // the map does

        // In the context that runs
        vLampSight::Passes m_Passes;
        int32_t m_Size = 0;  // texels along a side
        vLampSight::Texels m_Changed;
        bool m_IsCleared = false;  // before the passes. A large assembly goes on in maps of earlier requests.
    };

    static void _FindChanges(vPushContext& context, Entry& entry);

    std::vector<Entry> m_Entries;  // in the order in which they are drawn
};
