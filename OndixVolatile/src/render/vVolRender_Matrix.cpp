/*
 * Keeps track of where draws are placed and how their texture coordinates are transformed, and
 * draws decals with the same means. A push multiplies onto the top of the model-view or the
 * texture stack, and the Update methods then turn the top entry into a matrix handle for the
 * generator or the material. Both stacks need a bottom entry that stays, because the top is read
 * without a test. Determinants run alongside the model-view matrices and settle the winding. A
 * decal is stored when pushed and drawn when popped, so what it covers comes in between.
 */
#include <Arbor/KelDecalProjector.h>
#include <Arbor/KelGraphicMaterial.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vRenderMatrix.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vLog.h>
#include <Trowel/KelChecks.h>

#include <cmath>
#include <limits>

#include "render/vVolRender.h"
#include "render/vVolRenderGuards.h"
#include "vNEMath.h"
#include "vNEScope.h"

namespace {

using vMatrix = vVolRender::vMatrix;

vMatrix ToMatrix(const Kel4x4Matrix& matrix) {
    vMatrix values;
    matrix.GetMatrix(values.Data());
    return values;
}

vMatrix Multiply(const vMatrix& a, const vMatrix& b) {
    vMatrix product;
    vMatrix::MultiplyAB(product, a, b);
    return product;
}

// Places texture coordinates. The scales are those of the u and the v axis on top of the common one.
vMatrix MakeUVMatrix(double u, double v, double angle, double scale, double uScale, double vScale) {
    // The offset is not scaled and stands in elements 12 and 13. With u 0.25, no angle, scale 2
    // and uScale 3, element 0 is 6, element 5 is 2 for a vScale of 1, and element 12 is 0.25.
    const double c = std::cos(angle) * scale;
    const double s = std::sin(angle) * scale;
    return {c * uScale, s * uScale, 0, 0, -s * vScale, c * vScale, 0, 0, 0, 0, scale, 0, u, v, 0, 1};
}

}  // namespace

// --- Model to world ---

int vVolRender::PushMatrix(const Kel3x3Matrix& matrix) {
    // Of the plane: its mirroring counts from the next change of the winding on.
    const double scaling = matrix.GetScaling();
    // Just the sign matters to _UpdateWinding, so it is carried over to the scaling: 2 with a
    // negative determinant is stored as -2.
    _PushModelView(vMatrix(matrix.GetMatrix()), matrix.GetDeterminant() < 0 ? -scaling : scaling);
    return 0;
}

// Updates the winding at once, after the push, because _UpdateWinding reads the determinant stack.
int vVolRender::PushMatrix(const Kel4x4Matrix& matrix) {
    _PushModelView(ToMatrix(matrix), matrix.GetDeterminant());
    _UpdateWinding();
    return 0;
}

void vVolRender::_PushModelView(const vMatrix& matrix, double determinant) {
    m_ModelViewMatrixStack.push_back({Multiply(m_ModelViewMatrixStack.back().m_Matrix, matrix)});
    // The determinant of this matrix alone, not of the product; _UpdateWinding combines the whole
    // stack.
    m_DeterminantStack.push_back(determinant);
    UpdateModelViewMatrix();
    if (m_DynamicGPDepth > 0 && m_State.m_3DViewpoint) {
        // Dynamic primitives look at the viewpoint as if it stood in their own space.
        vMatrix inverse;
        if (InvertAffineMatrix4d(matrix.Data(), inverse.Data())) {
            *m_State.m_3DViewpoint *= Kel4x4Matrix(inverse.Data());
            // Keeps the matrix itself, not the inverse, so that PopMatrix can multiply it onto the
            // viewpoint and cancel the change.
            m_KelDynGPMatrixStack.emplace_back(matrix.Data());
        } else {
            // The viewpoint was left alone, but the stack still needs an entry for the matching
            // pop.
            m_KelDynGPMatrixStack.emplace_back();
        }
    }
}

int vVolRender::PopMatrix(KelRender*) {
    // Gives the viewpoint back the space it had before the matching push.
    if (!m_KelDynGPMatrixStack.empty()) {
        if (m_State.m_3DViewpoint) {
            *m_State.m_3DViewpoint *= m_KelDynGPMatrixStack.back();
        }
        m_KelDynGPMatrixStack.pop_back();
    }
    // The bottom entry stays, so one pop too many does no harm to the stack.
    if (m_ModelViewMatrixStack.size() > 1) {
        m_ModelViewMatrixStack.pop_back();
        if (!m_DeterminantStack.empty()) {
            m_DeterminantStack.pop_back();
        }
        // Follows the removal of the determinant, or the popped matrix would still count.
        _UpdateWinding();
        UpdateModelViewMatrix();
    }
    return 0;
}

