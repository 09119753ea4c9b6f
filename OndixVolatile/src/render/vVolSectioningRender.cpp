/*
 * Draws, for the section profile and clipping volume filters that a pass replays, slices of maps
 * that point each pixel to its clip data. Push reads from the pass which maps it wants and replays
 * the display lists, which call back into the matrix stack and the two Draw methods. Those add
 * items to a layer, a header before its rectangles or planes, and write triangles whose vertices
 * carry the header's place and the slice. Push then builds the images and generates the batch, so
 * the layers must be filled by then.
 */
#include "render/vVolSectioningRender.h"

#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelClippingFilters.h>
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vPushContext.h>
#include <OndixBase/vNEFilter.h>

#include <algorithm>
#include <string_view>

#include "batching/vVolVertexCursor.h"
#include "environment/vNEClipMapLayers.h"
#include "frame/vVolCullingFrame.h"
#include "render/vVolClipMapKey.h"
#include "vNEMath.h"
#include "viewdata/vNEViewpointRenderData.h"

namespace {

using vMatrix = ONK::vTMatrix44<double>;

void SetUp(vMaterial& material, const char* technique, const vMatrix& matrix) {
    material.SetTechnique(technique);
    material.SetParameterMatrix("Matrix", ONK::vTMatrix44<float>(matrix).Data());
}

// Room for triangles whose vertices name an item and a slice of the layer.
bool Open(vVolVertexCursor& cursor, vMaterial& material, size_t vertexCount) {
    vVolBatchKey key;
    key.m_Material = &material;
    key.m_Matrix = 0;
    key.m_Topology = vGeometryTopology::TriangleList;
    key.m_Count = static_cast<uint32_t>(vertexCount);
    return cursor.OpenDraw(vVolVertexLayout::PositionUInt2, key);
}

// The slice must not be negative, as it goes into the vertex unsigned: -1 would become 4294967295.
void Write(vVolVertexCursor& cursor, float x, float y, uint32_t item, int32_t slice) {
    cursor.SetPosition2D(x, y);
    cursor.SetAttribUInt2(item, static_cast<uint32_t>(slice));
    cursor.Next();
}

// Also the place which the next AddItem fills, so callers take it before they add: with 5 items
// stored it gives 5, the place of the sixth.
uint32_t GetItemCount(const vNEClipMapLayers& layers) {
    return layers.ItemBytes() / static_cast<uint32_t>(sizeof(vNEClipMapLayers::vItem));
}

// Whether the arrays hold what the counts promise.
bool IsComplete(const KelScreenPartitioning& parts) {
    // A negative count becomes 0 and fails. A triangle has three corners of two floats, a
    // rectangle four floats: two triangles with 1 and 3 rectangles need 12 floats of points and 16
    // of rectangles. DrawClippingSections walks these arrays by pointer without further checks.
    const auto count = static_cast<size_t>(std::max(parts.m_Count, 0));
    if (count == 0 || parts.m_Points.size() < 6 * count || parts.m_RectangleCounts.size() < count ||
        parts.m_Values.size() < count) {
        return false;
    }
    size_t rectangleCount = 0;
    for (size_t i = 0; i < count; ++i) {
        if (parts.m_RectangleCounts[i] < 0) {
            return false;
        }
        rectangleCount += static_cast<size_t>(parts.m_RectangleCounts[i]);
    }
    return parts.m_Rectangles.size() >= 4 * rectangleCount;
}

// The volumes' planes as the camera sees them, each volume after an item with their number. Gives the place
// of that item for each volume.
std::vector<uint32_t> AddPlanes(vNEClipMapLayers& layers, const KelRurClipMapData& data,
                                const vMatrix& placement, const vCamera* camera) {
    // Takes points from the camera's space back to the volume's own; without a camera, from the
    // space that placement leads to.
    vMatrix toModel;
    InvertAffineMatrix4d(placement.Data(), toModel.Data());
    if (camera) {
        vMatrix::MultiplyAB(toModel, toModel, camera->m_InverseView);
    }
    std::vector<uint32_t> headers;
    for (const KelRurClipMapData::Volume& volume : data.m_Volumes) {
        // With one item already stored and two volumes of 6 and 4 planes, the headers are 1 and 1
        // + 1 + 6 = 8.
        headers.push_back(GetItemCount(layers));
        const auto count = static_cast<float>(volume.m_PlaneCount);
        layers.AddItem({count, count, count, count});
        for (uint32_t i = 0; i < volume.m_PlaneCount; ++i) {
            const float* const plane = volume.m_Planes + 4 * size_t{i};
            vNEClipMapLayers::vItem item;
            for (int k = 0; k < 4; ++k) {
                // Planes go by the inverse transposed.
                const double* const row = toModel.Data() + 4 * k;
                // A placement that shifts by 5 along x, without a camera, has an inverse whose
                // last four values are (-5, 0, 0, 1), so the plane (1, 0, 0, 0) becomes (1, 0, 0,
                // -5).
                item[static_cast<size_t>(k)] = static_cast<float>(row[0] * plane[0] + row[1] * plane[1] +
                                                                  row[2] * plane[2] + row[3] * plane[3]);
            }
            layers.AddItem(item);
        }
    }
    return headers;
}

}  // namespace

