#pragma once
#include <Anvil/vCmdGroupManager.h>
#include <Arbor/Kel3DViewpoint.h>
#include <Arbor/KelDrawRender.h>
#include <Arbor/KelFreeTypeTextGP.h>
#include <Arbor/KelReference.h>
#include <Arbor/RurRawBuffer.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vTextureResource.h>
#include <OndixBase/vNEFilter.h>
#include <OndixBase/vVolPacketGenerator.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTConstants.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <cmath>
#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "batching/vVolMaterialPool.h"
#include "batching/vVolVertexCursor.h"
#include "geometry/vTexCoordBinding.h"
#include "materials/vNEMaterialKey.h"
#include "render/vVolClipState.h"
#include "render/vVolFaceBlock.h"
#include "render/vVolRenderTypes.h"
#include "render/vVolStateTracker.h"
#include "render/vVolTriangulate.h"
#include "vid/vVolMatrixTable.h"

class RurGPGPUPrimitive;
class l_KelSupport;
class vDisplayList;
class vNEMaterialCache;
class vNEViewpointRenderData;
class vPassSystemRuntime;
class vTextureFont;
class vVidDirectRenderer;
class vVolCharacterFont;
struct vVolCameraViewpoints;

// Everything by which shader options of volatile materials differ.
struct vVolOptionKey {
    uint32_t m_Flags = 0;        // vVolShaderFlag
    uint16_t m_OptionFlags = 0;  // vVolOptionFlag
    uint8_t m_VolumeMethod = 0;
    uint8_t m_VolumeDirection = 0;
    uint32_t m_PlaneCount = 0;
    uint32_t m_SphereCount = 0;
    uint32_t m_IBLCorrection = 0;

    bool IsLit() const;
    bool operator==(const vVolOptionKey&) const = default;
};
struct vVolOptionKeyHash {
    size_t operator()(const vVolOptionKey& key) const {
        return key.m_Flags + key.m_OptionFlags + key.m_VolumeMethod + key.m_VolumeDirection +
               key.m_PlaneCount + key.m_SphereCount + key.m_IBLCorrection;
    }
};

// The engine's draw render: turns the host's draw calls into materials, render states and packets of the pass
// that is being pushed. Belongs to a vVolRenderable for one render request; what it pushed outlives it until
// the request has run. Main thread.
//
// The operations of KelDrawRender call each other virtually, so that a derived render can step in.
class vVolRender : public KelDrawRender {
public:
    using vMatrix = ONK::vTMatrix44<double>;

    // Nothing is owned; all three may be null.
    vVolRender(KelSupport* support, vPassSystemRuntime* runtime, vNEMaterialCache* materials);
    ~vVolRender() override;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // The render's own operations.
    // Draws what the context's current pass takes of the viewpoints.
    virtual void Push(const vVolCameraViewpoints* viewpoints, vPushContext* context);
    virtual void UpdateModelViewMatrix();
    virtual void UpdateTextureMatrix();
    // Makes the material for the draws to come. flags: vVolSetupFlag
    virtual void SetupMaterial(vVolMaterialKind kind, vVolMaterialSlot slot, uint32_t flags);
    // Whether the vertices have colours of their own; a colour of the whole primitive becomes the current
    // one.
    virtual bool SetVertexColorsFromPrimitive(RurPrimitive* primitive);
    // Process-wide memory of at least so many elements, valid until somebody asks for more of the same.
    virtual uint32_t* GetScratchIndices(uint32_t count);  // 0, 1, 2 ...
    virtual uint32_t* GetScratch32A(uint32_t count);
    virtual uint32_t* GetScratch32B(uint32_t count);
    virtual uint16_t* GetScratch16(uint32_t count);
    virtual uint32_t* GetScratch32C(uint32_t count);
    virtual uint8_t* GetScratch8(uint32_t count);
    virtual void Draw3DFaceAnyTexture(Kel3DFaceGP& face) { Draw3DFace(face); }

    // Object and frame
    void Draw(const list<KelViewpoint>&, int, float) override {}
    void BeginDraw(KelViewpoint* viewpoint) override;
    void EndDraw(KelViewpoint* viewpoint) override;
    void BeginDrawDL(uint32_t elementType) override;
    void EndDrawDL(uint32_t elementType) override;
    l_KelVisuVIDDirectRenderer* GetVIDDirectRenderer(l_KelVisuVIDDirectRendererShader* shader) override;

