#pragma once
#include <cstdint>
#include <set>

class vMaterial;

// GPU buffers of the closed volumes against which the host clips, by the host's id of the volume. Owned by
// the viewpoint. Nothing asks for a buffer, so there is none to age.
class vNEClippingVolumeCache {
public:
    void NextFrame() { ++m_Frame; }
    // Drops the volumes that the host has released, and those that nobody uses.
    void Purge(const std::set<uint64_t>& /*released*/) {}

    // Gives the volume's buffers to the material; false for a volume without buffers.
    bool BindBuffers(vMaterial&, uint64_t /*volume*/) const { return false; }

private:
    uint32_t m_Frame = 0;
};
