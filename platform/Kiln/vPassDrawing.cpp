/*
 * Turns the packets of display lists, or the one material of a pass, into draws for the software
 * device. For each view an object is made that binds the materials it meets, gathers draws and
 * their values in the runtime's draw memory and hands them over at a flush. A clear among the
 * packets' actions flushes what came before it. Draws with clipping planes go through the cut
 * solids instead. An object works for the pass that is current when it is made, and must outlive
 * the run of its draws, as its end empties the memory.
 */
#include "Kiln/vPassDrawing.h"

#include "Kiln/programs/vLampShadow.h"
#include "Kiln/programs/vOutlineProgram.h"
#include "Kiln/vConstantBuffers.h"
#include "Kiln/vDrawMemory.h"
#include "Kiln/vHiddenDraws.h"
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassParameters.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPushContext.h"
#include "Kiln/vRenderMatrix.h"
#include "Kiln/vTargetClear.h"
#include "Kiln/vTextureResource.h"
#include "Kiln/vVertexDeclaration.h"

#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vStateGroup.h>
#include <Anvil/vTextureOperations.h>
#include <OndixKernel/vLog.h>

#include <algorithm>
#include <optional>
#include <utility>

namespace {

using Matrix = vCamera::Matrix;

// Of draws that say nothing else.
vSoftwareDevice::Draw MakeDraw() {
    // The base on which claims, state groups and overrides are laid. With LessEqual a draw still
    // shows at the depth of an earlier one, so between equal depths the order of the draws
    // decides.
    vSoftwareDevice::Draw draw;
    draw.m_Rasterizer.m_Flags = vRasterizerState::eSolidFill | vRasterizerState::eFrontFace;
    draw.m_Rasterizer.m_LineWidth = 1;
    draw.m_DepthStencil.m_DepthTest = draw.m_DepthStencil.m_DepthWrite = 1;
    draw.m_DepthStencil.m_Comparison = vComparison::LessEqual;
    draw.m_Blend.m_TargetCount = 1;
    draw.m_Blend.m_Targets[0].m_WriteMask = 15;
    return draw;
}

// What an effect or a pass asks for.
void Claim(vSoftwareDevice::Draw& draw, const vEffect::States& states) {
    // Where an effect and a pass both have claims, callers lay on the effect's first, so the
    // pass's are resolved against what the effect has left.
    vRasterizerStructs_Override::ResolveInPlace(draw.m_Rasterizer, states.m_Rasterizer, 2, 0);
    vRasterizerStructs_Override::ResolveInPlace(draw.m_DepthStencil, states.m_DepthStencil, 2, 0);
    vRasterizerStructs_Override::ResolveInPlace(draw.m_Blend, states.m_Blend, 2, 0);
}

// A square from (0, 0) to (1, 1). It lives as long as the process.
uint32_t GetSquareMesh() {
    static const uint32_t s_Mesh = [] {
        // In the order of a strip: its triangles are corners 0, 1, 2 and 1, 2, 3, which share the
        // diagonal from (1, 0) to (0, 1).
        constexpr float corners[] = {0, 0, 1, 0, 0, 1, 1, 1};
        vBuffer::Desc buffer;
        buffer.m_Size = buffer.m_DataSize = sizeof(corners);
        buffer.m_Data = corners;
        vRstMesh::Desc mesh;
        vGraphicsCore::CreateBuffer(nullptr, buffer, mesh.m_VertexBuffers[0].m_Buffer);
        mesh.m_VertexBuffers[0].m_Stride = 2 * sizeof(float);
        mesh.m_VertexBufferCount = 1;
        mesh.m_Layout.m_Attributes[0] = {"_SBPosition", vAttribFormat::Float2, 0, 0};
        mesh.m_Layout.m_Count = 1;
        mesh.m_Topology = vGeometryTopology::TriangleStrip;
        uint32_t handle = 0;
        vGraphicsCore::CreateMesh(nullptr, mesh, handle);
        return handle;
    }();
    return s_Mesh;
}

const vCommandList& GetSquareCommands() {
    // Never freed, because draws point to it without owning it.
    static const vCommandList& s_Commands = *[] {
        auto* const commands = new vCommandList;
        commands->Append({{}, vDrawCommand{4, 0}});
        return commands;
    }();
    return s_Commands;
}

vEffect::States GetStates(const vPassProgram::Step& step) {
    return {{}, step.m_Rasterizer, step.m_DepthStencil, step.m_Blend};
}

// For what isn't lit, where the picture's colours are mapped later.
void KeepColor(vSoftwareDevice::Draw& draw) {
    // Lowers the alpha of the picture where the draw covers it. Without blending the draw writes
    // 0. With the usual blending the source adds nothing and the rest is kept in proportion: a
    // draw of alpha 0.25 over a picture of alpha 1 leaves 0 + 1 * (1 - 0.25) = 0.75. Other blend
    // factors stay as they are.
    vBlendState::Target& target = draw.m_Blend.m_Targets[0];
    if (target.m_Blend == 0) {
        draw.m_Alpha = 0;
    } else if (target.m_DstColor == vBlendFactor::InverseSourceAlpha) {
        target.m_SrcAlpha = vBlendFactor::Zero;
        target.m_DstAlpha = vBlendFactor::InverseSourceAlpha;
    }
}

// The host's own drawing, which alone has state groups, counts the marks for its decals apart from the
// retained scene.
uint32_t GetStencilMark(const vPacket& packet, const vSoftwareDevice::Draw& draw) {
    // Lies above the 8 bits of a stencil value, so the two can't meet: reference 1 gives 257 for
    // the host and 1 for the retained scene.
    constexpr uint32_t kIsOfHost = 256;
    return draw.m_DepthStencil.m_StencilReference | (packet.m_StateGroup != 0 ? kIsOfHost : 0);
}

// Whether the draw shows faces of a solid.
bool IsClosed(const vMaterialProgram::Surface& surface, const vSoftwareDevice::Draw& draw) {
    // A surface with caps counts however it is culled. Otherwise exactly the back faces must be
    // culled: with none culled, or the front ones, the draw may be an open sheet.
    const uint32_t culled = draw.m_Rasterizer.m_Flags & vRasterizerState::eCullMode;
    return draw.HasFaces() && (surface.m_IsCapped || culled == vRasterizerState::eCullBack);
}

// Those that the host draws in a scissor, which lies in the stencil, aren't: they must come after it.
bool IsEdge(const vPacket& packet) {
    const vRstMesh::Desc* const mesh = vGraphicsCore::GetMeshDesc(packet.m_Mesh);
    if (mesh == nullptr || !mesh->m_LiesOnFaces) {
        return false;
    }
    const vStateGroup* const states =
        packet.m_StateGroup != 0 ? vStateGroup::Find(packet.m_StateGroup) : nullptr;
    // A state group that isn't found counts like none, and the packet stays an edge.
    return states == nullptr || states->GetDesc().m_DepthStencil->GetDesc().m_Stencil == 0;
}

// Whether a pass draws the edges of transparent parts in the same way as the one before it, over what that
// has drawn. Those of the host have faces, too, which must come before their edges.
bool GoesOnWithEdges(const vPassProgram::Step& before, const vPassProgram::Step& step) {
    // The draws of both passes get mixed, so whatever would set them apart rules it out: another
    // action object, sort order, skip flag or camera, or a clear that would have to run between
    // them.
    return step.m_Desc->GetText(vPassKey::Filters, 0) == "TransparentEdge" && step.m_Pass == before.m_Pass &&
           step.m_SortOrder == before.m_SortOrder && step.m_SkipFlag == before.m_SkipFlag &&
           step.m_CameraIndex == before.m_CameraIndex && vTargetClear(*step.m_Desc).ClearsNothing();
}

}  // namespace

