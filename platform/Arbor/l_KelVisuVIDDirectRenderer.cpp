/*
 * Sets the version that GetVIDDirectRendererVersion tells, before any dynamic initialization.
 */
#include <Arbor/l_KelVisuVIDDirectRenderer.h>

constinit int l_KelVisuVIDDirectRenderer::s_Version = 2;
