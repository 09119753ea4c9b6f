/*
 * Builds one meta object for each rep class and gives flat reps a sphere made from their box. Each
 * meta object takes its parent's as an argument, so asking for a derived class first builds the
 * chain above it, up to KelRep or KelMeshRep. GetMetaObject in the header returns these objects,
 * which makes the chain reachable from an instance of unknown class.
 */
#include <Arbor/KelReps.h>

#include <cmath>

const KelMetaClass* Kel3DBagRep::MetaObject() {
    // Built at the first call and kept until the program ends, so the address stays the same and
    // can stand for the class. The parent named here has to match the base class in the header:
    // nothing checks that the two agree.
    static const KelMetaClass meta("Kel3DBagRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* KelISO3DBagRep::MetaObject() {
    static const KelMetaClass meta("KelISO3DBagRep", Kel3DBagRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DLDHBagRep::MetaObject() {
    static const KelMetaClass meta("Kel3DLDHBagRep", Kel3DBagRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DLDHGeomRep::MetaObject() {
    static const KelMetaClass meta("Kel3DLDHGeomRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel2DRep::MetaObject() {
    static const KelMetaClass meta("Kel2DRep", KelRep::MetaObject());
    return &meta;
}

Kel3DBoundingSphere Kel2DRep::GetBoundingSphere() const {
    // Without a box there are no corners to work from, so the base class's answer stands.
    if (m_BoundingBox.IsEmpty()) {
        return KelRep::GetBoundingSphere();
    }
    float xMin = 0, xMax = 0, yMin = 0, yMax = 0;
    m_BoundingBox.GetParameter(xMin, xMax, yMin, yMax);
    // A size in millimetres doesn't scale with the view, so it must not enter the model radius as
    // well.
    const bool isFixedSize = m_BoundingBox.GetSizeMM() != 0;
    // The circle through the box's corners, in the plane z = 0. x from 0 to 6 and y from 0 to 8
    // give the centre (3, 4, 0) and the radius hypot(6, 8) / 2 = 5.
    Kel3DBoundingSphere sphere({(xMin + xMax) / 2, (yMin + yMax) / 2, 0},
                               isFixedSize ? 0 : std::hypot(xMax - xMin, yMax - yMin) / 2);
    // Half the size, as that spans the whole box: 10 mm become a radius of 5 mm. Otherwise this
    // sets 0.
    sphere.SetRadiusMM(m_BoundingBox.GetSizeMM() / 2);
    // Tested first, so a box that is both infinite and invalid gives an infinite sphere.
    if (m_BoundingBox.IsInfinite() || m_BoundingBox.IsContain()) {
        sphere.SetState(Kel3DBoundingSphere::eInfinite);
    } else if (m_BoundingBox.IsInvalid()) {
        sphere.SetInvalid();
    }
    return sphere;
}

const KelMetaClass* Kel3DFinalRep::MetaObject() {
    static const KelMetaClass meta("Kel3DFinalRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel2DFinalRep::MetaObject() {
    static const KelMetaClass meta("Kel2DFinalRep", Kel2DRep::MetaObject());
    return &meta;
}

const KelMetaClass* KelSurfacicRep::MetaObject() {
    static const KelMetaClass meta("KelSurfacicRep", KelMeshRep::MetaObject());
    return &meta;
}

const KelMetaClass* KelVizVertexBufferRep::MetaObject() {
    static const KelMetaClass meta("KelVizVertexBufferRep", KelMeshRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DCylinderRep::MetaObject() {
    static const KelMetaClass meta("Kel3DCylinderRep", KelMeshRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DCurvedPipeRep::MetaObject() {
    static const KelMetaClass meta("Kel3DCurvedPipeRep", KelMeshRep::MetaObject());
    return &meta;
}

const KelMetaClass* RurPrimitiveGroupRep::MetaObject() {
    // The name comes from the header's constant, so both stay the same.
    static const KelMetaClass meta(ClassName, KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Rur2DPrimitiveGroupRep::MetaObject() {
    static const KelMetaClass meta("Rur2DPrimitiveGroupRep", Kel2DRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DCanonicalRep::MetaObject() {
    static const KelMetaClass meta("Kel3DCanonicalRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DReferencePlaneRep::MetaObject() {
    static const KelMetaClass meta("Kel3DReferencePlaneRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DCustomRep::MetaObject() {
    static const KelMetaClass meta("Kel3DCustomRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DPlanRep::MetaObject() {
    static const KelMetaClass meta("Kel3DPlanRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DAxisSystemRep::MetaObject() {
    static const KelMetaClass meta("Kel3DAxisSystemRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DAxisRep::MetaObject() {
    static const KelMetaClass meta("Kel3DAxisRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* KelMonoWireRep::MetaObject() {
    static const KelMetaClass meta("KelMonoWireRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DCuboidRep::MetaObject() {
    static const KelMetaClass meta("Kel3DCuboidRep", KelRep::MetaObject());
    return &meta;
}

const KelMetaClass* Kel3DSimpleSphereRep::MetaObject() {
    static const KelMetaClass meta("Kel3DSimpleSphereRep", KelRep::MetaObject());
    return &meta;
}
