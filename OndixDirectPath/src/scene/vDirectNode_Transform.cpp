/*
 * Keeps a node's world matrix and bounds in step with the matrix pool and the appearance.
 * RefreshTransform computes the matrix into a record that nodes with the same key share, then
 * passes the moved sphere to the culling system. UploadWorldMatrix comes after it: it copies a
 * changed matrix to the render matrix and gives the handle to the culling system. The record's
 * stamp lets the first node compute for all that share it, and its eChanged flag does the same for
 * the upload.
 */
#include <Arbor/RurMatrixPool.h>
#include <Kiln/vRenderMatrix.h>

#include <algorithm>
#include <cmath>

#include "culling/vDirectCS.h"
#include "scene/vDirectMath.h"
#include "scene/vDirectNode.h"
#include "scene/vDirectWorldRecord.h"
#include "vNEMath.h"
#include "viewdata/vNEAppearance.h"

namespace {

using Matrix = ONK::vTMatrix44<double>;

Matrix MakeScale(double x, double y, double z) {
    Matrix scale;
    scale[0] = x;
    scale[5] = y;
    scale[10] = z;
    return scale;
}

// Id 0 stands for no matrix. The result is then a new matrix, which has to be the identity, as
// callers multiply by it.
Matrix GetPoolMatrix(const RurMatrixPool& pool, uint32_t id) {
    Matrix matrix;
    if (id != 0) {
        pool.GetMatrix(id).GetMatrix(matrix.Data());
    }
    return matrix;
}

Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix product;
    Matrix::MultiplyAB(product, a, b);
    return product;
}

bool IsValidHandle(uint32_t renderMatrix) {
    return renderMatrix != 0 && renderMatrix != 0xFFFFFFFF;
}

}  // namespace

void vDirectNode::RefreshTransform(const RurMatrixPool& pool, vDirectWorldRecords& records,
                                   const vNEAppearance& appearance, uint16_t stamp) {
    if (HasFlag(eTransformPending)) {
        _RefreshWorldMatrix(pool, records, appearance, stamp);
    } else if (!HasFlag(eBoundsPending)) {
        return;
    }
    // A removed node keeps its pending flag and leaves the culling system alone.
    if (!HasFlag(eRemoved)) {
        // Has to follow the world matrix, whose record it reads. Without a record the sphere goes
        // on untransformed.
        _RefreshBounds(m_WorldRecord != nullptr ? m_WorldRecord->m_Matrix : nullptr);
        SetFlag(eBoundsPending, false);
    }
}

void vDirectNode::_RefreshWorldMatrix(const RurMatrixPool& pool, vDirectWorldRecords& records,
                                      const vNEAppearance& appearance, uint16_t stamp) {
    if (HasFlag(eRemoved)) {
        return;
    }
    vDirectMatrixIds ids;
    // A linked occurrence has a pair of ids, any other one at most a single id, which takes the
    // first place.
    const auto* const pair = m_Properties.Get<vDirectMatrixIds>();
    if (pair != nullptr) {
        ids = *pair;
    } else if (const uint32_t* const id = m_Properties.GetMatrixId()) {
        ids.m_First = *id;
    }
    const ONK::vTVec3<double> worldScale = appearance.GetWorldScale();
    const bool isScaled = worldScale != ONK::vTVec3<double>(1, 1, 1);
    // With nothing to apply, the node needs no record and uses the appearance's own render matrix.
    if (ids.m_First != 0 || ids.m_Second != 0 || m_InstanceMatrix != nullptr || isScaled) {
        // A world scale acts differently on linked occurrences, even on those without a matrix of their own:
        // they count from 1.
        const uint32_t second = pair != nullptr ? ids.m_Second + 1 : 0;
        // An instance matrix belongs to this node alone, so the key comes from its id. Otherwise a
        // plain matrix 7 gives the key of (7, 0), and a pair (7, 0) that of (7, 1), which keeps
        // their records apart.
        _AcquireWorldRecord(records, m_InstanceMatrix != nullptr
                                         ? vDirectWorldRecords::MakeInstanceKey(m_Id)
                                         : vDirectWorldRecords::MakeKey(ids.m_First, second));
    } else {
        _ReleaseWorldRecord(records);
    }
    if (m_WorldRecord == nullptr) {
        // Nothing is computed for a record that already bears this stamp: another node with the
        // same key has done it.
        SetWorldMatrix(appearance.m_RenderMatrix.GetHandle());
    } else if (m_WorldRecord->m_Stamp != stamp) {
        vDirectWorldRecord& record = *m_WorldRecord;
        if (record.m_Matrix == nullptr) {
            record.m_Matrix = vDirectWorldRecords::AllocateMatrix();
        }
        // Without memory the matrix is left out, but the record is still stamped; the bounds and
        // the upload both test for null.
        if (record.m_Matrix != nullptr) {
            Matrix matrix = _ComputeWorldMatrix(ids, pair != nullptr, worldScale, pool);
            if (m_InstanceMatrix != nullptr) {
                matrix = matrix * Matrix(m_InstanceMatrix);
            }
            CopyMatrix4d(matrix.Data(), record.m_Matrix);
        }
        record.m_Stamp = stamp;
        record.m_Flags |= vDirectWorldRecord::eChanged;
    }
    SetFlag(eTransformPending | eMatrixChanged, true);
}

