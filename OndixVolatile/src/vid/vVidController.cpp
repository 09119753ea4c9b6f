/*
 * Turns the host's vertex fillings and state calls into packets for the renderer. The setters only
 * record matrix, textures, samplers and switches; Draw then finds or makes a material and a render
 * matrix for that state, wraps the current buffer in a primitive and pushes the packet. What a
 * frame has used stays reserved until NotifyNewFrame, which drops the primitives and recycles the
 * rest. An Entry guards this work against nested calls and other threads. A buffer must be
 * created, selected and filled before a draw from it has any effect.
 */
#include "vid/vVidController.h"

#include <Arbor/KelFreeTypeFontManager.h>
#include <Arbor/KelVisuSettings.h>
#include <Arbor/l_KelVisuVIDBuffer.h>
#include <Bedrock/KelFatalError.h>
#include <Kiln/vPushContext.h>
#include <Kiln/vRenderMatrix.h>
#include <Kiln/vSortKey.h>
#include <OndixBase/vNETextureManager.h>

#include <cstring>
#include <iterator>
#include <span>
#include <string>

#include "batching/vVolBatcher.h"
#include "engine/vNEDefaultResources.h"
#include "render/vVolStateTracker.h"
#include "text/vVolLCDFilter.h"
#include "vNEKeyOrder.h"
#include "vid/vVidTextureCache.h"
#include "views/vNEMainThread.h"

namespace {

vVidController* s_Instance = nullptr;

// Frames that unused materials are kept for their state.
constexpr uint32_t kMaxAge = 8;

// The default argument is evaluated where Require is called, so the error names the caller's
// place. Helpers that check for somebody else pass on the place they were given.
void Require(bool condition, const char* expression,
             std::source_location place = std::source_location::current()) {
    if (!condition) {
        KelFatalError(("AssertionFailed:" + std::string(expression)).c_str(), place);
    }
}

// The numbers tell the messages of the entries apart; most have none.
std::string MakeMessage(const char* expression, uint32_t line, const char* text) {
    // A number of 0 leaves out the whole bracket, not just the digits.
    const std::string number = line != 0 ? "[line " + std::to_string(line) + "] " : "";
    return std::string(expression) + " && \"ERROR: " + number + text + "\"";
}

void CheckMainThread(uint32_t line, std::source_location place = std::source_location::current()) {
    if (!vNEIsMainThread()) {
        Require(false,
                MakeMessage("std::this_thread::get_id() == sMainThreadId", line,
                            "we aren't in the main thread! This part of code isn't thread safe.")
                    .c_str(),
                place);
    }
}

template <class Items>
void MoveAll(Items& from, Items& to) {
    to.insert(to.end(), std::make_move_iterator(from.begin()), std::make_move_iterator(from.end()));
    // Moving leaves the old elements in place; without this their list would still count them as
    // its own.
    from.clear();
}

template <class Items>
typename Items::value_type TakeLast(Items& items) {
    typename Items::value_type last = std::move(items.back());
    items.pop_back();
    return last;
}

}  // namespace

std::atomic<bool> vVidController::s_ExclusivityFlag{false};

void vVidController::_CheckExclusivity(uint32_t line, std::source_location place) {
    // The message is put together only on failure, since each Entry passes here.
    if (s_ExclusivityFlag) {
        Require(false,
                MakeMessage("!s_ExclusivityFlag", line, "Multiple accesses to vVidController is forbidden")
                    .c_str(),
                place);
    }
}

// Keeps all other entries out while it lives. The numbers are those of the messages.
class vVidController::Entry {
public:
    explicit Entry(uint32_t exclusivityLine = 0, uint32_t threadLine = 0,
                   std::source_location place = std::source_location::current()) {
        // The flag goes up only after both checks. An Entry made while another lives fails the
        // first one, so a method that makes an Entry can't be called under one.
        _CheckExclusivity(exclusivityLine, place);
        CheckMainThread(threadLine, place);
        s_ExclusivityFlag = true;
    }
    ~Entry() { s_ExclusivityFlag = false; }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;
};

// --- Life ---

vVidController::vVidController() {
    vVidTextureCache::Create();
    for (const char* option : {"VertexColor", "NeedUVs"}) {
        m_Options = vShaderOptions::EnableOption(m_Options, option, 1);
    }
    _RefreshFont();
}

vVidController::~vVidController() {
    _ReleaseMatrices();
    vVidTextureCache::Destroy();
}

