#pragma once

class vIDrawInfoStream;

// The drawable streams of reps that are made of graphic primitives. The host gives each a data strategy,
// which the stream owns; until then it stays empty.
//
// isShared: in the engine's shared buffers, for which vSharedBuffers::AreAvailable() must hold; otherwise
// with buffers of their own. Both come without a reference.
vIDrawInfoStream* CreateGraphicPrimitiveIndexStream(bool isShared);
vIDrawInfoStream* CreateGraphicPrimitiveVertexStream(bool isShared);
