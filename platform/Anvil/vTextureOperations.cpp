/*
 * Carries out clears, blits, mip generation and the reading of depth surfaces on textures that
 * callers name by handle. Each texture operation looks up its texture, refuses what doesn't fit,
 * and then holds the texture's mutex while it touches texels or surfaces. Beside its stored
 * depths, a depth texture can have surfaces, which hold a finer depth and its slopes for a texel.
 * A surface counts only while its age matches that of its layer and it belongs to the stored
 * depth, so clears and blits must keep both in step.
 */
#include <Anvil/vGraphicsBuffer.h>
#include <Anvil/vGraphicsTexture.h>
#include <Anvil/vHandleTable.h>
#include <Anvil/vParallel.h>
#include <Anvil/vTexelFloats.h>
#include <Anvil/vTextureOperations.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

namespace {

// Null both for an unknown handle and for a format that the codec can't handle, so callers need
// one test for both. The shared pointer keeps the texture alive for the whole operation.
std::shared_ptr<vGraphicsTexture> FindTexture(uint32_t handle) {
    auto texture = GetHandleTable<vGraphicsTexture>().Find(handle);
    return texture != nullptr && vTexelCodec::IsSupported(texture->GetDesc().m_Format) ? texture : nullptr;
}

// Calls `clear` for each layer; false when there is none.
template <class ClearLayer>
bool ClearLayers(vGraphicsTexture& texture, uint32_t level, uint32_t layer, const ClearLayer& clear) {
    // A level that doesn't exist has 0 layers, so the range test below refuses it without a test
    // of its own.
    const uint64_t layers = vTexture::GetLevelExtent(texture.GetDesc(), level).m_Layers;
    // In 64 bits, so that first + 1 can't wrap. Of 6 layers, layer 5 gives the range 5 to 6, while
    // layer 6 gives an end of 7 and is refused.
    const uint64_t first = layer == vTexture::kAll ? 0 : layer;
    const uint64_t end = layer == vTexture::kAll ? layers : first + 1;
    if (first >= end || end > layers) {
        return false;
    }
    for (uint64_t i = first; i < end; ++i) {
        clear(i);
    }
    // Reported once for all layers, and not at all when nothing was cleared. The callers hold the
    // lock.
    texture.OnTexelsChanged();
    return true;
}

// The depths or the stencil alone: the other one's bytes stay.
void FillPart(const vTexelImage& image, const vTexel& texel, bool isDepth) {
    // Enough for the largest depth format, D32F_S8 with 8 bytes. The texel is encoded once, and
    // then single bytes of it are spread over the image.
    std::array<uint8_t, 8> bytes;
    vTexelCodec::Encode(image.m_Format, &texel, 1, bytes.data());
    const uint64_t size = vTextureFormat::GetInfo(image.m_Format).m_Bytes;
    const uint64_t end = size * image.m_Width * image.m_Height;
    const uint32_t stencilByte = vTexelCodec::GetStencilByte(image.m_Format);
    // Writes one byte of the texel into every texel. As rows are packed, one loop with the texel
    // size as its step runs through the whole image.
    const auto fill = [&](uint64_t byte) {
        for (const uint8_t value = bytes[byte]; byte < end; byte += size) {
            image.m_Texels[byte] = value;
        }
    };
    if (isDepth) {
        // A stencil byte of 0 means that the format has no stencil, so all bytes are depth. With
        // the stencil at byte 3, bytes 0 to 2 are filled.
        for (uint64_t byte = 0; byte < (stencilByte != 0 ? stencilByte : size); ++byte) {
            fill(byte);
        }
    } else if (stencilByte != 0) {
        fill(stencilByte);
    }
}

// Turns a region into a zone that keeps the promise of vTexelZone: not empty and inside the image.
// A side of kAll reaches to the edge; nullopt means that the region doesn't fit or that its level
// or layer doesn't exist.
std::optional<vTexelZone> GetZone(const vGraphicsTexture& texture, const vTextureOperations::Region& region) {
    const vTexture::LevelExtent extent = vTexture::GetLevelExtent(texture.GetDesc(), region.m_Level);
    if (region.m_Layer >= extent.m_Layers || region.m_X >= extent.m_Width || region.m_Y >= extent.m_Height) {
        return std::nullopt;
    }
    // The start was checked above, so this can't go below zero. Comparing sizes with what is left
    // avoids the sum of start and size, which could wrap: from texel 10 of 64, a width of 54 fits
    // and 55 doesn't.
    const uint32_t widthLeft = extent.m_Width - region.m_X;
    const uint32_t heightLeft = extent.m_Height - region.m_Y;
    const vTexelZone zone{region.m_X, region.m_Y,
                          region.m_Width == vTexture::kAll ? widthLeft : region.m_Width,
                          region.m_Height == vTexture::kAll ? heightLeft : region.m_Height};
    const bool isInside =
        zone.m_Width != 0 && zone.m_Width <= widthLeft && zone.m_Height != 0 && zone.m_Height <= heightLeft;
    return isInside ? std::optional(zone) : std::nullopt;
}

// True just for a zone that covers the only image of level 0. A smaller level is shorter on at
// least one side and doesn't match.
bool IsWhole(const vGraphicsTexture& texture, const vTexelZone& zone) {
    const vTexture::ResourceDesc& desc = texture.GetDesc();
    return vTexture::GetLevelExtent(desc, 0).m_Layers == 1 && zone.m_Width == desc.m_Width &&
           zone.m_Height == desc.m_Height;
}

// Of the source's texels the nearest one to a texel of a scaled zone, on one axis.
struct NearestTexel {
    // Going from 3 texels to 2, texel 0 has its middle at 0.75 and takes source texel 0 with a way
    // of 0.25; texel 1 has its middle at 2.25 and takes source texel 2 with a way of -0.25.
    NearestTexel(uint32_t index, uint32_t count, uint32_t sourceCount)
        : m_Index(vTexelImages::FindNearest(index, count, sourceCount)),
          m_Way((index + 0.5) * sourceCount / count - (m_Index + 0.5)) {}

