/*
 * Sets up the volatile render with its services and one pass, and gives back what it pushed in a
 * form that tests can compare. A HostDisplayList fills a viewpoint, the render replays it into the
 * context of a PushedPass, and each packet in that pass's list becomes a PushedDraw with its
 * indices and vertex values read out. Draw of the fixture leaves out the display list and calls
 * the render directly. Both ways clear the pass's list first, so a result holds the draws of one
 * call only. The services are created in the fixture's constructor and must be there before the
 * render is made.
 */
#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Anvil/vGraphicsCore.h>
#include <Anvil/vStateGroup.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelPooledDisplayList.h>
#include <Kiln/vEffect.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNETextureManager.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "TestSupport.h"
#include "engine/vNEDefaultResources.h"
#include "environment/vNEClippingVolumeCache.h"
#include "frame/vVolCullingFrame.h"
#include "frame/vVolModule.h"
#include "materials/vNEMaterialCache.h"
#include "materials/vNEMaterialPool.h"
#include "render/vVolRender.h"
#include "vTextureResourceManager.h"
#include "vid/vVidDirectRenderer.h"
#include "viewdata/vNEViewpointRenderData.h"

// What the host would have culled: calls that DrawDLL makes on the draw render, by element type.
class HostDisplayList {
public:
    using Call = std::function<void(KelDrawRender&)>;

    HostDisplayList& Draw(uint32_t elementType, Call call) {
        // The last field is all that sets this entry apart from one of Change. Entries of one
        // element type stay in the order in which they were added.
        m_List.m_Entries[elementType].push_back({0, nullptr, std::move(call), true});
        return *this;
    }
    // Changes what later draws look like; made even while draws are skipped.
    HostDisplayList& Change(uint32_t elementType, Call call) {
        m_List.m_Entries[elementType].push_back({0, nullptr, std::move(call), false});
        return *this;
    }
    HostDisplayList& Compute(uint32_t elementType, RurGPGPUPrimitive* primitive) {
        // Carries a primitive under an id of its own and an empty call, where the other two carry
        // a call and no primitive.
        m_List.m_Entries[elementType].push_back({KelPooledDisplayList::kGPGPUPrimitive, primitive, {}, true});
        return *this;
    }
    void FillInto(KelViewpoint& viewpoint) const {
        // A new copy for each viewpoint, so one list can be pushed repeatedly.
        viewpoint.AddFilledDisplayList(new KelPooledDisplayList(m_List));
    }

private:
    KelPooledDisplayList m_List;
};

// A draw as the GPU would make it. Vertices are read at once: their buffers may be written anew later.
class PushedDraw {
public:
    // Without a mesh or commands, the indices and attributes stay empty and only key, packet and
    // states can be looked at. An unknown state group leaves the states at their defaults.
    PushedDraw(const ONK::vUInt128& key, const vPacket& packet) : m_Key(key), m_Packet(packet) {
        if (const vStateGroup* const group = vStateGroup::Find(packet.m_StateGroup)) {
            m_States = group->GetDesc();
        }
        const auto* const mesh = vGraphicsCore::GetMeshDesc(packet.m_Mesh);
        const auto* const commands =
            vCmdGroupManager::GetCommands(static_cast<uint32_t>(packet.m_DrawCommand));
        if (mesh && commands) {
            m_Topology = mesh->m_Topology;
            // The indices of all commands run together in one list, in the order of the commands.
            for (const vCommand& command : commands->GetCommands()) {
                ReadIndices(*mesh, command);
            }
            // Has to come after the indices, which set how many values are read and from where.
            ReadAttributes(*mesh);
        }
    }

