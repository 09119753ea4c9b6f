#include <Arbor/KelDrawnSection.h>
#include <Arbor/KelRepDisplay.h>
#include <OndixKernel/vHash.h>

#include <algorithm>

namespace KelRepDisplay {

namespace {

// Gathers planes, as many as there is room for.
class PlaneCollector final : public RurSGClippingVisitor {
public:
    // Of one collection.
    void Collect(const RurSGClippingPlanes& planes, uint32_t collection) {
        m_Collection = collection;
        planes.VisitPlanes(*this);
    }
    void Add(const std::array<float, 3>& point, const std::array<float, 3>& normal) {
        if (m_Block.m_Count == KelClippingPlaneBlock::kMaxCount) {
            return;
        }
        const uint32_t i = m_Block.m_Count++;
        m_Block.m_Points[i] = point;
        m_Block.m_Normals[i] = normal;
        const std::array values = {point, normal};
        m_Block.m_Keys[i] = static_cast<int32_t>(ONK::MurmurHash3_x86_32(&values, sizeof values, 0));
    }
    void VisitPlane(uint32_t id, const float plane[4]) override {
        if (id >> 16 == m_Collection) {
            const float square = plane[0] * plane[0] + plane[1] * plane[1] + plane[2] * plane[2];
            const float way = -plane[3] / square;
            Add({way * plane[0], way * plane[1], way * plane[2]}, {plane[0], plane[1], plane[2]});
        }
    }
    void VisitSphere(uint32_t, const double[3], double) override {}
    void VisitCurves(const std::vector<std::array<float, 4>>&,
                     const std::map<uint32_t, Kel4x4Matrix>&) override {}

    KelClippingPlaneBlock m_Block;

private:
    uint32_t m_Collection = 0;
};

}  // namespace

KelClippingPlaneBlock GetClippingPlanes(const KelSupport* support, const KelCulledPlace& place,
                                        const KelDrawnPart& part, const KelDrawnLook& look) {
    PlaneCollector collector;
    bool isCapped = false;
    if (support != nullptr) {
        const auto section = KelDrawnSection::OfSupport(support->m_Settings.m_ClippingPlaneMode);
        const auto& planes = support->m_Settings.m_ClippingPlanes;
        if (section.Cuts(look.m_Kind, part.m_IsUncut)) {
            for (uint32_t i = 0; i < std::min<size_t>(planes.m_Count, planes.m_Points.size()); ++i) {
                collector.Add(planes.m_Points[i], planes.m_Normals[i]);
            }
            isCapped = section.m_IsCapped;
        }
    }
    const RurSGSceneFeatures* const scene = place.GetScene();
    for (const auto* filter = place.FindFeature<RurSGFilterFeature>(); scene != nullptr && filter != nullptr;
         filter = filter->m_Next) {
        if (KelDrawnSection::Of(filter->m_Planes).Cuts(look.m_Kind, part.m_IsUncut)) {
            collector.Collect(scene->m_ClippingPlanes, filter->m_Planes.m_Id);
        }
        isCapped = isCapped || filter->m_Any != 0;
    }
    collector.m_Block.m_Capping.fill(isCapped && look.IsSolid() ? 1 : 0);
    return collector.m_Block;
}

}  // namespace KelRepDisplay
