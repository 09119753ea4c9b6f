#pragma once
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelReference.h>
#include <Arbor/KelSupport.h>
#include <Kiln/vTextureResource.h>
#include <OndixKernel/vPointers.h>
#include <Plinth/RurComputeBaseProgram.h>

#include <cstdint>
#include <memory>
#include <span>

// Fills the slices of a light-profile map, which owns it, on the GPU. What it needs for that it makes when
// there is something to copy: few scenes have profiles in textures. Main thread.
class vNELightProfileCopier {
public:
    // False, with a report, while the host lacks what the copies need.
    bool Prepare();

    // These work once everything is prepared; false when the map can't be written.

    // Copies the first slices of one map to the same place in another.
    bool CopySlices(vTextureResource& source, vTextureResource& map, uint32_t count);
    // Copies each texture into a slice of its own.
    bool CopyTextures(std::span<const ONK::vSmartPtr<vTextureResource>> textures, vTextureResource& map,
                      uint32_t firstSlice);

private:
    void _Run(RurComputeBaseProgram& program, const char* sourceName, vTextureResource& source,
              uint32_t firstSlice);

    // A surface of the host's in whose frames the programs run.
    KelReference<Kel3DViewpoint> m_CSViewpoint;
    KelReference<KelSupport> m_CSSupport;
    std::unique_ptr<RurComputeBaseProgram> m_CSSingleSlice;
    std::unique_ptr<RurComputeBaseProgram> m_CSMultiSlices;
};