    // Values of one attribute, vertex after vertex as they are drawn; empty when the draw doesn't have it.
    std::vector<float> GetFloats(std::string_view attribute = "_SBPosition") const {
        return GetValues<float>(attribute);
    }
    // The bytes are taken as T without a look at the attribute's format, so the caller has to know
    // it. Three vertices with three floats each are 36 bytes and give 9 floats; bytes that don't
    // fill a whole T are dropped.
    template <class T>
    std::vector<T> GetValues(std::string_view attribute) const {
        for (const Attribute& candidate : m_Attributes) {
            if (candidate.m_Name == attribute) {
                std::vector<T> values(candidate.m_Bytes.size() / sizeof(T));
                std::memcpy(values.data(), candidate.m_Bytes.data(), values.size() * sizeof(T));
                return values;
            }
        }
        return {};
    }
    // Of the material; NaN, or -1, when it isn't set.
    float GetFloat(const char* name) const {
        // NaN is unequal to every number, so a comparison with an expected value fails when the
        // parameter isn't set.
        float value = std::numeric_limits<float>::quiet_NaN();
        m_Packet.m_Material->GetParameterFloat(name, value);
        return value;
    }
    std::array<float, 4> GetFloat4(const char* name) const {
        std::array<float, 4> value;
        value.fill(std::numeric_limits<float>::quiet_NaN());
        m_Packet.m_Material->GetParameterFloat4(name, value.data());
        return value;
    }
    int32_t GetInt(const char* name) const {
        // A parameter that was set to -1 looks the same as one that wasn't set.
        int32_t value = -1;
        m_Packet.m_Material->GetParameterInt(name, value);
        return value;
    }
    int32_t GetOption(uint32_t common) const {
        return vShaderOptions::GetValue(m_Packet.m_Material->GetOptions(), common);
    }

    ONK::vUInt128 m_Key;
    // The getters above ask its material when they are called, not at construction as for the
    // vertices, so they show what the material holds at that time.
    vPacket m_Packet;
    vStateGroup::Desc m_States;  // its resources live until the engine stops
    vGeometryTopology::Type m_Topology = vGeometryTopology::Points;
    std::vector<uint32_t> m_Indices;  // vertices of the buffer

private:
    struct Attribute {
        std::string m_Name;
        std::vector<uint8_t> m_Bytes;
    };

    // Turns a command into the vertices it draws, one entry for each. A plain draw of 3 from
    // vertex 4 gives 4, 5, 6; commands of other kinds add nothing.
    void ReadIndices(const vRstMesh::Desc& mesh, const vCommand& command) {
        if (const auto* const draw = std::get_if<vDrawCommand>(&command.m_Values)) {
            for (uint32_t i = 0; i < draw->m_Count; ++i) {
                m_Indices.push_back(draw->m_FirstVertex + i);
            }
        } else if (const auto* const indexed = std::get_if<vDrawIndexedCommand>(&command.m_Values)) {
            // Shared meshes know better how their indices lie.
            const vCommandData_IndexBuffer& stored = mesh.m_StoredIndices;
            // The mesh's own size counts only when no stored index buffer is named; a wrong size
            // would shift each index after the first.
            const uint32_t size = stored.m_Buffer ? stored.m_ElementSize : mesh.m_IndexSize;
            for (uint32_t i = 0; i < indexed->m_Count; ++i) {
                // Zero at first, because an index of two bytes fills only the lower half.
                uint32_t index = 0;
                // Widened before the sum, so that large numbers don't wrap at 32 bits. With an
                // offset of 100, a first index of 6 and 2 bytes each, the second index lies at 100
                // + 7 * 2 = 114.
                const uint64_t place = mesh.m_IndexOffset + (uint64_t{indexed->m_FirstIndex} + i) * size;
                Read(mesh.m_IndexBuffer, place, &index, size);
                // A base vertex below zero works through the wrap of unsigned numbers: index 10
                // with start 0 and base -4 gives 6.
                m_Indices.push_back(index + stored.m_StartOffset +
                                    static_cast<uint32_t>(indexed->m_BaseVertex));
            }
        }
    }
    void ReadAttributes(const vRstMesh::Desc& mesh) {
        for (uint32_t a = 0; a < mesh.m_Layout.m_Count; ++a) {
            const auto& attribute = mesh.m_Layout.m_Attributes[a];
            const uint32_t size = vAttribFormat::GetSize(attribute.m_Format);
            // The reference is good only until the next emplace_back, which comes with the next
            // attribute.
            Attribute& read = m_Attributes.emplace_back(Attribute{attribute.m_Name, {}});
            // Filled with zeros, which remain when no buffer of the mesh has the attribute's slot.
            read.m_Bytes.resize(m_Indices.size() * size);
            for (uint32_t b = 0; b < mesh.m_VertexBufferCount; ++b) {
                const auto& buffer = mesh.m_VertexBuffers[b];
                // The slot is tested in the loop's condition, so buffers of other slots are passed
                // over without a read.
                for (size_t i = 0; buffer.m_Slot == attribute.m_Stream && i < m_Indices.size(); ++i) {
                    // For an attribute at 12 in vertices of 32 bytes, vertex 2 of a buffer that
                    // starts at 0 is read at 12 + 2 * 32 = 76.
                    Read(buffer.m_Buffer,
                         buffer.m_Offset + attribute.m_Offset + uint64_t{m_Indices[i]} * buffer.m_Stride,
                         &read.m_Bytes[i * size], size);
                }
            }
        }
    }
    static void Read(uint32_t buffer, uint64_t offset, void* value, size_t size) {
        // ASSERT_LE leaves the function when it fails, so nothing is copied and the caller's zeros
        // stay. It needs a function that returns void, hence the value as a pointer.
        ASSERT_LE(offset + size, vGraphicsCore::GetBufferSize(buffer)) << "the draw reads past its buffer";
        std::memcpy(value, vGraphicsCore::GetBufferData(buffer) + offset, size);
    }

