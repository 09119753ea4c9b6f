#pragma once

// The maps into which the clipping sections or the clipping volumes of a frame are drawn before the
// materials inside them sample them. The viewpoint owns one set for each of the two kinds. No section draws
// a map, so there is nothing to keep from frame to frame.
class vNEClipMapLayers {
public:
    // Names of the texture and of the data beside it in the materials; texts of the program.
    vNEClipMapLayers(const char* textureName, const char* dataName)
        : m_TextureName(textureName), m_DataName(dataName) {}
    vNEClipMapLayers(const vNEClipMapLayers&) = delete;
    vNEClipMapLayers& operator=(const vNEClipMapLayers&) = delete;

    // Starts a frame.
    void Reset() {}
    void ReleaseGPUData() {}

    const char* GetTextureName() const { return m_TextureName; }
    const char* GetDataName() const { return m_DataName; }

private:
    const char* const m_TextureName;
    const char* const m_DataName;
};
