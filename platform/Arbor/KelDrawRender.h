#pragma once
#include <Abacus/KelMatrices.h>
#include <Arbor/IRurTexture.h>
#include <Arbor/KelClippingFilters.h>
#include <Arbor/KelDrawSettings.h>
#include <Arbor/KelDrawnPart.h>
#include <Arbor/KelGraphicAttributeSet.h>
#include <Arbor/KelGraphicPrimitives.h>
#include <Arbor/KelRender.h>
#include <Arbor/KelRenderEnums.h>
#include <Arbor/KelViewpoint.h>
#include <Spindle/KelUnicodeString.h>
#include <Windows/HResult.h>

#include <cstdint>

class Kel2DViewpoint;
class Kel3DViewpoint;
class KelCharacterFont;
class KelColorMap;
class KelDecalProjector;
class KelFreeTypeTextGP;
class KelGraphicMaterial;
class KelMaterialIBLParameters;
class KelPixelImage;
class RurMaterialApplication;
class RurPrimitive;
class RurRawBuffer;
class RurVerticesDescription;
class l_KelVisuVIDDirectRenderer;
class vIVertexAssembly;
struct KelMark;
struct KelPooledDisplayList;
struct l_KelVisuVIDDirectRendererShader;

// Arguments of an operation that nobody implements.
class KelFont {};
class Kel2DGeomTextAttributeSet {};

// Indices, or vertices without an index stream, of the current vertex assembly. The type is a
// vDrawDescription::Topology.
struct KelDrawRange {
    uint32_t m_First = 0;
    uint32_t m_Count = 0;
    uint32_t m_Type = 0;
};

// What the host leaves in a draw render for the one that implements it. Nothing is owned.
struct KelDrawRenderState : KelDrawSettings {
    // What is being drawn. Of the last two one is null.
    KelViewpoint* m_Viewpoint = nullptr;
    Kel2DViewpoint* m_2DViewpoint = nullptr;
    Kel3DViewpoint* m_3DViewpoint = nullptr;
    KelViewportRectangle m_Viewport;
    float m_ViewportWidth = 0;
    float m_ViewportHeight = 0;
    float m_RatioWH = 1;
    float m_MMInSupportUnit = 1;
    uint32_t m_ElementType = 0;  // KelDLElementType

    uint8_t m_Foreground = 0;
    uint32_t m_DrawState = 0;  // bit 0: the main 3D viewpoint is drawn

    int m_AllInZ = 0;
    int m_WireframeRequests = 0;
    int m_TwoSided = 0;

    uint32_t m_AttributeBits = 0;  // 0x1, 0x8, 0x10: which attributes are inherited; bits 8 to 11: the layer
    int m_LayerBase = 0;
    KelGraphicAttributeSet m_Attributes;
    uint32_t m_PointType = 0;  // also a KelSymbolType
    float m_PointSize = 0;

    KelGraphicMaterial* m_Material = nullptr;
    KelGraphicMaterial* m_GraphicMaterial = nullptr;
    KelVizVertexBuffer* m_VertexBuffer = nullptr;
    KelColorMap* m_ColorMap = nullptr;
    KelCharacterFont* m_CharacterFont = nullptr;
};

// Draws what culling renders have put into display lists: DrawDLL has the entries call the operations below,
// and whoever implements them draws. Main thread.
class KelDrawRender : public KelRender {
public:
    explicit KelDrawRender(KelSupport* support);
    ~KelDrawRender() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // One viewpoint; inside it one element type after the other.
    virtual void BeginDraw(KelViewpoint* viewpoint);
    virtual void EndDraw(KelViewpoint* viewpoint);
    virtual void BeginDrawDL(uint32_t elementType) { m_State.m_ElementType = elementType; }
    virtual void DrawDLL(const ::list<KelPooledDisplayList>& displayLists, uint32_t elementType);
    virtual void EndDrawDL(uint32_t elementType) { m_State.m_ElementType = elementType; }

    // The support's modes, but for those that were set here. What is set while a viewpoint is drawn ends with
    // it.
    bool ViewMode(int bit) const override;
    void SetViewMode(int bit, int on = 1) override;

    // How the viewpoint that is being drawn shows the host's parts.
    KelPartView GetPartView() const;

