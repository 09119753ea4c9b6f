/*
 * Carries the host's part of a drawing surface: size, settings and viewpoints, with neutral
 * defaults for drawing and capturing that derived supports override. Viewpoints are kept twice, in
 * the drawing list and as counted references, and AddViewpoint and RemoveViewpoint change both. A
 * second support, made on demand by createSupport through the installed creator, then receives the
 * 3D viewpoint and is drawn by LaunchJobCompute to run the compute jobs.
 */
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelSupport.h>
#include <Arbor/RurGPGPUScheduler.h>
#include <Arbor/l_KelSupport.h>
#include <OndixKernel/vDirectStats.h>

#include <algorithm>
#include <utility>

KelCharacterFont* KelSupport::_kelfont = nullptr;

namespace {

KelSupport::SupportCreator& GetSupportCreator() {
    // Built at first use, so a creator can be installed even while other load-time objects are
    // still being made.
    static KelSupport::SupportCreator creator;
    return creator;
}

}  // namespace

const KelMetaClass* KelSupport::MetaObject() {
    static const KelMetaClass meta("KelSupport", KelBaseUnknown::MetaObject());
    return &meta;
}

// The letter has to exist before the model's letter settings can be copied into it. Pointers in
// m_Settings, such as the colour map, are copied as pointers, so both supports then refer to the
// same objects.
KelSupport::KelSupport(const KelSupport* model) : m_Letter(std::make_unique<l_KelSupport>(*this)) {
    if (model) {
        m_Settings = model->m_Settings;
        m_Letter->m_Settings = model->m_Letter->m_Settings;
        m_Width = model->m_Width;
        m_Height = model->m_Height;
    }
}

// The size is set after the model's has been taken over, so the given one wins.
KelSupport::KelSupport(int width, int height, const KelSupport* model) : KelSupport(model) {
    SetWidthAndHeight(static_cast<float>(width), static_cast<float>(height));
}

KelSupport::~KelSupport() {
    if (m_ComputeSupport) {
        m_ComputeSupport->Release();
    }
}

void KelSupport::AddViewpoint(KelViewpoint* viewpoint, int index) {
    if (viewpoint) {
        // Each call takes a reference of its own, so a viewpoint added twice is held until it has
        // been removed twice.
        m_HeldViewpoints.emplace_back(viewpoint);
        m_Viewpoints.Insert(viewpoint, index);
    }
}

void KelSupport::RemoveViewpoint(KelViewpoint* viewpoint) {
    // Leaves the list before its reference is dropped, as that may be the last one and end the
    // viewpoint.
    m_Viewpoints.Remove(viewpoint);
    const auto held = std::find_if(m_HeldViewpoints.begin(), m_HeldViewpoints.end(),
                                   [=](const auto& reference) { return reference.Get() == viewpoint; });
    if (held != m_HeldViewpoints.end()) {
        m_HeldViewpoints.erase(held);
    }
}

KelRender* KelSupport::CreateCullingRender() {
    return new KelCullingRender(this);
}

void* KelSupport::CaptureDepth(uint32_t) {
    return nullptr;
}

// There is no frame to read here, so the given image comes back untouched, and null stays null.
KelPixelImage* KelSupport::CapturePixelImage(uint32_t, uint32_t, uint32_t, uint32_t, KelPixelImage* image,
                                             int) {
    return image;
}

KelTexturePixelImage* KelSupport::CaptureTexturePixelImage(uint32_t, uint32_t, uint32_t, uint32_t,
                                                           KelTexturePixelImage* image, int) {
    return image;
}

void KelSupport::CaptureVisuTexture(uint32_t, uint32_t, uint32_t, uint32_t, KelVisuTexture*) {}

void KelSupport::CaptureTexture(uint32_t, uint32_t, uint32_t, uint32_t, IRurTexturePtr, uint32_t) {}

void KelSupport::CaptureTexture(uint32_t, uint32_t, uint32_t, uint32_t, IRurTexture*, uint32_t) {}

void KelSupport::DrawWithDefaultRender(list<KelViewpoint>&) {}

void KelSupport::_PerformDraw(KelViewpoint*) {}

void KelSupport::GetViewpointMemoryStatistics(KelViewpoint*, uint64_t sizes[6], float fragmentation[2]) {
    std::fill_n(sizes, 6, 0);
    std::fill_n(fragmentation, 2, 0.0f);
}

void* KelSupport::QueryRasterizer(uint32_t) {
    return nullptr;
}

void* KelSupport::CaptureColor(int, uint32_t) {
    return nullptr;
}

