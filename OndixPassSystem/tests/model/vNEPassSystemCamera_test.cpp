/*
 * Checks how a camera description is printed and when two of them count as equal. Both depend on
 * the camera's type: it selects which fields are written as keys and which ones the comparison
 * looks at, and the two selections differ. The print test compares complete texts, so key order,
 * spacing and default values are fixed too. The equality test changes a copy of a fresh camera and
 * compares it with the original.
 */
#include "model/vNEPassSystemCamera.h"

#include <gtest/gtest.h>

#include "PassSystemTestTools.h"

using EType = vNEPassSystemCamera::EType;

TEST(vNEPassSystemCamera, EveryTypePrintsItsKeys) {
    const std::string father = " \"FatherIndex\": 1,\n";
    const std::string culling = " \"CullingIndex\": -1,\n";
    // The identity matrix as printed, which is the default since the test sets none. The line
    // breaks inside the literal are part of the expected text.
    const std::string matrix = R"(
 [
  1, 0, 0, 0, 
  0, 1, 0, 0, 
  0, 0, 1, 0, 
  0, 0, 0, 1
 ],
)";
    const struct {
        EType type;
        int number;
        const char* name;
        std::string keys;
    } cases[] = {
        {EType::Manual, 1, "Manual", " \"ViewMatrix\": " + matrix + " \"ProjMatrix\": " + matrix},
        {EType::Viewpoint, 2, "Viewpoint", culling},
        {EType::GroundMirror, 3, "GroundMirror", father + culling},
        {EType::Background, 4, "Background", father},
        {EType::StereoLeft, 5, "StereoLeft", father + culling},
        {EType::StereoRight, 6, "StereoRight", father + culling},
        {EType::StereoInnerLeft, 7, "StereoInnerLeft", father + culling},
        {EType::StereoInnerRight, 8, "StereoInnerRight", father + culling},
        {EType::WidenCulling, 9, "WidenCulling", father},
        {EType::MatrixModificator, 10, "MatrixModificator", father + " \"Matrix\": " + matrix},
        {EType::Voxel, 11, "Voxel", father},
        {EType::Shadow, 12, "Shadow", ""},
        {EType::CustomPassCamera, 13, "CustomPassCamera", father + " \"CustomCameraID\": 9,\n"},
        {EType::ViewpointInnerEye, 14, "ViewpointInnerEye", father},
    };
    const std::string end = " \"LeftReplaceIndex\": -1,\n \"RightReplaceIndex\": 3,\n \"SwapchainID\": 1\n}";
    vNEPassSystemCamera camera;
    // The culling index and the left replace index keep their default of -1, which the expected
    // texts contain.
    camera.m_FatherIndex = 1;
    camera.m_RightReplaceIndex = 3;
    camera.m_CustomCameraID = 9;
    camera.m_SwapchainID = 1;
    for (const auto& [type, number, name, keys] : cases) {
        camera.m_Type = type;
        EXPECT_EQ(static_cast<int>(type), number);
        EXPECT_EQ(Print(camera), "{\n \"Type\": \"" + std::string(name) + "\",\n" + keys + end);
    }
    // Just outside the numbered types 1 to 14: the type line and the type's own keys drop out, but
    // the closing keys still appear.
    for (const int number : {0, 15}) {
        camera.m_Type = EType(number);
        EXPECT_EQ(Print(camera), "{\n" + end);
    }
}

TEST(vNEPassSystemCamera, OneRecordServesForCamerasThatDifferInNothingThatCounts) {
    // The father index counts for Viewpoint although it is not printed for it. For Manual, 0
    // becomes -0.0f, which is equal as a float, so the matrices must be told apart by their bits.
    // MatrixModificator looks at the view matrix and ignores the projection matrix.
    const struct {
        EType type;
        bool equal;
        void (*change)(vNEPassSystemCamera&);
    } cases[] = {
        {EType::Viewpoint, true,
         [](vNEPassSystemCamera& c) { c.m_CullingIndex = c.m_LeftReplaceIndex = c.m_RightReplaceIndex = 4; }},
        {EType::Viewpoint, true, [](vNEPassSystemCamera& c) { c.m_ViewMatrix[0] = 2; }},
        {EType::Viewpoint, false, [](vNEPassSystemCamera& c) { c.m_FatherIndex = 4; }},
        {EType::Viewpoint, false, [](vNEPassSystemCamera& c) { c.m_SwapchainID = 4; }},
        {EType::Shadow, false, [](vNEPassSystemCamera& c) { c.m_ShadowIndex = 4; }},
        {EType::CustomPassCamera, false, [](vNEPassSystemCamera& c) { c.m_CustomCameraID = 4; }},
        {EType::Manual, false, [](vNEPassSystemCamera& c) { c.m_ProjMatrix[1] = -0.0f; }},
        {EType::MatrixModificator, false, [](vNEPassSystemCamera& c) { c.m_ViewMatrix[0] = 2; }},
        {EType::MatrixModificator, true, [](vNEPassSystemCamera& c) { c.m_ProjMatrix[0] = 2; }},
    };
    for (const auto& [type, equal, change] : cases) {
        vNEPassSystemCamera camera;
        camera.m_Type = type;
        vNEPassSystemCamera changed = camera;
        change(changed);
        EXPECT_EQ(camera == changed, equal) << static_cast<int>(type);
    }
}
