// What a ground is drawn with: the surface and the lines of its grid.
#include <Arbor/KelRurInfiniteEnvironment.h>
#include <Kiln/vGeometry.h>
#include <Kiln/vNullCS.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vNERenderEngine.h>
#include <OndixKernel/vProfiler.h>

#include <algorithm>
#include <span>
#include <string_view>

#include "environment/vNEGround.h"
#include "environment/vNEGroundMesh.h"

namespace {

using EFilter = vNEFilter::EType;

// Vertices along a side of the finest surface.
constexpr uint32_t s_MaxResolution = 2048;
// Beyond this part of its radius the surface is gone.
constexpr float s_MaxRadiusRatio = 0.8f;

// An option of an effect that says whether the host gave a texture.
struct TextureOption {
    const char* m_Option;
    const char* m_Parameter;
};
constexpr TextureOption s_PhysicalOptions[] = {{"ROUGHNESS_MAP", "s_RoughnessMap"},
                                               {"DISPLACEMENT_MAP", "s_DisplacementMap"},
                                               {"NORMAL_MAP", "s_NormalMap"},
                                               {"BASECOLOR_MAP", "s_BaseColorMap"}};
constexpr TextureOption s_MultiPhysicalOptions[] = {
    {"DISPLACEMENT_MAP", "s_DisplacementMap"},   {"ROUGHNESS_MAP1", "s_RoughnessMap1"},
    {"DISPLACEMENT_MAP1", "s_DisplacementMap1"}, {"NORMAL_MAP1", "s_NormalMap1"},
    {"BASECOLOR_MAP1", "s_BaseColorMap1"},       {"ROUGHNESS_MAP2", "s_RoughnessMap2"},
    {"DISPLACEMENT_MAP2", "s_DisplacementMap2"}, {"NORMAL_MAP2", "s_NormalMap2"},
    {"BASECOLOR_MAP2", "s_BaseColorMap2"}};

// The effects that the engine knows more about than the host's own ones.
struct GroundEffect {
    // Compared as a whole with the effect name that the host gives.
    std::string_view m_Name;
    // Empty for an effect whose options are left as they are.
    std::span<const TextureOption> m_Options;
    vGeometryTopology::Type m_Topology = vGeometryTopology::TriangleList;
};
constexpr GroundEffect s_Effects[] = {
    {"Ambiance_Ground_Physical", s_PhysicalOptions},
    {"Ambiance_Ground_MultiPhysical", s_MultiPhysicalOptions},
    {"Ambiance_Ground_Tessellation", s_PhysicalOptions, vGeometryTopology::QuadPatches},
    {"Ambiance_Ground_NoisyPhysical_Tessellation", {}, vGeometryTopology::QuadPatches},
};

struct Surface {
    ONK::vSmartPtr<vMaterial> m_Material;
    vGeometryTopology::Type m_Topology = vGeometryTopology::TriangleList;
};

// Returns null without an engine, so callers test the material before they use it.
ONK::vSmartPtr<vMaterial> CreateMaterial(const char* effect, const KelRurParameters* parameters = nullptr) {
    vNERenderEngine* const engine = vNERenderEngine::GetInstance();
    return engine != nullptr ? engine->CreateMaterial(effect, parameters) : nullptr;
}

void SwitchOption(vMaterial& material, const char* option, bool on) {
    if (on) {
        material.EnableOption(option, 1);
    } else {
        material.DisableOption(option);
    }
}

// A texture may be given by name or as an object. A parameter that exists but holds an empty name
// or a null texture doesn't count.
bool HasTexture(const KelRurParameters& parameters, const char* name) {
    KelString textureName;
    IRurTexturePtr texture;
    return (SUCCEEDED(parameters.GetParamTexture(name, textureName)) && !textureName.empty()) ||
           (SUCCEEDED(parameters.GetParamTexture(name, texture)) && texture);
}

// The result is at least 1, which lets the caller divide by it. Planes without shader data count
// as 1.
uint32_t GetTessellationCount(const KelRurPlaneEnvExtendedData& plane) {
    const KelRurPlaneShaderData* const shader = plane.GetShaderData();
    return shader != nullptr ? std::clamp(shader->m_TessellationCount, 1u, s_MaxResolution) : 1;
}

// The plane must have shader data, which CreateSurface checks before it calls this.
Surface CreateShaderSurface(const KelRurPlaneEnvExtendedData& plane) {
    const KelRurPlaneShaderData& shader = *plane.GetShaderData();
    Surface surface;
    surface.m_Material = CreateMaterial(shader.m_EffectName.c_str(), &shader.m_Parameters);
    if (!surface.m_Material) {
        return surface;
    }
    const auto count = static_cast<float>(GetTessellationCount(plane));
    surface.m_Material->SetParameterFloat2("u_NumTesselation", count, 1 / count);
    // An effect that isn't in the table keeps the triangle list, and its options aren't touched.
    const auto* const effect =
        std::ranges::find(s_Effects, std::string_view(shader.m_EffectName.c_str()), &GroundEffect::m_Name);
    if (effect != std::end(s_Effects)) {
        surface.m_Topology = effect->m_Topology;
        for (const TextureOption& option : effect->m_Options) {
            SwitchOption(*surface.m_Material, option.m_Option,
                         HasTexture(shader.m_Parameters, option.m_Parameter));
        }
    }
    return surface;
}

// Without material when there is no surface to draw.
Surface CreateSurface(const KelRurPlaneEnvExtendedData& plane) {
    // The order decides when a plane has several kinds of data: the basic type wins over shader
    // data, and shader data over a catcher.
    if (plane.GetTextureType() == KelRurPlaneEnvExtendedData::eBasic) {
        return {CreateMaterial("Ambiance_Ground_Basic")};
    }
    if (plane.GetShaderData() != nullptr) {
        return CreateShaderSurface(plane);
    }
    if (const KelRurFacticeCatcherData* const catcher = plane.GetFacticeCatcherData()) {
        Surface surface{CreateMaterial("Ambiance_Ground_FacticeCatcher")};
        if (surface.m_Material) {
            SwitchOption(*surface.m_Material, "SHADOW_CATCHER", catcher->m_Shadow != 0);
            SwitchOption(*surface.m_Material, "MIRROR_CATCHER", catcher->m_Mirror != 0);
        }
        return surface;
    }
    return {};
}

void SetColor(vMaterial& material, const KelRurColorf& color) {
    material.SetParameterFloat4("u_GroundColor", color.m_Red, color.m_Green, color.m_Blue, color.m_Alpha);
}

void SetMirror(vMaterial& material, const KelRurPlaneEnvExtendedData& plane,
               const KelRurSSRData* reflections) {
    const float coefficient = plane.m_MirrorCoefficient;
    material.SetParameterFloat("u_MirrorCoef", coefficient);
    material.SetParameterFloat("u_MirrorScaleFactor", plane.m_MirrorScaleFactor);
    // Reflectance and roughness are written just when the plane mirrors and the reflections have
    // their mirror switched on. Otherwise the material keeps what it has for them.
    if (coefficient > 0 && reflections != nullptr && reflections->m_Mirror != 0) {
        material.SetParameterFloat3("u_MirrorSpecularReflectance", coefficient, coefficient, coefficient);
        // A roughness of 35 becomes 0.5, and from 70 on it stays at 1.
        material.SetParameterFloat("u_MirrorRoughness", std::clamp(plane.m_MirrorRoughness / 70, 0.0f, 1.0f));
    }
}

// Where the surface begins to fade and where it ends.
void SetExtent(vMaterial& material, const KelRurPlaneEnvExtendedData& plane) {
    // With a size factor of 1 and an extent factor of 2 the size is 8. At a radius ratio of 50 the
    // limit is 0.4, and a ground that follows the scene then gets 0.4, 0.8, 0.125 and 0.1875 as
    // its four values.
    const float size = plane.m_SizeFactor * 4 * plane.m_ExtentFactor;
    const float limit = static_cast<float>(plane.m_RadiusRatio) * s_MaxRadiusRatio / 100;
    const bool followsScene = plane.m_PlacementMode < 4;
    // In the other placement modes both values start at 1, so the minimum below turns them into
    // the limit and the maximum ratio.
    const float start = followsScene ? 1 / size : 1;
    const float end = followsScene ? 1.5f * start : 1;
    material.SetParameterFloat4("u_RadiusRatio", limit, s_MaxRadiusRatio, std::min(start, limit),
                                std::min(end, s_MaxRadiusRatio));
    material.SetParameterFloat2("u_GroundScaling", size, 1 / size);
    material.SetParameterFloat2("u_GroundRadiusRatio", plane.m_ExtentFactor, 1 / plane.m_ExtentFactor);
    // Any other value enables neither option.
    if (plane.m_RadiusFading == 1) {
        material.EnableOption("RADIUS_FADING_CUBIC", 1);
    } else if (plane.m_RadiusFading == 2) {
        material.EnableOption("RADIUS_FADING_BICUBIC", 1);
    }
}

// Makes a geometry with a single filter, material and primitive, all at index 0. The counts are
// set before the slots that they make room for. The layer becomes the priority.
ONK::vRefPtr<vGeometry> CreateGeometry(std::unique_ptr<vPrimitive> primitive, vMaterial* material,
                                       uint64_t filterMask, uint8_t layer) {
    ONK::vRefPtr<vGeometry> geometry = vGeometry::CreateInstance();
    geometry->SetFilterCount(1);
    geometry->SetFilterValue(0, filterMask);
    geometry->SetMaterialCount(0, 1);
    geometry->SetMaterial(0, 0, material);
    geometry->SetPriority(0, 0, layer);
    geometry->SetPrimitiveCount(0, 0, 1);
    // The slot takes a plain pointer and the next line hands over the ownership. In the other
    // order get() would already return null.
    geometry->GetPrimitive(0, 0, 0) = primitive.get();
    geometry->OwnPrimitive(primitive.release());
    return geometry;
}

// The node has a filter mask of its own, which may hold more bits than the geometry's: the grid
// adds one.
ONK::vRefPtr<vNode3D> CreateNode(const ONK::vRefPtr<vGeometry>& geometry, uint64_t filterMask) {
    ONK::vRefPtr<vNode3D> node = vNode3D::CreateInstance();
    node->SetRenderable(geometry.Get());
    node->m_FilterMask = filterMask;
    return node;
}

// Rays know no patches: they hit a plain quad.
std::unique_ptr<vPrimitive> CreateQuad() {
    constexpr vNEShapePosition positions[] = {{-1, -1, 0}, {1, -1, 0}, {-1, 1, 0}, {1, 1, 0}};
    constexpr uint32_t indices[] = {0, 1, 2, 2, 1, 3};
    return vNECreateShapePrimitive(vNECreateShapeVertices(positions), indices,
                                   vGeometryTopology::TriangleList);
}

std::unique_ptr<vPrimitive> CreateLines(const ONK::vRefPtr<vVertexStream>& vertices,
                                        const std::vector<uint32_t>& indices) {
    // Indices of 16 bits reach 0xFFFF, so 0x10000 vertices still fit. The size of the vertex
    // stream decides, not the length of the list, because main and sub-lines index the same
    // stream. With four vertices per position the limit is met at 16384 positions.
    constexpr uint32_t maxShortVertices = 0x10000;
    if (vertices && vertices->GetVertexCount() > maxShortVertices) {
        return vNECreateShapePrimitive(vertices, indices, vGeometryTopology::LineList);
    }
    const std::vector<uint16_t> shortIndices(indices.begin(), indices.end());
    return vNECreateShapePrimitive(vertices, shortIndices, vGeometryTopology::LineList);
}

}  // namespace

