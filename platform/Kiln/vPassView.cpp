/*
 * Works out, for one view of the current pass, which texture layers it draws into, the rectangle
 * and depths it covers there, and the matrices it sees the scene with. The constructor resolves
 * the targets first, since the size they leave decides the scale of points; then it takes the
 * camera and adapts the projection when an eye is drawn with its father's camera. Viewport and
 * scissor are derived afterwards from the stored output.
 */
#include "Kiln/vPassView.h"

#include "Kiln/vConstantBuffers.h"
#include "Kiln/vPassDesc.h"
#include "Kiln/vPassProgram.h"
#include "Kiln/vPassSystemRuntime.h"
#include "Kiln/vPushContext.h"

#include <Anvil/vGraphicsCore.h>

#include <algorithm>
#include <cmath>

namespace {

using Device = vSoftwareDevice;
using Matrix = vCamera::Matrix;

const vPassProgram::Step& GetStep(const vPushContext& context) {
    return context.GetProgram()->m_Steps[context.GetCurrentPass()];
}

// Rounds to the nearest pixel, halves away from zero, so 2.5 becomes 3. The clamp comes first
// because lround has no defined result for values that a long cannot hold.
int32_t ToPixels(float value) {
    constexpr float kFarthest = 32768;
    return static_cast<int32_t>(std::lround(std::clamp(value, -kFarthest, kFarthest)));
}

// With several views a camera may name replacements: view 0 takes the left one, a later view the
// right one. A replacement index that is negative or past the list leaves the camera itself.
const vCamera* FindCamera(const vPushContext& context, uint32_t view) {
    const uint32_t number = GetStep(context).m_CameraIndex;
    const vCamera* camera = number < context.m_Cameras.size() ? context.m_Cameras[number] : nullptr;
    if (camera != nullptr && vPassView::GetCount(context) > 1) {
        const int32_t index = view == 0 ? camera->m_LeftReplaceIndex : camera->m_RightReplaceIndex;
        if (index >= 0 && static_cast<size_t>(index) < context.m_Cameras.size()) {
            camera = context.m_Cameras[static_cast<size_t>(index)];
        }
    }
    return camera;
}

// The camera of the view's eye, when a pass draws both with their father's camera.
const vCamera* FindEye(const vPushContext& context, uint32_t view, const vCamera& father) {
    // A single view, or a camera that is an eye itself, keeps its own matrices.
    if (vPassView::GetCount(context) == 1 || father.m_Eye != 0) {
        return nullptr;
    }
    const auto found = std::ranges::find_if(context.m_Cameras, [&](const auto& camera) {
        // Eyes count from 1 and views from 0, so view 0 looks for eye 1 among the camera's
        // children.
        return camera->m_FatherIndex == static_cast<int32_t>(GetStep(context).m_CameraIndex) &&
               camera->m_Eye == view + 1;
    });
    return found != context.m_Cameras.end() ? &**found : nullptr;
}

}  // namespace

uint32_t vPassView::GetCount(const vPushContext& context) {
    const vPassDesc& desc = *GetStep(context).m_Desc;
    // A count of 0 is raised to 1, so a pass has at least one view.
    return std::clamp(desc.GetWord(vPassKey::MultiviewSliceCount), 1u, vConstantBuffers::kViews);
}

vPassView::vPassView(const vPushContext& context, uint32_t number) : m_Number(number) {
    _FindOutput(context);
    // A lamp's map may have the size of the picture by chance.
    const bool isOfPicture = vPassSize{m_Width, m_Height} == context.GetRuntime()->GetDrawSize() &&
                             GetStep(context).m_Desc->GetAction() != "RenderShadowMap";
    m_PointScale = isOfPicture ? context.m_PointScale : context.m_PictureScale;
    // The ratio of the scales gives the samples: 4 over 2 makes 2. A target that is not the
    // picture has taken m_PictureScale just above, so its ratio is 1.
    m_Output.m_Samples =
        std::max(1, static_cast<int32_t>(std::lround(m_PointScale / context.m_PictureScale)));
    if (const vCamera* const camera = FindCamera(context, number)) {
        m_ViewMatrix = camera->m_View;
        m_Projection = camera->m_Projection;
        m_ViewProjection = camera->m_ViewProjection;
        if (const vCamera* const eye = FindEye(context, number, *camera)) {
            // The space of the lights and planes stays the camera's own.
            Matrix toEye;
            // m_ViewMatrix stays the father's, so the projection has to undo it: from the father's
            // view space to the world, to the eye's view, to the eye's clip space.
            Matrix::MultiplyAB(toEye, eye->m_View, camera->m_InverseView);
            Matrix::MultiplyAB(m_Projection, eye->m_Projection, toEye);
            m_ViewProjection = eye->m_ViewProjection;
        }
        m_IsMirrored = m_ViewMatrix.Determinant() < 0;
        // A negative index becomes a huge size_t, so the one comparison with the size rejects it
        // along with those past the end.
        const auto father = static_cast<size_t>(camera->m_FatherIndex);
        m_IsMirrorImage = father < context.m_Cameras.size() &&
                          (context.m_Cameras[father]->m_View.Determinant() < 0) != m_IsMirrored;
    }
}

