#pragma once
#include <cstdint>
#include <string>
#include <string_view>

class vNEPassSystemJSONWriter;

// How long the renderer keeps a resource.
enum class vNEPassSystemContext : uint32_t {
    SharedTemporary,
    Global,
    PassSystemRuntimePersistent,
    BackBufferPersistent,
};

// What passes read and write by name. Made during a generation and owned, by concrete type, by the
// render-target pool or the factory until the next one starts.
class vNEPassSystemResource {
public:
    // The name that passes use and the texts print. Empty until vNEPassSystemNameRegistry has given it.
    const std::string& GetName() const { return m_Name; }
    // The name that was asked for.
    const std::string& GetBaseName() const { return m_BaseName; }
    bool MatchesName(std::string_view name) const { return name == m_Name || name == m_BaseName; }

    // What tells resources of one name apart. May hold any character, NUL too.
    virtual std::string BuildKey() const = 0;

protected:
    explicit vNEPassSystemResource(std::string_view name) : m_BaseName(name) {}
    vNEPassSystemResource(const vNEPassSystemResource&) = default;
    vNEPassSystemResource& operator=(const vNEPassSystemResource&) = default;
    ~vNEPassSystemResource() = default;

    void WriteName(vNEPassSystemJSONWriter& writer) const;
    static void WriteContext(vNEPassSystemJSONWriter& writer, vNEPassSystemContext context);

private:
    friend class vNEPassSystemNameRegistry;

    std::string m_Name;
    std::string m_BaseName;
};

struct vNEPassSystemTextureFileDesc {
    bool operator==(const vNEPassSystemTextureFileDesc&) const = default;

    std::string m_File;
    bool m_GenerateMips = false;
};

// A texture that the renderer loads from a file.
class vNEPassSystemTextureFile final : public vNEPassSystemResource {
public:
    vNEPassSystemTextureFile(std::string_view name, const vNEPassSystemTextureFileDesc& desc)
        : vNEPassSystemResource(name), m_Desc(desc) {}

    const vNEPassSystemTextureFileDesc& GetDesc() const { return m_Desc; }
    std::string BuildKey() const override;
    // Like those below, writes the members of the resource's entry into the object that the caller opened.
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    vNEPassSystemTextureFileDesc m_Desc;
};

struct vNEPassSystemBufferDesc {
    bool operator==(const vNEPassSystemBufferDesc&) const = default;

    uint32_t m_Kind = 0;   // only tells descriptions apart
    std::string m_Format;  // of an element
    uint32_t m_Size = 0;   // in bytes
    vNEPassSystemContext m_Context = vNEPassSystemContext::PassSystemRuntimePersistent;
    bool m_Unordered = false;
};

// A buffer that shaders read as a texture, or write when it is unordered.
class vNEPassSystemBuffer final : public vNEPassSystemResource {
public:
    vNEPassSystemBuffer(std::string_view name, const vNEPassSystemBufferDesc& desc)
        : vNEPassSystemResource(name), m_Desc(desc) {}

    const vNEPassSystemBufferDesc& GetDesc() const { return m_Desc; }
    std::string BuildKey() const override;
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    vNEPassSystemBufferDesc m_Desc;
};

struct vNEPassSystemUnorderedBufferDesc {
    bool operator==(const vNEPassSystemUnorderedBufferDesc&) const = default;

    uint32_t m_Size = 0;  // in bytes
};

// A buffer that shaders read and write, with the renderer's own context.
class vNEPassSystemUnorderedBuffer final : public vNEPassSystemResource {
public:
    vNEPassSystemUnorderedBuffer(std::string_view name, const vNEPassSystemUnorderedBufferDesc& desc)
        : vNEPassSystemResource(name), m_Desc(desc) {}

    const vNEPassSystemUnorderedBufferDesc& GetDesc() const { return m_Desc; }
    std::string BuildKey() const override;
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    vNEPassSystemUnorderedBufferDesc m_Desc;
};

// The structure through which ray-tracing passes find the scene's geometry. Any two are alike.
class vNEPassSystemAccelerationStructure final : public vNEPassSystemResource {
public:
    explicit vNEPassSystemAccelerationStructure(std::string_view name) : vNEPassSystemResource(name) {}

    std::string BuildKey() const override { return {}; }
    void Serialize(vNEPassSystemJSONWriter& writer) const;
};

struct vNEPassSystemDLSSDesc {
    bool operator==(const vNEPassSystemDLSSDesc&) const = default;

    uint32_t m_InputWidth = 0;
    uint32_t m_InputHeight = 0;
    uint32_t m_OutputWidth = 0;
    uint32_t m_OutputHeight = 0;
    uint32_t m_PerfoMode = 0;
    bool m_ExtraSharpness = false;
    bool m_HDRMode = false;
};

// An upscaling feature of the graphics device.
class vNEPassSystemDLSS final : public vNEPassSystemResource {
public:
    vNEPassSystemDLSS(std::string_view name, const vNEPassSystemDLSSDesc& desc)
        : vNEPassSystemResource(name), m_Desc(desc) {}

    const vNEPassSystemDLSSDesc& GetDesc() const { return m_Desc; }
    std::string BuildKey() const override;
    void Serialize(vNEPassSystemJSONWriter& writer) const;

private:
    vNEPassSystemDLSSDesc m_Desc;
};
