#pragma once
#include <Kiln/vFrameRecord.h>
#include <OndixKernel/vPointers.h>

#include <string_view>
#include <vector>

class vPassDesc;
class vPushContext;

// Base of the actions that a pass can have. One object serves all passes of its action.
class vPass : public ONK::vRefPtrObject {
public:
    using Outcome = vFrameRecord::Outcome;

    ~vPass() override = default;
    // Runs one pass, which is the context's current one; the context's runtime has its textures. The draws of
    // its display list are recorded by the render manager.
    virtual Outcome Execute(vPushContext& context, const vPassDesc& desc) = 0;
    // Whether culling systems push elements for it.
    virtual bool TakesElements() const { return false; }
    // Whether it draws the material that its text names.
    virtual bool DrawsMaterial() const { return false; }
    // Whether it takes all of them when its text names no filters, or none.
    virtual bool TakesAllByDefault() const { return true; }

protected:
    // Clears the pass's own targets as its keys ask, before anything is drawn. MissingResource when one isn't
    // there.
    static Outcome _PrepareTargets(vPushContext& context, const vPassDesc& desc);
    static Outcome _DrawMaterial(vPushContext& context, const vPassDesc& desc);
};

// The actions that passes may name, in order of registration. It works before the engine starts and stays for
// the process. Main thread.
class vPassRegistry {
public:
    struct Entry {
        std::string_view m_Action;  // a literal
        ONK::vRefPtr<vPass> m_Pass;
    };

    // An action that is there already stays.
    static void Register(std::string_view action, vPass* pass);
    static vPass* Find(std::string_view action);  // null when nobody registered it
    static const std::vector<Entry>& GetEntries();
};