    // Must stay declared before m_Way, whose initializer reads it.
    uint32_t m_Index;
    double m_Way;  // from its middle to that of the zone's texel, in texels of the source
};

// After the depths of a zone were copied, each from the nearest texel. Surfaces that were scaled lie where
// the middle of their new texel meets them.
void CopySurfaces(vGraphicsTexture& source, const vTextureOperations::Region& from,
                  const vTexelZone& fromZone, vGraphicsTexture& target, const vTextureOperations::Region& to,
                  const vTexelZone& toZone) {
    const vSurfaceTexel* const read = source.GetSurfaces(from.m_Level, from.m_Layer, false);
    vSurfaceTexel* const written =
        read != nullptr ? target.GetSurfaces(to.m_Level, to.m_Layer, true) : nullptr;
    if (written == nullptr) {
        return;
    }
    const uint8_t age = source.GetSurfaceAge(from.m_Layer);
    const uint8_t newAge = target.GetSurfaceAge(to.m_Layer);
    // Ages are bytes that wrap. Adding this difference turns the source's current age into the
    // target's and keeps outdated surfaces outdated: from age 250 to 3 it is 9, so 250 becomes 3
    // and 248 becomes 1.
    const auto younger = static_cast<uint8_t>(newAge - age);
    const auto getRow = [](auto* surfaces, const vGraphicsTexture& texture, const vTexelZone& zone,
                           uint32_t y) {
        return surfaces + uint64_t{zone.m_Y + y} * texture.GetDesc().m_Width + zone.m_X;
    };
    // Texels of the source per texel of the target. Slopes grow by the same factor, as one step in
    // the target covers that many in the source: 2 when a side is halved.
    const float scaleX = static_cast<float>(fromZone.m_Width) / static_cast<float>(toZone.m_Width);
    const float scaleY = static_cast<float>(fromZone.m_Height) / static_cast<float>(toZone.m_Height);
    const bool isScaled = scaleX != 1 || scaleY != 1;
    std::vector<NearestTexel> columns;
    // Every row uses the same columns, so they are worked out once. Without scaling the list stays
    // empty and x is used directly.
    for (uint32_t x = 0; x < toZone.m_Width && isScaled; ++x) {
        columns.emplace_back(x, toZone.m_Width, fromZone.m_Width);
    }
    vParallel::RunRows(toZone.m_Width, toZone.m_Height, [&](uint32_t first, uint32_t end) {
        for (uint32_t y = first; y < end; ++y) {
            const NearestTexel row(y, toZone.m_Height, fromZone.m_Height);
            const vSurfaceTexel* const nearest = getRow(read, source, fromZone, row.m_Index);
            vSurfaceTexel* const copied = getRow(written, target, toZone, y);
            for (uint32_t x = 0; x < toZone.m_Width; ++x) {
                const vSurfaceTexel& surface = nearest[isScaled ? columns[x].m_Index : x];
                const bool isCurrent = surface.m_Age == age;
                // An outdated source surface must still overwrite a current one in the target,
                // which would otherwise seem to describe the new depth. When both are outdated
                // there is nothing to replace.
                if (!isCurrent && copied[x].m_Age != newAge) {
                    continue;  // as in most of the background, whose memory stays untouched
                }
                copied[x] = surface;
                copied[x].m_Age = static_cast<uint8_t>(surface.m_Age + younger);
                if (isScaled && isCurrent) {
                    const vSurfaceTexel::Slopes& slopes = surface.m_Slopes;
                    // The middle of the new texel is rarely that of the source texel, so the depth
                    // is taken from the surface at that offset. Copies without scaling keep their
                    // place unchanged.
                    copied[x].m_Place = vSurfaceTexel::ToPlace(surface.GetDepth(columns[x].m_Way, row.m_Way));
                    copied[x].m_Slopes = {slopes.GetX() * scaleX, slopes.GetY() * scaleY, slopes.IsBare()};
                }
            }
        }
    });
}

}  // namespace

