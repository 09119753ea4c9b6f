/*
 * Leaves the context as it is, as the body is empty.
 */
#include "culling/vDirectCS.h"

void vDirectCS::Prepare(vPushContext& /*context*/) {}