    // Attributes and modes
    void InheritAttributes(const KelGraphicAttributeSet* attributes, uint32_t flags) override;
    void SetPolygonOffset(int mode) override;
    void SetCurrentAttribute(const KelGraphicAttributeSet& attributes) override;
    void BeginDrawSurfacicRep() override;
    void EndDrawSurfacicRep() override;
    void SetMark(const KelMark& mark) override;
    void SetLineAttributes(int thickness, int lineType) override;
    void SetPointTypeAttribute(int type) override;
    void SetPointSizeAttribute(float size) override;
    void SetAllElementInZMode(int on) override;
    void SetPolygonMode(int wireframe) override;
    void SetBackFaceCullingMode(int mode) override;
    void SetTwoSidedLightingMode(int on) override;
    void SetRepViewMode(uint32_t elementType, int mode) override;
    void SetCurrentDepth(float depth) override;
    void SetDrawLayer(uint16_t layer) override;
    void SetDrawGeomIndex(uint32_t index) override;
    void SetDrawPriority(uint16_t priority) override;
    void SetZTestAnnotation(bool on) override;
    void SetAlphaTransparency(int on) override;

    // Materials and simple draws
    void SetVertexAssembly(vIVertexAssembly* assembly) override;
    void SetDrawInfoShaderOption(uint32_t bits) override;
    void PushSimpleDraw(const KelDrawRange& range) override;
    void SetCurrentRurAttributeNumInstance(uint32_t count) override;
    void SetCurrentRurAttributeNumBoneInstance(uint32_t count) override;
    void SetCurrentRurAttributeNumBone(uint32_t count) override;
    void SetCurrentRurAttributeInstanceBuffer(RurRawBuffer* buffer) override;
    void SetCurrentRurAttributeBoneTransformationBuffer(RurRawBuffer* buffer) override;
    void SetCurrentRurAttributeBonePositionsBuffer(RurRawBuffer* buffer) override;
    void SetCurrentDrawIndirectDrawCount(uint32_t count) override;
    void SetCurrentDrawIndirectBuffer(RurRawBuffer* buffer) override;
    void SetColor(float red, float green, float blue, float alpha) override;
    void SetMaterialProperties(KelGraphicMaterial* material) override;
    void SetTexture(int on, KelGraphicMaterial* material) override;
    void SetIBLParameters(const KelMaterialIBLParameters* parameters) override;
    void SetLightingProperties(int channel, uint32_t bits) override;
    void SetChannelTexture(uint32_t channel, IRurTexturePtr texture) override;
    void SetCurrentRurMaterialApplication(RurMaterialApplication* application) override;
    void SetUVAssoc(uint32_t channel, uint32_t setHash) override;

    // Matrices and decals
    int PushMatrix(const Kel3x3Matrix& matrix) override;
    int PushMatrix(const Kel4x4Matrix& matrix) override;
    int PopMatrix(KelRender* render) override;
    void PushTextureMatrix(const Kel4x4Matrix& matrix) override;
    void PopTextureMatrix() override;
    bool IsCurrentWorldScaled() override { return m_CurrentScaled; }
    void GetWorldScaleCancelMatrix(Kel4x4Matrix& matrix) override;
    void SetUVTransform(float u, float v, float angle, float scale) override;
    void SetWorldScale(double x, double y, double z) override;
    void DrawDynamicGP(KelDynamicGP* primitive, KelViewpoint* viewpoint,
                       const KelViewportRectangle& viewport) override;
    void PushDecal(KelDecalProjector* projector, KelGraphicMaterial* material, const Kel4x4Matrix& matrix,
                   const float parameters[4]) override;
    void PopDecal(KelDecalProjector* projector) override;