vDirectStats& KelSupport::GetObserverStats(KelViewpoint*, vDirectStats& stats) {
    return stats = {};
}

void KelSupport::GetWidthAndHeight(float& width, float& height) const {
    width = m_Width;
    height = m_Height;
}

void KelSupport::SetWidthAndHeight(float width, float height) {
    m_Width = width;
    m_Height = height;
}

void KelSupport::ResetDL(const list<KelViewpoint>& viewpoints) {
    for (KelViewpoint* viewpoint : viewpoints) {
        viewpoint->ResetFilledDisplayList();
    }
}

void KelSupport::DrawWithRender(KelCullingRender* render, const list<KelViewpoint>& viewpoints) {
    if (render) {
        render->Draw(viewpoints);
    }
}

// Compute supports that already exist are kept; a new creator counts only for later calls of
// createSupport.
void KelSupport::SetSupportCreator(SupportCreator creator) {
    GetSupportCreator() = std::move(creator);
}

bool KelSupport::createSupport() {
    // One that was made is kept for good, while a creator that answered null is asked again at the
    // next call.
    if (!m_ComputeSupport && GetSupportCreator()) {
        m_ComputeSupport = GetSupportCreator()(*this);
    }
    return m_ComputeSupport != nullptr;
}

// Comes after createSupport: a viewpoint given earlier goes into this support's own list and isn't
// moved later.
void KelSupport::Set3DViewpoint(Kel3DViewpoint* viewpoint) {
    (m_ComputeSupport ? m_ComputeSupport : this)->AddViewpoint(viewpoint);
}

void KelSupport::LaunchJobCompute() {
    RurGPGPUScheduler* scheduler = RurGPGPUScheduler::GetInstance();
    if (!scheduler) {
        return;
    }
    if (m_ComputeSupport) {
        l_KelSupportSettings& settings = m_ComputeSupport->GetLetter()->m_Settings;
        // Put back after the draw, since these settings belong to the compute support and outlast
        // this call.
        settings.m_GPGPUOnlyDraw = true;
        m_ComputeSupport->Draw();
        settings.m_GPGPUOnlyDraw = false;
    } else {
        scheduler->RunComputeJobs();
    }
    // Emptied on both paths, so that the next launch doesn't start with the jobs of this one.
    scheduler->ClearComputeList();
}

void KelSupport::GetStereoMode(int* mode, float* value) const {
    if (mode) {
        *mode = m_Settings.m_StereoMode;
    }
    if (value) {
        *value = m_Settings.m_StereoValue;
    }
}

int KelSupport::ViewMode(int mask) const {
    // With m_ViewMode 6, mask -1 gives 6, mask 12 gives 1 because bit 4 is shared, and mask 8
    // gives 0.
    const auto modes = static_cast<int>(m_Settings.m_ViewMode);
    return mask == -1 ? modes : (modes & mask) != 0;
}

void KelSupport::GetBackgroundColor(float& red, float& green, float& blue) const {
    red = m_Settings.m_BackgroundColor.m_Red;
    green = m_Settings.m_BackgroundColor.m_Green;
    blue = m_Settings.m_BackgroundColor.m_Blue;
}

void KelSupport::GetDefaultMaterialProperties(float& lightingScale, float& specular, float& shininess) const {
    lightingScale = m_Settings.m_DefaultMaterialProperties[0];
    specular = m_Settings.m_DefaultMaterialProperties[1];
    shininess = m_Settings.m_DefaultMaterialProperties[2];
}

void KelSupport::GetGlobalAmbientLight(float& red, float& green, float& blue) const {
    red = m_Settings.m_GlobalAmbientLight[0];
    green = m_Settings.m_GlobalAmbientLight[1];
    blue = m_Settings.m_GlobalAmbientLight[2];
}

uint32_t KelSupport::GetClippingPlaneInfo(uint32_t& mode, const float*& points, const float*& normals) const {
    mode = m_Settings.m_ClippingPlaneMode;
    // The arrays lie without gaps, so plane i starts at float 3 * i: plane 2 has its point in
    // points[6] to points[8]. Both pointers are set even when the count is 0.
    points = m_Settings.m_ClippingPlanes.m_Points[0].data();
    normals = m_Settings.m_ClippingPlanes.m_Normals[0].data();
    // The host writes the count freely, but there is room for six planes: a count of 9 is answered
    // as 6, which keeps readers inside the arrays.
    return std::min<uint32_t>(m_Settings.m_ClippingPlanes.m_Count, 6);
}
