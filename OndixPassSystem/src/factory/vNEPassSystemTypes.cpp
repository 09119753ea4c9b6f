/*
 * Maps each type of pass system to the generator that fills the frame for it. The generators are
 * mostly short-lived objects over the same m_Frame, so their results stay in the frame when they
 * are gone. Window and large assembly types are further divided into techniques, each of which can
 * be switched off in the settings. The order of the techniques matters, because later ones build
 * on the targets that earlier ones left.
 */
#include "factory/vNEPassSystemTypes.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>

#include "factory/vNELargeAssembly.h"
#include "factory/vNELogoViewpoint.h"
#include "factory/vNEMainSceneGraph.h"
#include "factory/vNEMobileFrame.h"
#include "factory/vNEWindowFrame.h"
#include "techniques/vNECustomPostEffects.h"

using EType = vNEPassSystemFactory::EType;
using vTechnique = vNEPassSystemFactory::vTechnique;

void vNEPassSystemTypes::_GenerateType(KelSupport& support, EType type) {
    switch (type) {
        case EType::eBackground:
            _GenerateBackground(support);
            break;
        case EType::eLogo:
            vNELogoViewpoint(m_Frame)._GenerateLogoViewpoint();
            break;
        case EType::eDefault3D:
        case EType::eDefault2D:
        case EType::eMainCID:
        case EType::e2DWithDepth:
        case EType::eCID3D:
            // These types share one generator, which gets the type as well so that it can tell
            // them apart.
            vNEMainSceneGraph(m_Frame)._GenerateMainSceneGraphSystem(support, type);
            break;
        case EType::eMain:
            _GenerateWindow(support);
            break;
        case EType::eLargeAssembly:
            _GenerateLargeAssembly(support);
            break;
    }
}

void vNEPassSystemTypes::_GenerateBackground(const KelSupport& support) {
    // The group is opened and closed on mobile too, where it gets no clear.
    m_Passes._BeginPassGroup("Default");
    if (!m_Settings.IsMobile()) {
        KelRurColorf color(1, 1, 1, 1);
        support.GetLetter()->GetBackgroundColor(color);
        // Only the colour of the background is kept; its alpha is replaced by 0.
        color.m_Alpha = 0;
        m_Frame._ForEachEye([&] { m_Passes._ClearAll(color, 1.0f, 0); });
    }
    m_Passes._EndPassGroup();
}

void vNEPassSystemTypes::_GenerateWindow(KelSupport& support) {
    // Runs before the techniques and does not depend on which of them are enabled.
    vNECustomPostEffects(m_Frame)._GenerateCustomPostEffects(support);

    const auto generate = [&](vTechnique::EType technique) {
        if (!m_Settings.m_TechniqueEnabled[technique]) {
            return;
        }
        if (m_Settings.IsMobile()) {
            vNEMobileFrame(m_Frame)._GenerateMobileTechnique(technique, support);
        } else {
            vNEWindowFrame(m_Frame)._GenerateWindowTechnique(technique, support);
        }
    };
    generate(vTechnique::eStatic);
    {
        // Sprites lie over what the static passes drew, whose samples the dynamic ones may not have.
        const vNESavedValue normalMap(m_Targets.m_Outputs[vNEFrameTargets::ELocation::eNormal]);
        // These restore the targets when the block ends, so names that the dynamic passes assign
        // do not reach the sprites. A target that is added to the dynamic passes and read by
        // sprites needs the same treatment.
        const vNESavedValue depth(m_Targets.m_SceneDepth);
        const vNESavedValue depthMSAA(m_Targets.m_SceneDepthMSAA);
        const vNESavedValue depthWithTransparency(m_Targets.m_ZMapWithTransparency);
        const vNESavedValue color(m_Targets.m_MainColor);
        const vNESavedValue colorMSAA(m_Targets.m_MainColorMSAA);
        generate(vTechnique::eDynamic);
    }
    generate(vTechnique::eSprite);
    if (!m_Settings.IsMobile()) {
        generate(vTechnique::eGPGPU);
    }
}

void vNEPassSystemTypes::_GenerateLargeAssembly(KelSupport& support) {
    const auto& isEnabled = m_Settings.m_TechniqueEnabled;
    vNELargeAssembly generator(m_Frame);
    // Composition 2 replaces the three techniques below. The return is outside the check, so with
    // the static technique disabled nothing is generated, rather than falling through to them.
    if (support.GetLetter()->GetLargeAsmRenderComposition() == 2) {
        if (isEnabled[vTechnique::eStatic]) {
            generator._GenerateLargeAsmComposition(support);
        }
        return;
    }
    // The list gives the order of generation. Each technique is checked by itself, and one
    // generator serves all three.
    for (const auto technique :
         {vTechnique::eLargeAsmInit, vTechnique::eLargeAsmDraw, vTechnique::eLargeAsmFinal}) {
        if (isEnabled[technique]) {
            generator._GenerateLargeAsmTechnique(technique, support);
        }
    }
}