void vPassDrawing::DrawElements(vPushContext& context) {
    vDisplayList& list = *context.GetCurrentList();
    if (!Device::IsDrawing() || list.GetPacketCount() == 0) {
        return;
    }
    for (uint32_t view = 0; view < vPassView::GetCount(context); ++view) {
        vPassDrawing drawing(context, view);
        // Marks need several steps over more than one list, so they have a way of their own, which
        // flushes and runs the actions itself.
        if (drawing.m_Step.m_IsHighlightMap) {
            drawing._DrawMarks(list);
            continue;
        }
        // The pass before may have drawn this list's edges among its own faces, which
        // m_AreEdgesDrawn tells. Then just the other packets are left, such as the faces of the
        // host and edges in a stencil.
        drawing._AddPackets(list,
                            [&](const vPacket& packet) { return !list.m_AreEdgesDrawn || !IsEdge(packet); });
        drawing._FlushWithEdges();
        // Actions are run before the next packet that draws. Those after the last such packet are
        // still waiting here.
        drawing._RunActions();
    }
}

// Their own pass has no colours. A mirrored scene has another camera.
void vPassDrawing::DrawOutlines(vPushContext& context) {
    const std::vector<vPassProgram::Step>& steps = context.GetProgram()->m_Steps;
    const uint32_t current = context.GetCurrentPass();
    for (uint32_t pass = 0; pass < current && Device::IsDrawing(); ++pass) {
        vDisplayList* const list = context.m_Passes[pass].m_DisplayList;
        // Goes back over the earlier passes whose first filter is "HRD" and that share the camera,
        // and adds their packets once more, now with the step and targets of the current pass.
        // Where that step has outlines alone, _AddDraw leaves out the packets without clipping
        // planes, and the others go to the cut solids.
        if (steps[pass].m_Desc->GetText(vPassKey::Filters, 0) != "HRD" ||
            steps[pass].m_CameraIndex != steps[current].m_CameraIndex || list->GetPacketCount() == 0) {
            continue;
        }
        for (uint32_t view = 0; view < vPassView::GetCount(context); ++view) {
            vPassDrawing drawing(context, view);
            drawing._AddPackets(*list, [](const vPacket&) { return true; });
            drawing._Flush();
        }
    }
}

