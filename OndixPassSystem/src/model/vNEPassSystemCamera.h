#pragma once
#include <array>
#include <cstdint>
#include <string_view>

class vNEPassSystemJSONWriter;

// One view of a frame, as the renderer derives it from the viewpoint's. The factory keeps them in a list;
// passes and other cameras refer to them by position.
struct vNEPassSystemCamera {
    enum class EType : uint8_t {
        None,
        Manual,
        Viewpoint,
        GroundMirror,
        Background,
        StereoLeft,
        StereoRight,
        StereoInnerLeft,
        StereoInnerRight,
        WidenCulling,
        MatrixModificator,
        Voxel,
        Shadow,
        CustomPassCamera,
        ViewpointInnerEye,
    };

    // By type, as the "Cameras" text names them.
    static constexpr std::array<std::string_view, 15> s_TypeNames = {
        "",
        "Manual",
        "Viewpoint",
        "GroundMirror",
        "Background",
        "StereoLeft",
        "StereoRight",
        "StereoInnerLeft",
        "StereoInnerRight",
        "WidenCulling",
        "MatrixModificator",
        "Voxel",
        "Shadow",
        "CustomPassCamera",
        "ViewpointInnerEye",
    };

    using vMatrix = std::array<float, 16>;

    static constexpr uint32_t s_NoIndex = UINT32_MAX;
    static constexpr vMatrix s_Identity = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    // Whether one record can serve for both: culling and replace indices may differ.
    bool operator==(const vNEPassSystemCamera& other) const;

    // Writes the members into the object that the caller opened.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

    vMatrix m_ViewMatrix = s_Identity;  // the modification of a MatrixModificator
    vMatrix m_ProjMatrix = s_Identity;  // only of Manual cameras
    uint32_t m_LeftReplaceIndex = s_NoIndex;
    uint32_t m_RightReplaceIndex = s_NoIndex;
    uint32_t m_FatherIndex = s_NoIndex;
    uint32_t m_CullingIndex = s_NoIndex;
    uint32_t m_ShadowIndex = s_NoIndex;  // only tells shadow cameras apart
    uint32_t m_CustomCameraID = s_NoIndex;
    uint8_t m_SwapchainID = 0;
    EType m_Type = EType::None;
};
