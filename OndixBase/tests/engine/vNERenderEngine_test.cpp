/*
 * Tests the central render engine: its start, its settings, and the textures, materials, lookup
 * tables and decal boxes it hands out. Creation and Init are separate steps, and Init may be
 * repeated until the resource manager is there. Settings come from environment variables, so a
 * test that changes them restarts the engine. A texture name that leads nowhere gives a shared
 * fallback texture, whereas an unknown material or an incomplete lookup table gives null.
 */
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelPixelImageManager.h>
#include <Arbor/KelRurParameters.h>
#include <Arbor/KelTexturePixelImage.h>
#include <Arbor/KelVisuSettings.h>
#include <Kiln/vBufferAlloc_v2.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPass.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vSemanticManager.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNERenderEngine.h>

#include <cstdlib>

#include "DrawReader.h"
#include "PictureFiles.h"
#include "SharedEngine.h"
#include "model/vNEEngineTextures.h"
#include "textures/vNETexture.h"
#include "textures/vNETextureFactory.h"

namespace {

class RenderEngine : public SharedEngine {
protected:
    static vNERenderEngine& Get() { return *vNERenderEngine::GetInstance(); }
    static void Restart() {
        vNERenderEngine::DestroyInstance();
        Start();
    }
};

// Does without the fixture because it has to see the engine before a resource manager exists.
TEST(RenderEngineStart, WaitsForTheResourceManager) {
    vNERenderEngine::CreateInstance();
    auto& engine = *vNERenderEngine::GetInstance();
    EXPECT_EQ(engine.GetRasterizerForceMode(1), 1u);
    // Without a resource manager, Init changes the force mode but creates neither allocators nor
    // passes. The call after CreateInstance completes the start.
    engine.Init();
    EXPECT_EQ(engine.GetRasterizerForceMode(1), 2u);
    EXPECT_EQ(engine.GetBufferAllocVBO(), nullptr);
    EXPECT_TRUE(vPassRegistry::GetEntries().empty());

    vResourceManager::CreateInstance();
    engine.Init();
    vBufferAlloc_v2* const allocator = engine.GetBufferAllocVBO();
    EXPECT_NE(allocator, nullptr);
    EXPECT_EQ(vPassRegistry::GetEntries().size(), 33u);
    EXPECT_FALSE(vSemanticManager::GetNames().empty());
    // A further Init must keep the allocator, since others may hold the pointer.
    engine.Init();
    EXPECT_EQ(engine.GetBufferAllocVBO(), allocator);
    EXPECT_TRUE(vNERenderEngine::DestroyInstance());
    EXPECT_FALSE(vNERenderEngine::DestroyInstance());
}

TEST_F(RenderEngine, ReadsItsSettings) {
    EXPECT_EQ(Get().GetRasterizerForceMode(0), 1u);
    EXPECT_FALSE(Get().IsRasterizerForceModeSet(1));
    EXPECT_EQ(Get().GetVIDBufferedDrawFlag(), 0);
    g_KelVisuSettings.m_VIDBufferedDraw = 1;
    // Text that is no number counts as mode 0, yet the mode is considered set because the variable
    // exists.
    setenv("RurRasterizerForceMode", "abc", 1);
    setenv("RurRasterizerForceModeOtherVp", "5", 1);
    // The value is read as a leading number, so 1x disables sharing just like 1, while 0 and 2
    // leave it on.
    const std::pair<const char*, bool> sharing[] = {{"1", false}, {"1x", false}, {"0", true}, {"2", true}};
    for (const auto& [text, isShared] : sharing) {
        setenv("RurDisableSharing", text, 1);
        Restart();
        EXPECT_EQ(Get().GetBufferAllocVBO() != nullptr, isShared) << text;
        // A reset must neither end sharing nor turn it on: allocators are available afterwards
        // exactly when they were before.
        Get().ResetBufferAllocators();
        EXPECT_EQ(Get().GetBufferAllocIBO() != nullptr, isShared) << text;
    }
    EXPECT_EQ(Get().GetRasterizerForceMode(1), 0u);
    EXPECT_EQ(Get().GetRasterizerForceMode(0), 5u);
    EXPECT_TRUE(Get().IsRasterizerForceModeSet(1));
    EXPECT_TRUE(Get().IsRasterizerForceModeSet(0));
    EXPECT_EQ(Get().GetVIDBufferedDrawFlag(), 1);
}

TEST_F(RenderEngine, FindsTexturesByName) {
    const auto picture = KelReference<KelTexturePixelImage>::Adopt(new KelTexturePixelImage);
    const uint8_t pixels[4 * 4 * 3] = {};
    picture->SetPixels(4, 4, KelPixelImageFormat::RGB_8BIT, pixels, 0);
    KelTexturePixelImage::RegisterImage("a.b.proc", picture.Get());
    // The same picture under an upper case ending is not found below, because the ending is
    // compared with its case.
    KelTexturePixelImage::RegisterImage("a.PROC", picture.Get());
    // This one goes to the image manager instead of the registered images, so both sources are
    // searched.
    KelPixelImageManager::GetInstance()->AddImage("wood.procedural", picture.Get());
    // A clone is a separate object, so finding the file cannot be mistaken for getting the
    // fallback.
    const ONK::vSmartPtr<vTextureResource> file = Get().GetFallbackTexture()->Clone();
    vResourceManager::GetInstance()->Declare("Texture", "stone.dds", file.Get());

    vTextureResource* const fallback = Get().GetFallbackTexture();
    EXPECT_EQ(vGraphicsCore::GetTextureData(fallback->GetHandle(), 0, 0)[3], 1);
    for (const char* name : {"a.b.proc", "wood.procedural"}) {
        const ONK::vSmartPtr<vTextureResource> texture = Get().CreateTexture(name);
        EXPECT_EQ(texture->GetResourceName(), name);
        EXPECT_EQ(texture->GetDesc().m_Width, 4u);
    }
    EXPECT_EQ(Get().CreateTexture("stone.dds"), file.Get());
    // An empty name and paths leading out of the resource folders end at the fallback like any
    // unknown name.
    for (const char* name : {"a.PROC", "unknown.proc", "unknown", "", "../../secret", "/etc/passwd"}) {
        EXPECT_EQ(Get().CreateTexture(name), fallback) << name;
    }
}

TEST_F(RenderEngine, GivesThePassSystemItsTextures) {
    auto& textures = *vNEEngineTextures::GetInstance();
    vTextureResource* const fallback = Get().GetFallbackTexture();
    EXPECT_EQ(textures.CreateTexture("unknown"), fallback);
    EXPECT_EQ(textures.GetResource(vNETexture_WrapResource(fallback)), fallback);
    EXPECT_FALSE(textures.GetResource({}));
    // The pass system's textures live and die with the engine, so the reference above must not be
    // used from here on.
    vNERenderEngine::DestroyInstance();
    EXPECT_EQ(vNEEngineTextures::GetInstance(), nullptr);
    Start();
    EXPECT_NE(vNEEngineTextures::GetInstance(), nullptr);
}

TEST_F(RenderEngine, GivesMaterialsTheHostsParameters) {
    vResourceManager::GetInstance()->Declare("Effect", "ground", vEffect::CreateInstance());
    KelRurParameters parameters;
    parameters.SetParamColorRGB("color", {0.25f, 0.5f, 1, 0}, 0);
    parameters.SetParamPosition("position", {1, 2, 3}, 0);
    parameters.SetParamState("state", -7, 0);
    // A texture given by name goes through the usual search and ends at the fallback, while the
    // null texture in the next line leaves its parameter unset.
    parameters.SetParamTexture("map", KelString("unknown"), 0);
    parameters.SetParamTexture("empty", IRurTexturePtr(), 0);
    // The option arrives in the material as 3, so the bit 0x10000 does not belong to its value.
    parameters.SetParamShaderOption("option", true, 0x10003, 0);

    const ONK::vSmartPtr<vMaterial> material = Get().CreateMaterial("ground.xml", &parameters);
    ASSERT_TRUE(material);
    float values[3] = {};
    material->GetParameterFloat3("color", values);
    EXPECT_EQ(values[1], 0.5f);
    material->GetParameterFloat3("position", values);
    EXPECT_EQ(values[2], 3.0f);
    int32_t state = 0;
    material->GetParameterInt("state", state);
    EXPECT_EQ(state, -7);
    vTextureResource* texture = nullptr;
    material->GetParameterTexture("map", texture);
    EXPECT_EQ(texture, Get().GetFallbackTexture());
    EXPECT_TRUE(FAILED(material->GetParameterTexture("empty", texture)));
    EXPECT_EQ(vShaderOptions::GetValue(material->GetOptions(), "option"), 3);

    EXPECT_EQ(Get().CreateMaterial("unknown", &parameters), nullptr);
}

TEST_F(RenderEngine, LookupTablesNeedAllTheirFiles) {
    vNETextureFactory factory;
    RurTextureFactory::SetImplementation(&factory);
    const PictureFiles files;
    const auto write = [&](const std::string& name, uint8_t value) {
        return files.Write(name + ".dds", PictureFiles::MakeDDS(1, 1, 1, {value, value, value}));
    };
    // Writes three of the four area light tables. The missing one has to keep the whole texture
    // from being made, and env_brdf_0 alone is not enough for the other lookup texture either.
    for (const char* name : {"AreaLightGGX1", "AreaLightGGX2", "AreaLightSheenAshikmin"}) {
        write(name, 10);
    }
    const std::string path = write("env_brdf_0", 0);
    auto& resources = *vResourceManager::GetInstance();
    resources.RegisterExtension("Texture", ".dds");
    // Cuts the path behind its last slash, which leaves the folder of the files.
    resources.RegisterPath("Texture", path.substr(0, path.rfind('/') + 1).c_str());

    EXPECT_FALSE(Get().GetAreaLightLUTTexture());
    EXPECT_FALSE(Get().GetEnvBRDFTexture());
    // A failed attempt is not remembered, so adding the missing file is enough for the next call.
    write("AreaLightSheenEstevez", 77);
    const IRurTexturePtr table = Get().GetAreaLightLUTTexture();
    ASSERT_TRUE(table);
    const uint32_t texture = vNETexture_GetResource(table)->GetHandle();
    // Each file becomes a layer. The value 77 in layer 3 and 10 in layer 2 show that the order of
    // the files is kept.
    EXPECT_EQ(vGraphicsCore::GetTextureData(texture, 0, 2)[0], 10);
    EXPECT_EQ(vGraphicsCore::GetTextureData(texture, 0, 3)[0], 77);
    EXPECT_EQ(Get().GetAreaLightLUTTexture(), table);
    Get().ReleaseLookupTextures();
    // The old table is still held here, so a new one cannot reuse its address and the comparison
    // is reliable.
    EXPECT_NE(Get().GetAreaLightLUTTexture(), table);
    // The factory is a local object, so it has to be withdrawn before it goes out of scope.
    RurTextureFactory::SetImplementation(nullptr);
}

TEST_F(RenderEngine, DrawsDecalsInABox) {
    EXPECT_EQ(Get().GetDecalBoundingPrimitive(nullptr), nullptr);
    KelDecalProjector projector;
    for (int round = 0; round < 2; ++round) {
        const vPrimitive* box = Get().GetDecalBoundingPrimitive(&projector);
        ASSERT_NE(box, nullptr);
        EXPECT_NE(box->m_Mesh, 0u);
        EXPECT_EQ(box, Get().GetDecalBoundingPrimitive(&projector));
        // Closed and seen from outside: the volume below all triangles together is that of the unit cube.
        const DrawReader reader(*box->GetVertexStream(), box->GetIndexStream());
        const std::vector<float> p = reader.GetFloats("_SBPosition");
        // Six faces of two triangles, each with three corners of three floats.
        ASSERT_EQ(p.size(), 12u * 9);
        float volume = 0;
        for (const float* t = p.data(); t < p.data() + p.size(); t += 9) {
            // Adds the signed volume of the tetrahedron between each triangle and the origin, a ·
            // (b × c) / 6. For a cube centered there, each triangle gives 1/12, so a single one
            // turned the wrong way would lower the sum to 10/12.
            volume += (t[0] * (t[4] * t[8] - t[5] * t[7]) + t[1] * (t[5] * t[6] - t[3] * t[8]) +
                       t[2] * (t[3] * t[7] - t[4] * t[6])) /
                      6;
        }
        EXPECT_FLOAT_EQ(std::abs(volume), 1.0f);
        // An engine stop takes it away; the next use builds it again.
        Get().ResetBufferAllocators();
    }
    // Other shapes have nothing to draw, unknown ones no primitive.
    projector.m_BoundingGeom = 1;
    EXPECT_NE(Get().GetDecalBoundingPrimitive(&projector), nullptr);
    projector.m_BoundingGeom = 3;
    EXPECT_EQ(Get().GetDecalBoundingPrimitive(&projector), nullptr);
}

}  // namespace
