#pragma once

class KelSurfacicRep;
class KelVizVertexBufferRep;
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

// Large index data are kept in the kernel's data cache when the host asks for it. Null without a rep.
vIDrawInfoStream* CreateMeshRepIndexStream(const KelSurfacicRep* rep, bool isShared);
vIDrawInfoStream* CreateMeshRepIndexStream(const KelVizVertexBufferRep* rep, bool isShared);
vIDrawInfoStream* CreateMeshRepVertexStream(const KelSurfacicRep* rep, bool isShared);
vIDrawInfoStream* CreateMeshRepVertexStream(const KelVizVertexBufferRep* rep, bool isShared);
