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
    enum Capability : std::uint32_t {
        eMaxTextureSize = 4,
        eMaxViewportSize = 20,
        eSparse = 69,
        eCurrentMemoryAvailable = 70,
        eMaxMemoryAvailable = 71,
    };

    // A negative code leaves the value as it was.
    std::int32_t GetCapability(std::uint32_t gpu, std::uint32_t capability, std::uint32_t& value) const;
    // Without a value the query fails.
    void SetCapability(std::uint32_t gpu, std::uint32_t capability, std::optional<std::uint32_t> value);

    enum Feature : std::uint32_t {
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
    bool IsFeatureSupported(std::uint32_t feature) const { return _Has(m_Features, feature); }
    void SetFeatureSupported(std::uint32_t feature, bool supported) { _Set(m_Features, feature, supported); }

    enum Algorithm : std::uint32_t {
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
    bool IsAlgorithmSupported(std::uint32_t algorithm) const { return _Has(m_Algorithms, algorithm); }
    void SetAlgorithmSupported(std::uint32_t algorithm, bool supported) {
        _Set(m_Algorithms, algorithm, supported);
    }

    // A negative code means unknown; the format then counts as unsupported.
    std::int32_t IsImageFormatSupported(std::uint32_t format, bool& supported) const;
    void SetImageFormatSupported(std::uint32_t format, std::optional<bool> supported);

    // Size to render at for a DLSS performance value. Width and height hold the wanted size and stay when no
    // other was set.
    void GetDLSSResolution(std::uint32_t performance, std::uint32_t one, std::uint32_t& width,
                           std::uint32_t& height) const;
    void SetDLSSResolution(std::uint32_t performance, std::uint32_t width, std::uint32_t height);

    std::uint32_t GetGraphicCardVendor() const { return m_Vendor; }
    void SetGraphicCardVendor(std::uint32_t vendor) { m_Vendor = vendor; }
    // never null
    static const char* ConvertVendorID(std::uint32_t vendor);

    void GetDriverVersion(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c, std::uint32_t& d) const;
    void SetDriverVersion(std::uint32_t a, std::uint32_t b, std::uint32_t c, std::uint32_t d);

    std::int32_t GetLinkedGPUState() const { return m_LinkedGPUState; }
    void SetLinkedGPUState(std::int32_t state) { m_LinkedGPUState = state; }

    // below 2: a mobile platform
    std::uint32_t GetMaxOpenGLVersionSupported() const { return m_MaxOpenGLVersion; }
    void SetMaxOpenGLVersionSupported(std::uint32_t version) { m_MaxOpenGLVersion = version; }

    void GetAvailableGPU(const vGPURecord*& list, std::int32_t& count) const;
    // The caller keeps the list; null and a count of 0 or less are answers too.
    void SetAvailableGPU(const vGPURecord* list, std::int32_t count);

private:
    static constexpr bool _Has(std::uint64_t set, std::uint32_t number) {
        return number < 64 && (set >> number & 1) != 0;
    }
    static void _Set(std::uint64_t& set, std::uint32_t number, bool value);

    std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> m_Capabilities{
        {{0, eMaxTextureSize}, 16384},
        {{0, eMaxViewportSize}, 16384},
        {{0, eSparse}, 2048},
        {{0, eCurrentMemoryAvailable}, 4u << 20},  // KiB
        {{0, eMaxMemoryAvailable}, 4u << 20},      // KiB
    };
    std::uint64_t m_Features =
        1u << eNonPowerOfTwoTextures | 1u << eBlockCompressedTextures | 1u << eShortIndices;
    std::uint64_t m_Algorithms = 1u << eShadowMaps | 1u << eMobileMultisampling |
                                 1u << eOrderIndependentTransparency | 1u << eDecals |
                                 1u << eMultiColorCapping | 1u << eTransparentDepth;
    std::map<std::uint32_t, bool> m_ImageFormats{{46, true}, {48, true}};
    std::map<std::uint32_t, std::pair<std::uint32_t, std::uint32_t>> m_DLSSResolutions;
    std::uint32_t m_Vendor = 1;
    std::uint32_t m_DriverVersion[4] = {1, 0, 0, 0};
    std::int32_t m_LinkedGPUState = 0;
    std::uint32_t m_MaxOpenGLVersion = 6;
    vGPURecord m_OwnGPU{"Ondix software device"};
    const vGPURecord* m_GPUs = &m_OwnGPU;
    std::int32_t m_GPUCount = 1;
};
