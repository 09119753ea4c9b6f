#pragma once
#include <Arbor/KelReps.h>
#include <Windows/HResult.h>

// The road through the scene graph to the element that a path rep stands for.
class KelRepPath {
public:
    bool IsValid() const { return m_Valid; }

    ::list<KelRep> m_Reps;  // from the root down to the element
    bool m_Valid = true;
};

// What path reps have in common. Set by the host.
class KelPathElement {
public:
    KelRepPath& GetPath() { return m_Path; }
    const KelRepPath& GetPath() const { return m_Path; }
    bool IsValid() const { return m_Path.IsValid(); }
    // E_FAIL: the element can't be drawn.
    HRESULT RebuildPath() { return m_RebuildResult; }
    void SetInvalidDraw() { m_InvalidDraw = true; }
    bool IsInvalidDraw() const { return m_InvalidDraw; }

    HRESULT m_RebuildResult = S_OK;

protected:
    ~KelPathElement() = default;

private:
    KelRepPath m_Path;
    bool m_InvalidDraw = false;
};

// Reps that stand for a path, as highlight lists hold them.
class KelVizBasePathElementRep : public KelRep, public KelPathElement {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

protected:
    bool _MayDrawItself() const override { return false; }  // names a place of another rep
};

class KelVizBasePathElement2DRep : public Kel2DRep, public KelPathElement {
public:
    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }
};
