/*
 * Draws the render targets used in this frame over the picture, for looking into what passes
 * produced. The support's debug flags and texture settings decide which targets are selected; each
 * then gets a tile, a caption and a share in the memory sums. Targets of integers go through a
 * compute pass first, which makes a copy that the drawing shader can read. The tiles stand in a
 * column at the right with a summary above them, unless a target asks for the full screen. Places
 * are fractions with y growing upwards, so tiles are laid out from the top down.
 */
#include "techniques/vNEDebugViews.h"

#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Spindle/KelUnicodeString.h>

#include <algorithm>
#include <cmath>

#include "generation/vNEMemoryCosts.h"
#include "model/vNEPassDevice.h"
#include "model/vNEPassSystemJSONWriter.h"
#include "techniques/vNEComputeGroups.h"
#include "techniques/vNEPassOptions.h"

namespace {

using vDesc = vNEPassSystemTextureDesc;

// Of the support.
enum EDebugMode : int { eAllTargets = 2, eTemporariesToo = 3, eChosenTargets = 4 };

// The column takes the right quarter of the frame buffer.
constexpr float s_ColumnLeft = 0.75f;
constexpr KelRurColorf s_PanelColor{1, 1, 1, 0.5f};
constexpr const char* s_Unit = " Mo";

// Indexed by the technique's value, so the order must follow that of the enumerators.
constexpr std::array<const char*, vNEPassSystemFactory::vTechnique::eCount> s_TechniqueNames = {
    "Static", "Dynamic", "Sprite", "GPGPU", "LargeAsmInit", "LargeAsmDraw", "LargeAsmFinal"};
constexpr std::array<const char*, 4> s_ContextNames = {"Tmp", "Global", "Pass System Persistant",
                                                       "Viewpoint Persistant"};

std::string ToMegabytes(uint64_t bytes) {
    // The shift rounds down: 1.5 MB shows as 1, and anything below 1 MB as 0.
    return std::to_string(bytes >> 20);
}

bool IsPersistent(const vDesc& desc) {
    return desc.m_Context != vNEPassSystemContext::SharedTemporary;
}

uint32_t GetMip(const RurDebugTextureInfo* info) {
    return info ? info->m_Mip : 0;
}

}  // namespace

float vNEDebugViews::_FromPixels(float pixels, size_t axis) const {
    // Axis 0 is the width and 1 the height. The lower bound of 1 avoids a division by zero with an
    // empty viewport. 14 pixels of 1080 are about 0.013.
    return pixels / std::max(m_Settings.m_ViewportSize[axis], 1.0f);
}

void vNEDebugViews::_GenerateTextureDebugView(vNEPassSystemFactory::vTechnique::EType technique,
                                              KelSupport& support) {
    const l_KelSupport& letter = *support.GetLetter();
    if (!letter.GetDebugModeFlag(eAllTargets) && !letter.GetDebugModeFlag(eChosenTargets)) {
        return;
    }
    const std::vector<vShownTarget> targets = _SelectTargets(support);
    // One target with the full-screen setting is enough to switch the whole view: all tiles then
    // span the full width, and the summary is left out.
    const bool isFullScreen = std::ranges::any_of(
        targets, [](const vShownTarget& shown) { return shown.m_Info && shown.m_Info->m_FullScreen; });
    float top = isFullScreen ? 1.0f : 1 - _GetTopMargin();
    // With 800 pixels of height the margin is 0.1, so three targets get 0.3 each and the first
    // tile reaches from 0.6 to 0.9. The lower bound of 1 is for an empty selection.
    const float height = top / static_cast<float>(std::max<size_t>(targets.size(), 1));
    for (const vShownTarget& shown : targets) {
        const vDesc& desc = shown.m_Target->GetDesc();
        const uint64_t bytes = vNEMemoryCosts(m_Frame)._GetRenderTargetCost(desc).m_Bytes;
        const bool isDrawn = _DrawTarget(shown, {isFullScreen ? 0.0f : s_ColumnLeft, top - height, 1, top});
        if (isFullScreen) {
            _DrawFullScreenCaption(shown);
        } else {
            _DrawColumnCaption(shown, top, bytes, isDrawn);
        }
        // A target that can't be drawn counts as well, since it takes memory all the same.
        // _DrawSummary reads these sums and therefore comes after the loop.
        m_Bytes += bytes;
        m_PersistentBytes += IsPersistent(desc) ? bytes : 0;
        top -= height;
    }
    if (!isFullScreen) {
        _DrawSummary(technique);
    }
}