bool vTextureOperations::Clear(uint32_t handle, uint32_t level, uint32_t layer,
                               const std::array<float, 4>& rgba) {
    const auto texture = FindTexture(handle);
    if (texture == nullptr || vTextureFormat::GetInfo(texture->GetDesc().m_Format).IsDepth()) {
        return false;
    }
    // The lock covers the comparison with the last clear as well as the fill, so no other holder
    // of it can change the texels in between.
    const std::lock_guard lock(texture->m_Mutex);
    // Each frame clears targets that only some of its effects draw to.
    vGraphicsTexture::Clear clear = {level, layer, rgba, texture->GetVersion()};
    // Same level, layer, color and version: the texels still hold this color, so there is nothing
    // to fill.
    if (texture->m_LastClear == clear) {
        return true;
    }
    const bool isDone = ClearLayers(*texture, level, layer, [&](uint64_t i) {
        vTexelImages::Fill(texture->GetImage(level, i), {rgba[0], rgba[1], rgba[2], rgba[3]});
    });
    // Read again after the fill, so that the remembered clear goes with the state it left behind.
    // A failed clear is forgotten instead.
    clear.m_Version = texture->GetVersion();
    texture->m_LastClear = isDone ? std::optional(clear) : std::nullopt;
    return isDone;
}

// The counterpart for depth formats; each of the two overloads refuses the formats of the other.
bool vTextureOperations::Clear(uint32_t handle, uint32_t level, uint32_t layer, std::optional<float> depth,
                               std::optional<uint8_t> stencil) {
    const auto texture = FindTexture(handle);
    if (texture == nullptr || !vTextureFormat::GetInfo(texture->GetDesc().m_Format).IsDepth()) {
        return false;
    }
    const std::lock_guard lock(texture->m_Mutex);
    return ClearLayers(*texture, level, layer, [&](uint64_t i) {
        // Surfaces are read from level 0, so clearing the depths of a smaller level doesn't
        // concern them.
        if (depth && level == 0) {
            texture->OnDepthCleared(i);
        }
        const vTexelImage image = texture->GetImage(level, i);
        // The defaults just complete the texel for encoding. When one part isn't given, FillPart
        // leaves its bytes as they are.
        const vTexel cleared = {depth.value_or(0.0f), double(stencil.value_or(0))};
        if (depth && stencil) {
            vTexelImages::Fill(image, cleared);
        } else {
            FillPart(image, cleared, depth.has_value());
        }
    });
}

