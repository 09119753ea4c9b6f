#pragma once
#include <Kiln/programs/vMaterialProgram.h>

// The programs; those of texts share a file, and so do Photo and Grading. They live as long as the process.
const vMaterialProgram& GetSurfaceProgram();
const vMaterialProgram& GetPointProgram();
const vMaterialProgram& GetImageProgram();
const vMaterialProgram& GetSpriteProgram();
const vMaterialProgram& GetTextProgram();
const vMaterialProgram& GetSubpixelTextProgram();
const vMaterialProgram& GetDistanceFieldTextProgram();
const vMaterialProgram& GetMapProgram();
const vMaterialProgram& GetHighlightProgram();
const vMaterialProgram& GetGroundProgram();
const vMaterialProgram& GetSmoothEdgesProgram();
const vMaterialProgram& GetOcclusionProgram();
const vMaterialProgram& GetOcclusionMapProgram();
const vMaterialProgram& GetPhotoProgram();
const vMaterialProgram& GetGradingProgram();