const KelMetaClass* vVolSectioningRender::MetaObject() {
    static const KelMetaClass meta("vVolSectioningRender", KelDrawRender::MetaObject());
    return &meta;
}

vVolSectioningRender::vVolSectioningRender(KelSupport* support, vPassSystemRuntime* runtime)
    : KelDrawRender(support), m_Runtime(runtime) {}

void vVolSectioningRender::Push(const vVolCameraViewpoints* viewpoints, vPushContext& context) {
    const vDisplayList* const pass = context.GetCurrentList();
    if (!m_Support || !viewpoints || !m_Runtime || !pass) {
        return;
    }
    // Set before the replay, as it also switches the matrix stack and both Draw methods on. A pass
    // that Prepare let through for its required mask alone gives 0 here and ends.
    m_Mode = _ReadMode(*pass);
    if (m_Mode == 0) {
        return;
    }
    m_PushContext = &context;
    KelViewpoint* const viewpoint = viewpoints->m_Main.Get();
    if (!viewpoint || !viewpoint->Is3D() || !context.m_RenderData) {
        return;
    }
    std::vector<vNEClipMapLayers*> layers;
    if (m_Mode & eSectionProfile) {
        layers.push_back(context.m_RenderData->m_SectionProfileLayers);
    }
    if (m_Mode & eClippingVolume) {
        layers.push_back(context.m_RenderData->m_ClippingVolumeLayers);
    }
    vVolBatcher* const batcher = vVolBatcher::GetInstance();
    if (!batcher || std::ranges::count(layers, nullptr) > 0) {
        return;
    }
    std::ranges::for_each(layers, &vNEClipMapLayers::NextLayer);
    // The background of a clipping volume is opened before the triangles that lie over it, so the
    // batches must keep the order of the calls.
    batcher->m_Sort.m_Mode = vVolSortState::eAsCalled;
    _Draw(*viewpoint);
    // _Draw has to come first: it sets the viewport size used here and fills the layers.
    for (vNEClipMapLayers* const map : layers) {
        map->BuildImages(static_cast<uint32_t>(m_State.m_ViewportWidth),
                         static_cast<uint32_t>(m_State.m_ViewportHeight));
    }
    batcher->Generate(&context);
}

uint32_t vVolSectioningRender::_ReadMode(const vDisplayList& pass) const {
    uint32_t mode = 0;
    for (uint32_t bit = 0; bit < 64; ++bit) {
        // The runtime gives filters their bits, so a set bit is told by its name: mask 5 asks for
        // the names of bits 0 and 2. With both filters present the mode is 3.
        const char* const name = pass.m_FilterMask >> bit & 1 ? m_Runtime->GetFilterName(bit) : nullptr;
        // A string_view must not be built from a null pointer.
        const std::string_view filter = name ? name : "";
        if (filter == vNEFilter::GetFilterStr(vNEFilter::EType::SectionProfile)) {
            mode |= eSectionProfile;
        } else if (filter == vNEFilter::GetFilterStr(vNEFilter::EType::ClippingVolume)) {
            mode |= eClippingVolume;
        }
    }
    return mode;
}