    std::vector<Attribute> m_Attributes;
};

// A context with one current pass that draws and requires elements of the given filters, seen by one camera.
class PushedPass {
public:
    using Filters = std::initializer_list<vNEFilter::EType>;

    // Ties the parts together: the context points to the camera, the render data and the pass, and
    // the pass to the list. These are members of this object, so it must stay where it is and not
    // be copied or moved. The pass has to be in the context before SetFilters, which writes the
    // masks into the passes it finds there.
    explicit PushedPass(Filters filters = {vNEFilter::EType::Opaque}, Filters required = {})
        : m_Camera(vCamera::CreateInstance()), m_Runtime(MakeRuntime()) {
        m_List.m_Camera = m_Camera;
        m_List.m_CameraIndex = 0;
        m_Context.m_Cameras = m_Context.m_CullingCameras = {m_Camera.Get()};
        m_Context.m_RenderData = &m_RenderData;
        m_Context.m_Passes.emplace_back().m_DisplayList = &m_List;
        SetFilters(filters, required);
        m_Context.SetCurrentPass(0);
    }

    void SetFilters(Filters filters, Filters required = {}) {
        // Both masks start anew, so a second call replaces the filters of the first instead of
        // adding to them.
        m_List.m_FilterMask = m_List.m_RequiredMask = 0;
        for (const auto filter : filters) {
            m_List.m_FilterMask |= vNEFilter::GetFilter(filter).to_ullong();
        }
        for (const auto filter : required) {
            m_List.m_RequiredMask |= vNEFilter::GetFilter(filter).to_ullong();
        }
        // The masks are kept twice, in the list and in its pass, and have to agree.
        for (vPassEntry& pass : m_Context.m_Passes) {
            pass.m_FilterMask = m_List.m_FilterMask;
            pass.m_RequiredMask = m_List.m_RequiredMask;
        }
    }

    // What was pushed, in drawing order.
    std::vector<PushedDraw> GetDraws() {
        std::vector<PushedDraw> draws;
        // One sorted entry can stand for several packets in a row; each becomes a draw of its own
        // with the entry's key. The vertices are read here, so call this before their buffers are
        // written again.
        for (const vSortKeyEntry& entry : m_List.GetSorted()) {
            for (uint32_t i = 0; i < entry.m_PacketCount; ++i) {
                draws.emplace_back(entry.m_Key, m_List.GetPacket(entry.m_FirstPacket + i));
            }
        }
        return draws;
    }

