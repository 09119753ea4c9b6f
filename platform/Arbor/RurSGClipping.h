#pragma once
#include <Abacus/KelMatrices.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <vector>

class KelRurClipVolOctreeDataComputer;

// What a scene is clipped with, in collections that filter features name. The host fills those of
// RurSGSceneFeatures. Each observer has one of each kind of its own, with a copy of the host's collections
// and with those of who draws the scene. Main thread.

class RurSGClippingVisitor {
public:
    virtual void VisitPlane(uint32_t id, const float plane[4]) = 0;
    virtual void VisitSphere(uint32_t id, const double center[3], double radius) = 0;
    virtual void VisitCurves(const std::vector<std::array<float, 4>>& items,
                             const std::map<uint32_t, Kel4x4Matrix>& matrices) = 0;

protected:
    ~RurSGClippingVisitor() = default;
};

// Numbered collections of shapes, each with the identifiers of its shapes.
template <class Shape>
class RurSGClippingCollections {
public:
    // Where the ids of an observer's own collections begin.
    static constexpr uint32_t s_FirstOwnId = 0x4000;

    explicit RurSGClippingCollections(uint32_t firstId = 1) : m_FirstId(firstId) {}

    // Never 0, below 65536. That of a removed collection is given again.
    uint32_t CreateCollection(void* owner) {
        uint32_t id = m_FirstId;
        while (m_Collections.contains(id)) {
            ++id;
        }
        m_Collections[id].m_Owner = owner;
        return id;
    }
    void RemoveCollection(uint32_t id) { m_Collections.erase(id); }
    // Null for an unknown collection.
    const std::vector<uint32_t>* GetCollectionIdentifiers(uint32_t id) const {
        const auto found = m_Collections.find(id);
        return found != m_Collections.end() ? &found->second.m_Identifiers : nullptr;
    }
    // In place of those that were copied before. The own ones stay. Returns whether any identifier came or
    // went.
    bool CopyHostCollections(const RurSGClippingCollections& host) {
        const auto end = m_Collections.lower_bound(s_FirstOwnId);
        const bool areIdentifiersSame = std::equal(
            m_Collections.begin(), end, host.m_Collections.begin(), host.m_Collections.end(),
            [](const auto& old, const auto& now) {
                return old.first == now.first && old.second.m_Identifiers == now.second.m_Identifiers;
            });
        m_Collections.erase(m_Collections.begin(), end);
        m_Collections.insert(host.m_Collections.begin(), host.m_Collections.end());
        return !areIdentifiersSame;
    }

protected:
    struct Collection {
        void* m_Owner = nullptr;  // only a name
        std::vector<uint32_t> m_Identifiers;
        std::vector<Shape> m_Shapes;
    };

    // Collection id << 16 | position.
    void _Add(uint32_t id, const Shape& shape) {
        if (const auto found = m_Collections.find(id); found != m_Collections.end()) {
            Collection& collection = found->second;
            collection.m_Identifiers.push_back(id << 16 | static_cast<uint32_t>(collection.m_Shapes.size()));
            collection.m_Shapes.push_back(shape);
        }
    }
    void _Clear(uint32_t id) {
        if (const auto found = m_Collections.find(id); found != m_Collections.end()) {
            found->second.m_Identifiers.clear();
            found->second.m_Shapes.clear();
        }
    }

    std::map<uint32_t, Collection> m_Collections;

private:
    uint32_t m_FirstId;
};

// Keep what lies on the side that their normals point to. They stand in the world, not in the root's space.
class RurSGClippingPlanes final : public RurSGClippingCollections<std::array<float, 4>> {
public:
    using RurSGClippingCollections::RurSGClippingCollections;

    void ClearClippingPlanes(uint32_t collection) { _Clear(collection); }
    void AddClippingPlane(uint32_t collection, const float point[3], const float normal[3]);
    void VisitPlanes(RurSGClippingVisitor& visitor) const;
};

struct RurSGClippingSphere {
    std::array<double, 3> m_Center = {};
    double m_Radius = 0;
};

class RurSGClippingSpheres final : public RurSGClippingCollections<RurSGClippingSphere> {
public:
    using RurSGClippingCollections::RurSGClippingCollections;

    void AddClippingSphere(uint32_t collection, const RurSGClippingSphere& sphere) {
        _Add(collection, sphere);
    }
    void VisitSpheres(RurSGClippingVisitor& visitor) const;
};

struct RurSGClippingCurve {
    std::vector<std::array<float, 4>> m_Items;
    Kel4x4Matrix m_Matrix;
};

// A curve's identifier is a single bit, so that a draw can name several of them in one word.
class RurSGClippingCurves final : public RurSGClippingCollections<RurSGClippingCurve> {
public:
    using RurSGClippingCollections::RurSGClippingCollections;

    // Gives the identifier; 0 when all bits are in use.
    uint32_t AddClippingCurve(uint32_t collection, const RurSGClippingCurve& curve);
    void VisitCurves(RurSGClippingVisitor& visitor) const;

    uint8_t m_HasChanged = 0;  // cleared by the reader
};

// Closed volumes.
class RurSGClippingVolumes final {
public:
    struct Collection {
        void* m_VolumeData = nullptr;  // its address names the volume
        KelRurClipVolOctreeDataComputer* m_Computer = nullptr;
        uint32_t m_Value = 0;
    };

    bool IsEmpty() const { return m_Entries.empty(); }
    // Null for an unknown id.
    const Collection* GetCollection(uint32_t id) const;
    void IterateOnMatrices(const std::function<void(uint32_t id, const Kel4x4Matrix&)>& visitor) const;
    const std::set<uint64_t>& GetReleasedClipVolIDs() const { return m_Released; }
    void ResetReleasedClipVolIDs() { m_Released.clear(); }

    // The host's side.
    uint32_t Add(const Collection& volume, const Kel4x4Matrix& matrix);
    void Remove(uint32_t id);
    // In place of those that are here. Those that are gone count as released.
    void CopyHostVolumes(const RurSGClippingVolumes& host);

private:
    struct Entry {
        Collection m_Volume;
        Kel4x4Matrix m_Matrix;
    };

    std::map<uint32_t, Entry> m_Entries;
    std::set<uint64_t> m_Released;
    uint32_t m_LastId = 0;
};
