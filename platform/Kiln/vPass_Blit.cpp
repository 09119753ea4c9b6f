/*
 * Runs the passes that copy between textures or fill their mip levels. The copying passes share
 * CopyLayers, which finds both sides by name, checks their layers and calls the pass's own copy
 * function for each layer, with regions from GetRegion. They differ in the keys that name the
 * sides and in the function they hand over. A missing texture or a failed copy comes back as
 * MissingResource.
 */
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPasses.h"
#include "Kiln/vPushContext.h"

#include <Anvil/vGraphicsCore.h>
#include <Anvil/vTextureOperations.h>

#include <algorithm>

namespace {

using Region = vTextureOperations::Region;

struct Pair {
    vTexturePart m_Source;
    vTexturePart m_Destination;
};

bool IsDepth(const vTexturePart& target) {
    const vTexture::ResourceDesc* const desc = vGraphicsCore::GetTextureDesc(target.m_Texture);
    // An unknown texture counts as one without depths, so this can be asked before the pair is
    // checked.
    return desc != nullptr && vTextureFormat::GetInfo(desc->m_Format).IsDepth();
}

// A back buffer's name means its depths when the other side holds depths.
Pair FindPair(vPassSystemRuntime& runtime, std::string_view source, std::string_view destination) {
    using Use = vPassSystemRuntime::Use;

    // Looked up as colours first, since only the textures found can tell whether depths are meant.
    // One depth side is enough to look both up again.
    const Pair pair = {runtime.FindTarget(source, Use::Color), runtime.FindTarget(destination, Use::Color)};
    return IsDepth(pair.m_Source) || IsDepth(pair.m_Destination)
               ? Pair{runtime.FindTarget(source, Use::Depth), runtime.FindTarget(destination, Use::Depth)}
               : pair;
}

// The corners of a zone, cut to the texture; without zone the whole of it.
Region GetRegion(const vPassDesc& desc, vPassKey zoneKey, const vTexturePart& target, uint32_t layer) {
    Region region;
    region.m_Texture = target.m_Texture;
    region.m_Level = target.m_FirstLevel;
    region.m_Layer = target.m_FirstLayer + layer;
    const vTexture::LevelExtent extent =
        vTexture::GetLevelExtent(*vGraphicsCore::GetTextureDesc(target.m_Texture), target.m_FirstLevel);
    float zone[4] = {0, 0, static_cast<float>(extent.m_Width), static_cast<float>(extent.m_Height)};
    desc.GetFloats(zoneKey, zone);
    const auto cut = [](float value, uint32_t size) {
        // Clamped while still a float, because converting a negative float to an unsigned integer
        // is undefined.
        return static_cast<uint32_t>(std::clamp(value, 0.0f, static_cast<float>(size)));
    };
    region.m_X = cut(zone[0], extent.m_Width);
    region.m_Y = cut(zone[1], extent.m_Height);
    // Zones hold corners, regions hold sizes: on a texture 100 wide, a zone from 80 to 120 gives x
    // 80 and width 20. The max makes a reversed zone empty, where the unsigned subtraction would
    // wrap to a huge width.
    region.m_Width = std::max(cut(zone[2], extent.m_Width), region.m_X) - region.m_X;
    region.m_Height = std::max(cut(zone[3], extent.m_Height), region.m_Y) - region.m_Y;
    return region;
}

// Copies one layer, or the layers that both sides have.
template <class Copy>
vPass::Outcome CopyLayers(vPushContext& context, const vPassDesc& desc, const Copy& copy,
                          vPassKey from = vPassKey::Src, vPassKey to = vPassKey::Dst) {
    const Pair pair = FindPair(*context.GetRuntime(), desc.GetText(from), desc.GetText(to));
    // Has to come before GetRegion, which reads the descriptions of both textures without a check.
    if (pair.m_Source.m_Texture == 0 || pair.m_Destination.m_Texture == 0) {
        return vPass::Outcome::MissingResource;
    }
    const uint32_t sourceLayer = desc.GetWord(vPassKey::SrcSlice);
    const uint32_t destinationLayer = desc.GetWord(vPassKey::DstSlice);
    // This also keeps the subtractions below from wrapping.
    if (sourceLayer >= pair.m_Source.m_LayerCount || destinationLayer >= pair.m_Destination.m_LayerCount) {
        return vPass::Outcome::MissingResource;
    }
    // From layer 1 of 6 to layer 0 of 4, AllSlices copies min(5, 4) = 4 layers.
    const uint32_t count = desc.GetBool(vPassKey::AllSlices)
                               ? std::min(pair.m_Source.m_LayerCount - sourceLayer,
                                          pair.m_Destination.m_LayerCount - destinationLayer)
                               : 1;
    bool isDone = true;
    for (uint32_t i = 0; i < count; ++i) {
        // The copy stands left of isDone, so a failed layer does not stop the later ones but still
        // fails the pass.
        isDone = copy(GetRegion(desc, vPassKey::SrcZone, pair.m_Source, sourceLayer + i),
                      GetRegion(desc, vPassKey::DstZone, pair.m_Destination, destinationLayer + i)) &&
                 isDone;
    }
    return isDone ? vPass::Outcome::Run : vPass::Outcome::MissingResource;
}

auto BlitWith(vFilter::Type filter) {
    // Captured by value, since the lambda outlives this call.
    return [filter](const Region& source, const Region& destination) {
        return vTextureOperations::Blit(source, destination, filter);
    };
}

}  // namespace

vPass::Outcome vPass_Blit::Execute(vPushContext& context, const vPassDesc& desc) {
    // A filter text other than "Linear" means nearest.
    const bool isLinear = desc.GetText(vPassKey::Filter) == "Linear";
    return CopyLayers(context, desc, BlitWith(isLinear ? vFilter::Linear : vFilter::Nearest));
}

vPass::Outcome vPass_EvalDLSS::Execute(vPushContext& context, const vPassDesc& desc) {
    // Slices, zones and AllSlices apply here as in a blit; only the names of the two sides come
    // from other keys.
    return CopyLayers(context, desc, BlitWith(vFilter::Linear), vPassKey::InputColorMap,
                      vPassKey::OutputUpscaledMap);
}

vPass::Outcome vPass_Resolve::Execute(vPushContext& context, const vPassDesc& desc) {
    return CopyLayers(context, desc, vTextureOperations::Resolve);
}

vPass::Outcome vPass_GenerateMips::Execute(vPushContext& context, const vPassDesc& desc) {
    const uint32_t texture = context.GetRuntime()->GetTexture(desc.GetText(vPassKey::Texture));
    return vTextureOperations::GenerateMips(texture) ? Outcome::Run : Outcome::MissingResource;
}