// Rebuilds surface and grid from scratch when the geometry is marked as changed. Nodes are taken
// out of the scene, dropped, built anew and put back, and the flags for the remaining steps are
// raised so that these fill in the new materials.
void vNEGround::RefreshGeometry(const KelRurPlaneEnvExtendedData& plane,
                                const KelRurInfiniteEnvironmentExtendedData& environment,
                                vNullCS& cullingSystem) {
    // Reads and clears the flag at once, so a second call without a new change returns here.
    if (!std::exchange(m_Dirty.m_Geometry, false)) {
        return;
    }
    static const auto s_Scope = ONK::Profiler::RegisterName("vNEGround::RefreshGeometry");
    const ONK::Profiler::vProfiler2 scope(s_Scope);
    m_IsTwoSided = plane.m_TwoSided != 0;
    // Reset here because _BuildSurface sets it just when it succeeds. An inactive plane or a
    // failed build thus counts as unlit.
    m_IsLit = false;
    if (m_IsInScene) {
        // Must come before the parts are emptied below, while they still hold the nodes that are
        // to be removed.
        _RemoveNodes(cullingSystem);
    }
    // Both builders rely on empty parts: when they give up early they leave them as they are,
    // which means nothing to draw.
    m_Surface = {};
    m_Grid = {};
    if (plane.m_Active != 0) {
        if (plane.m_Material != 0) {
            _BuildSurface(plane, environment.GetGlobalLighting()->GetSSRData());
        }
        if (plane.m_Grid != 0) {
            _BuildGrid(plane);
        }
    }
    // Done after both builds, so that the scene gets the new nodes and not the old ones.
    if (m_IsInScene) {
        _AddNodes(cullingSystem);
    }
    // The new materials lack what the other steps write.
    m_Dirty.m_Transform = m_Dirty.m_Color = m_Dirty.m_Lighting = m_Dirty.m_ShadowBlur = true;
}

