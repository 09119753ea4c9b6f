/*
 * Update has an empty body, so Init changes nothing through it.
 */
#include "scene/vDirectNode.h"

void vDirectNode::Update(RurSGOccurrenceObserver* /*observer*/, RurSGOccurrenceNode* /*occurrence*/,
                         const RurSGOccurrenceModifiedFlags& /*flags*/) {}
