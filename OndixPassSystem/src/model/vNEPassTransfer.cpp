/*
 * Turns the passes that copy, resolve, clear, synchronise or build mip levels into entries of the
 * pass system's JSON. Each Serialize writes its "Action" first and calls vNEPass::Serialize for
 * the common part, with the keys of its own kind around it. Blits and clears compose m_Name from
 * their settings before that call. The eye names are to be resolved before serializing, since the
 * same members are printed.
 */
#include "model/vNEPassTransfer.h"

#include "model/vNEPassSystemJSONWriter.h"

vNEPassBlit::vNEPassBlit(std::string name, bool resolve, bool copy)
    : vNEPassAction(std::move(name)), m_Resolve(resolve), m_Copy(copy) {}

void vNEPassBlit::ResolveEyeNames() {
    ResolveEyeName(m_Source);
    ResolveEyeName(m_Destination);
}

// Replaces the name given to the constructor by one that describes the transfer. It is assigned
// afresh, so a second call does not lengthen it.
void vNEPassBlit::Serialize(vNEPassSystemJSONWriter& writer) {
    m_Name = m_Copy ? "Copy" : m_Resolve ? "Resolve" : "Blit";
    m_Name += " from " + m_Source + " to " + m_Destination;

    // A copy has no action of its own: it is printed as a "Blit" with "IsCopy" set. A filter is
    // written only when the action is not a resolve.
    writer.AddString("Action", m_Resolve ? "Resolve" : "Blit");
    if (!m_Resolve) {
        writer.AddString("Filter", m_Filter);
    }
    if (m_Copy) {
        writer.AddBool("IsCopy", true);
    }
    if (m_AllSlices) {
        writer.AddBool("AllSlices", true);
    }
    if (m_SourceGPU) {
        writer.AddInt("SrcGPU", *m_SourceGPU);
    }
    if (m_DestinationGPUMask) {
        writer.AddInt("DstGPUMask", *m_DestinationGPUMask);
    }
    if (m_SourceZone) {
        writer.AddFloatArray("SrcZone", *m_SourceZone);
    }
    if (m_DestinationZone) {
        writer.AddFloatArray("DstZone", *m_DestinationZone);
    }
    vNEPass::Serialize(writer);
    // Slice 0 is left out here, whereas vNEPassResolve writes both slices in every case.
    if (m_SourceSlice != 0) {
        writer.AddInt("SrcSlice", m_SourceSlice);
    }
    if (m_DestinationSlice != 0) {
        writer.AddInt("DstSlice", m_DestinationSlice);
    }
    writer.AddString("Src", m_Source);
    writer.AddString("Dst", m_Destination);
}

// Appends to the caller's list without clearing it or removing duplicates.
void vNEPassBlit::ListResources(std::vector<std::string>& names) const {
    names.insert(names.end(), {m_Source, m_Destination});
}

void vNEPassResolve::ResolveEyeNames() {
    ResolveEyeName(m_Source);
    ResolveEyeName(m_Destination);
}

void vNEPassResolve::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "Resolve");
    vNEPass::Serialize(writer);
    writer.AddString("Src", m_Source);
    writer.AddString("Dst", m_Destination);
    writer.AddInt("SrcSlice", m_SourceSlice);
    writer.AddInt("DstSlice", m_DestinationSlice);
}

void vNEPassResolve::ListResources(std::vector<std::string>& names) const {
    names.insert(names.end(), {m_Source, m_Destination});
}

