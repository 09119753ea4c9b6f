#pragma once
#include <cstdint>
#include <map>
#include <unordered_set>

#include "Anvil/vSingleton.h"

// Reads back the identifiers of the elements in a rectangle of a viewpoint's picture. The context is the
// address of the host's viewpoint, a key that is never dereferenced. Owned by the rasterizer's life cycle.
class vGPUIDManager : public vSingleton<vGPUIDManager> {
public:
    // Adds the context's identifiers. False when nothing was drawn for the context.
    bool GetReadbackOutput(const void* context, std::unordered_set<uint32_t>& ids, int32_t x0, int32_t y0,
                           int32_t x1, int32_t y1) const;
    void CleanUp(const void* context) { m_Ids.erase(context); }

    void SetReadbackOutput(const void* context, std::unordered_set<uint32_t> ids);

private:
    std::map<const void*, std::unordered_set<uint32_t>> m_Ids;
};
