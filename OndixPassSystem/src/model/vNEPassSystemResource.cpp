/*
 * Writes the entries of the resources that aren't render targets and builds the keys that tell
 * those of one name apart. Each Serialize starts with the unique name, so
 * vNEPassSystemNameRegistry must have named the resource before. The type and the describing
 * values follow and, for some kinds, the context.
 */
#include "model/vNEPassSystemResource.h"

#include "model/vNEEnumNames.h"
#include "model/vNEPassSystemJSONWriter.h"

void vNEPassSystemResource::WriteName(vNEPassSystemJSONWriter& writer) const {
    writer.AddString("Name", m_Name);
}

void vNEPassSystemResource::WriteContext(vNEPassSystemJSONWriter& writer, vNEPassSystemContext context) {
    // In the order of vNEPassSystemContext, whose value picks the text: Global is 1 and takes the
    // second.
    static constexpr std::array<std::string_view, 4> names = {
        "SharedTemporary", "Global", "PassSystemRuntimePersistent", "BackBufferPersistent"};
    AddEnumName(writer, "Context", names, context);
}

// For a file Sky.dds the key is T:Sky.dds, with generated mips T:Sky.dds:M.
std::string vNEPassSystemTextureFile::BuildKey() const {
    return "T:" + m_Desc.m_File + (m_Desc.m_GenerateMips ? ":M" : "");
}

void vNEPassSystemTextureFile::Serialize(vNEPassSystemJSONWriter& writer) const {
    WriteName(writer);
    writer.AddString("Type", "Texture");
    writer.AddPath("File", m_Desc.m_File);
    writer.AddBool("GenerateMips", m_Desc.m_GenerateMips);
    WriteContext(writer, vNEPassSystemContext::Global);
}

std::string vNEPassSystemBuffer::BuildKey() const {
    std::string key = "B:" + m_Desc.m_Format + ":S";
    vNEPassSystemJSONWriter::AppendUInt(key, m_Desc.m_Size);
    // The default context is left out: 1024 bytes of R32F give B:R32F:S1024, and with the context
    // Global B:R32F:S1024:C1.
    if (m_Desc.m_Context != vNEPassSystemContext::PassSystemRuntimePersistent) {
        key += ":C";
        vNEPassSystemJSONWriter::AppendInt(key, static_cast<int>(m_Desc.m_Context));
    }
    return key;
}

void vNEPassSystemBuffer::Serialize(vNEPassSystemJSONWriter& writer) const {
    WriteName(writer);
    // An unordered buffer's entry has another member for its size and leaves out the element
    // format, though the format still counts in the key.
    if (m_Desc.m_Unordered) {
        writer.AddString("Type", "UnorderedBuffer");
        writer.AddInt("FixedSize", static_cast<int>(m_Desc.m_Size));
    } else {
        writer.AddString("Type", "TextureBuffer");
        writer.AddInt("Size", static_cast<int>(m_Desc.m_Size));
        writer.AddString("Format", m_Desc.m_Format);
    }
    WriteContext(writer, m_Desc.m_Context);
}

std::string vNEPassSystemUnorderedBuffer::BuildKey() const {
    std::string key = "UOB::S";
    vNEPassSystemJSONWriter::AppendUInt(key, m_Desc.m_Size);
    return key;
}

// The same type text as for an unordered vNEPassSystemBuffer, but without a context.
void vNEPassSystemUnorderedBuffer::Serialize(vNEPassSystemJSONWriter& writer) const {
    WriteName(writer);
    writer.AddString("Type", "UnorderedBuffer");
    writer.AddInt("FixedSize", static_cast<int>(m_Desc.m_Size));
}

void vNEPassSystemAccelerationStructure::Serialize(vNEPassSystemJSONWriter& writer) const {
    WriteName(writer);
    writer.AddString("Type", "AS");
}

std::string vNEPassSystemDLSS::BuildKey() const {
    std::string key;
    // Flags go through here too and become 0 or 1. From 1920 by 1080 to 3840 by 2160 with HDR, no
    // extra sharpness and mode 2, the key is :IW1920:IH1080:OW3840:OH2160:H1:S0:P2.
    const auto add = [&key](const char* part, uint32_t value) {
        key += part;
        vNEPassSystemJSONWriter::AppendUInt(key, value);
    };
    add(":IW", m_Desc.m_InputWidth);
    add(":IH", m_Desc.m_InputHeight);
    add(":OW", m_Desc.m_OutputWidth);
    add(":OH", m_Desc.m_OutputHeight);
    add(":H", m_Desc.m_HDRMode);
    add(":S", m_Desc.m_ExtraSharpness);
    key += ":P";
    vNEPassSystemJSONWriter::AppendInt(key, static_cast<int>(m_Desc.m_PerfoMode));
    return key;
}

void vNEPassSystemDLSS::Serialize(vNEPassSystemJSONWriter& writer) const {
    WriteName(writer);
    writer.AddString("Type", "DLSS");
    writer.AddInt("InputWidth", static_cast<int>(m_Desc.m_InputWidth));
    writer.AddInt("InputHeight", static_cast<int>(m_Desc.m_InputHeight));
    writer.AddInt("OutputWidth", static_cast<int>(m_Desc.m_OutputWidth));
    writer.AddInt("OutputHeight", static_cast<int>(m_Desc.m_OutputHeight));
    writer.AddBool("HDRMode", m_Desc.m_HDRMode);
    writer.AddBool("ExtraSharpness", m_Desc.m_ExtraSharpness);
    writer.AddInt("PerfoMode", static_cast<int>(m_Desc.m_PerfoMode));
}
