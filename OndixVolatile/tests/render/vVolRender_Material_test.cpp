/*
 * Checks how the volatile render turns its state into materials and draws. In most tests a lambda
 * given to Draw changes the render's state, calls SetUp for one slot and reads options, effect and
 * parameters back from the material that became current. The tests of the second fixture push
 * simple draws instead and look at the packets that Draw returns. Pools, generator, tracker and
 * resources are singletons shared with the render, so a test can prepare or inspect them from
 * outside. State written straight into a member needs MarkMaterialDirty before the next SetUp,
 * whereas the setters tell the render themselves.
 */
#include <Arbor/KelClippingFilters.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelMaterialIBLParameters.h>
#include <Arbor/KelRurAlgo.h>
#include <Arbor/KelViewMode.h>
#include <Arbor/KelVisuTexture.h>
#include <Arbor/l_KelSupport.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vStaticStreams.h>
#include <OndixBase/vVertexAssembly.h>
#include <OndixBase/vZEFXEffect.h>

#include "MaterialFixture.h"
#include "Reports.h"
#include "VolatileFixture.h"
#include "geometry/vNEHostDraws.h"
#include "streams/vImplDrawable_RawStreams.h"
#include "vPhysicalMaterial.h"

namespace {

using Kind = vVolMaterialKind;
using Slot = vVolMaterialSlot;

// The helpers are static and read the material through its public getters, so they serve inside
// the lambdas as well as outside. Their fallback value is -1, which the tests expect for an option
// that isn't set.
class vVolRenderMaterialTest : public VolatileFixture {
protected:
    // Runs the setup for one slot and returns what it left as the current material, which is null
    // where the slot has nothing to show, as with Text3D. The name hides the framework's SetUp()
    // but doesn't override it, because the parameters differ.
    static vMaterial* SetUp(OpenVolRender& render, Kind kind = Kind::Triangles, Slot slot = Slot::Geometry,
                            uint32_t flags = eVolSetupPlain) {
        render.SetupMaterial(kind, slot, flags);
        return render.m_CurrentMaterial;
    }
    // A template because options are asked for both by number, as with eLit, and by name, as with
    // "TrianglePrimitives".
    template <class Option>
    static int32_t GetOption(const vMaterial* material, Option option) {
        return vShaderOptions::GetValue(material->GetOptions(), option);
    }
    // Starts from -1 in each component, which no expected colour contains, so a parameter that
    // isn't written can't pass for a black or white one.
    static std::array<float, 4> GetColor(const vMaterial* material, const char* name = "u_DiffuseColor") {
        std::array<float, 4> color = {-1, -1, -1, -1};
        material->GetParameterFloat4(name, color.data());
        return color;
    }
    // Starts from -1 for the same reason: 0 is a valid index in the tests that use this.
    static int32_t GetInt(const vMaterial* material, const char* name) {
        int32_t value = -1;
        material->GetParameterInt(name, value);
        return value;
    }
    static vEffect* GetEffect(vNEDefaultResources::Effect effect) {
        return vNEDefaultResources::GetInstance()->GetEffect(effect);
    }
};

TEST_F(vVolRenderMaterialTest, KeepsAMaterialUntilSomethingChanges) {
    // The pool's options are a reference to shared state. What is enabled here goes into the next
    // material that is set up, whichever render asks for it.
    vVolShaderOptions& options = vVolMaterialPool::GetInstance()->m_Options;
    Draw([&](OpenVolRender& render) {
        render.SetColor(1, 0, 0, 1);
        vMaterial* const red = SetUp(render);
        ASSERT_TRUE(red);
        // A change that nobody was told of isn't seen.
        render.m_Color = {0, 0, 1, 1};
        // m_Color is written past SetColor, so the render still takes its material for current and
        // returns the red one.
        EXPECT_EQ(SetUp(render), red);

        render.SetColor(0, 1, 0, 1);
        vMaterial* const green = SetUp(render);
        EXPECT_NE(green, red);
        // Going back to an earlier colour must find the earlier material again, not build a third
        // one.
        render.SetColor(1, 0, 0, 1);
        EXPECT_EQ(SetUp(render), red) << "equal draws share a material";

        // Each slot has its own.
        EXPECT_EQ(SetUp(render, Kind::Points, Slot::Marker)->GetEffect(),
                  GetEffect(vNEDefaultResources::Effect::BasePoint));
        // The marker setup in between made another material current. The geometry slot must still
        // come back to red without any change of state.
        EXPECT_EQ(SetUp(render), red);

        // An option of one draw doesn't reach the next one.
        options.Enable(vShaderOptions::eVertexColors);
        vMaterial* const withColors = SetUp(render);
        EXPECT_EQ(GetOption(withColors, vShaderOptions::eVertexColors), 1);
        // The setup uses up the pool's options, so they are back to their defaults here. Were they
        // kept, the next SetUp would give vertex colours to a draw that has none.
        EXPECT_EQ(options.Get(), vShaderOptions::Options());
        EXPECT_EQ(SetUp(render), red);
        // The red material was made before the option was enabled. It must not have been changed
        // in place, since earlier draws may still use it.
        EXPECT_EQ(GetOption(red, vShaderOptions::eVertexColors), -1);
    });
}

TEST_F(vVolRenderMaterialTest, OptionsFollowTheState) {
    struct Case {
        uint32_t m_Flags;
        uint32_t m_Option;
        int32_t m_Value;
    };
    // The options of two flags that depend on each other come with both.
    constexpr Case kCases[] = {
        {eVolLit, vShaderOptions::eLit, 1},
        {eVolClipPlanes, vShaderOptions::eClippingPlanes, 1},
        {eVolClipPlanes, vShaderOptions::eClippingPlaneCount, 3},
        {eVolClipPlanes, vShaderOptions::eClipping, 1},
        {eVolClipSpheres, vShaderOptions::eClippingSphereCount, 2},
        {eVolTwoSided, vShaderOptions::eClipping, 1},
        {eVolCurveClipping, vShaderOptions::eCurveClipping, 1},
        {eVolLocalIBL, vShaderOptions::eLocalIBL, 1},
        {eVolLocalIBL | eVolLocalIBLTransformed, vShaderOptions::eLocalIBLTransformed, 1},
        {eVolTextureMatrix, vShaderOptions::eTextureMatrix, 1},
        {eVolLightMap, vShaderOptions::eLightMap, 1},
        {eVolLightMap | eVolLightingA, vShaderOptions::eLightMap, 2},
        {eVolLightingB, vShaderOptions::eLightChannels, 1},
        {eVolScissorStencil, vShaderOptions::eScissorStencil, 1},
        {eVolZTestAnnotation, vShaderOptions::eZTestAnnotation, 1},
    };
    // Planes and spheres are handed over once, before the loop. The flags then decide whether they
    // count: with eVolClipPlanes the plane count option is 3, with no flags it is -1.
    Draw([&](OpenVolRender& render) {
        KelClippingPlaneBlock planes;
        planes.m_Count = 3;
        render.DrawClippingPlanes(&planes);
        l_KelRurClippingSphereFilter spheres;
        // Two spheres, which is the value 2 that the case of eClippingSphereCount expects.
        spheres.m_Spheres = {{{1, 2, 3}, 4}, {{0, 0, 0}, 1}};
        render.DrawClippingSpheres(&spheres);
        for (const Case& test : kCases) {
            SCOPED_TRACE(test.m_Option);
            // Each case first runs without flags and expects -1. That shows that the option comes
            // from the flag under test and wasn't left over from the case before.
            render.m_ShaderFlags = 0;
            render.MarkMaterialDirty();
            EXPECT_EQ(GetOption(SetUp(render), test.m_Option), -1);
            render.m_ShaderFlags = test.m_Flags;
            // The flags are a plain member, so without this mark SetUp would return the material
            // of the empty flags.
            render.MarkMaterialDirty();
            EXPECT_EQ(GetOption(SetUp(render), test.m_Option), test.m_Value);
        }
        // These two say that something is missing.
        render.m_ShaderFlags = eVolReceivesShadows;
        render.MarkMaterialDirty();
        EXPECT_EQ(GetOption(SetUp(render), vShaderOptions::eNoReceivedShadows), -1);
        // The flag for shadows is set and the one for reflections isn't, so of the two negative
        // options just the second appears.
        EXPECT_EQ(GetOption(SetUp(render), vShaderOptions::eNoReceivedReflections), 1);

        render.m_ShaderFlags = 0;
        planes.m_Count = 4;
        // Neither a flag nor a dirty mark is set by hand here. That the count of 4 arrives shows
        // that DrawClippingPlanes sees to both.
        render.DrawClippingPlanes(&planes);
        EXPECT_EQ(GetOption(SetUp(render), vShaderOptions::eClippingPlaneCount), 4);
        EXPECT_EQ(GetOption(SetUp(render), "TrianglePrimitives"), 1);

        render.m_ShaderFlags = eVolLit;
        // The lit option needs more than its flag. The state can switch it off, and so can the
        // support's lighting algorithm below, each while eVolLit stays set.
        render.m_State.m_Unlit = 1;
        render.MarkMaterialDirty();
        EXPECT_EQ(GetOption(SetUp(render), vShaderOptions::eLit), -1);
        // Taken back first, so that the algorithm alone accounts for the missing option in the
        // next check.
        render.m_State.m_Unlit = 0;
        m_Support.GetLetter()->ActivateAlgo(KelRurAlgo::eLighting, 0);
        render.MarkMaterialDirty();
        EXPECT_EQ(GetOption(SetUp(render), vShaderOptions::eLit), -1);
    });
}

// The bits are not independent switches. 0x70 gives the first vertex kind, 0x60 the second and
// 0x40 both, so the three are told apart by their combination.
TEST_F(vVolRenderMaterialTest, DrawInformationChoosesOptionsAndEffect) {
    struct Case {
        uint32_t m_Bits;
        std::vector<uint32_t> m_Options;
        vNEDefaultResources::Effect m_Effect;
    };
    using Options = vShaderOptions;
    using Effect = vNEDefaultResources::Effect;
    // From 0x80 on the bits add up: 0x180 is 0x80 with 0x100, and 0x580 adds 0x400 to that. The
    // options accumulate, but a material has one effect, so the last one added decides it. The
    // closing case of 0 checks that everything goes away again.
    const Case cases[] = {
        {0x1, {Options::eVertexColors}, Effect::BaseShaded},
        {0x70, {Options::eVertexKind1}, Effect::BaseShaded},
        {0x60, {Options::eVertexKind2}, Effect::BaseShaded},
        {0x40, {Options::eVertexKind1, Options::eVertexKind2}, Effect::BaseShaded},
        {0x80, {Options::eFixedSize}, Effect::FixedSize},
        {0x180, {Options::eFixedSize, Options::eCameraFacingArrow}, Effect::CameraFacingArrow},
        {0x580,
         {Options::eFixedSize, Options::eCameraFacingArrow, Options::eReferencePlane},
         Effect::ReferencePlane},
        {0, {}, Effect::BaseShaded},
    };
    Draw([&](OpenVolRender& render) {
        for (const Case& test : cases) {
            SCOPED_TRACE(test.m_Bits);
            render.SetDrawInfoShaderOption(test.m_Bits);
            const vMaterial* const material = SetUp(render);
            EXPECT_EQ(material->GetEffect(), GetEffect(test.m_Effect));
            // Goes through the whole set of options and not just the expected ones, so that one
            // left over from the previous case fails too.
            for (const uint32_t option :
                 {Options::eVertexColors, Options::eVertexKind1, Options::eVertexKind2, Options::eFixedSize,
                  Options::eCameraFacingArrow, Options::eReferencePlane}) {
                EXPECT_EQ(GetOption(material, option), std::ranges::count(test.m_Options, option) ? 1 : -1)
                    << option;
            }
        }
    });
}

TEST_F(vVolRenderMaterialTest, SurfacesLookLikeTheHostsMaterial) {
    const auto classic = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    classic->m_PropertiesActivation = 1;
    // The expected red is the colour times its coefficient, 0.5 * 1 = 0.5. The render's own white
    // doesn't show, and the value isn't dimmed to 0.35 as a plain surface would be.
    classic->m_Colors[KelGraphicMaterial::eDiffuse][0] = 0.5f;
    classic->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
    Draw([&](OpenVolRender& render) {
        render.SetColor(1, 1, 1, 1);
        render.SetCurrentMaterial(classic.Get());
        EXPECT_EQ(GetColor(SetUp(render))[0], 0.5f);

        // Lines on the surface have the colour alone.
        render.m_ShaderFlags &= ~eVolLit;
        render.MarkMaterialDirty();
        EXPECT_EQ(GetColor(SetUp(render)), (std::array<float, 4>{1, 1, 1, 1}));

        // A plain surface is dimmed by the support's lighting.
        render.SetCurrentMaterial(nullptr);
        // No dirty mark is needed after this change, because the flag is set between
        // SetCurrentMaterial, which has just announced a change, and the next SetUp.
        render.m_ShaderFlags |= eVolLit;
        // White times 0.7 gives 0.7 for each colour component, while alpha keeps its 1.
        EXPECT_EQ(GetColor(SetUp(render)), (std::array<float, 4>{0.7f, 0.7f, 0.7f, 1}));
    });

    const auto holder = MakeMaterialHolder(nullptr);
    // Says that it is physical but has no m_PhysicalMaterial. The holder above likewise holds no
    // scene material.
    const auto physical = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    physical->m_MatType = KelGraphicMaterial::ePhysical;
    Draw([&](OpenVolRender& render) {
        // Those that can't be had leave the surface its colour.
        for (KelGraphicMaterial* const material : {holder.Get(), physical.Get()}) {
            render.SetCurrentMaterial(material);
            render.SetColor(1, 1, 1, 1);
            const vMaterial* const found = SetUp(render);
            // The setup must still yield a material, dimmed like that of a plain surface: 1 * 0.7.
            ASSERT_TRUE(found);
            EXPECT_EQ(GetColor(found)[0], 0.7f);
        }
    });
}

// Builds materials of one effect and notes what they were applied to.
struct SceneMaterialBuilder : RurMaterialBuilder {
    void Build(const RurMaterial*, vMaterial*, const vMaterialBuilderParams*) override {}
    // The application reaches the builder here and not in Build. Keeping the pointer lets the test
    // compare identities; it isn't dereferenced or owned.
    void BuildMappings(const RurMaterialApplication* application, vMaterial*) override {
        m_Application = application;
    }
    vEffect* GetEffect(const RurMaterial*) override { return m_Effect.Get(); }

