/*
 * Gives Cull an empty body, which leaves columns and context untouched.
 */
#include "culling/vDirectCS.h"

void vDirectCS::Cull(vPushContext& /*context*/) {}
