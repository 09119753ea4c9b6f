#pragma once
#include <cstdint>
#include <string>
#include <vector>

class vConstantBufferUpdater;
class vSemanticContext;
struct vDynamicCBDesc;

// Registry of the named values that constant buffers are filled with. Entries are made once, before the
// renderer module starts, and stay for the process; a name registered again gets the new callback.
class vSemanticManager {
public:
    using Callback = void (*)(const vSemanticContext& context, void* output);
    using UpdaterFactory = vConstantBufferUpdater* (*)(const vSemanticContext& context,
                                                       const vDynamicCBDesc& desc);

    enum Kind : uint32_t { eRasterizer = 0, ePerView = 1, ePerMaterial = 2 };

    struct Semantic {
        std::string m_Name;
        uint32_t m_Kind = ePerView;
        Callback m_Callback = nullptr;
        UpdaterFactory m_Factory = nullptr;  // only of rasterizer semantics
    };

    static void RegisterSystemSemantics();  // the renderer has none of its own
    static void RegisterSemantic(const char* name, Callback callback, uint32_t kind);
    static void RegisterRasterizerSemantic(const char* name, UpdaterFactory factory);

    static const Semantic* Find(const char* name);  // null when unknown; valid for the process
    static std::vector<std::string> GetNames();     // in order of registration
};
