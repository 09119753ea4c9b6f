#pragma once
#include <Easel/KelPixelImage.h>
#include <Spindle/KelString.h>

// A pixel image that is used as a texture. It remembers the engine texture that was made from it.
class KelTexturePixelImage : public KelPixelImage {
public:
    using KelPixelImage::KelPixelImage;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Key of the engine texture; 0: none yet.
    uint32_t GetStorageID() const { return m_StorageID; }
    void SetStorageID(uint32_t id) { m_StorageID = id; }
    // The texture was made from other pixels.
    void OnPixelsChanged() override { m_StorageID = 0; }

    // Images registered by the host under a name. The answer comes with one reference, or is null.
    static KelTexturePixelImage* GetImageFromList(const char* name);
    // Keeps a reference; null takes the name away.
    static void RegisterImage(const char* name, KelTexturePixelImage* image);

    // The file that the image came from, or null.
    const char* GetPath() const { return m_Path.empty() ? nullptr : m_Path.c_str(); }
    void SetPath(const char* path) { m_Path = path; }
    // Images with mipmaps and cube images can't be used everywhere.
    bool IsUnsupportedType() const { return m_UnsupportedType; }
    void SetUnsupportedType(bool unsupported) { m_UnsupportedType = unsupported; }

private:
    uint32_t m_StorageID = 0;
    KelString m_Path;
    bool m_UnsupportedType = false;
};
