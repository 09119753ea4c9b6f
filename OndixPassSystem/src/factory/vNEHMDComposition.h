#pragma once
#include "generation/vNEGenerator.h"

class KelSupport;

// Merges the eyes' images into one picture or hands them to the headset.
class vNEHMDComposition final : public vNEGenerator {
public:
    using vNEGenerator::vNEGenerator;

    // By the stereo mode. The images are names of targets.
    void _GenerateOpenVRSubmit(KelSupport& support, const std::string& left, const std::string& right,
                               const std::string& depthLeft);
    // For headsets with inner displays: what m_Targets.m_Stereo names.
    void _GenerateOpenVRMirror(KelSupport& support);

private:
    // What the window shows while the headset is in use.
    struct vMirror {
        std::string m_Image;  // empty when it shows nothing
        bool m_SideBySide = false;
        bool m_UseOpenXR = false;
    };

    void _AddOcclusionPass(KelSupport& support, const std::string& left, const std::string& depthLeft);
    vMirror _DrawMirrorImage(KelSupport& support, const std::string& left);
    void _AddMirrorPass(const vMirror& mirror, const std::string& left, const std::string& right);
    void _CopyForDirect3D(std::array<std::string, 2>& images);
    void _MergeImages(const char* variant, const std::string& left, const std::string& right);
    void _DrawTestView(const std::string& left, const std::string& right);
};