std::vector<vNEDebugViews::vShownTarget> vNEDebugViews::_SelectTargets(KelSupport& support) const {
    l_KelSupport& letter = *support.GetLetter();
    const bool showsAll = letter.GetDebugModeFlag(eAllTargets) != 0;
    const bool showsTemporaries = letter.GetDebugModeFlag(eTemporariesToo) != 0;
    const KelUnicodeString filter = KelUnicodeString(letter.GetDebugVisuTextureFilter()).ToLower();
    // The views are drawn into this buffer, so it can't be shown as one of them.
    const std::string output = m_FrameBuffers._GetColorBufferName(0);
    const vNEPassSystemRenderTargetPool& pool = m_Resources.m_Pool;
    std::vector<vShownTarget> targets;
    for (int i = 0; i < pool.GetTargetCount(); ++i) {
        const vNEPassSystemRenderTarget& target = pool.GetTarget(i);
        const std::string& name = target.GetName();
        // Temporary targets need their own flag. The filter ignores case, and an empty one lets
        // every name through.
        if (target.IsNamedPersistent() || target.IsView() || name == output || !target.IsUsedThisFrame() ||
            (target.IsTemporary() && !showsTemporaries) ||
            (!filter.IsEmpty() && KelUnicodeString(name).ToLower().SearchSubString(filter) == 0)) {
            continue;
        }
        // The name is given to the support before the choice is made, so that the user can also
        // pick targets that aren't shown yet.
        letter.AddDebugTexture(name.c_str());
        const RurDebugTextureInfo* const info = letter.GetDebugTextureInfo(name.c_str());
        if (showsAll || (info && info->m_Enabled)) {
            targets.push_back({&target, info});
        }
    }
    return targets;
}

bool vNEDebugViews::_DrawTarget(const vShownTarget& shown, const vRectangle& tile) {
    // The photo is drawn first and stays as the tile's only content when the target can't be
    // shown.
    vNEMapDrawing(m_Frame)._DrawMap("TexturePhoto.png", vNEMapDrawing::eReplace, tile);
    const bool isInteger = vTextureFormat::GetInfo(shown.m_Target->GetFormat()).IsInteger();
    const std::string source = isInteger ? _ConvertIntegers(shown) : shown.m_Target->GetName();
    if (source.empty()) {
        return false;
    }
    _DrawLayers(shown, source, tile);
    return true;
}

std::string vNEDebugViews::_ConvertIntegers(const vShownTarget& shown) {
    const vDesc& desc = shown.m_Target->GetDesc();
    // The conversion runs in a compute shader, which takes only targets with read and write access
    // here, and no cubes.
    if (desc.m_Access != vDesc::ReadWrite || desc.m_Target == vDesc::TextureCube) {
        return {};
    }
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(desc.m_Format);
    vDesc copyDesc = desc;
    // The copy needs a texture of its own, not the one that the source was imported with.
    copyDesc.m_ImportedTexture = nullptr;
    // This relies on the formats for one to four components following A8 in that order. Changing
    // the enumeration there would give the copy a wrong format.
    copyDesc.m_Format = static_cast<vTextureFormat::Type>(vTextureFormat::A8 + format.m_Components);
    const std::string copy = m_Resources._AcquireRenderTarget({}, copyDesc);

    vNEPassComputeShader pass;
    pass.m_MaterialName = "PostEffect_ConvertIntegerTexture";
    // The range is passed on only when the support has settings for this target.
    if (shown.m_Info) {
        pass.m_Parameters.SetParamValue("u_Min", shown.m_Info->m_Minimum, 0);
        pass.m_Parameters.SetParamValue("u_Max", shown.m_Info->m_Maximum, 0);
    }
    pass.AddInput(shown.m_Target->GetName());
    pass.AddInput(copy);
    const vNEMemoryCosts::vTargetCost size = vNEMemoryCosts(m_Frame)._GetRenderTargetCost(desc);
    const auto countGroups = [](uint32_t texels) { return CountComputeGroups(static_cast<float>(texels)); };
    // A target of 1920 by 1080 takes 120 by 68 groups, as 67.5 is rounded up. Sides that the
    // dimension lacks count as one group.
    pass.m_GroupSize = {countGroups(size.m_Width),
                        desc.m_Target == vDesc::Texture1D ? 1 : countGroups(size.m_Height),
                        desc.m_Target == vDesc::Texture3D ? countGroups(desc.m_Depth) : 1};
    SetPassOption(pass, "TEXTURE_DIMENSION", static_cast<uint32_t>(desc.m_Target) + 1);
    SetPassOption(pass, "NB_COMPONENT", format.m_Components);
    if (format.m_Encoding == vTextureFormat::Encoding::UInt) {
        // The bits of one component: 4 bytes with 4 components give 8, with 2 components 16.
        SetPassOption(pass, "COMPONENT_SIZE", format.m_Bytes * 8 / format.m_Components);
    }
    if (format.m_Encoding != vTextureFormat::Encoding::SInt) {
        pass.SetShaderOption("COMPONENT_UNSIGNED", 1);
    }
    if (desc.m_SampleCount > 1) {
        SetPassOption(pass, "MSAA", desc.m_SampleCount);
    }
    m_Passes._AddPass(pass);
    return copy;
}