void vVolRender::_UpdateWinding() {
    if (!m_Tracker) {
        return;
    }
    // Two mirrorings cancel out: determinants of -1, 2 and -3 leave the winding as it was, while
    // -1 and 2 reverse it. A viewpoint with indirect axes adds one more reversal.
    bool isMirrored = m_State.m_3DViewpoint && m_State.m_3DViewpoint->IsIndirectAxisMode();
    for (const double determinant : m_DeterminantStack) {
        isMirrored ^= determinant < 0;
    }
    m_Tracker->SetWinding(!isMirrored);
}

void vVolRender::UpdateModelViewMatrix() {
    if (!m_Generator) {
        return;
    }
    MatrixEntry& entry = m_ModelViewMatrixStack.back();
    if (entry.m_Handle == kNoMatrix && !(m_ShaderFlags & eVolLit)) {
        // What is placed alike is drawn together, but for solids: sections tell them apart by this.
        entry.m_Handle = m_MatrixCache.Find(entry.m_Matrix);
        if (entry.m_Handle == vVolMatrixTable::kNone) {
            entry.m_Handle = vRenderMatrix::CreateVolatile(entry.m_Matrix.Data());
            m_MatrixCache.Insert(entry.m_Matrix, entry.m_Handle);
        }
    } else if (entry.m_Handle == kNoMatrix) {
        // Matrices of solids are not entered in the cache either, so other draws cannot pick up
        // their handles.
        entry.m_Handle = vRenderMatrix::CreateVolatile(entry.m_Matrix.Data());
    }
    // After a pop the entry below still has its handle, so going back creates no new matrix.
    m_ModelViewMatrix = entry.m_Handle;
    m_Generator->SetMatrix(m_ModelViewMatrix);
}

void vVolRender::DrawDynamicGP(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                               const KelViewportRectangle& viewport) {
    // Counts nested calls. While it is above zero, _PushModelView also moves the viewpoint.
    ++m_DynamicGPDepth;
    KelDrawRender::DrawDynamicGP(primitive, viewpoint, viewport);
    --m_DynamicGPDepth;
    // Judged when the outermost primitive is done. Pushes it left behind are undone through
    // PopMatrix, which brings viewpoint, matrices and winding back together.
    if (m_DynamicGPDepth == 0 && !m_KelDynGPMatrixStack.empty()) {
        Check_TRUE_Failed__("m_KelDynGPMatrixStack.empty()");
        while (!m_KelDynGPMatrixStack.empty()) {
            PopMatrix(this);
        }
    }
}

// --- World scale ---

void vVolRender::SetWorldScale(double x, double y, double z) {
    const ONK::vTVec3<double> scale(x, y, z);
    const bool scaled = scale != ONK::vTVec3<double>::kAxis1;
    // A scale can be set from the unscaled state or taken back to 1, but not exchanged: going from
    // 2 to 3 is reported and ignored, and needs a call with 1, 1, 1 in between.
    if (scaled == m_CurrentScaled) {
        Check_TRUE_Failed__("scaled == !m_CurrentScaled");
    } else if (scale == m_CurrentWorldScale) {
        Check_TRUE_Failed__("!scaleONK.IsEqualStrictly(m_CurrentWorldScale)");
    } else {
        m_CurrentWorldScale = scale;
        m_CurrentScaled = scaled;
    }
}

void vVolRender::GetWorldScaleCancelMatrix(Kel4x4Matrix& matrix) {
    matrix = Kel4x4Matrix();
    const vMatrix& top = m_ModelViewMatrixStack.back().m_Matrix;
    vMatrix inverse;
    // Without a scale, or with a matrix that cannot be inverted, the caller gets the default
    // matrix from above.
    if (!m_CurrentScaled || !InvertAffineMatrix4d(top.Data(), inverse.Data())) {
        return;
    }
    // A scale of zero gives 0 instead of a division by zero.
    const auto invert = [](double scale) { return scale != 0 ? 1 / scale : 0; };
    vMatrix unscale;
    // The diagonal takes the reciprocals, so a scale of 2 puts 0.5 here. The matrices around it go
    // in without their translations, so that the result changes size but not place.
    unscale[0] = invert(m_CurrentWorldScale.x);
    unscale[5] = invert(m_CurrentWorldScale.y);
    unscale[10] = invert(m_CurrentWorldScale.z);
    // To be pushed: out into the world, back to size and in again.
    matrix = Kel4x4Matrix(
        Multiply(inverse.WithoutTranslation(), Multiply(unscale, top.WithoutTranslation())).Data());
}

// --- Texture coordinates ---

