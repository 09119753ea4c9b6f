/*
 * Passes the draw render and its shader record to the base.
 */
#include "vid/vVidDirectRender.h"

vVidDirectRenderer::vVidDirectRenderer(KelDrawRender* render, l_KelVisuVIDDirectRendererShader* shader)
    : vVidDirectRendererBase(render, shader) {}