void vNEDebugViews::_DrawLayers(const vShownTarget& shown, const std::string& source,
                                const vRectangle& tile) {
    const vDesc& desc = shown.m_Target->GetDesc();
    const RurDebugTextureInfo* const info = shown.m_Info;
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(desc.m_Format);
    const bool isVolume = desc.m_Target == vDesc::Texture3D;

    vNEPassRenderFullscreen pass;
    pass.m_MaterialName = "PostEffect_DrawMap_Debug";
    // Alpha is drawn only on request; without settings for the target it is ignored.
    pass.m_InstanceTechnique = info && info->m_WithAlpha ? "PostProcess" : "PostProcess_NoAlpha";
    SetPassOption(pass, "TEXTURE_DIMENSION", static_cast<uint32_t>(desc.m_Target) + 1);
    SetPassOptions(
        pass, {{"MSAA", desc.m_SampleCount > 1},
               {"TEXTURE_HISTOGRAM", desc.m_Target == vDesc::Texture1D && info && info->m_DisplayMode == 0},
               {"TEXTURE_ARRAY", desc.m_Depth > 1 && !isVolume},
               {"FORCE_ONECHANEL", format.m_Components == 1},
               {"FORCE_NOALPHA", format.m_Components < 4}});
    // The name is tested before the format, so a target with "MotionVector" in its name is never
    // treated as depth.
    if (shown.m_Target->GetName().find("MotionVector") != std::string::npos) {
        pass.SetShaderOption("TEXTURE_TYPE", 1);
    } else if (format.IsDepth()) {
        pass.SetShaderOption("TEXTURE_TYPE", 2);
    }
    pass.SetTexture("s_SourceTex", source);

    const uint32_t mip = GetMip(info);
    // A volume loses half its depth with each mip, so 32 slices are 8 at mip 2, while an array
    // keeps its layers. A shift by 32 or more would be undefined for 32 bits, hence the limit of
    // 31, and at least one layer remains.
    const uint32_t layerCount = std::max(isVolume ? desc.m_Depth >> std::min(mip, 31u) : desc.m_Depth, 1u);
    // A negative layer, or one beyond the last, means that all of them are shown.
    const bool isSingle = info && info->m_Layer >= 0 && static_cast<uint32_t>(info->m_Layer) < layerCount;
    const uint32_t first = isSingle ? static_cast<uint32_t>(info->m_Layer) : 0;
    const uint32_t count = isSingle ? 1 : layerCount;
    // The smallest square grid with a cell for each.
    const auto side = static_cast<uint32_t>(std::ceil(std::sqrt(count)));
    const auto [x0, y0, x1, y1] = tile;
    const float width = (x1 - x0) / static_cast<float>(side);
    const float height = (y1 - y0) / static_cast<float>(side);
    for (uint32_t i = 0; i < count; ++i) {
        // Cells fill row by row from the top left. Five layers make a grid of 3 by 3, and the one
        // with index 4 lands in the middle cell.
        const float left = x0 + static_cast<float>(i % side) * width;
        const float top = y1 - static_cast<float>(i / side) * height;
        pass.m_Coordinates = {{left, top - height, left + width, top}};
        // The same pass object is added for each cell, with only its coordinates and layer
        // changed.
        if (layerCount > 1) {
            pass.m_Parameters.SetParamState("u_Layer", static_cast<int32_t>(first + i), 0);
        }
        pass.m_Parameters.SetParamState("u_Mip", static_cast<int32_t>(mip), 0);
        m_Passes._AddPass(pass);
    }
}

