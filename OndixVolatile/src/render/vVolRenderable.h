#pragma once
#include <Kiln/vPassSystemRuntime.h>
#include <Kiln/vRenderable.h>
#include <OndixKernel/vPointers.h>

#include <memory>

class KelSupport;
class vNEMaterialCache;
class vVolCullingFrame;
class vVolRender;
class vVolSectioningRender;

// Draws the culled frames of one viewpoint: replays each pass through the two draw renders, which it owns for
// one render request. Held by the viewpoint's culling system. Main thread.
class vVolRenderable final : public vRenderable {
public:
    // Null when memory runs out. The support is not owned.
    static ONK::vRefPtr<vVolRenderable> Create(KelSupport* support);
    ~vVolRenderable() override;

    // The frame to draw, and renders for it.
    void CreateRenders(vVolCullingFrame* frame, vNEMaterialCache* materials);
    // Fills the display lists of all passes. The sections of a pass come before what they cut.
    void Prepare(vPushContext& context);
    // At the end of a request: drops renders and frame and, if asked to, what the host's culling left in the
    // frame's viewpoints.
    void ResetDisplayLists(bool resetViewpoints);
    // May be null. Renders take the runtime of the moment in which they are made.
    void SetPassSystemRuntime(vPassSystemRuntime* runtime) { m_Runtime = runtime; }

    // Everything happens in Prepare, for all passes at once.
    void Push(vPushContext&, vNode3D*) override {}

private:
    explicit vVolRenderable(KelSupport* support);

    std::unique_ptr<vVolSectioningRender> m_SectioningRender;
    std::unique_ptr<vVolRender> m_Render;
    ONK::vSmartPtr<vPassSystemRuntime> m_Runtime;
    KelSupport* m_Support;
    ONK::vSmartPtr<vVolCullingFrame> m_Frame;
};