    ONK::vSmartPtr<vEffect> m_Effect = vEffect::CreateInstance();
    const RurMaterialApplication* m_Application = nullptr;
};

TEST_F(vVolRenderMaterialTest, SurfacesTakePhysicalAndSceneMaterials) {
    // Static because the factory lambda captures nothing, and because the test leaves the factory
    // installed when it ends: the builder has to outlive the test.
    static SceneMaterialBuilder s_Builder;
    RurMaterialModel::SetBuilderFactory(
        [](const RurMaterialTypeDesc*) -> RurMaterialBuilder* { return &s_Builder; });
    HostMaterial scene({4, 0}, {});
    const auto holder = MakeMaterialHolder(&scene);
    const auto application = MakeHostApplication(&scene);

    const ONK::vSmartPtr<vEffect> physicalEffect = vEffect::CreateInstance();
    vResourceManager::GetInstance()->RegisterLoader("PZEFX_1", nullptr);
    vResourceManager::GetInstance()->Declare("PZEFX_1", "PhysicalMaterial", physicalEffect.Get());
    vPhysicalMaterial physical(nullptr);
    const auto lacquer = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    lacquer->m_MatType = KelGraphicMaterial::ePhysical;
    lacquer->m_PhysicalMaterial = &physical;

    Draw([&](OpenVolRender& render) {
        render.SetCurrentMaterial(holder.Get());
        EXPECT_EQ(SetUp(render)->GetEffect(), s_Builder.m_Effect.Get());
        // No application has been set on the render yet, so the builder must not have been given
        // the host's.
        EXPECT_NE(s_Builder.m_Application, application.Get());
        render.SetCurrentRurMaterialApplication(application.Get());
        EXPECT_EQ(SetUp(render)->GetEffect(), s_Builder.m_Effect.Get());
        EXPECT_EQ(s_Builder.m_Application, application.Get());
        const vMaterial* const former = render.m_CurrentMaterial;
        // The application is the same object before and after, so a lookup by address would return
        // the former material. The modification has to lead to a new one, as the first draw still
        // refers to the old.
        application->NotifyModified();
        render.MarkMaterialDirty();
        EXPECT_NE(SetUp(render), former) << "the first draw keeps its look";
        render.SetCurrentRurMaterialApplication(nullptr);
        render.SetCurrentMaterial(lacquer.Get());
        EXPECT_EQ(SetUp(render)->GetEffect(), physicalEffect.Get());
    });
}

TEST_F(vVolRenderMaterialTest, DrawsKeepTheLookThatTheirMaterialHad) {
    // The same sequence runs for volumes and for edges, since the look must hold for either type
    // of element.
    for (const uint32_t elementType : {eDLVolume, eDLEdge}) {
        Draw(
            [&](OpenVolRender& render) {
                KelReference<KelGraphicMaterial> host;
                std::vector<vMaterial*> drawn;
                for (int i = 0; i < 6; ++i) {
                    // Even rounds replace the host material, odd rounds change the one they find.
                    // Rounds 0 and 1 therefore share an object with red 0 and then 1, while round
                    // 2 starts a new object that may sit at the old address.
                    if (i % 2 == 0) {
                        host = {};  // the next one may take its address
                        host = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
                        host->m_DimTextureImage = 2;
                        host->m_PropertiesActivation = 1;
                        host->m_Coefficients[KelGraphicMaterial::eDiffuse] = 1;
                    }
                    host->m_Colors[KelGraphicMaterial::eDiffuse][0] = static_cast<float>(i);
                    // Announces the new colour. In odd rounds the render is given the same pointer
                    // as before, so nothing else tells it of the change.
                    host->NotifyModified();
                    render.SetCurrentMaterial(host.Get());
                    drawn.push_back(SetUp(render));
                }
                // Compared after all six setups, not during them: a material reused and
                // overwritten by a later round would then show the later colour. Material i must
                // still have red i.
                for (size_t i = 0; i < drawn.size(); ++i) {
                    EXPECT_EQ(GetColor(drawn[i])[0], static_cast<float>(i)) << elementType;
                }
            },
            elementType);
    }
}

TEST_F(vVolRenderMaterialTest, TextsAndMarkersIgnoreTheSurfacesTexture) {
    // Declared before the material that points to it, so that it is destroyed after it. It is
    // given no file name.
    vZEFXEffect missing;
    const auto textured = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    textured->m_DimTextureImage = 2;
    textured->m_Shader = &missing;
    Draw(
        [&](OpenVolRender& render) {
            render.SetMaterialProperties(textured.Get());
            // The marker gets the basic point effect although the surface's material names a
            // shader and a texture of its own.
            const vMaterial* const marker = SetUp(render, Kind::Points, Slot::Marker);
            float size = 0;
            marker->GetParameterFloat("u_PointSize", size);
            EXPECT_EQ(marker->GetEffect(), GetEffect(vNEDefaultResources::Effect::BasePoint));
            EXPECT_EQ(size, 9) << "that of markers without size";
            EXPECT_EQ(SetUp(render, Kind::Triangles, Slot::Text3D), nullptr) << "there is no text";
            // The surface still gets a material, even though its shader names no file.
            EXPECT_TRUE(SetUp(render));
        },
        eDLEdge);
}

TEST_F(vVolRenderMaterialTest, EachSetUpLeavesNothingOfTheLastOne) {
    auto& resources = *vResourceManager::GetInstance();
    resources.RegisterLoader("PZEFX_0", nullptr);
    resources.RegisterLoader("PZEFX_1", nullptr);
    vEffect::Desc desc;
    // These two settings are what the tracker has to show later: a depth bias of 3 and no depth
    // test.
    desc.m_DepthBiases = {{3, 1.5f}};
    desc.m_DepthModes = {{0}};
    resources.Declare("PZEFX_1", "Lacquer", vEffect::CreateInstance(desc));
    vZEFXEffect shader;
    // The shader leads to the effect by this name, so it must match the one declared above.
    shader.setFileName("Lacquer");
    const auto lacquer = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    lacquer->m_Shader = &shader;

    vVolPacketGenerator& generator = *vVolPacketGenerator::GetInstance();
    const auto ofAnotherRender = MakeOpenMaterial();
    // Leaves a foreign material in the generator. A setup that finds nothing to draw must clear
    // it, or the next packet would be drawn with it.
    generator.SetMaterial(ofAnotherRender.Get());
    const vVolStateTracker& tracker = *vVolStateTracker::GetInstance();
    Draw([&](OpenVolRender& render) {
        EXPECT_EQ(SetUp(render, Kind::Triangles, Slot::Text3D), nullptr);
        EXPECT_EQ(generator.GetCurrentMaterial(), nullptr);

        render.SetCurrentMaterial(lacquer.Get());
        // Both rounds make the same checks. In the second the material is found rather than built,
        // yet the generator and the tracker must be set again, because the text setup at the end
        // of the first round reset them.
        for (int i = 0; i < 2; ++i) {
            // The second time the material is still known.
            const vMaterial* const material = SetUp(render);
            ASSERT_TRUE(material);
            EXPECT_EQ(generator.GetCurrentMaterial(), material);
            EXPECT_EQ(tracker.GetDepthStencilDesc().m_DepthTest, 0);
            EXPECT_EQ(tracker.GetRasterizerDesc().m_DepthBias, 3);

            // There is no text and so no material, but the depth test must come back on and the
            // lacquer's bias must go.
            SetUp(render, Kind::Triangles, Slot::Text3D);
            EXPECT_EQ(tracker.GetDepthStencilDesc().m_DepthTest, 1);
            EXPECT_NE(tracker.GetRasterizerDesc().m_DepthBias, 3);
        }
    });
}

TEST_F(vVolRenderMaterialTest, ProbesOfAMaterialAreSharedByTheirValues) {
    KelMaterialIBLParameters parameters;
    parameters.m_FirstTexture = RurTextureReference(MakeHostTexture(4, 4));
    parameters.m_CorrectionShapeType = 3;
    parameters.m_CorrectionShapeSizes[0] = 2;
    const auto classic = KelReference<KelGraphicMaterial>::Adopt(new KelGraphicMaterial);
    Draw([&](OpenVolRender& render) {
        render.SetCurrentMaterial(classic.Get());
        // Passes the same address on most calls, so a different result can come from the values
        // behind it alone.
        const auto setUp = [&](const KelMaterialIBLParameters* probe) {
            render.SetIBLParameters(probe);
            return SetUp(render);
        };
        // The first probe takes entry 0 in the render data, both as probe and as correction. Its
        // shape type of 3 becomes the value of the correction option.
        const vMaterial* const first = setUp(&parameters);
        EXPECT_EQ(GetInt(first, "u_IBLLocalIndex"), 0);
        EXPECT_EQ(GetInt(first, "u_IBLCorrectionIndex"), 0);
        EXPECT_EQ(GetOption(first, vShaderOptions::eIBLCorrection), 3);
        vTextureResource* texture = nullptr;
        first->GetParameterTexture("IBLLocalSpecularTexture", texture);
        EXPECT_TRUE(texture);
        EXPECT_EQ(m_Pass.m_RenderData.m_ClipAndProbes.m_Probes.GetCorrection(0).m_LocalIndex, 0);

        // One changed factor makes another probe. It takes the second entry, and entries count in
        // steps of two here, so its index is 2 and not 1.
        parameters.m_FirstFactor = 0.5f;
        const vMaterial* const second = setUp(&parameters);
        EXPECT_EQ(GetInt(second, "u_IBLLocalIndex"), 2) << "even numbers are those of the render data";
        EXPECT_EQ(GetInt(second, "u_IBLCorrectionIndex"), 2);
        // With the factor back at 1 the values equal those of the first probe, so the first
        // material returns and no third entry is needed.
        parameters.m_FirstFactor = 1;
        EXPECT_EQ(setUp(&parameters), first);
        EXPECT_EQ(GetOption(setUp(nullptr), vShaderOptions::eLocalIBL), -1);
    });
}

TEST_F(vVolRenderMaterialTest, ColorsAreFilteredAndPremultiplied) {
    KelVisuTexture texture(4, 4, KelTextureFormat{}, 0);
    texture.SetTextureFunction(1);
    texture.MarkTextureAsPreMultiplied();
    KelGraphicMaterial material;
    material.GetLetter()->m_VisuTexture = &texture;
    using Color = vVolColor;
    Draw([&](OpenVolRender& render) {
        render.SetAlphaFilterValue(0.5f);
        render.SetColor(1, 0.5f, 0, 1);
        // The filter multiplies alpha alone: 1 * 0.5 = 0.5, with red and green as given.
        EXPECT_EQ(render.m_Color, (Color{1, 0.5f, 0, 0.5f}));
        render.SetMaterialProperties(&material);
        render.SetColor(1, 0.5f, 0, 1);
        // With a premultiplied texture the filtered alpha goes into the colour as well: red 1 *
        // 0.5 = 0.5, green 0.5 * 0.5 = 0.25.
        EXPECT_EQ(render.m_Color, (Color{0.5f, 0.25f, 0, 0.5f}));

        render.SetViewMode(eKelViewTranslucent);
        const vBlendState::Target& blend = vVolStateTracker::GetInstance()->GetBlendDesc().m_Targets[0];
        render.SetColor(0.5f, 0, 0, 1);
        // In the translucent view alpha is 0.4 in place of the filter's 0.5, and red stays 0.5
        // although the material is still the premultiplied one.
        EXPECT_EQ(render.m_Color, (Color{0.5f, 0, 0, 0.4f}));
        EXPECT_EQ(blend.m_Blend, 1);
        // A green of 0.003 still counts as black, so the test isn't for exact zero.
        render.SetColor(0, 0.003f, 0, 1);
        EXPECT_EQ(blend.m_Blend, 0) << "black stays solid";
        vVolStateTracker::GetInstance()->SetWriteMask(0);
        // This colour turned blending on a moment ago. Setting it up again must not restore the
        // write mask that was cleared in between.
        render.SetColor(0.5f, 0, 0, 1);
        EXPECT_EQ(blend.m_WriteMask, 0) << "hidden surfaces stay hidden";
        // The material lives on this test's stack, so the render has to let go of it before the
        // test ends.
        render.SetMaterialProperties(nullptr);
    });
}

TEST_F(vVolRenderMaterialTest, UnknownChannelsAreReported) {
    OpenVolRender& render = GetRender();
    // Channel 9 lies past the last slot. The calls are expected to report the condition that
    // failed and to return.
    render.SetUVAssoc(9, 5);
    render.SetChannelTexture(9, {});
    EXPECT_TRUE(WasReported("iChannel < RurMaterialEnum::NB_UV_SLOTS"));
}

TEST_F(vVolRenderMaterialTest, CasterPassesLeaveOutWhatCastsNothing) {
    enum Bit : uint32_t { eOn = 0x1, eCastsShadows = 0x4, eCastsReflections = 0x10 };
    struct Case {
        uint32_t m_Mask;
        uint32_t m_Bits;
        bool m_IsDrawn;
    };
    // Without eOn the casting bits don't filter, so the case with both masks and no bits is drawn.
    // With it, a caster pass wants its own bit: under the shadow mask 0x5 is drawn and 0x11 is
    // left out. A mask of 0 isn't a caster pass and draws regardless.
    constexpr Case kCases[] = {
        {eVolDrawShadowCasters, eOn | eCastsShadows, true},
        {eVolDrawShadowCasters, eOn | eCastsReflections, false},
        {eVolDrawReflectionCasters, eOn | eCastsShadows, false},
        {eVolDrawReflectionCasters, eOn | eCastsReflections, true},
        {eVolDrawShadowCasters | eVolDrawReflectionCasters, 0, true},
        {0, eOn, true},
    };
    bool isDrawn = false;
    // One volume element whose drawing sets the flag. The lambda refers to the local variable, so
    // the flag must exist as long as the list can be drawn.
    HostDisplayList().Draw(eDLVolume, [&](KelDrawRender&) { isDrawn = true; }).FillInto(*m_Viewpoint);
    Draw([&](OpenVolRender& render) {
        for (const Case& test : kCases) {
            // Reset for each case, or one that was drawn would hide a later one that wasn't.
            isDrawn = false;
            render.m_DrawListMask = test.m_Mask;
            render.SetLightingProperties(0, test.m_Bits);
            render.DrawDLL(m_Viewpoint->GetFilledDisplayList(), eDLVolume);
            EXPECT_EQ(isDrawn, test.m_IsDrawn) << test.m_Mask << ' ' << test.m_Bits;
        }
    });
}

// A triangle that the retained scene draws.
class vVolRenderSimpleDrawTest : public vVolRenderMaterialTest {
protected:
    // Enters the triangle in the primitive table under the key that a push of m_Range with
    // m_Assembly has to arrive at. The members used here have initializers of their own, which run
    // before this body.
    vVolRenderSimpleDrawTest() {
        auto* const declaration = vVertexDeclaration::CreateInstance(
            {.m_Count = 1, .m_Attributes = {{.m_Name = "_SBPosition", .m_Format = vAttribFormat::Float3}}});
        m_Stream = new vDisposableVertexStream;
        m_Stream->Create(3, declaration);
        // Nine packed floats, 36 bytes, fill three vertices of one Float3 position each.
        std::memcpy(m_Stream->Lock(0, 3, 0), m_Positions.data(), m_Positions.size() * sizeof(float));
        m_Stream->Unlock(0);
        const uint64_t binding = vTexCoordBinding_Hash(vTexCoordBinding_FromMaterial({}));
        // The second word holds the count in its upper half, 3 << 32, and the third the binding's
        // hash above the topology. The shift drops the upper half of the hash. A difference in any
        // word would make this another primitive.
        m_Shared = vPrimitiveTable::GetInstance()->AddPrimitive({vNEGetAssemblyKey(*m_Assembly),
                                                                 uint64_t{m_Range.m_Count} << 32,
                                                                 binding << 32 | m_Range.m_Type, 0});
        m_Shared.m_Primitive->SetVertexStream(m_Stream.Get());
        m_Shared.m_Primitive->m_Type = vGeometryTopology::TriangleList;
        m_Shared.m_Primitive->m_Count = m_Range.m_Count;
        // Comes last, once stream, type and count are in place.
        m_Shared.m_Primitive->Prepare(true);
    }