void vPassDrawing::DrawMaterial(vPushContext& context) {
    const vPassProgram::Step& step = context.GetProgram()->m_Steps[context.GetCurrentPass()];
    if (!Device::IsDrawing() || !step.m_Material) {
        return;
    }
    const vPassDesc& desc = *step.m_Desc;
    const std::vector<float> whole = {0, 0, 1, 1};
    std::vector<float> rectangles = whole;
    // Four numbers for each rectangle: two corners, in parts of the viewport from 0 to 1. Without
    // the key there is one, which covers it whole.
    if (const uint32_t count = desc.GetCount(vPassKey::Coordinates); count != 0) {
        rectangles.resize(count);
        desc.GetFloats(vPassKey::Coordinates, rectangles);
    }
    vMaterial& source = *step.m_Material;
    // Must come before _GetMaterial, which binds the material with the values it has at that
    // moment. Once is enough for all views, as each view's object binds it anew.
    const std::vector<vProgramInputs::Texture> textures = SetPassParameters(context, desc, source);
    for (uint32_t view = 0; view < vPassView::GetCount(context); ++view) {
        vPassDrawing drawing(context, view);
        drawing.m_PassTextures = textures;
        if (drawing.m_Step.m_IsHighlightMap && !drawing.m_View.m_Output.m_Colors.empty()) {
            // Lets the program read the layer of this view that is being drawn. It has to be in
            // the list before _GetMaterial, because _GetInputs copies the list.
            const Device::Target& target = drawing.m_View.m_Output.m_Colors[0];
            drawing.m_PassTextures.push_back(
                {"s_EyeMap", {target.m_Texture, target.m_Level, 1, target.m_Layer, 1}});
        }
        const Material& material = drawing._GetMaterial(source);
        if (material.m_Program == nullptr) {
            return;
        }
        Device::Draw draw = MakeDraw();
        draw.m_DepthStencil.m_DepthTest = draw.m_DepthStencil.m_DepthWrite = 0;
        draw.m_Mesh = GetSquareMesh();
        draw.m_Commands = &GetSquareCommands();
        // Kept from before the claims, to see afterwards whether the effect or the pass has
        // changed any state.
        const Device::Draw plain = draw;
        // The effect has a map of its own, which lies over the picture later. Of the one that it has read the
        // alpha only told where the scene is.
        const bool hasOwnMap = desc.GetStates().m_Technique == "PostProcess.Replace";
        if (hasOwnMap) {
            draw.m_Alpha = 1;
        }
        Claim(draw, material.m_States);
        Claim(draw, drawing.m_PassStates);
        // Blending is left out of this test, because a blended draw can still fill the viewport. A
        // copy would overwrite what lies there, so it asks for unchanged blending as well.
        const bool isWhole = rectangles == whole && draw.m_Rasterizer == plain.m_Rasterizer &&
                             draw.m_DepthStencil == plain.m_DepthStencil;
        if (isWhole && draw.m_Blend == plain.m_Blend && !hasOwnMap && drawing._CopyTexture(material)) {
            continue;
        }
        draw.m_FillsViewport = isWhole && material.m_Program->IsForPictures();
        // The matrix scales the unit square by twice the rectangle's size and moves it by twice
        // its corner minus 1. For 0.5, 0, 1, 1 the x scale is 1 and the shift 0, so x runs from 0
        // to 1, the right half of clip space. Fewer than four numbers at the end make no
        // rectangle.
        for (size_t i = 0; i + 4 <= rectangles.size(); i += 4) {
            const float* const r = &rectangles[i];
            // From the square to clip space
            const Matrix place(2.0 * (r[2] - r[0]), 0, 0, 0, 0, 2.0 * (r[3] - r[1]), 0, 0, 0, 0, 1, 0,
                               2.0 * r[0] - 1, 2.0 * r[1] - 1, 0, 1);
            drawing._AddDraw(material, place.Data(), draw);
        }
        drawing._Flush();
    }
}

// Replaces a draw that would merely show a texture by a copy. True means that the copy has been
// made and the caller must not draw; at false nothing has been drawn yet and the caller goes on as
// usual.
bool vPassDrawing::_CopyTexture(const Material& material) const {
    const std::optional<vTexturePart> shown = material.m_Program->GetShownTexture(material.m_Constants.get());
    if (!shown || m_View.m_Output.m_Colors.empty() || m_Step.m_IsHighlightMap) {
        return false;
    }
    const Device::Target& target = m_View.m_Output.m_Colors[0];
    const vTexture::ResourceDesc* const from = vGraphicsCore::GetTextureDesc(shown->m_Texture);
    const vTexture::ResourceDesc* const to = vGraphicsCore::GetTextureDesc(target.m_Texture);
    // A copy takes texels as they are, so a texture that would need its format converted or its
    // channels swapped has to be drawn.
    if (from == nullptr || to == nullptr || from->m_Format != to->m_Format ||
        from->m_Type != vTexture::Type2D || from->m_Swizzle != vTexture::kIdentitySwizzle) {
        return false;
    }
    const auto [left, top, right, bottom] = m_View.m_Output.m_Viewport;
    const vTextureOperations::Region place = {target.m_Texture,
                                              target.m_Level,
                                              target.m_Layer,
                                              static_cast<uint32_t>(left),
                                              static_cast<uint32_t>(top),
                                              static_cast<uint32_t>(right - left),
                                              static_cast<uint32_t>(bottom - top)};
    const vTexture::LevelExtent size = vTexture::GetLevelExtent(*from, shown->m_FirstLevel);
    // At equal sizes each pixel has one texel of its own, and Nearest gives the same as any filter
    // would. A level of 960 by 540 is copied into a viewport of just that size; into any other it
    // is drawn.
    return size.m_Width == place.m_Width && size.m_Height == place.m_Height &&
           vTextureOperations::Blit({shown->m_Texture, shown->m_FirstLevel, shown->m_FirstLayer}, place,
                                    vFilter::Nearest);
}