    // Length in the model of one pixel: where the viewpoint looks, or at a point of the world. Never 0; 1
    // while no viewpoint is drawn. In tiles these are pixels of the enlarged picture, unless dimensions are
    // given in those of the support. A size that is meant in pixels of the screen, as an arrowhead's, is to
    // be multiplied by the m_PointToPixelScale of GetSupport(), too: by the window's it is too small in
    // prints.
    float GetPixelFromModelRatio() const;
    float GetPixelFromModelRatio(const float* point) const;
    float GetPixelFromModelRatio(const KelMathPoint& point) const;

    // What a rep sets holds for others that are drawn after it: colour, material, clipping and scissor until
    // the viewpoint ends, the rest for elements of the same type. So each sets what it needs.

    // Attributes
    virtual void InheritAttributes(const KelGraphicAttributeSet* /*attributes*/, uint32_t /*flags*/) {}
    // The colour goes to SetColor.
    virtual void SetCurrentAttribute(const KelGraphicAttributeSet& attributes);
    virtual void SetColor(float /*red*/, float /*green*/, float /*blue*/, float /*alpha*/) {}
    virtual void SetForeground(uint8_t foreground) { m_State.m_Foreground = foreground; }
    // Line types: 1 solid, 2 dashed, 3 dotted, 4 dash-dot, 5 dash-dot-dot, 6 long dashes, 7 long dash-dot, 8
    // wide dots.
    virtual void SetLineAttributes(int /*thickness*/, int /*lineType*/) {}
    virtual void SetPointTypeAttribute(int type) { m_State.m_PointType = static_cast<uint32_t>(type); }
    virtual void SetPointSizeAttribute(float size) { m_State.m_PointSize = size; }
    // Around the draws of one part that has faces, as its lines are highlighted with these.
    virtual void BeginDrawSurfacicRep() {}
    virtual void EndDrawSurfacicRep() {}
    // Of the draws that follow, where highlighted reps are drawn.
    virtual void SetMark(const KelMark& /*mark*/) {}

    // Modes
    virtual void SetPolygonOffset(int /*mode*/) {}
    // Each 1 needs a 0 after it. SetAlphaTransparency(1) fills the surfaces again, so it comes before.
    virtual void SetPolygonMode(int /*wireframe*/) {}
    virtual void SetAllElementInZMode(int on) { m_State.m_AllInZ = on; }
    // 1: surfaces are seen from their front alone, as those of eDLVolume always are; others: from both sides.
    virtual void SetBackFaceCullingMode(int /*mode*/) {}
    virtual void SetTwoSidedLightingMode(int /*on*/) {}
    // Whether the colours' alpha counts, also in later reps with elements of the same type. At first it does
    // in eDL2DFirst and the transparent types alone.
    virtual void SetAlphaTransparency(int /*on*/) {}
    virtual void SetRepViewMode(uint32_t /*elementType*/, int /*mode*/) {}
    // Whether parts hide the annotation texts behind them. They always hide the boxes of such texts.
    virtual void SetZTestAnnotation(bool /*on*/) {}

    // Order of drawing
    virtual void SetCurrentDepth(float /*depth*/) {}
    virtual void SetDrawLayer(uint16_t /*layer*/) {}
    virtual void SetDrawGeomIndex(uint32_t /*index*/) {}
    virtual void SetDrawPriority(uint16_t /*priority*/) {}

    // Materials. Nothing is owned.
    // The material goes to SetMaterialProperties as well.
    virtual void SetCurrentMaterial(KelGraphicMaterial* material) {
        m_State.m_Material = material;
        SetMaterialProperties(material);
    }
    virtual void SetMaterialProperties(KelGraphicMaterial* material) { m_State.m_GraphicMaterial = material; }
    virtual void SetTexture(int /*on*/, KelGraphicMaterial* /*material*/) {}
    virtual void SetCurrentRurMaterial() {}
    virtual void SetCurrentRurMaterialApplication(RurMaterialApplication* /*application*/) {}
    virtual void SetIBLParameters(const KelMaterialIBLParameters* /*parameters*/) {}
    virtual void SetLightingProperties(int /*channel*/, uint32_t /*bits*/) {}
    virtual void SetChannelTexture(uint32_t /*channel*/, IRurTexturePtr /*texture*/) {}
    virtual void SetUVAssoc(uint32_t /*channel*/, uint32_t /*setHash*/) {}
    virtual void SetDrawInfoShaderOption(uint32_t /*bits*/) {}

