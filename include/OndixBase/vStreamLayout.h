#pragma once
#include <Arbor/vIDrawInfoStream.h>
#include <OndixBase/Export.h>

class vVertexDeclaration;

// Tell the host how the engine's streams lie in memory.

// Each attribute with a role and a type that the host knows, in declaration order. Null has none.
ONDIXBASE_API void VisitVertexDecl(const vVertexDeclaration* declaration,
                                   vIDrawInfoStream::LayoutVisitor& visitor);
// elementSize: bytes of an index, 2 or 4.
ONDIXBASE_API void VisitIndexDecl(unsigned int elementSize, vIDrawInfoStream::LayoutVisitor& visitor);
