#pragma once
#include <Arbor/KelRep.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGFeatures.h>

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

class RurSGOccurrenceHook;
class RurSGOccurrenceLeaf;
class RurSGOccurrenceObserver;

// Which features of an occurrence changed.
class RurSGOccurrenceModifiedFlags {
public:
    RurSGOccurrenceModifiedFlags() = default;
    // Bit n for the features of type n.
    explicit RurSGOccurrenceModifiedFlags(uint16_t types) : m_Types(types) {}
    uint16_t GetTypes() const { return m_Types; }

    bool HasMatrixUpdate() const { return _Has<RurSGMatrixFeature>(); }
    // The texture matrix belongs to the material.
    bool HasMaterialUpdate() const {
        return _Has<RurSGMaterialFeature>() || _Has<RurSGTextureMatrixFeature>();
    }
    bool HasRenderPropUpdate() const { return _Has<RurSGRenderPropBitfield>(); }
    bool HasFilterUpdate() const { return _Has<RurSGFilterFeature>(); }
    bool HasAnnotationFilterUpdate() const { return _Has<RurSGAnnotationFilterFeature>(); }
    bool HasAnnotationValueUpdate() const { return _Has<RurSGAnnotationValueFeature>(); }
    bool HasLayerPriorityUpdate() const { return _Has<RurSGLayerPriorityFeature>(); }
    bool HasAttributesUpdate() const { return _Has<RurSGAttributesFeature>(); }
    bool HasGeometryUpdate() const { return _Has<RurSGGeometryFeature>(); }

private:
    template <class Feature>
    bool _Has() const {
        return (m_Types >> Feature::s_Type & 1) != 0;
    }

    uint16_t m_Types = 0;
};

// The features that count for one occurrence.
struct RurSGLeafFeatures {
    template <class Feature>
    bool Has() const {
        return (presence >> Feature::s_Type & 1) != 0;
    }
    // May be null although the feature is there.
    template <class Feature>
    const Feature* Get() const {
        return static_cast<const Feature*>(features[Feature::s_Type]);
    }

    std::array<const RurSGFeature*, RurSGFeature::s_TypeCount> features = {};
    uint16_t presence = 0;  // bit n for type n
};

// One place in the scene graph where an observed rep stands. Its observer owns it until its removal was
// reported. Main thread.
class RurSGOccurrenceNode {
public:
    enum Kind : uint32_t { eLeaf = 0, eBag = 1, eUnobserved = 2, eKindBits = 3 };
    static constexpr uint32_t s_TypeShift = 2;  // three bits: the occurrence's type

    RurSGOccurrenceNode(RurSGOccurrenceObserver& observer, KelRep& rep, RurSGOccurrenceNode* parent,
                        Kind kind);
    virtual ~RurSGOccurrenceNode();
    RurSGOccurrenceNode(const RurSGOccurrenceNode&) = delete;
    RurSGOccurrenceNode& operator=(const RurSGOccurrenceNode&) = delete;

    // Never 0, and never given to another occurrence.
    virtual uint32_t GetIdentifier() const { return m_Identifier; }
    virtual bool IsInstanced() const { return m_IsInstanced; }

    // Null once the rep is gone.
    KelRep* GetSGNode() const { return m_Rep.Get(); }
    // The rep's own one, null without.
    const RurSGFeature* GetFeature(uint32_t type) const;
    template <class Feature>
    const Feature* GetFeature() const {
        return static_cast<const Feature*>(GetFeature(Feature::s_Type));
    }
    RurSGOccurrenceNode* GetParent() const { return m_Parent; }
    // Where the occurrence stands: the matrices of all reps on the way down to it. A linked one stands by
    // itself. Null when none has a matrix.
    const RurSGMatrixFeature* GetMatrixFeature() const;
    bool IsRaytraceable() const { return m_IsRaytraceable; }
    bool IsLeaf() const { return (m_State & eKindBits) == eLeaf; }
    // Neither the rep nor anything below it is told to notifiers.
    bool IsUnobserved() const { return (m_State & eKindBits) == eUnobserved; }
    uint32_t GetType() const { return m_State >> s_TypeShift & 7; }
    // Null for others.
    RurSGOccurrenceLeaf* NodeAsLeaf();

    // Set by the host.
    uint32_t m_State;
    bool m_IsInstanced = false;
    bool m_IsRaytraceable = true;

private:
    friend class RurSGOccurrenceHook;
    friend class RurSGOccurrenceObserver;

    // The matrix of a rep below others that have one, too.
    struct Placement {
        RurMatrixPool::Entry m_Matrix;
        RurSGMatrixFeature m_Feature;
        bool m_IsKnown = false;
    };

    RurSGOccurrenceObserver& m_Observer;
    const vCycleBreakerWeakRefPointer m_Rep;
    const std::shared_ptr<RurSGOccurrenceHook> m_Hook;  // outlives the rep with the node
    RurSGOccurrenceNode* const m_Parent;
    const uint32_t m_Identifier;

    mutable std::unique_ptr<Placement> m_Placement;

    // The observer's
    std::vector<std::unique_ptr<RurSGOccurrenceNode>> m_Children;  // null: removed
    uint32_t m_GapCount = 0;                                       // among them
    uint32_t m_ParentIndex = 0;                                    // among the parent's children
    uint32_t m_HookIndex = 0;                                      // among the occurrences of the hook
    void* m_UserData = nullptr;
    uint32_t m_DrawOrder = 0;
    uint16_t m_ModifiedTypes = 0;
    bool m_IsReported = false;
    bool m_IsRemoved = false;
    bool m_IsLeftToHost = false;
    bool m_IsOutdated = false;
};

// Quick access to what changes most often.
class LeafFeaturesCache {
public:
    explicit LeafFeaturesCache(const RurSGOccurrenceNode& node) : m_Node(node) {}
    // Null when the occurrence has no matrix.
    const RurSGMatrixFeature* GetMatrixFeature() const { return m_Node.GetMatrixFeature(); }

private:
    const RurSGOccurrenceNode& m_Node;
};

// An occurrence that is drawn; the others only hold such ones.
class RurSGOccurrenceLeaf final : public RurSGOccurrenceNode {
public:
    RurSGOccurrenceLeaf(RurSGOccurrenceObserver& observer, KelRep& rep, RurSGOccurrenceNode* parent)
        : RurSGOccurrenceNode(observer, rep, parent, eLeaf) {}

    const LeafFeaturesCache m_FeaturesCache{*this};
};
