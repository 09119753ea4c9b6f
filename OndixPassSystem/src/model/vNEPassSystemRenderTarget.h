#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "model/vNEPassSystemResource.h"
#include "model/vNEPassSystemTextureDesc.h"

// A texture that passes draw into or read from. Made and owned by vNEPassSystemRenderTargetPool; everybody
// else refers to it by its unique name.
class vNEPassSystemRenderTarget final : public vNEPassSystemResource {
public:
    enum class ELifetime : uint32_t {
        NamedPersistent,  // provided by the renderer itself, like the back buffers; not listed in the texts
        Temporary,        // anonymous, shared by equal descriptions, free when nothing uses it
        Named,
    };

    // The target counts as used once.
    vNEPassSystemRenderTarget(std::string_view name, vNEPassSystemTextureDesc desc, ELifetime lifetime);

    // Stands for "no target": a default description without a unique name.
    static const vNEPassSystemRenderTarget& GetNoRenderTarget();

    // The name under which an imported texture is declared to the renderer's resource manager.
    static std::string GetImportName(const vTextureResource* texture);

    const vNEPassSystemTextureDesc& GetDesc() const { return m_Desc; }
    vTextureFormat::Type GetFormat() const { return m_Desc.m_Format; }
    uint32_t GetSampleCount() const { return m_Desc.m_SampleCount; }
    // Two-dimensional layers: those of the description, six times as many for a cube.
    uint32_t GetSliceNumber() const;
    bool IsView() const { return m_Desc.IsView(); }
    bool IsDepth() const { return vTextureFormat::GetInfo(m_Desc.m_Format).IsDepth(); }
    bool IsColor() const { return !IsDepth(); }

    bool IsNamedPersistent() const { return m_Lifetime == ELifetime::NamedPersistent; }
    bool IsTemporary() const { return m_Lifetime == ELifetime::Temporary; }
    bool IsInUse() const { return m_UseCounter > 0; }
    // Since the pass group began.
    bool IsUsedThisFrame() const { return m_UsedThisFrame; }

    // Counts a use, or a release when false. Only temporaries count.
    void Use(bool use);
    // Ends the pass group: temporaries are free again.
    void ResetFrame();

    std::string BuildKey() const override;
    // Writes the members of the target's entry into the object that the caller opened.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    void _SerializeImportedTexture(vNEPassSystemJSONWriter& writer) const;

    vNEPassSystemTextureDesc m_Desc;
    ELifetime m_Lifetime;
    uint32_t m_UseCounter = 1;
    bool m_UsedThisFrame = true;
};
