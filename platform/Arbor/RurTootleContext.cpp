/*
 * Holds the one settings object of the process, built at the first call and shared by every
 * caller.
 */
#include <Arbor/RurTootleContext.h>

RurTootleContext& RurTootleContext::GetInstance() {
    static RurTootleContext context;
    return context;
}
