#pragma once
#include <OndixBase/vNEPassFilter.h>

// The switches of the passes that run or are left out from frame to frame, all of them. A generator stamps
// its passes with one by vNEFrameStacks::_PushPassFilterType, and the viewpoint decides by
// vNEViewpointRenderData::RunPasses. A pass without a switch always runs.
namespace vNEPassSwitches {

using EType = vNEPassFilter::EType;

constexpr EType eSceneShadows{1};
constexpr EType eGroundShadows{2};
constexpr EType eGround{3};
constexpr EType eGrid{4};
constexpr EType eGridOverlay{5};
constexpr EType eHighlight{6};
constexpr EType ePreHighlight{7};
constexpr EType eOnTop{8};
constexpr EType eFurtive{9};
// Exactly one of these two draws the opaque scene.
constexpr EType eCappedScene{10};
constexpr EType ePlainScene{11};
constexpr EType eSectionProfiles{12};
constexpr EType eClippingVolumes{13};
// What the sky sheds as light, computed in steps over several frames.
constexpr EType eSkySource{14};
constexpr EType eSkyDiffuse{15};
constexpr EType eSkySpecular{16};
constexpr EType eCurveClipping{17};
constexpr EType eSparsePrepass0{18};
constexpr EType eSparsePrepass1{19};
constexpr EType eSparsePrepass2{20};
constexpr EType eHiddenLines{21};
constexpr EType eZMap{22};
constexpr EType eVoxelAO{23};
constexpr EType eAccumulationStart{24};  // what is accumulated over frames starts anew
constexpr EType eHistoryReset{26};       // what pictures take over from the last frame starts anew
constexpr EType eOutlines{27};
constexpr EType eGPUSectionProfile{28};
constexpr EType eFirstFrame{29};  // of a pass system

// The host has as many again for its custom passes.
constexpr uint32_t s_OwnCount = 32;
constexpr uint32_t s_HostCount = 32;
constexpr EType GetHostSwitch(uint32_t number) {  // from 1
    return EType{s_OwnCount + number};
}

}  // namespace vNEPassSwitches
