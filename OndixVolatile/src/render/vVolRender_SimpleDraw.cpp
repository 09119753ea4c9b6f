// Draws of the host's vertex assemblies.
#include <Arbor/KelSupport.h>
#include <Arbor/l_KelSupport.h>
#include <Arbor/vIDrawInfoStream.h>
#include <Kiln/vColorServices.h>
#include <Kiln/vPrimitiveTable.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vSortKey.h>

#include "batching/vVolBatcher.h"
#include "geometry/vNEHostDraws.h"
#include "render/vVolRender.h"
#include "views/vNERawBufferUploads.h"

// Collects what the host sets for a draw and turns one draw range into a packet for the push
// context. The setters either keep a value or buffer here, marking the material dirty where it
// depends on them, or hand it on to the generator, so they have to run before the draw that needs
// them. PushSimpleDraw then sets up the material, finds or prepares the primitive for the
// assembly, builds a sort key from the batch key and pushes the packet. Without an assembly the
// key is 0 and PushSimpleDraw draws nothing.
void vVolRender::SetVertexAssembly(vIVertexAssembly* assembly) {
    m_Assembly = assembly;
    m_AssemblyKey = assembly ? vNEGetAssemblyKey(*assembly) : 0;
}

void vVolRender::SetCurrentRurAttributeNumInstance(uint32_t count) {
    if (m_Generator) {
        m_Generator->SetInstanceCount(count);
    }
}

// Bone instances and plain instances share one count in the generator, so the later of the two
// calls wins.
void vVolRender::SetCurrentRurAttributeNumBoneInstance(uint32_t count) {
    SetCurrentRurAttributeNumInstance(count);
}

void vVolRender::SetCurrentDrawIndirectDrawCount(uint32_t count) {
    if (m_Generator) {
        m_Generator->SetDrawCount(count);
    }
}

// The generator gets storage 0 for a buffer that _GetStorage refuses, so an earlier indirect
// buffer doesn't stay in use.
void vVolRender::SetCurrentDrawIndirectBuffer(RurRawBuffer* buffer) {
    if (m_Generator) {
        m_Generator->SetDrawIndirectBuffer(_GetStorage(buffer));
    }
}

// A count of 0 is ignored and leaves the earlier count in place.
void vVolRender::SetCurrentRurAttributeNumBone(uint32_t count) {
    if (count != 0) {
        m_BoneCount = count;
        MarkMaterialDirty();
    }
}

void vVolRender::SetCurrentRurAttributeInstanceBuffer(RurRawBuffer* buffer) {
    _ReplaceBuffer(m_InstanceBuffer, buffer);
}

void vVolRender::SetCurrentRurAttributeBoneTransformationBuffer(RurRawBuffer* buffer) {
    _ReplaceBuffer(m_BoneTransformationBuffer, buffer);
}

void vVolRender::SetCurrentRurAttributeBonePositionsBuffer(RurRawBuffer* buffer) {
    _ReplaceBuffer(m_BonePositionsBuffer, buffer);
}

// Null keeps the buffer that is held, so these setters can't clear one. Setting the same buffer
// again costs no new material.
void vVolRender::_ReplaceBuffer(KelReference<RurRawBuffer>& held, RurRawBuffer* buffer) {
    if (buffer && buffer != held.Get()) {
        held = KelReference<RurRawBuffer>(buffer);
        MarkMaterialDirty();
    }
}

uint32_t vVolRender::_GetStorage(RurRawBuffer* buffer) {
    uint32_t type = 0;
    // The order matters: the type may be compared only after GetType has succeeded in filling it.
    const bool isUsable = buffer && SUCCEEDED(buffer->GetType(type)) && type == RurRawBuffer::eIndexData;
    return isUsable ? GetRawBufferStorage(*buffer) : 0;
}

