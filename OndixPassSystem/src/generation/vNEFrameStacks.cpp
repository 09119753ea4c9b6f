/*
 * Pushes values onto vectors and returns scopes whose end cuts the vector back to its former
 * length, so nested pushes unwind from the inside out. For cameras the stack holds indices into
 * m_Cameras, and a record names its father by index as well. Records are therefore appended and
 * not removed here: a removal would shift the indices behind it. The setters change the current
 * camera's record in place, and _IsConicProjection follows the fathers from there.
 */
#include "generation/vNEFrameStacks.h"

#include <OndixKernel/vLog.h>
#include <OndixMath/vTConstants.h>
#include <Trowel/KelChecks.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "generation/vNEFactorySettings.h"
#include "generation/vNEFrameState.h"

namespace {

// The scope keeps a reference to the stack, so the stack must outlive it. Cutting to the
// remembered count also drops values pushed later and still there: pushed at length 2, it returns
// to 2 even from 4. A stack already that short was popped by somebody else, which is logged and
// fails the check.
template <typename T>
vNEScope Push(std::vector<T>& stack, T value, const char* name) {
    const size_t count = stack.size();
    stack.push_back(value);
    return vNEScope([&stack, count, name] {
        if (stack.size() > count) {
            stack.resize(count);
            return;
        }
        const std::string text = std::string("Pass System error(_Pop") + name +
                                 "): probably a call to _Push" + name + " is missing";
        ONK::LogDefault(4, "%s\n", text.c_str());
        CheckFailure__(text.c_str());
    });
}

// Whether points are divided by their distance. A manual camera may project with either of its matrices.
bool IsPerspective(const vNEPassSystemCamera::vMatrix& matrix) {
    return std::abs(matrix[11]) > ONK::vTConstants<float>::kZeroTolerance;
}

}  // namespace

vNEScope vNEFrameStacks::_PushCamera(ECamera type, int32_t father, int32_t leftReplace, int32_t rightReplace,
                                     uint32_t customID) {
    vNEPassSystemCamera camera;
    camera.m_Type = type;
    // The current index is 0 while the stack is empty, so the first camera of an empty list
    // becomes its own father.
    camera.m_FatherIndex = static_cast<uint32_t>(father == -1 ? _GetCurrentCamera() : father);
    camera.m_LeftReplaceIndex = static_cast<uint32_t>(leftReplace);
    camera.m_RightReplaceIndex = static_cast<uint32_t>(rightReplace);
    camera.m_CustomCameraID = customID;
    camera.m_SwapchainID = m_State.m_SwapchainID;
    const int32_t index = _AddCamera(camera);
    if (type == ECamera::StereoLeft) {
        m_StereoCameras[0] = index;
    } else if (type == ECamera::StereoRight) {
        m_StereoCameras[1] = index;
    }
    return _PushCameraIndex(index);
}

vNEScope vNEFrameStacks::_PushManualCamera(const vMatrixd& view, const vMatrixd& projection) {
    const auto toFloat = [](double value) { return static_cast<float>(value); };
    vNEPassSystemCamera camera;
    camera.m_Type = ECamera::Manual;
    camera.m_FatherIndex = static_cast<uint32_t>(_GetCurrentCamera());
    // The narrowing comes first, so matrices that differ only beyond float precision reach
    // _AddCamera with equal values.
    std::ranges::transform(view, camera.m_ViewMatrix.begin(), toFloat);
    std::ranges::transform(projection, camera.m_ProjMatrix.begin(), toFloat);
    return _PushCameraIndex(_AddCamera(camera));
}

vNEScope vNEFrameStacks::_PushCustomPassCamera(uint32_t customID) {
    vNEPassSystemCamera camera;
    camera.m_Type = ECamera::CustomPassCamera;
    camera.m_FatherIndex = static_cast<uint32_t>(_GetCurrentCamera());
    camera.m_CustomCameraID = customID;
    m_Cameras.push_back(camera);
    return _PushCameraIndex(static_cast<int32_t>(m_Cameras.size()) - 1);
}

vNEScope vNEFrameStacks::_PushCameraIndex(int32_t index) {
    return Push(m_CameraStack, index, "Camera");
}

int32_t vNEFrameStacks::_AddCamera(const vNEPassSystemCamera& camera) {
    const auto equal = std::ranges::find(m_Cameras, camera);
    // Taken before the append, which may invalidate the iterator. When no record is equal, the
    // distance to the end is the new one's place: 3 in a list of three.
    const auto index = static_cast<int32_t>(equal - m_Cameras.begin());
    if (equal == m_Cameras.end()) {
        m_Cameras.push_back(camera);
    }
    return index;
}

void vNEFrameStacks::_SetCullingCamera(int32_t index) {
    _GetCurrentRecord().m_CullingIndex = static_cast<uint32_t>(index);
}

void vNEFrameStacks::_SetReplaceCameras(int32_t left, int32_t right) {
    _GetCurrentRecord().m_LeftReplaceIndex = static_cast<uint32_t>(left);
    _GetCurrentRecord().m_RightReplaceIndex = static_cast<uint32_t>(right);
}

bool vNEFrameStacks::_IsConicProjection() const {
    auto index = static_cast<size_t>(static_cast<uint32_t>(_GetCurrentCamera()));
    // A first camera is its own father, so the walk must be limited.
    for (size_t step = 0; step < m_Cameras.size() && index < m_Cameras.size(); ++step) {
        const vNEPassSystemCamera& camera = m_Cameras[index];
        // Derived views leave the answer to their father and a manual camera decides by its own
        // matrices. Other types, like an index outside the list, end at the setting.
        switch (camera.m_Type) {
            case ECamera::GroundMirror:
            case ECamera::Background:
            case ECamera::StereoLeft:
            case ECamera::StereoRight:
            case ECamera::MatrixModificator:
            case ECamera::ViewpointInnerEye:
                index = camera.m_FatherIndex;
                continue;
            case ECamera::Manual:
                return IsPerspective(camera.m_ViewMatrix) || IsPerspective(camera.m_ProjMatrix);
            default:
                break;
        }
        break;
    }
    return m_Settings.m_ProjectionType == eKelProjectionConic;
}

// Pushing 0 lifts an outer filter until the scope ends, since only the top counts.
vNEScope vNEFrameStacks::_PushPassFilterType(uint32_t type) {
    return Push(m_PassFilters, type, "PassFilter");
}

vNEScope vNEFrameStacks::_PushColorMode(uint32_t mode) {
    return Push(m_ColorModes, mode, "ColorMode");
}

vNEScope vNEFrameStacks::_PushRequiredSceneGraphFilter(vNEFilter::EType type) {
    return Push(m_RequiredFilters, type, "RequiredSceneGraphFilter");
}