    // Draws of vertex assemblies. Buffers may be null and aren't owned.
    virtual void SetVertexAssembly(vIVertexAssembly* /*assembly*/) {}
    virtual void PushSimpleDraw(const KelDrawRange& /*range*/) {}
    virtual void SetCurrentRurAttributeNumInstance(uint32_t /*count*/) {}
    virtual void SetCurrentRurAttributeNumBoneInstance(uint32_t /*count*/) {}
    virtual void SetCurrentRurAttributeNumBone(uint32_t /*count*/) {}
    virtual void SetCurrentRurAttributeInstanceBuffer(RurRawBuffer* /*buffer*/) {}
    virtual void SetCurrentRurAttributeBoneTransformationBuffer(RurRawBuffer* /*buffer*/) {}
    virtual void SetCurrentRurAttributeBonePositionsBuffer(RurRawBuffer* /*buffer*/) {}
    virtual void SetCurrentDrawIndirectDrawCount(uint32_t /*count*/) {}
    virtual void SetCurrentDrawIndirectBuffer(RurRawBuffer* /*buffer*/) {}
    virtual void BeginMultipleDraw() {}
    virtual void EndMultipleDraw() {}

    // 3D primitives
    virtual void DrawDynamicGP(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                               const KelViewportRectangle& viewport);
    virtual void Draw3DIndexedLine(Kel3DIndexedLineGP&) {}
    virtual void Draw3DBufferedIndexedLine(Kel3DIndexedLineGPVBO&) {}
    virtual void Draw3DEdge(Kel3DEdgeGP&) {}
    virtual void Draw3DBufferedEdge(Kel3DEdgeGP&) {}
    virtual void Draw3DEdges(Kel3DEdgeGP** /*edges*/, int /*count*/, int) {}
    virtual void DrawLightSource(Kel3DLightSourceGP&) {}
    virtual void Draw3DFace(Kel3DFaceGP&) {}
    virtual void Draw3DFace1DTexture(Kel3DFaceGP&) {}
    virtual void Draw3DBufferedFace(Kel3DFaceGP&, int) {}
    virtual void Draw3DBufferedFace1DTexture(Kel3DFaceGP&, int) {}
    virtual void Draw3DBufferedFace2DTexture(Kel3DFaceGP&, int) {}
    virtual void Draw3DPlanarFace(Kel3DPlanarFaceGP&) {}
    virtual void Draw3DPlanarFace1DTexture(Kel3DPlanarFaceGP&) {}
    virtual void Draw3DPlanarFace2DTexture(Kel3DPlanarFaceGP&) {}
    virtual void Draw3DCylinder(Kel3DCylinderGP&, int) {}
    virtual void Draw3DCylinder1DTexture(Kel3DCylinderGP&, int) {}
    virtual void Draw3DCylinder2DTexture(Kel3DCylinderGP&, int) {}
    virtual void Draw3DCurvedPipe(Kel3DCurvedPipeGP&) {}
    virtual void Draw3DCurvedPipe1DTexture(Kel3DCurvedPipeGP&) {}
    virtual void Draw3DCurvedPipe2DTexture(Kel3DCurvedPipeGP&) {}

    // Primitives over the current vertex buffer. The setter gives the previous one.
    virtual KelVizVertexBuffer* SetCurrentVertexBuffer(KelVizVertexBuffer* buffer);
    virtual void DrawKelViz3DFace(KelViz3DFace*) {}
    virtual void DrawKelViz3DFace1DTexture(KelViz3DFace*) {}
    virtual void DrawKelViz3DFace2DTexture(KelViz3DFace*) {}
    virtual void DrawKelViz3DEdge(KelViz3DEdge*) {}
    virtual void DrawKelViz3DLine(KelViz3DLine*) {}
    virtual void DrawKelViz3DMarker(KelViz3DMarker*) {}
    virtual void DrawKelVizIndexed3DMarker(KelVizIndexed3DMarker*) {}
    virtual void DrawRurPrimitive(RurPrimitive&) {}

