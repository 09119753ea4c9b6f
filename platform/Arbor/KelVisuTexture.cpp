/*
 * Stores a texture's size, format and option, and links its class to KelVizBaseIUnknown for
 * run-time type checks.
 */
#include <Arbor/KelVisuTexture.h>

KelVisuTexture::KelVisuTexture(uint32_t width, uint32_t height, KelTextureFormat format, int option)
    : m_Width(width), m_Height(height), m_Format(format), m_Option(option) {}

const KelMetaClass* KelVisuTexture::MetaObject() {
    static const KelMetaClass meta("KelVisuTexture", KelVizBaseIUnknown::MetaObject());
    return &meta;
}
