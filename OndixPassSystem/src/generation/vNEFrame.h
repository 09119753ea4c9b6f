#pragma once
#include <Arbor/RurQualityData.h>
#include <OndixBase/vNEPassSystemFactory.h>

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "generation/vNEAlgoProperties.h"
#include "generation/vNEFactorySettings.h"
#include "generation/vNEFrameBuffers.h"
#include "generation/vNEFramePasses.h"
#include "generation/vNEFrameResources.h"
#include "generation/vNEFrameStacks.h"
#include "generation/vNEFrameState.h"
#include "generation/vNEFrameTargets.h"
#include "generation/vNEPostEffectDesc.h"

class CustomPassManager;
class KelSupport;
class vNEPassSystemUpdater;
class vNEShadows;

// The frame that one generation describes: what all generators share. The factory makes one per generation
// and keeps it until the next; generators reach its parts by the names that vNEGenerator gives them.
class vNEFrame {
public:
    // The settings outlive the frame, the others the generation. They may be null.
    vNEFrame(const vNEFactorySettings& settings, vNEShadows* shadows, vNEPassSystemUpdater* updater);
    vNEFrame(const vNEFrame&) = delete;
    vNEFrame& operator=(const vNEFrame&) = delete;
    ~vNEFrame();

    // Runs the generator once, or for each view of a multiview frame buffer with that view's camera and
    // slice.
    void _ForEachView(const std::function<void()>& generator);
    // Runs the generator for the current frame buffer, and for the right eye's when the eyes have one each.
    void _ForEachEye(const std::function<void()>& generator);
    // For passes outside of main rendering: sRGB when the support shows it and doesn't take HDR colours.
    vNEScope _PushColorModeOf(const KelSupport& support);

    const vNEFactorySettings& m_Settings;
    vNEShadows* m_Shadows;
    vNEPassSystemUpdater* m_Updater;  // null when nobody refreshes the values of the passes
    std::shared_ptr<CustomPassManager> m_CustomPasses;

    // Decisions, see vNEAlgorithmDecisions
    vNEAlgoProperties m_Algo;
    vNEPassSystemFactory::RTXAlgoProperties m_RTX;  // those in force
    RurQualityData m_Quality;
    vNERequiredMaps m_CustomEffectMaps;  // that custom post effects read
    vNERequiredMaps m_CustomPassMaps;    // that custom passes read

    // The environment's own post effects: [mirror level][0 after the scene, 1 in main rendering].
    std::array<std::array<std::vector<vNEPostEffectDesc>, 2>, 2> m_CustomEffects;

    vNEFrameState m_State;
    vNEFrameTargets m_Targets;
    vNEFrameResources m_Resources;
    vNEFrameStacks m_Stacks;
    vNEFrameBuffers m_FrameBuffers;
    vNEFramePasses m_Passes;
};