// Takes its step from the context's current pass, so whoever draws for another pass must set that
// first, as _FlushWithEdges does. Colours aren't treated as mapped in a mirrored view, whatever
// the step says.
vPassDrawing::vPassDrawing(vPushContext& context, uint32_t view)
    : m_Context(context),
      m_Step(context.GetProgram()->m_Steps[context.GetCurrentPass()]),
      m_View(context, view),
      m_Semantics(vSemanticContext::CreateFromPushContext(&context)),
      m_PassStates(GetStates(m_Step)),
      m_IsMapped(m_Step.m_IsMapped && !m_View.m_IsMirrored),
      m_Memory(context.GetRuntime()->GetDrawMemory()),
      m_PartFaces(context.m_Passes) {}

vPassDrawing::~vPassDrawing() {
    // The memory belongs to the runtime and can be in use by two objects at once. Draws point into
    // it, so they must have run before either of the two ends.
    m_Memory.Clear();
}

template <class IsWanted>
void vPassDrawing::_AddPackets(vDisplayList& list, const IsWanted& isWanted) {
    for (const vSortKeyEntry& entry : list.GetSorted()) {
        // Every draw made from this entry's packets takes the key along in its values, by which
        // _FlushWithEdges merges two lists.
        m_SortKey = entry.m_Key;
        for (uint32_t i = 0; i < entry.m_PacketCount; ++i) {
            const vPacket& packet = list.GetPacket(entry.m_FirstPacket + i);
            if (isWanted(packet)) {
                _AddPacket(packet);
            }
        }
    }
}

void vPassDrawing::_DrawMarks(vDisplayList& list) {
    // From here on _AddDraw uses the marking programs, because it goes by whether the map is
    // there.
    m_HighlightMap.emplace(m_Context);
    m_Context.m_GlassMarks = m_HighlightMap->GetGlass();
    const bool hasGlass = !m_Context.m_GlassMarks.empty();
    if (!hasGlass) {
        // Bits that an earlier pass may have left in the context would be bound by _GetInputs.
        m_Context.m_GlassBits = nullptr;
    }
    // The map spans several lists, and this method runs for one of them at a time. What concerns
    // the glass of all lists is drawn once: its numbers before the first list, its bits after the
    // last. With a single list both happen in the same call.
    if (hasGlass && &list == m_HighlightMap->GetLists().front()) {
        _DrawGlass(vHighlightMap::eGlassNumbers);
    }
    // Glass is left out here, since the steps before and after draw it from all lists.
    _AddPackets(list, [&](const vPacket& packet) { return !hasGlass || !m_HighlightMap->IsGlass(packet); });
    _Flush();
    _RunActions();
    if (hasGlass && &list == m_HighlightMap->GetLists().back()) {
        _DrawGlassBits();
        // Polite marks lie where there are depths.
        if (vShaderOptions::GetValue(m_Step.m_Options, "HighlightAdvanced") > 1) {
            _DrawGlass(vHighlightMap::eGlassDepths);
        }
    }
}

void vPassDrawing::_DrawGlass(vHighlightMap::Step step) {
    // _AddDraw hands the step to the map with each mark, so it must be set while packets are added
    // and go back afterwards for the packets that aren't glass.
    m_HighlightStep = step;
    for (vDisplayList* const list : m_HighlightMap->GetLists()) {
        _AddPackets(*list, [&](const vPacket& packet) { return m_HighlightMap->IsGlass(packet); });
    }
    _Flush();
    m_HighlightStep = vHighlightMap::eOthers;
}

void vPassDrawing::_DrawGlassBits() {
    // View 0 makes the texture with a layer for each view, and the others draw into their own
    // layers of it. So the views have to come in order, beginning with 0.
    if (m_View.m_Number == 0) {
        const vTexture::ResourceDesc desc(vTexture::Type2D, vTextureFormat::RGBA8, vTexture::UsageDefault,
                                          m_View.m_Width, m_View.m_Height, vPassView::GetCount(m_Context), 1,
                                          false);
        m_Context.m_GlassBits = vTextureResource::CreateInstance(desc);
    }
    std::vector<Device::Target> bits = {{m_Context.GetGlassBits(), 0, m_View.m_Number}};
    // The bits take the place of the colour targets for this one step. It works because _DrawMarks
    // has flushed before and _DrawGlass flushes at its end: no draw waits across a swap.
    m_View.m_Output.m_Colors.swap(bits);
    _DrawGlass(vHighlightMap::eGlassBits);
    m_View.m_Output.m_Colors.swap(bits);
}