    // Clipping
    void DrawScissor(const KelScissorBlock* block, const KelGraphicAttributeSet* attributes) override;
    void EndDrawScissor() override;
    void SetScissor(int x, int y, int width, int height) override;
    void UnsetScissor() override;
    void DrawClippingPlanes(const KelClippingPlaneBlock* block) override;
    void EndDrawClippingPlanes(const KelClippingPlaneBlock* block) override;
    void DrawClippingSections(l_KelRurClippingSectionsFilter* filter) override;
    void EndDrawClippingSections(l_KelRurClippingSectionsFilter* filter) override;
    void DrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) override;
    void EndDrawClippingVolumes(l_KelRurClippingVolumesFilter* filter) override;
    void DrawClippingSpheres(l_KelRurClippingSphereFilter* filter) override;
    void EndDrawClippingSpheres(l_KelRurClippingSphereFilter* filter) override;
    void DrawCurveClipping(l_KelRurCurveClippingFilter* filter) override;
    void EndDrawCurveClipping() override;

    // 3D geometry that is kept across frames, and the choice between this and the batched way
    void Draw3DEdge(Kel3DEdgeGP& edge) override;
    void Draw3DBufferedEdge(Kel3DEdgeGP& edge) override;
    void Draw3DEdges(Kel3DEdgeGP** edges, int count, int) override;
    void Draw3DFace(Kel3DFaceGP& face) override;
    void Draw3DFace1DTexture(Kel3DFaceGP& face) override { Draw3DFace(face); }
    void Draw3DBufferedFace(Kel3DFaceGP& face, int) override;
    void Draw3DBufferedFace1DTexture(Kel3DFaceGP& face, int) override { Draw3DBufferedFace(face, 0); }
    void Draw3DBufferedFace2DTexture(Kel3DFaceGP& face, int) override { Draw3DBufferedFace(face, 0); }
    void Draw3DPlanarFace1DTexture(Kel3DPlanarFaceGP& face) override { Draw3DPlanarFace(face); }
    void Draw3DPlanarFace2DTexture(Kel3DPlanarFaceGP& face) override { Draw3DPlanarFace(face); }
    void Draw3DBufferedIndexedLine(Kel3DIndexedLineGPVBO& line) override;

    // 3D geometry that is batched in each frame
    void Draw3DIndexedLine(Kel3DIndexedLineGP& line) override;
    void Draw3DPlanarFace(Kel3DPlanarFaceGP& face) override;
    void Draw3DCylinder(Kel3DCylinderGP& cylinder, int) override { _DrawSurface(cylinder.GetGeometry()); }
    void Draw3DCylinder1DTexture(Kel3DCylinderGP& cylinder, int) override {
        _DrawSurface(cylinder.GetGeometry());
    }
    void Draw3DCylinder2DTexture(Kel3DCylinderGP& cylinder, int) override {
        _DrawSurface(cylinder.GetGeometry());
    }
    void Draw3DCurvedPipe(Kel3DCurvedPipeGP& pipe) override { _DrawSurface(pipe.GetGeometry()); }
    void Draw3DCurvedPipe1DTexture(Kel3DCurvedPipeGP& pipe) override { _DrawSurface(pipe.GetGeometry()); }
    void Draw3DCurvedPipe2DTexture(Kel3DCurvedPipeGP& pipe) override { _DrawSurface(pipe.GetGeometry()); }
    KelVizVertexBuffer* SetCurrentVertexBuffer(KelVizVertexBuffer* buffer) override;
    void DrawKelViz3DFace(KelViz3DFace* face) override;
    void DrawKelViz3DFace1DTexture(KelViz3DFace* face) override { DrawKelViz3DFace(face); }
    void DrawKelViz3DFace2DTexture(KelViz3DFace* face) override { DrawKelViz3DFace(face); }
    void DrawKelViz3DEdge(KelViz3DEdge* edge) override;
    void DrawKelViz3DLine(KelViz3DLine* line) override;
    void DrawKelViz3DMarker(KelViz3DMarker* marker) override;
    void DrawKelVizIndexed3DMarker(KelVizIndexed3DMarker* marker) override;

    // Immediate drawing
    void ImmediateDraw3DMarker(const float* xyz, int count, KelSymbolType symbol) override;
    void ImmediateDraw3DLine(const float* xyz, int count, int kind, TessFlag flag) override;
    void ImmediateDraw2DMarker(const float* xy, int count, KelSymbolType symbol) override;
    void ImmediateDraw2DLine(const float* xy, int count, int kind, TessFlag flag) override;
    void ImmediateDraw2DPolygon(const float* xy, int count, int mode, int primitiveCount, const int* types,
                                const int* lengths, const int* indices, TessFlag flag) override;
    void ImmediateDraw2DQuadStrip(const float* xy, int count, const float* colors,
                                  const uint8_t& withAlpha) override;
    void ImmediateDraw2DQuadStrip(const float* xy, int count, const float* colors) override {
        ImmediateDraw2DQuadStrip(xy, count, colors, 0);
    }

    // Text
    void ImmediateDraw3DAnnotationText(const float* xyz, const KelUnicodeString& text, KelAnchorPoint anchor,
                                       float size, int style) override;
    void ImmediateDraw2DAnnotationText(const float* xy, const KelUnicodeString& text, KelAnchorPoint anchor,
                                       float size, int style, const KelGraphicAttributeSet* light,
                                       const KelGraphicAttributeSet* dark) override;
    void ImmediateDrawFreeTypeText(const KelFreeTypeTextGP* text) override;

    // Pixel images
    void ImmediateDraw3DImagePixel(const float* xyz, const KelPixelImage* image, int xOffset, int yOffset,
                                   int alpha) override;
    void ImmediateDraw2DImagePixel(const float* xy, const KelPixelImage* image, int alphaMode, int xOffset,
                                   int yOffset) override;

