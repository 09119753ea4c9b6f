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
        std::uint32_t m_StateOverride = 0;  // vStatesOverride
        vRstAction m_Action = 0;
        std::vector<vPrimitive*> m_Primitives;
        std::uint32_t m_GeometryId = 0;
        std::uint8_t m_Priority = 0;
    };
    struct Level : Entry {
        float m_Sag = 0;  // from here on the level replaces the finer one
    };
    struct Group {
        std::uint64_t m_Mask = 0;
        std::vector<Entry> m_Entries;
        std::vector<Level> m_Levels;
    };

    static vGeometry* CreateInstance() { return new vGeometry; }
    // Stands for "not built yet"; one for the process.
    static vGeometry* GetEmptyGeometry();

    ~vGeometry() override;

    // Pushes the finest level of each group that the current pass lets through.
    void Push(vPushContext& context, vNode3D* node) override;
    std::uint64_t GetSizeInBytes() override;
    void UnPrepareRT() override;

    // f: group, m: material in it, l: level of detail
    virtual void SetFilterCount(std::uint32_t count);
    virtual void SetFilterValue(std::uint32_t f, std::uint64_t mask);
    virtual void SetMaterialCount(std::uint32_t f, std::uint32_t count);
    virtual void SetMaterial(std::uint32_t f, std::uint32_t m, vMaterial* material);
    virtual void SetStateOverride(std::uint32_t f, std::uint32_t m, std::uint32_t statesOverride);
    virtual void SetPrimitiveCount(std::uint32_t f, std::uint32_t m, std::uint32_t count);
    virtual void SetPriority(std::uint32_t f, std::uint32_t m, std::uint8_t priority);
    virtual void SetRasterizerAction(std::uint32_t f, std::uint32_t m, vRstAction action);
    virtual void SetGeometryID(std::uint32_t f, std::uint32_t m, std::uint32_t id);
    virtual void SetLODMaterial(std::uint32_t f, std::uint32_t l, vMaterial* material);
    virtual void SetLODGeometryID(std::uint32_t f, std::uint32_t l, std::uint32_t id);
    virtual void SetLODPriority(std::uint32_t f, std::uint32_t l, std::uint8_t priority);
    virtual void SetLODSag(std::uint32_t f, std::uint32_t l, float sag);
    virtual void SetLODStateOverride(std::uint32_t f, std::uint32_t l, std::uint32_t statesOverride);
    virtual void SetLODRasterizerAction(std::uint32_t f, std::uint32_t l, vRstAction action);
    virtual void SetLODPrimitiveCount(std::uint32_t f, std::uint32_t l, std::uint32_t count);
    // Of the finest level.
    virtual void ComputeTrianglesAndPrimCount(std::uint32_t& triangles, std::uint32_t& primitives) const;

    vPrimitive*& GetPrimitive(std::uint32_t f, std::uint32_t m, std::uint32_t n);
    vPrimitive*& GetLODPrimitive(std::uint32_t f, std::uint32_t l, std::uint32_t n);
    void SetLODCount(std::uint32_t f, std::uint32_t count);

    // Keeps shared primitives alive.
    void AddPrimitiveAssemblyReferences(const vPrimitiveAssemblySet& assemblies);
    // Takes over a primitive that was made outside the shared table.
    void OwnPrimitive(vPrimitive* primitive);

    // Word that ranks the geometry's draws. Called with mode 9.
    void UpdateGeomIndex(std::uint32_t index, std::uint32_t mode);
    std::uint32_t GetGeomIndex() const { return m_GeomIndex & 0x3FFFFFFF; }
    std::uint8_t GetGeomIndexHigh() const { return static_cast<std::uint8_t>(m_GeomIndex >> 30); }

    const std::vector<Group>& GetGroups() const { return m_Groups; }
    // Only the groups: their primitives may still be drawn from records made of them.
    void EmptyGroups() { m_Groups.clear(); }

    std::vector<vNEComputeTask*> m_ComputeTasks;  // owned by the subclass that adds them

protected:
    vGeometry() = default;

private:
    void _PushEntry(vPushContext& context, const vNode3D& node, const Entry& entry, float depth) const;
    Entry& _GetEntry(std::uint32_t f, std::uint32_t m);
    Level& _GetLevel(std::uint32_t f, std::uint32_t l);
    Group& _GetGroup(std::uint32_t f);

    std::vector<Group> m_Groups;
    std::uint32_t m_GeomIndex = 0;
    vPrimitiveAssemblySet m_Assemblies;
    std::vector<std::unique_ptr<vPrimitive>> m_OwnPrimitives;
};
