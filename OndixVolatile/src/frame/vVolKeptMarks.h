#pragma once
#include <Arbor/KelRep.h>

#include <memory>
#include <vector>

class KelSupport;
class KelViewpoint;
class vPushContext;
struct vPassProgram;

// Knows the map of the selected parts that the newest frame leaves. While only highlights change, as when the
// pointer moves over the scene, the next frame with the same selection lays that map over the picture again
// and draws none of it. Owned by the viewpoint's vVolCS. Main thread.
class vVolKeptMarks {
public:
    // For a frame that comes next after the last one. True when it needs no new map: then the passes that
    // would draw it are marked as kept, and nobody has to cull the selection.
    bool Keep(vPushContext& context, const KelSupport& support, KelViewpoint& viewpoint);
    // The last frame isn't drawn, or not in the usual way.
    void Forget();

    // Whether the last frame's map may be kept once it is known that it only shows parts whose changes are
    // reported.
    bool IsUndecided() const { return m_Program != nullptr && !m_MayStay; }
    void LetStay() { m_MayStay = true; }

private:
    std::shared_ptr<const vPassProgram> m_Program;  // that draws the map; null: none to be kept
    std::vector<vCycleBreakerWeakRefPointer> m_Selection;
    bool m_MayStay = false;
};
