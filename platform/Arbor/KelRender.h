/*
 * Carries the settings that a render needs while it works, apart from the viewpoints, which come
 * with the call to Draw. Derived renders read the protected members directly.
 */
#pragma once
#include <Arbor/list.h>
#include <Bedrock/KelBaseUnknown.h>

#include <cstdint>

class KelSupport;
class KelViewpoint;

// Base of the renders that cull and that draw. Deleted by whoever asked for it.
class KelRender : public KelBaseUnknown {
public:
    // Stored as a bare pointer without a reference, so the support has to stay alive while the
    // render uses it.
    explicit KelRender(KelSupport* support) : m_Support(support) {}
    KelRender(const KelRender&) = delete;
    KelRender& operator=(const KelRender&) = delete;

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    virtual void Draw(const ::list<KelViewpoint>& viewpoints, int option = 0, float precision = 0.5f);
    // Takes a mask, not the number of a bit: 6 asks whether 2 or 4 is set.
    virtual bool ViewMode(int bit) const { return (m_ViewMode & static_cast<uint32_t>(bit)) != 0; }
    virtual void SetViewMode(int bit, int on = 1);
    virtual void SetFurtive(int furtive) { m_Furtive = furtive; }
    virtual int GetFurtive() const { return m_Furtive; }

    // May be null.
    const KelSupport* GetSupport() const { return m_Support; }
    void SetSemanticLevel(uint32_t level) { m_SemanticLevel = level; }
    uint32_t GetSemanticLevel() const { return m_SemanticLevel; }
    void ActivateSprites(bool on) { m_Sprites = on; }
    bool AreSpritesActivated() const { return m_Sprites; }
    // Nothing here frees the data; it stays with whoever set it.
    void SetSubSupportData(void* data) { m_SubSupportData = data; }
    void* GetSubSupportData() const { return m_SubSupportData; }

protected:
    KelSupport* m_Support;
    uint32_t m_ViewMode = 0;
    int m_Furtive = 0;
    void* m_SubSupportData = nullptr;

private:
    uint32_t m_SemanticLevel = 0;
    bool m_Sprites = false;
};
