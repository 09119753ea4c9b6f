#pragma once
#include <concepts>
#include <cstddef>
#include <cstdint>

class vNEViewpointRenderData;
class vTextureResource;

// What the renderer asks of a viewpoint's render data. The data's class implements it.
class vRenderDataReader {
public:
    // Whether passes with "SkipFlag" bit + 1 are left out.
    virtual bool IsPassSkipped(uint32_t bit) const = 0;
    // The named value of a material parameter: a texture for type 8, else the address of its bytes.
    virtual bool FindDataSource(uint32_t hash, uint32_t& type, const void*& value,
                                vTextureResource*& texture) const = 0;

protected:
    ~vRenderDataReader() = default;
};

// Pointer to a viewpoint's render data, usable without knowing their class. The data belong to the viewpoint,
// or to the culled frame that copied them.
class vRenderDataRef {
public:
    vRenderDataRef() = default;
    vRenderDataRef(std::nullptr_t) {}
    // Only where the class is known: it keeps the reader beside the pointer.
    template <std::same_as<vNEViewpointRenderData> Data>
    vRenderDataRef(Data* data) : m_Data(data), m_Reader(data) {}
    // A reader alone, for those who have no viewpoint.
    vRenderDataRef(std::nullptr_t, const vRenderDataReader* reader) : m_Reader(reader) {}

    vNEViewpointRenderData* operator->() const { return m_Data; }
    vNEViewpointRenderData& operator*() const { return *m_Data; }
    vNEViewpointRenderData* Get() const { return m_Data; }
    explicit operator bool() const { return m_Data != nullptr; }
    bool operator==(std::nullptr_t) const { return m_Data == nullptr; }

    const vRenderDataReader* GetReader() const { return m_Reader; }

private:
    vNEViewpointRenderData* m_Data = nullptr;
    const vRenderDataReader* m_Reader = nullptr;
};
