#pragma once
#include <Anvil/vDrawChunk.h>

#include <array>
#include <cmath>
#include <cstdint>

// A line between two places on the screen, in subpixels: what vDrawChunk, which finds the texels that it may
// touch, and vDrawRaster, which draws them, must see alike. It takes steps of one texel along its longer
// direction.
struct vDrawLine {
    vDrawLine(const vDrawChunk::Vertex& from, const vDrawChunk::Vertex& to)
        : m_X(to.m_X - from.m_X),
          m_Y(to.m_Y - from.m_Y),
          m_FromX(from.m_X),
          m_FromY(from.m_Y),
          m_IsSteep(std::fabs(m_Y) > std::fabs(m_X)) {}

    bool IsForwards() const { return (m_IsSteep ? m_Y : m_X) > 0; }
    double GetLength() const { return std::sqrt(m_X * m_X + m_Y * m_Y); }
    double GetLonger() const { return std::fabs(m_IsSteep ? m_Y : m_X); }
    double GetShorter() const { return std::fabs(m_IsSteep ? m_X : m_Y); }

    // Where it is across, in texels, in the middle of a step: exact between two texels, so that both
    // directions draw the same.
    double GetSide(int32_t step) const {
        constexpr int32_t kTexel = vDrawChunk::kTexel;
        const double distance = double{kTexel} * step + kTexel / 2 - (m_IsSteep ? m_FromY : m_FromX);
        return (m_IsSteep ? m_FromX + distance * m_X / m_Y : m_FromY + distance * m_Y / m_X) / kTexel;
    }

    // How many texels it has in each step when it is that wide.
    int32_t GetWidthOfStep(int32_t width) const {
        return static_cast<int32_t>(width * GetLength() / GetLonger() + 0.5);
    }

    bool IsStraight() const { return GetShorter() <= 1; }  // level or upright, but for rounding

    // Where a place is in its longer direction, and in the other one.
    int32_t GetAlong(const vDrawChunk::Vertex& vertex) const { return m_IsSteep ? vertex.m_Y : vertex.m_X; }
    int32_t GetAcross(const vDrawChunk::Vertex& vertex) const { return m_IsSteep ? vertex.m_X : vertex.m_Y; }

    // What the corner with the next line lacks, as a share of half their width: up to 90 degrees it becomes
    // whole, a more pointed one is cut off, and where a line turns back nothing is missing.
    double GetTurn(const vDrawLine& next) const {
        const double sum = GetLength() * next.GetLength() + std::fabs(m_X * next.m_X + m_Y * next.m_Y);
        return sum > 0 ? std::fabs(m_X * next.m_Y - m_Y * next.m_X) / sum : 0;
    }

    double m_X;  // from one end to the other
    double m_Y;
    int32_t m_FromX;
    int32_t m_FromY;
    bool m_IsSteep;
};

// The right angles at both ends of a wide line.
class vDrawLineEnds {
public:
    // ends: as vDrawChunk::Primitive has them
    vDrawLineEnds(const std::array<float, 2>& ends, const vDrawLine& line) {
        const double length = line.m_IsSteep ? line.m_Y : line.m_X;
        const double lengthAcross = line.m_IsSteep ? line.m_X : line.m_Y;
        m_First = ends[lengthAcross > 0 ? 0 : 1];
        m_Last = ends[lengthAcross > 0 ? 1 : 0];
        m_Slope = lengthAcross != 0 ? length / lengthAcross + lengthAcross / length : 0;
    }

    // Takes off [begin, end) across a step what lies beyond them. center: of the line there
    void Narrow(int32_t step, double center, int32_t& begin, int32_t& end) const {
        if (m_Slope == 0) {
            return;  // whole steps
        }
        constexpr double kTrace = 1.0 / vDrawChunk::kTexel;  // lines that meet may both have a texel
        const double first = center - 0.5 - (step + 0.5 - m_First) * m_Slope - kTrace;
        const double last = center - 0.5 - (step + 0.5 - m_Last) * m_Slope + kTrace;
        if (first > begin) {
            begin = first < end ? static_cast<int32_t>(std::ceil(first)) : end;
        }
        if (last < end - 1) {
            end = last >= begin ? static_cast<int32_t>(std::floor(last)) + 1 : begin;
        }
    }

private:
    double m_First;
    double m_Last;
    double m_Slope;
};
