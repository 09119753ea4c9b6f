/*
 * Checks that the pool hands out the same materials in the same order in every frame, cleared of
 * the last frame's parameters, and that the caches built on it give one material to equal
 * parameters, effect and shader options within a frame. The fixture creates the underlying
 * vNEMaterialPool first and the pool under test on top of it. NotifyNewFrame is what ends a frame.
 */
#include "batching/vVolMaterialPool.h"

#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelReference.h>
#include <Kiln/vRenderMatrix.h>
#include <gtest/gtest.h>

#include "materials/vNEMaterialPool.h"

namespace {

class vVolMaterialPoolTest : public testing::Test {
protected:
    vVolMaterialPoolTest() {
        vNEMaterialPool::Create();
        vVolMaterialPool::CreateInstance();
        m_Pool = vVolMaterialPool::GetInstance();
    }
    ~vVolMaterialPoolTest() override { vVolMaterialPool::DestroyInstance(); }

    static float GetFloat(const vMaterial& material, const char* name) {
        // Stays -1 when the material has no such parameter, so -1 reads as "not set" in the tests.
        float value = -1;
        material.GetParameterFloat(name, value);
        return value;
    }

    vVolMaterialPool* m_Pool = nullptr;
    const ONK::vSmartPtr<vEffect> m_Effect{vEffect::CreateInstance()};
};

TEST_F(vVolMaterialPoolTest, EveryFrameGetsTheSameMaterialsAnew) {
    vEffect* const effect = m_Effect.Get();
    vMaterial* const first = m_Pool->GetMaterial(effect);
    vMaterial* const second = m_Pool->GetMaterial(effect);
    EXPECT_NE(first, second);
    first->SetParameterFloat("u_Gamma", 2);

    m_Pool->NotifyNewFrame();
    EXPECT_EQ(m_Pool->GetMaterial(effect), first);
    EXPECT_EQ(m_Pool->GetMaterial(effect), second);
    EXPECT_EQ(GetFloat(*first, "u_Gamma"), -1);
    EXPECT_EQ(m_Pool->GetMaterial(nullptr), nullptr);

    // Cleaning returns both materials to the underlying pool. Taking one directly from there gives
    // first, so the next request through m_Pool gets second.
    EXPECT_EQ(vVolMaterialPool::Clean(), 0);
    EXPECT_EQ(vNEMaterialPool::AcquireMaterial(effect), first) << "it was given back";
    EXPECT_EQ(m_Pool->GetMaterial(effect), second);
}

TEST_F(vVolMaterialPoolTest, EqualLooksShareAMaterialWithinAFrame) {
    using Cache = vVolTextGammaMaterialCache;
    vEffect* const effect = m_Effect.Get();
    const ONK::vSmartPtr<vEffect> other(vEffect::CreateInstance());
    vVolTextGammaMaterialParams thin;
    vVolTextGammaMaterialParams bold;
    bold.m_Gamma = 2;

    vMaterial* const material = Cache::GetMaterial(thin, effect);
    EXPECT_EQ(GetFloat(*material, "u_Gamma"), 1);
    EXPECT_EQ(Cache::GetMaterial(thin, effect), material);
    EXPECT_NE(Cache::GetMaterial(bold, effect), material);
    EXPECT_NE(Cache::GetMaterial(thin, other.Get()), material);
    // The pool's current options are part of the key. Clearing them finds the first material
    // again, so the lit one was added beside it.
    m_Pool->m_Options.Enable(vShaderOptions::eLit);
    EXPECT_NE(Cache::GetMaterial(thin, effect), material);
    m_Pool->m_Options.Clear();
    EXPECT_EQ(Cache::GetMaterial(thin, effect), material);

    m_Pool->NotifyNewFrame();
    // A new frame forgets the entries but not the materials: bold now gets the one that thin had,
    // and its gamma of 2 replaces the 1.
    EXPECT_EQ(Cache::GetMaterial(bold, effect), material);
    EXPECT_EQ(GetFloat(*material, "u_Gamma"), 2);
}

TEST_F(vVolMaterialPoolTest, NothingIsKeptOfAFailure) {
    vNEMaterialPool::Destroy();
    EXPECT_EQ(m_Pool->GetMaterial(m_Effect.Get()), nullptr);
    EXPECT_EQ(vVolTextColorMaterialCache::GetMaterial({}, m_Effect.Get()), nullptr);
    // A null result must not stay in the cache, or the lookups after Create would still find it.
    m_Pool->NotifyNewFrame();
    vNEMaterialPool::Create();
    EXPECT_NE(m_Pool->GetMaterial(m_Effect.Get()), nullptr);
    EXPECT_NE(vVolTextColorMaterialCache::GetMaterial({}, m_Effect.Get()), nullptr);
}

TEST_F(vVolMaterialPoolTest, AHostMaterialKeepsTheOptionsOfTheDraw) {
    const auto host = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    // Element 12 holds the translation of 0.5, which is looked for at the same index in the float
    // copy.
    double matrix[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0.5, 0, 0, 1};
    vVolTexturedMaterialParams params;
    params.m_GraphicMaterial = host.Get();
    params.m_TextureMatrix = vRenderMatrix::CreateVolatile(matrix);
    params.m_ClipPlanes = {4, 2, -1, -1, -1, -1};
    m_Pool->m_Options.Enable(vShaderOptions::eTextureMatrix);

    const vMaterial& material = *vVolTexturedMaterialCache::GetMaterial(params, m_Effect.Get());
    EXPECT_EQ(vShaderOptions::GetValue(material.GetOptions(), vShaderOptions::eTextureMatrix), 1);
    std::array<float, 16> set = {};
    EXPECT_GE(material.GetParameterMatrix("u_TextureMatrix", set.data()), 0);
    EXPECT_EQ(set[12], 0.5f);
    // Starts at -2, which isn't among the clip planes above, so an unset parameter can't pass for
    // one.
    int32_t plane = -2;
    material.GetParameterInt("u_ClipPlaneIndex_1", plane);
    EXPECT_EQ(plane, 2);
}

}  // namespace
