/*
 * Builds single nodes with a material cache of its own and reads the result back from the pages of
 * the culling system. A test makes a rep, wraps it with AddNode, and calls Build or one of its two
 * shortcuts, which run BuildGeometry and turn the node's chains into Draw values. The material
 * keys asked for meanwhile stay in m_Materials, so a test can compare the request with what is
 * drawn. Appearance and material answers are shared by the builds of a test and have to be set
 * before the build they are meant for.
 */
#pragma once
#include <Arbor/RurSGMaterialUpdateSubscriber.h>
#include <OndixBase/vNEFilter.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <map>
#include <vector>

#include "DirectFixture.h"
#include "culling/vDirectCSImpl.h"
#include "drawing/vDirectBuild.h"
#include "scene/vDirectMaterialUsers.h"

// Builds nodes without a scene and keeps what they ask of their materials. Each colour is a material.
class NodeBuildTest : public SharedEngine {
protected:
    class Materials final : public vDirectMaterialCache {
    public:
        vMaterial* SetupMaterial(vDirectMaterialKey& key, uint32_t& flags, const vNEAppearance&,
                                 vNEViewpointRenderData&, uint32_t viewMode) override {
            m_Keys.push_back(key);
            m_ViewMode = viewMode;
            // Added to the caller's flags rather than assigned, so bits that are already set
            // survive.
            flags |= m_Answer;
            // The map creates an empty entry for a new colour, which is filled once; later draws
            // of that colour get the same material.
            ONK::vSmartPtr<vMaterial>& material = m_Materials[key.m_Color];
            if (!material) {
                material = MakeOpenMaterial();
            }
            return material.Get();
        }

        // One key for each call, in call order. Build clears them first, so they belong to the
        // last build.
        std::vector<vDirectMaterialKey> m_Keys;
        uint32_t m_ViewMode = 0;  // of the last draw
        uint32_t m_Answer = 0;

    private:
        std::map<uint32_t, ONK::vSmartPtr<vMaterial>> m_Materials;
    };

    NodeBuildTest() {
        // The context gets addresses of fixture members, so a test can change those between builds
        // without setting up the context again.
        m_Context.m_Materials = &m_Materials;
        m_Context.m_MaterialSubscriber = &RurSGMaterialUpdateSubscriber::GetInstance();
        m_Context.m_MaterialUsers = &m_MaterialUsers;
        m_Context.m_BarrierAction = 7;
        m_Appearance.m_ViewMode = 1;
    }

    // A rep with one assembly, a triangle, and no draws yet.
    template <class Rep = KelSurfacicRep>
    Rep& AddRep() {
        Rep& rep = m_Host.Add<Rep>();
        vDrawInformation& mesh = m_Host.GetDrawInfo(m_Host.AddMesh());
        m_Host.GetDrawInfo(rep).AddVertexAssembly(mesh.GetVertexAssembly(0));
        return rep;
    }
    // The triangle with a colour of its own.
    vDrawDescription MakeDraw(KelRep& rep, uint8_t drawType = 1, uint32_t attributes = vGfxAttrib::eSurface,
                              uint32_t color = 0x102030FF) {
        vDrawDescription draw;
        draw.m_Count = 3;
        draw.m_DrawType = drawType;
        // The attributes go into the draw info of this rep and the draw keeps what AddGAS returns,
        // so add the draw to the same rep.
        draw.m_Attribute = m_Host.GetDrawInfo(rep).AddGAS({vGfxAttrib::eOwnColor | attributes, color});
        return draw;
    }
    KelRep& AddDrawnRep(uint8_t drawType = 1, uint32_t attributes = vGfxAttrib::eSurface,
                        uint32_t color = 0x102030FF, uint8_t drawFlags = 0) {
        KelRep& rep = AddRep();
        vDrawDescription draw = MakeDraw(rep, drawType, attributes, color);
        draw.m_DrawFlags = drawFlags;
        m_Host.GetDrawInfo(rep).AddDraws({&draw, 1});
        return rep;
    }
    vDirectNode& AddNode(const KelRep& rep) {
        // A deque doesn't move its elements when it grows at the end, so the address given to the
        // system and the returned reference stay valid as more nodes are added.
        vDirectNode& node = m_Nodes.emplace_back(&m_GeometryIds);
        node.m_Rep.Set(&rep);
        m_System->InsertNode(&node);
        return node;
    }
    // What the culling system draws of the node in one filter, with all levels of detail.
    struct Draw {
        uint64_t m_Mask = 0;
        // One fewer than the levels, as the last level runs up to m_End.
        std::vector<float> m_Thresholds;  // from each one on the next level is drawn
        float m_End = 0;                  // nothing from here on
        std::vector<vDirectPrimitiveRecord> m_Levels;

