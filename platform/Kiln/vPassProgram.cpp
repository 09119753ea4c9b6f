/*
 * Turns one group of a pass system's description into a list of steps, so that the texts of its
 * passes needn't be read again for each frame. Create makes a step for every pass in the group's
 * order, and the helpers above it each translate some of the keys: states, filters, size, sorting,
 * material. The options are read first, because the purpose of a step is derived from them. Which
 * steps have their colours mapped is settled after the loop, when the last mapping pass is known.
 */
#include "Kiln/vPassProgram.h"

#include "Kiln/programs/vMaterialProgram.h"
#include "Kiln/vEffect.h"
#include "Kiln/vPass.h"
#include "Kiln/vPassSystemDesc.h"
#include "Kiln/vResourceManager.h"

#include <OndixKernel/vLog.h>

#include <algorithm>
#include <array>
#include <bit>
#include <optional>

namespace {

using State = vRasterizerState;

// Building the structure and tracing rays through it both count as ray traced. The conditions are
// independent, so several flags can be set together.
vRenderPassDesc GetPassDesc(const vPassDesc& desc) {
    const bool buildsBVH = desc.GetAction() == "CreateBVH";
    vRenderPassDesc result;
    const auto add = [&result](bool condition, vRenderPassDesc::Flag flag) {
        if (condition) {
            result.m_Flags |= flag;
        }
    };
    add(desc.GetBool(vPassKey::RequireOcclusion), vRenderPassDesc::eOcclusionResults);
    add(buildsBVH || desc.GetAction() == "TraceRays", vRenderPassDesc::eRayTraced);
    add(desc.GetBool(vPassKey::RequireRTMaterial) || desc.GetBool(vPassKey::PushMaterials),
        vRenderPassDesc::eShaderBindingTable);
    add(desc.GetBool(vPassKey::RequireGPUPicking), vRenderPassDesc::ePickId);
    return result;
}

// The words must match exactly; any other text means no sorting.
vSortOrder::Type GetSortOrder(const vPassDesc& desc) {
    const std::string_view sort = desc.GetText(vPassKey::Sort);
    return sort == "BackToFront"   ? vSortOrder::BackToFront
           : sort == "FrontToBack" ? vSortOrder::FrontToBack
           : sort == "StateSort"   ? vSortOrder::StateSort
                                   : vSortOrder::None;
}

// Gives the culling flags of a pass that culls in its own way.
std::optional<uint32_t> GetCullFlags(std::string_view faces) {
    // The position of a word is its value in the culling field, so the order matters: None is 0,
    // Front 1, Back 2.
    constexpr std::array<std::string_view, 3> kModes = {"None", "Front", "Back"};
    const auto mode = std::ranges::find(kModes, faces);
    if (mode == kModes.end()) {
        return std::nullopt;
    }
    // The number of zero bits below the mask is the field's place in the flags. With a mask of
    // 0x6, for example, Back would become 2 << 1 = 4.
    return static_cast<uint32_t>(mode - kModes.begin()) << std::countr_zero(uint32_t{State::eCullMode});
}

// Null without the file.
ONK::vSmartPtr<vMaterial> MakeMaterial(const vPassDesc& desc, std::string_view name) {
    vResourceManager* const manager = vResourceManager::GetInstance();
    // The smart pointer holds the resource until the copy is made.
    const ONK::vSmartPtr<vResource> resource =
        manager != nullptr && !name.empty() ? manager->Get("Material", name.data()) : nullptr;
    // Also null when the resource is of another class than a material.
    const auto* const source = dynamic_cast<const vMaterial*>(resource.Get());
    if (source == nullptr) {
        return nullptr;
    }
    // Other passes may have other values.
    const ONK::vSmartPtr<vMaterial> material = vMaterial::CreateInstance(source->GetEffect());
    material->CloneFrom(source);
    // Done after the cloning, so that the pass's technique has the last word.
    if (const std::string_view technique = desc.GetText(vPassKey::InstanceTechnique); !technique.empty()) {
        material->SetTechnique(technique.data());
    }
    return material;
}

// The material's effect is used without a test, so a material that isn't null must have one.
const vMaterialProgram* FindProgram(const vMaterial* material) {
    return material != nullptr ? vMaterialProgram::Find(material->GetEffect()->GetProgramName()) : nullptr;
}

// A file in place of the picture, which then lies over it where its alpha says: also where it shows labels.
bool IsPhoto(const vPassDesc& desc) {
    return desc.GetText(vPassKey::MaterialName) == "PostEffect_DrawMap" &&
           desc.GetText(vPassKey::InstanceTechnique) == "Replace";
}

// Reads the step's options, so they must be set before the call. The mapping flag is provisional
// here: Create takes it away from the steps that don't come before the mapping pass. OIT alone
// leaves it on, OIT together with IS_MSAA turns it off, and OIT_TAIL_WA without OIT changes
// nothing.
void SetPurpose(const vPassDesc& desc, vPassProgram::Step& step) {
    const auto isOn = [&](const char* name) { return vShaderOptions::GetValue(step.m_Options, name) > 0; };
    step.m_IsHighlightMap = isOn("HighlightAdvanced") || isOn("HLFirstPolite") || isOn("HLSecondPolite");
    step.m_HasOutlinesAlone =
        desc.GetAction() == "RenderGPUSectionProfile" || isOn("ComputeSectionProfileInGS_AdditionalPass");
    // A step with outlines alone also counts as one with outlines, so whoever asks for outlines
    // needs to test just this flag.
    step.m_HasOutlines = step.m_HasOutlinesAlone || isOn("ComputeSectionProfileInGS_SinglePass");
    step.m_IsCutByGround = isOn("GroundClipping");
    // Maps of their own lie over the picture later.
    step.m_IsMapped = !step.m_IsHighlightMap && !isOn("WeightedAverage") &&
                      !(isOn("OIT") && (isOn("OIT_TAIL_WA") || isOn("IS_MSAA")));
}

// Claims the states that the pass's keys set.
State::Desc GetRasterizer(const vPassDesc& desc) {
    // The mask tells a state that the pass sets to zero from one that it doesn't mention. That is
    // why a key's presence is claimed apart from its value.
    State::Desc state;
    const auto claim = [&](vPassKey key, State::Field field) {
        if (!desc.Has(key)) {
            return false;
        }
        state.m_FieldMask |= field;
        return true;
    };
    if (claim(vPassKey::LineWidth, State::eFieldLineWidth)) {
        state.m_LineWidth = desc.GetFloat(vPassKey::LineWidth);
    }
    if (claim(vPassKey::LineStippleFactor, State::eFieldStippleFactor)) {
        state.m_StippleFactor = desc.GetWord(vPassKey::LineStippleFactor);
    }
    if (claim(vPassKey::LineStipplePattern, State::eFieldStipplePattern)) {
        // The pattern goes into the flags without a shift, so the word must have its bits where
        // the flags keep the pattern.
        state.m_Flags |= desc.GetWord(vPassKey::LineStipplePattern);
    }
    // The claim comes first in the condition: a key that says false still claims the field, with
    // the flag left off.
    if (claim(vPassKey::LineStippleEnable, State::eFieldLineStipple) &&
        desc.GetBool(vPassKey::LineStippleEnable)) {
        state.m_Flags |= State::eLineStipple;
    }
    // Here a known word decides and not the key's presence, so an unknown word claims nothing.
    if (const auto cullFlags = GetCullFlags(desc.GetText(vPassKey::BackFaceCulling))) {
        state.m_FieldMask |= State::eFieldCull;
        state.m_Flags |= *cullFlags;
    }
    if (claim(vPassKey::DepthBias, State::eFieldDepthBias)) {
        state.m_DepthBias = desc.GetFloat(vPassKey::DepthBias);
    }
    if (claim(vPassKey::DepthSlopeFactor, State::eFieldSlopeBias)) {
        state.m_SlopeBias = desc.GetFloat(vPassKey::DepthSlopeFactor);
    }
    return state;
}

// The states of the pass's effect, where the name of its pass is one more word of the technique, then those
// of its own keys.
void SetStates(const vPassDesc& desc, vPassProgram::Step& step) {
    const vPassStates names = desc.GetStates();
    vResourceManager* const manager = vResourceManager::GetInstance();
    const ONK::vSmartPtr<vResource> resource = manager != nullptr && !names.m_Effect.empty()
                                                   ? manager->Get("SceneEffect", names.m_Effect.data())
                                                   : nullptr;
    // Without the effect the step keeps the default states that it was made with.
    if (const auto* const effect = dynamic_cast<const vEffect*>(resource.Get())) {
        // The technique "Main" and the pass "Opaque" would ask for "Main.Opaque".
        const vEffect::States states =
            effect->GetStates(std::string(names.m_Technique) + '.' + std::string(names.m_Pass));
        step.m_Rasterizer = states.m_Rasterizer;
        step.m_DepthStencil = states.m_DepthStencil;
        step.m_Blend = states.m_Blend;
    }
    // Must follow the assignments above, which replace the whole description and would wipe out
    // the pass's own states. It also runs when there is no effect.
    vRasterizerStructs_Override::ResolveInPlace(step.m_Rasterizer, GetRasterizer(desc), 2, 2);
}

// Joins the bits of the named filters: 0x1 and 0x4 give 0x5. An unknown name is logged and adds
// nothing, so a list of unknown names gives 0.
uint64_t GetFilterMask(const vPassSystemDesc& system, const vPassDesc& desc, vPassKey key) {
    uint64_t mask = 0;
    for (uint32_t i = 0; i < desc.GetCount(key); ++i) {
        const std::string_view name = desc.GetText(key, i);
        const uint64_t bit = system.GetFilterBit(name);
        if (bit == 0) {
            ONK::LogDefault(4, "Pass system: pass \"%s\" names the unknown filter \"%s\"",
                            desc.GetName().data(), name.data());
        }
        mask |= bit;
    }
    return mask;
}

// Resolution wins over Viewport and makes a square. With neither, or with a viewport out of range,
// both sizes stay 0.
void SetSize(const vPassDesc& desc, vPassProgram::Step& step) {
    float viewport[6] = {};
    if (desc.Has(vPassKey::Resolution)) {
        step.m_Width = step.m_Height = desc.GetWord(vPassKey::Resolution);
    } else if (desc.GetFloats(vPassKey::Viewport, viewport) && viewport[2] >= 1 && viewport[3] >= 1 &&
               viewport[2] < 65536 && viewport[3] < 65536) {
        // The range test above keeps this conversion defined, and NaN fails it too. Fractions are
        // cut off: 1023.9 gives 1023.
        step.m_Width = static_cast<uint32_t>(viewport[2]);
        step.m_Height = static_cast<uint32_t>(viewport[3]);
    }
}

}  // namespace

