#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelRep.h>

#include <cstdint>
#include <memory>
#include <unordered_map>

class MeshBorders;

// The sides of shafts, pipes and springs, which line drawings lack without it: where round faces turn away
// from the viewer. They look as the edges of their part do.
//
//     viewpoint->AddRep(KelReference<Outlines>::Adopt(new Outlines(*viewpoint)).Get());
//     support.m_Settings.m_ViewMode = eKelViewHiddenLines | eKelViewEdges | eKelViewOutlines;
//
// A picture takes some 2 ms longer for 100,000 triangles, the first one of a million a second.
class Outlines : public KelRep {
public:
    // Of the meshes in the view's scene. Each view has a rep of its own, which goes by its camera.
    explicit Outlines(const Kel3DViewpoint& view) : m_View(view) {}

    void FillDisplayList(KelPooledDisplayList& displayList) const override;

protected:
    bool _MayDrawItself() const override { return false; }  // the scene has the bounds

private:
    const Kel3DViewpoint& m_View;
    // By the versions of the meshes; null for those that were hidden so far.
    mutable std::unordered_map<uint64_t, std::shared_ptr<const MeshBorders>> m_Borders;
};
