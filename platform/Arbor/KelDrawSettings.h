#pragma once
#include <Abacus/KelMathTypes.h>

#include <array>
#include <cstdint>

// What the host tells the immediate drawing of a support. Each draw render begins with it.
struct KelDrawSettings {
    // Where the texts, images and scissors of an enlarged picture lie in one of its tiles. Tiles are measured
    // in pixels of that picture, from its upper left corner. Cameras take no notice: whoever draws a scene in
    // tiles leaves this off. The viewpoints' GL viewport is then as large as the whole picture and placed so
    // that the tile lies on the support, whose m_MMInSupportUnit is that of the smaller pixels.
    int m_TiledMode = 0;  // 1: on
    float m_TileWidth = 0;
    float m_TileHeight = 0;
    float m_TileXOffset = 0;
    float m_TileYOffset = 0;
    float m_TileScale = 1;  // of the whole picture over the support
    int m_DimensionAsPixel =
        0;  // 1: texts and images are as large as pixels of the support, and enlarged too

    uint8_t m_LineWidthLocked = 0;
    uint8_t m_LineTypeLocked = 0;
    uint8_t m_FacesSuppressed = 0;
    uint8_t m_MayGroupDraws = 0;  // 1: faster for thousands of 3D lines in changing colours
    uint8_t m_OpaqueLines = 0;
    uint8_t m_Unlit = 0;
    int m_PolygonOffsetRequest = 0;      // of 2D polygons: 1 with, 2 without offset
    uint32_t m_BlankingColorSource = 0;  // 0: the colour map
    float m_ClippingShift = 1;           // moves the clipping planes of element types from 9 on
    // Corners of the box in which very long 3D texts end. All equal: they don't.
    std::array<KelMathPointf, 8> m_Box = {};
};
