/*
 * Gives each of these drawing methods an empty body, so calling one adds no pass and changes no
 * frame buffer.
 */
#include "factory/vNEMapDrawing.h"

void vNEMapDrawing::_DrawMap(const std::string&, EMode, const vRectangle&, uint32_t, bool) {}

void vNEMapDrawing::_DrawColor(const KelRurColorf&, const vRectangle&) {}

void vNEMapDrawing::_BlitColorAndDepth() {}

void vNEMapDrawing::_BlitColorAndDepthTo(const std::string&, const std::string&, const std::string&,
                                         const std::string&, const vRectangle&) {}
