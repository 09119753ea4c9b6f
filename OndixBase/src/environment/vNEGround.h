#pragma once
#include <Arbor/KelBoundingElement.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vNodeBase.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>
#include <OndixMath/vTVec.h>

#include <array>
#include <cstdint>

class KelRurInfiniteEnvironmentExtendedData;
class KelSupport;
class KelViewpoint;
class vNEShadows;
class vNEViewpointRenderData;
class vNullCS;
struct KelRurPlaneEnvExtendedData;
struct KelRurSSRData;

// Draws one of the two ground planes of a viewpoint's environment: its surface and the grid on it. The
// ambiance owns both grounds and calls their steps; a flag for each step says whether it has anything to do.
// Main thread.
class vNEGround {
public:
    vNEGround();
    virtual ~vNEGround();
    vNEGround(const vNEGround&) = delete;
    vNEGround& operator=(const vNEGround&) = delete;

    // 0 or 1; the ground 1 is drawn over the ground 0.
    void SetIndex(uint32_t index);

    void DirtifyAll() { m_Dirty = {}; }
    void DirtifyColor() { m_Dirty.m_Color = true; }
    void DirtifyLighting() { m_Dirty.m_Lighting = m_Dirty.m_ShadowBlur = true; }
    void DirtifyPlacement() { m_Dirty.m_Placement = m_Dirty.m_Transform = true; }
    void DirtifyShadows() { m_Dirty.m_ShadowBlur = true; }

    // Early in the viewpoint's refresh. With shadows the data also get how strongly each light shades this
    // ground; null for a ground without.
    void UpdatePlacement(const KelRurPlaneEnvExtendedData& plane, const vNEShadows* shadows,
                         const KelSupport& support, vNEViewpointRenderData& data);
    // Makes this the ground that the frame's data describe.
    void WritePlacement(vNEViewpointRenderData& data) const;

    // Around surface and grid.
    KelFlatBounds GetBounds() const;

    // At the end of the viewpoint's refresh. The nodes are drawn by the culling system.
    void Refresh(const KelRurPlaneEnvExtendedData& plane,
                 const KelRurInfiniteEnvironmentExtendedData& environment, const KelViewpoint& viewpoint,
                 const vNEShadows* shadows, vNEViewpointRenderData& data, vNullCS& cullingSystem);
    // Takes the ground out of the culling system and releases what it is drawn with.
    void Hide(vNullCS& cullingSystem);

private:
    using vMatrix = ONK::vTMatrix44<double>;

    struct Dirty {
        bool m_Geometry = true;
        bool m_Placement = true;
        bool m_Transform = true;
        bool m_Color = true;
        bool m_Lighting = true;
        bool m_ShadowBlur = true;
    };
    // Something that is drawn; both null when there is nothing.
    struct Part {
        ONK::vRefPtr<vNode3D> m_Node;
        ONK::vSmartPtr<vMaterial> m_Material;
    };

    void _ComputePlacement(const KelRurPlaneEnvExtendedData& plane, const KelSupport& support,
                           const vNEViewpointRenderData& data);
    void _ComputeGridOffset(const KelRurPlaneEnvExtendedData& plane);

    void RefreshGeometry(const KelRurPlaneEnvExtendedData& plane,
                         const KelRurInfiniteEnvironmentExtendedData& environment, vNullCS& cullingSystem);
    void RefreshColor(const KelRurPlaneEnvExtendedData& plane, const KelViewpoint& viewpoint,
                      vNEViewpointRenderData& data, vNullCS& cullingSystem);
    void _RefreshTransform();
    void RefreshLighting(const vNEViewpointRenderData& data);
    void _RefreshShadowBlur(const vNEShadows& shadows);

    void _BuildSurface(const KelRurPlaneEnvExtendedData& plane, const KelRurSSRData* reflections);
    void _BuildGrid(const KelRurPlaneEnvExtendedData& plane);
    float _ComputeFade(const KelRurPlaneEnvExtendedData& plane, const KelViewpoint& viewpoint) const;

    // Calls the operation for each part that there is.
    template <class Operation>
    void _ForEachPart(Operation operation) const {
        for (const Part* const part : {&m_Surface, &m_Grid[0], &m_Grid[1]}) {
            if (part->m_Node) {
                operation(*part);
            }
        }
    }
    void _AddNodes(vNullCS& cullingSystem) const;
    void _RemoveNodes(vNullCS& cullingSystem) const;

    uint32_t m_Index = 0;
    Dirty m_Dirty;
    std::array<double, 6> m_Box = {1, 0, 0, 1, 0, 0};  // no box is like this, so the first one counts as new
    bool m_IsInScene = false;

    Part m_Surface;
    std::array<Part, 2> m_Grid;  // main lines, sub-lines
    vMatrix m_SurfaceTransform;
    vMatrix m_GridTransform;

    ONK::vTVec3<double> m_Origin;
    ONK::vTVec3<double> m_Normal{0, 0, 1};
    ONK::vTVec3<double> m_U{1, 0, 0};
    ONK::vTVec3<double> m_V{0, 1, 0};
    float m_Radius = 0;
    float m_Extent = 0;  // radius of the whole surface
    std::array<float, 2> m_GridOffset = {};
    bool m_IsTwoSided = false;
    bool m_IsLit = false;
};
