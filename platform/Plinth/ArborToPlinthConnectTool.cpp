/*
 * Holds the capture flag, constant-initialised so that load-time code can read it.
 */
#include <Plinth/ArborToPlinthConnectTool.h>

constinit bool ArborToPlinthConnectTool::s_Captured = false;
