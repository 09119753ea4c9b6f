/*
 * Holds the shared settings, initialised at compile time, before any constructor runs.
 */
#include <Arbor/KelRurBaseEnv.h>

constinit KelRurBaseEnvSettings KelRurBaseEnv::s_Settings;
