#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/KelBoundingElement.h>
#include <Arbor/KelReference.h>
#include <Arbor/list.h>
#include <Bedrock/KelBaseUnknown.h>
#include <Spindle/KelUnicodeString.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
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
//
// Main thread. Others may load reps: make and fill them, put them together, give them places and other
// features (RurSGOccurrenceHook), and end them, as long as the main thread doesn't see any of them. What it
// has seen ends there, too. The ids of materials also come from there.
//
// A window keeps what it draws until its next frame: when a plugin with classes of reps is to be unloaded,
// the windows draw once more without these.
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
    // In the order in which they were added. Made anew after a removal: who takes out many goes over a copy.
    const ::list<KelRep>& GetChildren() const;
    // The same ones. Also good on the culling thread.
    template <class Function>
    void ForEachChild(const Function& function) const {
        for (const ChildEntry& entry : m_ChildEntries) {
            if (entry.m_Rep != nullptr) {
                function(*entry.m_Rep);
            }
        }
    }
    // Calls the function for every rep above, once for each place in which this one stands there.
    template <class Function>
    void ForEachParent(const Function& function) const {
        for (const ParentEntry& entry : m_ParentEntries) {
            function(*entry.m_Rep);
        }
    }
    // Whether an engine can retain what there is to draw of the rep.
    virtual bool IsDescribed() const { return m_DrawInfo != nullptr || m_CompositeRing != nullptr; }
    // Adds what the rep itself draws anew each frame, without its children: what its draw information says,
    // as the retained scene shows it. That one only asks reps that it leaves out or that aren't described.
    // Called on the culling thread. In a window, the calls that are added run a frame later: they take along
    // copies of places and texts, or else labels run ahead of their parts. They run up to three times a
    // frame, so they change nothing of the host. Sections cut what they draw only between DrawClippingPlanes
    // and its end.
    virtual void FillDisplayList(KelPooledDisplayList& displayList) const;
    // Null without bounds.
    virtual const KelBoundingElement* GetBoundingElement() const { return &m_BoundingSphere; }
    // In the rep's own space: its own sphere, or the one around its children when it has none.
    virtual Kel3DBoundingSphere GetBoundingSphere() const;
    // Empty when only the children have one.
    virtual const Kel3DBoundingSphere& GetOwnBoundingSphere() const { return m_BoundingSphere; }
    // The rep with all below it, where its matrix and its instances put them in the space of what holds it.
    Kel3DBoundingSphere GetPlacedBoundingSphere() const;
    // Around all places in which the reps above put it.
    Kel3DBoundingSphere GetSceneBoundingSphere() const;
    // Calls the function with the matrix of each of these places, without the rep's own.
    void ForEachPlace(const std::function<void(const Kel4x4Matrix&)>& function) const;
    // Whether all reps from here down have bounds: who draws itself without any may be anywhere, as may
    // linked reps, those of a fixed size and alternates.
    bool AreBoundsKnown() const;
    // At least how far the eye, where the matrix leads to, is from what is drawn of the rep itself; 0 when
    // that isn't known.
    virtual double GetOwnDistance(const Kel4x4Matrix& /*toView*/) const { return 0; }
    // Is asked about the sphere around some reps, whether to look inside; or told of a part that is drawn,
    // with its place.
    using BoundsVisitor =
        std::function<bool(const Kel3DBoundingSphere& sphere, const KelRep* part, const Kel4x4Matrix& place)>;
    // Goes through the bounds from here down. The matrix acts on the space of what holds the rep.
    void VisitBounds(const Kel4x4Matrix& toOutside, const BoundsVisitor& visit) const;
    virtual bool IsAnnotationParent() const { return m_AnnotationParent; }
    virtual void SetTextureMapping(KelDecalProjector*, uint32_t, int, const KelUnicodeString&) {}

    // Keeps a reference on the child. Refused, with a line in the log, for a rep that holds this one.
    bool AddChild(KelRep* child);
    void RemoveChild(KelRep* child);
    // A rep that groups others needs none; a mesh without one has that of its positions. One that draws
    // itself needs it: the near and the far plane cut off what lies outside all spheres.
    void SetBoundingSphere(const Kel3DBoundingSphere& sphere);

    vDrawInformation* GetDrawInfo() const { return m_DrawInfo; }
    // 0: the retained scene leaves the rep out, with all below it; the host draws them anew in each frame.
    int IsObservable() const { return m_Observable; }
    void SetObservable(int observable);
    // The places in which the rep is drawn; empty for an ordinary rep. Without spheres each place has that of
    // the rep. Those of a group do nothing: its children stay where they are.
    struct Instances {
        std::vector<Kel4x4Matrix> m_Matrices;
        std::vector<Kel3DBoundingSphere> m_Spheres;

        // An ordinary rep stands in one.
        const std::vector<Kel4x4Matrix>& GetPlaces() const {
            static const std::vector<Kel4x4Matrix> s_One(1);
            return m_Matrices.empty() ? s_One : m_Matrices;
        }
    };
    const Instances& GetInstances() const { return m_Instances; }
    void SetInstances(Instances instances);
    KelCompositeRing* GetCompositeRing() const { return m_CompositeRing; }
    RurSGOccurrenceHook* GetObserverHook() const { return m_ObserverHook.get(); }

    // Set by the host side. Nothing here is owned.
    bool m_Valid = true;
    bool m_AnnotationParent = false;
    // One without draws hides the rep. With null a KelMeshRep shows its plain mesh; of others the retained
    // scene keeps what it had.
    vDrawInformation* m_DrawInfo = nullptr;
    KelCompositeRing* m_CompositeRing = nullptr;
    KelBoxProvider* m_BoxProvider = nullptr;
    // Made and filled through RurSGOccurrenceHook::Of.
    std::shared_ptr<RurSGOccurrenceHook> m_ObserverHook;

