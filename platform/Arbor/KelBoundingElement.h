#pragma once
#include <Abacus/KelMathTypes.h>
#include <Abacus/KelMatrices.h>

#include <cstdint>

// State of a bounding volume. Empty volumes add nothing to others.
class KelBoundingElement {
public:
    enum State : int32_t { eEmpty = 0, eFinite = 1, eInfinite = 2, eContain = 3 };

    // The low three bits are the state; bits 3 and 4 mark the volume as invalid.
    uint32_t GetStateWord() const { return m_State; }
    void SetState(State state) { m_State = state; }
    void SetInvalid() { m_State |= kInvalidBits; }

    bool IsEmpty() const { return (m_State & kStateBits) == eEmpty; }
    bool IsInfinite() const { return (m_State & kStateBits) == eInfinite; }
    // The volume contains everything that is asked about.
    bool IsContain() const { return (m_State & kStateBits) == eContain; }
    bool IsInvalid() const { return (m_State & kInvalidBits) != 0; }
    bool IsFinite() const { return m_State == eFinite; }
    bool operator==(const KelBoundingElement&) const = default;

protected:
    ~KelBoundingElement() = default;

    static constexpr uint32_t kStateBits = 7;
    static constexpr uint32_t kInvalidBits = 24;
    uint32_t m_State = eEmpty;
};

// By how much a matrix (16 values, as Kel4x4Matrix has them) lengthens any direction at most: what a sphere
// must grow by. The longest axis isn't enough where the axes lean towards each other.
double KelGetLargestStretch(const double* matrix);

class Kel3DBoundingSphere final : public KelBoundingElement {
public:
    Kel3DBoundingSphere() = default;
    Kel3DBoundingSphere(const KelMathPoint& center, float radius) : m_Center(center), m_Radius(radius) {
        m_State = eFinite;
    }

    const KelMathPoint& GetCenter() const { return m_Center; }
    float GetRadius() const { return m_Radius; }
    // Size on the support, whatever the scale; 0 for none. A sphere around others has the largest of theirs.
    float GetRadiusMM() const { return m_RadiusMM; }
    void SetRadiusMM(float radius) { m_RadiusMM = radius; }

    bool operator==(const Kel3DBoundingSphere&) const = default;

    // Around all to which the matrix takes what is inside. A size on the support stays.
    Kel3DBoundingSphere GetMoved(const Kel4x4Matrix& matrix) const;
    // Grows until it encloses the other one too.
    Kel3DBoundingSphere& operator+=(const Kel3DBoundingSphere& other);

private:
    KelMathPoint m_Center;
    float m_Radius = 0.0f;
    float m_RadiusMM = 0.0f;
};

// Of something flat: it lies in the plane through the middle of the sphere.
struct KelFlatBounds {
    Kel3DBoundingSphere m_Sphere;
    KelMathDirection m_Normal;
};

class Kel2DBoundingBox final : public KelBoundingElement {
public:
    Kel2DBoundingBox() = default;
    Kel2DBoundingBox(float xMin, float xMax, float yMin, float yMax)
        : m_XMin(xMin), m_XMax(xMax), m_YMin(yMin), m_YMax(yMax) {
        m_State = eFinite;
    }

    void GetParameter(float& xMin, float& xMax, float& yMin, float& yMax) const {
        xMin = m_XMin;
        xMax = m_XMax;
        yMin = m_YMin;
        yMax = m_YMax;
    }
    // Size on the support, whatever the scale; 0 for none.
    float GetSizeMM() const { return m_SizeMM; }
    void SetSizeMM(float size) { m_SizeMM = size; }

    // Grows until it encloses the other one too.
    Kel2DBoundingBox& operator+=(const Kel2DBoundingBox& other);

private:
    float m_XMin = 0.0f;
    float m_XMax = 0.0f;
    float m_YMin = 0.0f;
    float m_YMax = 0.0f;
    float m_SizeMM = 0.0f;
};

class KelAABox {
public:
    KelAABox() = default;
    KelAABox(const KelMathPoint& center, const KelMathPoint& halfSize)
        : m_Center(center), m_HalfSize(halfSize) {}

    const KelMathPoint& GetCenter() const { return m_Center; }
    const KelMathPoint& GetHalfSize() const { return m_HalfSize; }

private:
    KelMathPoint m_Center;
    KelMathPoint m_HalfSize;
};
