#pragma once
#include <OndixKernel/vJSON.h>

class vPhysicalMaterial;

// Puts a physical material into an object that vPhysicalMaterialReader reads back. False when a part of the
// material can't be expressed, such as a texture given as an image; the object is complete all the same, with
// neutral values in those places.
bool vPhysicalMaterialWriter_Write(vPhysicalMaterial& material, ONK::vJSONObject& root);
