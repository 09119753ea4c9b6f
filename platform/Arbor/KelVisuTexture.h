#pragma once
#include <Arbor/KelVizBaseCodeExtension.h>

#include <cstdint>

// Formats of visu textures. The engine's map gives the numbers their meaning.
enum KelTextureFormat : uint32_t { eKelTextureFormatDepth = 9 };  // 0 to 10
// Within a level, and between the mipmaps that all but the first two have.
enum KelTextureFilter : uint32_t {
    eKelTextureFilterNearest = 0,
    eKelTextureFilterLinear = 1,
    eKelTextureFilterNearestMipNearest = 2,
    eKelTextureFilterNearestMipLinear = 3,
    eKelTextureFilterLinearMipNearest = 4,
    eKelTextureFilterLinearMipLinear = 5,
};
// What is seen beyond the edges of a texture.
enum KelTextureWrapping : uint32_t {
    eKelTextureWrappingEdge = 0,  // its outermost texels; 3 as well
    eKelTextureWrappingRepeat = 1,
    eKelTextureWrappingBorder = 2,  // transparent black
};

// How a visu texture is sampled.
class KelVisuTextureParameters {
public:
    KelTextureWrapping m_WrappingS{};
    KelTextureWrapping m_WrappingT{};
    KelTextureFilter m_FirstFilter{};
    KelTextureFilter m_SecondFilter{};
    bool m_AutoMipMapGeneration = false;

    KelTextureWrapping GetWrappingS() const { return m_WrappingS; }
    KelTextureWrapping GetWrappingT() const { return m_WrappingT; }
    KelTextureFilter GetFirstFilter() const { return m_FirstFilter; }
    KelTextureFilter GetSecondFilter() const { return m_SecondFilter; }
    bool GetAutoMipMapGeneration() const { return m_AutoMipMapGeneration; }
};

// A texture as the host's visualization layer describes it: size, format and parameters. The engine's
// subclass puts a GPU texture behind it.
class KelVisuTexture : public KelVizBaseIUnknown {
public:
    KelVisuTexture(uint32_t width, uint32_t height, KelTextureFormat format, int option);

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    virtual bool IsNull() const { return false; }
    virtual int CreateGPUTexture(int) { return 1; }
    virtual int _Reserved1() { return 1; }
    virtual void DeclareToFx() {}
    virtual void RemoveFromFx() {}
    virtual void SetExactSize() {}
    virtual bool IsExactSize() const { return false; }
    virtual void SetSampleCount(uint32_t count) { m_SampleCount = count; }
    virtual void SetCube() {}
    virtual bool IsCube() const { return false; }
    virtual void _Reserved2() {}
    // Key of the engine texture.
    virtual void SetTextureID(uint32_t id) { m_TextureID = id; }
    virtual uint32_t GetTextureID() const { return m_TextureID; }
    virtual void ReleaseGPUTexture() {}
    virtual void UpdateSampler() {}
    // Called when the texture is complete as a render target.
    virtual void PrepareDataForFBO(int) {}

    void GetDimension(uint32_t& width, uint32_t& height) const {
        width = m_Width;
        height = m_Height;
    }
    KelTextureFormat GetFormat() const { return m_Format; }
    // 6: float
    uint8_t GetDataType() const { return m_DataType; }
    uint32_t GetLayerCount() const { return m_LayerCount; }
    // Null without parameters.
    KelVisuTextureParameters* GetParameters() const { return m_Parameters; }
    uint32_t GetSampleCount() const { return m_SampleCount; }
    int GetTextureFunction() const { return m_TextureFunction; }
    int GetOption() const { return m_Option; }
    bool IsGPUTextureCreated() const { return m_GPUTextureCreated; }
    bool IsSamplerUpToDate() const { return m_SamplerUpToDate; }

    void SetDataType(uint8_t type) { m_DataType = type; }
    void SetLayerCount(uint32_t count) { m_LayerCount = count; }
    // Not owned. The sampler has to follow.
    void SetParameters(KelVisuTextureParameters* parameters) {
        m_Parameters = parameters;
        m_SamplerUpToDate = false;
    }
    void SetTextureFunction(int function) { m_TextureFunction = function; }
    void InvalidateSampler() { m_SamplerUpToDate = false; }

    void SetTextureForFBO() { m_ForFBO = true; }
    bool IsTextureForFBO() const { return m_ForFBO; }
    void MarkTextureAsPreMultiplied() { m_PreMultiplied = true; }
    bool IsTexturePreMultiplied() const { return m_PreMultiplied; }

protected:
    uint32_t m_Width;
    uint32_t m_Height;
    KelTextureFormat m_Format;
    int m_Option;
    uint8_t m_DataType = 0;
    uint32_t m_LayerCount = 0;
    KelVisuTextureParameters* m_Parameters = nullptr;
    bool m_GPUTextureCreated = false;
    bool m_SamplerUpToDate = false;
    uint32_t m_SampleCount = 0;
    int m_TextureFunction = 0;

private:
    uint32_t m_TextureID = 0;
    bool m_ForFBO = false;
    bool m_PreMultiplied = false;
};

// Makes visu textures. The engine implements it.
class KelVisuContextFactory {
public:
    virtual ~KelVisuContextFactory() = default;
    // One reference for the caller, or null.
    virtual KelVisuTexture* NewVisuTexture(uint32_t width, uint32_t height, KelTextureFormat format,
                                           int option) = 0;
    virtual KelVisuTexture* CreateVisuTextureFromTextureID(uint32_t) { return nullptr; }
    virtual int _Reserved1() { return 0; }
    virtual int _Reserved2() { return 0; }
};
