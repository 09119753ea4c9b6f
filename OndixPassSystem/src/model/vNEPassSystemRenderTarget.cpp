/*
 * Holds the description of a render target or an imported texture, and derives from it the key by
 * which the name registry tells resources apart and the members printed into the JSON text. An
 * imported texture goes by its address in both places and skips sizes and format. Apart from that,
 * the class tracks use within a frame: Use counts the takes and releases of temporary targets, and
 * ResetFrame starts the next frame from zero.
 */
#include "model/vNEPassSystemRenderTarget.h"

#include <Trowel/KelChecks.h>

#include <utility>

#include "model/vNEEnumNames.h"
#include "model/vNEPassSystemJSONWriter.h"

namespace {

using Desc = vNEPassSystemTextureDesc;

void WriteAccess(vNEPassSystemJSONWriter& writer, Desc::EAccess access) {
    static constexpr std::array<std::string_view, 4> names = {"", "READ_ONLY", "READ_WRITE", "WRITE_ONLY"};
    AddEnumName(writer, "Access", names, access);
}

}  // namespace

vNEPassSystemRenderTarget::vNEPassSystemRenderTarget(std::string_view name, vNEPassSystemTextureDesc desc,
                                                     ELifetime lifetime)
    : vNEPassSystemResource(name), m_Desc(std::move(desc)), m_Lifetime(lifetime) {
    // Done before anything reads the description, so the key and the printed text both come from
    // the normalized form.
    m_Desc.Normalize();
}

const vNEPassSystemRenderTarget& vNEPassSystemRenderTarget::GetNoRenderTarget() {
    // One instance for the process, built at the first call. It is const, so Use and ResetFrame
    // cannot be called on it.
    static const vNEPassSystemRenderTarget s_NoRenderTarget("NoRenderTarget", {}, ELifetime::Named);
    return s_NoRenderTarget;
}

std::string vNEPassSystemRenderTarget::GetImportName(const vTextureResource* texture) {
    std::string name = "TextureResource_";
    // The name holds the address, so it stays the same for as long as the texture object does.
    vNEPassSystemJSONWriter::AppendPointer(name, texture);
    return name;
}

uint32_t vNEPassSystemRenderTarget::GetSliceNumber() const {
    switch (m_Desc.m_Target) {
        case Desc::Texture1D:
        case Desc::Texture2D:
        case Desc::Texture3D:
            return m_Desc.GetLayerCount();
        case Desc::TextureCube:
            // A cube has six faces per layer: two layers make 12 slices.
            return m_Desc.GetLayerCount() * 6;
    }
    return 1;
}

void vNEPassSystemRenderTarget::Use(bool use) {
    // Set for every lifetime, and a release does not clear it: a target taken and given back still
    // counts as used until ResetFrame.
    m_UsedThisFrame |= use;
    if (!IsTemporary()) {
        return;
    }
    if (use) {
        ++m_UseCounter;
    } else if (m_UseCounter > 0) {
        --m_UseCounter;
    } else {
        // A release without a matching use is reported and the counter stays at 0, as an unsigned
        // decrement would wrap around.
        Check_TRUE_Failed__("m_UseCounter>0", "Too much release");
    }
}

void vNEPassSystemRenderTarget::ResetFrame() {
    m_UsedThisFrame = false;
    if (IsTemporary()) {
        m_UseCounter = 0;
    }
}

