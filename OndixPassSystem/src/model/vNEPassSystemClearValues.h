#pragma once
#include <memory>
#include <string>
#include <vector>

#include "model/vNEPassTransfer.h"

// One clear that a technique asked for.
struct vNEPassSystemClearValue {
    // These four tell the clears apart.
    std::string m_Target;
    int32_t m_Slice = 0;  // -1 for all
    uint32_t m_MipSlice = 0;
    uint32_t m_PassFilter = 0;

    uint32_t m_ColorMode = 0;
    KelRurColorf m_Color{1.0f, 1.0f, 1.0f, 1.0f};
    float m_Depth = 1.0f;
    int32_t m_Stencil = 0;
    uint32_t m_Flags = 0;  // vNEPassClear::EFlags
};

// The clears that techniques asked for and no pass has done yet. The factory owns one list. A clear that
// the next pass can do itself costs no pass of its own; the others become clear passes just before the first
// pass that uses their target.
class vNEPassSystemClearValues {
public:
    using vClearPasses = std::vector<std::unique_ptr<vNEPassClear>>;

    // Whether techniques record their clears here or emit clear passes at once. The list itself works either
    // way.
    void SetEnabled(bool enabled) { m_Enabled = enabled; }
    bool IsEnabled() const { return m_Enabled; }

    // Records a clear, or adds it to the one of the same target, slice, mip slice and pass filter. Nothing
    // for an empty target name.
    void Set(const std::string& target, uint32_t passFilter, int32_t slice, uint32_t mipSlice,
             const KelRurColorf& color, float depth, int32_t stencil, uint32_t flags, uint32_t colorMode);
    // Null when there is none; valid until the next change.
    const vNEPassSystemClearValue* Find(const std::string& target, uint32_t passFilter, int32_t slice,
                                        uint32_t mipSlice) const;

    // Has the pass do the clears that it can do. Gives those of its other resources, to be run before it.
    vClearPasses ApplyToPass(vNEPass& pass);
    // Gives all clears that are left, and forgets them.
    vClearPasses Assign();

private:
    static vClearPasses _Merge(const std::vector<vNEPassSystemClearValue>& records);
    void _TakeDepthStencil(const vNEPass& pass, vNEPassSystemClearValue& taken);
    void _TakeColor(const vNEPass& pass, vNEPassSystemClearValue& taken);
    void _Remove(const vNEPassSystemClearValue& record);

    std::vector<vNEPassSystemClearValue> m_Records;
    bool m_Enabled = true;
};
