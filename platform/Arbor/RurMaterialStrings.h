/*
 * Gives the scene-material parameter names one definition that the including sources share, since
 * the constants are inline. Each string equals its constant's name without the g_ prefix, capitals
 * included, as in UseAlphaDiffuseChannel. Changing a string, unlike renaming a constant, loses the
 * match with the renderer.
 */
#pragma once

// Names of scene-material parameters. The renderer knows them under the same names.
inline constexpr const char* g_sheenColor = "sheenColor";
inline constexpr const char* g_sheen = "sheen";
inline constexpr const char* g_flakeCoverage = "flakeCoverage";
inline constexpr const char* g_clearcoat = "clearcoat";
inline constexpr const char* g_translucency = "translucency";
inline constexpr const char* g_subsurfaceColor = "subsurfaceColor";
inline constexpr const char* g_attenuationDistance = "attenuationDistance";
inline constexpr const char* g_attenuationColor = "attenuationColor";
inline constexpr const char* g_UseAlphaDiffuseChannel = "UseAlphaDiffuseChannel";
inline constexpr const char* g_cutoutOpacity = "cutoutOpacity";
inline constexpr const char* g_albedo = "albedo";
inline constexpr const char* g_ior = "ior";
inline constexpr const char* g_diffuse = "diffuse";
inline constexpr const char* g_opacity = "opacity";