// Builds the name along with the keys, so clearing colour and depth gives "ClearQuad : Color
// Depth". Values are written only for the flags that are set.
void vNEPassClear::Serialize(vNEPassSystemJSONWriter& writer) {
    m_Name = "ClearQuad :";
    writer.AddString("Action", "Clear");
    if (m_Flags & Color) {
        writer.AddColor("ClearColor", m_Color);
        m_Name += " Color";
    }
    if (m_Flags & Depth) {
        writer.AddFloat("ClearZ", m_Depth);
        m_Name += " Depth";
    }
    if (m_Flags & Stencil) {
        writer.AddInt("StencilRef", m_Stencil);
        m_Name += " Stencil";
    }
    if (m_MultiviewSliceCount != 0) {
        writer.AddInt("MultiviewSliceCount", m_MultiviewSliceCount);
    }
    // With a multiview count, a slice at or beyond it stands for all views and is written as 0.
    // For a count of 2, s_AllSlices gives 0 and slice 1 stays 1. With a count of 0 the slice is
    // written unchanged.
    const bool allViews = m_MultiviewSliceCount != 0 && m_Slice >= m_MultiviewSliceCount;
    writer.AddInt("Slice", allViews ? 0 : m_Slice);
    vNEPass::Serialize(writer);

    // By the flags of depth and stencil.
    static constexpr const char* depthStencilKeys[] = {nullptr, "DepthTargets", "StencilTargets",
                                                       "DepthStencilTargets"};
    // Shifting out the colour bit leaves depth as 1 and stencil as 2. All flags, 7, give index 3
    // and "DepthStencilTargets"; colour alone gives index 0, whose null key means that no such
    // target is written.
    const char* const depthStencilKey = depthStencilKeys[m_Flags >> 1 & 3];
    const std::string& depthStencil = m_FBO.GetDepthStencilTarget();
    if (depthStencilKey && !depthStencil.empty()) {
        writer.AddStringArray(depthStencilKey, {&depthStencil, 1});
    }
    if (m_Flags & Color) {
        _SerializeRenderTargets(writer);
    }
}

vNEPassClearBuffer::vNEPassClearBuffer(std::string buffer, int32_t value, uint32_t offset)
    : vNEPassAction("Clear Buffer"),
      m_Buffer(std::move(buffer)),
      m_Type("Int"),
      m_Value(value),
      m_Offset(offset) {}

// Delegates to the signed constructor and then corrects the type. The bits are kept, so 4294967295
// is stored as -1, and only "UInt" tells how to read it.
vNEPassClearBuffer::vNEPassClearBuffer(std::string buffer, uint32_t value, uint32_t offset)
    : vNEPassClearBuffer(std::move(buffer), static_cast<int32_t>(value), offset) {
    m_Type = "UInt";
}

void vNEPassClearBuffer::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "ClearBuffer");
    vNEPass::Serialize(writer);
    writer.AddString("Buffer", m_Buffer);
    writer.AddInt("Offset", m_Offset);
    writer.AddString("Type", m_Type);
    writer.AddInt("Value", m_Value);
}

std::unique_ptr<vNEPass> vNEPassBarrier::Clone() const {
    return std::make_unique<vNEPassBarrier>(m_Barriers, m_Name);
}

void vNEPassBarrier::Serialize(vNEPassSystemJSONWriter& writer) {
    // By bit.
    static constexpr const char* barriers[] = {
        "VertexAttrib",      "ElementArray", "Uniform",       "TextureFetch",    "ShaderImageAccess",
        "Command",           "PixelBuffer",  "TextureUpdate", "BufferUpdate",    "Framebuffer",
        "TransformFeedback", "Query",        "AtomicCounter", "UnorderedBuffer", "TextureBarrier",
    };
    // Ties the table to the enumeration: 15 names give 0x7FFF. It checks the number of names, not
    // their order, which must follow the bits.
    static_assert(All == (1u << std::size(barriers)) - 1);

    writer.AddString("Action", "MemoryBarrier");
    vNEPass::Serialize(writer);
    std::vector<std::string> names;
    for (size_t i = 0; i < std::size(barriers); ++i) {
        // Bit i selects name i: 0x18 has bits 3 and 4 and gives "TextureFetch" and
        // "ShaderImageAccess".
        if (m_Barriers >> i & 1) {
            names.emplace_back(barriers[i]);
        }
    }
    writer.AddStringArrayOrEmpty("Barrier", names);
}

void vNEPassGenerateMips::Serialize(vNEPassSystemJSONWriter& writer) {
    writer.AddString("Action", "GenerateMips");
    vNEPass::Serialize(writer);
    writer.AddString("Texture", m_Texture);
}

void vNEPassGenerateMips::ListResources(std::vector<std::string>& names) const {
    names.push_back(m_Texture);
}