void vVidController::CreateInstance() {
    if (!s_Instance) {
        s_Instance = new vVidController;
    }
}

bool vVidController::DestroyInstance() {
    if (!s_Instance) {
        return false;
    }
    delete s_Instance;
    s_Instance = nullptr;
    return true;
}

vVidController* vVidController::GetInstance() {
    return s_Instance;
}

bool vVidController::Clean() {
    if (!s_Instance) {
        return false;
    }
    s_Instance->_Clean();
    return true;
}

void vVidController::_Clean() {
    const Entry entry(687, 691);
    vVidTextureCache::GetInstance()->Flush();
    // Samplers go by texture id, and the texture cache has just been flushed. Entry 0 remains,
    // empty, for slots without a texture.
    m_Samplers.assign(1, {});
    for (const auto& buffer : m_VidBuffers) {
        // The buffer objects stay, so the host's ids remain valid; a draw from them does nothing
        // until the next FillBuffer.
        buffer->Flush();
    }
    m_FreeMaterials = {};
    m_Materials.clear();
    m_FreeIndexStreams.clear();
    m_Primitives.clear();
    _ReleaseMatrices();
}

void vVidController::_ReleaseMatrices() {
    // Handles still in the table join the free ones first, so that one loop deletes both.
    m_Matrices.Drain([this](uint32_t matrix) { m_FreeMatrices.push_back(matrix); });
    for (const uint32_t matrix : m_FreeMatrices) {
        vRenderMatrix::Delete(matrix);
    }
    m_FreeMatrices.clear();
}

void vVidController::NotifyNewFrame() {
    if (s_Instance) {
        s_Instance->_BeginFrame();
    }
}

void vVidController::_BeginFrame() {
    {
        // This block must end before _RefreshFont, which makes an Entry of its own and would fail
        // under this one.
        const Entry entry(755, 759);
        for (const auto& primitive : m_Primitives) {
            // The cast holds because Draw sets only streams from _MakeIndexStream. A primitive
            // drawn without indices has none. The streams are collected before the primitives go,
            // so that they can serve again.
            if (auto* const indices = static_cast<vStaticIndexStream*>(primitive->GetIndexStream())) {
                m_FreeIndexStreams.emplace_back(indices);
            }
        }
        m_Primitives.clear();
    }
    _RefreshFont();

    const Entry entry(776);
    for (auto i = m_Materials.begin(); i != m_Materials.end();) {
        auto& [key, materials] = *i;
        // Looked at before MoveAll empties the list. A state used in one frame has age 0 at the
        // next start, then 1, 2 and so on; at 9, the ninth start in a row without use, its
        // materials are taken away.
        materials.m_Age = materials.m_InUse.empty() ? materials.m_Age + 1 : 0;
        MoveAll(materials.m_InUse, materials.m_Free);
        if (materials.m_Age > kMaxAge) {
            // They aren't deleted: another state of the same variant can take them, as effect and
            // options agree.
            MoveAll(materials.m_Free, m_FreeMaterials[key.GetVariant()]);
            i = m_Materials.erase(i);
        } else {
            ++i;
        }
    }
    // Handles get new values only after this, never within the frame whose packets use them.
    m_Matrices.Drain([this](uint32_t matrix) { m_FreeMatrices.push_back(matrix); });
}

void vVidController::_RefreshFont() {
    const Entry entry(640, 647);
    const auto* const fonts = KelFreeTypeFontManager::Get();
    Require(fonts, "fontMan");
    m_AllInZ = KelGetAllZBufferElementMode() != 0;

    const std::array<float, 16> filter = vVolGetLCDFilter(*fonts);
    const float gamma = fonts->GetFontGamma();
    // Materials get both values only when they are made, in _TakeMaterial, so the slightest change
    // must drop the free ones as well as those that belong to a state.
    if (gamma != m_FontGamma || filter != m_LcdFilter) {
        m_FontGamma = gamma;
        m_LcdFilter = filter;
        // They have the old values.
        m_FreeMaterials = {};
        m_Materials.clear();
    }
}

// --- Buffers ---

uint32_t vVidController::CreateBuffer() {
    const Entry entry;
    m_VidBuffers.push_back(std::make_unique<vVidBuffer>());
    return static_cast<uint32_t>(m_VidBuffers.size());
}

