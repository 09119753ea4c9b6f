#pragma once
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNEPassFilter.h>

#include <array>
#include <cstdint>
#include <vector>

#include "model/vNEPassSystemCamera.h"
#include "vNEScope.h"

struct vNEFactorySettings;
struct vNEFrameState;

// The camera, pass filter, colour mode and required filters that passes are stamped with when they are
// added, and the list of the frame's cameras. Part of vNEFrame; the frame buffers have a stack of their own,
// see vNEFrameBuffers.
class vNEFrameStacks {
public:
    using ECamera = vNEPassSystemCamera::EType;
    using vMatrixd = std::array<double, 16>;

    vNEFrameStacks(const vNEFactorySettings& settings, const vNEFrameState& state)
        : m_Settings(settings), m_State(state) {}

    // Derives a view from another camera; from the current one without a father.
    vNEScope _PushCamera(ECamera type, int32_t father = -1, int32_t leftReplace = -1,
                         int32_t rightReplace = -1, uint32_t customID = vNEPassSystemCamera::s_NoIndex);
    vNEScope _PushManualCamera(const vMatrixd& view, const vMatrixd& projection);
    // Of a custom pass of the host, which may move each one apart: equal ones don't share a record.
    vNEScope _PushCustomPassCamera(uint32_t customID);
    // By its index in the list.
    vNEScope _PushCameraIndex(int32_t index);
    int32_t _GetCurrentCamera() const { return _GetTop(m_CameraStack); }
    // Adds the record to the list unless there is an equal one. Gives its index.
    int32_t _AddCamera(const vNEPassSystemCamera& camera);
    const std::vector<vNEPassSystemCamera>& GetCameras() const { return m_Cameras; }
    // Has the current camera cull with another one, or gives its place to others for the eyes. All who use
    // its record see that.
    void _SetCullingCamera(int32_t index);
    void _SetReplaceCameras(int32_t left, int32_t right);
    // Whether the current camera sees in perspective.
    bool _IsConicProjection() const;

    // The switch that can skip the passes: 1 to 64, as vNEPassFilter counts them. 0 for none.
    vNEScope _PushPassFilterType(uint32_t type);
    vNEScope _PushPassFilterType(vNEPassFilter::EType type) {
        return _PushPassFilterType(static_cast<uint32_t>(type));
    }
    // The same by its bit.
    vNEScope _PushPassFilter(uint32_t filter) { return _PushPassFilterType(filter + 1); }
    uint32_t _GetCurrentPassFilter() const { return _GetTop(m_PassFilters); }

    // 0 linear, 1 sRGB
    vNEScope _PushColorMode(uint32_t mode);
    uint32_t _GetCurrentColorMode() const { return _GetTop(m_ColorModes); }

    // What each element that passes draw must be as well. All of the stack count.
    vNEScope _PushRequiredSceneGraphFilter(vNEFilter::EType type);
    const std::vector<vNEFilter::EType>& GetRequiredFilters() const { return m_RequiredFilters; }

    // The cameras of the left and the right eye: the last ones that were pushed, unless set.
    std::array<int32_t, 2> m_StereoCameras{};

private:
    template <typename T>
    static T _GetTop(const std::vector<T>& stack) {
        return stack.empty() ? T() : stack.back();
    }

    vNEPassSystemCamera& _GetCurrentRecord() {
        return m_Cameras.at(static_cast<size_t>(_GetCurrentCamera()));
    }

    const vNEFactorySettings& m_Settings;
    const vNEFrameState& m_State;
    std::vector<vNEPassSystemCamera> m_Cameras;
    std::vector<int32_t> m_CameraStack;
    std::vector<uint32_t> m_PassFilters;
    std::vector<uint32_t> m_ColorModes;
    std::vector<vNEFilter::EType> m_RequiredFilters;
};
