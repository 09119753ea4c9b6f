/*
 * Decides whether two camera records are interchangeable, and writes a record as JSON members.
 * Both functions branch on the type, because a record carries the same fields whatever its type
 * and only some of them count for it. A field that gains a meaning for some type therefore needs a
 * look at both switches.
 */
#include "model/vNEPassSystemCamera.h"

#include <cstring>

#include "model/vNEEnumNames.h"
#include "model/vNEPassSystemJSONWriter.h"

namespace {

// Bit by bit: -0 and 0 are two cameras, a not-a-number is one.
bool AreSame(const vNEPassSystemCamera::vMatrix& a, const vNEPassSystemCamera::vMatrix& b) {
    // Covers all 16 floats, 64 bytes: a reference to the array does not decay to a pointer, so
    // sizeof gives the full size.
    return std::memcmp(a.data(), b.data(), sizeof a) == 0;
}

}  // namespace

bool vNEPassSystemCamera::operator==(const vNEPassSystemCamera& other) const {
    if (m_FatherIndex != other.m_FatherIndex || m_Type != other.m_Type ||
        m_ShadowIndex != other.m_ShadowIndex || m_CustomCameraID != other.m_CustomCameraID ||
        m_SwapchainID != other.m_SwapchainID) {
        return false;
    }
    // Matrices count only where the type uses them: two Viewpoint cameras with different matrices
    // are still equal, and a MatrixModificator ignores its projection.
    switch (m_Type) {
        case EType::Manual:
            return AreSame(m_ViewMatrix, other.m_ViewMatrix) && AreSame(m_ProjMatrix, other.m_ProjMatrix);
        case EType::MatrixModificator:
            return AreSame(m_ViewMatrix, other.m_ViewMatrix);
        default:
            return true;
    }
}

void vNEPassSystemCamera::Serialize(vNEPassSystemJSONWriter& writer) const {
    // No index prints as -1.
    const auto addIndex = [&writer](const char* key, uint32_t index) {
        writer.AddInt(key, static_cast<int>(index));
    };
    AddEnumName(writer, "Type", s_TypeNames, m_Type);
    switch (m_Type) {
        case EType::Manual:
            writer.AddMatrix("ViewMatrix", m_ViewMatrix.data());
            writer.AddMatrix("ProjMatrix", m_ProjMatrix.data());
            break;
        case EType::Viewpoint:
            addIndex("CullingIndex", m_CullingIndex);
            break;
        case EType::GroundMirror:
        case EType::StereoLeft:
        case EType::StereoRight:
        case EType::StereoInnerLeft:
        case EType::StereoInnerRight:
            addIndex("FatherIndex", m_FatherIndex);
            addIndex("CullingIndex", m_CullingIndex);
            break;
        case EType::Background:
        case EType::WidenCulling:
        case EType::Voxel:
        case EType::ViewpointInnerEye:
            addIndex("FatherIndex", m_FatherIndex);
            break;
        case EType::MatrixModificator:
            addIndex("FatherIndex", m_FatherIndex);
            // The same field as a Manual camera's view matrix, under another key.
            writer.AddMatrix("Matrix", m_ViewMatrix.data());
            break;
        case EType::CustomPassCamera:
            addIndex("FatherIndex", m_FatherIndex);
            addIndex("CustomCameraID", m_CustomCameraID);
            break;
        case EType::None:
        // The shadow index takes part in equality but is not written, so shadow cameras that
        // differ only in it give the same members.
        case EType::Shadow:
            break;
    }
    addIndex("LeftReplaceIndex", m_LeftReplaceIndex);
    addIndex("RightReplaceIndex", m_RightReplaceIndex);
    writer.AddInt("SwapchainID", m_SwapchainID);
}
