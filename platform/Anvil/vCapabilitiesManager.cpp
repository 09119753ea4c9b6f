#include "Anvil/vCapabilitiesManager.h"

#include <algorithm>
#include <iterator>

#include "Anvil/vSingletonDefinition.h"
#include "Windows/HResult.h"

template class vSingleton<vCapabilitiesManager>;

std::int32_t vCapabilitiesManager::GetCapability(std::uint32_t gpu, std::uint32_t capability,
                                                 std::uint32_t& value) const {
    const auto found = m_Capabilities.find({gpu, capability});
    if (found == m_Capabilities.end()) {
        return E_INVALIDARG;
    }
    value = found->second;
    return S_OK;
}

void vCapabilitiesManager::SetCapability(std::uint32_t gpu, std::uint32_t capability,
                                         std::optional<std::uint32_t> value) {
    if (value) {
        m_Capabilities[{gpu, capability}] = *value;
    } else {
        m_Capabilities.erase({gpu, capability});
    }
}

std::int32_t vCapabilitiesManager::IsImageFormatSupported(std::uint32_t format, bool& supported) const {
    const auto found = m_ImageFormats.find(format);
    if (found == m_ImageFormats.end()) {
        return E_INVALIDARG;
    }
    supported = found->second;
    return S_OK;
}

void vCapabilitiesManager::SetImageFormatSupported(std::uint32_t format, std::optional<bool> supported) {
    if (supported) {
        m_ImageFormats[format] = *supported;
    } else {
        m_ImageFormats.erase(format);
    }
}

void vCapabilitiesManager::GetDLSSResolution(std::uint32_t performance, std::uint32_t, std::uint32_t& width,
                                             std::uint32_t& height) const {
    const auto found = m_DLSSResolutions.find(performance);
    if (found != m_DLSSResolutions.end()) {
        width = found->second.first;
        height = found->second.second;
    }
}

void vCapabilitiesManager::SetDLSSResolution(std::uint32_t performance, std::uint32_t width,
                                             std::uint32_t height) {
    m_DLSSResolutions[performance] = {width, height};
}

const char* vCapabilitiesManager::ConvertVendorID(std::uint32_t vendor) {
    return vendor == 1 ? "Ondix" : "Unknown";
}

void vCapabilitiesManager::GetDriverVersion(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c,
                                            std::uint32_t& d) const {
    a = m_DriverVersion[0];
    b = m_DriverVersion[1];
    c = m_DriverVersion[2];
    d = m_DriverVersion[3];
}

void vCapabilitiesManager::SetDriverVersion(std::uint32_t a, std::uint32_t b, std::uint32_t c,
                                            std::uint32_t d) {
    const std::uint32_t version[] = {a, b, c, d};
    std::copy(std::begin(version), std::end(version), m_DriverVersion);
}

void vCapabilitiesManager::GetAvailableGPU(const vGPURecord*& list, std::int32_t& count) const {
    list = m_GPUs;
    count = m_GPUCount;
}

void vCapabilitiesManager::SetAvailableGPU(const vGPURecord* list, std::int32_t count) {
    m_GPUs = list;
    m_GPUCount = count;
}

void vCapabilitiesManager::_Set(std::uint64_t& set, std::uint32_t number, bool value) {
    if (number >= 64) {
        return;
    }
    const std::uint64_t bit = std::uint64_t{1} << number;
    set = value ? set | bit : set & ~bit;
}