void vVolRender::PushTextureMatrix(const Kel4x4Matrix& matrix) {
    m_TextureMatrixStack.push_back({Multiply(m_TextureMatrixStack.back().m_Matrix, ToMatrix(matrix))});
    m_ShaderFlags |= eVolTextureMatrix;
    UpdateTextureMatrix();
}

void vVolRender::PopTextureMatrix() {
    if (m_TextureMatrixStack.size() > 1) {
        m_TextureMatrixStack.pop_back();
    }
    // The flag has two owners, the stack and the UV transform, and falls when neither needs it any
    // longer.
    if (m_TextureMatrixStack.size() == 1 && !_HasUVTransform()) {
        m_ShaderFlags &= ~eVolTextureMatrix;
    }
    UpdateTextureMatrix();
}

void vVolRender::SetUVTransform(float u, float v, float angle, float scale) {
    // Four zeros stand for no transform. Real ones from MakeUVMatrix have 1 in element 15, so
    // infinity there cannot be mistaken for one.
    if (u == 0 && v == 0 && angle == 0 && scale == 0) {
        m_UVTransform[15] = std::numeric_limits<float>::infinity();
        if (m_TextureMatrixStack.size() == 1) {
            m_ShaderFlags &= ~eVolTextureMatrix;
        }
    } else {
        m_UVTransform = ONK::vTMatrix44<float>(MakeUVMatrix(u, v, angle, scale, 1, 1));
        m_ShaderFlags |= eVolTextureMatrix;
    }
    UpdateTextureMatrix();
}

void vVolRender::UpdateTextureMatrix() {
    if (!m_Generator) {
        return;
    }
    MatrixEntry& entry = m_TextureMatrixStack.back();
    if (_HasUVTransform()) {
        // Not kept in the entry, which outlives the transform.
        m_TextureMatrix =
            vRenderMatrix::CreateVolatile(Multiply(entry.m_Matrix, vMatrix(m_UVTransform)).Data());
    } else {
        // Made when first needed and then kept, so repeated updates of an unchanged entry use the
        // same handle.
        if (entry.m_Handle == kNoMatrix) {
            entry.m_Handle = vRenderMatrix::CreateVolatile(entry.m_Matrix.Data());
        }
        m_TextureMatrix = entry.m_Handle;
    }
    // The texture matrix is part of the materials, so those in the slots no longer fit.
    MarkMaterialDirty();
}

// --- Decals ---

void vVolRender::PushDecal(KelDecalProjector* projector, KelGraphicMaterial* material,
                           const Kel4x4Matrix& matrix, const float parameters[4]) {
    // PopDecal makes the same test, so outside decal passes both calls are without effect and stay
    // paired.
    if (!(m_DrawListMask & eVolDrawDecal)) {
        return;
    }
    // Decals inside each other share the marks of what they lie on; later ones have marks of their own.
    if (m_DecalStencilId & kDecalIdIsUsed) {
        constexpr uint32_t kLastId = 127;
        // The flag must go before the comparison, or the number would not be the plain id. Ids run
        // up to 127 and start again at 1: 126, 127, 1.
        m_DecalStencilId &= ~kDecalIdIsUsed;
        m_DecalStencilId = m_DecalStencilId < kLastId ? m_DecalStencilId + 1 : 1;
    }
    // The four parameters are copied, so the caller's array need not outlive the call.
    m_DecalStack.push_back({projector,
                            KelReference<KelGraphicMaterial>(material),
                            matrix,
                            {parameters[0], parameters[1], parameters[2], parameters[3]}});
    if (m_Generator) {
        // Leaves room between decals: what decal 2 covers sorts at 8, the decal itself at 9, and
        // the next one begins at 12.
        m_Generator->SetDecalSortKey(4 * m_DecalDrawCount);
        m_Generator->SetDecalStencilId(m_DecalStencilId);
    }
    MarkMaterialDirty();
}

void vVolRender::PopDecal(KelDecalProjector* projector) {
    if (!(m_DrawListMask & eVolDrawDecal)) {
        return;
    }
    if (m_DecalStack.empty()) {
        ONK::LogDefault(4, "vVolRender::PopDecal: decal popped but never pushed");
        return;
    }
    // Drawn before the counter moves on, so that the decal sorts right behind what it covers.
    _DrawDecal(m_DecalStack.back());
    ++m_DecalDrawCount;
    // A wrong projector is reported, but the top decal is removed all the same.
    if (m_DecalStack.back().m_Decal != projector) {
        Check_TRUE_Failed__("m_DecalStack.back().m_Decal == iProj");
    }
    m_DecalStack.pop_back();
    if (m_DecalStack.empty()) {
        // The outermost decal is closed. The id stays until the next PushDecal, which sees the
        // flag and moves on.
        m_DecalStencilId |= kDecalIdIsUsed;
    }
    if (m_Generator) {
        m_Generator->SetDecalSortKey(m_DecalStack.empty() ? 0 : 4 * m_DecalDrawCount);
    }
    MarkMaterialDirty();
}

