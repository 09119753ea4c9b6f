#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "Anvil/vSingleton.h"

// One graphics card of the machine.
struct vGPURecord {
    std::string m_Name;
};

// Tells what the graphics hardware can do. Owned by the rasterizer's life cycle. Every answer can be set,
// also before the engine starts: create the instance first, the start then keeps it.
class vCapabilitiesManager : public vSingleton<vCapabilitiesManager> {
public:
    enum Capability : uint32_t {
        eMaxTextureSize = 4,
        eMaxViewportSize = 20,
        eSparse = 69,
        eCurrentMemoryAvailable = 70,
        eMaxMemoryAvailable = 71,
    };

    // A negative code leaves the value as it was.
    int32_t GetCapability(uint32_t gpu, uint32_t capability, uint32_t& value) const;
    // Without a value the query fails.
    void SetCapability(uint32_t gpu, uint32_t capability, std::optional<uint32_t> value);

    enum Feature : uint32_t {
        eNonPowerOfTwoTextures = 3,
        eBlockCompressedTextures = 4,
        eShortIndices = 8,
        eContextNeverLost = 9,
        eOcclusionCullingWithSLI = 24,
        eCopyFromExternalGLContext = 25,
        eBindlessTexturesARB = 33,
        eBindlessTexturesNV = 34,
        eVariableRateShading = 40,
        eExternalMemoryObjects = 45,
        eDLSS = 47,
    };
    bool IsFeatureSupported(uint32_t feature) const { return _Has(m_Features, feature); }
    void SetFeatureSupported(uint32_t feature, bool supported) { _Set(m_Features, feature, supported); }

    enum Algorithm : uint32_t {
        eShadowMaps = 0,
        eMobileMultisampling = 1,
        eOcclusionCulling = 3,
        eOrderIndependentTransparency = 4,
        eDecals = 5,
        eMultiColorCapping = 6,
        eTransparentDepth = 7,
        eSinglePassStereo = 8,
        eRayTracing = 9,
        eDLSSAlgorithm = 10,
    };
    bool IsAlgorithmSupported(uint32_t algorithm) const { return _Has(m_Algorithms, algorithm); }
    void SetAlgorithmSupported(uint32_t algorithm, bool supported) {
        _Set(m_Algorithms, algorithm, supported);
    }

    // A negative code means unknown; the format then counts as unsupported.
    int32_t IsImageFormatSupported(uint32_t format, bool& supported) const;
    void SetImageFormatSupported(uint32_t format, std::optional<bool> supported);

    // Size to render at for a DLSS performance value. Width and height hold the wanted size and stay when no
    // other was set.
    void GetDLSSResolution(uint32_t performance, uint32_t one, uint32_t& width, uint32_t& height) const;
    void SetDLSSResolution(uint32_t performance, uint32_t width, uint32_t height);

    uint32_t GetGraphicCardVendor() const { return m_Vendor; }
    void SetGraphicCardVendor(uint32_t vendor) { m_Vendor = vendor; }
    // never null
    static const char* ConvertVendorID(uint32_t vendor);

    void GetDriverVersion(uint32_t& a, uint32_t& b, uint32_t& c, uint32_t& d) const;
    void SetDriverVersion(uint32_t a, uint32_t b, uint32_t c, uint32_t d);

    int32_t GetLinkedGPUState() const { return m_LinkedGPUState; }
    void SetLinkedGPUState(int32_t state) { m_LinkedGPUState = state; }

    // below 2: a mobile platform
    uint32_t GetMaxOpenGLVersionSupported() const { return m_MaxOpenGLVersion; }
    void SetMaxOpenGLVersionSupported(uint32_t version) { m_MaxOpenGLVersion = version; }

    void GetAvailableGPU(const vGPURecord*& list, int32_t& count) const;
    // The caller keeps the list; null and a count of 0 or less are answers too.
    void SetAvailableGPU(const vGPURecord* list, int32_t count);

private:
    static constexpr bool _Has(uint64_t set, uint32_t number) {
        return number < 64 && (set >> number & 1) != 0;
    }
    static void _Set(uint64_t& set, uint32_t number, bool value);

    std::map<std::pair<uint32_t, uint32_t>, uint32_t> m_Capabilities{
        {{0, eMaxTextureSize}, 16384},
        {{0, eMaxViewportSize}, 16384},
        {{0, eSparse}, 2048},
        {{0, eCurrentMemoryAvailable}, 4u << 20},  // KiB
        {{0, eMaxMemoryAvailable}, 4u << 20},      // KiB
    };
    uint64_t m_Features = 1u << eNonPowerOfTwoTextures | 1u << eBlockCompressedTextures | 1u << eShortIndices;
    // Without eTransparentDepth: programs of the software device write no images. Without eDecals: they need
    // no maps and no further passes for them.
    uint64_t m_Algorithms = 1u << eShadowMaps | 1u << eMobileMultisampling |
                            1u << eOrderIndependentTransparency | 1u << eMultiColorCapping;
    std::map<uint32_t, bool> m_ImageFormats{{46, true}, {48, true}};
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> m_DLSSResolutions;
    uint32_t m_Vendor = 1;
    uint32_t m_DriverVersion[4] = {1, 0, 0, 0};
    int32_t m_LinkedGPUState = 0;
    uint32_t m_MaxOpenGLVersion = 6;
    vGPURecord m_OwnGPU{"Ondix software device"};
    const vGPURecord* m_GPUs = &m_OwnGPU;
    int32_t m_GPUCount = 1;
};