std::string vNEPassSystemRenderTarget::BuildKey() const {
    std::string key;
    // The address alone identifies an imported texture; the rest of its description does not enter
    // the key.
    if (m_Desc.m_ImportedTexture) {
        key = "AT";
        vNEPassSystemJSONWriter::AppendPointer(key, m_Desc.m_ImportedTexture.Get());
        return key;
    }
    // Usual values are left out, which keeps keys short. A target at half the size of its parent,
    // with all else usual, gets "R::H0.5:W0.5".
    const auto add = [&key](const char* part, uint32_t value, uint32_t usual) {
        if (value != usual) {
            key += part;
            vNEPassSystemJSONWriter::AppendUInt(key, value);
        }
    };
    const auto addSize = [&key](const char* part, float value) {
        key += part;
        vNEPassSystemJSONWriter::AppendFloat(key, value);
    };
    key = "R:";
    if (m_Desc.m_Format != vTextureFormat::RGBA8) {
        key += ":F";
        key += static_cast<char>(m_Desc.m_Format);  // the character itself
    }
    add(":T", static_cast<uint32_t>(m_Desc.m_Target), 1);
    // Depths of 0 and 1 count as the same, and so do mip levels below, so both spellings lead to
    // one key and one name.
    add(":D", std::max(m_Desc.m_Depth, 1u), 1);
    add(":M", std::max(m_Desc.m_MipLevels, 1u), 1);
    add(":S", m_Desc.m_SampleCount, 1);
    add(":A", static_cast<uint32_t>(m_Desc.m_Access), 0);
    if (m_Desc.m_SizeMode == Desc::ScaleParent) {
        if (!m_Desc.m_SizeReference.empty()) {
            key += ":Father" + m_Desc.m_SizeReference;
        }
        if (m_Desc.m_Height != 1.0f) {
            addSize(":H", m_Desc.m_Height);
        }
        if (m_Desc.m_Width != 1.0f) {
            addSize(":W", m_Desc.m_Width);
        }
    } else {
        // Fixed sizes are always written, even a size of 1: 1920 by 1080 gives ":Fix:H 1080:W
        // 1920". The size reference plays no part in this mode.
        key += ":Fix";
        addSize(":H ", m_Desc.m_Height);
        addSize(":W ", m_Desc.m_Width);
    }
    add(":C", static_cast<uint32_t>(m_Desc.m_Context), 0);
    add(":I", m_Desc.m_D3DInterop, 0);
    return key;
}

void vNEPassSystemRenderTarget::_SerializeImportedTexture(vNEPassSystemJSONWriter& writer) const {
    writer.AddString("Type", "Texture");
    writer.AddString("File", GetImportName(m_Desc.m_ImportedTexture.Get()));
    writer.AddBool("GenerateMips", false);
    // Imported textures are printed as global, whatever context the description holds.
    WriteContext(writer, vNEPassSystemContext::Global);
    WriteAccess(writer, m_Desc.m_Access);
}

// Adds members to the object that the caller has opened in the writer, beginning with the name; it
// opens and closes no scope itself.
void vNEPassSystemRenderTarget::Serialize(vNEPassSystemJSONWriter& writer) const {
    static constexpr std::array<std::string_view, 4> targets = {"Texture1D", "Texture2D", "Texture3D",
                                                                "TextureCube"};
    static constexpr std::array<std::string_view, 2> sizeModes = {"FixedSize", "ScaleParent"};
    static constexpr std::array<std::string_view, 2> depthStencilModes = {"Depth", "Stencil"};

    WriteName(writer);
    if (m_Desc.m_ImportedTexture) {
        _SerializeImportedTexture(writer);
        return;
    }
    writer.AddString("Type", "RenderTarget");
    writer.AddString("Format", ONK::GetStringFromEnum(m_Desc.m_Format));
    AddEnumName(writer, "Target", targets, m_Desc.m_Target);
    // An empty reference means that the size refers to the back buffer. BuildKey leaves it out in
    // that case.
    writer.AddString("SizeReference", m_Desc.m_SizeReference.empty() ? "BackBuffer" : m_Desc.m_SizeReference);
    if (IsView()) {
        writer.AddBool("TextureView", true);
        writer.AddString("ViewOf", m_Desc.m_ViewOf);
        writer.AddInt("ViewFirstSlice", static_cast<int>(m_Desc.m_ViewFirstSlice));
        writer.AddInt("ViewFirstMip", static_cast<int>(m_Desc.m_ViewFirstMip));
        writer.AddInt("ViewSliceCount", static_cast<int>(m_Desc.m_ViewSliceCount));
        writer.AddInt("ViewMipCount", static_cast<int>(m_Desc.m_ViewMipCount));
    }
    AddEnumName(writer, "SizeMode", sizeModes, m_Desc.m_SizeMode);
    writer.AddFloat("Width", m_Desc.m_Width);
    writer.AddFloat("Height", m_Desc.m_Height);
    writer.AddInt("Depth", static_cast<int>(m_Desc.m_Depth));
    // A count of 0 is not printed, while BuildKey treats it like 1.
    if (m_Desc.m_MipLevels != 0) {
        writer.AddInt("MipLevels", static_cast<int>(m_Desc.m_MipLevels));
    }
    writer.AddInt("SampleCount", static_cast<int>(m_Desc.m_SampleCount));
    WriteContext(writer, m_Desc.m_Context);
    WriteAccess(writer, m_Desc.m_Access);
    if (m_Desc.m_D3DInterop) {
        writer.AddBool("D3DInterop", true);
    }
    AddEnumName(writer, "DepthStencilTextureMode", depthStencilModes, m_Desc.m_DepthStencilTextureMode);
    writer.AddInt("SwapchainID", static_cast<int>(m_Desc.m_SwapchainID));
}