void vPassDrawing::_AddPacket(const vPacket& packet) {
    // Noted before any of the tests below, so the action of a packet that draws nothing still
    // runs.
    if (packet.m_Action != 0) {
        m_Actions.push_back(packet.m_Action);
    }
    const vCommandList* const commands =
        packet.m_Mesh != 0 ? vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand))
                           : nullptr;
    if (commands == nullptr) {
        return;
    }
    const Material& material = _GetMaterial(*packet.m_Material);
    if (material.m_Program == nullptr) {
        return;
    }
    // Includes the packet's own action, so its clear comes before its draw.
    _RunActions();
    Device::Draw draw = MakeDraw();
    draw.m_Mesh = packet.m_Mesh;
    draw.m_Commands = commands;
    _SetStates(packet, material, m_PassStates, draw);
    _AddDraw(material, vRenderMatrix::Get(packet.m_Matrix), std::move(draw), &packet);
}

void vPassDrawing::_RunActions() {
    // The list is emptied before the actions run, so none of them runs twice.
    for (const uint32_t action : std::exchange(m_Actions, {})) {
        _RunAction(action);
    }
}

void vPassDrawing::_RunAction(uint32_t action) {
    constexpr uint32_t kDepth = 4;
    constexpr uint32_t kStencil = 8;
    const vCommandList* const commands = vCmdGroupManager::GetCommands(action);
    if (commands == nullptr) {
        return;
    }
    for (const vCommand& command : commands->GetCommands()) {
        const auto* const clear = std::get_if<vClearCommand>(&command.m_Values);
        // Other commands, and clears that touch neither depth nor stencil, have no effect here.
        if (clear == nullptr || (clear->m_Mask & (kDepth | kStencil)) == 0) {
            continue;
        }
        // Draws gathered so far must be tested against the old depths. A mask of 4 then clears the
        // depth and leaves the stencil, 12 clears both.
        _Flush();
        const Device::Target& target = m_View.m_Output.m_DepthStencil;
        vTextureOperations::Clear(
            target.m_Texture, target.m_Level, target.m_Layer,
            clear->m_Mask & kDepth ? std::optional(clear->m_Depth) : std::nullopt,
            clear->m_Mask & kStencil ? std::optional(static_cast<uint8_t>(clear->m_Stencil)) : std::nullopt);
    }
}

void vPassDrawing::_AddDraw(const Material& material, const double* world, Device::Draw draw,
                            const vPacket* packet) {
    const Matrix worldMatrix(world);
    Matrix worldView;
    Matrix::MultiplyAB(worldView, m_View.m_ViewMatrix, worldMatrix);
    Matrix clip;
    Matrix::MultiplyAB(clip, m_View.m_Projection, worldView);
    // The inverse transpose keeps normals at right angles to faces under uneven scaling: if x is
    // stretched by 2, the x of a normal is halved.
    Matrix normal;
    Matrix::Invert(normal, worldView);
    Matrix::Transpose(normal, normal);

    vDrawValues& values = m_Memory.AddValues();
    values.m_Material = material.m_Constants.get();
    values.m_SortKey = m_SortKey;
    values.m_ViewProjection = vProgramMath::ToDoubles(m_View.m_ViewProjection);
    values.m_World = vProgramMath::ToDoubles(worldMatrix);
    values.m_WorldView = vProgramMath::ToFloats(worldView);
    values.m_WorldViewProjection = vProgramMath::ToDoubles(clip);
    values.m_Normal = vProgramMath::ToFloats(normal);
    if (packet != nullptr) {
        values.m_PushConstants = packet->m_Constants;
        values.m_PushConstantCount = packet->m_ConstantCount;
        values.m_Mark = packet->m_Mark;
        values.m_Mark.m_IsOverScene &= packet->m_Part != 0 && draw.HasFaces();  // markers have no edges
        values.m_StencilMark = GetStencilMark(*packet, draw);
        // Nothing is seen through it, also where the picture lies over another one.
        if (draw.m_Blend.m_Targets[0].m_Blend == 0) {
            draw.m_Alpha = 1;
        }
        // Must follow the step that gives draws without blending an alpha of 1, which would undo
        // the 0 from KeepColor.
        if (m_IsMapped && material.m_Program->IsUnlit(values.m_Material)) {
            KeepColor(draw);
        }
    }
    if (!material.m_Program->HasBack()) {
        draw.m_Rasterizer.m_Flags &= ~uint32_t{vRasterizerState::eCullMode};
    }
    draw.m_Program = material.m_Program;
    // Only _DrawMarks makes the map, and it adds nothing but packets, so there is a packet here.
    if (m_HighlightMap) {
        draw.m_Program = &material.m_Program->GetMarking();
        m_HighlightMap->SetMark(*packet, m_HighlightStep, draw, values.m_Mark);
    }
    // Holds the address without owning anything, which saves a count for each draw. The values
    // must stay at their place in the draw memory until the draw has run.
    draw.m_Constants = std::shared_ptr<const void>(std::shared_ptr<void>(), &values);
    const auto surface = packet != nullptr ? material.m_Program->GetSurface(values.m_Material) : std::nullopt;
    if (surface && !surface->m_ClippingPlanes.empty() && m_View.HasTargets()) {
        // Passed as a function, because looking through the passes for faces is costly and not
        // every draw needs it.
        const vCutEdges::FindFaces findFaces = [&] { return _FindFaces(*packet); };
        const uint64_t part = vPartFaces::GetPart(*packet);
        const vCutSolids::Place place = {
            part, IsClosed(*surface, draw), packet->m_Matrix, worldMatrix, worldView, findFaces};
        // The cut solids get the list of draws and add to it themselves, so this draw must not be
        // added again below.
        _GetCutSolids(*packet).Cut(place, surface->m_ClippingPlanes, std::move(draw), values,
                                   m_Memory.m_Draws);
        return;
    }
    // A draw that nothing cuts has no outline.
    if (m_Step.m_HasOutlinesAlone) {
        return;
    }
    m_Memory.m_Draws.push_back(std::move(draw));
}

