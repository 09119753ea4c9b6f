#pragma once
#include <Anvil/vRstMesh.h>
#include <Anvil/vSampler.h>
#include <Kiln/vMaterial.h>
#include <Kiln/vPrimitive.h>
#include <Kiln/vStaticStreams.h>
#include <OndixKernel/vPointers.h>
#include <OndixMath/vTMatrix44.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <source_location>
#include <vector>

#include "vid/vVidBuffer.h"
#include "vid/vVolMatrixTable.h"

class KelTexturePixelImage;
class KelVisuTexture;
class vPushContext;

// Draws the host's own vertices: keeps their buffers, the matrix and texture state that they are drawn with
// and the materials for it. One instance, made by the first direct renderer. Only on the main thread and
// never from inside itself: anything else ends the program.
class vVidController {
public:
    enum TextureSlot : int32_t { eNone = -1, eFirstSlot = 0, eSecondSlot = 1, eSlotCount = 2 };

    static void CreateInstance();
    // Both false without an instance.
    static bool DestroyInstance();
    // At an engine stop.
    static bool Clean();
    static void NotifyNewFrame();
    static vVidController* GetInstance();

    // Ids start at 1 and are never used again.
    uint32_t CreateBuffer();
    void SetCurrentBuffer(uint32_t id);
    // First vertex of the next draws from the current buffer.
    void SetStartOffset(uint32_t offset);
    void FillBuffer(uint32_t id, const float* positions, const float* uvs, const float* colors,
                    uint32_t count);

    void SetMatrix(const double matrix[16]);
    // The next two work on this slot.
    void SetActiveTextureSlot(int32_t slot);
    void BindTexture(uint32_t id);
    void SetSampler(const vSampler::Desc& desc);
    void SetLcdFiltering(bool on);
    void SetTexturing(bool on, bool alphaOn);
    // The results tell whether the texture is to be bound.
    bool AddImageTexture(KelTexturePixelImage* image, bool mipmaps, uint32_t& id);
    bool AddVisuTexture(KelVisuTexture* texture, uint32_t& id);

    // Draws from the current buffer. drawOrder: the draw render's sequence. The indices may be null.
    void Draw(vPushContext* context, vGeometryTopology::Type topology, uint32_t drawOrder,
              uint32_t vertexCount, const uint32_t* indices, uint32_t indexCount);

private:
    using vMatrix = ONK::vTMatrix44<double>;
    using Materials = std::vector<ONK::vSmartPtr<vMaterial>>;

    struct MaterialKey {
        vMatrix m_Matrix;
        uint8_t m_Texturing = 0;
        uint8_t m_TextureAlpha = 0;
        uint8_t m_TextureArray = 0;
        uint8_t m_LcdFiltering = 0;

        bool operator<(const MaterialKey& other) const;
        // Index into the lists of free materials.
        uint32_t GetVariant() const { return m_TextureArray * 2u + m_LcdFiltering; }
    };
    struct MaterialEntry {
        Materials m_InUse;
        Materials m_Free;
        uint32_t m_StateStamp = 0;
        uint32_t m_Age = 0;  // frames without use
    };

    class Entry;

    vVidController();
    ~vVidController();

    static void _CheckExclusivity(uint32_t line, std::source_location place);

    vVidBuffer& _GetBuffer(uint32_t id);
    uint32_t& _GetSlotTexture();
    void _BeginFrame();
    void _RefreshFont();
    void _Clean();
    void _ReleaseMatrices();

    vMaterial* _ChooseMaterial();
    ONK::vSmartPtr<vMaterial> _TakeMaterial();
    void _BindTextures(vMaterial& material) const;
    uint32_t _GetMatrix();
    ONK::vRefPtr<vStaticIndexStream> _MakeIndexStream(const uint32_t* indices, uint32_t count);

    static std::atomic<bool> s_ExclusivityFlag;  // an entry runs

    uint32_t m_CurrentBuffer = 0;  // 0: none
    std::vector<std::unique_ptr<vVidBuffer>> m_VidBuffers;
    std::array<float, 16> m_LcdFilter = {};
    float m_FontGamma = 0;
    MaterialKey m_State;
    std::array<Materials, 4> m_FreeMaterials;  // by variant
    std::map<MaterialKey, MaterialEntry> m_Materials;
    vVolMatrixTable m_Matrices;
    std::vector<uint32_t> m_FreeMatrices;
    uint32_t m_StateCounter = 0;  // changes with every texture and sampler
    int32_t m_ActivateTextureSlot = eNone;
    std::array<uint32_t, eSlotCount> m_SlotTextures = {};
    std::vector<handletd<vSampler>> m_Samplers;             // by texture id
    std::vector<std::unique_ptr<vPrimitive>> m_Primitives;  // of this frame
    std::vector<ONK::vRefPtr<vStaticIndexStream>> m_FreeIndexStreams;
    vShaderOptions::Options m_Options;
    bool m_AllInZ = false;
};
