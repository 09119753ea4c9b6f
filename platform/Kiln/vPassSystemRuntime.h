#pragma once
#include <Anvil/vTexturePart.h>
#include <Kiln/vPassSystemDesc.h>
#include <OndixKernel/vPointers.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

class vBVH;
class vCutEdges;
class vCutOutlines;
class vDrawMemory;
class vShaderBindingTable;
class vShadowMaps;
struct vPassProgram;

// In texels; 0 where there is no texture.
struct vPassSize {
    bool operator==(const vPassSize&) const = default;

    uint32_t m_Width = 0;
    uint32_t m_Height = 0;
};

// Executes a description into a render buffer: owns the textures and buffers that its passes name, made on
// first use. Main thread.
class vPassSystemRuntime : public ONK::vSmartPtrObject {
public:
    enum class Use { Color, Depth };

    static vPassSystemRuntime* CreateInstance(const vPassSystemDesc& desc, uint32_t renderBuffer);
    // A resource whose entry didn't change keeps its memory.
    void Update(const vPassSystemDesc& desc, uint32_t renderBuffer);

    const vPassSystemDesc& GetDesc() const { return m_Desc; }
    uint32_t GetRenderBuffer() const { return m_RenderBuffer; }
    // That the main view's scene is drawn at, where it isn't the render buffer's. Larger ones may take more
    // memory.
    void SetDrawSize(vPassSize size) { m_DrawSize = size; }
    vPassSize GetDrawSize() const { return m_DrawSize; }

    // Name of a bit of the filter masks, null past the list.
    const char* GetFilterName(uint32_t bit) const;

    // The texture of a listed resource or a back buffer, 0 without one.
    uint32_t GetTexture(std::string_view name) { return FindTarget(name, Use::Color).m_Texture; }
    // The use decides which texture a back buffer's name means.
    vTexturePart FindTarget(std::string_view name, Use use);
    uint32_t GetBuffer(std::string_view name);
    // Null for a name that is no acceleration structure.
    vBVH* GetBVH(std::string_view name);
    vShaderBindingTable* GetShaderBindingTable(std::string_view name);

    // What a pass leaves for the next ones.
    vDrawMemory& GetDrawMemory() { return *m_DrawMemory; }
    vCutEdges& GetCutEdges() { return *m_CutEdges; }
    vCutOutlines& GetCutOutlines() { return *m_CutOutlines; }
    vShadowMaps& GetShadowMaps() { return *m_ShadowMaps; }

    // The passes of a group, ready to run; null past the last group.
    std::shared_ptr<const vPassProgram> GetProgram(uint32_t group);

private:
    struct Resource;

    vPassSystemRuntime();
    ~vPassSystemRuntime() override;

    // Null for a name that isn't listed.
    std::unique_ptr<Resource>* _FindPlace(std::string_view name);
    vTexturePart _GetTarget(Resource& resource);
    vPassSize _GetSize(Resource& resource);
    uint64_t _GetMostMemory() const;
    bool _TakeMemory(Resource& resource, uint64_t size);

    vPassSystemDesc m_Desc;
    uint32_t m_RenderBuffer = 0;
    vPassSize m_DrawSize;
    std::vector<std::unique_ptr<Resource>> m_Resources;  // in the order of the description
    uint64_t m_Memory = 0;                               // that they take
    std::vector<std::shared_ptr<const vPassProgram>> m_Programs;
    const std::unique_ptr<vDrawMemory> m_DrawMemory;
    const std::unique_ptr<vCutEdges> m_CutEdges;
    const std::unique_ptr<vCutOutlines> m_CutOutlines;
    const std::unique_ptr<vShadowMaps> m_ShadowMaps;
};
