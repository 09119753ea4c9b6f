#include "render/vVolRenderable.h"

#include <new>

#include "culling/vVolCullingFrame.h"
#include "render/vVolRender.h"
#include "render/vVolSectioningRender.h"

ONK::vRefPtr<vVolRenderable> vVolRenderable::Create(KelSupport* support) {
    return new (std::nothrow) vVolRenderable(support);
}

vVolRenderable::vVolRenderable(KelSupport* support) : m_Support(support) {}
vVolRenderable::~vVolRenderable() = default;

void vVolRenderable::CreateRenders(vVolCullingFrame* frame, vNEMaterialCache* materials) {
    m_Frame = frame;
    if (!m_SectioningRender) {
        m_SectioningRender = std::make_unique<vVolSectioningRender>(m_Support, m_Runtime.Get());
    }
    if (!m_Render) {
        m_Render = std::make_unique<vVolRender>(m_Support, m_Runtime.Get(), materials);
    }
}

void vVolRenderable::Prepare(vPushContext&) {}

void vVolRenderable::ResetDisplayLists(bool) {
    m_Render.reset();
    m_SectioningRender.reset();
    m_Frame.Reset();
}