void vPassView::_FindOutput(const vPushContext& context) {
    using Use = vPassSystemRuntime::Use;

    const vPassDesc& desc = *GetStep(context).m_Desc;
    vPassSystemRuntime& runtime = *context.GetRuntime();
    const uint32_t level = desc.GetWord(vPassKey::RenderTargetMipSlice);
    const auto add = [&](const vTexturePart& target, uint32_t targetLevel, uint32_t layer) -> Device::Target {
        const vTexture::ResourceDesc* const texture = vGraphicsCore::GetTextureDesc(target.m_Texture);
        // An empty target leaves the size alone. If no target is usable, m_Width stays kAll and
        // HasTargets() is false.
        if (texture == nullptr || targetLevel >= target.m_LevelCount || layer >= target.m_LayerCount) {
            return {};
        }
        const vTexture::LevelExtent extent =
            vTexture::GetLevelExtent(*texture, target.m_FirstLevel + targetLevel);
        m_Width = std::min(m_Width, extent.m_Width);
        m_Height = std::min(m_Height, extent.m_Height);
        // Level and layer count from the start of the part: level 1 of a part that begins at level
        // 2 is level 3 of the texture.
        return {target.m_Texture, target.m_FirstLevel + targetLevel, target.m_FirstLayer + layer};
    };
    const auto getLayer = [&](uint32_t slice) {
        constexpr uint32_t kAllLayers = 0xFFFFFFFF;
        // View 1 of slice 4 draws into layer 5.
        return (slice == kAllLayers ? 0 : slice) + m_Number;
    };
    // The programs give one colour; the other targets are those of the closed effects.
    if (desc.GetCount(vPassKey::RenderTargets) != 0) {
        m_Output.m_Colors.push_back(
            add(runtime.FindTarget(desc.GetText(vPassKey::RenderTargets, 0), Use::Color), level,
                getLayer(desc.GetWord(vPassKey::RenderTargetSlices, 0, 0))));
    }
    if (const std::string_view name = desc.GetText(vPassKey::DepthStencilTarget); !name.empty()) {
        // Depth takes level 0 of its part, whatever mip slice the colour asks for.
        m_Output.m_DepthStencil = add(runtime.FindTarget(name, Use::Depth), 0,
                                      getLayer(desc.GetWord(vPassKey::DepthStencilTargetSlice)));
    }
    // Relies on the order of the enumerators: FrontToBack and those before it count as sorted by
    // depth.
    m_Output.m_IsSortedByDepth = GetStep(context).m_SortOrder <= vSortOrder::FrontToBack;
    m_Output.m_Viewport = {0, 0, static_cast<int32_t>(m_Width), static_cast<int32_t>(m_Height)};
    float viewport[6];
    if (desc.GetFloats(vPassKey::Viewport, viewport)) {
        // The pass gives a corner and a size, the rectangle holds edges: 10, 20, 100, 50 becomes
        // 10, 20, 110, 70. Edges are rounded instead of sizes, so adjoining viewports meet without
        // a gap.
        m_Output.m_Viewport = {ToPixels(viewport[0]), ToPixels(viewport[1]),
                               ToPixels(viewport[0] + viewport[2]), ToPixels(viewport[1] + viewport[3])};
        m_Output.m_DepthRange = {viewport[4], viewport[5]};
    }
}

vDrawViewport vPassView::GetViewport() const {
    const Device::Rectangle targets = {0, 0, static_cast<int32_t>(m_Width), static_cast<int32_t>(m_Height)};
    return {m_Output.GetPlace(targets), m_Output.m_DepthRange};
}

vSoftwareDevice::Rectangle vPassView::GetScissor(const float (&corners)[4]) const {
    // Scissors count from the upper edge, the rows of the targets from the lower one.
    const auto& [left, first, right, last] = m_Output.m_Viewport;
    const auto getColumn = [&](float place) {
        return left + ToPixels(place * static_cast<float>(right - left));
    };
    const auto getRow = [&](float place) {
        return last - ToPixels(place * static_cast<float>(last - first));
    };
    // Counting from the other edge swaps the order of the rows. In a viewport of rows 0 to 100,
    // corners 0.1 and 0.4 become rows 90 and 60, so corners[3] gives the first row.
    return {getColumn(corners[0]), getRow(corners[3]), getColumn(corners[2]), getRow(corners[1])};
}