    vNEViewpointRenderData m_RenderData;
    ONK::vRefPtr<vCamera> m_Camera;
    // Knows the engine's filters by their bits.
    ONK::vSmartPtr<vPassSystemRuntime> m_Runtime;
    vDisplayList m_List;
    vPushContext m_Context;  // after what it points to

private:
    // Lists the filter names in the order of their table, without entry 0, as JSON and has the
    // description read from it. A failed read marks the test as failed but doesn't stop it, as
    // EXPECT_TRUE goes on.
    static vPassSystemRuntime* MakeRuntime() {
        std::string text = "{\"Filters\": [";
        for (size_t i = 1; i < vNEFilter::m_typeStr.size(); ++i) {
            text += (i > 1 ? ", \"" : "\"") + std::string(vNEFilter::m_typeStr[i]) + "\"";
        }
        vPassSystemDesc desc;
        EXPECT_TRUE(vPassSystemDesc::ReadFiltersFromBuffer(desc, (text + "]}").c_str()));
        return vPassSystemRuntime::CreateInstance(desc, 0);
    }
};

// The volatile render with its state in the open.
class OpenVolRender : public vVolRender {
public:
    using vVolRender::vVolRender;

    using vVolRender::_GetViewportProjection;
    using vVolRender::m_2DDepth;
    using vVolRender::m_BoneCount;
    using vVolRender::m_Clip;
    using vVolRender::m_Color;
    using vVolRender::m_ColorStack;
    using vVolRender::m_CurrentMaterial;
    using vVolRender::m_DecalStack;
    using vVolRender::m_DecalStencilId;
    using vVolRender::m_DrawListMask;
    using vVolRender::m_IsNotAnQTS;
    using vVolRender::m_IsOverlay;
    using vVolRender::m_KelDynGPMatrixStack;
    using vVolRender::m_LayerDrawCounts;
    using vVolRender::m_LayerKey;
    using vVolRender::m_MaterialDirty;
    using vVolRender::m_ModelViewMatrix;
    using vVolRender::m_ModelViewMatrixStack;
    using vVolRender::m_PushContext;
    using vVolRender::m_ShaderFlags;
    using vVolRender::m_State;
    using vVolRender::m_TextureMatrix;
    using vVolRender::m_TextureMatrixStack;
    using vVolRender::m_VIDSequence;
    using vVolRender::MarkMaterialDirty;
    using vVolRender::PopColor;
    using vVolRender::PushColor;
};

// The services of the volatile path over effects that take every parameter, with a support, a main 3D
// viewpoint and a pass. Draw sends calls straight to the render, Push has it replay display lists as in a
// frame.
class VolatileFixture : public testing::Test {
protected:
    // The resource manager comes first, because the effects are declared with it, and they are
    // there before the module and the other services start.
    VolatileFixture() {
        vResourceManager::CreateInstance();
        // Like the effects of an installation.
        for (const auto& [type, name] : std::initializer_list<std::pair<const char*, const char*>>{
                 {"PZEFX_1", "BaseShaded"},
                 {"PZEFX_1", "Text_Default_pzefx"},
                 {"Effect", "Text_2D"},
                 {"Effect", "Text_3D"},
                 {"PZEFX_1", "BasePoint"},
                 {"Effect", "volScissor"},
                 {"Effect", "volImagePixelPipeline"},
                 {"PZEFX_1", "Image_2D"},
                 {"Effect", "vidShadedPipeline"},
                 {"Effect", "DrawClippingMap"},
                 {"Effect", "vidSubpixelShadedPipeline"},
                 {"Effect", "Text_2D_Subpixel"},
                 {"Effect", "Text_3D_AT"},
                 {"PZEFX_1", "GASLook0"},
                 {"PZEFX_1", "FixedSize"},
                 {"PZEFX_1", "CameraFacingArrow"},
                 {"PZEFX_1", "RefPlane"}}) {
            vResourceManager::GetInstance()->Declare(type, name, vEffect::CreateInstance());
        }
        vNETextureManager::CreateInstance();
        vNEMaterialPool::Create();
        vNEDefaultResources::CreateInstance();
        vTextureResourceManager::CreateInstance();
        EXPECT_TRUE(vVolModule::Initialize());
        vVolStateTracker::GetInstance()->NotifyNewFrame();
        m_Viewpoint->SetMain3DViewpoint(1);
        // The size that TestSupport has by default.
        m_Viewpoint->CreateViewport(1000, 800, 1, 1);
    }
    // Members are destroyed only after this body, so the render is dropped by hand while the
    // module and the managers are still there. These follow in the reverse order of their
    // creation.
    ~VolatileFixture() override {
        m_Render.reset();
        vVolModule::Terminate();
        vTextureResourceManager::DestroyInstance();
        vNEDefaultResources::DestroyInstance();
        vNEMaterialPool::Destroy();
        vNETextureManager::DestroyInstance();
    }

