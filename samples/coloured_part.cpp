// Colours at vertices, as scans and analyses have them: drawn as a triangle, and as points at its corners.
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelIBufferFactory.h>
#include <Arbor/KelReps.h>
#include <Arbor/KelSupport.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/RurSGOccurrenceObserver.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIVertexAssembly.h>
#include <Easel/KelPixelImage.h>
#include <OndixBase/Driver.h>

#include <array>
#include <fstream>

int main() {
    Driver_InitializeRenderEngine();
    vDrawInformation draws;  // outlives the part
    const auto part = KelReference<Kel3DCanonicalRep>::Adopt(new Kel3DCanonicalRep);
    // Three numbers for each of three corners; the colours below have four each, in the same
    // order: red, green, blue.
    part->m_Geometry.AddAttribute(vIDrawInfoStream::ePosition, 3, {-1, -1, 0, 1, -1, 0, 0, 1, 0});
    part->m_Geometry.AddAttribute(vIDrawInfoStream::eColor, 4, {1, 0, 0, 1, 0, 1, 0, 1, 0, 0, 1, 1});
    // The lower corners are 1.41 from the centre, so 1.5 holds them all.
    part->SetBoundingSphere({{0, 0, 0}, 1.5f});  // without it nothing is seen
    auto& look = RurSGOccurrenceHook::Of(*part).Edit<RurSGAttributesFeature>();
    look.m_AttributesA = vGfxAttrib::eOpenSurface | vGfxAttrib::eOwnColor;

    // The engine makes the buffers.
    const auto factory = KelIBufferFactory::CreateFor(*part);
    vIVertexAssembly* const assembly = factory->CreateVertexAssembly();
    factory->SetVertexBuffer(assembly, factory->CreateVertexBuffer(part->m_Geometry.GetVertices()));
    assembly->SetFlags(1);  // the vertices' colours count

    vDrawDescription triangle;
    triangle.m_Count = 3;  // vertices, as there are no indices
    triangle.m_VertexAssembly = draws.AddVertexAssembly(assembly);
    vGfxAttribPoint dot;
    dot.m_MarkerType = 16;  // a disc, by KelSymbolType
    dot.m_PointSize = 20;
    // Copied after the count and the assembly are set, so the points read the same three vertices
    // and colours as the triangle. Only the topology, the type and the marker differ.
    vDrawDescription points = triangle;
    points.m_Topology = vDrawDescription::ePoints;
    points.m_DrawType = vDrawDescription::eMarkers;
    points.m_Attribute = draws.AddPointAttrib(dot);
    draws.AddDraws(std::array{triangle, points});
    // A bare pointer, which is why the draws are declared before the part and so destroyed after
    // it.
    part->m_DrawInfo = &draws;

    const auto viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    viewpoint->SetMain3DViewpoint(1);
    viewpoint->SetProjectionType(eKelProjectionConic);
    // From 8 in front of the triangle straight at it, with y upwards.
    viewpoint->Set({0, 0, 8}, {0, 0, -1}, {0, 1, 0});
    viewpoint->AddRootRep(part.Get());

    KelSupport model(640, 480, nullptr);
    model.m_Settings.m_ViewMode = eKelViewShading | eKelViewMaterials;
    model.m_Settings.m_BackgroundColor = {0.9f, 0.9f, 0.9f, 1};
    // No lamp is added here, so full ambient light has to bring out the colours.
    model.m_Settings.m_GlobalAmbientLight = {1, 1, 1};
    model.m_Settings.m_DefaultMaterialProperties = {1, 0, 1};
    // As large as the model, with three bytes a pixel, which the loop at the end counts on.
    KelPixelImage picture(640, 480, RGB_8BIT);
    const auto support =
        KelReference<KelSupport>::Adopt(Driver_CreateSupport(&model, &picture, 0, Driver_RetainScene));
    support->AddViewpoint(viewpoint.Get());
    // The pixels are read below, so drawing comes first.
    support->Draw();

    // Binary, or some platforms would change bytes that look like line ends.
    std::ofstream file("coloured_part.ppm", std::ios::binary);
    // Width, height and the highest value; after the one line break the bare bytes follow.
    file << "P6 640 480 255\n";
    for (int row = 479; row >= 0; --row) {  // an image begins with its lowest row
        // Row 479 starts at byte 479 * 1920 = 919680 and is written first, since a PPM begins at
        // the top.
        file.write(reinterpret_cast<const char*>(picture.GetPixels()) + row * 640 * 3, 640 * 3);
    }
}
