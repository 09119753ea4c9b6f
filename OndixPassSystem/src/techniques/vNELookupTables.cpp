/*
 * Turns pictures whose tiles are the slices of a colour table into volume textures, and gives
 * passes the name of the result. _DeclareLookupTable looks for a table that was already made from
 * the same source and otherwise loads the picture, converts it and adds the volume under a free
 * name. What each table was made of is kept in a static map that outlasts the generator and the
 * frame, because a name alone doesn't identify the source. On failure an empty name comes back and
 * nothing is recorded.
 */
#include "techniques/vNELookupTables.h"

#include <Arbor/KelRurEffectData.h>
#include <Kiln/vResourceManager.h>
#include <OndixBase/vImageConverter.h>

#include <algorithm>
#include <cstring>
#include <map>

#include "model/vNEPassSystemJSONWriter.h"
#include "techniques/vNEComputedTextures.h"
#include "textures/vNETexture.h"

namespace {

// What a table was made of. Its name alone doesn't tell: several files lead to the same one, and the address
// of a texture that died can be given to another one.
struct vSource {
    // The flip isn't compared because it is part of the name already. A texture that died locks to
    // null and so can't match a living one at the same address.
    bool IsOf(const KelRurColorGradingLUTData& data) const {
        return m_Size == data.m_Size && m_TilesPerRow == data.m_TilesPerRow &&
               m_Texture.Lock() == data.m_Texture && (data.m_Texture || m_FileName == data.m_FileName);
    }

    uint32_t m_Size;
    int32_t m_TilesPerRow;
    ONK::vWeakPtr<IRurTexture> m_Texture;
    KelString m_FileName;  // doesn't count beside a texture
};

// Of the tables that the renderer's resource manager knows, by their names there.
std::map<std::string, vSource>& GetSources() {
    static std::map<std::string, vSource> s_Sources;
    return s_Sources;
}

// Files "a/b.png" and "a_b.png" both become "a_b_png_3DTextureGenerated", which is why sources are
// compared as well.
std::string GetTableName(const KelRurColorGradingLUTData& data) {
    std::string name;
    if (data.m_Texture) {
        name = "LUT_";
        vNEPassSystemJSONWriter::AppendPointer(name, data.m_Texture.Get());
    } else {
        name = data.m_FileName;
        std::ranges::replace_if(
            name, [](char c) { return c == '.' || c == '/' || c == '\\'; }, '_');
    }
    return name + "_3DTextureGenerated" + (data.m_FlipY ? "_FlipY" : "");
}

}  // namespace

std::string vNELookupTables::_DeclareLookupTable(const KelRurColorGradingLUTData& data) {
    // A table needs a source, a size and a number of tiles; a negative number is valid and means a
    // single row.
    if ((data.m_FileName.empty() && !data.m_Texture) || data.m_Size == 0 || data.m_TilesPerRow == 0) {
        return {};
    }
    // Passes know a table by its name, so one that was made of something else leaves the name to it.
    const std::string baseName = GetTableName(data);
    std::string name = baseName;
    vNEComputedTextures textures(m_Frame);
    // Tries the plain name, then ".1", ".2" and so on, until a name is free or its table has the
    // same source. A table without a recorded source is taken as it is.
    for (int number = 1; textures._Find(name); ++number) {
        const auto source = GetSources().find(name);
        if (source == GetSources().end() || source->second.IsOf(data)) {
            return textures._Declare(name);
        }
        name = baseName + "." + std::to_string(number);
    }
    if (!_MakeTable(name, data)) {
        return {};
    }
    // Assigns rather than only inserts: an entry can outlive its table, and the name now stands
    // for a new source.
    GetSources().insert_or_assign(name,
                                  vSource{data.m_Size, data.m_TilesPerRow, data.m_Texture, data.m_FileName});
    return textures._Declare(name);
}

