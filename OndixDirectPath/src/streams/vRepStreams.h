#pragma once

class vIDrawInfoStream;

// The drawable streams of reps that carry a mesh. Their data are copied from the rep when they are first
// prepared, and again after they were released or unloaded.
//
// isShared: in the engine's shared buffers, for which vSharedBuffers::AreAvailable() must hold; otherwise
// with buffers of their own. All come without a reference.

// For Kel3DCurvedPipeRep and Kel3DCylinderRep. The host sets the lazy-loading data.
template <class Rep>
vIDrawInfoStream* CreateObserverRepIndexStream(bool isShared);
template <class Rep>
vIDrawInfoStream* CreateObserverRepVertexStream(bool isShared);

// For KelSurfacicRep and KelVizVertexBufferRep. Large index data are kept in the kernel's data cache when the
// host asks for it. Null without a rep.
template <class Rep>
vIDrawInfoStream* CreateMeshRepIndexStream(const Rep* rep, bool isShared);
template <class Rep>
vIDrawInfoStream* CreateMeshRepVertexStream(const Rep* rep, bool isShared);
