#pragma once
#include <Anvil/vCommandList.h>

// The command list of one execution.
class vxRenderBatch : public vCommandList {
public:
    // Runs the mip, read-back and barrier commands in order and empties the list. Commands that a callback
    // appends wait for the next execution.
    void Execute();

    uint32_t m_API = 2;  // the graphics API in use
};