vCutEdges::Faces vPassDrawing::_FindFaces(const vPacket& edges) {
    // Judges each packet by the claims of the pass that it comes from, not of the current one,
    // since culling decides whether it shows a solid. The draw is made just to be asked and never
    // runs. Without a program the packet counts as not drawn.
    return m_PartFaces.Find(edges, [&](const vPacket& packet, size_t pass) -> std::optional<bool> {
        const Material& material = _GetMaterial(*packet.m_Material);
        if (material.m_Program == nullptr) {
            return std::nullopt;
        }
        Device::Draw draw = MakeDraw();
        draw.m_Mesh = packet.m_Mesh;
        _SetStates(packet, material, GetStates(m_Context.GetProgram()->m_Steps[pass]), draw);
        const auto surface = material.m_Program->GetSurface(material.m_Constants.get());
        return surface && IsClosed(*surface, draw);
    });
}

vCutSolids& vPassDrawing::_GetCutSolids(const vPacket& first) {
    // Made at the first draw with clipping planes and kept for all later ones of this object, so
    // that packet's material can decide the colour of every outline.
    if (!m_CutSolids) {
        m_CutSolids = std::make_unique<vCutSolids>(m_View, m_Context.GetRuntime()->GetCutEdges(),
                                                   _FindOutlineStyle(first));
    }
    return *m_CutSolids;
}

// Either this pass draws nothing but outlines, or it finds them for one that comes later. Drawn with the
// scene, they are seen through glass before them.
std::optional<vCutSolids::OutlineStyle> vPassDrawing::_FindOutlineStyle(const vPacket& first) {
    if (!m_Step.m_HasOutlines) {
        return std::nullopt;
    }
    const std::vector<vPassProgram::Step>& steps = m_Context.GetProgram()->m_Steps;
    const vPassProgram::Step* source = &m_Step;
    if (!m_Step.m_HasOutlinesAlone) {
        // The search starts at the current pass and takes the nearest one that draws section
        // profiles. When none follows, there are no outlines to find.
        const auto found = std::find_if(
            steps.begin() + m_Context.GetCurrentPass(), steps.end(),
            [](const auto& step) { return step.m_Desc->GetAction() == "RenderGPUSectionProfile"; });
        if (found == steps.end()) {
            return std::nullopt;
        }
        source = &*found;
    }
    Device::Draw draw = MakeDraw();
    Claim(draw, GetStates(*source));
    // _ScaleLines divides by the picture's scale again, as it expects widths in pixels of the
    // finished picture.
    draw.m_Rasterizer.m_LineWidth *= m_Context.m_PictureScale;
    _ScaleLines(draw.m_Rasterizer);
    vProgramMath::Float4 color = {0, 0, 0, 1};
    // The pass's own colour goes before that of the material. Outlines are opaque, whatever fourth
    // number the text gives.
    if (!source->m_Desc->GetFloats(vPassKey::Color, color)) {
        first.m_Material->GetParameterFloat3("u_GPUSectionProfileColor", color.data());
    }
    color[3] = 1;
    return vCutSolids::OutlineStyle{draw.m_Rasterizer, color, m_Context.GetRuntime()->GetCutOutlines(),
                                    m_Step.m_IsCutByGround, m_Step.m_HasOutlinesAlone};
}

void vPassDrawing::_Flush() {
    // Comes before the cut solids close, so what they add at the end isn't looked at here.
    vHiddenDraws::TakeOut(m_View.m_Output, m_View.GetViewport(), m_Memory.m_Draws, m_Memory.m_States);
    if (m_CutSolids) {
        m_CutSolids->Close(m_Memory.m_Draws);
        for (Device::Draw& draw : m_Memory.m_Draws) {
            // Outlines don't pass through the test for unlit materials in _AddDraw, so they are
            // treated here, known by their program.
            if (m_IsMapped && draw.m_Program == &GetOutlineProgram()) {
                KeepColor(draw);
            }
        }
    }
    if (!m_Memory.m_Draws.empty()) {
        Device::Run(m_View.m_Output, m_Memory.m_Draws, m_Memory.m_States);
        // Just the draws go. Their values stay until the destructor, so materials bound before can
        // be used for the next draws.
        m_Memory.m_Draws.clear();
    }
}

