#pragma once
#include <Arbor/IRurTexture.h>
#include <Arbor/RurVRAMStatus.h>
#include <Arbor/list.h>
#include <OndixBase/Export.h>

#include <cstdint>

class IRurCPUBufferPool;
class KelCharacterFont;
class KelGraphicWindow;
class KelIPhysicalMaterial;
class KelIPhysicalMaterialOwner;
class KelIShader;
class KelPixelImage;
class KelSupport;
class KelUnicodeString;
class KelVisuContextFactory;
class KelVisuTexture;
class RurComputeManager;
class RurGPUIDManager;
class RurMaterialBuilder;
class RurRawBuffer;
class RurSparseManager;
class RurTextureFactoryImpl;
struct RurMaterialTypeDesc;
struct RurSyncedCaptureDescription;

// The driver interface: the flat functions that the host calls, exported by their plain names. Most start the
// engine on their first call; those that don't work on what exists and answer neutrally (0, null, false) when
// it is absent. All are for the main thread, which is the one that loaded the library: on it the engine
// starts, draws and ends. Only the start itself is safe under concurrent first calls. A few more, for the
// pass system alone, are in vNEPassSystemFactory.h.
extern "C" {

// --- The engine ---
// Always 0. vNELifeCycle::IsInitialized tells whether the engine runs.
ONDIXBASE_API int32_t Driver_InitializeRenderEngine();
// Releases every GPU-side object without unloading anything; Driver_RestartRenderEngine makes them again.
// Called while something is drawn, both wait for its end.
ONDIXBASE_API void Driver_StopRenderEngine();
ONDIXBASE_API void Driver_RestartRenderEngine();
// At the start of a frame, from KelVisualizationScheduler's new-frame function. A host that only draws off
// screen calls it before each draw, with an empty list: otherwise the images that its reps draw are never
// freed. Called while something is drawn, it waits for its end.
ONDIXBASE_API void Driver_NotifyNewFrame(const ::list<KelGraphicWindow>* windows);
ONDIXBASE_API void Driver_PrepareNewFrame(const ::list<KelGraphicWindow>* windows);
// Two words: a storage id and its kind (0 vertex stream, 2 primitive, 3 GPU buffer).
ONDIXBASE_API void Driver_DeleteRenderData(uint32_t* storage);
ONDIXBASE_API void Driver_SetVideoMemoryUnloading(bool allow);
ONDIXBASE_API void Driver_UseOSMesaMode();
// Triangles of a planar polygon. `vertices` (x, y) must come from malloc: it is freed and replaced by an
// array that also has the vertices that were added where edges cross. This one and the other arrays come from
// malloc and calloc and are the caller's. Indices are 1-based, and the vertex count is the next free index.
// Nothing is written or freed for an empty or unusable polygon.
//
// Types: 4 triangles, 5 a strip, 6 a fan. Winding rules: 0 odd, 1 not zero, 2 positive, 3 negative, 4 at
// least two either way; the direction in which the contours enclose more is the positive one.
// KelDrawRender::ImmediateDraw2DPolygon takes what comes out.
ONDIXBASE_API void Driver_Tesselation(float*& vertices, int32_t contourCount, const int32_t* contourSizes,
                                      int32_t* primitiveCount, int32_t*& indexCounts, int32_t*& types,
                                      int32_t*& indices, int32_t* vertexCount, int32_t windingRule);

// --- Objects that the host then owns; null when memory runs out ---
// KelGraphicWindow says how a window comes to its picture. The option is 0.
ONDIXBASE_API KelGraphicWindow* Driver_CreateGraphicWindow(int32_t width, int32_t height, int32_t option);
// Has the master's viewport options. The master draws it after KelGraphicWindow::AddSlaveWindow.
ONDIXBASE_API KelGraphicWindow* Driver_CreateSlaveGraphicWindow(int32_t width, int32_t height,
                                                                KelGraphicWindow* master);
// A flag: a support with an image retains the scene, too. Otherwise the host's own drawing culls and draws
// all of it anew each time.
constexpr uint32_t Driver_RetainScene = 2;
// Each draw goes into the image, when there is one. It must outlive the support and have the format RGB_8BIT,
// RGBA_8BIT, RGB_FLOAT or RGBA_FLOAT; others stay as they are. Floats have steps of 8 bits unless the
// letter's m_Algos has KelRurAlgo::eHDROutput on.
ONDIXBASE_API KelSupport* Driver_CreateSupport(const KelSupport* model, KelPixelImage* target,
                                               uint64_t parameter, uint32_t flags);
ONDIXBASE_API KelSupport* Driver_CreateGPUSupport(const KelSupport* model, IRurTexturePtr target,
                                                  int32_t layer, uint64_t parameter);
ONDIXBASE_API KelSupport* Driver_CreateGPUVolatilSupport(const KelSupport* model, IRurTexturePtr target,
                                                         int32_t layer, uint64_t parameter);
ONDIXBASE_API RurTextureFactoryImpl* Driver_CreateTextureFactory();
ONDIXBASE_API KelVisuContextFactory* Driver_SpecificCreateVisuContextFactory();
ONDIXBASE_API RurSparseManager* Driver_CreateSparseManager();
ONDIXBASE_API RurComputeManager* Driver_CreateComputeManager();
ONDIXBASE_API RurGPUIDManager* Driver_CreateGPUIDManager();
ONDIXBASE_API IRurCPUBufferPool* Driver_CreateCPUBufferPool();
ONDIXBASE_API KelIPhysicalMaterial* Driver_CreatePhysicalMaterial(KelIPhysicalMaterialOwner* owner);
ONDIXBASE_API KelIShader* Driver_CreateZEFX0Effect();
// Null for a type without builder.
ONDIXBASE_API RurMaterialBuilder* Driver_GetMaterialBuilder(const RurMaterialTypeDesc* descriptor);
ONDIXBASE_API void Driver_CreateRawBuffer(RurRawBuffer* buffer);

// --- Questions ---
ONDIXBASE_API int32_t Driver_DrawMenb(int32_t code);
ONDIXBASE_API void Driver_GetMaxTextureSize(uint32_t* size);
ONDIXBASE_API void Driver_GetMaxViewportSize(uint32_t* width, uint32_t* height);
ONDIXBASE_API void Driver_GetSoftMaxViewportSize(uint32_t* width, uint32_t* height);
ONDIXBASE_API void Driver_GetMaxPBufferSize(uint32_t* width, uint32_t* height);
ONDIXBASE_API void Driver_GetRGBASize(int32_t* red, int32_t* green, int32_t* blue, int32_t* alpha);
ONDIXBASE_API void Driver_GetGPUMemoryInformation(uint32_t* maximum, uint32_t* current);
ONDIXBASE_API RurVRAMStatus* Driver_GetVRAMStatus(RurVRAMStatus* status);
// The first GPU has the index 0.
ONDIXBASE_API RurVRAMRecord* Driver_GetVRAMStatusForDev(RurVRAMRecord* record, int32_t device);
ONDIXBASE_API int32_t Driver_GetGraphicAcceleration();
ONDIXBASE_API void Driver_GetGraphicCardDriver(uint16_t* first, uint16_t* second, uint16_t* third,
                                               uint16_t* fourth);
// The texts stay valid until the process ends.
ONDIXBASE_API void Driver_GetOpenGLVendorAndRenderer(const char** vendor, const char** renderer);
ONDIXBASE_API int32_t Driver_GetLinkedGPUState();
ONDIXBASE_API void Driver_GetInnerHWND(uint32_t value, void* pointer);
ONDIXBASE_API int32_t Driver_GetSharedContext();
ONDIXBASE_API bool Driver_IsAlgoSupported(const char* name);
ONDIXBASE_API bool Driver_IsFeatureSupported(const char* name);
ONDIXBASE_API bool Driver_IsClippingSectionsSupported();
ONDIXBASE_API bool Driver_IsGammaCorrectionAvailable();
ONDIXBASE_API bool Driver_IsInitWithOSMesa();
ONDIXBASE_API KelCharacterFont* Driver_GetGlobalCharacterFont();
// The font id is a KelCharacterFont::_currentFont. Without it nothing is written.
ONDIXBASE_API void Driver_GetTextPixelDimension(const KelUnicodeString* text, int32_t size, float* width,
                                                float* height, float* depth, float* fontHeight,
                                                const int32_t* fontId);

// --- Single objects; 0 for one that wasn't made by this interface ---
ONDIXBASE_API int32_t Driver_AttachVisuTextureToGW(KelGraphicWindow* window, KelVisuTexture* texture,
                                                   int32_t layer);
ONDIXBASE_API RurSyncedCaptureDescription* Driver_EnablePixelStreaming(KelSupport* object, uint64_t callback,
                                                                       const uint32_t* format);
ONDIXBASE_API void Driver_DisablePixelStreaming(KelSupport* object, RurSyncedCaptureDescription* description);
ONDIXBASE_API int32_t Driver_RetargetGPUSupport(KelSupport* support, IRurTexturePtr target, int32_t layer);
// Frees the texture that was made of a material's image. It outlives material and image: a host calls this
// for each image of a document that it closes.
ONDIXBASE_API int32_t Driver_RemoveTextureImage(const void* image);
ONDIXBASE_API void Driver_LogZModeActivation(KelSupport* support, int32_t mode);
ONDIXBASE_API void Driver_SparseActivation(KelSupport* support, int32_t on);

// --- Handed on to the rasterizer ---
ONDIXBASE_API double Driver_AOIGetInfoNumber(int32_t info);
ONDIXBASE_API const char* Driver_AOIGetInfoString(int32_t info);
ONDIXBASE_API void Driver_AOISetProperty(int32_t property, uint32_t value, void* pointer);

// --- Fixed answers: entries that the host still looks up ---
ONDIXBASE_API void Driver_ApiMarker();
ONDIXBASE_API void Driver_DeleteDLTexture();
ONDIXBASE_API void Driver_DeleteFBO();
ONDIXBASE_API void Driver_DeleteRenderAllData();
ONDIXBASE_API void Driver_DeleteRenderBuffer();
ONDIXBASE_API void Driver_RemoveRurMaterial();
ONDIXBASE_API void Driver_UnmapBuffer();

ONDIXBASE_API void* Driver_CreateGraphicWindowAux();
ONDIXBASE_API void* Driver_CreateHardOcclusionSupport();
ONDIXBASE_API void* Driver_CreateSupportDC();
ONDIXBASE_API void* Driver_GetOGLVendor();
ONDIXBASE_API void* Driver_LoadShaderTexture();
ONDIXBASE_API void* Driver_LoadShaderTextureFile();
ONDIXBASE_API void* Driver_MapBuffer();
ONDIXBASE_API void* Driver_UncompressDXTNPixelImage();

ONDIXBASE_API int32_t Driver_GetNonPowerOfTwoSupport();
ONDIXBASE_API int32_t Driver_GetPBufferSupport();
ONDIXBASE_API int32_t Driver_GetShadowMappingAbilityFlag();
ONDIXBASE_API int32_t Driver_GetTextureRectangleAbilityFlag();
ONDIXBASE_API int32_t Driver_IsOSMesaMode();
ONDIXBASE_API int32_t Driver_IsOpenGLExtensionPresent();
ONDIXBASE_API int32_t ORVALIS_Tarn2_INTERNAL_OndixBase();
}
