#pragma once
#include <Arbor/KelRep.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>

#include <memory>
#include <unordered_map>
#include <vector>

// What the drawable below makes of a mesh.
struct KelOwnDrawing {
    // Null once the data was dropped: frames that wait may hold the drawing longer.
    std::unique_ptr<vDrawInformation> m_DrawInfo = std::make_unique<vDrawInformation>();
    KelCompositeRing m_Ring;  // the engine's road to what it may unload
    uint64_t m_Version = 0;   // of the mesh
    bool m_IsShown = true;    // a host's own class of drawables may show something else
};

// A drawable for hosts whose scene is made of meshes: draws each one when the renderer first asks for it, and
// anew after it has changed or its data was dropped, as an engine stop does. It serves all other reps too:
// the engine registers one for KelRep when it starts, unless the host has its own.
class KelMeshDrawable : public vIDrawable {
public:
    ~KelMeshDrawable() override;

    void DropDrawableData(KelRep* rep) override;
    // What there is to draw of a mesh is only computed on demand.
    bool UsesDrawInformation(uint32_t /*viewMode*/) override { return false; }
    void ComputeDrawInformation(KelRep* rep, uint32_t instance, vDrawInformation*& drawInfo) override;

    // What is drawn of the mesh now, for a frame that waits while the host may change the mesh. Null for
    // other reps, for a mesh that wasn't drawn yet, and where a drawable of the host has to be asked.
    static std::shared_ptr<const KelOwnDrawing> Share(KelRep& rep);

private:
    std::shared_ptr<KelOwnDrawing> _TakeDrawing(KelRep* rep);
    void _ForgetDeadReps();

    // Those with a drawing, which must end before the engine does.
    std::unordered_map<const KelRep*, vCycleBreakerWeakRefPointer> m_Drawn;
    // Of meshes that have changed, while frames wait that show them as they were.
    std::vector<std::weak_ptr<KelOwnDrawing>> m_Replaced;
    size_t m_NextCleaning = 64;  // of both
};
