#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/KelReference.h>
#include <Easel/KelPixelImage.h>

#include <map>
#include <string>

// A picture of the host that is a texture already.
class KelRurImage : public KelBaseUnknown {
public:
    explicit KelRurImage(IRurTexturePtr texture) : m_Texture(std::move(texture)) {}

    const IRurTexturePtr& GetTexture() const { return m_Texture; }

private:
    IRurTexturePtr m_Texture;
};

// The host's images by name. Main thread.
class KelPixelImageManager {
public:
    static KelPixelImageManager* GetInstance();

    // Called once in every upload step.
    void Update() {}

    // Null for an unknown name. The manager keeps its reference.
    KelPixelImage* GetImage(const char* name) const;
    // With one reference for the caller; null for an unknown name.
    KelRurImage* GetRurImage(const char* name) const;
    // Each keeps a reference.
    void AddImage(const char* name, KelPixelImage* image) {
        m_Images[name] = KelReference<KelPixelImage>(image);
    }
    void AddRurImage(const char* name, KelRurImage* image) {
        m_RurImages[name] = KelReference<KelRurImage>(image);
    }
    void Clear();

private:
    std::map<std::string, KelReference<KelPixelImage>> m_Images;
    std::map<std::string, KelReference<KelRurImage>> m_RurImages;
};