ONK::vTMatrix44<double> vDirectNode::_ComputeWorldMatrix(const vDirectMatrixIds& ids, bool isPair,
                                                         const ONK::vTVec3<double>& worldScale,
                                                         const RurMatrixPool& pool) {
    const Matrix first = GetPoolMatrix(pool, ids.m_First);
    if (worldScale == ONK::vTVec3<double>(1, 1, 1)) {
        return isPair ? first * GetPoolMatrix(pool, ids.m_Second) : first;
    }
    const Matrix placed = MakeScale(worldScale[0], worldScale[1], worldScale[2]) * first;
    // For a plain occurrence the world scale acts on place and size alike.
    if (!isPair) {
        return placed;
    }
    // A linked occurrence moves with the scaled world, but keeps its own size.
    Matrix matrix = placed;
    Matrix inverse;
    if (InvertAffineMatrix4d(first.Data(), inverse.Data()) != 0) {
        // A scale of 0 has no inverse; 0 avoids the division.
        const auto invert = [](double scale) { return scale != 0 ? 1 / scale : 0; };
        const Matrix unscale = MakeScale(invert(worldScale[0]), invert(worldScale[1]), invert(worldScale[2]));
        // Takes the scale out of the linear part and leaves it in the translation. With a world
        // scale of 2 and a first matrix that only moves by 5 in x, the result moves by 10 at size
        // 1. If the first matrix can't be inverted, the scaled one is used as it is.
        matrix = placed * inverse.WithoutTranslation() * unscale * first.WithoutTranslation();
    }
    return matrix * GetPoolMatrix(pool, ids.m_Second);
}

void vDirectNode::_AcquireWorldRecord(vDirectWorldRecords& records, uint64_t key) {
    if (m_WorldRecord != nullptr && m_WorldKey == key) {
        return;
    }
    // The old record goes first: releasing works with the old key and clears the pointer that
    // Acquire then sets.
    _ReleaseWorldRecord(records);
    records.Acquire(key, m_WorldRecord);
    m_WorldKey = key;
}

void vDirectNode::_ReleaseWorldRecord(vDirectWorldRecords& records) {
    if (m_WorldRecord != nullptr) {
        // The draws use its render matrix until they get the new one.
        records.ReleaseLater(m_WorldKey);
        m_WorldRecord = nullptr;
        m_WorldKey = 0;
    }
}

void vDirectNode::_RefreshBounds(const double* matrix) {
    if (m_CullingSystem == nullptr) {
        return;
    }
    double sphere[4];
    // Works on a copy, as m_BoundingSphere stays in the node's own space for the next refresh.
    std::ranges::copy(m_BoundingSphere, sphere);
    const bool isFixedSize = HasFlag(eFixedSize);
    if (matrix != nullptr) {
        TransformSphere(sphere, matrix, isFixedSize);
    }
    // Its draws tell which side of a face is the front, and how far away each level of detail is enough.
    const bool isMirrored = matrix != nullptr && IsMirrored(matrix);
    // The draws are built anew only if the mirroring flips or the scale has left the tolerance;
    // other moves leave them as they are.
    if (isMirrored != HasFlag(eMirrored) || !_HasDetailScale(matrix)) {
        SetFlag(eMirrored, isMirrored);
        SetFlag(eContentDirty, true);
    }
    m_CullingSystem->UpdateNodeBounds(
        this, sphere, true, isFixedSize ? vDirectCS::eRadiusInMillimetres : vDirectCS::eInWorldSpace);
}

bool vDirectNode::_HasDetailScale(const double* matrix) const {
    constexpr double kTolerance = 0.01;
    const auto* const detail = m_Properties.Get<vDirectDetailScale>();
    if (detail == nullptr) {
        return true;
    }
    const double scale = matrix != nullptr ? KelGetLargestStretch(matrix) : 1;
    // The tolerance is relative: draws built for scale 2 still do at 2.01, but not at 2.05.
    return std::abs(scale - detail->m_Scale) <= kTolerance * detail->m_Scale;
}

void vDirectNode::UploadWorldMatrix() {
    if (!HasFlag(eMatrixChanged)) {
        return;
    }
    if (m_WorldRecord != nullptr) {
        vDirectWorldRecord& record = *m_WorldRecord;
        if ((record.m_Flags & vDirectWorldRecord::eChanged) != 0 && record.m_Matrix != nullptr) {
            vRenderMatrix::Set(record.m_RenderMatrix, record.m_Matrix);
        }
        // The record is shared, so the next node finds the flag cleared and just takes the handle.
        record.m_Flags &= static_cast<uint16_t>(~vDirectWorldRecord::eChanged);
        SetWorldMatrix(record.m_RenderMatrix);
    }
    if (IsValidHandle(m_WorldMatrix)) {
        if (m_CullingSystem == nullptr) {
            // Leaves eMatrixChanged set, so that a later call tries again.
            return;  // it takes the matrix once it has the node
        }
        m_CullingSystem->SetNodeMatrix(this, m_WorldMatrix);
    }
    SetFlag(eMatrixChanged, false);
}
