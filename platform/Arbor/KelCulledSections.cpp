/*
 * Collects the clipping planes that cut parts, as lists that places share. The constructor turns
 * the support's settings into a first section; Get copies that and appends one section for each
 * filter in the chain. Finished lists are remembered by the addresses of scene and filters, so an
 * object must not be used on after the host has changed either.
 */
#include <Arbor/KelCulledSections.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurSGSceneFeatures.h>
#include <OndixKernel/vHash.h>

#include <algorithm>
#include <array>

namespace {

// As many planes as there is room for.
void Add(KelClippingPlaneBlock& block, const std::array<float, 3>& point,
         const std::array<float, 3>& normal) {
    // Further planes are dropped without notice once the block is full.
    if (block.m_Count == KelClippingPlaneBlock::kMaxCount) {
        return;
    }
    const uint32_t i = block.m_Count++;
    block.m_Points[i] = point;
    block.m_Normals[i] = normal;
    // The key hashes the six floats of point and normal, so equal values give equal keys.
    const std::array values = {point, normal};
    block.m_Keys[i] = static_cast<int32_t>(ONK::MurmurHash3_x86_32(&values, sizeof values, 0));
}

// Gathers the planes of one collection.
class PlaneCollector final : public RurSGClippingVisitor {
public:
    explicit PlaneCollector(uint32_t collection) : m_Collection(collection) {}

    void VisitPlane(uint32_t id, const float plane[4]) override {
        // The upper 16 bits of an id name the collection: 0x00030002 belongs to collection 3.
        if (id >> 16 == m_Collection) {
            const float square = plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2];
            // Finds the point of the plane nearest the origin. For (0, 0, 2, -6) the square is 4
            // and the way 1.5, which gives (0, 0, 3). The normal is passed on at its given length.
            const float way = -plane[3] / square;
            Add(m_Block, {way * plane[0], way * plane[1], way * plane[2]}, {plane[0], plane[1], plane[2]});
        }
    }
    void VisitSphere(uint32_t, const double[3], double) override {}
    void VisitCurves(const std::vector<std::array<float, 4>>&,
                     const std::map<uint32_t, Kel4x4Matrix>&) override {}

    KelClippingPlaneBlock m_Block;

private:
    const uint32_t m_Collection;
};

}  // namespace

KelCulledSections::KelCulledSections(const KelSupport* support) {
    if (support == nullptr) {
        return;
    }
    // Also without planes: its mode caps what the scene's own ones cut open.
    const auto& planes = support->m_Settings.m_ClippingPlanes;
    KelCulledSection& section = m_OfSupport.emplace_back(
        KelCulledSection{KelDrawnSection::OfSupport(support->m_Settings.m_ClippingPlaneMode), {}});
    for (uint32_t i = 0; i < std::min<size_t>(planes.m_Count, planes.m_Points.size()); ++i) {
        Add(section.m_Planes, planes.m_Points[i], planes.m_Normals[i]);
    }
}

std::shared_ptr<const KelCulledSections::List> KelCulledSections::Get(const RurSGSceneFeatures* scene,
                                                                      const RurSGFilterFeature* filters) {
    // If one is missing, both are cleared: such calls share one entry, and the loop below never
    // touches a null scene.
    if (scene == nullptr || filters == nullptr) {
        scene = nullptr;
        filters = nullptr;
    }
    // A reference into the map, so that filling it below also stores the list for the next call.
    std::shared_ptr<const List>& known = m_Lists[{scene, filters}];
    if (!known) {
        List list = m_OfSupport;
        for (const RurSGFilterFeature* filter = filters; filter != nullptr; filter = filter->m_Next) {
            PlaneCollector collector(filter->m_Planes.m_Id);
            scene->m_ClippingPlanes.VisitPlanes(collector);
            list.push_back({KelDrawnSection::Of(filter->m_Planes), collector.m_Block, filter->m_Any != 0});
        }
        known = std::make_shared<const List>(std::move(list));
    }
    return known;
}