void vVolRender::_DrawDecal(const Decal& decal) {
    vDisplayList* const pass = _GetPass();
    vNERenderEngine* const engine = vNERenderEngine::GetInstance();
    const vPrimitive* const bounds =
        engine && decal.m_Decal ? engine->GetDecalBoundingPrimitive(decal.m_Decal) : nullptr;
    // Nothing has been pushed at this point, so there is nothing to take back, and PopDecal goes
    // on as usual.
    if (!pass || !bounds || !m_Tracker || !m_MaterialPool) {
        return;
    }
    const KelDecalProjector& projector = *decal.m_Decal;
    const auto& [u, v, angle, scale] = decal.m_Parameters;
    // Not multiplied with the entry below: the decal brings its full placement from the matrix it
    // was pushed with and its projector.
    m_ModelViewMatrixStack.push_back({ToMatrix(decal.m_Matrix * projector.GetMatrix())});
    m_TextureMatrixStack.push_back(
        {MakeUVMatrix(u, v, angle, scale, projector.GetImplicitScaleU(), projector.GetImplicitScaleV())});
    // Set by hand because the entry was pushed without PushTextureMatrix. Without it the key of a
    // host material would leave the matrix out.
    m_ShaderFlags |= eVolTextureMatrix;
    UpdateTextureMatrix();
    UpdateModelViewMatrix();

    constexpr int kNotProjected = 1;
    constexpr int kProjectionCount = 6;
    vVolShaderOptions& options = m_MaterialPool->m_Options;
    // Enabled ahead of SetupMaterial, which takes the options set so far as those of this draw.
    options.Enable(vShaderOptions::eDecalProjection);
    const int kind = projector.GetProjector();
    // Mode 0 is kept for decals that are not projected, so projectors 0 to 5 become 1 to 6. For
    // any other projector the option stays unset.
    if (projector.GetMode() == kNotProjected) {
        options.Enable(vShaderOptions::eProjectorMode, 0);
    } else if (kind >= 0 && kind < kProjectionCount) {
        options.Enable(vShaderOptions::eProjectorMode, static_cast<uint16_t>(kind + 1));
    }
    {
        // The material of the decal takes the place of the current one during the set-up; the
        // block ends the exchange.
        const vNESavedValue material(m_State.m_Material, decal.m_Material.Get());
        const vNESavedValue graphicMaterial(m_State.m_GraphicMaterial, decal.m_Material.Get());
        SetupMaterial(vVolMaterialKind::Triangles, vVolMaterialSlot::Geometry, eVolSetupPlain);
    }
    if (vVolBatcher* const batcher = vVolBatcher::GetInstance(); batcher && m_CurrentMaterial) {
        batcher->m_Sort.Advance();
        const ONK::vUInt128 key = batcher->m_Sort.MakeKey(
            m_VIDSequence, 4 * m_DecalDrawCount + 1, static_cast<uint8_t>(pass->m_SortOrder),
            m_CurrentMaterial, m_ModelViewMatrix, m_CurrentDepth, 1, m_DrawGeomIndex);
        const vVolStateGuard states(*m_Tracker);
        // The guard limits this to the decal's packet. PopDecal sets the used flag after drawing,
        // so the cast gets the bare id.
        m_Tracker->SetStencilTest(static_cast<uint8_t>(m_DecalStencilId));
        vPacket packet;
        packet.m_Material = m_CurrentMaterial;
        packet.m_Matrix = m_ModelViewMatrix;
        // Fetched after the stencil test is set, so that the group includes it.
        packet.m_StateGroup = m_Tracker->GetStateResource(vVolStateKind::Triangles)->GetId();
        packet.m_Action = m_BarrierAction;  // the marks must be there
        packet.m_Mesh = bounds->m_Mesh;
        packet.m_MeshKey = bounds->m_MeshKey;
        packet.m_DrawCommand = bounds->m_DrawCommand;
        vVolPushPacket(*m_PushContext, key, packet);
    }
    // SetupMaterial clears the options itself, except when it returns early; then they would reach
    // the next draw.
    options.Disable(vShaderOptions::eDecalProjection);
    options.Disable(vShaderOptions::eProjectorMode);

    // Removed directly and not with PopMatrix, which would also drop a determinant and perhaps a
    // viewpoint matrix that were not pushed here.
    m_ModelViewMatrixStack.pop_back();
    UpdateModelViewMatrix();
    // Also takes back the texture matrix flag if nothing else needs it.
    PopTextureMatrix();
}