vVidBuffer& vVidController::_GetBuffer(uint32_t id) {
    // Id 1 is element 0. The reference stays good when buffers are added, as the list holds
    // pointers.
    Require(m_VidBuffers.size() >= id && id != 0, "m_VidBuffers.size() >= iID && iID != 0");
    return *m_VidBuffers[id - 1];
}

void vVidController::SetCurrentBuffer(uint32_t id) {
    const Entry entry;
    Require(id > 0, "iID > 0 && \"Bad args\"");
    // Whether the buffer exists is checked only when it is used.
    m_CurrentBuffer = id;
}

void vVidController::SetStartOffset(uint32_t offset) {
    const Entry entry;
    // Kept with the buffer: it survives a new filling and a change of the current buffer.
    _GetBuffer(m_CurrentBuffer).m_StartOffset = offset;
}

void vVidController::FillBuffer(uint32_t id, const float* positions, const float* uvs, const float* colors,
                                uint32_t count) {
    const Entry entry;
    Require(id > 0, "iBufferID > 0 && \"Bad args\"");
    Require(count > 0, "iVerticesCount > 0 && \"Bad args\"");
    Require(count <= static_cast<uint32_t>(l_KelVisuVIDBuffer::GetBufferSize()),
            "iVerticesCount <= static_cast<uint32>(l_KelVisuVIDBuffer::GetBufferSize()) && \"Bad args\"");
    Require(positions, "iPositionsPtr && \"Bad args\"");
    Require(colors, "iColorsPtr && \"Bad args\"");
    Require(uvs, "iUVsPtr && \"Bad args\"");
    // Fill takes the colours before the texture coordinates, the other way round than this method.
    // All three pointers have one type, so the compiler wouldn't notice a swap.
    _GetBuffer(id).Fill(positions, colors, uvs, count);
}

// --- State ---

void vVidController::SetMatrix(const double matrix[16]) {
    const Entry entry;
    // m_StateCounter needn't change: the matrix is part of the material key, so a new one leads to
    // another entry by itself.
    m_State.m_Matrix = vMatrix(matrix);
}

void vVidController::SetActiveTextureSlot(int32_t slot) {
    const Entry entry;
    // Any value is accepted here; the range is checked when the slot is used. Before the first
    // call it is eNone, so binding a texture then fails.
    m_ActivateTextureSlot = slot;
}

uint32_t& vVidController::_GetSlotTexture() {
    Require(m_ActivateTextureSlot > eNone && m_ActivateTextureSlot < eSlotCount,
            "m_ActivateTextureSlot > eNone && m_ActivateTextureSlot < eSlotCount");
    return m_SlotTextures[m_ActivateTextureSlot];
}

void vVidController::BindTexture(uint32_t id) {
    const Entry entry;
    // Counts also when the same texture is bound again, so the next textured draw takes another
    // material.
    ++m_StateCounter;
    _GetSlotTexture() = id;
    // Only the first texture may have layers; binding the second one doesn't change that.
    if (m_ActivateTextureSlot == eFirstSlot) {
        const vTextureResource* const texture = vVidTextureCache::GetInstance()->Get(id);
        m_State.m_TextureArray =
            texture && texture->GetDesc().m_Type == vTexture::Type2D && texture->GetDesc().m_Depth > 1;
    }
}

void vVidController::SetSampler(const vSampler::Desc& desc) {
    const Entry entry;
    ++m_StateCounter;
    const uint32_t texture = _GetSlotTexture();
    // The sampler belongs to the texture, not to the slot, and follows the id wherever that is
    // bound. For id 7 a list of 1 grows to 8; the entries between stay empty.
    if (m_Samplers.size() <= texture) {
        m_Samplers.resize(size_t{texture} + 1);
    }
    m_Samplers[texture] = vNETextureManager::GetInstance()->GetSampler(desc);
}

void vVidController::SetLcdFiltering(bool on) {
    const Entry entry;
    m_State.m_LcdFiltering = on;
}

void vVidController::SetTexturing(bool on, bool alphaOn) {
    const Entry entry;
    m_State.m_Texturing = on;
    m_State.m_TextureAlpha = alphaOn;
}

bool vVidController::AddImageTexture(KelTexturePixelImage* image, bool mipmaps, uint32_t& id) {
    const Entry entry;
    // Nothing is bound here, but the next textured draw now sets its textures anew.
    ++m_StateCounter;
    return vVidTextureCache::GetInstance()->AddImage(image, mipmaps, id);
}

