/*
 * Failure codes have the top bit set and so turn negative as int32_t: 0x80004005 becomes
 * -2147467259. S_FALSE is 1 and therefore counts as a success.
 */
#pragma once
#include <cstdint>

// Result codes of the host's interfaces: negative means failure.
using HRESULT = int32_t;

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005u);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057u);
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001u);
inline constexpr HRESULT E_UNEXPECTED = static_cast<HRESULT>(0x8000FFFFu);

constexpr bool SUCCEEDED(HRESULT code) {
    return code >= 0;
}
constexpr bool FAILED(HRESULT code) {
    return code < 0;
}