        const vPrimitive* GetPrimitive(size_t level = 0) const { return m_Levels.at(level).m_Primitive; }
        // Whether something of it is drawn where the levels are chosen by that value.
        bool IsSeen(float metric) const {
            // Finds the first threshold not below the metric. With thresholds 10 and 20 and an end
            // of 30, a metric of 10 gives level 0, 15 gives level 1, 30 gives level 2, and 31 is
            // past the end.
            const auto level = std::ranges::lower_bound(m_Thresholds, metric) - m_Thresholds.begin();
            return metric <= m_End && GetPrimitive(static_cast<size_t>(level)) != nullptr;
        }
        vRasterizerState::Override GetRasterizer() const {
            const auto* const states = vStatesOverride::Get(m_Levels.at(0).m_StatesOverride);
            return states != nullptr ? states->m_Rasterizer : vRasterizerState::Override();
        }
    };
    // Nothing when the node wasn't built.
    std::vector<Draw> Build(vDirectNode& node) {
        m_Materials.m_Keys.clear();
        // Set each time, so that a node can be built again after a test has changed its inputs.
        node.SetFlag(vDirectNode::eContentDirty, true);
        node.BuildGeometry(m_Context, m_Appearance, m_RenderData);
        // Exactly one of the two may be set: a built node is no longer dirty, and one that wasn't
        // built stays dirty.
        EXPECT_NE(node.HasFlag(vDirectNode::eBuilt), node.HasFlag(vDirectNode::eContentDirty));
        std::vector<Draw> draws;
        const vDirectCSImpl& impl = *m_System->GetImpl();
        for (const auto& page : impl.m_Pages) {
            for (const vDirectRecordPage::Entry& entry : page->m_Entries) {
                // The pages also hold entries of nodes added earlier in the test, so they are
                // picked by id.
                if (entry.m_NodeId == node.m_Id && node.HasFlag(vDirectNode::eBuilt)) {
                    const auto thresholds = impl.m_Chains.GetThresholds(entry.m_Chain);
                    Draw& draw = draws.emplace_back();
                    draw.m_Mask = page->m_Mask;
                    // The pool stores the end of the chain as its last threshold; it is split off
                    // here.
                    draw.m_Thresholds.assign(thresholds.begin(), thresholds.end() - 1);
                    draw.m_End = thresholds.back();
                    for (const uint32_t record : impl.m_Chains.GetRecords(entry.m_Chain)) {
                        const bool isEmpty = record == vDirectLODChainPools::kNoRecord;
                        // An empty level keeps its place as a default record, so that level
                        // indices still match the thresholds.
                        draw.m_Levels.push_back(isEmpty ? vDirectPrimitiveRecord() : impl.m_Records[record]);
                    }
                }
            }
        }
        return draws;
    }
    // For a node with one draw.
    Draw BuildDraw(vDirectNode& node) {
        const std::vector<Draw> draws = Build(node);
        EXPECT_EQ(draws.size(), 1u);
        // ASSERT can't be used in a function that returns a value. After a failed check, one empty
        // level lets callers still read level 0 without an exception.
        return draws.empty() ? Draw{0, {}, 0, {1, vDirectPrimitiveRecord()}} : draws.front();
    }
    // What the only draw of the node asks for.
    vDirectMaterialKey BuildKey(vDirectNode& node) {
        Build(node);
        EXPECT_EQ(m_Materials.m_Keys.size(), 1u);
        return m_Materials.m_Keys.empty() ? vDirectMaterialKey() : m_Materials.m_Keys.front();
    }

    HostScene m_Host;
    vNEAppearance m_Appearance;
    vNEViewpointRenderData m_RenderData;
    Materials m_Materials;
    vDirectMaterialUsers m_MaterialUsers;
    vDirectBuildContext m_Context;
    std::atomic<uint32_t> m_GeometryIds{0};
    const ONK::vSmartPtr<vDirectCS> m_System = new vDirectCS;
    // Declared after the id counter and the system, so the nodes are destroyed while both still
    // exist.
    std::deque<vDirectNode> m_Nodes;
};