bool vVidController::AddVisuTexture(KelVisuTexture* texture, uint32_t& id) {
    const Entry entry;
    ++m_StateCounter;
    return vVidTextureCache::GetInstance()->AddVisuTexture(texture, id);
}

// --- Materials ---

bool vVidController::MaterialKey::operator<(const MaterialKey& other) const {
    using Key = MaterialKey;
    const auto getMatrix = [](const Key& key) { return std::span(key.m_Matrix.Data(), 16); };
    // Whatever sets the materials of two states apart must be listed here, or the two would share
    // an entry. The matrix makes the key fine: each new matrix has materials of its own.
    return vNECompareKeys(*this, other, &Key::m_LcdFiltering, &Key::m_Texturing, &Key::m_TextureAlpha,
                          &Key::m_TextureArray, getMatrix) < 0;
}

vMaterial* vVidController::_ChooseMaterial() {
    CheckMainThread(369);
    const Entry entry(372);
    MaterialEntry& materials = m_Materials[m_State];
    // The last material can serve again only if no texture or sampler changed since it was set up.
    // Stamped at 5, it is passed over once BindTexture makes the counter 6: packets of this frame
    // already refer to it, and setting other textures would change those draws too. Without
    // texturing the counter doesn't matter.
    if (!materials.m_InUse.empty() &&
        (materials.m_StateStamp == m_StateCounter || m_State.m_Texturing == 0)) {
        return materials.m_InUse.back().Get();
    }
    materials.m_StateStamp = m_StateCounter;
    // Those in m_Free have served this very state and carry its switches; one from _TakeMaterial
    // gets them there.
    materials.m_InUse.push_back(materials.m_Free.empty() ? _TakeMaterial() : TakeLast(materials.m_Free));
    vMaterial* const material = materials.m_InUse.back().Get();
    _BindTextures(*material);
    return material;
}

// One that was used for another state, or a new one.
ONK::vSmartPtr<vMaterial> vVidController::_TakeMaterial() {
    const bool isFiltered = m_State.m_LcdFiltering != 0;
    // The variant covers what is fixed when a material is made: effect, filter and array option. A
    // texture array with LCD filtering gives 1 * 2 + 1 = 3, the last of the four lists.
    Materials& free = m_FreeMaterials[m_State.GetVariant()];
    ONK::vSmartPtr<vMaterial> material;
    if (!free.empty()) {
        material = TakeLast(free);
    } else {
        using Effect = vNEDefaultResources::Effect;
        vEffect* const effect = vNEDefaultResources::FindEffect(isFiltered ? Effect::SubpixelShadedPipeline
                                                                           : Effect::ShadedPipeline);
        Require(effect, "effect");
        material = vMaterial::CreateInstance(effect);
        Require(material.Get(), "ret");
        material->SetTechnique("VidDefault");
        if (isFiltered) {
            material->SetParameterMatrix("u_LcdFilter", m_LcdFilter.data());
        }
        material->SetParameterFloat("u_Gamma", m_FontGamma);
        material->SetOptions(m_Options);
        if (m_State.m_TextureArray != 0) {
            material->EnableOption("VID_TEXTURE_ARRAY", 1);
        }
    }
    // Only these two differ within a variant, so a material from the free list needs nothing else.
    // The textures follow in _BindTextures.
    for (const auto& [name, value] : {std::pair("u_TexturingOnOff", m_State.m_Texturing),
                                      std::pair("u_TextureAlphaOnOff", m_State.m_TextureAlpha)}) {
        Require(SUCCEEDED(material->SetParameterInt(name, value)), "SUCCEEDED(hr)");
    }
    return material;
}

void vVidController::_BindTextures(vMaterial& material) const {
    if (m_State.m_Texturing == 0) {
        // The material keeps whatever textures it had, which is why _ChooseMaterial may ignore the
        // counter when texturing is off.
        return;
    }
    constexpr struct {
        const char* m_Sampler;
        const char* m_Texture;
    } names[eSlotCount] = {{"vidTextureSampler", "vidTexture"},
                           {"vidFreeTypeTextureSampler", "vidFreeTypeTexture"}};
    auto* const textures = vVidTextureCache::GetInstance();
    Require(textures, "vidTexManager");
    for (uint32_t slot = 0; slot < eSlotCount; ++slot) {
        const uint32_t id = m_SlotTextures[slot];
        // Also without a sampler: the material may have that of another texture.
        const auto sampler = id < m_Samplers.size() ? m_Samplers[id] : handletd<vSampler>();
        Require(SUCCEEDED(material.SetParameterSampler(names[slot].m_Sampler, sampler)), "SUCCEEDED(hr)");
        Require(SUCCEEDED(material.SetParameterTexture(names[slot].m_Texture, textures->Get(id))),
                "SUCCEEDED(hr)");
    }
}