    // Immediate drawing, of points with x, y and z or x and y. Kind of a line: 0 segments, 1 strip, 2 loop.
    virtual void ImmediateDraw3DMarker(const float* /*xyz*/, int /*count*/, KelSymbolType) {}
    virtual void ImmediateDraw3DLine(const float* /*xyz*/, int /*count*/, int /*kind*/, TessFlag) {}
    virtual void ImmediateDraw2DMarker(const float* /*xy*/, int /*count*/, KelSymbolType) {}
    virtual void ImmediateDraw2DLine(const float* /*xy*/, int /*count*/, int /*kind*/, TessFlag) {}
    // Modes: 0 the outline, 1 filled, 2 half transparent, 3 nothing, 4 in the colour map's eBlanking, to hide
    // what is below on a 2D sheet, 5 as transparent as the colour. The primitives are those of
    // Driver_Tesselation, whose indices count from 1. Without any the outline is filled as if it were convex:
    // an empty tessellation must not be drawn.
    virtual void ImmediateDraw2DPolygon(const float* /*xy*/, int /*count*/, int /*mode*/,
                                        int /*primitiveCount*/, const int* /*types*/, const int* /*lengths*/,
                                        const int* /*indices*/, TessFlag) {}
    // A colour for each point, of three floats, or of four with `withAlpha`. Null: the current one.
    virtual void ImmediateDraw2DQuadStrip(const float* /*xy*/, int /*count*/, const float* /*colors*/,
                                          const uint8_t& /*withAlpha*/) {}
    virtual void ImmediateDraw2DQuadStrip(const float* /*xy*/, int /*count*/, const float* /*colors*/) {}
    // One upright line. The size is a height in the model; a text that would have less than 5 pixels isn't
    // drawn. 0: 12 pixels, times the support's m_PointToPixelScale. Styles: 1 and 3 fill the text's box with
    // the current colour and write in black or white; 4 writes in the attributes' colour; 8 is a label,
    // filled with a margin around the text; the others are the text alone. Parts hide the box, but the
    // letters only with SetZTestAnnotation.
    virtual void ImmediateDraw3DAnnotationText(const float* /*xyz*/, const KelUnicodeString& /*text*/,
                                               KelAnchorPoint, float /*size*/, int /*style*/) {}
    // Upright, too. The size is 0 or a height as in 3D, but a text that is too small becomes a box. Heights
    // grow with the cube root of the matrix's determinant: to enlarge a text, push a Kel4x4Matrix that scales
    // z, too. Styles 1, 3, 4 and 5 have a filled box, 2, 3, 5 and 7 a line below. With `light` lines in its
    // colour lie along the box's left and upper edge, with `dark` along the others.
    virtual void ImmediateDraw2DAnnotationText(const float* /*xy*/, const KelUnicodeString& /*text*/,
                                               KelAnchorPoint, float /*size*/, int /*style*/,
                                               const KelGraphicAttributeSet* /*light*/,
                                               const KelGraphicAttributeSet* /*dark*/) {}
    virtual void ImmediateDraw2DGeomText(KelFont*, const KelUnicodeString&, Kel2DGeomTextAttributeSet&, float,
                                         int) {}
    // For turned texts: a pixel of the font is a unit of the matrix. In the colour of SetCurrentAttribute.
    virtual void ImmediateDrawFreeTypeText(const KelFreeTypeTextGP*) {}
    // The image's middle lies on the point; offsets move it to the right and up. With alpha 1 what is fully
    // transparent is left out.
    virtual void ImmediateDraw3DImagePixel(const float* /*xyz*/, const KelPixelImage*, int /*xOffset*/,
                                           int /*yOffset*/, int /*alpha*/) {}
    // The image's lower left corner lies on the point; offsets move it to the right and down. Alpha modes: 0
    // goes by SetAlphaTransparency, and so does 1, but leaves out what is less than half opaque; 2 blends; 3
    // shows all as opaque; 6 blends, without the faintest.
    virtual void ImmediateDraw2DImagePixel(const float* /*xy*/, const KelPixelImage*, int /*alphaMode*/,
                                           int /*xOffset*/, int /*yOffset*/) {}

    // Matrices
    virtual int PushMatrix(const Kel3x3Matrix&) { return 0; }
    virtual int PushMatrix(const Kel4x4Matrix&) { return 0; }
    virtual int PopMatrix(KelRender*) { return 0; }
    virtual void PushTextureMatrix(const Kel4x4Matrix&) {}
    virtual void PopTextureMatrix() {}
    virtual void SetUVTransform(float /*u*/, float /*v*/, float /*angle*/, float /*scale*/) {}
    virtual void SetWorldScale(double /*x*/, double /*y*/, double /*z*/) {}
    virtual bool IsCurrentWorldScaled() { return false; }
    virtual void GetWorldScaleCancelMatrix(Kel4x4Matrix& matrix) { matrix = Kel4x4Matrix(); }
    Kel4x4Matrix GetWorldScaleMatrix() const;  // of the viewpoint that is drawn
    // What is drawn until the end shows the picture, with the alpha that the current colour has then. Does
    // nothing in scenes without a decal of RurSGSceneFeatures. parameters: offset u and v, angle, scale
    virtual void PushDecal(KelDecalProjector*, KelGraphicMaterial*, const Kel4x4Matrix&,
                           const float /*parameters*/[4]) {}
    virtual void PopDecal(KelDecalProjector*) {}

