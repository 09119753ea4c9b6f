#pragma once
#include <Anvil/vRenderStates.h>
#include <Kiln/vDisplayList.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vShaderOptions.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <vector>

class vPass;
class vPassDesc;
class vPassGroup;
class vPassSystemDesc;

// One group of passes with everything that is the same for each frame: the actions' objects, and what the
// display lists start with. Push contexts share it with the runtime that made it.
struct vPassProgram {
    struct Step {
        const vPassDesc* m_Desc = nullptr;
        ONK::vRefPtr<vPass> m_Pass;  // null for an action that nobody registered
        uint32_t m_CameraIndex = 0;
        uint32_t m_SkipFlag = 0;  // 0: never skipped
        // Of a pass that takes elements, else 0.
        uint64_t m_FilterMask = 0;
        uint64_t m_RequiredMask = 0;

        vRenderPassDesc m_PassDesc;
        vSortOrder::Type m_SortOrder = vSortOrder::None;
        bool m_IsLinear = false;
        uint32_t m_Width = 0;
        uint32_t m_Height = 0;
        uint32_t m_RayTracingPassId = 0;
        vRasterizerState::Desc m_Rasterizer;
        vDepthStencilState::Desc m_DepthStencil;
        vBlendState::Desc m_Blend;

        vShaderOptions::Options m_Options;
        // What the options and the action say that its draws are for.
        bool m_IsHighlightMap = false;    // they only tell the effects that come later where elements are
        bool m_IsMapped = false;          // the picture's colours are mapped after them
        bool m_HasOutlines = false;       // they bring those of sections along
        bool m_HasOutlinesAlone = false;  // and nothing else is drawn
        bool m_IsCutByGround = false;     // what lies below isn't seen

        bool m_ReadsShadowMaps = false;  // its material does, which is an effect of the host's own

        // Of a pass that draws a material over its targets; of one that draws polite marks, what makes them
        // of their map there.
        ONK::vSmartPtr<vMaterial> m_Material;
    };

    static std::shared_ptr<const vPassProgram> Create(const vPassSystemDesc& desc, uint32_t group);

    std::shared_ptr<const vPassGroup> m_Group;
    std::vector<Step> m_Steps;
};