void vVolSectioningRender::_Draw(KelViewpoint& viewpoint) {
    constexpr uint32_t k3DTypeCount = 50;
    BeginDraw(&viewpoint);
    int x = 0, y = 0, width = 0, height = 0;
    viewpoint.GetGLViewport(x, y, width, height);
    // An empty viewport keeps the size that m_State already holds. DrawClippingSections divides by
    // it and checks it again.
    if (width > 0 && height > 0) {
        m_State.m_ViewportWidth = static_cast<float>(width);
        m_State.m_ViewportHeight = static_cast<float>(height);
    }
    for (uint32_t type = 0; type < k3DTypeCount; ++type) {
        BeginDrawDL(type);
        DrawDLL(viewpoint.GetFilledDisplayList(), type);
        EndDrawDL(type);
    }
    EndDraw(&viewpoint);
}

int vVolSectioningRender::PushMatrix(const Kel3x3Matrix& matrix) {
    _PushMatrix(vMatrix(matrix.GetMatrix()));
    return 0;
}

int vVolSectioningRender::PushMatrix(const Kel4x4Matrix& matrix) {
    vMatrix values;
    matrix.GetMatrix(values.Data());
    _PushMatrix(values);
    return 0;
}

void vVolSectioningRender::_PushMatrix(const vMatrix& matrix) {
    if (m_Mode != 0) {
        vMatrix product;
        // The new matrix goes on the right, so back() leads from the innermost space outwards
        // through all that were pushed.
        vMatrix::MultiplyAB(product, m_Matrices.back(), matrix);
        m_Matrices.push_back(product);
    }
}

int vVolSectioningRender::PopMatrix(KelRender*) {
    // Keeps the first entry, so back() is valid even after one pop too many. The mode is fixed
    // during a replay, so pushes and pops are ignored together.
    if (m_Mode != 0 && m_Matrices.size() > 1) {
        m_Matrices.pop_back();
    }
    return 0;
}

void vVolSectioningRender::DrawClippingSections(l_KelRurClippingSectionsFilter* filter) {
    const vDisplayList* const pass = m_PushContext ? m_PushContext->GetCurrentList() : nullptr;
    vNEClipMapLayers* const layers =
        pass && m_PushContext->m_RenderData ? m_PushContext->m_RenderData->m_SectionProfileLayers : nullptr;
    const float width = m_State.m_ViewportWidth;
    const float height = m_State.m_ViewportHeight;
    if (!(m_Mode & eSectionProfile) || !filter || !layers || !(width > 0) || !(height > 0)) {
        return;
    }
    const vVolClipMapKey key(*pass, m_Matrices.back(), filter);
    KelScreenPartitioning parts;
    // The same filter under the same matrix needs one slice per layer. Contains comes first, as it
    // spares the partitioning.
    if (layers->Contains(key.m_Matrix, key.m_Filter) ||
        FAILED(filter->ComputeScreenBasedPartitioning(m_State.m_3DViewpoint, m_State.m_Viewport,
                                                      Kel4x4Matrix(m_Matrices.back().Data()), width, height,
                                                      m_State.m_MMInSupportUnit, m_State.m_RatioWH, parts)) ||
        !IsComplete(parts)) {
        return;
    }
    vMaterial* const material = layers->AcquireLayerMaterial();
    const int32_t slice = material ? layers->AddMatrix(key.m_Matrix, key.m_Filter) : -1;
    vVolVertexCursor cursor;
    if (slice < 0 || !Open(cursor, *material, 3 * static_cast<size_t>(parts.m_Count))) {
        return;
    }
    // From pixels to clip space.
    SetUp(*material, "ScreenSpace", {2.0 / width, 0, 0, 0, 0, 2.0 / height, 0, 0, 0, 0, 1, 0, -1, -1, 0, 1});
    // Rectangles lie packed, triangle after triangle, so both pointers run on through the loop and
    // never start over.
    const float* point = parts.m_Points.data();
    const float* rectangle = parts.m_Rectangles.data();
    for (size_t i = 0; i < static_cast<size_t>(parts.m_Count); ++i) {
        // Taken before the header is added: with 5 items stored and 2 rectangles, the corners name
        // item 5, the rectangles go to 6 and 7, and the next triangle starts at 8.
        const uint32_t item = GetItemCount(*layers);
        for (int corner = 0; corner < 3; ++corner, point += 2) {
            // Turns y upwards: at height 600 a point at 150 is written as 450, which the matrix
            // takes to 2 / 600 * 450 - 1 = 0.5.
            Write(cursor, point[0], height - point[1], item, slice);
        }
        const int rectangleCount = parts.m_RectangleCounts[i];
        layers->AddItem({static_cast<float>(rectangleCount), parts.m_Values[i], 0, 0});
        for (int r = 0; r < rectangleCount; ++r, rectangle += 4) {
            layers->AddItem({rectangle[0], rectangle[1], rectangle[2], rectangle[3]});
        }
    }
}

