#pragma once
#include <Arbor/KelMeshRep.h>
#include <Arbor/KelRawGeometry.h>
#include <Arbor/RurPrimitive.h>

// The classes of reps. Each is known by its own name in the host's object model.

// Reps that group others. They have nothing to draw but their children.
class Kel3DBagRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    void FillDisplayList(KelPooledDisplayList&) const override {}

protected:
    bool _MayDrawItself() const override { return IsDescribed(); }
};

class KelISO3DBagRep : public Kel3DBagRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

// Large data that is drawn in parts.
class Kel3DLDHBagRep : public Kel3DBagRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        KelRep::FillDisplayList(displayList);
    }
};

class Kel3DLDHGeomRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

// Flat reps: they have a box instead of a sphere.
class Kel2DRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    bool Is3D() const override { return false; }
    const Kel2DBoundingBox* GetBoundingElement() const override { return &m_BoundingBox; }
    // The one around the box.
    Kel3DBoundingSphere GetBoundingSphere() const override;
    void SetBoundingElement(const Kel2DBoundingBox& box) { m_BoundingBox = box; }

private:
    Kel2DBoundingBox m_BoundingBox;
};

// Reps that carry the bounds of a whole viewpoint.
class Kel3DFinalRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
    // One reference for the caller.
    static Kel3DFinalRep* CreateRep() { return new Kel3DFinalRep; }
};

class Kel2DFinalRep : public Kel2DRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
    // One reference for the caller.
    static Kel2DFinalRep* CreateRep() { return new Kel2DFinalRep; }
};

// Meshes.
class KelSurfacicRep : public KelMeshRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // In segments.
    uint32_t GetEdgeCount() const { return m_Edges.GetCount() / 2; }
};

class KelVizVertexBufferRep : public KelMeshRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DCylinderRep : public KelMeshRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DCurvedPipeRep : public KelMeshRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

// Geometry in raw buffers. Only m_DrawInfo says what is drawn of it, as in all reps with an m_Geometry.
class RurPrimitiveGroupRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    static constexpr const char* ClassName = "RurPrimitiveGroupRep";

    KelRawGeometry m_Geometry;
    // What the GPU computes itself, each frame.
    std::vector<KelReference<RurGPGPUPrimitive>> m_GPGPUPrimitives;
};

class Rur2DPrimitiveGroupRep : public Kel2DRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    KelRawGeometry m_Geometry;
};

class Kel3DCanonicalRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    KelRawGeometry m_Geometry;
};

class Kel3DReferencePlaneRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    KelRawGeometry m_Geometry;
};

// Reps made of graphic primitives.
class Kel3DCustomRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DPlanRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DAxisSystemRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DAxisRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class KelMonoWireRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DCuboidRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel3DSimpleSphereRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};