bool vTextureOperations::Blit(const Region& source, const Region& destination, vFilter::Type filter) {
    const auto from = FindTexture(source.m_Texture);
    const auto to = FindTexture(destination.m_Texture);
    if (from == nullptr || to == nullptr) {
        return false;
    }
    const vTextureFormat::Info& fromFormat = vTextureFormat::GetInfo(from->GetDesc().m_Format);
    const vTextureFormat::Info& toFormat = vTextureFormat::GetInfo(to->GetDesc().m_Format);
    const auto fromZone = GetZone(*from, source);
    const auto toZone = GetZone(*to, destination);
    // Depth goes only to depth and integers only to integers; other formats may differ, as the
    // texels are converted.
    if (fromFormat.IsDepth() != toFormat.IsDepth() || fromFormat.IsInteger() != toFormat.IsInteger() ||
        !fromZone || !toZone) {
        return false;
    }

    // Two textures are locked together, so that opposite blits don't wait for each other.
    std::unique_lock fromLock(from->m_Mutex, std::defer_lock);
    std::unique_lock toLock(to->m_Mutex, std::defer_lock);
    // A mutex can't be locked twice by the same thread, so a blit within one texture takes it
    // once.
    if (from == to) {
        fromLock.lock();
    } else {
        std::lock(fromLock, toLock);
    }
    const vTexelImage fromImage = from->GetImage(source.m_Level, source.m_Layer);
    const vTexelImage toImage = to->GetImage(destination.m_Level, destination.m_Layer);
    const bool isScaled = fromZone->m_Width != toZone->m_Width || fromZone->m_Height != toZone->m_Height;
    // Depths and integers are not blended, whatever the filter. At equal sizes the nearest texel
    // of i is i itself, so CopyNearest is then a plain copy.
    if (filter == vFilter::Linear && isScaled && !fromFormat.IsDepth() && !fromFormat.IsInteger()) {
        vTexelImages::CopyLinear(fromImage, *fromZone, toImage, *toZone);
    } else {
        vTexelImages::CopyNearest(fromImage, *fromZone, toImage, *toZone);
    }
    // A surface is recognised by the stored form of its depth, which depends on the format, so
    // surfaces pass only between equal formats.
    if (fromFormat.IsDepth() && fromImage.m_Format == toImage.m_Format && from != to) {
        // When both sides are a whole single image of equal size, the surfaces can be shared as
        // they are, without a copy for each texel.
        if (!isScaled && IsWhole(*from, *fromZone) && IsWhole(*to, *toZone)) {
            to->ShareSurfaces(*from);
        } else {
            CopySurfaces(*from, source, *fromZone, *to, destination, *toZone);
            // Once set, the mark stays through later blits, and a target also takes it over from
            // its source.
            to->m_HasScaledDepths |= isScaled || from->m_HasScaledDepths;
        }
    }
    to->OnTexelsChanged();
    return true;
}

bool vTextureOperations::Resolve(const Region& source, const Region& destination) {
    // The samples of a texel are one value, so their mean is the texel itself.
    return Blit(source, destination, vFilter::Nearest);
}

// Replaces the depths of a run of texels, from x to the right, by the finer ones of their
// surfaces. A depth whose surface is outdated or belongs to another depth stays as given. The run
// must lie inside the layer, as its position isn't checked.
void vTextureOperations::FindSurfaces(uint32_t handle, uint32_t layer, uint32_t x, uint32_t y,
                                      std::span<vTexel> texels) {
    const auto texture = FindTexture(handle);
    if (texture == nullptr) {
        return;
    }
    const std::lock_guard lock(texture->m_Mutex);
    const vSurfaceTexel* surface = texture->GetSurfaces(0, layer, false);
    if (surface == nullptr) {
        return;
    }
    const uint8_t age = texture->GetSurfaceAge(layer);
    surface += uint64_t{y} * texture->GetDesc().m_Width + x;
    for (vTexel& texel : texels) {
        const auto depth = static_cast<float>(texel[0]);
        if (surface->BelongsTo(vSurfaceTexel::ToStored(texture->GetDesc().m_Format, depth), age)) {
            texel[0] = vSurfaceTexel::ToDepth(surface->m_Place);
        }
        ++surface;
    }
}

