#include "Scene.h"

#include <Arbor/KelDrawRender.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Arbor/RurMatrixPool.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGOccurrenceObserver.h>

namespace {

class Line : public KelRep {
public:
    void FillDisplayList(KelPooledDisplayList& displayList) const override {
        const auto draw = [](KelDrawRender& render) {
            constexpr float points[] = {-2, -1, 0, 2, -1, 0};
            render.SetColor(0, 1, 0, 1);
            render.ImmediateDraw3DLine(points, 2, 1, eTessNone);
            render.ImmediateDraw3DAnnotationText(points, KelUnicodeString("line"), eKelAnchorCenter, 0, 0);
        };
        displayList.m_Entries[eDLEdge].push_back({0, nullptr, draw});
    }
};

}  // namespace

Scene::Scene() {
    _AddPyramid();
    _AddLight();
    m_Viewpoint->SetMain3DViewpoint(1);
    m_Viewpoint->SetFocusDistance(10);
    m_Viewpoint->Set({0, 0, 10}, {0, 0, -1}, {0, 1, 0});
    m_Viewpoint->AddRootRep(m_Root.Get());
    m_Viewpoint->AddRep(KelReference<Line>::Adopt(new Line).Get());
}

void Scene::MovePyramid(double x, double y, double z) {
    const double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
    RurSGOccurrenceHook::Of(*m_Pyramid).Edit<RurSGMatrixFeature>().m_MatrixId =
        RurMatrixPool::GetInstance().Add(Kel4x4Matrix(matrix));
}

void Scene::_AddPyramid() {
    m_Pyramid->SetBoundingSphere(Kel3DBoundingSphere({}, 1));
    m_Pyramid->m_Vertices.Set(KelVizVertexBuffer::ePositions,
                              {-0.5f, -0.5f, 0, 0.5f, -0.5f, 0, 0.5f, 0.5f, 0, -0.5f, 0.5f, 0, 0, 0, 0.8f});
    m_Pyramid->m_Triangles = std::vector<uint16_t>{0, 1, 4, 1, 2, 4, 2, 3, 4, 3, 0, 4, 0, 2, 1, 0, 3, 2};
    m_Pyramid->m_Edges = std::vector<uint16_t>{0, 1, 1, 2, 2, 3, 3, 0, 0, 4, 1, 4, 2, 4, 3, 4};
    auto& look = RurSGOccurrenceHook::Of(*m_Pyramid).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = 0xFF000030;  // an ordinary surface with a colour of its own
    look.m_AttributesB = 0xFF8000FF;
    m_Root->AddChild(m_Pyramid.Get());
}

void Scene::_AddLight() {
    const auto light = KelReference<Kel3DLightSourceRep>::Adopt(new Kel3DLightSourceRep);
    light->m_Diffuse = {1, 1, 1};
    light->m_Direction = {0, 0, -1};
    m_Lights.AddLight(light.Get());
}
