/*
 * Builds a triangle whose features are made by code of this plugin, so that a test can unload it
 * and see whether the engine still depends on that code.
 */
#include <Arbor/KelReps.h>
#include <Arbor/RurSGFeatures.h>
#include <Arbor/RurSGOccurrenceObserver.h>

// A plugin of a host, which makes a part with all features. One reference for the caller.
extern "C" __attribute__((visibility("default"))) KelRep* MakePart() {
    auto* const part = new KelSurfacicRep;
    part->m_Vertices.Set(KelVizVertexBuffer::ePositions, {-9, -9, 0, 9, -9, 0, 0, 9, 0});
    part->m_Triangles = std::vector<uint16_t>{0, 1, 2};
    RurSGOccurrenceHook& hook = RurSGOccurrenceHook::Of(*part);
    hook.SetMatrix({});
    // Edit makes a feature on first use, so the bare call is enough and its result can be dropped.
    hook.Edit<RurSGMaterialFeature>();
    hook.Edit<RurSGAttributesFeature>().m_AttributesA |= vGfxAttrib::eSurface;
    hook.Edit<RurSGAnnotationFilterFeature>();
    hook.Edit<RurSGGeometryFeature>();
    hook.Edit<RurSGAnnotationValueFeature>();
    hook.Edit<RurSGRenderPropBitfield>();
    hook.Edit<RurSGTextureMatrixFeature>();
    hook.Edit<RurSGFilterFeature>();
    hook.Edit<RurSGLayerPriorityFeature>();
    return part;
}