    const std::vector<float> m_Positions = {0, 0, 0, 1, 0, 0, 0, 1, 0};
    const KelDrawRange m_Range{0, 3, vDrawDescription::eTriangleList};
    const KelReference<vVertexAssembly> m_Assembly{new vVertexAssembly};
    ONK::vRefPtr<vVertexStream> m_Stream;
    vPrimitiveTable::QueryResult m_Shared;
};

TEST_F(vVolRenderSimpleDrawTest, OneMaterialServesAllColors) {
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetVertexAssembly(m_Assembly.Get());
        render.SetColor(1, 0, 0, 1);
        render.PushSimpleDraw(m_Range);
        render.SetColor(0, 1, 0, 1);
        render.PushSimpleDraw(m_Range);
        // The range is valid but its topology, 7, isn't, so this push must add no draw.
        render.PushSimpleDraw({0, 3, 7});
    });
    ASSERT_EQ(draws.size(), 2u) << "nothing for a topology that doesn't exist";
    EXPECT_EQ(draws[0].GetFloats(), m_Positions);
    // Both draws share a material because the colour travels in the packet's constants. Each is
    // dimmed as usual, 1 * 0.7 = 0.7.
    EXPECT_EQ(draws[0].m_Packet.m_Material, draws[1].m_Packet.m_Material);
    EXPECT_EQ(std::bit_cast<vVolColor>(draws[0].m_Packet.m_Constants), (vVolColor{0.7f, 0, 0, 1}));
    EXPECT_EQ(std::bit_cast<vVolColor>(draws[1].m_Packet.m_Constants), (vVolColor{0, 0.7f, 0, 1}));
}