bool vNELookupTables::_MakeTable(const std::string& name, const KelRurColorGradingLUTData& data) {
    const std::optional<vPicture> picture = _LoadPicture(data);
    if (!picture) {
        return false;
    }
    const vDataBlob texels = ConvertTiles(*picture, data);
    const uint32_t size = data.m_Size;
    // No texels means that the picture didn't fit. The volume keeps the picture's format, since
    // texels are only moved, never converted.
    return texels.GetSize() != 0 &&
           vNEComputedTextures(m_Frame)._Add(name,
                                             {vTexture::Type3D, picture->m_Desc.m_Format,
                                              vTexture::UsageDefault, size, size, size, 1, false},
                                             texels, name);
}

// A texture in memory wins over the file name. Negative results of the resource manager and the
// converter mean failure.
std::optional<vNELookupTables::vPicture> vNELookupTables::_LoadPicture(
    const KelRurColorGradingLUTData& data) {
    if (data.m_Texture) {
        const ONK::vSmartPtr<vTextureResource> resource = vNETexture_GetResource(data.m_Texture);
        const IRurTextureData texels = data.m_Texture->GetMipData(vTexture::kAll);
        if (!resource || !texels.m_data) {
            return {};
        }
        return vPicture{resource->GetDesc(), vDataBlob(texels.m_data, texels.m_DataSize)};
    }
    const vResourceManager* const manager = vResourceManager::GetInstance();
    const ONK::vRefPtr<vTextureWrapper> wrapper = vTextureWrapper::Create();
    std::string path;
    if (!manager || manager->FindResourceW("Texture", data.m_FileName.c_str(), path) < 0 ||
        vImageConverter::CreateTextureDescFromFile(wrapper, path.c_str(), false) < 0) {
        return {};
    }
    return vPicture{wrapper->GetDesc(), wrapper->GetTransferDesc().m_Data};
}

// Size 32 with 8 tiles per row makes 4 rows and needs a picture of at least 256 x 128; a negative
// tile count makes it one row of 1024 x 32. Lines of the picture must follow each other without
// padding.
vDataBlob vNELookupTables::ConvertTiles(const vPicture& picture, const KelRurColorGradingLUTData& data) {
    const vTexture::ResourceDesc& desc = picture.m_Desc;
    const vTextureFormat::Info& format = vTextureFormat::GetInfo(desc.m_Format);
    const uint64_t size = data.m_Size;
    const uint64_t columns = data.m_TilesPerRow < 0 ? size : static_cast<uint64_t>(data.m_TilesPerRow);
    // Block-compressed formats are refused because single lines of texels can't be copied out of
    // them.
    if (size == 0 || columns == 0 || format.m_Bytes == 0 || format.IsBlockCompressed()) {
        return {};
    }
    // Rounded up, so that a last row which isn't full still counts: 33 slices in rows of 8 need 5.
    const uint64_t rows = (size + columns - 1) / columns;
    const uint64_t pitch = uint64_t{desc.m_Width} * format.m_Bytes;
    // The width is checked before the division, so the pitch can't be 0 there. Dividing the byte
    // count avoids a product that could overflow.
    if (desc.m_Type != vTexture::Type2D || desc.m_Width < size * columns || desc.m_Height < size * rows ||
        picture.m_Texels.GetSize() / pitch < desc.m_Height) {
        return {};
    }
    const uint64_t lineSize = size * format.m_Bytes;
    vDataBlob texels(size * size * lineSize);
    uint8_t* line = texels.GetData();
    for (uint64_t slice = 0; slice < size; ++slice) {
        // With 8 columns of size 32, slice 10 starts at texel 2 * 32 = 64 of each line, in the
        // second row of tiles.
        const uint8_t* const column = picture.m_Texels.GetData() + slice % columns * lineSize;
        for (uint64_t i = 0; i < size; ++i, line += lineSize) {
            const uint64_t row = slice / columns * size + i;
            std::memcpy(line, column + (data.m_FlipY ? row : desc.m_Height - 1 - row) * pitch, lineSize);
        }
    }
    return texels;
}