// Sets up the material first, then the mesh, and stores the part at the end. A missing material or
// primitive leaves m_Surface empty.
void vNEGround::_BuildSurface(const KelRurPlaneEnvExtendedData& plane, const KelRurSSRData* reflections) {
    const Surface surface = CreateSurface(plane);
    if (!surface.m_Material) {
        return;
    }
    vMaterial& material = *surface.m_Material;
    material.SetTechnique("Ground");
    material.SetParameterFloat("u_Radius", m_Extent);
    SetColor(material, plane.m_Color);
    SetMirror(material, plane, reflections);
    SetExtent(material, plane);

    // A lattice needs two vertices along a side, so a count of 1 is raised to 2 and gives one cell
    // of two triangles. For quad patches the same 2 means two cells along a side. The material
    // still has the count before this raise.
    const vNEGroundMesh mesh = vNEBuildGroundMesh(
        surface.m_Topology, std::max(GetTessellationCount(plane), 2u), plane.m_ExtentFactor);
    auto primitive =
        vNECreateShapePrimitive(vNECreateShapeVertices(mesh.m_Positions), mesh.m_Indices, surface.m_Topology);
    if (primitive == nullptr) {
        return;
    }
    // The ground with index 0 has a filter for its surface and another for its grid. Grounds with
    // a different index use one overload filter for both.
    const uint64_t filter =
        vNEFilter::GetFilter(m_Index == 0 ? EFilter::Ground : EFilter::GroundGridOverload).to_ullong();
    // Surfaces take the index as layer and grids the index plus 2. For the indices 0 and 1 this
    // gives surfaces 0 and 1 and grids 2 and 3, so the grids come after both surfaces in number.
    const auto layer = static_cast<uint8_t>(m_Index);
    m_Surface = {CreateNode(CreateGeometry(std::move(primitive), &material, filter, layer), filter),
                 surface.m_Material};
    m_IsLit = plane.GetShaderData() != nullptr && plane.GetShaderData()->m_Lit != 0;
    // The node keeps the patches for drawing and gets a second geometry for the BVH, with the same
    // material, filter and layer. Topologies below this value use their own triangles for both.
    if (surface.m_Topology >= vGeometryTopology::FirstTessellated) {
        if (auto quad = CreateQuad()) {
            m_Surface.m_Node->SetBVHRenderable(
                CreateGeometry(std::move(quad), &material, filter, layer).Get());
        }
    }
}

