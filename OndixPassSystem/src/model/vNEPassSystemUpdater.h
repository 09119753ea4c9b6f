#pragma once
#include "model/vNEPassSystemDataSources.h"
#include "model/vNEPassSystemEffectSets.h"
#include "model/vNEPassSystemEnvironmentChanges.h"

#include <OndixKernel/vPointers.h>

#include <array>
#include <bitset>
#include <cstdint>
#include <string>
#include <vector>

class CustomPassManager;
class KelRurInfiniteEnvironmentExtendedData;
class KelRurParameters;
class KelSupport;
class KelViewpoint;
class vTextureResource;
struct RurAppearance;
struct RurQualityData;

// Decides for a viewpoint, from frame to frame, whether its pass system must be generated anew, whether only
// values must be refreshed, or neither, and refreshes them. Also keeps what the generated texts refer to:
// the data sources and the imported textures. Owned by the viewpoint; used on the host's main thread.
//
// The viewpoint calls, in this order:
//   - CheckCustomPasses and NeedGenerate; when a pass system is due: SaveDataSources, the generation (which
//     clears and fills the data sources), CopyDataSourcesTo, SetGenerated and SetAmbianceChanged;
//   - UpdateRayTracing and UpdateParameters, into the render data's store;
//   - when it draws the "Static" or the "Dynamic" passes: UpdateAmbianceFlag and UpdateProceduralIBL.
class vNEPassSystemUpdater : public vNEPassSystemEffectSets {
public:
    // Which passes of a frame to skip, as the render data hold them: by the bits of vNEPassFilter.
    using vSkippedPasses = std::bitset<64>;

    vNEPassSystemUpdater() = default;
    vNEPassSystemUpdater(const vNEPassSystemUpdater&) = delete;
    vNEPassSystemUpdater& operator=(const vNEPassSystemUpdater&) = delete;

    // Generation

    // True when the support's custom passes ask for a generation or for new values, or one is due anyway.
    // The manager may be null.
    bool CheckCustomPasses(CustomPassManager* manager);
    bool NeedGenerate() const { return m_State == EState::Regenerate; }
    void SetGenerated();
    void SetAmbianceChanged() { m_AmbianceChanged = m_SavedAmbianceChanged = true; }
    // The host supplied the texts itself.
    void _MarkNotRegenerated();
    // 0 default, 1 mobile
    void SetPlatform(uint32_t platform) { m_Platform = platform; }

    // Keeps the textures of the present texts alive until the new ones are in use: a texture is named by its
    // address, which must not be given to another one meanwhile.
    void SaveDataSources();
    void ClearDataSources();
    // The host's ray tracer hands on each picture only once: the target can keep the last ones.
    void CopyDataSourcesTo(vNEPassSystemDataSources& target, bool keepsTracedPictures = false);

    // Where the writer of the pass texts registers its data sources.
    vNEPassSystemDataSources& GetDataSources() { return m_DataSources; }
    // Keeps a texture that the texts refer to.
    void HoldTexture(const ONK::vSmartPtr<vTextureResource>& texture) { m_Textures.push_back(texture); }
    // The texts have the maps of the sky's procedural lighting. The renderer keeps their content as long as
    // all generations declare them; otherwise they are filtered anew.
    void DeclareProceduralIBL();
    // The occlusion mode (KelRurSSAOData::m_Mode) that the passes of a technique were really built for; the
    // values must fit it.
    void SetSSAOMode(uint32_t technique, uint32_t mode);

    // Values

    // Refreshes the sets whose settings changed. Viewpoints other than the main 3D one push nothing.
    void UpdateParameters(vNEPassSystemDataSources& store, const KelSupport& support, bool isMain3D);
    // Hands on what the host's ray tracer has finished since the last frame.
    void UpdateRayTracing(vNEPassSystemDataSources& store, const KelSupport& support, KelViewpoint* viewpoint,
                          bool isMain3D);
    // Lets the passes that reset history images run once after a change; returns whether they do, which is
    // the ambiance-changed flag of the render data.
    bool UpdateAmbianceFlag(vSkippedPasses& skippedPasses);
    // Filters the next part of the sky's procedural lighting: at most one step for a frame index, all of it
    // in one step unless the drawing is deferred.
    void UpdateProceduralIBL(vNEPassSystemDataSources& store, vSkippedPasses& skippedPasses,
                             uint32_t frameIndex, const KelSupport& support, bool deferred);
    // Takes back the last step of the two functions above, when its frame was not drawn.
    void RestoreSaved();
    // Writes the live parameters of a set.
    static void _UpdateMaterial(vNEPassSystemDataSources& store, const std::string& set,
                                const KelRurParameters& parameters);

    // Comparison with the settings of the last frame

    // Either environment may be null. Clears the changed mark of the new procedural lighting.
    void _CompareGlobalLighting(const KelRurInfiniteEnvironmentExtendedData* previous,
                                KelRurInfiniteEnvironmentExtendedData* current,
                                const RurQualityData& staticQuality);
    void _CompareAmbiance(const KelRurInfiniteEnvironmentExtendedData* previous,
                          const KelRurInfiniteEnvironmentExtendedData* current);
    // True when the view mode's colour or transparency differ.
    bool _CompareColorSetting(const RurAppearance& previous, const RurAppearance& current);

private:
    enum class EState : uint32_t { Regenerate, UpdateParameters, UpToDate };
    using vTextures = std::vector<ONK::vSmartPtr<vTextureResource>>;

    void _Raise(uint32_t changes);
    void _RestartProceduralIBL();
    void _PushOcclusionAndReflections(vNEPassSystemDataSources& store, const KelSupport& support,
                                      const KelRurInfiniteEnvironmentExtendedData& environment) const;
    void _PushEffects(vNEPassSystemDataSources& store,
                      const KelRurInfiniteEnvironmentExtendedData& environment) const;

    static constexpr uint32_t s_NoMode = UINT32_MAX;

    EState m_State = EState::Regenerate;
    uint32_t m_Changes = vNEPassSystemEnvironmentChanges::eAll;
    uint32_t m_Platform = 0;
    bool m_AmbianceChanged = true;  // since the last draw that asked
    bool m_SavedAmbianceChanged = true;

    uint32_t m_ProceduralIBLStep = 0;
    uint32_t m_SavedProceduralIBLStep = 0;
    uint32_t m_DiffuseStepCount = 32;
    uint32_t m_SpecularStepCount = 32;
    uint32_t m_ProceduralIBLFrame = UINT32_MAX;
    uint32_t m_SavedProceduralIBLFrame = UINT32_MAX;
    bool m_HasProceduralIBL = false;  // in the present texts, or those being generated
    bool m_HadProceduralIBL = false;  // in the texts before

    std::array<uint32_t, 2> m_SSAOModes = {s_NoMode, s_NoMode};  // static, dynamic

    vNEPassSystemDataSources m_DataSources;
    vTextures m_Textures;
    vNEPassSystemDataSources m_SavedDataSources;
    vTextures m_SavedTextures;
};
