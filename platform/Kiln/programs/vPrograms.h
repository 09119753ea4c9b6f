#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// The programs; those of texts share a file, as do those of backgrounds, and Photo and Grading. They live as
// long as the process.
const vMaterialProgram& GetSurfaceProgram();
const vMaterialProgram& GetPointProgram();
const vMaterialProgram& GetImageProgram();
const vMaterialProgram& GetSpriteProgram();
const vMaterialProgram& GetTextProgram();
const vMaterialProgram& GetSubpixelTextProgram();
const vMaterialProgram& GetDistanceFieldTextProgram();
const vMaterialProgram& GetMapProgram();
const vMaterialProgram& GetHighlightProgram();
const vMaterialProgram& GetGlowProgram();
const vMaterialProgram& GetGroundProgram();
const vMaterialProgram& GetUniformProgram();
const vMaterialProgram& GetSkyProgram();
const vMaterialProgram& GetGraduatedProgram();
const vMaterialProgram& GetCubeProgram();
const vMaterialProgram& GetPictureProgram();
const vMaterialProgram& GetGroundCatcherProgram();
const vMaterialProgram& GetSmoothEdgesProgram();
const vMaterialProgram& GetOcclusionProgram();
const vMaterialProgram& GetOcclusionMapProgram();
const vMaterialProgram& GetPhotoProgram();
const vMaterialProgram& GetGradingProgram();