    // Made when first asked for, so that a test can set up the support before.
    OpenVolRender& GetRender() {
        if (!m_Render) {
            m_Render = std::make_unique<OpenVolRender>(&m_Support, m_Pass.m_Runtime.Get(), &m_MaterialCache);
        }
        return *m_Render;
    }

    // The next one starts with what the support is now.
    void ResetRender() { m_Render.reset(); }

    // What the calls draw, as if the host made them while this element type of the viewpoint is drawn.
    std::vector<PushedDraw> Draw(const std::function<void(OpenVolRender&)>& calls,
                                 uint32_t elementType = eDLVolume, KelViewpoint* viewpoint = nullptr) {
        // Without a viewpoint, the fixture's main one is drawn.
        KelViewpoint* const drawn = viewpoint ? viewpoint : m_Viewpoint.Get();
        OpenVolRender& render = GetRender();
        // What an earlier call pushed would otherwise be returned again.
        m_Pass.m_List.Clear();
        render.m_PushContext = &m_Pass.m_Context;
        render.BeginDraw(drawn);
        render.BeginDrawDL(elementType);
        calls(render);
        render.EndDrawDL(elementType);
        // Generate gets the pass's context and can still add draws to it, so the draws are
        // collected only after it.
        vVolBatcher::GetInstance()->Generate(&m_Pass.m_Context);
        render.EndDraw(drawn);
        return m_Pass.GetDraws();
    }

    // What the pass draws of the viewpoints' display lists.
    std::vector<PushedDraw> Push(const vVolCameraViewpoints& viewpoints) {
        m_Pass.m_List.Clear();
        GetRender().Push(&viewpoints, &m_Pass.m_Context);
        return m_Pass.GetDraws();
    }
    std::vector<PushedDraw> Push(const HostDisplayList& displayList) {
        // Drops the list of an earlier Push, which would be replayed along with the new one.
        m_Viewpoint->ResetFilledDisplayList();
        displayList.FillInto(*m_Viewpoint);
        vVolCameraViewpoints viewpoints;
        viewpoints.m_Main = KelReference<KelViewpoint>(m_Viewpoint.Get());
        return Push(viewpoints);
    }

    TestSupport m_Support;
    KelReference<Kel3DViewpoint> m_Viewpoint = KelReference<Kel3DViewpoint>::Adopt(new Kel3DViewpoint);
    PushedPass m_Pass;
    vNEClippingVolumeCache m_ClippingVolumes;
    // Refers to the clipping volumes, so it has to be declared after them.
    vNEMaterialCache m_MaterialCache{m_ClippingVolumes};

private:
    // Made with pointers to the support, the runtime and the material cache, so it comes last and
    // would also be destroyed first.
    std::unique_ptr<OpenVolRender> m_Render;
};