void vVolSectioningRender::DrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) {
    const vDisplayList* const pass = m_PushContext ? m_PushContext->GetCurrentList() : nullptr;
    vNEClipMapLayers* const layers =
        pass && m_PushContext->m_RenderData ? m_PushContext->m_RenderData->m_ClippingVolumeLayers : nullptr;
    if (!(m_Mode & eClippingVolume) || !filter || !layers ||
        filter->GetClippingMethod() != l_KelRurClippingVolumesFilter::eClipMap) {
        return;
    }
    const vVolClipMapKey key(*pass, m_Matrices.back(), filter);
    if (layers->Contains(key.m_Matrix, key.m_Filter)) {
        return;
    }
    Kel4x4Matrix clipMatrix;
    bool isInScreenSpace = false;
    const KelRurClipMapComputer* const computer =
        filter->GetData(m_State.m_3DViewpoint, m_Support, Kel4x4Matrix(m_Matrices.back().Data()), clipMatrix,
                        isInScreenSpace);
    const KelRurClipMapData* const data = computer ? computer->GetData() : nullptr;
    // Checked before a material or slice is taken, so an empty volume uses up neither.
    if (!data || data->m_Triangles.empty()) {
        return;
    }
    vMaterial* const background = layers->AcquireLayerMaterial();
    vMaterial* const foreground = layers->AcquireLayerMaterial();
    const int32_t slice = background && foreground ? layers->AddMatrix(key.m_Matrix, key.m_Filter) : -1;
    if (slice < 0) {
        return;
    }
    // Where no volume lies, the map names an item without planes.
    if (slice == 0) {
        // Added once, with the first slice; the backgrounds of later slices name item 0 too.
        layers->AddItem({});
    }
    SetUp(*background, "ScreenSpace", vMatrix::kIdentity);
    vVolVertexCursor cursor;
    constexpr float kScreen[6][2] = {{-1, -1}, {1, -1}, {-1, 1}, {1, -1}, {1, 1}, {-1, 1}};
    if (Open(cursor, *background, std::size(kScreen))) {
        for (const auto& [x, y] : kScreen) {
            Write(cursor, x, y, 0, slice);
        }
        // The same cursor is opened again for the foreground below.
        cursor.Unlock();
    }

    vMatrix placement;
    clipMatrix.GetMatrix(placement.Data());
    SetUp(*foreground, isInScreenSpace ? "ScreenSpace" : "Default", placement);
    // The planes belong to the volume's model space and take the matrix of the stack, while the
    // triangles are placed by the clip matrix of the filter.
    const std::vector<uint32_t> headers = AddPlanes(*layers, *data, m_Matrices.back(), pass->m_Camera.Get());
    const auto isValid = [&](const KelRurClipMapData::Triangle& triangle) {
        return triangle.m_Volume < headers.size() &&
               std::ranges::all_of(triangle.m_Points, [&](uint32_t p) { return p < data->m_Points.size(); });
    };
    // Open needs the number of vertices beforehand, so the valid triangles are counted first, and
    // the loop below must use the same test to write just 3 * count.
    const auto count = static_cast<size_t>(std::ranges::count_if(data->m_Triangles, isValid));
    if (count == 0 || !Open(cursor, *foreground, 3 * count)) {
        return;
    }
    for (const KelRurClipMapData::Triangle& triangle : data->m_Triangles) {
        if (isValid(triangle)) {
            for (const uint32_t p : triangle.m_Points) {
                Write(cursor, data->m_Points[p][0], data->m_Points[p][1], headers[triangle.m_Volume], slice);
            }
        }
    }
}
