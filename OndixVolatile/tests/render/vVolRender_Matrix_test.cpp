/*
 * Checks how a render stacks model and texture matrices, scales the world, and places dynamic
 * primitives and decals. The tests push simple matrices, then look up the handle that the render
 * holds and compare the matrix behind it with a product built by hand. Viewpoint, pass and the
 * usual render come from the fixture; the decal test builds a render of its own on the same pass.
 * Several tests unbalance their pushes and pops on purpose, as the stacks have to come back to a
 * known state regardless.
 */
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Arbor/KelGraphicPrimitives.h>
#include <Bedrock/KelReports.h>
#include <Kiln/vRenderMatrix.h>
#include <OndixBase/vNERenderEngine.h>

#include "VolatileFixture.h"

namespace {

using Matrix = ONK::vTMatrix44<double>;

// The numbers make mix-ups visible: the mirror flips the winding, the move has a different value
// on each axis, and the turn keeps lengths, as 0.6² + 0.8² = 1.
const Kel4x4Matrix kMirror({-1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {});
const Kel4x4Matrix kMove({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {5, 6, 7});
const Kel4x4Matrix kTurn({0.6, 0.8, 0}, {-0.8, 0.6, 0}, {0, 0, 1}, {});

// The tolerance is for products with 0.6 and 0.8, which have no exact binary form. Whole numbers,
// or matrices handed through unchanged, are compared with `==` instead.
void ExpectNear(const Matrix& matrix, const Matrix& expected) {
    for (int i = 0; i < 16; ++i) {
        EXPECT_NEAR(matrix[i], expected[i], 1e-6) << "element " << i;
    }
}
Matrix ToMatrix(const Kel4x4Matrix& matrix) {
    Matrix values;
    matrix.GetMatrix(values.Data());
    return values;
}

class vVolRenderMatrixTest : public VolatileFixture {
protected:
    vVolRenderMatrixTest() {
        KelReports::SetEcho(false);
        GetRender().BeginDraw(m_Viewpoint.Get());
    }
    // Fields such as `m_ModelViewMatrix` hold a handle, so a comparison of contents has to look
    // the matrix up first.
    static Matrix Get(uint32_t handle) { return Matrix(vRenderMatrix::Get(handle)); }
};

TEST_F(vVolRenderMatrixTest, InnerMatricesActFirst) {
    OpenVolRender& render = GetRender();
    render.PushMatrix(kMove);
    render.PushMatrix(kMirror);
    // The later push stands on the right: a point at x = 1 is mirrored to -1 and then moved to 4.
    // In the other order it would end at -6.
    EXPECT_EQ(Get(render.m_ModelViewMatrix), ToMatrix(kMove * kMirror));
    // A single mirrored axis turns the winding to 0; without the mirror it is 1 again below.
    EXPECT_EQ(vVolStateTracker::GetInstance()->GetWinding(), 0);
    for (int i = 0; i < 3; ++i) {  // one too many
        render.PopMatrix(&render);
    }
    EXPECT_EQ(Get(render.m_ModelViewMatrix), Matrix::kIdentity);
    EXPECT_EQ(vVolStateTracker::GetInstance()->GetWinding(), 1);
}

TEST_F(vVolRenderMatrixTest, WhatIsPlacedAlikeIsDrawnTogetherButForSolids) {
    const auto countDraws = [this](uint32_t elementType) {
        const auto draws = Draw(
            [](OpenVolRender& render) {
                constexpr float line[] = {0, 0, 0, 1, 1, 1};
                for (int i = 0; i < 3; ++i) {
                    // The matrix is pushed anew for each line, so one shared draw means that equal
                    // placement is recognised across pushes.
                    render.PushMatrix(kMove);
                    render.ImmediateDraw3DLine(line, 2, 0, eTessNone);
                    render.PopMatrix(&render);
                }
            },
            elementType);
        return draws.size();
    };
    EXPECT_EQ(countDraws(eDLEdge), 1u);
    EXPECT_EQ(countDraws(eDLVolume), 3u);
}

TEST_F(vVolRenderMatrixTest, AnEndedUVTransformLeavesNoTrace) {
    OpenVolRender& render = GetRender();
    render.PushTextureMatrix(kMove);
    render.SetUVTransform(1, 2, 0, 3);
    // The UV transform acts inside the pushed matrix: scaled by 3, shifted by 1 and 2, then moved
    // by 5, 6 and 7, which makes the offsets 6, 8 and 7.
    EXPECT_EQ(Get(render.m_TextureMatrix), Matrix(3, 0, 0, 0, 0, 3, 0, 0, 0, 0, 3, 0, 6, 8, 7, 1));
    // Four zeros end the transform. The flag stays on, because `kMove` is still pushed.
    render.SetUVTransform(0, 0, 0, 0);
    EXPECT_EQ(Get(render.m_TextureMatrix), ToMatrix(kMove));
    EXPECT_TRUE(render.m_ShaderFlags & eVolTextureMatrix);
    render.PopTextureMatrix();
    render.PopTextureMatrix();
    EXPECT_EQ(Get(render.m_TextureMatrix), Matrix::kIdentity);
    EXPECT_FALSE(render.m_ShaderFlags & eVolTextureMatrix);
}

TEST_F(vVolRenderMatrixTest, TheCancelMatrixTakesTheWorldScaleBack) {
    OpenVolRender& render = GetRender();
    render.PushMatrix(kTurn);
    render.SetWorldScale(2, 4, 1);
    const size_t reports = KelReports::GetAll().size();
    render.SetWorldScale(3, 3, 3);
    EXPECT_EQ(KelReports::GetAll().size(), reports + 1) << "set while another one holds";
    Kel4x4Matrix cancel;
    render.GetWorldScaleCancelMatrix(cancel);
    const Kel4x4Matrix scale({2, 0, 0}, {0, 4, 0}, {0, 0, 1}, {});
    // The scale 2, 4, 1 still holds, not the 3, 3, 3 that was reported. Unequal factors matter
    // here: an even scale commutes with the turn and couldn't show a wrong order.
    ExpectNear(ToMatrix(scale * kTurn * cancel), ToMatrix(kTurn));

    render.SetWorldScale(1, 1, 1);
    EXPECT_FALSE(render.IsCurrentWorldScaled());
    render.GetWorldScaleCancelMatrix(cancel);
    EXPECT_TRUE(cancel.IsIdentity());
}

TEST_F(vVolRenderMatrixTest, DynamicPrimitivesSeeTheViewpointInTheirSpace) {
    // Forgets to take its matrices off; the last one has no inverse.
    struct Primitive : KelDynamicGP {
        void Draw(KelDrawRender& render, KelViewpoint* viewpoint, const KelViewportRectangle&) override {
            render.PushMatrix(kMove);
            m_Origin = static_cast<Kel3DViewpoint*>(viewpoint)->GetOrigin();
            render.PushMatrix(Kel4x4Matrix({0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {}));
        }
        KelMathPoint m_Origin;
    };
    Primitive primitive;
    m_Viewpoint->SetOrigin({1, 2, 3});
    OpenVolRender& render = GetRender();
    render.PushMatrix(kTurn);
    render.DrawDynamicGP(&primitive, m_Viewpoint.Get(), {});
    // Only the matrix pushed within `Draw` counts: 1 - 5, 2 - 6 and 3 - 7 are all -4. The turn
    // that was there on entry is left out.
    EXPECT_EQ(primitive.m_Origin, KelMathPoint(-4, -4, -4));
    // Viewpoint and stack are both put back, although the primitive leaves two pushes open.
    EXPECT_EQ(m_Viewpoint->GetOrigin(), KelMathPoint(1, 2, 3));
    EXPECT_EQ(Get(render.m_ModelViewMatrix), ToMatrix(kTurn));
}

// Materials as the render asks for them, with the options of that moment.
class DecalRender : public OpenVolRender {
public:
    using OpenVolRender::OpenVolRender;
    // The same material serves whatever kind and slot is asked for; only its options follow the
    // pool.
    void SetupMaterial(vVolMaterialKind, vVolMaterialSlot, uint32_t) override {
        m_CurrentMaterial = m_Material.Get();
        m_Material->SetOptions(vVolMaterialPool::GetInstance()->m_Options.Get());
    }

private:
    ONK::vSmartPtr<vMaterial> m_Material = vMaterial::CreateInstance(vEffect::CreateInstance());
};

TEST_F(vVolRenderMatrixTest, ADecalIsDrawnWhereItsGeometryLeftMarks) {
    ASSERT_TRUE(vNERenderEngine::CreateInstance());
    DecalRender render(&m_Support, nullptr, nullptr);
    render.m_PushContext = &m_Pass.m_Context;
    KelDecalProjector projector;
    projector.m_Matrix = kMirror;
    projector.m_Projector = 2;
    const float parameters[4] = {0.5f, 0, 0, 1};

    render.PushDecal(&projector, nullptr, kMove, parameters);
    render.PopDecal(&projector);
    EXPECT_EQ(m_Pass.GetDraws().size(), 0u) << "the pass takes no decals";

    render.m_DrawListMask = eVolDrawDecal;
    render.PopDecal(&projector);  // never pushed
    render.PushMatrix(kTurn);
    const uint32_t before = render.m_ModelViewMatrix;
    for (int i = 0; i < 2; ++i) {
        render.PushDecal(&projector, nullptr, kMove, parameters);
        render.PopDecal(&projector);
    }
    // Handles are compared, so the very same matrix is current again, not just an equal one.
    EXPECT_EQ(render.m_ModelViewMatrix, before);
    EXPECT_FALSE(render.m_ShaderFlags & eVolTextureMatrix);

    const auto draws = m_Pass.GetDraws();
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].m_Indices.size(), 36u);
    // The turn on the stack isn't inherited: the decal's place comes from its own two matrices
    // alone.
    EXPECT_EQ(Get(draws[0].m_Packet.m_Matrix), ToMatrix(kMove * kMirror));
    EXPECT_EQ(draws[0].GetOption(vShaderOptions::eDecalProjection), 1);
    EXPECT_EQ(draws[0].GetOption(vShaderOptions::eProjectorMode), 3);
    EXPECT_NE(draws[0].m_Packet.m_Action, 0u);
    EXPECT_EQ(draws[0].m_States.m_DepthStencil->GetDesc().m_StencilReference, 1);
    // The second decal gets the next stencil reference, which keeps its marks apart from those of
    // the first.
    EXPECT_EQ(draws[1].m_States.m_DepthStencil->GetDesc().m_StencilReference, 2);
    vNERenderEngine::DestroyInstance();
}

}  // namespace
