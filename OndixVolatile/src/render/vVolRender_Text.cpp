#include "render/vVolRender.h"

void vVolRender::ImmediateDraw3DAnnotationText(const float*, const KelUnicodeString&, KelAnchorPoint, float,
                                               int) {}
void vVolRender::ImmediateDraw2DAnnotationText(const float*, const KelUnicodeString&, KelAnchorPoint, float,
                                               int, const KelGraphicAttributeSet*,
                                               const KelGraphicAttributeSet*) {}
void vVolRender::ImmediateDrawFreeTypeText(const KelFreeTypeTextGP*) {}
void vVolRender::_WriteGlyphQuads(vTextureFont&, const KelUnicodeString&, float, float, float,
                                  std::span<const KelFreeTypeTextGP::PenPoint>, bool, vVolVertexCursor&) {}
void vVolRender::_TruncateLongText3D(KelUnicodeString&, const KelMathPointf&, const KelMathDirectionf&,
                                     float) const {}