protected:
    static constexpr uint32_t kNoMatrix = 0xFFFFFFFF;
    static constexpr uint32_t kDecalIdIsUsed = 0x80000000;
    static constexpr uint32_t kLightMapChannel = 2;
    using vRenderMatrixHandle = uint32_t;

    struct MatrixEntry {
        vMatrix m_Matrix;
        vRenderMatrixHandle m_Handle = kNoMatrix;  // while nothing is drawn with it
    };
    struct Decal {
        KelDecalProjector* m_Decal;
        KelReference<KelGraphicMaterial> m_Material;
        Kel4x4Matrix m_Matrix;
        std::array<float, 4> m_Parameters;  // offset u and v, angle, scale
    };
    // What a pass is in the order of a highlighted picture.
    struct PassSteps {
        bool m_IsOnTop = false;
        bool m_IsPoliteFirst = false;
        bool m_IsPoliteSecond = false;
        bool m_HasPoliteLook = false;
    };
    // What the end of a representation's view mode has to undo.
    struct RepViewMode {
        bool m_IsWireframe = false;
        bool m_SkipsDraws = false;
    };
    // What the material of annotation texts takes besides the common values.
    struct Text3DData {
        vTextureResource* m_Atlas;
        vVolColor m_Color;
        std::array<float, 3> m_Anchor;
    };
    // The last material of a slot, and what was asked for beyond the render's state.
    struct SlotMaterial {
        vMaterial* m_Material = nullptr;
        vShaderOptions::Options m_DrawOptions;
        uint32_t m_Flags = eVolSetupPlain;
        bool m_PushesColor = false;
    };
    // What a set-up finds around it.
    struct MaterialSetup {
        vVolMaterialSlot m_Slot = vVolMaterialSlot::Geometry;
        vEffect* m_Effect = nullptr;
        bool m_IsSurface = false;
        bool m_IsLit = false;
        bool m_MayPushColor = false;
        bool m_HasTextAtlas = false;
        int32_t m_CCID = 0;
        vVolColor m_CappingColor = {};
        std::array<float, 3> m_SectionProfileColor = {};
        float m_LightingScale = 1;
        float m_Specular = 0;
        float m_Shininess = 0;
    };

    // --- Object and frame: vVolRender.cpp ---

    // The pass that is being pushed; null outside of one.
    vDisplayList* _GetPass() const;
    vNEViewpointRenderData* _GetRenderData() const;
    // Whether the pass takes only elements of that category.
    bool _PassRequires(vNEFilter::EType filter) const;
    // Whether the pass shows the scene as the ground mirrors it. Labels would stand upright there, and so are
    // left out, together with their lines and markers.
    bool _IsMirrored() const { return _PassRequires(vNEFilter::EType::ReflectionsCaster); }
    bool _IsDrawing3D() const { return m_State.m_Viewpoint && m_State.m_Viewpoint->Is3D(); }
    bool _HasMain3DViewpoint() const {
        return m_State.m_3DViewpoint && m_State.m_3DViewpoint->IsMain3DViewpoint();
    }
    // Draws of a layer are kept apart by their depth.
    bool _Has2DDepth() const { return (m_ShaderFlags & eVol2DDepth) != 0; }
    // From pixels of the viewport, or of the current tile, to clip space.
    uint32_t _GetViewportProjection();
    // What is drawn from now on comes after what was drawn before, also in the host's own vertices.
    void _AdvanceVIDSequence();
    // The current state as a draw of `count` vertices (or indices) sees it, without decal and action.
    vVolBatchKey _MakeBatchKey(vVolStateKind kind, vGeometryTopology::Type topology, uint32_t count) const;
    // The same for geometry that decals lie on: it marks the stencil for them.
    vVolBatchKey _MakeDecalBatchKey(vVolStateKind kind, vGeometryTopology::Type topology,
                                    uint32_t count) const;

    void _CreateActions();
    void _ReadSupport(const l_KelSupport& support);
    bool _IsWireframeFor(uint32_t elementType) const;
    void _BeginElementState(uint32_t elementType);
    void _ScissorTo2DViewpoint();
    // In pixels of the picture from its upper left corner.
    void _SetScissor(double x, double y, double width, double height);

    // --- Push: vVolRender_Push.cpp ---

    // Asks the pass for what it draws, and prepares the render for its filters.
    PassSteps _ReadPass(const vDisplayList& pass);
    // In drawing order; each may be null.
    std::array<KelViewpoint*, 2> _ChooseViewpoints(const vVolCameraViewpoints& viewpoints,
                                                   const PassSteps& steps) const;
    // Whether the viewpoint is drawn as the highlighted part of a picture that others draw.
    bool _IsHighlightOfOthers(const vVolCameraViewpoints& viewpoints, const KelViewpoint* viewpoint) const;
    void _DrawViewpoint(KelViewpoint& viewpoint, const PassSteps& steps);
    void _Draw3DElements(KelViewpoint& viewpoint, const PassSteps& steps);
    void _Draw2DElements(KelViewpoint& viewpoint);
    void _DrawElements(KelViewpoint& viewpoint, uint32_t type);
    void _UploadGPGPUPrimitives(KelViewpoint& viewpoint);

    // --- Attributes: vVolRender_Attributes.cpp ---

    void MarkMaterialDirty(uint32_t slots = eVolAllSlots) { m_MaterialDirty |= slots; }
    void PushColor();
    void PopColor();
    // One colour for all of a surface's parts.
    const vVolColor& _GetLatchedColor();
    void _Update2DDepth();
    void _SetShaderFlag(uint32_t flag, bool on);
    RepViewMode _BeginRepViewMode(uint32_t elementType, uint32_t mode);

    // --- Matrices and decals: vVolRender_Matrix.cpp ---

    // Applies the matrix before all that are there.
    void _PushModelView(const vMatrix& matrix, double determinant);
    void _UpdateWinding();
    bool _HasUVTransform() const { return std::isfinite(m_UVTransform[15]); }
    void _DrawDecal(const Decal& decal);

    // --- Materials: vVolRender_Material.cpp ---

    vVolOptionKey _MakeOptionKey(vVolMaterialKind kind, vVolMaterialSlot slot, uint32_t flags) const;
    vShaderOptions::Options _GetOptions(const vVolOptionKey& key);
    // Parts of the model that are capped alike.
    uint16_t GetCappingGroup();
    bool CappingGroupChanged() const;
    void FillClipIdentifiers(vNEMaterialKey& key) const;
    template <class Params>
    void _FillClipping(Params& params) const;
    template <class Params>
    void _FillLightsAndBones(Params& params) const;

    MaterialSetup _BeginMaterialSetup(vVolMaterialSlot slot, uint32_t flags, const vVolOptionKey& key);
    vMaterial* _FindMaterial(const MaterialSetup& setup);
    vMaterial* _GetHostMaterial(const MaterialSetup& setup, KelGraphicMaterial& graphicMaterial);
    vNEMaterialKey _MakeMaterialKey(const MaterialSetup& setup) const;
    vMaterial* _GetGeometryMaterial(const MaterialSetup& setup);
    vMaterial* _GetMarkerMaterial() const;
    vMaterial* _GetText3DMaterial() const;
    void _ApplyPassData(vMaterial& material) const;
    void _SetCurrentMaterial(const SlotMaterial& slot);

    vPrimitive* _GetAssemblyPrimitive(const KelDrawRange& range, vGeometryTopology::Type topology) const;
    // Of buffers for instances, bones and indirect draws; 0 for others.
    static uint32_t _GetStorage(RurRawBuffer* buffer);
    void _ReplaceBuffer(KelReference<RurRawBuffer>& held, RurRawBuffer* buffer);

    // --- Clipping: vVolRender_Clipping.cpp ---

    vVolClipState::Scene _GetClipScene() const;
    // Around everything inside a clipping context: no face is culled, because cut bodies show their inside.
    // flag: the vVolShaderFlag of the context; mask: the states of the tracker that are pushed
    void _BeginClipping(uint32_t flag, int32_t mask = vVolStateTracker::eAllButLines);
    void _EndClipping(uint32_t flag, bool isStillClipped = false,
                      int32_t mask = vVolStateTracker::eAllButLines);
    void _OutlineScissor(const KelScissorBlock& block);
    // Marks the inside of the polygons in the stencil.
    void _FillScissor(const KelScissorBlock& block);
    void _ClearStencil();
    void UploadGPGPUPrimitive(RurGPGPUPrimitive& primitive);

    // --- Kept geometry: vVolRender_Buffered.cpp ---

    void _SetPerDrawValues();
    // The buffer of a primitive that was just drawn, for those after it that have none. Null changes nothing.
    void _AdoptVertexBuffer(KelVizVertexBuffer* buffer);
    // Before a draw that is capped in another way than the last one.
    vRstAction _GetCappingAction() const { return CappingGroupChanged() ? m_BarrierAction : 0; }

    // --- Batched geometry: vVolRender_Batched.cpp ---

    void _DrawSurface(const KelTessellatedSurface& surface);
    void _SetupSurfaceMaterial();
    // Draws a face over its own copy of the vertices.
    void _DrawFaceAlone(const KelVizVertexBuffer& buffer, const vVolFaceBlock& face);
    // Opens the cursor for the buffer's vertices and leaves it unlocked. False when there are none.
    bool _CopyVertexBufferToCursor(const KelVizVertexBuffer& buffer, const vVolBatchKey& key,
                                   const float* constantNormal, vVolVertexCursor& cursor);
    void _EmitFaceIndices(vVolVertexCursor& cursor, const vVolFaceBlock& face);
    void _EmitEdgeIndices(vVolVertexCursor& cursor, const KelViz3DEdge& edge);

    // --- Immediate drawing: vVolRender_Immediate.cpp ---

    // Later 2D draws of a layer lie before earlier ones. One depth a call.
    float _Next2DDepth();
    // Around blended draws, whose order shows: a sequence of their own.
    void _AdvanceLayeredDraws();
    // Sets the markers' look up and makes room for them. False when there is nothing to write.
    bool _OpenMarkers(int count, KelSymbolType symbol, float size, vVolVertexCursor& cursor);
    void _DrawMarkers2D(const float* xy, int count, KelSymbolType symbol, float size);
    // Whether the next line looks the same when it shares the draw of the last one.
    bool _MayJoinLines(const vStateGroup::Desc& states) const;
    void _Draw3DLine(const float* xyz, uint32_t count, int kind, bool isInfinite);
    // The part of an endless line that shows, in world space, as a strip; empty when nothing shows.
    std::vector<std::array<float, 3>> _ClipInfiniteLine(const float* xyz) const;
    bool _ShowsBlankingPolygons() const;
    // corners: numbers of the points, three a triangle. setupFlags: vVolSetupFlag
    void _Draw2DTriangles(const float* xy, const std::vector<uint32_t>& corners, uint32_t setupFlags);

    // --- Annotation texts: vVolRender_Text.cpp ---

    // A text as the host's font measures it, in pixels. The descent is the part below the pen line.
    struct MeasuredText {
        vVolCharacterFont* m_Font;
        int m_FontIndex;
        int m_Width;
        int m_Height;
        int m_Descent;
    };
    // Where and how the glyphs of a text are drawn.
    struct GlyphRun {
        KelMathPoint m_Position;  // pen of the first character, in pixels of the picture with y up; depth
        vVolColor m_Color;
        KelMathPoint m_Anchor;  // in the world
        bool m_IsAnchored;      // the vertices carry the anchor, for its depth
    };

    // Index of the font for a text of `size` in the model, which is `pixelSize` in the picture. Tiles may
    // need a font of their own.
    int _ChooseFont(vVolCharacterFont& font, float size, float pixelSize) const;
    // What is drawn now, the viewport or the part of it that a tile or a sub-support shows, in pixels of the
    // picture with y up.
    KelViewportRectangle _GetVisibleArea() const;
    // Without its enlargement.
    float _GetPictureHeight() const;
    // A picture in tiles has more pixels than the support.
    float _GetEnlargement() const { return m_State.m_TiledMode == 1 ? m_State.m_TileScale : 1; }
    // Of the picture, from what GetPixelFromModelRatio answers.
    float _GetPixelLength(float ratio) const;
    // Places of the current viewpoint's world in pixels of the picture, and back.
    KelMathPoint2D _ProjectToPicture(const KelMathPoint2D& point) const;
    KelMathPoint _ProjectToPicture(const KelMathPoint& point) const;
    KelMathPoint2D _UnprojectFromPicture(const KelMathPoint2D& pixels) const;
    // The current matrix for what lies in the plane, also where it has no third axis.
    vMatrix _GetPlaneToWorld() const;
    // The space in which the 3D viewpoint stands: the world, or that of the dynamic primitive being drawn.
    Kel4x4Matrix _GetViewedSpace() const;
    // A point of the model in that space.
    KelMathPoint _GetViewedPlace(const KelMathPoint& anchor) const;
    void _DrawAnnotation3D(const KelMathPoint& anchor, const KelUnicodeString& text,
                           KelAnchorPoint anchorPoint, const MeasuredText& measured, float ratio, int style);
    // A quad in the current colour, given by its corners in order, in a plane of equal z.
    void _DrawTextBox(const std::array<KelMathPoint, 4>& corners, uint32_t matrix, bool asLines = false);
    // Begins a new sequence where the text's box, in pixels, meets one of those before it.
    void _SeparateTexts(const KelViewportRectangle& box);
    // Two sides of a box, in the look of the attributes. Null draws nothing.
    void _DrawBevel(const KelGraphicAttributeSet* attributes, const std::array<KelMathPoint, 3>& points,
                    float depth);
    // False when there is nothing to draw them with.
    bool _DrawGlyphs(const MeasuredText& measured, KelUnicodeString text, const GlyphRun& run);
    void _TruncateLongText3D(KelUnicodeString& text, const KelMathPoint& origin,
                             const KelMathDirection& direction, double length) const;

    // --- Glyphs and FreeType texts: vVolRender_FreeTypeText.cpp ---

    // The font's atlas with all glyphs of the text; null on failure.
    static vTextureResource* _CacheGlyphs(vTextureFont& font, const KelUnicodeString& text);
    // Two triangles a character, in pixels; pen points may be missing. Flipped for a y axis that points down.
    void _WriteGlyphQuads(vTextureFont& font, const KelUnicodeString& text, float x, float y, float z,
                          std::span<const KelFreeTypeTextGP::PenPoint> basePoints, bool flip,
                          vVolVertexCursor& cursor);
    // Whether the model's xy plane is seen from behind there, its y axis pointing down, as in many user
    // interfaces: then screen texts are flipped, and stand upright.
    bool _IsYDownFromBehind(const KelMathPoint& place) const;
    // kind: a vVolTextureFontManager::Kind
    vMaterial* _GetFreeTypeMaterial(uint32_t kind, const KelFreeTypeTextGP& text, const vVolColor& color,
                                    vTextureResource* atlas) const;

    // Links. The services live as long as the engine runs; each may be missing.
    vNEMaterialCache* m_MaterialCache;
    vPassSystemRuntime* m_Runtime;
    vPushContext* m_PushContext = nullptr;  // also after the Push, for the host's own vertices
    vVolPacketGenerator* m_Generator;
    vVolMaterialPool* m_MaterialPool;
    vVolStateTracker* m_Tracker;
    vEffect* m_DefaultEffect = nullptr;

    // Pass
    uint32_t m_DrawListMask = 0;  // vVolDrawListMask
    bool m_DrawsOnTop = false;    // what lies over the picture; its mask has the highlight's bits, too
    uint32_t m_ShaderFlags = 0;   // vVolShaderFlag
    bool m_GammaToLinear = false;

    // Materials
    std::array<SlotMaterial, kVolMaterialSlotCount> m_SlotMaterials;
    uint32_t m_MaterialDirty = eVolAllSlots;
    vMaterial* m_CurrentMaterial = nullptr;
    bool m_ColorIsPushed = false;  // the colour below goes with each packet
    vVolColor m_PushedColor = {};
    std::unordered_map<vVolOptionKey, vShaderOptions::Options, vVolOptionKeyHash> m_OptionCache;
    vShaderOptions::Options m_DrawInfoOptions;
    RurMaterialApplication* m_MaterialApplication = nullptr;
    int32_t m_LightChannel = -1;
    std::array<ONK::vSmartPtr<vTextureResource>, RurMaterialEnum::NB_UV_SLOTS> m_ChannelTextures;
    vTexCoordBinding m_UVSets = {};
    uint32_t m_UVSetsHash = 0;
    const Text3DData* m_Text3DData = nullptr;  // while a text is set up

    // Colours
    vVolColor m_Color = {};
    vVolColor m_LatchedColor = {-1, -1, -1, -1};
    bool m_InSurfacicRep = false;
    uint32_t m_SurfacicRepCount = 0;
    bool m_ColorIsLatched = false;
    std::deque<vVolColor> m_ColorStack;

    // Geometry
    vIVertexAssembly* m_Assembly = nullptr;
    uint64_t m_AssemblyKey = 0;
    KelReference<RurRawBuffer> m_InstanceBuffer;
    KelReference<RurRawBuffer> m_BoneTransformationBuffer;
    KelReference<RurRawBuffer> m_BonePositionsBuffer;
    uint32_t m_BoneCount = 0;
    // The current vertex buffer as it lies in a batch, and the state under which it was put there.
    std::unique_ptr<vVolVertexCursor> m_VertexBufferCursor;
    uint64_t m_VertexBufferVersion = 0;  // of what it holds

    // Matrices. The first entry of the first two is never taken off.
    std::deque<MatrixEntry> m_ModelViewMatrixStack{MatrixEntry()};
    std::deque<MatrixEntry> m_TextureMatrixStack{MatrixEntry()};
    std::vector<double> m_DeterminantStack;
    std::vector<Kel4x4Matrix> m_KelDynGPMatrixStack;
    uint32_t m_DynamicGPDepth = 0;
    ONK::vTVec3<double> m_CurrentWorldScale = ONK::vTVec3<double>::kAxis1;
    bool m_CurrentScaled = false;
    ONK::vTMatrix44<float> m_UVTransform;  // the last element is infinite when there is none
    vRenderMatrixHandle m_ModelViewMatrix = 0;
    vRenderMatrixHandle m_TextureMatrix = 0;
    vVolMatrixTable m_MatrixCache;
    // Pixels to clip space, without and with a range of depths. Made when a draw asks for them.
    std::array<vRenderMatrixHandle, 2> m_ViewportProjections = {kNoMatrix, kNoMatrix};
    std::array<float, 2> m_SavedViewportSize = {};  // 0: the viewpoint has no viewport of its own

    // Decals
    std::vector<Decal> m_DecalStack;
    uint32_t m_DecalDrawCount = 1;
    uint32_t m_DecalStencilId = 1;  // 1 to 127, and kDecalIdIsUsed

    vVolClipState m_Clip;

    // Light probes
    int32_t m_IBLLocal = -1;
    int32_t m_IBLCorrection = -1;
    uint16_t m_IBLCorrectionShape = 0;

    // Order and depth
    float m_2DDepth = 0;
    float m_2DDepthReference = ONK::vTConstants<float>::kMin;
    float m_CurrentDepth = 0;
    uint16_t m_DrawLayer = 1;
    uint32_t m_DrawGeomIndex = 1;
    bool m_IsOverlay = false;
    uint32_t m_LayerKey = 0;
    std::vector<uint32_t> m_LayerDrawCounts = std::vector<uint32_t>(16);  // by layer key
    std::vector<KelViewportRectangle> m_GroupedTexts;                     // boxes of the current sequence
    uint32_t m_VIDSequence = 0;
    std::unique_ptr<vVidDirectRenderer> m_VIDDirectRenderer;

    // Commands between draws
    vRstAction m_ClearStencilAction = 0;
    vRstAction m_BarrierAction = 0;
    vMaterial* m_ClearStencilMaterial = nullptr;

    // Decided by the support's quality when the render is made
    bool m_MayCapInColors = false;
    bool m_MayOffsetPolygons = false;
    uint8_t m_OffsetVeto = 0;
    bool m_IsNotAnQTS = false;

    std::vector<RepViewMode> m_RepViewModes;
};
