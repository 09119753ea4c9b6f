#pragma once
#include <Anvil/vTexture.h>

#include <optional>

#include "generation/vNEGenerator.h"

struct KelRurColorGradingLUTData;

// Makes the volumes in which colours are looked up, from pictures that show their slices as tiles.
class vNELookupTables final : public vNEGenerator {
public:
    // A picture in memory. Its texels may be shared with their owner.
    struct vPicture {
        vTexture::ResourceDesc m_Desc;
        vDataBlob m_Texels;
    };

    using vNEGenerator::vNEGenerator;

    // The name for passes; empty when the picture is missing or doesn't hold such a table.
    std::string _DeclareLookupTable(const KelRurColorGradingLUTData& data);

    // The texels of the volume, slice by slice. No bytes when the picture doesn't hold them all.
    static vDataBlob ConvertTiles(const vPicture& picture, const KelRurColorGradingLUTData& data);

private:
    static std::optional<vPicture> _LoadPicture(const KelRurColorGradingLUTData& data);
    bool _MakeTable(const std::string& name, const KelRurColorGradingLUTData& data);
};