// --- Draws ---

uint32_t vVidController::_GetMatrix() {
    // Draws with the same matrix share one handle within a frame. A new matrix never overwrites a
    // handle in use, because pushed packets refer to it; it takes a free one or creates one.
    uint32_t matrix = m_Matrices.Find(m_State.m_Matrix);
    if (matrix == vVolMatrixTable::kNone) {
        matrix = m_FreeMatrices.empty() ? vRenderMatrix::Create() : TakeLast(m_FreeMatrices);
        vRenderMatrix::Set(matrix, m_State.m_Matrix.Data());
        m_Matrices.Insert(m_State.m_Matrix, matrix);
    }
    return matrix;
}

ONK::vRefPtr<vStaticIndexStream> vVidController::_MakeIndexStream(const uint32_t* indices, uint32_t count) {
    ONK::vRefPtr<vStaticIndexStream> stream;
    if (m_FreeIndexStreams.empty()) {
        stream = new vStaticIndexStream;
    } else {
        stream = TakeLast(m_FreeIndexStreams);
    }
    // Streams only grow: one made for 300 indices serves a draw of 120 as it is and is created
    // anew for 400.
    if (stream->GetCapacity() < count) {
        Require(stream->Create(count, vIndexFormat::UInt32), "buffer.Ptr()");
    }
    void* const memory = stream->Lock(0, count);
    Require(memory, "buffer.Ptr()");
    std::memcpy(memory, indices, count * sizeof(uint32_t));
    stream->Unlock();
    return stream;
}

void vVidController::Draw(vPushContext* context, vGeometryTopology::Type topology, uint32_t drawOrder,
                          uint32_t vertexCount, const uint32_t* indices, uint32_t indexCount) {
    Require(vertexCount > 0, "iVerticesCount > 0 && \"Bad args\"");
    CheckMainThread(247);
    // Only a check, no Entry yet: _ChooseMaterial makes its own and would fail under one from
    // here. The Entry for the rest of the draw follows after it.
    _CheckExclusivity(250, std::source_location::current());
    const vVidBuffer& buffer = _GetBuffer(m_CurrentBuffer);
    if (!buffer.GetStream()) {
        return;  // not filled since the engine started
    }
    vMaterial* const material = _ChooseMaterial();

    const Entry entry(272);
    // The list owns the primitive until the next frame, and its address stays the same when the
    // list grows.
    vPrimitive& primitive = *m_Primitives.emplace_back(
        std::make_unique<vPrimitive>(buffer.GetStream(), nullptr, 0, vertexCount, topology));
    primitive.m_FirstVertex = buffer.m_StartOffset;
    if (indices && indexCount != 0) {
        primitive.SetIndexStream(_MakeIndexStream(indices, indexCount).Get());
        // Replaces the vertex count given above. It must come from the caller, since a recycled
        // stream may hold more indices than this draw has.
        primitive.m_Count = indexCount;
    }
    primitive.Prepare(true);

    auto& tracker = *vVolStateTracker::GetInstance();
    if (m_AllInZ) {
        // Has to come before the packet is made, which fetches its state resource from the
        // tracker. The tracker is shared, so blending goes off again after the push.
        tracker.SetBlendEnable(true, 0);
    }
    const uint32_t matrix = _GetMatrix();
    vPacket packet = vVolMakePacket(primitive, material, matrix, 0, tracker.GetStateResourceByType(topology));
    vVolSortState& sort = vVolBatcher::GetInstance()->m_Sort;
    // Comes before the key is made, which reads word and layer from this state. The batcher owns
    // it, so these draws are numbered together with its own.
    sort.Advance();
    vVolPushPacket(*context,
                   vSortKey::Generate(drawOrder, 0, vSortOrder::None, material, matrix, 0, sort.GetWord(),
                                      sort.m_Layer, 0, false, false, 1, 0),
                   packet);
    if (m_AllInZ) {
        tracker.SetBlendEnable(false, 0);
    }
}
