#include "views/vNERawBufferUploads.h"

void CreateRawBufferStorage(RurRawBuffer& /*buffer*/) {}
