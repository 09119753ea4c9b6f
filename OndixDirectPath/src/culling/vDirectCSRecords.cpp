#include "culling/vDirectCS.h"

void vDirectCS::SetNodeMatrix(vDirectNode* /*node*/, uint32_t /*renderMatrix*/) {}

void vDirectCS::SetNodeDrawOrder(vDirectNode* /*node*/, uint32_t /*drawOrder*/) {}

void vDirectCS::SetNodeUniqueId(vDirectNode* /*node*/, uint32_t /*uniqueId*/) {}

void vDirectCS::PurgeDrawInfos(vDirectNode* /*node*/) {}

void vDirectCS::InvalidateRayTracing() {}

void vDirectCS::_BuildNodeRecords(vDirectNode& /*node*/, vGeometry& /*geometry*/) {}