std::shared_ptr<const vPassProgram> vPassProgram::Create(const vPassSystemDesc& system, uint32_t group) {
    const auto program = std::make_shared<vPassProgram>();
    // The steps point at the descriptions inside the group, so the program shares its ownership to
    // keep them alive.
    program->m_Group = system.GetGroup(group);
    if (!program->m_Group) {
        return nullptr;
    }
    size_t mappedStepCount = 0;  // those before the last one that maps the picture's colours
    program->m_Steps.reserve(program->m_Group->GetPasses().size());
    for (const vPassDesc& desc : program->m_Group->GetPasses()) {
        // Added before the action is looked up, so a pass with an unknown action has a step too
        // and the indices of steps and passes agree. Users of the steps must expect a null m_Pass.
        Step& step = program->m_Steps.emplace_back();
        step.m_Desc = &desc;
        step.m_Pass = vPassRegistry::Find(desc.GetAction());
        step.m_CameraIndex = desc.GetWord(vPassKey::CameraIndex);
        step.m_SkipFlag = desc.GetWord(vPassKey::SkipFlag);
        if (!step.m_Pass) {
            ONK::LogDefault(4, "Pass system: unknown action \"%s\", pass \"%s\" is left out",
                            desc.GetAction().data(), desc.GetName().data());
            continue;
        }
        step.m_Options = desc.GetShaderOptions();
        SetPurpose(desc, step);
        SetStates(desc, step);
        if (step.m_Pass->DrawsMaterial()) {
            step.m_Material = MakeMaterial(desc, desc.GetText(vPassKey::MaterialName));
            const vMaterialProgram* const drawing = FindProgram(step.m_Material.Get());
            step.m_ReadsShadowMaps =
                drawing != nullptr && vShaderOptions::GetValue(step.m_Options, "ShadowMap") > 0;
            if (drawing != nullptr && drawing->MapsColors()) {
                // The index of this step, which is also the number of steps before it. A later
                // mapping pass overwrites it.
                mappedStepCount = program->m_Steps.size() - 1;
            } else if (IsPhoto(desc)) {
                // A photo replaces what was drawn before it, so nothing up to here counts as
                // mapped unless another mapping pass follows.
                mappedStepCount = 0;
            }
        } else if (vShaderOptions::GetValue(step.m_Options, "HLSecondPolite") > 0) {
            // This material has a fixed name, as the pass itself doesn't draw one; its technique
            // still comes from the pass.
            step.m_Material = MakeMaterial(desc, "PostEffect_Highlight_Polite");
        }
        if (!step.m_Pass->TakesElements()) {
            continue;
        }
        // The key's presence counts, even when its names are unknown: the mask is then 0 and not
        // everything. Without the key, a pass that doesn't take all by default keeps 0 as well.
        if (desc.Has(vPassKey::Filters)) {
            step.m_FilterMask = GetFilterMask(system, desc, vPassKey::Filters);
        } else if (step.m_Pass->TakesAllByDefault()) {
            step.m_FilterMask = ~uint64_t{0};
        }
        step.m_RequiredMask = GetFilterMask(system, desc, vPassKey::RequiredFilters);
        step.m_PassDesc = GetPassDesc(desc);
        step.m_SortOrder = GetSortOrder(desc);
        step.m_IsLinear = desc.GetText(vPassKey::ColorMode) == "Linear";
        SetSize(desc, step);
        if (const vPassResourceDesc* const structure = system.GetResource(desc.GetText(vPassKey::AS))) {
            // The position among the resources plus one, so that 0 can mean no structure: the
            // first resource gets 1.
            step.m_RayTracingPassId = static_cast<uint32_t>(structure - system.GetResources().data()) + 1;
        }
    }
    // With four steps and the mapping pass at index 2, steps 0 and 1 keep their flag, 2 and 3 lose
    // it. Without a mapping pass the count is 0 and every step loses it.
    for (size_t i = mappedStepCount; i < program->m_Steps.size(); ++i) {
        program->m_Steps[i].m_IsMapped = false;
    }
    return program;
}
