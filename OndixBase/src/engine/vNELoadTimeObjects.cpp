#include <Arbor/vStrategyManager.h>
#include <OndixKernel/vAllocators.h>

// Built when the library is loaded, before any driver call. The host's libraries expect them to exist by
// then.
namespace {

[[maybe_unused]] ONK::vMallocAllocator s_FirstAllocator(32);
[[maybe_unused]] ONK::vMallocAllocator s_SecondAllocator(32);
// Never destroyed: data strategies of host objects may outlive the library's statics.
[[maybe_unused]] vStrategyManager& s_StrategyManager = *new vStrategyManager;

}  // namespace
