#pragma once
#include "model/vNEPass.h"

// Copies one target, or a part of it, into another. Which name it prints follows from what it does.
class vNEPassBlit final : public vNEPassAction<vNEPassBlit, vNEPass> {
public:
    // Resolve averages the samples of a multisampled source. Copy is for targets of the same format and
    // size.
    vNEPassBlit(std::string name, bool resolve, bool copy);

    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    // In pixels: x0, y0, x1, y1. Without one the whole target.
    std::optional<std::array<float, 4>> m_SourceZone;
    std::optional<std::array<float, 4>> m_DestinationZone;
    std::string m_Source;
    std::string m_Destination;
    uint32_t m_SourceSlice = 0;
    uint32_t m_DestinationSlice = 0;
    std::optional<uint32_t> m_SourceGPU;
    std::optional<uint32_t> m_DestinationGPUMask;
    std::string m_Filter = "Linear";  // or "Nearest"
    bool m_Resolve;
    bool m_Copy;
    bool m_AllSlices = false;
};

// Averages the samples of a multisampled target into another.
class vNEPassResolve final : public vNEPassAction<vNEPassResolve, vNEPass> {
public:
    explicit vNEPassResolve(std::string name) : vNEPassAction(std::move(name)) {}

    void ResolveEyeNames() override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_Source;
    std::string m_Destination;
    uint32_t m_SourceSlice = 0;
    uint32_t m_DestinationSlice = 0;
};

// Clears the targets of its frame buffer.
class vNEPassClear final : public vNEPassAction<vNEPassClear, vNEPass> {
public:
    enum EFlags : uint32_t { Color = 1, Depth = 2, Stencil = 4 };

    static constexpr uint32_t s_AllSlices = UINT32_MAX;

    vNEPassClear() : vNEPassAction(std::string()) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;

    KelRurColorf m_Color{1.0f, 1.0f, 1.0f, 1.0f};
    float m_Depth = 1.0f;
    int32_t m_Stencil = 0;
    uint32_t m_Flags = Color | Depth | Stencil;
    uint32_t m_Slice = 0;
    uint32_t m_MultiviewSliceCount = 0;
};

// Fills a buffer with one value.
class vNEPassClearBuffer final : public vNEPassAction<vNEPassClearBuffer, vNEPass> {
public:
    vNEPassClearBuffer(std::string buffer, int32_t value, uint32_t offset);
    vNEPassClearBuffer(std::string buffer, uint32_t value, uint32_t offset);

    void Serialize(vNEPassSystemJSONWriter& writer) override;

private:
    std::string m_Buffer;
    const char* m_Type;
    int32_t m_Value;  // the bits of an unsigned one
    uint32_t m_Offset;
};

// Makes what earlier passes wrote visible to the next ones.
class vNEPassBarrier final : public vNEPass {
public:
    enum EBarrier : uint32_t {
        VertexAttrib = 0x1,
        ElementArray = 0x2,
        Uniform = 0x4,
        TextureFetch = 0x8,
        ShaderImageAccess = 0x10,
        Command = 0x20,
        PixelBuffer = 0x40,
        TextureUpdate = 0x80,
        BufferUpdate = 0x100,
        Framebuffer = 0x200,
        TransformFeedback = 0x400,
        Query = 0x800,
        AtomicCounter = 0x1000,
        UnorderedBuffer = 0x2000,
        TextureBarrier = 0x4000,
        All = 0x7FFF,
    };

    vNEPassBarrier(uint32_t barriers, std::string name) : vNEPass(std::move(name)), m_Barriers(barriers) {}

    // Without a viewport and the factory's stamps: a barrier has no use for them.
    std::unique_ptr<vNEPass> Clone() const override;
    void Serialize(vNEPassSystemJSONWriter& writer) override;

private:
    uint32_t m_Barriers;
};

// Fills a texture's smaller mip levels from its first.
class vNEPassGenerateMips final : public vNEPassAction<vNEPassGenerateMips, vNEPass> {
public:
    explicit vNEPassGenerateMips(std::string name) : vNEPassAction(std::move(name)) {}

    void Serialize(vNEPassSystemJSONWriter& writer) override;
    void ListResources(std::vector<std::string>& names) const override;

    std::string m_Texture;
};
