#pragma once
#include <Arbor/KelStorageID.h>
#include <Arbor/KelVersion.h>
#include <Spindle/KelUnicodeString.h>

#include <cstdint>
#include <utility>
#include <vector>

// Texture coordinates under a name, by which a material asks for them.
class KelRurTextureCoordinateSet {
public:
    // Ready at load time.
    static const KelUnicodeString s_DefaultTCSet;
    static const KelUnicodeString s_LegacyUVSet;

    // Coordinates take three floats a vertex, whatever the dimension (1 to 4).
    KelRurTextureCoordinateSet(KelUnicodeString name, uint32_t dimension, std::vector<float> coordinates)
        : m_Name(std::move(name)), m_Dimension(dimension), m_Coordinates(std::move(coordinates)) {}

    const KelUnicodeString& GetName() const { return m_Name; }
    uint32_t GetDimension() const { return m_Dimension; }
    uint32_t GetVertexCount() const { return static_cast<uint32_t>(m_Coordinates.size() / 3); }
    // Null without vertices.
    const float* GetCoordinates() const { return m_Coordinates.empty() ? nullptr : m_Coordinates.data(); }

    // Two of the same version were made with the same coordinates.
    uint64_t GetVersion() const { return m_Version; }

    // The engine has its own copy.
    void FreeHostCopy() { std::vector<float>().swap(m_Coordinates); }

    uint32_t GetStorageID() const { return m_StorageID.Get(); }
    void SetStorageID(uint32_t id) { m_StorageID.Set(id); }

private:
    KelUnicodeString m_Name;
    uint32_t m_Dimension;
    KelStorageID m_StorageID{KelStorageID::eVertices};
    std::vector<float> m_Coordinates;
    uint64_t m_Version = KelMakeVersion();
};
