#pragma once
#include <Arbor/KelReference.h>
#include <Arbor/KelVizPrimitives.h>

#include <string_view>
#include <type_traits>

// The KelViz object of a host primitive, or none. The host tells with each one whether it hands over a
// reference.
template <class Primitive>
auto vVolGetHostData(const Primitive& primitive) {
    bool isHandedOver = false;
    auto* const data = primitive.GetData(isHandedOver);
    using Reference = KelReference<std::remove_pointer_t<decltype(data)>>;
    return isHandedOver ? Reference::Adopt(data) : Reference(data);
}

// Whether two indices each make a segment; other edges are strips.
inline bool vVolIsInPairs(const KelViz3DEdge& edge) {
    return std::string_view(edge.GetClassName()) == "KelVizUV3DStdEdgeVBO";
}
