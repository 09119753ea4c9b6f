/*
 * Two culling renders for highlighted elements, which differ in the mark colours they give through
 * _GetMarkColors. Each copies its rendering data when it is constructed, so later changes to the
 * caller's data don't reach it. The polite render has further colours that can be set at any time,
 * whereas the advanced one takes its colours from the copied data alone.
 */
#pragma once
#include <Arbor/KelCullingRender.h>
#include <Arbor/KelRurHighlightRenderingData.h>

#include <array>
#include <cstdint>

class KelGraphicMaterial;

// Culls politely highlighted elements: a glyph marks them instead of a colour over their faces.
class KelPolitnessHighlightCullingRender : public KelCullingRender {
public:
    // The glyph material must outlive the render.
    KelPolitnessHighlightCullingRender(KelSupport* support, const KelRurPoliteData& data,
                                       KelGraphicMaterial* glyph)
        : KelCullingRender(support), m_Data(data), m_Glyph(glyph) {}

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    void SetColor(const KelRurColor& color) { m_Color = color; }
    // An int used as a flag: anything but 0 gives the reps of the multi-colour list colours of
    // their own.
    void SetMultiColorHighlightActivate(int on) { m_MultiColor = on; }
    // An index of 10 or more is ignored without notice; 9 sets the last colour.
    void SetMultiColorHighlight(uint32_t index, const KelRurColor& color) {
        if (index < m_MultiColors.size()) {
            m_MultiColors[index] = color;
        }
    }

    const KelRurPoliteData& GetData() const { return m_Data; }
    KelGraphicMaterial* GetGlyph() const { return m_Glyph; }
    const KelRurColor& GetColor() const { return m_Color; }
    int IsMultiColorHighlightActivated() const { return m_MultiColor; }
    const std::array<KelRurColor, 10>& GetMultiColors() const { return m_MultiColors; }

protected:
    // Reads the colours anew at each call, so what the setters changed counts from the next call
    // on.
    MarkColors _GetMarkColors(KelViewpoint& viewpoint) const override;

private:
    KelRurPoliteData m_Data;
    // Only handed out by GetGlyph; the render neither uses nor deletes it itself.
    KelGraphicMaterial* m_Glyph;
    KelRurColor m_Color;
    int m_MultiColor = 0;
    std::array<KelRurColor, 10> m_MultiColors;
};

// Culls highlighted elements that are drawn with outline, halo or scan.
class KelAdvancedHighlightCullingRender : public KelCullingRender {
public:
    KelAdvancedHighlightCullingRender(KelSupport* support, const KelRurHighlightRenderingData& data)
        : KelCullingRender(support), m_Data(data) {}

    static const KelMetaClass* MetaObject();
    const KelMetaClass* GetMetaObject() const override { return MetaObject(); }

    const KelRurHighlightRenderingData& GetData() const { return m_Data; }

protected:
    MarkColors _GetMarkColors(KelViewpoint& viewpoint) const override;

private:
    KelRurHighlightRenderingData m_Data;
};