    // Clipping. Every beginning has its end.
    virtual void DrawScissor(const KelScissorBlock*, const KelGraphicAttributeSet*) {}
    virtual void EndDrawScissor() {}
    // In pixels from the upper left corner of the support; in a sub-support y counts from the upper edge of
    // the viewport.
    virtual void SetScissor(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
    virtual void UnsetScissor() {}
    // What a rep draws itself is cut by these planes only, not by those of the support and the scene.
    virtual void DrawClippingPlanes(const KelClippingPlaneBlock*) {}
    virtual void DrawClippingPlanesPass2(const KelClippingPlaneBlock*) {}
    virtual void EndDrawClippingPlanes(const KelClippingPlaneBlock*) {}
    virtual void DrawClippingSections(l_KelRurClippingSectionsFilter*) {}
    virtual void EndDrawClippingSections(l_KelRurClippingSectionsFilter*) {}
    virtual void DrawClippingVolumes(l_KelRurClippingVolumesFilter*) {}
    virtual void EndDrawClippingVolumes(l_KelRurClippingVolumesFilter*) {}
    virtual void DrawClippingSpheres(l_KelRurClippingSphereFilter*) {}
    virtual void EndDrawClippingSpheres(l_KelRurClippingSphereFilter*) {}
    virtual void DrawCurveClipping(l_KelRurCurveClippingFilter*) {}
    virtual void EndDrawCurveClipping() {}

    // For drawing with vertices that the host prepares itself. Belongs to this render. Null while ShowsReps
    // is false.
    virtual l_KelVisuVIDDirectRenderer* GetVIDDirectRenderer(l_KelVisuVIDDirectRendererShader*) {
        return nullptr;
    }
    virtual void UnbindBufferObject() {}
    virtual HRESULT SetRurVerticesDescription(RurVerticesDescription*) { return S_OK; }

    // Operations of the host that no engine takes part in.
    virtual void DrawFurtive() {}
    virtual void DrawDialog() {}
    virtual void DrawPath() {}
    virtual void DrawPathes() {}
    virtual void DrawRepresentation() {}
    virtual void EndDrawRepresentation() {}
    virtual void FilterRepresentation() {}
    virtual void EndFilterRepresentation() {}
    virtual void PushFilter() {}
    virtual void PopFilter() {}
    virtual void PushDrawWithGP() {}
    virtual void DrawHighLight() {}
    virtual void EndDrawHighLight() {}
    virtual void Draw3DMirror() {}
    virtual void SetColorMask() {}
    virtual void SetClearColor() {}
    virtual void ChangeViewport() {}
    virtual void SetRepLayerNumber() {}
    virtual void SetToleranceScale() {}

    // What the host asked for, recorded for whoever implements the render.
    void EnableAlphaOnLine() { m_AlphaOnLine = true; }
    bool IsAlphaOnLineEnabled() const { return m_AlphaOnLine; }
    void ActivateFilterRayTracing(bool on) { m_RayTracingFilter = on; }
    bool IsFilterRayTracingActivated() const { return m_RayTracingFilter; }
    void FilterDialog(int on) { m_DialogFilter = on; }
    int GetFilterDialog() const { return m_DialogFilter; }
    float GetAlphaFilterValue() const { return m_AlphaFilterValue; }
    void SetAlphaFilterValue(float value) { m_AlphaFilterValue = value; }
    void GetDimensionAsPixel(int& dimension) const { dimension = m_State.m_DimensionAsPixel; }

    // While one of the reasons holds, DrawDLL leaves out the draws, not what changes attributes and matrices.
    // The lighting's one ends with its rep.
    enum SkipReason : int { eSkipLighting = 0, eSkipRepViewMode = 1 };
    void SkipDraw(int reason, bool on);
    bool SkipsDraws() const { return m_SkipReasons != 0; }
    // False for one that only looks for other things in the display lists: reps needn't draw themselves then.
    virtual bool ShowsReps() const { return true; }

protected:
    KelDrawRenderState m_State;

private:
    uint32_t m_OwnViewModes = 0;   // set here and not answered by the support
    uint32_t m_KeptViewModes = 0;  // those of them that outlive the viewpoint, with their values
    uint32_t m_KeptValues = 0;
    uint32_t m_SkipReasons = 0;
    bool m_AlphaOnLine = false;
    bool m_RayTracingFilter = false;
    int m_DialogFilter = 0;
    float m_AlphaFilterValue = 1.0f;
};
