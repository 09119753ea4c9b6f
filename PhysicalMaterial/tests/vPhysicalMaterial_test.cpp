/*
 * Tests physical materials through their public interface: what a setter stores, which shader
 * options it switches on, which arguments it refuses and what outlives a stop of the render
 * engine. The fixture makes a fresh material for each test and passes itself as the owner, so that
 * change notifications can be counted. The tests read results back through the getters, through
 * the options borrowed from the implementation, or from the underlying vMaterial reached by
 * FromInterface. The engine belongs to the process rather than to one test, and the constructor
 * sees to it that it runs before the material is made.
 */
#include "vPhysicalMaterial.h"

#include <Abacus/KelMatrices.h>
#include <Anvil/vGraphicsCore.h>
#include <Bedrock/KelReports.h>
#include <OndixBase/Driver.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "engine/vNEStartGuard.h"

namespace {

using Float = VPM::ParameterFloat::Type;
using Float3 = VPM::ParameterFloat3::Type;
using Material = std::unique_ptr<KelIPhysicalMaterial>;
using Pair = std::pair<float, float>;

class PhysicalMaterial : public testing::Test, protected KelIPhysicalMaterialOwner {
protected:
    // The install path goes into the environment before the engine starts, so that it is in place
    // for whatever the start reads. The final 1 overwrites a path set outside the tests.
    PhysicalMaterial() {
        KelReports::SetEcho(false);
        setenv("KelInstallPath", ONDIX_SAMPLE_INSTALLATION, 1);
        vNEEnsureStarted();
        m_Material.reset(Driver_CreatePhysicalMaterial(this));
        m_Options = &vPhysicalMaterial::FromInterface(m_Material.get())->GetMaterialOptions();
    }
    void OnPhysicalMaterialChanged(int) override { ++m_Changes; }

    // NAN equals no number, itself included, so a getter that reports success without writing a
    // value still fails the caller's comparison.
    static float Get(const Material& material, Float type) {
        float value = NAN;
        EXPECT_EQ(material->GetFloatParameter(type, value), S_OK);
        return value;
    }
    // The pair is (multiplier, addend).
    static Pair GetCoefficients(const Material& material, Float type) {
        Pair pair;
        EXPECT_EQ(material->GetFloatMADCoefficients(type, pair.first, pair.second), S_OK);
        return pair;
    }
    // Starts at 0 because the tests expect 1 or -1: a parameter that isn't found can't pass for
    // either.
    static float GetBinormalScale(const Material& material) {
        float scale = 0;
        vPhysicalMaterial::FromInterface(material.get())
            ->GetMaterial()
            ->GetParameterFloat("normalMapBinormalScale", scale);
        return scale;
    }

