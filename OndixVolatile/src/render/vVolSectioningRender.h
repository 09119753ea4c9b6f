#pragma once
#include <Arbor/KelDrawRender.h>
#include <OndixMath/vTMatrix44.h>

#include <cstdint>
#include <deque>

class vPassSystemRuntime;
class vPushContext;
class vDisplayList;
struct vVolCameraViewpoints;

// Draws the maps by which the sections and clipping volumes of a pass clip later ones. Replays the host's
// display lists only to catch these filters; all else that is drawn through it is ignored. Belongs to a
// vVolRenderable for one render request. Main thread.
class vVolSectioningRender : public KelDrawRender {
public:
    // Neither is owned; both may be null.
    vVolSectioningRender(KelSupport* support, vPassSystemRuntime* runtime);

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Adds the maps of the context's current pass to the viewpoint's layers. Passes without such a filter
    // draw nothing.
    virtual void Push(const vVolCameraViewpoints* viewpoints, vPushContext& context);

    bool ShowsReps() const override { return false; }
    void InheritAttributes(const KelGraphicAttributeSet*, uint32_t) override {}
    void SetCurrentAttribute(const KelGraphicAttributeSet&) override {}
    void SetCurrentMaterial(KelGraphicMaterial*) override {}
    void DrawDynamicGP(KelDynamicGP*, KelViewpoint*, const KelViewportRectangle&) override {}

    // Kept only while the pass has a filter. The first entry is never taken off.
    int PushMatrix(const Kel3x3Matrix& matrix) override;
    int PushMatrix(const Kel4x4Matrix& matrix) override;
    int PopMatrix(KelRender* render) override;

    void DrawClippingSections(l_KelRurClippingSectionsFilter* filter) override;
    void DrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) override;

protected:
    using vMatrix = ONK::vTMatrix44<double>;
    enum Mode : uint32_t { eSectionProfile = 1, eClippingVolume = 2 };

    // The maps that the pass asks for: bits of Mode.
    uint32_t _ReadMode(const vDisplayList& pass) const;
    void _Draw(KelViewpoint& viewpoint);
    void _PushMatrix(const vMatrix& matrix);

    vPassSystemRuntime* m_Runtime;
    vPushContext* m_PushContext = nullptr;
    std::deque<vMatrix> m_Matrices{vMatrix()};
    uint32_t m_Mode = 0;
};
