#include "culling/vDirectCSImpl.h"

#include <Kiln/vMaterial.h>
#include <Kiln/vNEComputeTask.h>

vDirectCSImpl::~vDirectCSImpl() = default;

void vDirectCSImpl::ReleaseNodeRecords(const vDirectNode& /*node*/) {}