protected:
    // Whether the own sphere is that of something drawn, which says nothing about the children.
    virtual bool _HasGeometry() const { return false; }
    // Whether there may be more to draw of the rep than its children.
    virtual bool _MayDrawItself() const { return true; }

    Kel3DBoundingSphere m_BoundingSphere;
    // What was drawn of the rep is gone: a host may set the same sphere to have it drawn anew.
    bool m_IsDropped = false;

private:
    friend class KelRurAlternateRepManager;
    friend class RurSGOccurrenceHook;
    friend class vIDrawable;

    // Each names the other, so that neither a crowd of children nor one of parents is ever searched for a
    // link.
    struct ChildEntry {
        KelRep* m_Rep = nullptr;  // null: removed
        uint32_t m_Link = 0;      // in the child's parent entries
    };
    struct ParentEntry {
        KelRep* m_Rep = nullptr;
        uint32_t m_Link = 0;  // in the parent's child entries
    };
    // What is known of the sphere around the children, in blocks: one that moves concerns its block only.
    struct ChildBounds {
        static constexpr uint32_t kBlockSize = 256;
        struct Block {
            Kel3DBoundingSphere m_Sphere;
            std::vector<Kel3DBoundingSphere> m_ChildSpheres;  // in the order of the children that there are
            bool m_IsKnown = false;
            bool m_IsComplete = false;  // AreBoundsKnown of the children
        };
        std::vector<Block> m_Blocks;
        Kel3DBoundingSphere m_Sphere;
    };

    template <class Function>
    void _ForEachChildOfBlock(size_t block, const Function& function) const {
        const size_t end = std::min(m_ChildEntries.size(), (block + 1) * ChildBounds::kBlockSize);
        for (size_t i = block * ChildBounds::kBlockSize; i < end; ++i) {
            if (m_ChildEntries[i].m_Rep != nullptr) {
                function(*m_ChildEntries[i].m_Rep);
            }
        }
    }
    // To the space of what holds the rep.
    Kel4x4Matrix _GetMatrix() const;
    // Of the instance, in the rep's own space.
    Kel3DBoundingSphere _GetInstanceSphere(size_t i) const;
    bool _IsAtOrAbove(const KelRep& rep) const;
    void _Unlink(uint32_t child);
    void _CloseGaps();
    const Kel3DBoundingSphere& _GetChildrenSphere() const;
    void _ForgetChildBounds(uint32_t child) const;
    // Tells the reps above that this one takes other room now.
    void _ReportBounds() const;
    // Has the observers look at the rep as if it were new.
    void _ObserveAnew();

    int m_Observable = 1;
    bool m_HasAlternate = false;  // may be drawn in place of this one
    Instances m_Instances;
    std::vector<ChildEntry> m_ChildEntries;
    std::vector<ParentEntry> m_ParentEntries;
    uint32_t m_GapCount = 0;
    mutable bool m_IsChildListKnown = true;
    mutable bool m_AreChildBoundsKnown = false;
    mutable ::list<KelRep> m_Children;  // as entries, when it is known
    mutable ChildBounds m_ChildBounds;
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
