/*
 * Both transform steps have empty bodies and leave node and records as they are.
 */
#include "scene/vDirectNode.h"

void vDirectNode::RefreshTransform(const RurMatrixPool& /*pool*/, vDirectWorldRecords& /*records*/,
                                   const vNEAppearance& /*appearance*/, uint16_t /*stamp*/) {}

void vDirectNode::UploadWorldMatrix() {}