// Calls take for each row from firstRow up to endRow, with the rows above and below it for
// comparison. The size is both width and height of the part that is read; the caller must make
// sure that it fits, that the layer exists and that endRow isn't below firstRow.
bool vTextureOperations::ReadSurfaces(uint32_t handle, uint32_t layer, uint32_t size, uint32_t firstRow,
                                      uint32_t endRow, const TakeRow& take) {
    const auto texture = FindTexture(handle);
    if (texture == nullptr || !vTextureFormat::GetInfo(texture->GetDesc().m_Format).IsDepth()) {
        return false;
    }
    const std::lock_guard lock(texture->m_Mutex);
    const vTexelImage image = texture->GetImage(0, layer);
    const vSurfaceTexel* const surfaces = texture->GetSurfaces(0, layer, false);
    const uint8_t age = texture->GetSurfaceAge(layer);
    const auto decode = vTexelFloats::GetDecode(image.m_Format);
    const auto getStored = [&](const uint8_t* texel) {
        // The low 24 bits are the depth and the high 8 the stencil. Copying the bytes avoids any
        // demand on alignment.
        if (image.m_Format == vTextureFormat::D24_S8) {  // without a division
            uint32_t word;
            std::memcpy(&word, texel, sizeof(word));
            return word & 0xFFFFFF;
        }
        return vSurfaceTexel::ToStored(image.m_Format, decode(texel)[0]);
    };
    // A depth of 1 in stored form stands for a texel where nothing was drawn. It is reported as
    // the largest float, behind every real depth.
    const uint32_t cleared = vSurfaceTexel::ToStored(image.m_Format, 1);
    const auto read = [&](uint32_t y, const SurfaceRow& to) {
        // Without surfaces, each depth comes from the texel itself and the slopes stay 0.
        const vSurfaceTexel* const row = surfaces != nullptr ? surfaces + size_t{y} * image.m_Width : nullptr;
        for (uint32_t x = 0; x < size; ++x) {
            const uint8_t* const texel = image.GetTexel(x, y);
            const uint32_t stored = getStored(texel);
            to.m_SlopesX[x] = to.m_SlopesY[x] = 0;
            if (stored == cleared) {
                to.m_Depths[x] = std::numeric_limits<float>::max();
            } else if (row != nullptr && row[x].BelongsTo(stored, age)) {
                to.m_Depths[x] = static_cast<float>(vSurfaceTexel::ToDepth(row[x].m_Place));
                to.m_SlopesX[x] = row[x].m_Slopes.GetX();
                to.m_SlopesY[x] = row[x].m_Slopes.GetY();
            } else {
                to.m_Depths[x] = decode(texel)[0];
            }
        }
    };
    vParallel::RunRows(size, endRow - firstRow, [&](uint32_t first, uint32_t end) {
        // RunRows counts from 0, so the range is moved to the rows of the texture.
        first += firstRow;
        end += firstRow;
        // Three rows of three arrays each. With a size of 4, row 1 begins at 12 and its arrays at
        // 12, 16 and 20. Each range has its own buffer, so ranges don't disturb each other.
        std::vector<float> values(size_t{9} * size);
        std::array<SurfaceRow, 3> rows;
        for (size_t i = 0; i < rows.size(); ++i) {
            float* const row = &values[3 * i * size];
            rows[i] = {row, row + size, row + 2 * size};
        }
        // Row 0 has none above it and stands in for it; in the same way the last row is also its
        // own lower neighbour.
        read(first - (first != 0), rows[0]);
        read(first, rows[1]);
        for (uint32_t y = first; y < end; ++y) {
            read(std::min(y + 1, size - 1), rows[2]);
            take(y, rows);
            // Moves the pointers, not the values: the middle row becomes the upper one, and the
            // oldest buffer takes the next row. So each step reads just one new row.
            std::ranges::rotate(rows, rows.begin() + 1);
        }
    });
    return true;
}

void vTextureOperations::ReleaseSurfaces(uint32_t handle, uint32_t layer) {
    if (const auto texture = FindTexture(handle)) {
        const std::lock_guard lock(texture->m_Mutex);
        texture->ReleaseSurfaces(layer);
    }
}

// True says that the texture was found and its format is supported, not that there were further
// levels to fill.
bool vTextureOperations::GenerateMips(uint32_t handle) {
    const auto texture = FindTexture(handle);
    if (texture == nullptr) {
        return false;
    }
    const std::lock_guard lock(texture->m_Mutex);
    texture->GenerateMips(0);
    return true;
}

// Fill takes the value first, unlike this function. Its own answer is passed on when the buffer
// exists.
bool vTextureOperations::ClearBuffer(uint32_t handle, uint64_t offset, uint64_t size, uint32_t value) {
    const auto buffer = GetHandleTable<vGraphicsBuffer>().Find(handle);
    return buffer != nullptr && buffer->Fill(value, offset, size);
}
