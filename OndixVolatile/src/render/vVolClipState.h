#pragma once
#include <OndixMath/vTMatrix44.h>

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "batching/vVolMaterialParams.h"

class l_KelRurClippingSectionsFilter;
class l_KelRurClippingSphereFilter;
class l_KelRurClippingVolumesFilter;
class l_KelRurCurveClippingFilter;
class vCamera;
class vDisplayList;
class vMaterial;
class vNEViewpointRenderData;
struct KelClippingPlaneBlock;
struct KelMathPoint;

// What the host's clipping contexts cut away of the draws to come. Part of vVolRender, which keeps the shader
// flags and render states that go with them; materials, shader options and texts ask here what clips.
class vVolClipState {
public:
    using vMatrix = ONK::vTMatrix44<double>;

    // Where a context begins.
    struct Scene {
        vNEViewpointRenderData* m_Data;  // null: nothing can clip
        const vDisplayList* m_Pass;      // may be null
        const vCamera* m_Camera;         // may be null
        const vMatrix& m_ModelView;
        uint32_t m_ModelViewHandle;  // the same as a render matrix
        uint32_t m_ViewportWidth;
        uint32_t m_ViewportHeight;
    };
    struct Volume {
        uint64_t m_FilterId = 0;
        uint32_t m_UniqueId = 0;
        int32_t m_MatrixIndex = -1;  // in the render data's table
        uint32_t m_Method = 0;       // l_KelRurClippingVolumesFilter::Method
        uint32_t m_Direction = 0;
        bool m_IsDebug = false;
    };

    // --- Contexts. A beginning says whether it clips, so that render states are to be pushed; its end says
    // the same. Ends come in any case, also for a null filter, and one too many does nothing. ---

    // shift: by how much the draws are cut later than the planes say, for those that lie on surfaces.
    bool BeginPlanes(const KelClippingPlaneBlock* block, const Scene& scene, std::optional<float> shift);
    bool EndPlanes();
    bool IsInPlanes() const { return !m_PlaneContexts.empty(); }
    // Only the outermost section counts.
    bool BeginSections(const l_KelRurClippingSectionsFilter* filter, const Scene& scene);
    bool EndSections();
    // Only the outermost volume counts.
    bool BeginVolumes(const l_KelRurClippingVolumesFilter* filter, const Scene& scene);
    bool EndVolumes();
    // Inner spheres come on top of the outer ones.
    bool BeginSpheres(const l_KelRurClippingSphereFilter* filter, const Scene& scene);
    bool EndSpheres();
    // A filter's curves keep their slots as long as the render lives.
    bool BeginCurves(l_KelRurCurveClippingFilter* filter, const Scene& scene);
    bool EndCurves();

    // --- What clips now ---

    const vVolClipIndices& GetPlanes() const { return m_Planes; }
    uint32_t GetPlaneCount() const { return m_PlaneCount; }
    const vVolClipIndices& GetSpheres() const { return m_Spheres; }
    uint32_t GetSphereCount() const { return m_SphereCount; }
    uint32_t GetCurves() const { return m_ActiveCurves; }  // bit n for slot n
    // Null when there is none.
    const Volume* GetVolume() const { return m_Volumes.empty() ? nullptr : &m_Volumes.front(); }
    // Slice and layer of the clip maps, as materials take them. Negative, which they skip, without a layer.
    int32_t GetSectionMap() const;
    int32_t GetVolumeMap() const;

    // For shader options
    bool IsSectionMapArray(const vNEViewpointRenderData& data) const;
    bool IsVolumeMapArray(const vNEViewpointRenderData& data) const;
    bool ShowsVolume(const vNEViewpointRenderData& data) const;  // rather than clip by it
    // For all materials
    void BindMaps(vMaterial& material, const vNEViewpointRenderData& data) const;
    // For those that aren't the host's
    void BindVolume(vMaterial& material, const vNEViewpointRenderData& data) const;
    // For texts, which go by their anchor. In the world.
    bool IsCutByPlanes(const KelMathPoint& point, const vNEViewpointRenderData& data) const;

    // Parts of the model that are capped alike: with the same planes and, unless null, the same colour.
    uint16_t ChooseCappingGroup(const vVolColor* color);
    // By the last choice.
    bool HasCappingGroupChanged() const { return m_CappingGroup != m_PreviousCappingGroup; }

private:
    static constexpr uint32_t kMaxCurves = 8;
    static constexpr uint32_t kNoMatrix = 0xFFFFFFFF;

    void _PlacePlane(const KelClippingPlaneBlock& block, size_t index, const Scene& scene,
                     std::optional<float> shift);
    // False when nothing can clip by the volume.
    bool _FindVolume(const l_KelRurClippingVolumesFilter& filter, Volume& volume, const Scene& scene);
    // Give bits of slots: those that hold the filter's curves, or take them now.
    uint32_t _FindCurves(const l_KelRurCurveClippingFilter& filter) const;
    uint32_t _AddCurves(l_KelRurCurveClippingFilter& filter, const Scene& scene);
    // Whether a volume's layer of the clip maps clips.
    bool _IsClippedByVolumeMap() const;

    vVolClipIndices m_Planes = kVolNoClipIndices;
    vVolClipIndices m_PlaneKeys = kVolNoClipIndices;  // the host's
    uint32_t m_PlaneMatrix = kNoMatrix;               // under which the keys hold
    uint32_t m_PlaneCount = 0;
    std::vector<bool> m_PlaneContexts;  // whether they clip

    vVolClipIndices m_Spheres = kVolNoClipIndices;
    uint32_t m_SphereCount = 0;
    std::vector<std::pair<uint32_t, bool>> m_SphereContexts;  // the count before, whether they clip

    uint32_t m_SectionDepth = 0;
    int32_t m_SectionLayer = -1;
    uint32_t m_SectionSlice = 0;

    std::vector<Volume> m_Volumes;  // the outermost first
    bool m_IsVolumeOn = false;
    int32_t m_VolumeLayer = -1;
    uint32_t m_VolumeSlice = 0;

    std::vector<const l_KelRurCurveClippingFilter*> m_CurveFilters;  // by slot
    uint32_t m_ActiveCurves = 0;
    std::vector<std::pair<uint32_t, bool>> m_CurveContexts;  // the active ones before, whether they clip

    std::map<std::vector<int32_t>, uint16_t> m_CappingGroups;
    uint16_t m_CappingGroup = 0;
    uint16_t m_PreviousCappingGroup = 0;
};
