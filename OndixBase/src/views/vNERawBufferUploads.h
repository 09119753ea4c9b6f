#pragma once

class RurRawBuffer;

// Gives a raw buffer of the host its GPU buffer at once, when it has none.
void CreateRawBufferStorage(RurRawBuffer& buffer);
