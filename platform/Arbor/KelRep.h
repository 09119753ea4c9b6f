#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelReference.h>
#include <Arbor/list.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelUnicodeString.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

class KelCompositeRing;
class KelDecalProjector;
class KelRep;
class RurSGOccurrenceHook;
class vDrawInformation;
struct KelPooledDisplayList;

// Knows a rep without keeping it alive, and outlives it. Owned by count; one per rep.
class KelRepWeakRef {
public:
    int AddRef();
    int Release();
    // Null once the rep is gone. Takes no reference.
    KelRep* GiveRep() const { return m_Rep.load(std::memory_order_acquire); }

private:
    friend class KelRep;
    explicit KelRepWeakRef(KelRep* rep) : m_Rep(rep) {}
    ~KelRepWeakRef() = default;

    std::atomic<int> m_cRef{1};
    std::atomic<KelRep*> m_Rep;
};

// Gives the axis-aligned box of large data, which is costly to compute.
class KelBoxProvider {
public:
    virtual void GetBox(KelAABox& box) = 0;

protected:
    ~KelBoxProvider() = default;
};

// A node of the host's scene graph. Owned by count; holds its children.
class KelRep : public KelBaseUnknown {
public:
    KelRep() = default;
    KelRep(const KelRep&) = delete;
    KelRep& operator=(const KelRep&) = delete;
    ~KelRep() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // The same object every time, with a reference for the caller.
    virtual KelRepWeakRef* GetWeakRef() const;
    virtual bool Is3D() const { return true; }
    // Whether the rep counts in the bounds of a camera.
    virtual bool IsValid() const { return m_Valid; }
    virtual list<KelRep>& GetChildren() { return m_Children; }
    const list<KelRep>& GetChildren() const { return const_cast<KelRep*>(this)->GetChildren(); }
    // Adds what the rep itself draws anew each frame, without its children. Called on the culling thread.
    virtual void FillDisplayList(KelPooledDisplayList&) const {}
    // Null without bounds.
    virtual const KelBoundingElement* GetBoundingElement() const { return &m_BoundingSphere; }
    // The rep's own sphere, or the one around its children when it has none.
    virtual Kel3DBoundingSphere GetBoundingSphere() const;
    // Empty when only the children have one.
    const Kel3DBoundingSphere& GetOwnBoundingSphere() const { return m_BoundingSphere; }
    virtual bool IsAnnotationParent() const { return m_AnnotationParent; }
    virtual void SetTextureMapping(KelDecalProjector*, uint32_t, int, const KelUnicodeString&) {}

    // Keeps a reference on the child.
    void AddChild(KelRep* child);
    void RemoveChild(KelRep* child);
    void SetBoundingSphere(const Kel3DBoundingSphere& sphere) { m_BoundingSphere = sphere; }

    vDrawInformation* GetDrawInfo() const { return m_DrawInfo; }
    int IsObservable() const { return m_Observable; }
    KelCompositeRing* GetCompositeRing() const { return m_CompositeRing; }
    RurSGOccurrenceHook* GetObserverHook() const { return m_ObserverHook.get(); }

    // Changes with every child that any rep gains or loses. Never 0.
    static uint64_t GetGraphVersion();

    // Set by the host side. Nothing here is owned.
    bool m_Valid = true;
    bool m_AnnotationParent = false;
    int m_Observable = 1;
    vDrawInformation* m_DrawInfo = nullptr;
    KelCompositeRing* m_CompositeRing = nullptr;
    KelBoxProvider* m_BoxProvider = nullptr;
    // The places in which the rep is drawn, each with its sphere. Empty for an ordinary rep.
    struct Instances {
        std::vector<Kel4x4Matrix> m_Matrices;
        std::vector<Kel3DBoundingSphere> m_Spheres;
    };
    Instances m_Instances;
    // Made and filled through RurSGOccurrenceHook::Of.
    std::shared_ptr<RurSGOccurrenceHook> m_ObserverHook;

protected:
    Kel3DBoundingSphere m_BoundingSphere;

private:
    list<KelRep> m_Children;
    mutable std::atomic<KelRepWeakRef*> m_WeakRef{nullptr};
};

// Holds a rep weakly, where a reference would close a cycle.
class vCycleBreakerWeakRefPointer {
public:
    void Set(const KelRep* rep) {
        m_WeakRef =
            rep ? KelReference<KelRepWeakRef>::Adopt(rep->GetWeakRef()) : KelReference<KelRepWeakRef>();
    }
    // Null once the rep is gone.
    KelRep* Get() const { return m_WeakRef ? m_WeakRef->GiveRep() : nullptr; }
    // Null when nothing was set.
    KelRepWeakRef* GetWeakRef() const { return m_WeakRef.Get(); }

private:
    KelReference<KelRepWeakRef> m_WeakRef;
};
