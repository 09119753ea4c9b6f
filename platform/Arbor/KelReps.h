#pragma once
#include <Arbor/KelRep.h>

// The reps that group others and those that carry the bounds of a whole viewpoint.

class Kel3DBagRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};

class Kel2DRep : public KelRep {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    bool Is3D() const override { return false; }
    const Kel2DBoundingBox* GetBoundingElement() const override { return &m_BoundingBox; }
    void SetBoundingElement(const Kel2DBoundingBox& box) { m_BoundingBox = box; }

private:
    Kel2DBoundingBox m_BoundingBox;
};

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