// The edges of transparent parts have a pass of their own after them. Only sorted with them, those behind
// glass are seen through it.
void vPassDrawing::_FlushWithEdges() {
    const uint32_t pass = m_Context.GetCurrentPass();
    const std::vector<vPassProgram::Step>& steps = m_Context.GetProgram()->m_Steps;
    // Mixing edges with faces helps only where the device sorts by depth. In all other cases the
    // next pass draws its edges itself.
    if (!m_View.m_Output.m_IsSortedByDepth || pass + 1 == steps.size() ||
        !GoesOnWithEdges(m_Step, steps[pass + 1])) {
        _Flush();
        return;
    }
    vDisplayList& list = *m_Context.m_Passes[pass + 1].m_DisplayList;
    // The constructor and the steps that add packets read the current pass from the context, so it
    // must be the edges' own meanwhile.
    m_Context.SetCurrentPass(pass + 1);
    vPassDrawing edges(m_Context, m_View.m_Number);  // has what its draws use, until they have run
    // One run has one output. With another one the flag stays unset, and the next pass draws the
    // edges.
    if (edges.m_View.m_Output == m_View.m_Output) {
        std::vector<Device::Draw>& draws = m_Memory.m_Draws;
        // An index, as adding draws may move the vector. Both stretches are in order of their
        // keys, which the merge needs, and at equal keys faces stay before edges: faces 1, 3, 3
        // and edges 2, 3 become face 1, edge 2, faces 3, 3, edge 3.
        const auto firstEdge = static_cast<ptrdiff_t>(draws.size());
        edges._AddPackets(list, IsEdge);
        list.m_AreEdgesDrawn = true;
        // The device sorts half a million triangles at a time: edges must be among the faces around them.
        std::ranges::inplace_merge(draws, draws.begin() + firstEdge, {}, [](const Device::Draw& draw) {
            return vDrawValues::Of(draw.m_Constants.get()).m_SortKey;
        });
    }
    // DrawElements makes the object for its next view from the current pass, which must be this
    // one again.
    m_Context.SetCurrentPass(pass);
    _Flush();
}

const vPassDrawing::Material& vPassDrawing::_GetMaterial(vMaterial& source) {
    // Each material is bound once for this pass and view, also when that fails. Changes to it
    // after its first use here have no effect on the draws of this object.
    const auto [place, isNew] = m_Materials.try_emplace(&source);
    Material& material = place->second;
    if (isNew) {
        const vEffect& effect = *source.GetEffect();
        material.m_Program = vMaterialProgram::Find(effect.GetProgramName());
        if (material.m_Program == nullptr && !effect.GetProgramName().empty()) {
            ONK::LogOnce(4, "There is no program \"%s\": what an effect draws with it is left out",
                         effect.GetProgramName().c_str());
        }
        if (material.m_Program != nullptr) {
            vProgramInputs inputs = _GetInputs(source);
            if (inputs.HasOption(vShaderOptions::eDecal)) {
                // Decals are inputs of the program, so they must be known before it is bound. They
                // are looked for only if a material asks for them.
                inputs.m_Decals = &_GetDecals();
            }
            // Passes that only gather the depths of transparent parts give no colours, and nobody reads the
            // shadows of glass.
            if (!inputs.HasOption("OIT_SORT_DEPTH") && !inputs.HasOption("GENERATE_TRANSPARENTSHADOW")) {
                material.m_Constants = material.m_Program->Bind(inputs);
            }
            material.m_States = effect.GetStates(source.GetTechniqueName());
            // Callers have one test for what can't be drawn, a missing program. It covers an
            // unknown name, constants that couldn't be bound and the passes left out above.
            if (material.m_Constants == nullptr) {
                material.m_Program = nullptr;
            }
        }
    }
    return material;
}

vProgramInputs vPassDrawing::_GetInputs(vMaterial& material) {
    material.ResolveTextures();
    vConstantBuffers& buffers = m_Context.GetConstantBuffers();
    buffers.Add(m_Context, material, *m_Semantics, nullptr);
    vProgramInputs inputs(material, m_Step.m_Options, buffers, m_Context.GetCurrentPass(), m_View.m_Number);
    inputs.m_PassTextures = m_PassTextures;
    // This function and the next one refer to the object, so they may be called only while it
    // lives.
    inputs.m_FindBound = [this](std::string_view name) {
        return FindBoundTexture(m_Context, *m_Step.m_Desc, name);
    };
    inputs.m_FindShadow = [this](int32_t first) {
        return vLampShadow(m_Context.GetRuntime()->GetShadowMaps().Find(first), m_View.m_ViewMatrix);
    };
    inputs.m_PointScale = m_View.m_PointScale;
    // Takes the picture's scale out again: a point scale of 3 in a picture of scale 2 gives 1.5.
    inputs.m_PixelScale = m_View.m_PointScale / m_Context.m_PictureScale;
    inputs.m_Samples = m_View.m_Output.m_Samples;
    inputs.m_IsMirrorImage = m_View.m_IsMirrorImage;
    inputs.m_MarkColors = m_Context.GetMarkColors();
    inputs.m_GlassMarks = m_Context.m_GlassMarks;
    inputs.m_GlassBits = m_Context.GetGlassBits();
    inputs.m_Targets.push_back(m_View.m_Output.m_DepthStencil.m_Texture);
    for (const Device::Target& target : m_View.m_Output.m_Colors) {
        inputs.m_Targets.push_back(target.m_Texture);
    }
    return inputs;
}

