#pragma once
#include <Anvil/vSoftwareDevice.h>
#include <Kiln/programs/vDecal.h>
#include <Kiln/programs/vMaterialProgram.h>
#include <Kiln/vCutSolids.h>
#include <Kiln/vHighlightMap.h>
#include <Kiln/vPartFaces.h>
#include <Kiln/vPassProgram.h>
#include <Kiln/vPassView.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

class vDisplayList;
class vDrawMemory;
class vPushContext;
class vSemanticContext;
struct vPacket;

// Gives the draws of the current pass to the software device: each with its states, its matrices and the
// constants of its material. What has no program is left out. Thread that draws only.
class vPassDrawing {
public:
    // The elements of the pass's display list, in their order.
    static void DrawElements(vPushContext& context);
    // Of sections through parts whose faces only hide what is behind them.
    static void DrawOutlines(vPushContext& context);
    // The pass's own material over its targets, or over the rectangles that its text gives.
    static void DrawMaterial(vPushContext& context);

private:
    using Device = vSoftwareDevice;

    // A material as all its draws in the pass need it.
    struct Material {
        const vMaterialProgram* m_Program = nullptr;  // null: it isn't drawn
        std::shared_ptr<const void> m_Constants;
        vEffect::States m_States;
    };

    // Passes that draw several views at once draw one after the other here.
    vPassDrawing(vPushContext& context, uint32_t view);
    vPassDrawing(const vPassDrawing&) = delete;
    vPassDrawing& operator=(const vPassDrawing&) = delete;
    ~vPassDrawing();

    template <class IsWanted>
    void _AddPackets(vDisplayList& list, const IsWanted& isWanted);
    void _DrawMarks(vDisplayList& list);
    void _DrawGlass(vHighlightMap::Step step);
    void _DrawGlassBits();
    void _AddPacket(const vPacket& packet);
    void _RunActions();
    void _RunAction(uint32_t action);
    void _AddDraw(const Material& material, const double* world, Device::Draw draw,
                  const vPacket* packet = nullptr);
    vCutEdges::Faces _FindFaces(const vPacket& edges);
    // first: that is cut in the pass
    vCutSolids& _GetCutSolids(const vPacket& first);
    std::optional<vCutSolids::OutlineStyle> _FindOutlineStyle(const vPacket& first);
    // Draws what was added up to here.
    void _Flush();
    // Together with the next pass, if that goes on in the picture with edges.
    void _FlushWithEdges();

    const Material& _GetMaterial(vMaterial& material);
    vProgramInputs _GetInputs(vMaterial& material);
    const std::vector<vDecal>& _GetDecals();
    // Of a material that shows nothing else, over the whole viewport. False: it has to be drawn.
    bool _CopyTexture(const Material& material) const;
    void _SetStates(const vPacket& packet, const Material& material, const vEffect::States& pass,
                    Device::Draw& draw);
    void _ScaleLines(vRasterizerState::Desc& state) const;

    vPushContext& m_Context;
    const vPassProgram::Step& m_Step;
    vPassView m_View;
    const ONK::vRefPtr<vSemanticContext> m_Semantics;
    const vEffect::States m_PassStates;
    const bool m_IsMapped;  // the picture's colours are mapped after the pass
    std::vector<vProgramInputs::Texture> m_PassTextures;
    vDrawMemory& m_Memory;
    ONK::vUInt128 m_SortKey;                  // of the packet that is added
    std::vector<uint32_t> m_Actions;          // to be run before the next draw
    std::unique_ptr<vCutSolids> m_CutSolids;  // null until something is cut
    std::unordered_map<const vMaterial*, Material> m_Materials;
    std::optional<std::vector<vDecal>> m_Decals;  // found when a part carries one
    vPartFaces m_PartFaces;
    std::optional<vHighlightMap> m_HighlightMap;  // that is drawn
    vHighlightMap::Step m_HighlightStep = vHighlightMap::eOthers;
};