    Material m_Material;
    // Borrowed from m_Material's implementation, so it must not be used after m_Material is reset.
    const vPhysicalMaterialOptions* m_Options = nullptr;
    int m_Changes = 0;
};

// Roughness and glossiness are two views of one stored number. Glossiness returns the same 0.3,
// and its coefficients do the inversion: -1 * 0.3 + 1 = 0.7.
TEST_F(PhysicalMaterial, RoughnessDrivesGlossiness) {
    ASSERT_EQ(m_Material->SetFloatParameter(Float::roughness, 0.3f), S_OK);
    EXPECT_EQ(Get(m_Material, Float::roughness), 0.3f);
    EXPECT_EQ(Get(m_Material, Float::glossiness), 0.3f);
    EXPECT_EQ(GetCoefficients(m_Material, Float::glossiness), Pair(-1, 1));
    EXPECT_EQ(GetCoefficients(m_Material, Float::roughness), Pair(1, 0));

    ASSERT_EQ(m_Material->SetFloatMADCoefficients(Float::roughness, 2, 0.5f), S_OK);
    // Roughness coefficients apply to the inverted value: 2 * (1 - x) + 0.5 = -2x + 2.5.
    EXPECT_EQ(GetCoefficients(m_Material, Float::glossiness), Pair(-2, 2.5f));
    EXPECT_EQ(GetCoefficients(m_Material, Float::roughness), Pair(2, 0.5f));
    EXPECT_TRUE(m_Options->GetMadOption(Float::glossiness));
    EXPECT_TRUE(m_Options->GetMadOption(Float::roughness));
    // (1, 0) changes nothing, so roughness needs no shader option for it. Glossiness is then back
    // at (-1, 1), which is still a real calculation and keeps its option.
    m_Material->SetFloatMADCoefficients(Float::roughness, 1, 0);
    EXPECT_TRUE(m_Options->GetMadOption(Float::glossiness));
    EXPECT_FALSE(m_Options->GetMadOption(Float::roughness));

    m_Material->SetFloatTextureMode(Float::roughness, 1);
    EXPECT_EQ(m_Material->GetFloatTextureMode(Float::glossiness), 1u);
}

TEST_F(PhysicalMaterial, SettingsSelectShaderOptions) {
    using Option = vPhysicalMaterialOptions::Type;
    // NaN is not equal to 0 and so counts as anisotropic; an exact 0 switches the option off
    // again.
    m_Material->SetFloatParameter(Float::anisotropy, NAN);
    EXPECT_TRUE(m_Options->GetOption(Option::AnisotropicDistribution));
    m_Material->SetFloatParameter(Float::anisotropy, 0);
    EXPECT_FALSE(m_Options->GetOption(Option::AnisotropicDistribution));

    EXPECT_EQ(m_Material->SetFabricsMode(VPM::FabricsMode::eVelvet), S_OK);
    EXPECT_TRUE(m_Options->GetOption(Option::UseVelvet));
    EXPECT_EQ(m_Material->SetFabricsMode(VPM::FabricsMode::eSilkVelvet), S_OK);
    EXPECT_EQ(m_Material->SetFabricsMode(static_cast<VPM::FabricsMode::Type>(3)), E_FAIL);
    // Compares the whole set: velvet was replaced rather than joined, the anisotropic option is
    // gone, and the refused mode 3 left silk velvet in place.
    EXPECT_EQ(m_Options->GetOptions(), vShaderOptions::EnableOption({}, "UseSilkVelvet", 1));

    // The setters above may have notified the owner already, so counting starts afresh here.
    // Setting the same alpha mode twice must notify once.
    m_Changes = 0;
    m_Material->SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
    m_Material->SetAlphaMode(VPM::AlphaMode::eDiffuseChannel);
    EXPECT_EQ(m_Changes, 1);
    EXPECT_TRUE(m_Options->GetOption(Option::UseAlphaDiffuseChannel));

    m_Material->SetNormalMapConvention(VPM::NormalMapConvention::NegativeY);
    EXPECT_EQ(GetBinormalScale(m_Material), -1);
    // A value outside the enum falls back to scale 1. It comes after NegativeY, so the 1 can't be
    // left over from the initial state.
    m_Material->SetNormalMapConvention(static_cast<VPM::NormalMapConvention::Type>(-1));
    EXPECT_EQ(GetBinormalScale(m_Material), 1);
}

// Tries an index below the tables and two above them. A refused getter must also leave its output
// argument alone, which the 7 shows.
TEST_F(PhysicalMaterial, RefusesParametersOutsideTheTables) {
    for (const int type : {-1, 20, 1000}) {
        float value = 7;
        EXPECT_EQ(m_Material->SetFloatParameter(static_cast<Float>(type), 1), E_FAIL);
        EXPECT_EQ(m_Material->GetFloatParameter(static_cast<Float>(type), value), E_FAIL);
        EXPECT_EQ(m_Material->SetFloat3MADCoefficients(static_cast<Float3>(type), 1, 1, 1, 0, 0, 0), E_FAIL);
        EXPECT_EQ(m_Material->SetMapEnabled(static_cast<VPM::ParameterMap::Type>(type), true), E_FAIL);
        EXPECT_EQ(value, 7);
    }
    // flakesWeight is refused here for having neither a texture mode nor coefficients.
    EXPECT_EQ(m_Material->SetFloatTextureMode(Float::flakesWeight, 1), E_FAIL);
    EXPECT_EQ(m_Material->SetFloatMADCoefficients(Float::flakesWeight, 1, 1), E_FAIL);
    // None of the refused calls may have switched on an option.
    EXPECT_FALSE(m_Options->GetOptions());
}

TEST_F(PhysicalMaterial, KeepsItsLookOverAnEngineStop) {
    Kel3x3Matrix uv;
    uv.SetComponents({2, 3}, {4, 5}, {6, 7});
    m_Material->SetFloatParameter(Float::roughness, 0.3f);
    m_Material->SetFloatParameter(Float::coatingScale, 4);
    m_Material->SetFloat3Parameter(Float3::flakesColor, 1, 2, 3);
    m_Material->SetFloat3MADCoefficients(Float3::flakesColor, 2, 2, 2, 1, 1, 1);
    m_Material->SetUvTransformation(uv);
    m_Material->SetDiffuseAlphaMultiplier(0.5f);
    VPM::SamplingDesc sampling;
    sampling.TexCoordUWrap = VPM::Wrapping::eMirror;
    m_Material->SetFloat3Sampling(Float3::diffuse, sampling);
    // Taken while the engine runs, and without an owner to notify.
    const Material clone(m_Material->Clone(nullptr));
    // Looks at the sampler of the material that is drawn, not at the stored description. A missing
    // sampler counts as not mirrored.
    const auto isMirrored = [](const Material& material) {
        const vMaterial* const drawn = vPhysicalMaterial::FromInterface(material.get())->GetMaterial();
        const auto* const sampler =
            vGraphicsCore::GetSamplerDesc(drawn->GetParameterSampler("diffuseSampler"));
        return sampler != nullptr && sampler->WrapU == vWrapMode::Mirror;
    };
    // Roughness was set, but glossiness is read, so the link between the two is checked as well.
    // For the colour and its coefficients, the last component of each triple stands for the rest.
    const auto hasLook = [&](const Material& material) {
        float color[3] = {}, mad[6] = {};
        Kel3x3Matrix matrix;
        EXPECT_EQ(material->GetFloat3Parameter(Float3::flakesColor, color[0], color[1], color[2]), S_OK);
        EXPECT_EQ(material->GetFloat3MADCoefficients(Float3::flakesColor, mad[0], mad[1], mad[2], mad[3],
                                                     mad[4], mad[5]),
                  S_OK);
        EXPECT_EQ(material->GetUvTransformation(matrix), S_OK);
        return Get(material, Float::glossiness) == 0.3f && Get(material, Float::coatingScale) == 4 &&
               GetCoefficients(material, Float::glossiness) == Pair(-1, 1) && color[2] == 3 && mad[2] == 2 &&
               mad[5] == 1 && matrix == uv && material->GetDiffuseAlphaMultiplier() == 0.5f;
    };
    EXPECT_TRUE(hasLook(clone));

    Driver_StopRenderEngine();
    float value = 0;
    EXPECT_EQ(m_Material->GetFloatParameter(Float::roughness, value), E_FAIL);
    // Must leave no trace: the checks below still expect 0.3.
    EXPECT_EQ(m_Material->SetFloatParameter(Float::roughness, 1), E_FAIL);
    EXPECT_EQ(m_Material->GetFloatTextureMode(Float::roughness), 0xFFFFFFFF);
    // The fallback of 1, not the 0.5 that was set.
    EXPECT_EQ(m_Material->GetDiffuseAlphaMultiplier(), 1);
    // Set between the two stops; the restart further down must bring it back.
    m_Material->SetNormalMapConvention(VPM::NormalMapConvention::NegativeY);
    EXPECT_TRUE(hasLook(clone));
    // A clone made after the stop must carry the look too.
    EXPECT_TRUE(hasLook(Material(m_Material->Clone(nullptr))));
    Driver_StopRenderEngine();

    Driver_RestartRenderEngine();
    EXPECT_TRUE(hasLook(m_Material));
    EXPECT_EQ(GetBinormalScale(m_Material), -1);
    EXPECT_TRUE(isMirrored(m_Material));
    // Gives other maps a sampler before the clone's diffuse sampler is looked at; the mirrored one
    // must still be restored.
    clone->SetMapsSampling({});
    EXPECT_TRUE(isMirrored(clone)) << "also when another sampler is new";

    // Changes to the clone must not reach the material it came from.
    clone->SetFloatParameter(Float::glossiness, 1);
    clone->SetCoating(true);
    EXPECT_TRUE(hasLook(m_Material));
    EXPECT_FALSE(m_Material->GetCoating());
}

// An object that merely implements the interface is told apart from a vPhysicalMaterial and gives
// null, as null itself does.
TEST_F(PhysicalMaterial, KnowsItsOwnKind) {
    KelIPhysicalMaterial foreign;
    EXPECT_EQ(vPhysicalMaterial::FromInterface(&foreign), nullptr);
    EXPECT_EQ(vPhysicalMaterial::FromInterface(nullptr), nullptr);
}

}  // namespace
