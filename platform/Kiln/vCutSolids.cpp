#include "Kiln/vCutSolids.h"

#include <algorithm>

vCutSolids::vCutSolids(uint32_t width, uint32_t height, const vDrawViewport& viewport,
                       const Matrix& projection)
    : m_Viewport(viewport), m_Faces(width, height) {
    Matrix::Invert(m_ClipToView, projection);
}

void vCutSolids::Add(uint64_t part, const Draw& draw, std::span<const vProgramMath::Float4> planes) {
    m_Entries.push_back({part, draw, _Project(planes)});
}

void vCutSolids::Close(std::vector<Draw>& draws) {
    std::ranges::stable_sort(m_Entries, {}, &Entry::m_Part);
    for (auto first = m_Entries.begin(); first != m_Entries.end();) {
        const auto end = std::find_if(first, m_Entries.end(),
                                      [&](const Entry& entry) { return entry.m_Part != first->m_Part; });
        m_Solids.emplace_back(static_cast<uint32_t>(m_Solids.size() + 1), m_Faces);
        for (const bool isInside : {false, true}) {
            std::for_each(first, end, [&](Entry& entry) { _Append(entry, isInside, draws); });
        }
        first = end;
    }
    m_Entries.clear();
}

// Planes turn into clip space by the inverse of what turns points.
vSectionInView vCutSolids::_Project(std::span<const vProgramMath::Float4> planes) const {
    std::vector<vSectionInView::Plane> projected(planes.size());
    for (size_t i = 0; i < planes.size(); ++i) {
        for (size_t column = 0; column < 4; ++column) {
            for (size_t row = 0; row < 4; ++row) {
                projected[i][column] += planes[i][row] * m_ClipToView.Data()[4 * column + row];
            }
        }
    }
    return {std::move(projected), m_Viewport};
}

void vCutSolids::_Append(Entry& entry, bool isInside, std::vector<Draw>& draws) {
    using Rasterizer = vRasterizerState;
    constexpr uint32_t kCullFrontFaces = 1u << 17;
    vDrawValues& values = m_Values.emplace_back(vDrawValues::Of(entry.m_Draw.m_Constants.get()));
    values.m_Cut = &m_Cuts.emplace_back(m_Solids.back(), entry.m_Section);
    Draw& draw = draws.emplace_back(entry.m_Draw);
    draw.m_Constants = std::shared_ptr<const void>(entry.m_Draw.m_Constants, &values);
    draw.m_Rasterizer.m_Flags &= ~uint32_t{Rasterizer::eCullMode};
    if (isInside) {
        draw.m_Rasterizer.m_Flags |= kCullFrontFaces;
        return;
    }
    draw.m_Program = &GetFirstFacesProgram();
    draw.m_DepthStencil = {};
    draw.m_Blend = {};
}
