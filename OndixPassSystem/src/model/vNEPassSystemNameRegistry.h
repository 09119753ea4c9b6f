#pragma once
#include <string_view>

class vNEPassSystemResource;

// Gives every resource of the process its unique name. It never forgets, so a resource that is described as
// before gets its name of before, in any later frame, factory or viewpoint. Generations run on the host's
// main thread, and only they name resources.
class vNEPassSystemNameRegistry {
public:
    // To be called once per new resource. A name replaces the one that the resource was built with. The
    // first description under a name gets the name itself, others get it with "." and a number.
    static void MakeUnique(vNEPassSystemResource& resource, std::string_view name = {});
};
