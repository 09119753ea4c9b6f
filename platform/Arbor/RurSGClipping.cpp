/*
 * Stores clipping shapes under identifiers and passes them to a visitor. Planes, spheres and
 * curves live in numbered collections, and a shape for an unknown collection is dropped. Volumes
 * have ids of their own, and the addresses of those that go gather in m_Released until
 * ResetReleasedClipVolIDs.
 */
#include <Arbor/RurSGClipping.h>

#include <cmath>

void RurSGClippingPlanes::AddClippingPlane(uint32_t collection, const float point[3], const float normal[3]) {
    // Who draws the scene compares distances from the plane with radii.
    const float length = std::hypot(normal[0], normal[1], normal[2]);
    // A zero normal stays zero instead of being divided by 0.
    const float factor = length > 0 ? 1 / length : 1;
    const std::array unit = {normal[0] * factor, normal[1] * factor, normal[2] * factor};
    const float distance = unit[0] * point[0] + unit[1] * point[1] + unit[2] * point[2];
    // The dot product with (x, y, z, 1) is the signed distance. Point (0, 0, 5) with normal (0, 0,
    // 2) gives (0, 0, 1, -5), so z = 7 yields 2.
    _Add(collection, {unit[0], unit[1], unit[2], -distance});
}

void RurSGClippingPlanes::VisitPlanes(RurSGClippingVisitor& visitor) const {
    for (const auto& [id, collection] : m_Collections) {
        for (size_t i = 0; i < collection.m_Shapes.size(); ++i) {
            visitor.VisitPlane(collection.m_Identifiers[i], collection.m_Shapes[i].data());
        }
    }
}

void RurSGClippingSpheres::VisitSpheres(RurSGClippingVisitor& visitor) const {
    for (const auto& [id, collection] : m_Collections) {
        for (size_t i = 0; i < collection.m_Shapes.size(); ++i) {
            const RurSGClippingSphere& sphere = collection.m_Shapes[i];
            visitor.VisitSphere(collection.m_Identifiers[i], sphere.m_Center.data(), sphere.m_Radius);
        }
    }
}

uint32_t RurSGClippingCurves::AddClippingCurve(uint32_t collection, const RurSGClippingCurve& curve) {
    // Gathers the bits of all collections, not just the target's, as one word may name curves from
    // several.
    uint32_t used = 0;
    for (const auto& [id, other] : m_Collections) {
        for (const uint32_t identifier : other.m_Identifiers) {
            used |= identifier;
        }
    }
    // The lowest free bit: with 1011 in use, adding 1 gives 1100, and masking out the used bits
    // leaves 0100. With all 32 in use the sum wraps to 0.
    const uint32_t identifier = ~used & (used + 1);
    const auto found = m_Collections.find(collection);
    if (identifier == 0 || found == m_Collections.end()) {
        return 0;
    }
    found->second.m_Identifiers.push_back(identifier);
    found->second.m_Shapes.push_back(curve);
    m_HasChanged = 1;
    return identifier;
}

void RurSGClippingCurves::VisitCurves(RurSGClippingVisitor& visitor) const {
    std::vector<std::array<float, 4>> items;
    std::map<uint32_t, Kel4x4Matrix> matrices;
    for (const auto& [id, collection] : m_Collections) {
        for (size_t i = 0; i < collection.m_Shapes.size(); ++i) {
            const RurSGClippingCurve& curve = collection.m_Shapes[i];
            items.insert(items.end(), curve.m_Items.begin(), curve.m_Items.end());
            matrices.emplace(collection.m_Identifiers[i], curve.m_Matrix);
        }
    }
    // One call for all curves, made even when there are none. The items run on in collection
    // order, while the matrices are keyed by curve identifier.
    visitor.VisitCurves(items, matrices);
}

const RurSGClippingVolumes::Collection* RurSGClippingVolumes::GetCollection(uint32_t id) const {
    const auto found = m_Entries.find(id);
    return found != m_Entries.end() ? &found->second.m_Volume : nullptr;
}

void RurSGClippingVolumes::IterateOnMatrices(
    const std::function<void(uint32_t id, const Kel4x4Matrix&)>& visitor) const {
    for (const auto& [id, entry] : m_Entries) {
        visitor(id, entry.m_Matrix);
    }
}

uint32_t RurSGClippingVolumes::Add(const Collection& volume, const Kel4x4Matrix& matrix) {
    // Incremented first, so ids start at 1, and Remove doesn't make them available again.
    m_Entries[++m_LastId] = {volume, matrix};
    return m_LastId;
}

void RurSGClippingVolumes::Remove(uint32_t id) {
    if (const auto found = m_Entries.find(id); found != m_Entries.end()) {
        m_Released.insert(reinterpret_cast<uintptr_t>(found->second.m_Volume.m_VolumeData));
        m_Entries.erase(found);
    }
}

void RurSGClippingVolumes::CopyHostVolumes(const RurSGClippingVolumes& host) {
    for (const auto& [id, entry] : m_Entries) {
        const Collection* const other = host.GetCollection(id);
        // An id that now names other volume data counts as released too, not just one that is
        // gone. This has to run before m_Entries is replaced, while the old addresses are still
        // known.
        if (other == nullptr || other->m_VolumeData != entry.m_Volume.m_VolumeData) {
            m_Released.insert(reinterpret_cast<uintptr_t>(entry.m_Volume.m_VolumeData));
        }
    }
    m_Entries = host.m_Entries;
}
