#pragma once

class KelPixelImage;

// Writes an image of 8-bit channels as a PNG file, for a person to look at.
bool WritePicture(const char* path, KelPixelImage& image);
