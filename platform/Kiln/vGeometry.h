#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Kiln/vNEComputeTask.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vRenderable.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <vector>

class vMaterial;

// Renderable made of groups, one per filter: draws by material, and coarser levels of detail. Setters and
// getters take an index out of range without harm: it names a scratch place.
class vGeometry : public vRenderable {
public:
    struct Entry {
        ONK::vSmartPtr<vMaterial> m_Material;
        uint32_t m_StateOverride = 0;  // vStatesOverride
        vRstAction m_Action = 0;
        std::vector<vPrimitive*> m_Primitives;
        uint32_t m_GeometryId = 0;
        uint8_t m_Priority = 0;
    };
    struct Level : Entry {
        float m_Sag = 0;  // from here on the level replaces the finer one
    };
    struct Group {
        uint64_t m_Mask = 0;
        std::vector<Entry> m_Entries;
        std::vector<Level> m_Levels;
    };

    static vGeometry* CreateInstance() { return new vGeometry; }
    // Stands for "not built yet"; one for the process.
    static vGeometry* GetEmptyGeometry();

    ~vGeometry() override;

    // Pushes the finest level of each group that the current pass lets through.
    void Push(vPushContext& context, vNode3D* node) override;
    uint64_t GetSizeInBytes() override;
    void UnPrepareRT() override;

    // f: group, m: material in it, l: level of detail
    virtual void SetFilterCount(uint32_t count);
    virtual void SetFilterValue(uint32_t f, uint64_t mask);
    virtual void SetMaterialCount(uint32_t f, uint32_t count);
    virtual void SetMaterial(uint32_t f, uint32_t m, vMaterial* material);
    virtual void SetStateOverride(uint32_t f, uint32_t m, uint32_t statesOverride);
    virtual void SetPrimitiveCount(uint32_t f, uint32_t m, uint32_t count);
    virtual void SetPriority(uint32_t f, uint32_t m, uint8_t priority);
    virtual void SetRasterizerAction(uint32_t f, uint32_t m, vRstAction action);
    virtual void SetGeometryID(uint32_t f, uint32_t m, uint32_t id);
    virtual void SetLODMaterial(uint32_t f, uint32_t l, vMaterial* material);
    virtual void SetLODGeometryID(uint32_t f, uint32_t l, uint32_t id);
    virtual void SetLODPriority(uint32_t f, uint32_t l, uint8_t priority);
    virtual void SetLODSag(uint32_t f, uint32_t l, float sag);
    virtual void SetLODStateOverride(uint32_t f, uint32_t l, uint32_t statesOverride);
    virtual void SetLODRasterizerAction(uint32_t f, uint32_t l, vRstAction action);
    virtual void SetLODPrimitiveCount(uint32_t f, uint32_t l, uint32_t count);
    // Of the finest level.
    virtual void ComputeTrianglesAndPrimCount(uint32_t& triangles, uint32_t& primitives) const;

    vPrimitive*& GetPrimitive(uint32_t f, uint32_t m, uint32_t n);
    vPrimitive*& GetLODPrimitive(uint32_t f, uint32_t l, uint32_t n);
    void SetLODCount(uint32_t f, uint32_t count);

    // Keeps shared primitives alive.
    void AddPrimitiveAssemblyReferences(const vPrimitiveAssemblySet& assemblies);
    // Takes over a primitive that was made outside the shared table.
    void OwnPrimitive(vPrimitive* primitive);

    // Word that ranks the geometry's draws. Called with mode 9.
    void UpdateGeomIndex(uint32_t index, uint32_t mode);
    uint32_t GetGeomIndex() const { return m_GeomIndex & 0x3FFFFFFF; }
    uint8_t GetGeomIndexHigh() const { return static_cast<uint8_t>(m_GeomIndex >> 30); }

    const std::vector<Group>& GetGroups() const { return m_Groups; }
    // Only the groups: their primitives may still be drawn from records made of them.
    void EmptyGroups() { m_Groups.clear(); }

    std::vector<vNEComputeTask*> m_ComputeTasks;  // owned by the subclass that adds them

protected:
    vGeometry() = default;

private:
    void _PushEntry(vPushContext& context, const vNode3D& node, const Entry& entry, float depth) const;
    Entry& _GetEntry(uint32_t f, uint32_t m);
    Level& _GetLevel(uint32_t f, uint32_t l);
    Group& _GetGroup(uint32_t f);

    std::vector<Group> m_Groups;
    uint32_t m_GeomIndex = 0;
    vPrimitiveAssemblySet m_Assemblies;
    std::vector<std::unique_ptr<vPrimitive>> m_OwnPrimitives;
};
