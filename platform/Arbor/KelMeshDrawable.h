#pragma once
#include <Arbor/KelRep.h>
#include <Arbor/KelRepDrawInfoServices.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawable.h>

#include <unordered_map>

// What the drawable below makes of a mesh.
struct KelOwnDrawing {
    vDrawInformation m_DrawInfo;
    KelCompositeRing m_Ring;  // the engine's road to what it may unload
    uint64_t m_Version = 0;   // of the mesh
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

private:
    void _ForgetDeadReps();

    // Those with a drawing, which must end before the engine does.
    std::unordered_map<const KelRep*, vCycleBreakerWeakRefPointer> m_Drawn;
    size_t m_NextCleaning = 64;
};