void vNEDebugViews::_DrawColumnCaption(const vShownTarget& shown, float top, uint64_t bytes, bool isDrawn) {
    _DrawPanel({s_ColumnLeft, top - _GetLineHeight(), 1, top});
    // The star marks memory that outlives the frame's temporaries. The summary uses the same mark
    // for its persistent part.
    const char* const mark = IsPersistent(shown.m_Target->GetDesc()) ? "*" : "";
    const std::string text = shown.m_Target->GetName() + "  (" + ToMegabytes(bytes) + s_Unit + mark + ")" +
                             (isDrawn ? "" : " Debug Not Available");
    _DrawDebugText(text, 1, top, {0.5f, EAnchor::TopRight});
}

void vNEDebugViews::_DrawFullScreenCaption(const vShownTarget& shown) {
    const vDesc& desc = shown.m_Target->GetDesc();
    const vNEMemoryCosts::vTargetCost cost = vNEMemoryCosts(m_Frame)._GetRenderTargetCost(desc);
    std::string megabytes;
    // Two decimals, cut off instead of rounded: 1400000 bytes are 1.335 MB and show as 1.33.
    vNEPassSystemJSONWriter::AppendFloat(
        megabytes, static_cast<float>(std::trunc(static_cast<double>(cost.m_Bytes) / (1 << 20) * 100) / 100));
    // The blanks line the values up in the atlas's font.
    const std::array<std::string, 8> lines = {
        " Size:         " + megabytes + s_Unit,
        std::string(" Format:     ") + ONK::GetStringFromEnum(desc.m_Format),
        " MSAA:      " + (desc.m_SampleCount < 2 ? " None" : "x" + std::to_string(desc.m_SampleCount)),
        " Mip Level:  " + std::to_string(desc.m_MipLevels),
        " Width:       " + std::to_string(cost.m_Width) + " px",
        " Height:      " + std::to_string(cost.m_Height) + " px",
        " Depth:       " + std::to_string(desc.m_Depth),
        std::string(" Context:     ") + s_ContextNames.at(static_cast<size_t>(desc.m_Context)),
    };
    _DrawDebugText(shown.m_Target->GetName() + " ", 1, 1, {1, EAnchor::TopRight, true});
    const float left = 1 - _FromPixels(300, 0);
    const float lineHeight = _GetLineHeight();
    // The panel spans the eight lines of text, from the third line height to the eleventh. Another
    // line needs a larger panel.
    _DrawPanel({left, 1 - 3 * lineHeight, 1, 1 - 11 * lineHeight});
    float y = 1 - 3 * lineHeight;
    for (const std::string& line : lines) {
        _DrawDebugText(line, left, y, {0.5f, EAnchor::TopLeft});
        y -= lineHeight;
    }
}

void vNEDebugViews::_DrawSummary(vNEPassSystemFactory::vTechnique::EType technique) {
    const float margin = _GetTopMargin();
    // The panel fills the margin that the column leaves free at the top. The technique takes its
    // upper half, the sizes the lower one.
    _DrawPanel({s_ColumnLeft, 1, 1, 1 - margin});
    _DrawDebugText(std::string(" Technique: ") + s_TechniqueNames.at(technique), 1, 1,
                   {1, EAnchor::TopRight});
    std::string size = " Total Size: " + ToMegabytes(m_Bytes) + s_Unit;
    if (m_PersistentBytes > 0) {
        size += " (" + ToMegabytes(m_PersistentBytes) + s_Unit + "*)";
    }
    _DrawDebugText(size, 1, 1 - margin / 2, {1, EAnchor::TopRight});
}

void vNEDebugViews::_DrawPanel(const vRectangle& rectangle) {
    vNEMapDrawing(m_Frame)._DrawColor(s_PanelColor, rectangle);
}

void vNEDebugViews::_DrawDebugText(const std::string& text, float x, float y, const vText& format) {
    vNEPassDrawText pass;
    pass.m_FontAtlas = m_Resources._DeclareTextureFile("fontAtlas", "fontAtlas.dds", false);
    pass.m_Text = text;
    // From fractions, 0 to 1, to the range of -1 to 1 that the pass takes: 0.75 becomes 0.5.
    pass.m_Position = {2 * x - 1, 2 * y - 1};
    pass.m_Scale = format.m_Scale;
    if (format.m_HasBackground) {
        pass.m_BackgroundColor = {1, 1, 1, 0.5f};
    }
    pass.m_Anchor = format.m_Anchor == EAnchor::TopLeft ? "TopLeft" : "TopRight";
    m_Passes._AddPass(pass);
}
