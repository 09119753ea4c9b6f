/*
 * Works out once per draw what rasterizing needs to know. A viewport turns a rectangle and a depth
 * range into centres and half sizes, and a draw state keeps a copy of one. The state's constructor
 * returns early for a draw with nothing to show, which leaves m_Runs empty and the members
 * assigned after it at their defaults. Later choices build on earlier ones, so the order of the
 * assignments counts.
 */
#include <Anvil/vDrawState.h>

#include <algorithm>
#include <cmath>

namespace {

using Rectangle = vSoftwareDevice::Rectangle;
using Rasterizer = vRasterizerState;

constexpr float kWidestLine = 1024;

}  // namespace

vDrawViewport::vDrawViewport(const Rectangle& rectangle, const std::array<float, 2>& depthRange) {
    constexpr float kFarthest = 1 << 20;  // within the fixed-point numbers of the rasterizer
    const auto set = [&](size_t axis, double first, double last) {
        const double center = (first + last) / 2;
        const double halfSize = (last - first) / 2;
        m_Center[axis] = static_cast<float>(center);
        m_HalfSize[axis] = static_cast<float>(halfSize);
        // Solves |center| + guard * halfSize = kFarthest: for edges 0 and 1920 that is (1048576 -
        // 960) / 960, about 1091 times w.
        m_Guard[axis] = static_cast<float>((kFarthest - std::fabs(center)) / halfSize);
    };
    set(0, rectangle.m_Left, rectangle.m_Right);
    set(1, rectangle.m_Top, rectangle.m_Bottom);
    m_DepthCenter = (depthRange[0] + depthRange[1]) / 2;
    m_DepthHalfSize = (depthRange[1] - depthRange[0]) / 2;
}

vDrawState::vDrawState(const vSoftwareDevice::Draw& draw, const vDrawMesh& mesh, const vDrawTargets& targets,
                       const vDrawViewport& viewport, const Rectangle& bounds,
                       const vSoftwareDevice::Output& output)
    : m_Draw(&draw),
      m_Mesh(&mesh),
      m_Depths(targets, draw, mesh, output.m_Samples),
      m_Colors(targets, draw.m_Blend, draw.m_Alpha),
      m_Viewport(viewport),
      m_Bounds(draw.m_HasScissor ? bounds.Intersect(draw.m_Scissor) : bounds),
      m_Samples(output.m_Samples) {
    if (draw.m_Program == nullptr || draw.m_Commands == nullptr || m_Bounds.IsEmpty()) {
        return;
    }
    m_Runs = mesh.GetRuns(*draw.m_Commands);
    if (m_Runs.empty()) {
        return;
    }
    const vDrawProgram& program = *draw.m_Program;
    const void* const constants = draw.m_Constants.get();
    m_VaryingCount = std::min(program.GetVaryingCount(constants), vDrawProgram::kMaxVaryings);
    // Both counts are capped on their own, and the clip distances begin at m_VaryingCount among a
    // vertex's values.
    m_ValueCount =
        m_VaryingCount + std::min(program.GetClipDistanceCount(constants), vDrawProgram::kMaxClipDistances);
    m_Coordinates = program.GetCoordinates(constants);
    m_CoordinateCount = m_Coordinates != vDrawProgram::kNone ? program.GetCoordinateCount(constants) : 0;
    m_Normal = program.GetNormal(constants);
    // One that writes nothing needn't have the others written first.
    m_IsSorted =
        output.m_IsSortedByDepth &&
        ((draw.m_Blend.m_Targets[0].m_Blend != 0 && draw.m_DepthStencil.m_DepthTest != 0) || WritesNothing());
    const Rasterizer::Desc& rasterizer = draw.m_Rasterizer;
    const uint32_t flags = rasterizer.m_Flags;
    m_IsWireframe = (flags & Rasterizer::eSolidFill) == 0;
    m_IsFrontCulled = (flags & Rasterizer::eCullFront) != 0;
    m_IsBackCulled = (flags & Rasterizer::eCullBack) != 0;
    m_IsFrontCounterClockwise = (flags & Rasterizer::eFrontFace) != 0;
    m_HasDepthBias = rasterizer.m_DepthBias != 0 || rasterizer.m_SlopeBias != 0;
    m_IsOpaque = draw.m_Blend.m_Targets[0].m_Blend == 0 && draw.m_Blend.m_Targets[0].m_Logic == 0 &&
                 draw.m_DepthStencil.m_Stencil == 0;
    // Texels of several primitives may wait together only if they are sorted or belong to opaque
    // faces without holes. m_IsOpaque looks at the blending of the first target alone, so
    // independent blending, where others may differ, rules the second case out.
    m_FillsGroups =
        !m_Depths.IsTestedLast() &&
        (m_IsSorted || (m_IsOpaque && draw.m_Blend.m_IndependentBlend == 0 && !program.HasHoles(constants)));
    m_FindsNearest = m_FillsGroups && !m_IsSorted && m_Colors.WritesNothing() && m_Depths.FindsNearest();
    // Zero, negative and NaN widths become 1.
    const float givenWidth = rasterizer.m_LineWidth > 0 ? std::min(rasterizer.m_LineWidth, kWidestLine) : 1;
    const int32_t lineWidth = std::max(static_cast<int32_t>(givenWidth + 0.5f), 1);
    m_LineWidth = lineWidth * m_Samples;
    // Thinner ones, as in smoothed thumbnails, are half a pixel wide, a quarter and so on: then level ones
    // stay within one.
    for (float least = 0.75f; m_LineWidth > 1 && givenWidth < least; least /= 2) {
        // With 8 samples a width of 0.3 starts at 8 texels, goes to 4 for being below 0.75 and to
        // 2 for being below 0.375, and stays there because it isn't below 0.1875.
        m_LineWidth /= 2;
    }
    m_LineSquare = std::min(m_LineWidth, m_Samples);
    if ((flags & Rasterizer::eLineStipple) != 0) {
        // At least 1, since 0 stands for whole lines.
        m_StippleFactor = std::clamp(rasterizer.m_StippleFactor, 1u, 256u);
        m_StipplePattern = flags & Rasterizer::eStipplePattern;
    }
    constexpr int32_t kWide = 4;
    // Needs the final m_StippleFactor, so it comes after the pattern: stippled lines don't count
    // as wide.
    m_HasWideLines = lineWidth >= kWide && m_StippleFactor == 0;
}
