// A solid whose faces and edges have colours of their own, and a mark on one of its faces.
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelMeshDrawing.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vDrawInformation.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <array>
#include <fstream>

// Owns its draws, which a window may read a frame after the host has released the rep.
class Solid : public KelSurfacicRep {
public:
    // A run of the draw's indices, in a colour: red in the highest byte, alpha in the lowest.
    vDrawDescription Paint(vDrawDescription draw, uint32_t first, uint32_t count, uint32_t color) {
        draw.m_First = first;
        draw.m_Count = count;
        draw.m_Attribute = m_Draws.AddGAS({vGfxAttrib::eSurface | vGfxAttrib::eOwnColor, color});
        return draw;
    }

    vDrawInformation m_Draws;
};

int main() {
    Driver_InitializeRenderEngine();
    const auto pyramid = KelReference<Solid>::Adopt(new Solid);
    pyramid->m_Vertices.Set(KelVizVertexBuffer::ePositions,
                            {-1, -1, 0, 1, -1, 0, 1, 1, 0, -1, 1, 0, 0, 0, 1});
    pyramid->m_Triangles = std::vector<uint16_t>{0, 2, 1, 0, 3, 2, 0, 1, 4, 1, 2, 4, 2, 3, 4, 3, 0, 4};
    pyramid->m_Edges = std::vector<uint16_t>{0, 1, 1, 2, 2, 3, 3, 0, 0, 4, 1, 4, 2, 4, 3, 4};

    // The engine makes buffers of the mesh. Its draws in one colour, which come with them, aren't used.
    vDrawInformation mesh;
    KelDrawMesh(*pyramid, *KelIBufferFactory::CreateFor(*pyramid), mesh);
    vDrawDescription faces;
    faces.m_VertexAssembly = pyramid->m_Draws.AddVertexAssembly(mesh.GetVertexAssembly(0));
    vDrawDescription edges;
    edges.m_VertexAssembly = pyramid->m_Draws.AddVertexAssembly(mesh.GetVertexAssembly(1));
    edges.m_Topology = vDrawDescription::eLineList;
    edges.m_DrawType = vDrawDescription::eEdges;

    // A draw for each colour, whose triangles follow each other: one for each face takes up to six times as
    // long. Where the solid is cut, it has the colour of the first.
    pyramid->m_Draws.AddDraws(
        std::array{pyramid->Paint(faces, 0, 9, 0xE05040FF), pyramid->Paint(faces, 9, 3, 0xF0C040FF),
                   pyramid->Paint(faces, 12, 3, 0x50B060FF), pyramid->Paint(faces, 15, 3, 0x5080E0FF)});
    pyramid->m_Draws.AddDraws(
        std::array{pyramid->Paint(edges, 0, 8, 0x000000FF), pyramid->Paint(edges, 8, 8, 0xFFFFFFFF)}, true);
    pyramid->m_DrawInfo = &pyramid->m_Draws;
    // Who moves its vertices later calls m_DrawInfo->UnloadVertexAssembliesFromGPU(), then ReportGeometry of
    // its RurSGOccurrenceHook. With other numbers of vertices or triangles it gets new draws.

    // A mark is a rep: this one has a face of the same buffers. A solid with a matrix needs it here, too.
    const auto mark = KelReference<Solid>::Adopt(new Solid);
    faces.m_VertexAssembly = mark->m_Draws.AddVertexAssembly(mesh.GetVertexAssembly(0));
    mark->m_Draws.AddDraws(std::array{mark->Paint(faces, 9, 3, 0xF0C040FF)});
    mark->m_DrawInfo = &mark->m_Draws;
    mark->SetBoundingSphere({{0.75, 0, 0.25}, 1.07f});  // small marks have their outlines over large ones

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    viewpoint->Set({2, -3, 7}, {-2, 3, -7}, {0, 1, 0});
    viewpoint->AddRootRep(pyramid.Get());
    viewpoint->GetHighlightRepList().Append(mark.Get());

    KelSupport model(640, 480, nullptr);
    model.m_Settings.m_ViewMode = eKelViewShading | eKelViewEdges | eKelViewMaterials;
    model.m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
    model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
    model.GetLetter()->m_Settings.m_HighlightRendering[0].m_OutlineOn = 1;
    model.GetLetter()->m_Settings.m_HighlightRendering[0].m_OutlineColor = {255, 0, 255, 255};
    KelPixelImage picture(640, 480, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    support->Draw();

    std::ofstream file("solid.ppm", std::ios::binary);
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        file.write(reinterpret_cast<const char*>(picture.GetPixels()) + row * 640 * 3, 640 * 3);
    }
}