void vVolRender::PushSimpleDraw(const KelDrawRange& range) {
    // In these lists a draw doesn't take the pushed colour into its material.
    constexpr uint32_t kNoPushedColor = eVolDrawPreHighlight | eVolDrawHighlight | eVolDrawHighlightVariant |
                                        eVolDrawHighlightViewpoint | eVolDrawOnTop | eVolDrawFurtive;
    const std::optional<vGeometryTopology::Type> topology = vNEToGeometryTopology(range.m_Type);
    vDisplayList* const pass = _GetPass();
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    // Tested before the material is touched, so a refused draw leaves its options as they were. An
    // empty range or a type without a topology ends here too.
    if (!m_Support || !pass || !batcher || !m_Tracker || !m_MaterialPool || !m_Generator || !m_Assembly ||
        !topology || range.m_Count == 0) {
        return;
    }

    if (!m_DecalStack.empty()) {
        m_MaterialPool->m_Options.Enable(vShaderOptions::eDecal);
    }
    if (*topology == vGeometryTopology::Points) {
        // Points use the marker slot instead of the geometry slot, and never ask for the pushed
        // colour.
        MarkMaterialDirty(eVolSlotMarker);
        SetupMaterial(vVolMaterialKind::Points, vVolMaterialSlot::Marker, eVolSetupSimpleDraw);
    } else {
        const bool isLine = vVolStateTracker::GetStateKind(*topology) == vVolStateKind::Lines;
        uint32_t flags = eVolSetupSimpleDraw;
        // Picking puts its ids in the colour's place.
        if (!(m_DrawListMask & kNoPushedColor) && !vVolUsesPickIds(*m_PushContext) &&
            m_Support->GetLetter()->GetViewpointPersistence() != 1) {
            flags |= eVolSetupPushedColor;
        }
        SetupMaterial(isLine ? vVolMaterialKind::Lines : vVolMaterialKind::Triangles,
                      vVolMaterialSlot::Geometry, flags);
    }
    const vPrimitive* const primitive = _GetAssemblyPrimitive(range, *topology);
    // A mesh or count of 0 means there is nothing to draw. Leaving here also spends no step of the
    // sort order.
    if (!m_CurrentMaterial || !primitive || primitive->m_Mesh == 0 || primitive->m_Count == 0) {
        return;
    }

    const vVolBatchKey draw =
        _MakeDecalBatchKey(vVolStateTracker::GetStateKind(*topology), *topology, range.m_Count);
    // A highlight of the viewpoint drawn without the scissor stencil sorts behind all scissors
    // instead of by its own scissor key.
    const bool isAfterScissors =
        (m_DrawListMask & eVolDrawHighlightViewpoint) && !(m_ShaderFlags & eVolScissorStencil);
    // Has to come before MakeKey, so that the key is made from the new step.
    batcher->m_Sort.Advance();
    const ONK::vUInt128 key = batcher->m_Sort.MakeKey(
        isAfterScissors ? vSortKey::kAfterAllScissors : draw.m_ScissorKey, draw.m_DecalKey, pass->m_SortOrder,
        draw.m_Material, draw.m_Matrix, draw.m_Depth, 1, draw.m_BranchId);
    vPacket packet;
    packet.m_Material = draw.m_Material;
    packet.m_Matrix = draw.m_Matrix;
    packet.m_StateGroup = draw.m_State->GetId();
    packet.m_Mesh = primitive->m_Mesh;
    packet.m_MeshKey = primitive->m_MeshKey;
    packet.m_DrawCommand = primitive->m_DrawCommand;
    if (m_InSurfacicRep) {
        constexpr uint32_t kNoNode = 1u << 31;  // the retained scene counts its parts by their nodes
        // The top bit sets these parts apart from node numbers: count 5 becomes 0x80000005.
        packet.m_Part = kNoNode | m_SurfacicRepCount;
    }
    if (m_ColorIsPushed) {
        // A copy, because the conversion works in place and would otherwise be applied again with
        // each draw. Alpha isn't converted.
        vVolColor color = m_PushedColor;
        if (m_GammaToLinear) {
            vColorServices::ConvertGammaToLinearSpace(color[0], color[1], color[2]);
        }
        PushConstants(packet, color.data());
    }
    packet.m_Action = _GetCappingAction();
    // Only draws with a capping action move the sequence on.
    if (packet.m_Action != 0) {
        _AdvanceVIDSequence();
    }
    vVolPushPacket(*m_PushContext, key, packet);
}

// That of the retained scene, when it draws the same, else one for this frame.
vPrimitive* vVolRender::_GetAssemblyPrimitive(const KelDrawRange& range,
                                              vGeometryTopology::Type topology) const {
    vPrimitiveTable& table = *vPrimitiveTable::GetInstance();
    // Two values share each 64-bit key. A range of 36 from 12 gives 36 in the upper half and 12 in
    // the lower. The widening must come before the shift, or the upper value would be lost.
    vPrimitive* primitive = table.FindPrimitive(m_AssemblyKey, uint64_t{range.m_Count} << 32 | range.m_First,
                                                uint64_t{m_UVSetsHash} << 32 | range.m_Type,
                                                m_Generator->GetInstanceKeyForPrimitive());
    if (!primitive) {
        primitive = table.CreateVolatilePrimitive();
    }
    // A primitive that is already prepared is used as it is, without reading the streams of the
    // assembly again.
    if (primitive && primitive->NeedsPrepare()) {
        primitive->m_LiesOnFaces = m_Assembly->LiesOnFaces();
        vTexCoordStreams coordinates;
        const uint32_t count = vTexCoordBinding_MatchStreams(*m_Assembly, m_UVSets, coordinates);
        vIDrawInfoStream* const indices = m_Assembly->GetIndexStream();
        m_Generator->GetPrimitive(primitive, range, vNEGetVertices(*m_Assembly), coordinates.data(), count,
                                  indices ? indices->GetEngineIndexStream() : nullptr, false, topology);
    }
    return primitive;
}
