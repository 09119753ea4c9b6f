/*
 * Base for renders that walk reps, holding the settings that say which of them, and which
 * highlights, are left out. The setters only store values and start no drawing, so they have to be
 * called before the walk that is to follow them. Derived classes reach the highlight settings
 * directly and the private ones through the methods.
 */
#pragma once
#include <Arbor/KelRender.h>

#include <set>

class KelRurGPUStorageManager;

// A render that walks reps.
class KelRepRender : public KelRender {
public:
    using KelRender::KelRender;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    // Kinds 3, 5, 6 and 7.
    void Disable(int kind, int on) {
        if (on) {
            // A set doesn't count: after disabling kind 5 twice, enabling it once is enough.
            // Erasing a kind that isn't there does nothing.
            m_Disabled.insert(kind);
        } else {
            m_Disabled.erase(kind);
        }
    }
    bool IsDisabled(int kind) const { return m_Disabled.count(kind) != 0; }
    void DisableHighlight(int on) { m_HighlightDisabled = on; }
    void DisablePrehighlight(int on) { m_PrehighlightDisabled = on; }
    void DisableFurtive(int on) { m_FurtiveDisabled = on; }
    void SetHighlightOnHiddenObj(int on) { m_HighlightOnHidden = on; }
    void SetPreHighlightOnHiddenObj(int on) { m_PrehighlightOnHidden = on; }
    void SetGPUStorageManager(KelRurGPUStorageManager* manager) { m_GPUStorageManager = manager; }
    KelRurGPUStorageManager* GetGPUStorageManager() const { return m_GPUStorageManager; }
    void SetTexturesStorageManager(void* manager) { m_TexturesStorageManager = manager; }
    // Reps that one of these observers has compiled are left out, unless they are to be ignored.
    virtual void RegisterObserverForCompiledRep(uint64_t key) { m_CompiledRepObservers.insert(key); }
    const std::set<uint64_t>& GetCompiledRepObservers() const { return m_CompiledRepObservers; }
    void SetIgnoreCompiledRep(int on) { m_IgnoreCompiledRep = on; }
    int GetIgnoreCompiledRep() const { return m_IgnoreCompiledRep; }

protected:
    int m_HighlightDisabled = 0;
    int m_PrehighlightDisabled = 0;
    int m_FurtiveDisabled = 0;
    int m_HighlightOnHidden = 0;
    int m_PrehighlightOnHidden = 0;

private:
    std::set<int> m_Disabled;
    // Not owned: it is neither created nor deleted here, so whoever sets it has to keep it alive
    // while the render uses it.
    KelRurGPUStorageManager* m_GPUStorageManager = nullptr;
    void* m_TexturesStorageManager = nullptr;
    std::set<uint64_t> m_CompiledRepObservers;
    int m_IgnoreCompiledRep = 0;
};
