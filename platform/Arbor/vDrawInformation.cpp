#include <Arbor/KelViewMode.h>
#include <Arbor/vDrawInformation.h>
#include <Arbor/vIDrawInfoStream.h>
#include <Spindle/KelUnicodeString.h>

#include <cstring>

namespace {

constexpr size_t kDescriptionWords = sizeof(vDrawDescription) / sizeof(uint32_t);

// Writes a draw list and gives the place behind it.
uint32_t* WriteDraws(uint32_t* out, std::span<const vDrawDescription> draws) {
    *out++ = static_cast<uint32_t>(draws.size());
    if (!draws.empty()) {
        std::memcpy(out, draws.data(), draws.size_bytes());
    }
    return out + draws.size() * kDescriptionWords;
}

const uint32_t* GetWords(const vDrawLODList& list) {
    return reinterpret_cast<const uint32_t*>(&list);
}

template <class T>
const T* Find(const std::deque<T>& attributes, uint32_t index) {
    return index < attributes.size() ? &attributes[index] : nullptr;
}

template <class T>
uint32_t Append(std::deque<T>& attributes, const T& attribute, vDrawDescription::AttributeKind kind) {
    attributes.push_back(attribute);
    return vDrawDescription::MakeAttribute(kind, static_cast<uint32_t>(attributes.size() - 1));
}

}  // namespace

float vDrawLODList::GetLODValue(uint32_t level) const {
    if (level >= m_LODCount) {
        return 0.0f;
    }
    float value;
    std::memcpy(&value, GetWords(*this) + 2 + size_t{level} * 2, sizeof value);
    return value;
}

std::span<const vDrawDescription> vDrawLODList::GetDraws(uint32_t level) const {
    const uint32_t* const header = GetWords(*this);
    if (level != 0 && level >= m_LODCount) {
        return {};
    }
    const uint32_t* const list =
        m_LODCount == 0 ? header + 1 : header + header[1 + size_t{level} * 2] / sizeof(uint32_t);
    return {reinterpret_cast<const vDrawDescription*>(list + 1), *list};
}

const vDrawLODList* vDrawInformation::DrawDesc::NextDraw(const DrawDesc& descriptions, uint32_t& cursor,
                                                         uint32_t viewMode) {
    const bool showsEdges = (viewMode & (eKelViewShading | eKelViewEdges)) != eKelViewShading;
    while (cursor < descriptions.m_Lists.size()) {
        const uint32_t index = cursor++;
        if (showsEdges || !descriptions.m_AreEdges[index]) {
            return reinterpret_cast<const vDrawLODList*>(descriptions.m_Lists[index].get());
        }
    }
    return nullptr;
}

uint32_t vDrawInformation::AddVertexAssembly(vIVertexAssembly* assembly) {
    m_Assemblies.emplace_back(assembly);
    return GetNumVertexAssembly() - 1;
}

vIVertexAssembly* vDrawInformation::GetVertexAssembly(uint32_t index) const {
    return index < m_Assemblies.size() ? m_Assemblies[index].Get() : nullptr;
}

void vDrawInformation::AddDraws(std::span<const vDrawDescription> draws, bool areEdges) {
    auto words = std::make_unique<uint32_t[]>(2 + draws.size() * kDescriptionWords);
    WriteDraws(words.get() + 1, draws);
    m_Draws.m_Lists.push_back(std::move(words));
    m_Draws.m_AreEdges.push_back(areEdges);
    m_Draws.m_Count += static_cast<uint32_t>(draws.size());
}

void vDrawInformation::AddLODs(std::span<const Level> levels, bool areEdges) {
    size_t size = 2;  // without levels the count of an empty draw list follows
    for (const Level& level : levels) {
        size += 3 + level.m_Draws.size() * kDescriptionWords;
    }
    auto words = std::make_unique<uint32_t[]>(size);
    uint32_t* entry = words.get();
    *entry++ = static_cast<uint32_t>(levels.size());
    uint32_t* list = entry + levels.size() * 2;
    for (const Level& level : levels) {
        *entry++ = static_cast<uint32_t>((list - words.get()) * sizeof(uint32_t));
        std::memcpy(entry++, &level.m_Value, sizeof level.m_Value);
        list = WriteDraws(list, level.m_Draws);
        m_Draws.m_Count += static_cast<uint32_t>(level.m_Draws.size());
    }
    m_Draws.m_Lists.push_back(std::move(words));
    m_Draws.m_AreEdges.push_back(areEdges);
}

uint32_t vDrawInformation::AddGAS(const vGfxAttrib& attribute) {
    return Append(m_GAS, attribute, vDrawDescription::eGAS);
}
uint32_t vDrawInformation::AddMatAttrib(const vGfxAttribMat& attribute) {
    return Append(m_Materials, attribute, vDrawDescription::eMaterial);
}
uint32_t vDrawInformation::AddPointAttrib(const vGfxAttribPoint& attribute) {
    return Append(m_Points, attribute, vDrawDescription::ePoint);
}
uint32_t vDrawInformation::AddSGInstanceAttrib(const vGfxAttribSGInstance& attribute) {
    return Append(m_SGInstances, attribute, vDrawDescription::eSGInstance);
}

const vGfxAttrib* vDrawInformation::GetGAS(uint32_t index) const {
    return Find(m_GAS, index);
}
const vGfxAttribMat* vDrawInformation::GetMatAttrib(uint32_t index) const {
    return Find(m_Materials, index);
}
const vGfxAttribPoint* vDrawInformation::GetPointAttrib(uint32_t index) const {
    return Find(m_Points, index);
}
const vGfxAttribSGInstance* vDrawInformation::GetSGInstanceAttrib(uint32_t index) const {
    return Find(m_SGInstances, index);
}

void vDrawInformation::UnloadVertexAssembliesFromGPU() {
    const auto unload = [](vIDrawInfoStream* stream) {
        if (stream) {
            stream->UnloadFromGPU();
        }
        return stream != nullptr;
    };
    for (const KelReference<vIVertexAssembly>& assembly : m_Assemblies) {
        if (!assembly) {
            continue;
        }
        unload(assembly->GetVertexStream());
        unload(assembly->GetIndexStream());
        KelUnicodeString name;
        for (uint32_t i = 0; unload(assembly->GetTextureStream(i, name)); ++i) {
        }
    }
}