// The boxes around what projectors reach come after the parts under them, which the pictures belong to.
const std::vector<vDecal>& vPassDrawing::_GetDecals() {
    if (m_Decals) {
        return *m_Decals;
    }
    // Set before the search, so a list without projectors is remembered as empty and not searched
    // for each material.
    m_Decals.emplace();
    vDisplayList& list = *m_Context.GetCurrentList();
    for (const vSortKeyEntry& entry : list.GetSorted()) {
        for (uint32_t i = 0; i < entry.m_PacketCount; ++i) {
            const vPacket& packet = list.GetPacket(entry.m_FirstPacket + i);
            if (packet.m_Mesh != 0 && vShaderOptions::GetValue(packet.m_Material->GetOptions(),
                                                               vShaderOptions::eDecalProjection) > 0) {
                Matrix worldView;
                Matrix::MultiplyAB(worldView, m_View.m_ViewMatrix,
                                   Matrix(vRenderMatrix::Get(packet.m_Matrix)));
                Device::Draw box;
                // Made for its stencil reference alone, which a state group or an override can
                // give. The box itself isn't drawn from this.
                _SetStates(packet, {}, {}, box);
                m_Decals->emplace_back(_GetInputs(*packet.m_Material), worldView,
                                       GetStencilMark(packet, box));
            }
        }
    }
    return *m_Decals;
}

// Settles the states in a fixed order: first those of the state group, or the claims of effect and
// pass, then overrides, which can change either. Line widths are scaled after that, so that the
// overrides' widths are included. A group that isn't found leaves the draw as it came.
void vPassDrawing::_SetStates(const vPacket& packet, const Material& material, const vEffect::States& pass,
                              Device::Draw& draw) {
    if (packet.m_StateGroup != 0) {
        // Complete: the pass's claims are in it.
        if (const vStateGroup* const group = vStateGroup::Find(packet.m_StateGroup)) {
            const vStateGroup::Desc& desc = group->GetDesc();
            draw.m_Rasterizer = desc.m_Rasterizer->GetDesc();
            draw.m_DepthStencil = desc.m_DepthStencil->GetDesc();
            draw.m_Blend = desc.m_Blend->GetDesc();
            if (desc.m_ScissorEnabled) {
                draw.m_HasScissor = true;
                draw.m_Scissor = m_View.GetScissor(desc.m_Scissor);
            }
        }
    } else {
        Claim(draw, material.m_States);
        Claim(draw, pass);
        // Claimed widths are for a picture of scale 1, those of groups for the finished one. This
        // brings them to the same measure before _ScaleLines.
        draw.m_Rasterizer.m_LineWidth *= m_Context.m_PictureScale;
    }
    if (const vStatesOverride::Records* const records = vStatesOverride::Get(packet.m_StatesOverride)) {
        records->m_Rasterizer.ApplyTo(draw.m_Rasterizer);
        records->m_DepthStencil.ApplyTo(draw.m_DepthStencil);
        records->m_Blend.ApplyTo(draw.m_Blend);
    }
    _ScaleLines(draw.m_Rasterizer);
    // A rectangle that was changed for the pass replaces the scissor of a state group.
    if (const auto& changed = m_Context.m_Passes[m_Context.GetCurrentPass()].m_Changed) {
        draw.m_HasScissor = true;
        draw.m_Scissor = *changed;
    }
    // State groups know the view that they belong to.
    if (m_View.m_IsMirrored && packet.m_StateGroup == 0) {
        draw.m_Rasterizer.m_Flags ^= vRasterizerState::eFrontFace;
        draw.m_Blend.m_Targets[0].m_SrcAlpha = vBlendFactor::One;  // a ground mirrors backgrounds, too
    }
}

// The device wants both in pixels of the finished picture. Groups and overrides have widths for them, but
// dashes for a screen of 100 percent.
void vPassDrawing::_ScaleLines(vRasterizerState::Desc& state) const {
    constexpr float kLongest = 256;
    const float pixelScale = m_View.m_PointScale / static_cast<float>(m_View.m_Output.m_Samples);
    // Say the point scale is 4 with 2 samples, in a picture of scale 2: the pixel scale is 2 and
    // the factor 1. A claimed width of 1 was doubled before and stays 2, the same as a width of 2
    // from a group.
    state.m_LineWidth *= pixelScale / m_Context.m_PictureScale;
    const float factor = static_cast<float>(state.m_StippleFactor) * pixelScale;
    // Held between 1 and 256 and then rounded: 2.6 gives 3, 0.4 gives 1 and 300 gives 256. The
    // lower limit keeps dashes from getting a factor of 0 in small pictures.
    state.m_StippleFactor = static_cast<uint32_t>(std::max(std::min(kLongest, factor), 1.0f) + 0.5f);
}
