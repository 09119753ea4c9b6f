/*
 * Holds the answers about the graphics hardware: setters change them, queries only read them.
 * Capabilities and image formats live in maps. A query for an entry that isn't there returns
 * E_INVALIDARG and leaves the output alone, and setting an empty optional erases the entry, so
 * that later queries fail that way.
 */
#include "Anvil/vCapabilitiesManager.h"

#include <algorithm>
#include <iterator>

#include "Anvil/vSingletonDefinition.h"
#include "Windows/HResult.h"

template class vSingleton<vCapabilitiesManager>;

int32_t vCapabilitiesManager::GetCapability(uint32_t gpu, uint32_t capability, uint32_t& value) const {
    const auto found = m_Capabilities.find({gpu, capability});
    if (found == m_Capabilities.end()) {
        return E_INVALIDARG;
    }
    value = found->second;
    return S_OK;
}

void vCapabilitiesManager::SetCapability(uint32_t gpu, uint32_t capability, std::optional<uint32_t> value) {
    if (value) {
        m_Capabilities[{gpu, capability}] = *value;
    } else {
        m_Capabilities.erase({gpu, capability});
    }
}

int32_t vCapabilitiesManager::IsImageFormatSupported(uint32_t format, bool& supported) const {
    const auto found = m_ImageFormats.find(format);
    if (found == m_ImageFormats.end()) {
        return E_INVALIDARG;
    }
    supported = found->second;
    return S_OK;
}

void vCapabilitiesManager::SetImageFormatSupported(uint32_t format, std::optional<bool> supported) {
    if (supported) {
        m_ImageFormats[format] = *supported;
    } else {
        m_ImageFormats.erase(format);
    }
}

// The unnamed parameter and the wanted size take no part in the lookup: a performance value has
// one size for all of them.
void vCapabilitiesManager::GetDLSSResolution(uint32_t performance, uint32_t, uint32_t& width,
                                             uint32_t& height) const {
    const auto found = m_DLSSResolutions.find(performance);
    if (found != m_DLSSResolutions.end()) {
        width = found->second.first;
        height = found->second.second;
    }
}

void vCapabilitiesManager::SetDLSSResolution(uint32_t performance, uint32_t width, uint32_t height) {
    m_DLSSResolutions[performance] = {width, height};
}

const char* vCapabilitiesManager::ConvertVendorID(uint32_t vendor) {
    return vendor == 1 ? "Ondix" : "Unknown";
}

void vCapabilitiesManager::GetDriverVersion(uint32_t& a, uint32_t& b, uint32_t& c, uint32_t& d) const {
    a = m_DriverVersion[0];
    b = m_DriverVersion[1];
    c = m_DriverVersion[2];
    d = m_DriverVersion[3];
}

void vCapabilitiesManager::SetDriverVersion(uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    const uint32_t version[] = {a, b, c, d};
    std::copy(std::begin(version), std::end(version), m_DriverVersion);
}

void vCapabilitiesManager::GetAvailableGPU(const vGPURecord*& list, int32_t& count) const {
    list = m_GPUs;
    count = m_GPUCount;
}

// Replaces the built-in list of one card. Only the pointer is stored, so the records must stay in
// place while queries can hand them out.
void vCapabilitiesManager::SetAvailableGPU(const vGPURecord* list, int32_t count) {
    m_GPUs = list;
    m_GPUCount = count;
}

void vCapabilitiesManager::_Set(uint64_t& set, uint32_t number, bool value) {
    // Larger numbers are dropped, since a shift by 64 or more is undefined; _Has answers false for
    // them.
    if (number >= 64) {
        return;
    }
    // The one needs 64 bits because features go beyond 31, such as eDLSS with 47.
    const uint64_t bit = uint64_t{1} << number;
    set = value ? set | bit : set & ~bit;
}