// Builds main and sub-lines as two parts over one vertex stream, each with a material and color of
// its own.
void vNEGround::_BuildGrid(const KelRurPlaneEnvExtendedData& plane) {
    const bool hasSpacing = plane.m_GridSpacing > 0;
    // With a spacing the grid divides by the radius, which must therefore be above 0; written this
    // way the test also turns away NaN. Without a spacing a line count of 0 means no grid, while 1
    // is raised to 2 by the grid itself.
    if (hasSpacing ? !(m_Radius > 0) : plane.m_GridLineCount == 0) {
        return;
    }
    const vNEGroundGrid grid(m_Radius, plane.m_GridSpacing, plane.m_GridLineCount, plane.m_GridSubdivisions);
    const auto vertices = vNECreateShapeVertices(grid.m_Positions);
    const uint64_t filter =
        vNEFilter::GetFilter(m_Index == 0 ? EFilter::Grid : EFilter::GroundGridOverload).to_ullong();
    const uint64_t noRayTracing = vNEFilter::GetFilter(EFilter::NoRayTracing).to_ullong();

    // Returning from here leaves just this part empty, and the other one is still built. The
    // sub-lines are empty when there are no subdivisions.
    const auto build = [&](Part& part, const std::vector<uint32_t>& lines, const KelRurColor& color) {
        if (lines.empty()) {
            return;
        }
        const auto material = CreateMaterial("Ambiance_Ground_Basic");
        auto primitive = CreateLines(vertices, lines);
        if (!material || primitive == nullptr) {
            return;
        }
        material->SetTechnique("Grid");
        SetColor(*material, color);
        // A ratio of 100 gives 1 here. The surface scales the same ratio by s_MaxRadiusRatio, so
        // the lines may reach further out than it does.
        material->SetParameterFloat4("u_RadiusRatio", static_cast<float>(plane.m_RadiusRatio) / 100, 1, 1, 1);
        material->SetParameterFloat("u_Radius", m_Extent);
        const auto layer = static_cast<uint8_t>(m_Index + 2);
        const auto geometry = CreateGeometry(std::move(primitive), material.Get(), filter, layer);
        // Where they cross, the sub-lines lie over the main lines.
        geometry->SetGeometryID(0, 0, &part == &m_Grid[1] ? 1 : 0);
        // The bit against ray tracing goes to the node alone; the geometry keeps the plain filter.
        part = {CreateNode(geometry, filter | noRayTracing), material};
    };
    build(m_Grid[0], grid.m_MainLines, plane.m_GridColor);
    build(m_Grid[1], grid.m_SubLines, plane.m_GridSubLineColor);
}
