#pragma once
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

    // After the current pass of the context has drawn a part of a map.
    void Add(const vPushContext& context);
    // All of the lamp whose first one has this number: one or several cascades, or the sides of a cube around
    // it. Empty for a lamp without.
    std::vector<Map> Find(int32_t first) const;

private:
    std::vector<std::shared_ptr<vShadowMap>> m_Maps;  // null before it is drawn
};