TEST_F(vVolRenderSimpleDrawTest, ColorsStayWherePickingTakesThePlaceOfPushedOnes) {
    // With picking active the pushed constants aren't available for the colour, so it must be
    // found in the material's parameter instead.
    m_Pass.m_RenderData.m_GPUPickingActive = 1;
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetVertexAssembly(m_Assembly.Get());
        render.SetColor(1, 0, 0, 1);
        render.PushSimpleDraw(m_Range);
    });
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].GetFloat4("u_DiffuseColor"), (vVolColor{0.7f, 0, 0, 1}));
}

TEST_F(vVolRenderSimpleDrawTest, DrawsWhatTheRetainedSceneDoesNot) {
    // A new assembly that isn't in the primitive table, so these draws have to be made from its
    // own stream.
    const KelReference<vVertexAssembly> assembly(new vVertexAssembly);
    const KelReference<vImplDrawable_RawVStream> stream(vImplDrawable_RawVStream::CreateInstance());
    auto* const buffer = new l_RurRawBuffer(RurRawBuffer::eVertexData, m_Positions);
    stream->Create(3, m_Stream->GetVertexDeclaration());
    stream->AddBufferToPrepare(0, buffer);
    // Gives up the creator's reference. The stream was handed the buffer before and goes on using
    // it.
    buffer->Release();
    assembly->SetVertexStream(stream.Get());
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetVertexAssembly(assembly.Get());
        render.PushSimpleDraw(m_Range);
        // Starts at vertex 1 and takes two. At three floats a vertex that skips the first three
        // values and leaves the remaining six.
        render.PushSimpleDraw({1, 2, vDrawDescription::eLineStrip});
    });
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].GetFloats(), m_Positions);
    EXPECT_EQ(draws[1].GetFloats(), std::vector<float>(m_Positions.begin() + 3, m_Positions.end()));
}

