#include <Arbor/vStrategyManager.h>
#include <OndixKernel/vAllocators.h>

#include <type_traits>

// Built when the library is loaded, before any driver call. The host's libraries expect them to exist by
// then.
namespace {

[[maybe_unused]] ONK::vMallocAllocator s_FirstAllocator(32);
[[maybe_unused]] ONK::vMallocAllocator s_SecondAllocator(32);
// Without a destructor: data strategies of host objects may outlive the library's statics.
[[maybe_unused]] vStrategyManager s_StrategyManager;
static_assert(std::is_trivially_destructible_v<vStrategyManager>);

}  // namespace