TEST_F(vVolRenderSimpleDrawTest, WaitsWhereTheCappingChanges) {
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetVertexAssembly(m_Assembly.Get());
        KelClippingPlaneBlock planes;
        planes.m_Count = 1;
        planes.m_Capping[0] = 1;
        // The repeated key tells a plane set that is merely drawn again from one that changes: the
        // first two rounds share plane 0 and group 2, the third gets plane 1 and group 4.
        for (const int32_t plane : {4, 4, 5}) {
            planes.m_Keys[0] = plane;
            planes.m_Normals[0] = {static_cast<float>(plane), 0, 0};
            render.DrawClippingPlanes(&planes);
            render.PushSimpleDraw(m_Range);
            render.EndDrawClippingPlanes(&planes);
        }
    });
    ASSERT_EQ(draws.size(), 3u);
    const int32_t groups[] = {2, 2, 4};
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(draws[i].GetInt("u_CCID"), groups[i]);
        EXPECT_EQ(draws[i].GetInt("u_ClipPlaneIndex_0"), i < 2 ? 0 : 1);
        // An action comes with the draws that start a new group, the first and the third. The
        // second continues the group before it and needs none.
        EXPECT_EQ(draws[i].m_Packet.m_Action != 0, i != 1);
        EXPECT_EQ(draws[i].GetOption(vShaderOptions::eCapping), 1);
    }
}

TEST_F(vVolRenderSimpleDrawTest, MarksTheStencilForDecals) {
    const auto draws = Draw([&](OpenVolRender& render) {
        render.SetVertexAssembly(m_Assembly.Get());
        render.PushSimpleDraw(m_Range);
        // The mask stays set for the last push too, which is outside the decal. That one must
        // remain unmarked, so the mask alone doesn't make a draw a decal.
        render.m_DrawListMask |= eVolDrawDecal;
        const float parameters[4] = {};
        render.PushDecal(nullptr, nullptr, Kel4x4Matrix(), parameters);
        render.PushSimpleDraw(m_Range);
        render.PopDecal(nullptr);
        render.PushSimpleDraw(m_Range);
    });
    ASSERT_EQ(draws.size(), 3u);
    // The decal is pushed second but comes out third, so the index here is that of the output and
    // not of the pushes.
    const int marked = 2;  // drawn after all that has no decal
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(draws[i].GetOption(vShaderOptions::eDecal), i == marked ? 1 : -1);
        EXPECT_EQ(draws[i].m_States.m_DepthStencil->GetDesc().m_Stencil, i == marked);
    }
}

}  // namespace
